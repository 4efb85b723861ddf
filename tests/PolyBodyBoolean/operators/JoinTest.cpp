/*
 * Joins loose sheets, whose borders lie within a tolerance of each other, into one body and checks
 * that it is closed, keeps its shape and names its origins. Most cases break a known solid into
 * patches, add them to the join, run it, fetch the result and compare that with the solid, once
 * for each software level. The last four cases go below the join: they build an overlay by hand
 * and test the numbering of edges, the stitching of edges and bars, and the forming of curves. The
 * join must have its options before it runs, and its result is fetched only afterwards.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numeric>

#include "Bodies.h"
#include "LoosePatches.h"
#include "Measures.h"
#include "Origins.h"
#include "Overlays.h"
#include "PolyOverlayCurveRegularizer.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayIterators.h"
#include "PolyThreadLimit.h"
#include "QORBVHTree.h"
#include "QORPolyBodyClipping.h"
#include "QORPolyBodyNaryJoin.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyOverlayBarStitcher.h"
#include "QORPolyOverlayEdgeStitcher.h"
#include "QORSoftwareConfiguration.h"
#include "QORZULOverlayLevels.h"

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

// Gaps in the cases below are given as fractions of this, or as plain lengths such as 0.004 that
// stay under it.
constexpr double Tolerance = 0.01;
/// One after the other; at once; at once with the newer builder and with healing.
constexpr int Levels[] = {0, QORZULVersionLevel_PolyOverlay_JoinRunAllAtOnce,
                          QORZULVersionLevel_PolyOverlay_PostHealing};

using test::MakeSheet;

// Level 0 sets no software configuration at all, so the join takes its default way. Healing is
// requested at each level.
QORPolyBodyJoinOptions OptionsAt(int level) {
  QORPolyBodyJoinOptions options;
  options.SetOverlayingTolerance(Tolerance);
  if (level)
    options.SetSoftwareConfiguration(
        zul::MakeShared<QORSoftwareConfiguration>(static_cast<std::int16_t>(level)).get());
  options.WithPostHealing(true);
  return options;
}

// Joins the patches without placements. The codes of Run and GetResult are dropped, so a failure
// shows as a null body, which callers have to check. The vector keeps the sheets alive until the
// result has been fetched.
BodyPtr Join(const std::vector<test::Soup>& patches, int level) {
  std::vector<BodyPtr> sheets;
  QORPolyBodyNaryJoin join;
  join.SetOptions(OptionsAt(level));
  for (const test::Soup& patch : patches) join.AddPolyBody(*sheets.emplace_back(MakeSheet(patch)), nullptr);
  QORPolyBody* result = nullptr;
  join.Run();
  join.GetResult(result);
  return BodyPtr::Attach(result);
}

// Checks from the coarse to the fine and names the first thing that is wrong. The null check has
// to come first because everything after it reads the body, and the volume comes last because it
// means little for a surface that is not closed.
testing::AssertionResult IsShellLike(const BodyPtr& body, const test::Soup& solid) {
  if (!body) return testing::AssertionFailure() << "refused";
  const test::Soup joined = test::Welded(test::ToSoup(*body));
  if (!test::IsManifold(joined)) return testing::AssertionFailure() << "not closed";
  if (QORPolyIsSolidBody(*body) != S_OK) return testing::AssertionFailure() << "taken for a sheet";
  if (const std::string rule = test::FindBrokenRuleOfSolid(*body, test::EulerNumber(solid)); !rule.empty())
    return testing::AssertionFailure() << rule;
  for (const QORPolyEdge* edge : body->GetEdges())
    if (edge->GetUses().size() != 2) return testing::AssertionFailure() << "an edge has not two faces";
  // Joining may shift the surface by about the tolerance, which changes the volume by up to that
  // times the area. A box of 1 by 2 by 3 has area 22, so its volume of 6 may be off by 0.22.
  if (std::abs(test::Volume(joined) - test::Volume(solid)) > Tolerance * test::Area(solid))
    return testing::AssertionFailure() << "volume " << test::Volume(joined);
  return testing::AssertionSuccess();
}

TEST(Join, SidesOfABoxGetOneEdgeForEachSeam) {
  test::Random random(1);
  for (int run = 0; run < test::Cases(10); ++run)
    for (const int level : Levels) {
      const test::Soup straight = test::Box({0, 0, 0}, {1, 2, 3});
      const test::Soup box = run % 2 ? test::Moved(straight, test::RandomMotion(random)) : straight;
      // The first two runs use patches that fit exactly, one in line with the axes and one moved;
      // later runs pull them apart. The sides come from the unmoved box, whose triangles have the
      // same order as those of the moved one.
      const BodyPtr body = Join(
          test::LoosePatches(box, test::SidesOfBox(straight), run < 2 ? 0 : Tolerance, 0.5, random), level);
      const auto verdict = IsShellLike(body, box);
      EXPECT_TRUE(verdict) << "run " << run << ", level " << level;
      // A refused join gives a null body, so the counts are read only after a good verdict.
      if (verdict) {
        EXPECT_EQ(std::tuple(body->GetNbFaces(), body->GetNbEdges(), body->GetNbVertices()),
                  std::tuple(6, 12, 8))
            << "run " << run << ", level " << level;
      }
    }
}

TEST(Join, ABoxOfSheetsClipsAsASolid) {
  test::Random random(10);
  const test::Soup box = test::Box({0, 0, 0}, {2, 2, 2});
  const BodyPtr other = test::MakeBody(test::Box({1, 1, 1}, {3, 3, 3}));
  for (const int level : Levels) {
    const BodyPtr body = Join(test::LoosePatches(box, test::SidesOfBox(box), 0, 0, random), level);
    QORPolyBodyClipping clipping;
    ASSERT_EQ(clipping.Clip({other.get(), nullptr, 0}, {body.get(), nullptr, 1}), S_OK) << level;
    // The boxes [0, 2] and [1, 3] share a cube of side 1. The joined body has to count as a solid
    // here, though it was made from sheets only.
    EXPECT_NEAR(test::Volume(test::ToSoup(*clipping.GetResult())), 1, 1e-9) << level;
  }
}

TEST(Join, RaggedPatchesOfCurvedSolidsClose) {
  test::Random random(2);
  for (int run = 0; run < test::Cases(8); ++run)
    for (const int level : Levels) {
      // A torus has Euler number 0, where a solid without a hole has 2, so the verdict is measured
      // against the solid itself and not against a fixed number.
      const test::Soup solid =
          run % 2 ? test::Torus({0, 0, 0}, 3, 1, 12, 8) : test::RandomPolyhedron(random, 3);
      const std::vector<int> faces = test::RandomFaces(solid, test::UniformInt(random, 2, 12), random);
      EXPECT_TRUE(IsShellLike(Join(test::LoosePatches(solid, faces, Tolerance, 0.4, random), level), solid))
          << "run " << run << ", level " << level;
    }
}

TEST(Join, HundredsOfLooseTrianglesKeepTheirOrigins) {
  test::Random random(7);
  const test::Soup ball = test::Sphere({0, 0, 0}, 1, 4);
  // Each triangle gets its own number and so becomes a patch of its own.
  std::vector<int> faces(ball.triangles.size());
  std::iota(faces.begin(), faces.end(), 0);
  std::vector<BodyPtr> sheets;
  QORPolyBodyNaryObserverConcatenator records;
  QORPolyBodyNaryJoin join;
  join.SetOptions(OptionsAt(Levels[2]));
  join.SetObserver(records.LocalObserver());
  for (const test::Soup& patch : test::LoosePatches(ball, faces, Tolerance, 0.2, random))
    join.AddPolyBody(*sheets.emplace_back(MakeSheet(patch)), nullptr);
  QORPolyBody* result = nullptr;
  ASSERT_EQ(join.Run(), S_OK);
  join.GetResult(result);
  const BodyPtr body = BodyPtr::Attach(result);
  ASSERT_TRUE(IsShellLike(body, ball));
  // Every face is a triangle with three edges, and in a closed shell two faces share each edge.
  EXPECT_EQ(body->GetNbEdges(), 3 * body->GetNbFaces() / 2);
  for (const QORPolyFace* face : body->GetFaces()) {
    const QORPolyBodyOperandCells& origins = records.GetOperandCells(face);
    ASSERT_EQ(origins.size(), 1u);
    // The operands were added without a tag of their own, so their tags count them in the order of
    // adding and can index the sheets. A sheet has one face, numbered 1.
    EXPECT_EQ(origins[0].cell, sheets[origins[0].tag]->GetFace(1));
    EXPECT_LT(test::Distance(test::ToSoup(*face), test::ToSoup(*sheets[origins[0].tag])), Tolerance);
  }
}

TEST(Join, ClosedShellsLookOutwardsAndCavitiesStay) {
  struct : QORPolyBodyNaryObserver {
    void UneditedSurface(QORPolyFace*, QORPolyFace*, QORPolyBody*, int, int orientation,
                         const QORMapOfIntToInt&) override {
      nbTurned += orientation < 0;
    }
    int nbTurned = 0;
  } observer;
  const test::Soup box = test::Box({0, 0, 0}, {4, 4, 4});
  // The cavity is lined by a single sheet, which is closed by itself.
  const std::vector<std::pair<test::Soup, int>> shells{
      {test::Reversed(box), 6}, {test::Box({1, 1, 1}, {2, 2, 2}), 1}, {test::Box({5, 0, 0}, {7, 1, 1}), 6}};
  const std::vector<int> sides = test::SidesOfBox(box);
  for (const int level : Levels) {
    QORPolyBodyNaryJoin join;
    join.SetOptions(OptionsAt(level));
    join.SetObserver(&observer);
    for (const auto& [shell, nbSheets] : shells)
      for (int i = 0; i < nbSheets; ++i) {
        test::Soup sheet{shell.points, {}};
        // With six sheets each side of the box becomes one of them. With one sheet the remainder
        // is 0 for every side, so all twelve triangles end up together.
        for (std::size_t t = 0; t < sides.size(); ++t)
          if (sides[t] % nbSheets == i) sheet.triangles.push_back(shell.triangles[t]);
        join.AddPolyBody(*MakeSheet(sheet), nullptr);
      }
    ASSERT_EQ(join.Run(), S_OK);
    QORPolyBody* result = nullptr;
    // Reset between Run and GetResult, so that only the surfaces reported while the body is made
    // are counted.
    observer.nbTurned = 0;
    join.GetResult(result);
    // The outer box holds 4 * 4 * 4 = 64, the cavity takes 1 away and the separate box adds 2 * 1
    // * 1 = 2. The faces turned are the six of the outer box and the single one of the cavity.
    EXPECT_NEAR(test::Volume(test::ToSoup(*BodyPtr::Attach(result))), 64 - 1 + 2, 1e-9) << level;
    EXPECT_EQ(observer.nbTurned, 6 + 1) << level;
  }
}

TEST(Join, GapsWiderThanTheToleranceStayOpen) {
  test::Random random(3);
  const test::Soup square = test::Sheet(1, 1, 2, 2, 0, random);
  // Gaps of 0.009 and 0.011 lie just on either side of the tolerance of 0.01. The first pair has
  // to become one shell, the second has to stay two.
  for (const int level : Levels)
    for (const double gap : {0.9 * Tolerance, 1.1 * Tolerance}) {
      const BodyPtr body =
          Join({square, test::Moved(square, QORMathTransformation(QORMathVector(1 + gap, 0, 0)))}, level);
      ASSERT_TRUE(body);
      EXPECT_EQ(test::NbShells(test::Welded(test::ToSoup(*body))), gap < Tolerance ? 1 : 2) << level;
    }
}

/// Returns the most faces that meet at one edge.
std::size_t MostFacesAtAnEdge(const QORPolyBody& body) {
  std::size_t most = 0;
  for (const QORPolyEdge* edge : body.GetEdges()) most = std::max(most, edge->GetUses().size());
  return most;
}

// Stands a wall on the line where two faces of a floor meet. Its lower border lies 0.005 above
// that line, well within the tolerance, but the line is no border of the floor.
TEST(Join, ABorderIsJoinedToAnInnerEdgeOnlyOnRequest) {
  test::Random random(8);
  const test::Soup floor = test::Sheet(2, 1, 2, 1, 0, random);
  std::vector<int> halves;
  for (const auto& triangle : floor.triangles)
    halves.push_back(std::ranges::any_of(triangle, [&](int point) { return floor.points[point].x > 1.5; }));
  const BodyPtr twoFaces = test::MakeBody(floor, halves);
  const double gap = 0.5 * Tolerance;
  const BodyPtr wall =
      MakeSheet({{{1, 0.2, gap}, {1, 0.8, gap}, {1, 0.8, 1}, {1, 0.2, 1}}, {{0, 1, 2}, {0, 2, 3}}});
  for (const int level : {Levels[1], Levels[2]})
    for (const bool withInternalEdges : {false, true}) {
      QORPolyBodyJoinOptions options = OptionsAt(level);
      options.WithInternalEdges(withInternalEdges);
      QORPolyBodyNaryJoin join;
      join.SetOptions(options);
      join.AddPolyBody(*twoFaces, nullptr);
      join.AddPolyBody(*wall, nullptr);
      QORPolyBody* result = nullptr;
      join.Run();
      join.GetResult(result);
      const BodyPtr body = BodyPtr::Attach(result);
      ASSERT_TRUE(body) << level;
      // Three faces are the two halves of the floor and the wall. Without the option the wall
      // stays loose, and the most is the two halves at their common edge.
      EXPECT_EQ(MostFacesAtAnEdge(*body), withInternalEdges ? 3u : 2u) << level;
    }
}

/// A sheet is no partner of its own, but both ends of one that is rolled up may find the same strip.
TEST(Join, AStripClosesTheSheetAroundIt) {
  test::Random random(1);
  constexpr int NbAround = 12, NbRows = 3;
  test::Soup tube = test::Sheet(NbAround, NbRows, NbAround, NbRows, 0, random);
  for (QORMathPoint& p : tube.points) {
    // The full turn falls short by 0.005, which at radius 1 leaves a gap of that width between the
    // two ends, half the tolerance.
    const double angle = (2 * M_PI - 0.5 * Tolerance) * p.x / NbAround;
    p = {std::cos(angle), std::sin(angle), p.y};
  }
  test::Soup strip = test::Sheet(1, NbRows, 1, NbRows, 0, random);
  // The strip leaves the tube outwards from x = 1 at angle 0, so its inner border lies within the
  // tolerance of both ends of the tube.
  for (QORMathPoint& p : strip.points) p = {1 + p.x, 0, p.y};
  for (const int level : Levels) {
    const BodyPtr body = Join({tube, strip}, level);
    ASSERT_TRUE(body);
    std::map<std::pair<int, int>, int> nbTriangles;
    const test::Soup joined = test::Welded(test::ToSoup(*body));
    // Counts the triangles at each bar. The corner numbers are put in order first, so that both
    // directions of a bar share one entry.
    for (const auto& corners : joined.triangles)
      for (int i = 0; i < 3; ++i) ++nbTriangles[std::minmax(corners[i], corners[(i + 1) % 3])];
    const auto count = [&](int triangles) {
      return std::ranges::count_if(nbTriangles, [&](const auto& bar) { return bar.second == triangles; });
    };
    // Bars with one triangle are free: the two rims of the tube with 12 each, the outer side of
    // the strip with 3 and its two short ends, 29 in all. Had the tube stayed open, there would be
    // more.
    EXPECT_EQ(count(1), 2 * NbAround + NbRows + 2) << level;
    // Along the closed seam each of the three rows has a bar where both ends of the tube and the
    // strip meet.
    EXPECT_EQ(count(3), NbRows) << level;
  }
}

TEST(Join, ACornerMayTouchASeam) {
  // By these numbers the seam passes the corner at a rounding's distance.
  const QORMathPoint low(1.427, 0.719, 0.295), high(1.427, 0.719, 0.807), corner(1.427, 0.719, 0.594);
  // The first two triangles share the side from low to high. The third has only its corner on that
  // side, at a height of 0.594 between 0.295 and 0.807.
  const std::vector<test::Soup> sheets{{{low, {1.427, 0.974, 0.295}, high}, {{0, 1, 2}}},
                                       {{low, high, {1.624, 0.719, 0.295}}, {{0, 1, 2}}},
                                       {{corner, {1.506, 0.719, 0.594}, {1.427, 0.108, 0.594}}, {{0, 1, 2}}}};
  for (const int level : Levels) {
    const BodyPtr body = Join(sheets, level);
    ASSERT_TRUE(body) << "level " << level;
    EXPECT_GE(MostFacesAtAnEdge(*body), 2u) << "level " << level;
    // The areas are about 0.0653, 0.0504 and 0.0241, together 0.1398. A triangle that got lost or
    // pulled out of shape would exceed the allowance of 0.001.
    EXPECT_NEAR(test::Area(test::ToSoup(*body)), 0.1398, 0.1 * Tolerance) << "level " << level;
  }
}

TEST(Join, HealingCutsTheSheetsThatStitchingMadeCross) {
  test::Random random(9);
  const test::Soup square = test::Sheet(1, 1, 2, 2, 0, random);
  // The squares are 0.009 apart and the wall stands midway, 0.0045 from either of them, so it
  // crosses neither before their borders are pulled together.
  const double gap = 0.9 * Tolerance, middle = 1 + 0.5 * gap;
  const test::Soup wall = {{{middle, 0.2, -1}, {middle, 0.8, -1}, {middle, 0.8, 1}, {middle, 0.2, 1}},
                           {{0, 1, 2}, {0, 2, 3}}};
  const std::vector<test::Soup> sheets = {
      square, test::Moved(square, QORMathTransformation(QORMathVector(1 + gap, 0, 0))), wall};
  const BodyPtr body = Join(sheets, Levels[2]);
  ASSERT_TRUE(body);
  // Four uses of one edge are the two squares and the wall above and below them. This needs the
  // wall to be cut along the seam.
  EXPECT_EQ(MostFacesAtAnEdge(*body), 4u);
}

TEST(Join, PlacedOperandsRunTwiceAndFacesNameTheirSheets) {
  test::Random random(4);
  const test::Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const std::vector<test::Soup> sides =
      test::LoosePatches(box, test::SidesOfBox(box), Tolerance, 0.5, random);
  for (const int level : Levels) {
    std::vector<BodyPtr> sheets;
    std::vector<QORMathTransformation> placements(sides.size());
    QORPolyBodyNaryObserverConcatenator records;
    QORPolyBodyNaryJoin join;
    for (std::size_t i = 0; i < sides.size(); ++i) {
      const QORMathTransformation motion = test::RandomMotion(random);
      // The sheet is moved away and its placement is the inverse of that motion, so that the
      // placed sheets form the box again.
      motion.ComputeInverse(placements[i]);
      // Tags need not be small, positive or consecutive: the first is -7, the second 993. Adding 7
      // and dividing by 1000 gives the index back, as (993 + 7) / 1000 = 1.
      join.AddOperand(*sheets.emplace_back(MakeSheet(test::Moved(sides[i], motion))), &placements[i],
                      1000 * static_cast<int>(i) - 7);
    }
    // A join without options refuses to run, but it can still be used once it has them.
    EXPECT_EQ(join.Run(), E_FAIL);
    join.SetOptions(OptionsAt(level));
    {
      // Holds for the first run only and ends with the braces. The second run may use more threads
      // and still has to give exactly the same points.
      const Poly::ThreadLimit limit(1);
      ASSERT_EQ(join.Run(), S_OK);
    }
    QORPolyBody *first = nullptr, *second = nullptr;
    join.GetResult(first);
    // Set between the two runs, so the records tell of the second one only.
    join.SetObserver(records.LocalObserver());
    ASSERT_EQ(join.Run(), S_OK);
    join.GetResult(second);
    const BodyPtr before = BodyPtr::Attach(first), body = BodyPtr::Attach(second);
    ASSERT_TRUE(IsShellLike(body, box));
    EXPECT_EQ(test::ToSoup(*before).points, test::ToSoup(*body).points);
    for (const QORPolyFace* face : body->GetFaces()) {
      const QORPolyBodyOperandCells& origins = records.GetOperandCells(face);
      ASSERT_EQ(origins.size(), 1u);
      const int i = (origins[0].tag + 7) / 1000;
      EXPECT_EQ(origins[0].body, sheets[i].get());
      // The result lies in the frame of the first operand, so its placement takes every face back
      // to the box, whichever sheet the face came from.
      const test::Soup placed = test::Moved(test::ToSoup(*face->GetMesh()), placements[0]);
      EXPECT_NEAR(test::Area(placed), test::Area(sides[i]), 10 * Tolerance);
      EXPECT_LT(test::Distance(placed, sides[i]), Tolerance);
    }
    // An edge of the closed box comes from the borders of at least two sheets, and both have to be
    // named.
    for (const QORPolyEdge* edge : body->GetEdges()) EXPECT_GE(records.GetOperandCells(edge).size(), 2u);
  }
}

TEST(Join, ABrokenOperandInTheMiddleFailsTheRun) {
  test::Random random(5);
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const std::vector<test::Soup> sides = test::LoosePatches(box, test::SidesOfBox(box), 0, 0, random);
  const QORMathTransformation nowhere(QORMathVector(std::nan(""), 0, 0));
  for (const int level : Levels) {
    std::vector<BodyPtr> sheets;
    QORPolyBodyNaryJoin join;
    join.SetOptions(OptionsAt(level));
    // The fourth of the sides gets a placement that is not a number. With good operands before and
    // after it, the failure has to come through from the middle of the list.
    for (const test::Soup& side : sides)
      join.AddPolyBody(*sheets.emplace_back(MakeSheet(side)), &side == &sides[3] ? &nowhere : nullptr);
    QORPolyBody* result = nullptr;
    EXPECT_LT(join.Run(), 0);
    // After a failed run there is nothing to fetch: GetResult has to fail as well and leave the
    // pointer null.
    EXPECT_LT(join.GetResult(result), 0);
    EXPECT_EQ(result, nullptr);
  }
}

TEST(EdgePriorities, TheLongestLoopsOfAllFacesComeFirst) {
  test::Random random(1);
  test::Soup washer = test::Sheet(5, 5, 5, 5, 0, random);
  // Only the four points with coordinates 2 and 3 lie that close to the centre, so just the two
  // triangles of the middle cell go. The washer then has an outer loop and a hole.
  std::erase_if(washer.triangles, [&](const std::array<int, 3>& corners) {
    return std::all_of(corners.begin(), corners.end(), [&](int corner) {
      const QORMathPoint& p = washer.points[corner];
      return std::abs(p.x - 2.5) < 0.75 && std::abs(p.y - 2.5) < 0.75;
    });
  });
  const test::Soup patch = test::Sheet(2, 2, 2, 2, 0, random);
  // The triangles of the washer get face 0, and those appended by the resize get face 1 for the
  // patch.
  std::vector<int> faces(washer.triangles.size());
  faces.resize(faces.size() + patch.triangles.size(), 1);
  const test::OverlayPtr overlay =
      test::MakeOverlay({test::MakeBody(test::Together({washer, patch}), faces)});
  QORMapOfPtrToInt numbers;
  PolyOverlay::ComputeDefaultPriorityEdgeId(*overlay, numbers);
  std::vector<int> nbVertices(numbers.Size());  // A bar is 1 long, and each loop comes back.
  for (const QORPolyOverlayEdge* edge : PolyOverlay::CollectEdgeCells(*overlay))
    nbVertices[*numbers.Find(edge)] = edge->curve->GetNbVertices();
  // The outer loop of the washer has 20 bars, that of the patch 8 and the hole 4, each with one
  // vertex more. The patch comes between both loops of the washer, so the order goes by length and
  // not by face.
  EXPECT_EQ(nbVertices, std::vector({21, 9, 5}));
}

TEST(EdgeStitcher, ContactsRunAlongTheEdgeWithTheSmallerNumber) {
  test::Random random(2);
  const test::Soup sheet = test::Sheet(1, 1, 2, 2, 0, random);
  const test::Soup beside = test::Moved(sheet, QORMathTransformation(QORMathVector(1.004, 0, 0)));
  const QORPolyBodyJoinOptions options = OptionsAt(0);
  for (const int first : {0, 1}) {
    const test::OverlayPtr overlay = test::MakeOverlay({MakeSheet(sheet), MakeSheet(beside)}, options);
    QORMapOfPtrToInt numbers;
    // The edges of operand first get the number 0 and those of the other 1, so swapping first has
    // to swap the side that carries the contacts.
    for (const QORPolyOverlayEdge* edge : PolyOverlay::CollectEdgeCells(*overlay))
      numbers.Insert(edge, edge->operand->index != first);
    QORPolyOverlayEdgeStitcher stitcher(options);
    stitcher.SetPriorities(numbers);
    const auto tree = PolyOverlay::BuildOperandBVHTree(*overlay, 1, PolyOverlay::AllOperands);
    ASSERT_EQ(stitcher.StitchEdgesInTree(*overlay, *tree, nullptr), S_OK);
    // The facing borders have two bars each, and each pair of them gives one segment.
    EXPECT_EQ(overlay->GetNbSegments(), 2u);
    for (const QORPolyOverlaySegment* const segment : overlay->Segments())
      EXPECT_EQ(segment->GetSupport(0)->GetOperand()->index, first);
  }
}

// Two triangles meet in a single point, and their lower bars lie in line within a larger triangle.
// Without a contact between the bars they form one curve; a point where they touch has to end it
// there.
TEST(CurveRegularizer, ACurveEndsWhereItsNextBarTouchesTheLast) {
  const QORMathPoint left(0, 0, 0), middle(1, 0, 0), right(3, 0, 0);
  const test::Soup flags = {{left, middle, {0, 1, 0}, right, {3, 1, 0}}, {{0, 1, 2}, {1, 3, 4}}};
  const test::Soup floor = {{{-9, -9, 0}, {9, -9, 0}, {0, 9, 0}}, {{0, 1, 2}}};
  for (const bool touch : {false, true}) {
    const test::OverlayPtr overlay = test::MakeOverlay(flags, floor);
    for (const QORPolyOverlayOperand* operand : overlay->GetOperands()) test::AddAllElements(*operand);
    QORPolyOverlayFace* const face = overlay->GetOperand(0)->faces[0];
    QORPolyOverlayTriangle* const below = overlay->GetOperand(1)->faces[0]->GetTriangle(1);
    // Vertices count from 1 here, so these bars run from left to middle, 1 long, and from middle
    // to right, 2 long.
    QORPolyOverlayBar *const shorter = face->GetBar(1, 2), *const longer = face->GetBar(2, 4);
    const auto addPoint = [&](int vertex, const QORMathPoint& position) {
      return PolyOverlay::FindOrCreatePoint(*overlay, face->GetTip(vertex), below, position);
    };
    QORPolyOverlayPoint* const joint = addPoint(2, middle);
    QORPolyOverlayPoint* const first = addPoint(1, left);
    QORPolyOverlayPoint* const last = addPoint(4, right);
    QORPolyOverlaySegment* segment = nullptr;
    ASSERT_EQ(overlay->AddSegmentOnElements(shorter, below, joint, first, segment), S_OK);
    ASSERT_EQ(overlay->AddSegmentOnElements(longer, below, joint, last, segment), S_OK);
    // The extra point joins the two bars themselves, where the points above join a vertex with the
    // triangle below.
    if (touch) PolyOverlay::FindOrCreatePoint(*overlay, shorter, longer, middle);

    QORMapOfPtrToInt ranks;
    PolyOverlay::CurveRegularizer(*overlay, [](const PolyOverlay::Bar&) { return 0; }).Run(ranks);
    // The bars are free borders, so the other side stays.
    const auto rankOf = [&](const QORPolyOverlayPoint* point) {
      const int* const rank = ranks.Find(&point->side[1]);
      // Points without a rank give -1, which no expectation below accepts.
      return rank ? *rank : -1;
    };
    // One curve numbers its points in their order; of two, the longer one comes first.
    EXPECT_EQ(rankOf(joint), touch ? 0 : 1);
    // In one curve the joint comes between the two ends, so it has rank 1 and this end has 2. Cut
    // in two, the longer curve is numbered first and starts with the joint at 0, and this end of
    // the shorter one still comes last.
    EXPECT_EQ(rankOf(first), 2);
  }
}

TEST(StitchBars, LeavesTheBarsThatHaveNoPartner) {
  test::Random random(6);
  // The sheets are 0.004 apart and their facing borders are divided into two and three bars, so
  // the bars do not match one to one.
  const test::Soup beside =
      test::Moved(test::Sheet(1, 1, 1, 3, 0, random), QORMathTransformation(QORMathVector(1.004, 0, 0)));
  const auto overlay = test::MakeOverlay({MakeSheet(test::Sheet(1, 1, 1, 2, 0, random)), MakeSheet(beside)});
  PolyOverlay::KeySet<PolyOverlay::Bar> bars;
  for (const PolyOverlay::Bar& bar : PolyOverlay::OverlayEdgeBarIterator(*overlay)) bars.Insert(bar);
  ASSERT_EQ(PolyOverlay::StitchBars(*overlay, bars, Tolerance), S_OK);
  // Stitching takes the bars that found a partner out of the set. Of the 6 + 8 border bars, the 2
  // and 3 that face each other go, and 4 + 5 = 9 stay.
  EXPECT_EQ(bars.Size(), (1 + 2 + 1) + (1 + 3 + 1u));
}

}  // namespace
