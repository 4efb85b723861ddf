// The triangulator and the passes by themselves, judged by the meshes that they leave.

#include <set>
#include <utility>

#include "CutSolids.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayFlatPlaces.h"
#include "PolyOverlayFlatTriangleClusters.h"
#include "PolyOverlayOverlayRule.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTipInsertion.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyOverlayFirstPassProcessor.h"
#include "QORPolyBodyOverlayOnePassProcessor.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"
#include "RandomCases.h"

namespace {

using namespace test;
using Builder = QORPolyBodyOverlayIterativeBuilder;
using Triangulator = QORPolyOverlayTriangulatorN;
using TriangleKey = PolyOverlay::Triangle;

// The corners are whole numbers from 0 to 4. The high corner is drawn from low + 1 upwards, so no
// side is shorter than 1: a low of 3 leaves only 4. On so coarse a grid two boxes often share
// planes, edges or corners, which brings out coincident contacts.
Soup GridBox(Random& random) {
  QORMathPoint low, high;
  for (int axis = 0; axis < 3; ++axis) {
    low[axis] = UniformInt(random, 0, 3);
    high[axis] = UniformInt(random, static_cast<int>(low[axis]) + 1, 4);
  }
  return Shuffled(Box(low, high), random);
}

// The random motion turns the cube away from the grid of GridBox, so that pairs of these cubes
// generally cross without shared planes.
Soup TurnedCube(Random& random) { return Moved(Box({-1, -1, -1}, {1, 1, 1}), RandomMotion(random)); }

// The second cube is the first one shifted by (1, 2, 3). They overlap in the box from (1, 2, 3) to
// (4, 4, 4), and no two of their faces lie in one plane, so the contacts form a single closed
// curve.
std::vector<Soup> ShiftedCubes() { return {Box({0, 0, 0}, {4, 4, 4}), Box({1, 2, 3}, {5, 6, 7})}; }

/// Registers the contacts between all operands at once, and cuts nothing.
void FindContacts(QORPolyBodyOverlay& overlay) {
  // The trees have to exist before the search, which is handed one of them below. A failed
  // assertion leaves only this helper; the calling test goes on.
  ASSERT_EQ(PolyOverlay::BuildKDTrees(overlay, 0), S_OK);
  Poly::Overlay::TriangleContactOperator search(overlay);
  // Accepting a pair only in ascending order of operands finds each pair once, and drops pairs
  // within one operand.
  search.SetFilter([&](const TriangleKey& a, const TriangleKey& b) {
    return overlay.GetCell(a.cellId)->operand->index < overlay.GetCell(b.cellId)->operand->index;
  });
  // The callback returns success without touching the detector, so the contacts are registered
  // just as they were found.
  const auto asItIs = [](QORPolyOverlayContactDetector&) { return S_OK; };
  ASSERT_GE(search.GetContacts(PolyOverlay::OverlayFaceIterator(overlay),
                               *PolyOverlay::GetTriangleKDTree(overlay), asItIs, 0),
            0);
}

int CountTriangles(const QORPolyBodyOverlay& overlay, int operand) {
  return static_cast<int>(PolyOverlay::OperandFaceCellIterator(overlay.GetOperand(operand)).size());
}

TEST(Triangulator, CutsShiftedCubesInOneRunAndTellsItsObserver) {
  // One call is expected for each triangle that is taken away and one for each piece that replaces
  // it, so the difference of the two counters is the growth of all meshes together.
  struct Counter : Triangulator::Observer {
    void PrepareToReplaceTriangle(QORPolyOverlayFace*, int, const QORPolyPolygon2D&) override {
      ++nbReplaced;
    }
    void ReactToNewTriangle(QORPolyOverlayFace*, int) override { ++nbNew; }
    int nbReplaced = 0, nbNew = 0;
  } counter;
  CutSolids solids(ShiftedCubes(), true);
  QORPolyBodyOverlay& overlay = *solids.overlay;
  FindContacts(overlay);
  // The number is read before the cut because the expected sizes below follow from the contacts
  // that the search has found.
  const int nbPoints = overlay.GetNbPoints();
  ASSERT_EQ(Triangulator(overlay, nullptr).Run(nullptr, &counter, nullptr), S_OK);
  ASSERT_GE(PolyOverlay::PostProcessContacts(overlay, nullptr, nullptr), 0);
  EXPECT_TRUE(solids.Agree());
  // Each new vertex adds two triangles to a closed surface.
  EXPECT_EQ(CountTriangles(overlay, 0), 12 + 2 * nbPoints);
  // Each point becomes a vertex in both cubes. Inside a triangle it turns one into three, on an
  // edge two into four, so either way it adds two per cube and four in all.
  EXPECT_EQ(counter.nbNew - counter.nbReplaced, 4 * nbPoints);
  // Everything is cut by now, and a further run has to say so with S_FALSE, not with S_OK.
  EXPECT_EQ(PolyOverlay::Triangulate(overlay, nullptr, nullptr), S_FALSE);
}

TEST(Triangulator, CutsOneOperandAndLeavesTheOther) {
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    // The shape changes with each i and the flag with every second one, so four cases in a row
    // cover all combinations: 0 is a grid pair with true, 1 a turned pair with true, 2 and 3 the
    // same pairs with false.
    CutSolids solids(i % 2 ? std::vector{TurnedCube(random), TurnedCube(random)}
                           : std::vector{GridBox(random), GridBox(random)},
                     i % 4 < 2);
    QORPolyBodyOverlay& overlay = *solids.overlay;
    FindContacts(overlay);
    ASSERT_GE(PolyOverlay::Triangulate(*overlay.GetOperand(0), nullptr, nullptr), 0) << i;
    ASSERT_TRUE(solids.AreIntact()) << i;
    // Twelve is the size of an uncut box, so the second operand must not have gained a single
    // piece.
    EXPECT_EQ(CountTriangles(overlay, 1), 12) << i;
    // After the cut a point may rest on a bar or triangle only in operand 1. In operand 0 each
    // support must have become a tip.
    for (const QORPolyOverlayPoint* point : overlay.Points())
      for (const QORPolyCopoint& side : point->side)
        EXPECT_TRUE(side.support->IsTip() || side.support->GetOperand()->index == 1) << i;
  }
}

/// Where the manager of clusters completes the pairs of tips by itself, and where the cuts of two operands
/// meet on one that is to stay.
TEST(Triangulator, GivesTheSamePiecesInOtherWays) {
  for (int i = 0; i < Cases(20); ++i)
    for (const bool isAlone : {false, true}) {
      // The generator starts anew from i in both modes, so the cut of one operand and the cut of
      // all see the same three solids.
      Random random(i);
      std::vector<Soup> soups;
      for (int k = 0; k < 3; ++k) soups.push_back(i % 2 ? TurnedCube(random) : GridBox(random));
      CutSolids solids(soups, i % 4 < 2);
      QORPolyBodyOverlay& overlay = *solids.overlay;
      FindContacts(overlay);
      // The constructor decides what is cut: given an operand it divides only that one, given the
      // overlay it divides all three.
      const auto triangulator = isAlone ? std::make_unique<Triangulator>(*overlay.GetOperand(0), nullptr)
                                        : std::make_unique<Triangulator>(overlay, nullptr);
      triangulator->options.clusterManagerFlag = false;
      triangulator->options.triangleContactMode = Triangulator::IntersectionsWithCompletion;
      // Initialize is called by hand here, after the options have been changed, so that it meets
      // the mode that this test wants.
      triangulator->Initialize(nullptr);
      ASSERT_EQ(triangulator->Run(nullptr, nullptr, nullptr), S_OK) << i;
      // When one operand is cut alone, its partners still lack the matching vertices, so agreement
      // can't be asked for. What can be checked is that the solids stay intact and the other two
      // keep 12 triangles each.
      if (isAlone) {
        ASSERT_TRUE(solids.AreIntact()) << i;
        EXPECT_EQ(CountTriangles(overlay, 1) + CountTriangles(overlay, 2), 24) << i;
      } else {
        ASSERT_GE(PolyOverlay::PostProcessContacts(overlay, nullptr, nullptr), 0) << i;
        ASSERT_TRUE(solids.Agree()) << i;
      }
    }
}

/// The cuts of two operands cross inside the triangles of a third.
TEST(Triangulator, ResolvesCrossingsInEitherMode) {
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    CutSolids solids({TurnedCube(random), TurnedCube(random), TurnedCube(random)}, i % 4 < 2);
    QORPolyBodyOverlay& overlay = *solids.overlay;
    FindContacts(overlay);
    // One manager serves both the triangulator and the post-processing, which so works on the
    // clusters that the run has built.
    const auto manager = std::make_shared<QORPolyOverlayClusterManager>(overlay, true);
    Triangulator triangulator(overlay, manager);
    // The mode changes with each i and the flag above with every second one, so every four cases
    // cover all four combinations.
    triangulator.options.triangleContactMode =
        i % 2 ? Triangulator::FirstIntersections : Triangulator::IntersectionsWithCompletion;
    // Each tip answers with its own position, so this callback moves nothing. It is passed by
    // address and has to live until Run returns.
    const Triangulator::TipPosition ownPosition = [](const QORPolyOverlayTip& tip) { return tip.position; };
    ASSERT_EQ(triangulator.Run(&ownPosition, nullptr, nullptr), S_OK) << i;
    ASSERT_GE(Triangulator::PostProcess::Run(overlay, nullptr, manager, nullptr, nullptr, true), 0) << i;
    ASSERT_TRUE(solids.Agree()) << i;
  }
}

/// Without a second search only the patches that the triangulator rebuilds say which pieces cover each other.
TEST(Passes, RebuildPatchesWhenNoSearchFollows) {
  QORPolyBodyOverlayOptions options;
  options.SetDisableIterativeConvergence(true);
  for (int i = 0; i < Cases(60); ++i) {
    Random random(i);
    CutSolids solids({GridBox(random), GridBox(random)}, i % 2, options);
    ASSERT_EQ(Builder(*solids.overlay).Run(nullptr), S_OK) << i;
    ASSERT_TRUE(solids.Agree()) << i;
    // A piece is known by the set of its corner positions, whatever its operand, its first corner
    // or its orientation. Coordinates are compared exactly, so matching pieces need bitwise equal
    // values up to the sign of zero.
    std::set<std::set<std::array<double, 3>>> inPlay;
    for (const TriangleKey& key : PolyOverlay::OverlayFaceIterator(*solids.overlay)) {
      // Of pieces that cover each other at most one may remain in play. If a patch were missing,
      // both would get here and the second insertion would fail.
      if (!PolyOverlay::IsInPlay(*solids.overlay, key)) continue;
      QORMathPoint p[3];
      PolyOverlay::GetTrianglePositions(*solids.overlay, key, p);
      ASSERT_TRUE(
          inPlay.insert({{p[0].x, p[0].y, p[0].z}, {p[1].x, p[1].y, p[1].z}, {p[2].x, p[2].y, p[2].z}})
              .second)
          << i;
    }
  }
}

TEST(Passes, ThreeBoxesOnAGridAndASolidAlongItself) {
  for (int i = 0; i < Cases(60); ++i) {
    Random random(i);
    const std::vector boxes{GridBox(random), GridBox(random), GridBox(random)};
    // Every third case puts the three boxes into one operand, which then overlaps itself. The
    // other cases keep them as three operands.
    CutSolids solids(i % 3 ? boxes : std::vector{Together(boxes)}, i % 3 == 1);
    Builder builder(*solids.overlay);
    // The processor gets true exactly in the cases with a single operand, where all contacts lie
    // between parts of the same solid.
    builder.SetPassProcessor(std::make_shared<Builder::FirstPassProcessor>(i % 3 == 0));
    ASSERT_EQ(builder.Run(nullptr), S_OK) << i;
    ASSERT_TRUE(solids.Agree()) << i;
  }
}

/// Faces that lie in one plane only up to rounding: the passes may give up, but soon, and they never lie.
TEST(Passes, AgreeOrRefuseWhereFacesNearlyCoincide) {
  int nbRefused = 0;
  for (int i = 0; i < Cases(40); ++i) {
    Random random(i);
    const QORMathTransformation tilt = RandomMotion(random);
    // Both boxes get the same tilt. Faces that shared a plane on the grid still do so afterwards,
    // but only up to the rounding of the turned coordinates.
    CutSolids solids({Moved(GridBox(random), tilt), Moved(GridBox(random), tilt)}, i % 2);
    // A refusal is only counted. A run that claims success must agree within 1e-9, since the
    // operands themselves carry rounding errors.
    if (FAILED(Builder(*solids.overlay).Run(nullptr)))
      ++nbRefused;
    else
      ASSERT_TRUE(solids.Agree(1e-9)) << i;
  }
  // The bound keeps refusals the exception: with 40 cases at most 40 / 3 + 1 = 14 may fail.
  EXPECT_LE(nbRefused, Cases(40) / 3 + 1);
}

/// Pieces much thinner than the tolerance would be cut again and again.
TEST(Passes, FlatPlacesTakeNoVertexCloseToABar) {
  constexpr double Tolerance = 0.1;
  // Each pair holds the offset of the corner and the triangles it should add. At 0.03 the corner
  // (5, 5.03, 0) is about 0.021 from the diagonal, below the tolerance of 0.1, and neither box
  // changes. At 1.0 it is about 0.71 away, and each box gains one vertex and so two triangles.
  for (const auto& [distance, added] : {std::pair(0.03, 0), std::pair(1.0, 2)}) {
    // One corner of the upper box lies beside the middle of the lower one, where both diagonals pass.
    CutSolids solids({Box({0, 0, -1}, {10, 10, 0}), Box({5, 5 + distance, 0}, {25, 17, 1})}, false);
    ASSERT_EQ(PolyOverlay::BuildKDTrees(*solids.overlay, 0), S_OK);
    EXPECT_GE(PolyOverlay::RefineFlatPlaces(*solids.overlay, 0, Tolerance, 0.1 * Tolerance, {}), 0);
    for (const int operand : {0, 1}) EXPECT_EQ(CountTriangles(*solids.overlay, operand), 12 + added);
  }
}

/// Nearly all triangles of one fan cross nearly all of another one.
TEST(Passes, ATolerantCutOfFansThatLieOnEachOtherCostsTheirSumNotTheirProduct) {
  QORPolyBodyOverlayOptions options;
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(1e-6);
  // The lambda returns a number, so it can only use EXPECT; the ASSERT macros return nothing and
  // would not compile here.
  const auto countPieces = [&](int corners) {
    const Soup disc = Prism(RegularPolygon(corners, 1), 0, 1);
    // The shift lies in the plane of the discs, so both tops and both bottoms stay coplanar and
    // overlap widely.
    CutSolids solids({disc, Moved(disc, QORMathTransformation(QORMathVector(0.3, 0.2, 0)))}, false, options);
    EXPECT_EQ(Builder(*solids.overlay).Run(nullptr), S_OK);
    EXPECT_TRUE(solids.Agree(1e-7));
    return CountTriangles(*solids.overlay, 0) + CountTriangles(*solids.overlay, 1);
  };
  // With twice the corners a cost that follows the sum doubles, while one that follows the product
  // grows fourfold. The factor 3 lies between the two.
  EXPECT_LT(countPieces(160), 3 * countPieces(80));
}

TEST(Passes, BothProcessorsFindWhatTouchesAndHeedTheirConditions) {
  for (const bool isAllowed : {true, false})
    for (const bool atOnce : {true, false}) {
      CutSolids solids({Box({0, 0, 0}, {2, 2, 2}), Box({0, 0, 0}, {2, 2, 2})});
      // The parameter is generic because the two processors have different types. The overlay
      // belongs to the test, so its patches can be counted after the builder is gone.
      const auto run = [&](auto processor) {
        processor->SetContactCondition([=](const TriangleKey&, const TriangleKey&) { return isAllowed; });
        Builder builder(*solids.overlay);
        builder.doFreezePatches = false;
        builder.SetPassProcessor(processor);
        return builder.Run(nullptr);
      };
      ASSERT_EQ(atOnce ? run(std::make_shared<Builder::OnePassProcessor>())
                       : run(std::make_shared<Builder::FirstPassProcessor>(false)),
                S_OK);
      // The boxes are equal, so their 12 triangles coincide in pairs and give 12 patches. A
      // condition that refuses every pair must leave none.
      EXPECT_EQ(solids.overlay->GetNbPatches(), isAllowed ? 12u : 0u);
    }
}

/// Equal cubes: whatever is put into one has to come into the other, and their pieces have to be tied again.
TEST(TipInsertion, ReachesAllMatesOfABarOrTriangle) {
  for (int i = 0; i < Cases(20); ++i) {
    Random random(i);
    // A side of 64 and weights in quarters keep all coordinates exact in binary through six
    // insertions, so positions can be compared with ==.
    const Soup cube = Box({0, 0, 0}, {64, 64, 64});
    CutSolids solids({Shuffled(cube, random), Shuffled(cube, random)}, i % 2);
    QORPolyBodyOverlay& overlay = *solids.overlay;
    FindContacts(overlay);
    // The implicit segments and patches have to be there before the first insertion, since it is
    // along these ties that a new vertex reaches the other cube.
    ASSERT_GE(PolyOverlay::CompleteTipContacts(overlay, PolyOverlay::AddImplicitSegmentsAndPatches), 0);
    constexpr int NbInsertions = 6;
    for (int k = 0; k < NbInsertions; ++k) {
      // The list is taken anew in each round because an insertion divides triangles, and an older
      // list would miss the new pieces.
      const std::vector<TriangleKey> triangles = PolyOverlay::OverlayFaceIterator(overlay);
      const TriangleKey triangle = triangles[UniformInt(random, 0, static_cast<int>(triangles.size()) - 1)];
      PolyOverlay::Bar bars[3];
      PolyOverlay::GetTriangleBarHandles(overlay.GetFace(triangle.cellId), triangle.triangle, bars);
      const double onBar[2] = {0.25, 0.75}, inside[3] = {0.25, 0.25, 0.5};
      QORMathPoint first, second;
      // The ends are read before the insertion divides the bar. They also fix the order of the
      // weights: with 0.25 and 0.75 the tip lies three quarters of the way from first to second.
      PolyOverlay::GetBarPositions(overlay, bars[0], first, second);
      SCOPED_TRACE(testing::Message() << i << ' ' << k);
      const QORPolyOverlayTip* const tip = k % 2
                                               ? PolyOverlay::InsertTipOnBar(overlay, bars[0], onBar)
                                               : PolyOverlay::InsertTipInTriangle(overlay, triangle, inside);
      EXPECT_TRUE(PolyOverlay::HasPermanentMate(tip));
      EXPECT_TRUE(k % 2 == 0 || tip->position == first * onBar[0] + second * onBar[1]);
    }
    // Each insertion adds one vertex and two triangles to either cube, and each piece has a mate,
    // so six insertions lead from 12 patches to 24.
    EXPECT_EQ(overlay.GetNbPatches(), 12u + 2 * NbInsertions) << i;
    ASSERT_TRUE(solids.Agree()) << i;
  }
}

/// A cube in which the first triangle is split on one side, and a flat triangle closes the gap.
Soup CubeWithCap() {
  Soup cube = Box({0, 0, 0}, {4, 4, 4});
  // The binding is a copy. A reference would let the assignment to this triangle below overwrite c
  // with the new index, and the two pieces would then be wrong.
  const auto [a, b, c] = cube.triangles[0];
  const int middle = static_cast<int>(cube.points.size());
  cube.points.push_back(cube.points[a] * 0.25 + cube.points[b] * 0.75);
  // The new corner lies on the side from a to b, so this triangle has no area, yet it keeps the
  // surface closed: its long side meets the old neighbour, its short ones the two pieces. The cube
  // now has 9 points and 14 triangles.
  cube.triangles[0] = {a, b, middle};
  cube.triangles.insert(cube.triangles.end(), {{a, middle, c}, {middle, b, c}});
  return cube;
}

TEST(TipInsertion, AFlatTriangleBesideTheBarIsDividedInItsChart) {
  CutSolids solids({CubeWithCap()});
  QORPolyBodyOverlay& overlay = *solids.overlay;
  QORPolyOverlayFace* const face = overlay.GetOperand(0)->faces[0];
  const auto countFlat = [&] {
    int count = 0;
    for (const TriangleKey& key : PolyOverlay::BodyCellCursor(face))
      count += PolyOverlay::IsTriangleOneSided(face, key.triangle);
    return count;
  };
  // Meshes count from one, so triangle 1 is the flat triangle that CubeWithCap puts at index 0.
  PolyOverlay::SetTriangleSided(face, 1);
  PolyOverlay::Bar bars[3];
  PolyOverlay::GetTriangleBarHandles(face, 1, bars);
  const auto getLength = [&](const PolyOverlay::Bar& bar) {
    return PolyOverlay::GetBarSquareLength(overlay, bar);
  };
  const double half[2] = {0.5, 0.5};
  // The longest bar is the whole side, the other two are its parts. The new tip at one half misses
  // the corner at three quarters, so the flat triangle has to fall into two flat ones, and both
  // have to count as one-sided.
  PolyOverlay::InsertTipOnBar(overlay, *std::ranges::max_element(bars, {}, getLength), half);
  EXPECT_EQ(countFlat(), 2);
  EXPECT_TRUE(IsManifold(ToSoup(*face->mesh)));
}

TEST(FlatTriangles, ACapIsSplitAtItsMiddleCorner) {
  CutSolids solids({CubeWithCap()});
  QORPolyBodyOverlay& overlay = *solids.overlay;
  PolyOverlay::MakeDegenerateTrianglesPermanent(overlay, TriangleKey(overlay.GetOperand(0)->faces[0], 1),
                                                true);
  EXPECT_TRUE(solids.Agree());
  EXPECT_TRUE(overlay.AreAllPointsConformal());
  // The new vertex and the middle corner are one place, and so have to be one cluster.
  std::set<PolyOverlay::Tip> clusters;
  // Tips of one permanent cluster share a reference key, so the set counts clusters. Nine are
  // expected: the eight corners of the cube and the middle corner.
  for (const PolyOverlay::Tip& tip : PolyOverlay::OverlayTipIterator(overlay))
    clusters.insert(PolyOverlay::GetPermanentRefKey(overlay, tip));
  EXPECT_EQ(clusters.size(), CubeWithCap().points.size());
}

TEST(CleanUps, DoubleTrianglesCancelAndFlatOnesLeaveThePlay) {
  Soup soup = CubeWithCap();
  const int first = static_cast<int>(soup.points.size());
  soup.points.insert(soup.points.end(), {{9, 0, 0}, {9, 1, 0}, {9, 0, 1}});
  // The same three corners are added in both orientations, apart from the cube, as the last two of
  // 16 triangles.
  soup.triangles.insert(soup.triangles.end(), {{first, first + 1, first + 2}, {first, first + 2, first + 1}});
  CutSolids solids({soup});
  QORPolyOverlayFace* face = solids.overlay->GetOperand(0)->faces[0];
  ASSERT_EQ(PolyOverlay::CheckOperandFaceMeshes(*solids.overlay, 0, false), S_OK);
  EXPECT_FALSE(PolyOverlay::IsInPlay(face, 1));
  // One of the two opposite triangles is dropped and the other stays as number 15 with a winding
  // number of 0, since their orientations cancel. The flat triangle is still counted, though it is
  // out of play.
  EXPECT_EQ(CountTriangles(*solids.overlay, 0), 15);
  EXPECT_EQ(PolyOverlay::GetTriangleFirstWN(face, 15, 0), 0);

  // Without its last triangle the three added points belong to nothing, and the removal of
  // isolated vertices has to bring the mesh back to the 9 points of the cube.
  face->RebuildEditableMesh()->RemoveTriangle(15);
  ASSERT_GE(PolyOverlay::RemoveIsolatedVertex(*solids.overlay), 0);
  EXPECT_EQ(face->mesh->GetNbVertices(), first);
}

TEST(Rules, AChainFollowsItsMajorityAndGoesWhenItDangles) {
  /// Wants the curve to run around the cubes' common corner; the first few segments dissent or abstain.
  struct Rule : PolyOverlay::OverlayRule {
    // The cross product of the arms from the centre to both ends is projected on (1, 1, 1). Its
    // sign tells which way the segment runs around that axis. The centre is the middle of the
    // overlap from (1, 2, 3) to (4, 4, 4).
    static int GetSense(const QORPolyOverlaySegment* segment) {
      const QORMathPoint center(2.5, 3, 3.5);
      return ((segment->begin->GetPosition() - center) ^ (segment->end->GetPosition() - center)) *
                         QORMathVector(1, 1, 1) >
                     0
                 ? 1
                 : -1;
    }
    bool OrientSegment(QORPolyOverlaySegment* segment, int& sign) override {
      // The counter drops with every call, so just the first two segments asked vote against the
      // rest. The returned flag says whether the vote counts at all.
      sign = nbDissenting-- > 0 ? -GetSense(segment) : GetSense(segment);
      return votes;
    }
    bool KeepPoint(QORPolyOverlayPoint*) override { return true; }
    bool CanDropDanglingChain(QORPolyOverlayPoint*) override { return true; }
    int nbDissenting = 2;
    bool votes = true;
  };
  enum Case { Closed, Abstaining, Open };
  for (const Case kind : {Closed, Abstaining, Open}) {
    CutSolids solids(ShiftedCubes());
    QORPolyBodyOverlay& overlay = *solids.overlay;
    FindContacts(overlay);
    const unsigned nbSegments = overlay.GetNbSegments();
    // Taking one segment out of the closed curve leaves a chain with two loose ends, which may be
    // dropped as a whole.
    if (kind == Open) overlay.RemoveSegment(*overlay.Segments());
    Rule rule;
    rule.votes = kind != Abstaining;
    ASSERT_EQ(PolyOverlay::ApplyRules(overlay, rule), S_OK);
    // Only the closed curve with votes survives. Without any vote it has no direction and goes,
    // and so does the open chain.
    EXPECT_EQ(overlay.GetNbSegments(), kind == Closed ? nbSegments : 0u);
    // A closed curve has as many points as segments, and after a removal both counts have to be
    // zero.
    EXPECT_EQ(overlay.GetNbPoints(), overlay.GetNbSegments());
    // The two dissenters must have been overruled: each multiplicity equals the sense of its
    // segment, also for those that voted the other way.
    for (const QORPolyOverlaySegment* segment : overlay.Segments())
      EXPECT_EQ(segment->multiplicity, Rule::GetSense(segment));
  }
}

}  // namespace
