/*
 * Checks the search for contacts between operands of an overlay, along with the trees and queries
 * it rests on. A typical test turns triangle soups into bodies, puts them in one overlay, builds
 * the k-d trees and runs a contact operator. The operator hands what it finds to a callback or
 * leaves it in the overlay as points, segments and patches. The results are then compared with
 * counts worked out by hand, with brute force or with a second way of searching. Trees have to be
 * built before a search and updated after the mesh is edited.
 */
#include <gtest/gtest.h>

#include <set>

#include "Measures.h"
#include "Overlays.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayContactRegistration.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementsInRangeOperator.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleIntersectionIterator.h"
#include "QORPolyBVBVOperations.h"
#include "QORPolyBoundingSphere.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

namespace {

using namespace PolyOverlay;
using Poly::Overlay::TriangleContactOperator;
using Pairs = std::vector<std::pair<int, int>>;

// Set-up callback for searches with tolerance 0, which leaves the detector as it is.
HRESULT Exactly(QORPolyOverlayContactDetector&) { return S_OK; }

// Searches with the triangles of operand 0 in the tree of the whole overlay. Since that tree holds
// triangles of both operands, the filter admits only partners from operand 1. The filter refers to
// the overlay and stays set in the search after the return, so later calls on the same object are
// filtered too.
HRESULT DetectFromFirstOperand(QORPolyBodyOverlay& overlay, TriangleContactOperator& search) {
  BuildKDTrees(overlay, 0);
  search.SetFilter(
      [&](const Triangle&, const Triangle& b) { return overlay.GetFace(b.cellId)->operand->index == 1; });
  return search.GetContacts(OperandFaceCellIterator(overlay.GetOperand(0)), *GetTriangleKDTree(overlay),
                            Exactly, 0);
}

TEST(Detection, CubesSideBySideTouchInFourPointsFiveSegmentsAndTwoPatches) {
  const test::Soup cube = test::Box({0, 0, 0}, {2, 2, 2});
  test::Soup mirrored = test::Reversed(cube);  // so that the diagonals of the common face agree
  // The plane x = 2 stays in place, as 4 - 2 = 2, while x = 0 moves to 4. Mirroring turns the
  // triangles inside out, which the reversal above makes up for.
  for (QORMathPoint& p : mirrored.points) p.x = 4 - p.x;
  const auto overlay = test::MakeOverlay({test::MakeBody(cube), test::MakeBody(mirrored)});
  TriangleContactOperator search(*overlay);
  ASSERT_GE(DetectFromFirstOperand(*overlay, search), 0);
  // The common square has 4 corners, 4 sides and a diagonal, which gives 4 points, 4 + 1 = 5
  // segments and 2 pairs of triangles.
  EXPECT_EQ(overlay->GetNbPoints(), 4u);
  EXPECT_EQ(overlay->GetNbSegments(), 5u);
  EXPECT_EQ(overlay->GetNbPatches(), 2u);
  // The solids lie on either side of the common face, so their outward normals point against each
  // other there.
  for (const QORPolyOverlayPatch* patch : overlay->Patches())
    EXPECT_TRUE(patch->flags & QORPolyOverlayPatch::Opposite);
}

TEST(Detection, RegisteredPointsLieWhereTheirWeightsSayAndInPermanentModeOnTips) {
  const test::Soup a = test::Box({0, 0, 0}, {4, 4, 4}), b = test::Box({1, 2, 3}, {5, 6, 7});
  unsigned nbPoints = 0, nbSegments = 0;
  // The first pass, without permanent mode, stores the counts that the second one is compared
  // with.
  for (const bool permanent : {false, true}) {
    const auto overlay = test::MakeOverlay({test::MakeBody(a, test::SidesOfBox(a)), test::MakeBody(b)});
    TriangleContactOperator search(*overlay);
    // The callback registers the contact itself, so that its points can be examined both before
    // and after the registration.
    search.SetContactCallback([&](ContactRecord& record) {
      for (TriangleIntersectionIterator point(record); !point.IsEnd(); ++point) {
        double weights[2][3];
        QORPolyOverlayElement* supports[2];
        for (int side = 0; side < 2; ++side)
          EXPECT_EQ(point.GetSupportCoordinates(*overlay, side, weights[side], supports[side]), S_OK);
        // Each side names the point by an element and weights of its vertices. Both sums must lead
        // to the same place, though the elements belong to different operands.
        EXPECT_LT(
            WeightedVertexSum(supports[0], weights[0]).DistanceTo(WeightedVertexSum(supports[1], weights[1])),
            1e-14);
        EXPECT_FALSE(point.IsSameTip(*overlay));
      }
      const HRESULT code = RegisterContact(record, *overlay, permanent);
      // Registration in permanent mode puts tips where the points are, so the supports may change.
      // Side 1 must still belong to operand 1 afterwards.
      for (TriangleIntersectionIterator point(record); !point.IsEnd(); ++point)
        EXPECT_EQ(GetExplicitElement(point.GetCopointOnSide(1)->support)->GetOperand()->index, 1);
      return code;
    });
    ASSERT_GE(DetectFromFirstOperand(*overlay, search), 0);
    EXPECT_TRUE(test::IsConsistent(*overlay));

    unsigned points = 0, segments = 0;
    // Contacts within one operand are left out of the counts, as they are no part of the curve in
    // which the two surfaces meet.
    const auto joinsOperands = [](const QORPolyOverlayContact* c) {
      return c->GetSupport(0)->GetOperand() != c->GetSupport(1)->GetOperand();
    };
    for (const QORPolyOverlaySegment* segment : overlay->Segments()) segments += joinsOperands(segment);
    for (const QORPolyOverlayPoint* point : overlay->Points()) {
      if (!joinsOperands(point)) continue;
      ++points;
      EXPECT_EQ(point->IsBetweenTips(), permanent);
      // This is a squared distance, so the bound matches the 1e-14 asked of the weighted sums
      // above.
      EXPECT_LT(point->GetCopointSquareDistance(), 1e-28);
    }
    // The surfaces meet in one closed curve, the same in both modes.
    EXPECT_EQ(points, segments);
    EXPECT_TRUE(!permanent || (points == nbPoints && segments == nbSegments)) << points << ' ' << nbPoints;
    nbPoints = points;
    nbSegments = segments;
  }
}

TEST(Detection, AbsorbedTrianglesLeaveTheTreeAndCellTreesNameTheirCells) {
  const test::Soup cube = test::Box({0, 0, 0}, {1, 1, 1});
  const auto overlay =
      test::MakeOverlay({test::MakeBody(cube), test::MakeBody(cube, test::SidesOfBox(cube))});
  TriangleContactOperator search(*overlay);
  ASSERT_GE(DetectFromFirstOperand(*overlay, search), 0);
  ASSERT_GE(overlay->FreezePatches(), 0);
  QORPolyOverlayTriangleKDTree& tree = *GetTriangleKDTree(*overlay);
  // The cubes coincide, so the 24 triangles form 12 pairs of twins. One of each pair leaves the
  // tree and 12 remain.
  ASSERT_EQ(tree.ExcludeOverlappingTriangles(), S_OK);
  KeySet<Triangle> left;
  tree.GetElementsInRange(QORMathPoint(), 10, left);
  EXPECT_EQ(left.Size(), 12u);

  std::vector<Bar> bars;
  for (const QORPolyOverlayBar* bar : overlay->Bars()) bars.emplace_back(bar);
  EXPECT_EQ(Poly::Overlay::BarContactOperator(*overlay).GetContacts(bars, tree, Exactly, 0), S_FALSE);

  // The numbers 1 and 2 ask for cells of that dimension, edges and faces. The first cube is a
  // single closed face without edges, so the 12 edges of all operands come from the second cube.
  const auto edges = BuildOperandBVHTree(*overlay, 1, AllOperands),
             faces = BuildOperandBVHTree(*overlay, 2, 0);
  EXPECT_EQ(edges->GetItems(*edges->GetRoot()).size(), 12u);
  const CellBVHAttribute* leaf = CellBVHAttribute::Get(faces->GetNode(faces->GetNbNodes() - 1));
  // Operand 0 has one face, and the body counts its faces from 1.
  EXPECT_EQ(leaf->GetCell(), overlay->GetOperand(0)->body->GetFace(1));
}

TEST(Detection, TipsAndBarsTouchTrianglesWithinTheToleranceOnly) {
  constexpr double Height = 0.005;
  const test::Soup floor{{{-9, -9, 0}, {9, -9, 0}, {0, 9, 0}}, {{0, 1, 2}}},
      above{{{0, 0, Height}, {1, 0, Height}, {0, 1, Height}}, {{0, 1, 2}}};
  // The tolerances are 0.0025 and 0.01, one below and one above the gap of 0.005.
  for (const double tolerance : {Height / 2, 2 * Height})
    for (const bool searchesBars : {false, true}) {
      const auto overlay = test::MakeOverlay(floor, above);
      test::AddAllElements(*overlay->GetOperand(1));
      std::vector<Tip> tips;
      std::vector<Bar> bars;
      for (const QORPolyOverlayTip* tip : overlay->Tips()) tips.emplace_back(tip);
      for (const QORPolyOverlayBar* bar : overlay->Bars()) bars.emplace_back(bar);
      // Only operand 1 had its elements added, so there are 3 tips and 3 bars.
      ASSERT_EQ(tips.size() + bars.size(), 6u);
      BuildKDTrees(*overlay, 0);
      // The detector needs the tolerance for the single pair, while GetContacts receives the same
      // value as an argument for the search in the tree.
      const auto setUp = [&](QORPolyOverlayContactDetector& detector) {
        detector.SetTolerance(tolerance);
        return S_OK;
      };
      const QORPolyOverlayTriangleKDTree& tree = *GetTriangleKDTree(*overlay);
      const HRESULT code =
          searchesBars
              ? Poly::Overlay::BarContactOperator(*overlay).GetContacts(bars, tree, setUp, tolerance)
              : Poly::Overlay::TipContactOperator(*overlay).GetContacts(tips, tree, setUp, tolerance);
      ASSERT_GE(code, 0);
      // Within the tolerance, the three corners of the upper triangle give 3 points whether tips
      // or bars are searched. Segments need bars, so a search of tips yields none.
      EXPECT_EQ(overlay->GetNbPoints(), tolerance < Height ? 0u : 3u);
      EXPECT_EQ(overlay->GetNbSegments(), searchesBars && tolerance > Height ? 3u : 0u);
    }
}

TEST(Detection, ACellMayHaveAVolumeBesidesItsBox) {
  // A needle along the diagonal of a cube, and a corner of the cube that is far from it.
  const QORMathPoint ends[2] = {{0, 0, 0}, {8, 8, 8}};
  const auto overlay = test::MakeOverlay({test::MakeBody({{ends[0], ends[1], {8, 8, 9}}, {{0, 1, 2}}})});
  const double inflation = 0.5;
  const QORMathVector along = (ends[1] - ends[0]).Normalized();
  for (const CellVolumeKind kind :
       {CellVolumeKind::Box, CellVolumeKind::Sphere, CellVolumeKind::OrientedBox}) {
    const auto tree = BuildOperandBVHTree(*overlay, 2, kind, 0, inflation, AnyCell, 0);
    // The last node is a leaf, and the tree has only one face to hold.
    const QORPolyBoundingVolume* const volume =
        CellBVHAttribute::Get(tree->GetNode(tree->GetNbNodes() - 1))->GetVolume();
    // For the plain box the node's own box is enough, and no separate volume is stored.
    ASSERT_EQ(volume == nullptr, kind == CellVolumeKind::Box);
    if (!volume) continue;
    const auto distanceTo = [&](const QORMathPoint& point) {
      // A sphere of radius 0 stands for the point, because the distance is measured between two
      // volumes.
      const QORPolyBoundingSphere place(point, 0);
      return QORPolyBVBVOperations::GetMinimumDistance(volume, &place);
    };
    // A place 0.99 * 0.5 = 0.495 beyond either end must still be covered, with a little room for
    // rounding; a place 2 beyond must not.
    EXPECT_LE(distanceTo(ends[0] - along * (0.99 * inflation)), 0);
    EXPECT_LE(distanceTo(ends[1] + along * (0.99 * inflation)), 0);
    EXPECT_GT(distanceTo(ends[0] - along * 2), 0);
    // The corner is about 6.5 away from the diagonal. An oriented box hugs the needle and leaves
    // most of that distance, whereas a sphere around it has a radius of about 7.2 and reaches
    // nearly to the corner or past it.
    EXPECT_EQ(distanceTo({8, 0, 0}) > 4, kind == CellVolumeKind::OrientedBox);
  }
}

TEST(Detection, AVerticalRayMeetsTheBoxesOnItsWay) {
  const QORPolyBoxf box(QORMathBox({0, 0, 0}, {1, 1, 1}, {0, 1, 0}));
  // The box ends at x = 1, so a ray at 1.25 is just within a tolerance of 0.25, and the next
  // greater double is just beyond it.
  const double justOutside = std::nextafter(1.25, 2);
  // Direction -1 looks down and +1 looks up: from z = 5 the box is met only downwards, from z = -1
  // only upwards. Direction 0 meets nothing, even from inside the box. The third value widens the
  // box sideways, and the flag after it admits the ray that misses this widened box by one
  // rounding step.
  const struct {
    VerticalRay ray;
    bool meets;
  } cases[] = {
      {{{0.5, 0.5, 5}, -1}, true},
      {{{0.5, 0.5, -1}, -1}, false},
      {{{0.5, 0.5, -1}, +1}, true},
      {{{0.5, 0.5, 5}, +1}, false},
      {{{0.5, 0.5, 0.5}, 0}, false},
      {{{1.25, 0.5, 5}, -1}, false},
      {{{1.25, 0.5, 5}, -1, 0.25}, true},
      {{{justOutside, 0.5, 5}, -1, 0.25}, false},
      {{{justOutside, 0.5, 5}, -1, 0.25, true}, true},
  };
  for (const auto& [ray, meets] : cases)
    EXPECT_EQ(ray.MayMeet(box), meets) << ray.origin.x << ' ' << ray.origin.z << ' ' << ray.direction;
  // A default ray and a default box do not meet either.
  EXPECT_FALSE(VerticalRay().MayMeet(QORPolyBoxf()));
}

TEST(Detection, AFailureEndsTheWalkOverTheFacesOfAnOperand) {
  const test::Soup cube = test::Box({0, 0, 0}, {1, 1, 1});
  const auto overlay = test::MakeOverlay({test::MakeBody(cube, test::SidesOfBox(cube))});
  const QORPolyOverlayOperand* const operand = overlay->GetOperand(0);
  const auto isNotFirst = [&](QORPolyOverlayFace* face) { return face != operand->faces[0]; };
  // The cube has 6 faces and the filter drops one, so 5 can be visited. With 2, the second visit
  // fails and ends the walk at once with its code; 100 is never reached, so all 5 are visited and
  // S_FALSE is passed on.
  for (const int last : {2, 100}) {
    int nbVisited = 0;
    const auto visit = [&](QORPolyOverlayFace*) { return ++nbVisited == last ? E_ABORT : S_FALSE; };
    EXPECT_EQ(IterateOnOperandFaces(operand, isNotFirst, visit), last == 2 ? E_ABORT : S_FALSE);
    EXPECT_EQ(nbVisited, std::min(last, 5));
  }
}

TEST(Detection, BarsThatCrossAreOneClusterFromEitherOfThem) {
  const auto overlay = test::MakeOverlay(
      {test::MakeBody(test::Box({0, 0, 0}, {4, 4, 4})), test::MakeBody(test::Box({1, 2, 3}, {5, 6, 7}))});
  TriangleContactOperator search(*overlay);
  ASSERT_GE(DetectFromFirstOperand(*overlay, search), 0);
  int nbCrossings = 0;
  for (const QORPolyOverlayPoint* crossing : overlay->Points()) {
    QORPolyOverlayBar* const pair[2] = {crossing->side[0].support->AsBar(),
                                        crossing->side[1].support->AsBar()};
    // Only points with a bar on both sides are crossings; AsBar gives null for other supports.
    if (!pair[0] || !pair[1]) continue;
    ++nbCrossings;
    // The expected size of the cluster: points that touch either bar, each counted once even if it
    // touches both.
    unsigned nbPointsOnPair = 0;
    for (const QORPolyOverlayPoint* point : overlay->Points())
      nbPointsOnPair += std::any_of(pair, pair + 2, [&](const QORPolyOverlayBar* bar) {
        return point->side[0].support == bar || point->side[1].support == bar;
      });
    for (const int first : {0, 1}) {
      KeySet<QORPolyOverlayBar*> bars;
      KeySet<QORPolyOverlayPoint*> points;
      CollectBarContactCluster(pair[first], bars, points);
      EXPECT_EQ(bars.Size(), 2u);
      // The bar that the collection starts from comes first in the set.
      EXPECT_TRUE(bars[0] == pair[first] && bars.Contains(pair[1 - first]));
      EXPECT_EQ(points.Size(), nbPointsOnPair);
    }
  }
  EXPECT_GT(nbCrossings, 0);
}

TEST(Detection, ASearchBeyondItsLimitAddsNothingAndKnownContactsDoNotCount) {
  // These cubes cross along ten segments, each between its own pair of triangles.
  const auto overlay = test::MakeOverlay(
      {test::MakeBody(test::Box({0, 0, 0}, {4, 4, 4})), test::MakeBody(test::Box({1, 2, 3}, {5, 6, 7}))});
  TriangleContactOperator search(*overlay);
  // One less than the ten segments, so the search must fail, and it must do so before anything is
  // added to the overlay.
  search.MaxNbContacts = 9;
  EXPECT_EQ(DetectFromFirstOperand(*overlay, search), E_FAIL);
  EXPECT_EQ(overlay->GetNbPoints(), 0u);
  // The order matters: the pass with limit 100 registers the ten contacts, and the pass with limit
  // 0 can succeed only because these are known by then.
  for (const std::size_t limit : {100, 0}) {
    search.MaxNbContacts = limit;
    EXPECT_GE(DetectFromFirstOperand(*overlay, search), S_OK);
    EXPECT_EQ(overlay->GetNbSegments(), 10u);
  }
}

TEST(Detection, BothSearchesFindThePairsOfBruteForceAtAnyScaleAndPlace) {
  test::Random random(1);
  for (const auto& [scale, shift] : {std::pair(1.0, 0.0), {0x1p-40, 0.0}, {0x1p40, 0.0}, {1.0, 1e9}}) {
    // The error allowed grows with the size of the coordinates: about 9e-27 at scale 2^-40, but
    // 1e-5 where the bodies are shifted by 1e9.
    const double precision = 1e-14 * (scale + shift);
    // The prism has long slanted triangles, which the tree clips.
    test::Soup soups[2] = {
        test::RandomPolyhedron(random, 5),
        test::Moved(test::Prism(test::RegularPolygon(60, 0.7), -2, 2), test::RandomMotion(random))};
    for (test::Soup& soup : soups)
      for (QORMathPoint& p : soup.points) p = p * scale + QORMathVector(shift, 0, shift);
    const auto overlay = test::MakeOverlay({test::MakeBody(soups[0]), test::MakeBody(soups[1])});

    Pairs found;
    TriangleContactOperator search(*overlay);
    search.SetContactCallback([&](ContactRecord& record) {
      // Each body has a single face, so a triangle's number less 1 is its index in the soup.
      found.emplace_back(record.sides[0].number - 1, record.sides[1].number - 1);
      for (TriangleIntersectionIterator point(record); !point.IsEnd(); ++point) {
        QORMathPoint onSide[2];
        for (int side = 0; side < 2; ++side) {
          int place = 0;
          double weights[3];
          EXPECT_EQ(point.GetLocation(side, place, weights), S_OK);
          for (int k = 0; k < 3; ++k)
            onSide[side] = onSide[side] + soups[side].Corner(record.sides[side].number - 1, k) * weights[k];
        }
        EXPECT_LT(onSide[0].DistanceTo(onSide[1]), precision);
      }
      return S_OK;
    });
    ASSERT_EQ(DetectFromFirstOperand(*overlay, search), S_OK);
    // These are vectors, so the order of the pairs and the absence of duplicates are checked as
    // well.
    EXPECT_EQ(found, test::MeetingPairs(soups[0], soups[1]));

    // So does a tree that holds only what lies around the triangle at hand.
    const Pairs all = std::exchange(found, {});
    for (const Triangle& triangle : OperandFaceCellIterator(overlay->GetOperand(0))) {
      QORPolyOverlayTriangleKDTree around(*overlay);
      ASSERT_EQ(around.BuildAround({&triangle, 1}), S_OK);
      ASSERT_GE(search.GetContacts({&triangle, 1}, around, Exactly, 0), S_OK);
    }
    EXPECT_EQ(found, all);

    std::vector<Poly::Overlay::NonTolerantContactInfo> contacts;
    std::vector<Triangle> none;
    // The third way uses one bounding volume tree for each operand in place of the k-d tree, and
    // must give the same pairs in the same order.
    const auto first = BuildOperandBVHTree(*overlay, 2, 0), second = BuildOperandBVHTree(*overlay, 2, 1);
    ASSERT_EQ(
        search.GetNonTolerantContactInfo(
            *first->GetRoot(), *second->GetRoot(), [](int, int) { return true; }, {}, false, contacts, none),
        S_OK);
    Pairs ofTrees;
    for (const auto& contact : contacts)
      ofTrees.emplace_back(contact.sides[0].number - 1, contact.sides[1].number - 1);
    EXPECT_EQ(ofTrees, found);

    KeySet<Triangle> withHits;
    KeySet<Tip> tips;
    Poly::Overlay::ElementsInRangeOperator<Triangle, Triangle> inRange(*overlay);
    // The tree holds the triangles of operand 0 too. Without this, each of them would hit itself
    // and all would count as having hits.
    inRange.SkipOwnOperand(true);
    inRange.GetElementsInRange(*GetTriangleKDTree(*overlay), nullptr,
                               OperandFaceCellIterator(overlay->GetOperand(0)), 0, withHits, tips);
    for (const auto& pair : found)
      EXPECT_TRUE(withHits.Contains({overlay->GetOperand(0)->faces[0], pair.first + 1}));
    // Guards against a range search that simply returns everything: some triangles of the
    // polyhedron must have nothing near them.
    EXPECT_LT(withHits.Size(), soups[0].triangles.size());
  }
}

/// Returns the exact contacts between the triangles of the two operands.
std::vector<Poly::Overlay::NonTolerantContactInfo> FindContactsOfTrees(QORPolyBodyOverlay& overlay) {
  std::vector<Poly::Overlay::NonTolerantContactInfo> contacts;
  std::vector<Triangle> none;
  // One tree of faces for each operand; the predicate passed below admits every pair of triangles.
  const auto first = BuildOperandBVHTree(overlay, 2, 0), second = BuildOperandBVHTree(overlay, 2, 1);
  EXPECT_EQ(
      TriangleContactOperator(overlay).GetNonTolerantContactInfo(
          *first->GetRoot(), *second->GetRoot(), [](int, int) { return true; }, {}, false, contacts, none),
      S_OK);
  return contacts;
}

// All triangles of two round caps meet in the middle, where two of them say all that there is to say.
TEST(Detection, CapsThatTouchHaveContactsByTheNumberOfTheirSides) {
  std::size_t nbContacts[2] = {};
  for (const int size : {0, 1}) {
    const int nbSides = 200 << size;
    test::Soup cap{{{0, 0, 0}}, {}};
    for (const QORMathPoint2D& point : test::RegularPolygon(nbSides, 5))
      cap.points.push_back({point.x, point.y, 0});
    // A fan around point 0. The modulo closes it: with 200 sides, the last triangle is 0, 200, 1.
    for (int i = 0; i < nbSides; ++i) cap.triangles.push_back({0, i + 1, (i + 1) % nbSides + 1});
    const auto overlay = test::MakeOverlay({test::MakeBody(cap), test::MakeBody(cap)});
    const auto contacts = FindContactsOfTrees(*overlay);
    nbContacts[size] = contacts.size();
    // Whatever pairs are left out around the middle, each triangle must still be reported with its
    // twin in the other cap.
    for (int i = 1; i <= nbSides; ++i)
      EXPECT_TRUE(std::ranges::any_of(contacts, [i](const auto& contact) {
        return contact.sides[0].number == i && contact.sides[1].number == i;
      }));
  }
  // Twice the sides should give about twice the contacts. Reporting every pair that touches in the
  // middle would give four times as many, 160000 instead of 40000.
  EXPECT_LT(nbContacts[1], 3 * nbContacts[0]);
}

// Each upright triangle of one row crosses each of the other.
TEST(Detection, ManyContactsOfTreesComeInTheOrderOfTheirTriangles) {
  constexpr int Count = 150;
  test::Soup rows[2];
  for (int i = 0; i < Count; ++i)
    for (const int axis : {0, 1}) {
      // Triangle i of the first row stands in the plane x = i, that of the second in y = i. Their
      // bases run from -150 to 300 at heights 1 and 2, so they do not touch, and above any
      // crossing of two bases the triangles still rise by about 100.
      const double place = i, height = axis + 1;
      const auto add = [&](double along, double up) {
        rows[axis].points.push_back(axis == 0 ? QORMathPoint(place, along, up)
                                              : QORMathPoint(along, place, up));
      };
      add(-Count, height), add(2 * Count, height), add(Count / 2, height + Count);
      rows[axis].triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    }
  const auto overlay = test::MakeOverlay({test::MakeBody(rows[0]), test::MakeBody(rows[1])});
  const auto contacts = FindContactsOfTrees(*overlay);
  // 150 * 150 = 22500 pairs, none missing and none twice.
  ASSERT_EQ(contacts.size(), Count * Count);
  // The first side varies slowest: contact 151 is between triangles 151 / 150 + 1 = 2 and 151 %
  // 150 + 1 = 2.
  for (int i = 0; i < Count * Count; ++i) {
    EXPECT_EQ(contacts[i].sides[0].number, i / Count + 1);
    EXPECT_EQ(contacts[i].sides[1].number, i % Count + 1);
  }
}

/// The points and segments between two triangles of any operands, by their supports; each test pair by pair.
std::multiset<std::string> NameContacts(const QORPolyBodyOverlay& overlay) {
  // A multiset keeps count of equal names. This matters because points, segments and patches share
  // it, and a point and a segment between the same bar and triangle have the same name.
  std::multiset<std::string> names;
  const auto nameOf = [](const QORPolyOverlayContact* contact) {
    std::string sides[2];
    for (int side = 0; side < 2; ++side) {
      const QORPolyOverlayElement* support = contact->GetSupport(side);
      sides[side] = std::to_string(support->GetOperand()->index) + (support->IsTip()   ? " tip"
                                                                    : support->IsBar() ? " bar"
                                                                                       : " triangle");
      // A support is named by its operand, its kind and the keys of its vertices: one for a tip,
      // two for a bar, three for a triangle.
      for (int i = 0; i < (support->IsTip() ? 1 : support->IsBar() ? 2 : 3); ++i) {
        const Tip vertex = GetVertexKey(support, i);
        sides[side] += ' ' + std::to_string(vertex.cellId) + ":" + std::to_string(vertex.vertex);
      }
    }
    // The smaller name goes first, so it makes no difference which element is on which side.
    return std::min(sides[0], sides[1]) + " / " + std::max(sides[0], sides[1]);
  };
  for (const QORPolyOverlayPoint* point : overlay.Points()) names.insert(nameOf(point));
  for (const QORPolyOverlaySegment* segment : overlay.Segments()) names.insert(nameOf(segment));
  for (const QORPolyOverlayPatch* patch : overlay.Patches()) names.insert(nameOf(patch));
  return names;
}

TEST(Detection, ASearchOfManyTrianglesFindsWhatTheDetectorFindsPairByPair) {
  test::Random random(5);
  std::size_t nbFound = 0;
  for (int round = 0; round < 60; ++round) {
    // Few places, so that most triangles touch, cross or share corners; turned, they do so but for rounding.
    std::vector<zul::SharedPtr<QORPolyBody>> bodies;
    const QORMathTransformation motion = test::RandomMotion(random);
    for (int body = 0; body < 2; ++body) {
      test::Soup soup;
      // The 27 points form a 3 x 3 x 3 grid; point 14, for example, is (14 % 3, 14 / 3 % 3, 14 /
      // 9) = (2, 1, 1).
      for (int i = 0; i < 27; ++i) soup.points.push_back(QORMathPoint(i % 3, i / 3 % 3, i / 9));
      while (soup.triangles.size() < 12) {
        const int a = random() % 27, b = random() % 27, c = random() % 27;
        const QORMathVector normal = (soup.points[b] - soup.points[a]) ^ (soup.points[c] - soup.points[a]);
        // Corners that repeat or lie on one line give a zero normal, and such a triangle is drawn
        // again.
        if (normal.Norm() > 0) soup.triangles.push_back({a, b, c});
      }
      // Faces are found before the motion, while the normals are still exact; turned ones would
      // agree only up to rounding.
      const std::vector<int> faces = test::FacesByDirection(soup);
      if (round % 2) soup = test::Moved(soup, motion);
      bodies.push_back(test::MakeBody(soup, faces));
    }

    // Both overlays are made from the same bodies, one for the search and one for the detector, so
    // that their contacts can be compared by name.
    const test::OverlayPtr overlays[2] = {test::MakeOverlay(bodies), test::MakeOverlay(bodies)};
    // The second time, each contact is known.
    for (int time = 0; time < 2; ++time) {
      const std::vector<Triangle> all = OverlayFaceIterator(*overlays[0]);
      BuildKDTrees(*overlays[0], 0);
      TriangleContactOperator search(*overlays[0]);
      // Each pair is taken once and no triangle is paired with itself. Pairs within one operand
      // are included, and the loop over pairs below keeps to the same rule.
      search.SetFilter(std::less<Triangle>());
      const HRESULT code = search.GetContacts(all, *GetTriangleKDTree(*overlays[0]), Exactly, 0);

      QORPolyOverlayContactDetector detector(*overlays[1]);
      // All records are computed before the first is registered, so no registration can influence
      // what the detector finds in the same pass.
      std::vector<ContactRecord> records;
      for (const Triangle& first : all)
        for (const Triangle& second : all) {
          TriangleGeometryRecord a, b;
          if (!(first < second)) continue;
          ASSERT_EQ(FillGeometryRecord(*overlays[1], first, a), S_OK);
          ASSERT_EQ(FillGeometryRecord(*overlays[1], second, b), S_OK);
          detector.SetSide(0, a);
          detector.SetSide(1, b);
          if (ContactRecord record; detector.ComputeContact(record) == S_OK) records.push_back(record);
        }
      // Where many triangles share a bar, some contact may be refused; it ends either way.
      HRESULT codeOfPairs = S_OK;
      // Registration stops at the first refusal, so both overlays are compared with what had been
      // added up to then.
      for (std::size_t i = 0; i < records.size() && SUCCEEDED(codeOfPairs); ++i)
        codeOfPairs = RegisterContact(records[i], *overlays[1], false);
      // Only failure is compared, as the two ways may succeed with different codes.
      ASSERT_EQ(FAILED(code), FAILED(codeOfPairs)) << round;
      ASSERT_EQ(NameContacts(*overlays[0]), NameContacts(*overlays[1])) << round;
      nbFound += records.size();
    }
  }
  // Makes sure that the random triangles really meet, since two empty results would agree as well.
  EXPECT_GT(nbFound, 1000u);
}

TEST(Detection, TheTreesFollowSplitsAndMoves) {
  test::Random random(2);
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const auto overlay = test::MakeOverlay({test::MakeBody(box, test::SidesOfBox(box))});
  ASSERT_EQ(BuildKDTrees(*overlay, 0), S_OK);
  overlay->GetOperand(0)->BuildPolyBody();
  KeySet<Triangle> near;
  for (int round = 0; round < 6; ++round) {
    for (int edit = 0; edit < 100; ++edit) {
      // Listed anew for each edit, because a split changes the triangles of the face.
      const std::vector<Triangle> all = OverlayFaceIterator(*overlay);
      const Triangle key = all[random() % all.size()];
      QORPolyOverlayFace* face = overlay->GetFace(key.cellId);
      int corners[3], middle = 0;
      QORMathPoint p[3];
      GetTriangleVerticesAndPositions(face, key.triangle, corners, p);
      // Of 100 edits, the 25 whose number is divisible by 4 move a corner and the other 75 split a
      // bar. The remainder by 3 chooses which corner or bar of the triangle.
      if (const int k = edit % 3; edit % 4)
        ASSERT_EQ(face->mesh->SplitBar(corners[k], corners[(k + 1) % 3], middle), S_OK);
      else
        ASSERT_GE(QORPolyOverlayOperandEditor::SetVertexPosition(face, corners[k],
                                                                 p[k] + QORMathVector(0.1, 0.05, -0.07)),
                  0);
    }
    // After edits the tree refuses queries until it has been updated, rather than answer from old
    // positions.
    EXPECT_EQ(GetTriangleKDTree(*overlay)->GetElementsInRange(QORMathPoint(), 1, near), E_FAIL);
    ASSERT_GE(overlay->UpdateKDTrees(ApplyChangesAndRebuild), 0);

    const std::vector<Triangle> triangles = OverlayFaceIterator(*overlay);
    for (const Triangle& key : triangles) {
      QORMathPoint p[3];
      GetTrianglePositions(*overlay, key, p);
      near.RemoveAll();
      // With range 0 around one of its own corners, a triangle is found only if the tree has its
      // present position. The set is emptied before each query so that an earlier hit cannot
      // count.
      GetTriangleKDTree(*overlay)->GetElementsInRange(p[round % 3], 0, near);
      ASSERT_TRUE(near.Contains(key));
    }
    near.RemoveAll();
    GetTriangleKDTree(*overlay)->GetElementsInRange(QORMathPoint(), 100, near);
    // A radius of 100 takes in the whole body, so equal counts show that no replaced triangle is
    // left in the tree.
    EXPECT_EQ(near.Size(), triangles.size());

    KeySet<Bar> bars;
    GetEdgeBarKDTree(*overlay)->GetElementsInRange(QORMathPoint(), 100, bars);
    const std::vector<Bar> edgeBars = OverlayEdgeBarIterator(*overlay);
    // Compared as sets, because the tree returns the bars in an order of its own.
    EXPECT_EQ(std::set(bars.begin(), bars.end()), std::set(edgeBars.begin(), edgeBars.end()));

    std::vector<std::pair<Tip, double>> found;
    const std::vector<Tip> tips = OverlayTipIterator(*overlay);
    for (const Tip& tip : tips)
      GetTipKDTree(*overlay)->FindTipsInRadius(GetTipHandlePosition(*overlay, tip), 0, found);
    // Results pile up over the loop. Each tip finds at least itself, and more if others share its
    // place, hence no exact count here.
    EXPECT_GE(found.size(), tips.size());
    found.clear();
    GetTipKDTree(*overlay)->FindTipsInRadius(QORMathPoint(), 100, found);
    // One query around everything must return each tip once.
    EXPECT_EQ(found.size(), tips.size());
  }
}

}  // namespace
