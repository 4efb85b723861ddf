#include <cmath>
#include <numeric>
#include <set>

#include "Origins.h"
#include "QORPolyBodyNaryCombine.h"
#include "QORPolyExactBoolean3D.h"
#include "QORSoftwareConfiguration.h"
#include "QORZULOverlayLevels.h"

using namespace test;

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

/// The parameter is the behaviour level: booleans, steps of two, and all at once.
class NaryCombine : public testing::TestWithParam<int> {
 protected:
  NaryCombine() {
    if (GetParam() > 0)
      _options.SetSoftwareConfiguration(
          zul::MakeShared<QORSoftwareConfiguration>(static_cast<std::int16_t>(GetParam())).get());
  }

  BodyPtr Unite(const std::vector<BodyPtr>& bodies, QORPolyBodyNaryObserver* observer = nullptr,
                const std::vector<QORMathTransformation>& placements = {}) {
    QORPolyBodyNaryCombine combine;
    combine.SetOptions(_options);
    combine.SetObserver(observer);
    for (std::size_t i = 0; i < bodies.size(); ++i) {
      // The operator keeps what it is given: the placement ends with this step.
      const QORMathTransformation placement = placements.empty() ? QORMathTransformation() : placements[i];
      combine.AddPolyBody(*bodies[i], placements.empty() ? nullptr : &placement);
    }
    EXPECT_EQ(combine.Run(), S_OK);
    return combine.GetResult() ? combine.GetResult() : QORPolyBody::New();
  }

  QORPolyBodyNaryCombine::Options _options;
};

TEST_P(NaryCombine, BoxesOnAGridFillTheirCells) {
  Random random(7);
  _options.SetBuildTopoConsistentFiliation(true);  // else a piece of a face inherits all origins of the whole
  for (int i = 0; i < Cases(8); ++i) {
    std::vector<BodyPtr> boxes;
    std::set<std::array<int, 3>> cells;
    for (int k = 0; k < 6; ++k) {
      int low[3], high[3];
      for (int axis = 0; axis < 3; ++axis) {
        low[axis] = UniformInt(random, 0, 3);
        high[axis] = low[axis] + UniformInt(random, 1, 3);
      }
      const Soup box = Box(QORMathPoint(low[0], low[1], low[2]), QORMathPoint(high[0], high[1], high[2]));
      boxes.push_back(i % 2 ? MakeBox(box) : MakeBody(box));
      for (int x = low[0]; x < high[0]; ++x)
        for (int y = low[1]; y < high[1]; ++y)
          for (int z = low[2]; z < high[2]; ++z) cells.insert({x, y, z});
    }
    // Bodies that are added one after the other name triangles of what the step before has made.
    const bool isOneByOne = GetParam() == QORZULVersionLevel_Velpoid_ActivatePolyVolumeMode;
    OriginRecorder origins(/*withGeometry=*/!isOneByOne);
    const BodyPtr result = Unite(boxes, &origins);
    const Soup soup = Welded(ToSoup(*result));
    EXPECT_TRUE(IsClosed(soup)) << i;
    EXPECT_NEAR(Volume(soup), static_cast<double>(cells.size()), 1e-9) << i;
    EXPECT_TRUE(origins.AreTrueOf(*result)) << i;
  }
}

TEST_P(NaryCombine, PlacedBoxesGiveTheExactUnion) {
  Random random(8);
  const Soup box = Box({-1, -0.6, -0.3}, {1, 0.6, 0.3});
  for (int i = 0; i < Cases(4); ++i) {
    std::vector<QORMathTransformation> placements;
    const auto exact = MakeMesh({});
    for (int k = 0; k < 5; ++k) {
      const auto placed = MakeMesh(Moved(box, placements.emplace_back(RandomMotion(random))));
      ASSERT_EQ(QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanUnion, *exact, nullptr, *placed, nullptr,
                                            *exact, nullptr),
                S_OK);
    }
    const std::vector<BodyPtr> bodies(placements.size(), MakeBox(box));
    _options.SetDisableMultithreading(false);
    struct : QORPolyBodyNaryObserver {
      void Result(QORPolyBody*, const QORMathTransformation* placement) override {
        told.push_back(*placement);
      }
      std::vector<QORMathTransformation> told;
    } observer;
    const BodyPtr result = Unite(bodies, &observer, placements);
    ASSERT_FALSE(observer.told.empty());
    for (const QORMathTransformation& frame : observer.told) EXPECT_EQ(frame, placements[0]);
    const std::vector<double> volumes = Volumes(*result);
    EXPECT_NEAR(std::accumulate(volumes.begin(), volumes.end(), 0.0), Volume(ToSoup(*exact)), 1e-11) << i;
    EXPECT_NEAR(Area(ToSoup(*result)), Area(ToSoup(*exact)), 1e-10) << i;
    EXPECT_NEAR(WindingNumber(ToSoup(*result), {0.99, 0.59, 0.29}), 1, 1e-9);  // in the frame of the first
    _options.SetDisableMultithreading(true);
    EXPECT_EQ(ToSoup(*Unite(bodies, nullptr, placements)).points, ToSoup(*result).points);
  }
}

/// Many walls meet in knots that are smaller than the tolerance, and each cut there makes new ones. The
/// fourth set fails if all searches take for equal what differs by rounding, the last if none does, or if
/// knots stay.
TEST_P(NaryCombine, TurnedPrismsWithATolerance) {
  _options.SetDoTolerant(true);
  _options.SetOverlayingTolerance(0.01);
  const Soup prism = Prism(RegularPolygon(12, 1), -1, 1);
  for (const int seed : {0, 1, 2, 3, 13}) {
    Random random(seed);
    std::vector<BodyPtr> bodies;
    const auto exact = MakeMesh({});
    for (int k = 0; k < 5; ++k) {
      const Soup moved = Moved(prism, RandomMotion(random));
      bodies.push_back(MakeBody(moved));
      ASSERT_EQ(QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanUnion, *exact, nullptr, *MakeMesh(moved),
                                            nullptr, *exact, nullptr),
                S_OK);
    }
    EXPECT_NEAR(Volume(ToSoup(*Unite(bodies))), Volume(ToSoup(*exact)), 0.01) << seed;
  }
}

/// Cut all at once, these are refused: too much meets near one corner.
TEST_P(NaryCombine, FlushBoxesOfAFileWithATolerance) {
  _options.SetDoTolerant(true);
  _options.SetOverlayingTolerance(0.01);
  Random random(122);  // of some hundred, one in which that happens
  const QORMathTransformation motion = RandomMotion(random);
  std::vector<BodyPtr> boxes;
  std::set<std::array<int, 3>> cells;
  for (int k = 0; k < 6; ++k) {
    int low[3], high[3];
    for (const int axis : {0, 1, 2}) {
      low[axis] = UniformInt(random, 0, 4);
      high[axis] = low[axis] + UniformInt(random, 1, 3);
    }
    for (int x = low[0]; x < high[0]; ++x)
      for (int y = low[1]; y < high[1]; ++y)
        for (int z = low[2]; z < high[2]; ++z) cells.insert({x, y, z});
    Soup box =
        Moved(Box(QORMathPoint(low[0], low[1], low[2]), QORMathPoint(high[0], high[1], high[2])), motion);
    for (QORMathPoint& point : box.points)
      for (const int axis : {0, 1, 2}) point[axis] = std::round(1000 * point[axis]) / 1000;
    boxes.push_back(MakeBody(box));
  }
  EXPECT_NEAR(Volume(ToSoup(*Unite(boxes))), static_cast<double>(cells.size()), 0.1);
}

/// Boxes on a grid, all turned and then rounded as by a file.
std::vector<BodyPtr> FlushBoxesOfAFile(int seed) {
  Random random(seed);
  const QORMathTransformation motion = RandomMotion(random);
  std::vector<BodyPtr> boxes;
  while (boxes.size() < 10) {
    QORMathPoint low, high;
    for (const int axis : {0, 1, 2}) {
      low[axis] = UniformInt(random, 0, 4);
      high[axis] = low[axis] + UniformInt(random, 1, 3);
    }
    const Soup box = Box(low, high);
    Soup turned = Moved(box, motion);
    for (QORMathPoint& point : turned.points)
      for (const int axis : {0, 1, 2}) point[axis] = std::round(1e5 * point[axis]) / 1e5;
    boxes.push_back(MakeBody(turned, SidesOfBox(box), true));
  }
  return boxes;
}

/// Boxes on a grid, each turned by itself, by a hundredth at most and mostly by next to nothing.
std::vector<BodyPtr> NearlyFlushBoxes(int seed, std::size_t count) {
  Random random(seed);
  const QORMathTransformation motion = RandomMotion(random);
  std::vector<BodyPtr> boxes;
  while (boxes.size() < count) {
    QORMathPoint low, high;
    for (const int axis : {0, 1, 2}) {
      low[axis] = UniformInt(random, 0, 3);
      high[axis] = low[axis] + UniformInt(random, 1, 3);
    }
    const Soup box = Box(low, high);
    const double angle = std::pow(10.0, UniformInt(random, -16, -2));
    const QORMathVector turn{Uniform(random, -angle, angle), Uniform(random, -angle, angle),
                             Uniform(random, -angle, angle)};
    Soup turned = box;
    for (QORMathPoint& point : turned.points) point = point + (turn ^ point.ToVector());
    boxes.push_back(MakeBody(Moved(turned, motion), SidesOfBox(box), true));
  }
  return boxes;
}

/// Finds how far faces leave the planes of the flat ones from which they come.
struct PlaneObserver : QORPolyBodyNaryObserver {
  void Begins(Operands) override { farthest = 0; }
  void EndFace(QORPolyFace* face, Origins origins) override {
    const Soup own = ToSoup(*face);
    for (const QORPolyBodyOperandCell& origin : origins) {
      const Soup side = ToSoup(*origin.cell->CastToFace());
      const QORMathPoint corner = side.Corner(0, 0);
      const QORMathVector normal = (side.Corner(0, 1) - corner) ^ (side.Corner(0, 2) - corner);
      for (const QORMathPoint& point : own.points)
        farthest = std::max(farthest, std::abs((point - corner) * normal.Normalized()));
    }
  }
  double farthest = 0;
};

/// Such boxes cross in needles. One of a wall lay on one of a floor, or opened over it, and named it.
TEST_P(NaryCombine, FlushBoxesNameTheFacesInWhosePlanesTheyLie) {
  if (GetParam() != INT16_MAX) return;  // the others unite two at a time
  PlaneObserver observer;
  for (const int seed : {573, 818, 1574, 3654}) {  // of some thousand, four in which that happened
    Unite(FlushBoxesOfAFile(seed), &observer);
    EXPECT_LT(observer.farthest, 1e-3) << seed;
  }
  for (const int seed : {111, 171}) {
    Unite(NearlyFlushBoxes(seed, 8), &observer);
    EXPECT_LT(observer.farthest, 0.1) << seed;
  }
  _options.SetDoTolerant(true);
  _options.SetOverlayingTolerance(0.01);
  for (int seed = 0; seed < 4;
       ++seed) {  // a needle is as wide as the tolerance then, and most unions have some
    Unite(FlushBoxesOfAFile(seed), &observer);
    EXPECT_LT(observer.farthest, 1e-3) << seed;
  }
}

/// The first box is turned by a thousandth, the last one by no more than rounding. Once in a dozen times that
/// left a needle that was barely wide enough to have a normal, and went by it.
TEST_P(NaryCombine, ANeedleNamesAFaceInWhosePlaneItLies) {
  struct TurnedBox {
    QORMathPoint low, high;
    QORMathVector turn;
  };
  const TurnedBox boxes[] = {{{1, 2, 1}, {2, 5, 3}, {0, 0, 1e-3}},
                             {{1, 3, 0}, {4, 5, 2}, {0, 0, 0}},
                             {{2, 3, 0}, {3, 6, 1}, {0, 7e-15, -3.5e-15}}};
  PlaneObserver observer;
  for (int seed = 0; seed < 50; ++seed) {
    Random random(seed);
    const QORMathTransformation motion = RandomMotion(random);
    std::vector<BodyPtr> bodies;
    for (const auto& [low, high, turn] : boxes) {
      const Soup box = Box(low, high);
      Soup turned = box;
      for (QORMathPoint& point : turned.points) point = point + (turn ^ point.ToVector());
      bodies.push_back(MakeBody(Moved(turned, motion), SidesOfBox(box), true));
    }
    Unite(bodies, &observer);
    EXPECT_LT(observer.farthest, 1e-6) << seed;
  }
}

/// The bars of a grid, each turned by itself: their flush faces miss each other by rounding, and passes that
/// cut them do not come to an end.
TEST_P(NaryCombine, ATurnedLatticeOfFlushBars) {
  if (GetParam() != INT16_MAX) return;  // the others unite two at a time
  const QORMathVector u{2 / 7.0, 3 / 7.0, 6 / 7.0}, v{-6 / 7.0, -2 / 7.0, 3 / 7.0}, w = u ^ v;
  for (const int size : {3, 4}) {
    std::vector<BodyPtr> bars;
    for (int node = 0; node < size * size * size; ++node)
      for (const int along : {0, 1, 2}) {
        const int at[] = {node % size, node / size % size, node / size / size};
        if (at[along] + 1 == size) continue;
        const QORMathPoint low =
            QORMathPoint(0, 0, 0) + u * (10.0 * at[0] - 1) + v * (10.0 * at[1] - 1) + w * (10.0 * at[2] - 1);
        Soup bar =
            Box({0, 0, 0}, QORMathPoint(along == 0 ? 12 : 2, along == 1 ? 12 : 2, along == 2 ? 12 : 2));
        Soup turned = bar;
        for (QORMathPoint& p : turned.points) p = low + u * p.x + v * p.y + w * p.z;
        bars.push_back(MakeBody(turned, SidesOfBox(bar), true));
      }
    PlaneObserver observer;
    const Soup lattice = ToSoup(*Unite(bars, &observer));
    EXPECT_NEAR(Volume(lattice), 8.0 * size * size * size + 32.0 * static_cast<double>(bars.size()), 1e-9);
    EXPECT_LT(observer.farthest, 1e-9);
    for (int t = 0; t < static_cast<int>(lattice.triangles.size()); ++t)
      for (const int k : {0, 1, 2}) EXPECT_NE(lattice.Corner(t, k), lattice.Corner(t, (k + 1) % 3)) << t;
  }
}

/// Turned, the walls between the shells cross by rounding, or one begins inside another.
TEST_P(NaryCombine, AnOperandMayHaveShellsThatTouch) {
  const std::pair<Soup, double> bodies[] = {
      {Together({Box({0, 0, 0}, {1, 1, 1}), Box({1, 0, 0}, {2, 1, 2})}), 3},
      {Together({Box({0, 0, 0}, {4, 4, 1}), Box({2, 2, 1}, {3, 3, 2})}), 17}};
  for (const auto& [body, volume] : bodies)
    for (int i = 0; i < Cases(16); ++i) {
      Random random(i);
      const QORMathTransformation motion = RandomMotion(random);
      const auto make = [&](const Soup& soup) { return MakeBody(Moved(soup, motion)); };
      _options.SetDoTolerant(i % 2 == 1);
      _options.SetOverlayingTolerance(i % 2 == 1 ? 1e-3 : 0);
      const BodyPtr all =
          Unite({make(body), make(Box({5, 5, 5}, {6, 6, 6})), make(Box({-1, -1, -1}, {0.5, 0.5, 0.5}))});
      EXPECT_NEAR(Volume(ToSoup(*all)), volume + 1 + 3.375 - 0.125, 1e-4) << i;
    }
}

/// Turned, their floors lie in one plane only up to rounding, and so do their ceilings.
TEST_P(NaryCombine, TurnedBoxesOnACommonFloor) {
  if (GetParam() == QORZULVersionLevel_Velpoid_ActivatePolyVolumeMode) return;  // needs a tolerance for them
  Random random(9);
  for (int i = 0; i < Cases(6); ++i) {
    const QORMathTransformation motion = RandomMotion(random);
    std::vector<BodyPtr> row;
    for (int k = 0; k < 6; ++k)
      row.push_back(
          MakeBody(Moved(Box(QORMathPoint(2 * k, k, 0), QORMathPoint(2 * k + 4, k + 5, 3)), motion)));
    EXPECT_NEAR(Volume(ToSoup(*Unite(row))), 3 * (6 * 20 - 5 * 8), 1e-6) << i;
  }
}

/// The boxes share planes but for less than the tolerance, so some of their walls collapse.
TEST_P(NaryCombine, SolidsLeaveNoLooseTriangles) {
  constexpr double Tolerance = 1e-3;
  _options.SetDoTolerant(true);
  _options.SetOverlayingTolerance(Tolerance);
  int nbRefused = 0;
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    std::vector<BodyPtr> boxes;
    std::set<std::array<int, 3>> cells;
    while (boxes.size() < 6) {
      int low[3], high[3];
      for (int axis = 0; axis < 3; ++axis) {
        low[axis] = UniformInt(random, 0, 3);
        high[axis] = UniformInt(random, low[axis] + 1, 4);
      }
      Soup box = Box(QORMathPoint(low[0], low[1], low[2]), QORMathPoint(high[0], high[1], high[2]));
      const QORMathVector shift{Uniform(random, -0.3, 0.3) * Tolerance,
                                Uniform(random, -0.3, 0.3) * Tolerance,
                                Uniform(random, -0.3, 0.3) * Tolerance};
      for (QORMathPoint& p : box.points) p = p + shift;
      boxes.push_back(MakeBox(box));
      for (int x = low[0]; x < high[0]; ++x)
        for (int y = low[1]; y < high[1]; ++y)
          for (int z = low[2]; z < high[2]; ++z) cells.insert({x, y, z});
    }
    QORPolyBodyNaryCombine combine;
    combine.SetOptions(_options);
    for (const BodyPtr& box : boxes) combine.AddPolyBody(*box, nullptr);
    if (FAILED(combine.Run())) {
      ++nbRefused;
      continue;
    }
    const Soup soup = Welded(ToSoup(*combine.GetResult()));
    EXPECT_TRUE(IsClosed(soup)) << i;
    EXPECT_NEAR(Volume(soup), static_cast<double>(cells.size()), 100 * Tolerance) << i;
  }
  EXPECT_LE(nbRefused, Cases(40) / 10);
}

TEST_P(NaryCombine, SurfacesAndWalls) {
  if (GetParam() == 0) return;  // the booleans of this level take only solids
  const std::vector<BodyPtr> bodies = {MakeBox(Box({0, 0, 0}, {4, 4, 4})), MakeSheet(Square(10, 1)),
                                       MakeBox(Box({4, 0, 2}, {6, 4, 4}))};
  EXPECT_NEAR(Area(ToSoup(*Unite(bodies))), 120 + 384, 1e-9);
  QORPolyBodyNaryCombine solidsOnly;
  solidsOnly.SetOptions(_options);
  solidsOnly.SetSurfacicMode(false);
  for (const BodyPtr& body : bodies) solidsOnly.AddPolyBody(*body, nullptr);
  ASSERT_EQ(solidsOnly.Run(), S_OK);
  EXPECT_NEAR(Area(ToSoup(*solidsOnly.GetResult())), 120, 1e-9);
  _options.SetKeepExternalSurfaces(false);
  EXPECT_EQ(Volumes(*Unite(bodies)).size(), 1u);
  _options.SetKeepDividingInnerSurfaces(true);
  const BodyPtr divided = Unite(bodies);
  EXPECT_EQ(Volumes(*divided).size(), 3u);
  EXPECT_NEAR(Area(ToSoup(*divided)), 120 + 16 + 8, 1e-9);

  // Six sheets that enclose a box between them.
  std::vector<BodyPtr> sheets;
  for (int side = 0; side < 6; ++side) {
    Soup square = Square(5, side < 3 ? -1 : side - 2);
    for (QORMathPoint& p : square.points) p = QORMathPoint(p[side % 3], p[(side + 1) % 3], p[(side + 2) % 3]);
    sheets.push_back(MakeSheet(square));
  }
  _options.SetAllSpacePartitionAsVolume(true);
  const std::vector<double> enclosed = Volumes(*Unite(sheets));
  ASSERT_EQ(enclosed.size(), 1u);
  EXPECT_NEAR(enclosed[0], 2 * 3 * 4, 1e-9);
}

TEST_P(NaryCombine, Refusals) {
  const BodyPtr box = MakeBox(Box({0, 0, 0}, {2, 2, 2}));
  const QORMathTransformation shift(QORMathVector(1, 1, 1));
  QORPolyBodyNaryCombine combine;
  combine.AddPolyBody(*box, nullptr);
  EXPECT_EQ(combine.Run(), E_FAIL);
  combine.SetOptions(_options);
  EXPECT_EQ(combine.Run(), S_OK);
  combine.AddPolyBody(*box, &shift);
  combine.SetProgressCallback(zul::MakeShared<RefusingProgress>().get());
  EXPECT_EQ(combine.Run(), E_ABORT);
  QORPolyBody* result = nullptr;
  EXPECT_EQ(combine.GetResult(result), E_FAIL);
}

INSTANTIATE_TEST_SUITE_P(Levels, NaryCombine,
                         testing::Values(0, QORZULVersionLevel_Velpoid_ActivatePolyVolumeMode, INT16_MAX));

}  // namespace
