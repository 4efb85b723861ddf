// Operands that need no cutting are tied at their equal vertices. All that follows from that is compared with
// a search by position over all triangles.

#include <algorithm>
#include <set>

#include "LatticeBoxes.h"
#include "Overlays.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayConformityIssue.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayContactSupports.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMateCorrespondence.h"
#include "PolyOverlayMinBars.h"
#include "PolyOverlayOverlappingTriangles.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyOverlayClusterBarConcatenator.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORSoftwareConfiguration.h"

namespace test {
namespace {

using PolyOverlay::Bar;
using PolyOverlay::OrientedTriangle;
using PolyOverlay::Tip;
using TriangleKey = PolyOverlay::Triangle;
using Place = std::array<double, 3>;

// Places are compared exactly, without a tolerance. The tests therefore need operands whose common
// vertices have equal coordinates, as lattice boxes have.
Place PlaceOf(const QORMathPoint& point) { return {point.x, point.y, point.z}; }

/// Joins the vertices at each place in a chain, and lets the passes do the rest.
OverlayPtr MakeTied(const std::vector<Soup>& soups, const QORPolyBodyOverlayOptions& options = {}) {
  // The second body is made without face numbers, the others with a face for each direction.
  // QueriesLeadFromOneOfTwoEqualCubesToTheOther counts on all triangles of the second operand
  // lying on its first face.
  std::vector<zul::SharedPtr<QORPolyBody>> bodies;
  for (const Soup& soup : soups)
    bodies.push_back(bodies.size() == 1 ? MakeBody(soup) : MakeBody(soup, FacesByDirection(soup), true));
  const OverlayPtr overlay = MakeOverlay(bodies, options);

  // Each place remembers the tip seen last there, and the next one is linked to that tip alone.
  // Three equal vertices get two links, 1-2 and 2-3; that 1 and 3 belong together has to follow
  // from the chain.
  std::map<Place, Tip> lastAt;
  std::vector<QORPolyOverlayPoint*> points;
  for (const Tip& key : PolyOverlay::OverlayTipIterator(*overlay)) {
    Tip& last = lastAt[PlaceOf(GetTipHandlePosition(*overlay, key))];
    if (!last.IsNull()) overlay->AddPointBetweenTips(last, key, points.emplace_back());
    last = key;
  }
  // Only points have been added so far. This pass derives the contacts of bars and triangles from
  // them.
  EXPECT_GE(PolyOverlay::AddImplicitElements(*overlay, points), S_OK);
  return overlay;
}

/// The triangles at each vertex, along each bar and on each triangle, all named by their corners' places.
std::map<std::set<Place>, std::set<TriangleKey>> SearchByPlace(const QORPolyBodyOverlay& overlay) {
  std::map<std::set<Place>, std::set<TriangleKey>> found;
  for (const TriangleKey& key : PolyOverlay::OverlayFaceIterator(overlay)) {
    QORMathPoint corners[3];
    GetTrianglePositions(overlay, key, corners);
    // The bits of subset choose corners: 1, 2 and 4 stand for a vertex, 3, 5 and 6 for a bar and 7
    // for the whole triangle. Each triangle is thus filed under seven keys, and since a key is a
    // set, neither the orientation nor the first corner matters.
    for (unsigned subset = 1; subset < 8; ++subset) {
      std::set<Place> places;
      for (int i = 0; i < 3; ++i)
        if (subset >> i & 1) places.insert(PlaceOf(corners[i]));
      found[places].insert(key);
    }
  }
  return found;
}

template <class Walk>
std::set<TriangleKey> KeysOf(const Walk& walk) {
  std::set<TriangleKey> keys;
  // A set would hide a repeated visit, so the result of the insertion is checked: a walk has to
  // give each triangle once.
  for (const OrientedTriangle& around : walk) EXPECT_TRUE(keys.insert(around.GetKey()).second);
  return keys;
}

// The normal is not scaled to length 1. Triangles with two legs of 1 at a right angle have it
// anyway, so the product of two coincident ones is exactly 1 or -1 and can be compared with a
// sign. Larger triangles would break those comparisons.
QORMathVector NormalOf(const QORPolyBodyOverlay& overlay, const TriangleKey& key) {
  QORMathPoint p[3];
  GetTrianglePositions(overlay, key, p);
  return (p[1] - p[0]) ^ (p[2] - p[0]);
}

// Takes every triangle of the overlay, with its corners and its sides, and compares each lookup
// with the group found by position. A failed ASSERT only leaves this function, so a caller that
// goes on afterwards has to check for fatal failures.
void CheckAgainstSearch(QORPolyBodyOverlay& overlay) {
  auto byPlace = SearchByPlace(overlay);
  for (const TriangleKey& key : PolyOverlay::OverlayFaceIterator(overlay)) {
    QORPolyOverlayFace* const face = overlay.GetFace(key.cellId);
    int v[3];
    QORMathPoint p[3];
    GetTriangleVerticesAndPositions(overlay, key, v, p);

    // The group contains the triangle itself, so the iteration over its mates has to report that
    // one too.
    const std::set<TriangleKey>& equal = byPlace[{PlaceOf(p[0]), PlaceOf(p[1]), PlaceOf(p[2])}];
    std::set<TriangleKey> mates;
    IterateThroughPermanentMateTriangles(overlay, key, [&](const TriangleKey& mate, int sign) {
      mates.insert(mate);
      EXPECT_EQ(sign, NormalOf(overlay, key) * NormalOf(overlay, mate));
      return S_OK;
    });
    ASSERT_EQ(mates, equal);
    // The reference of a group is its smallest key, which is the first in the ordered set.
    ASSERT_EQ(GetPermanentRefKey(overlay, key), *equal.begin());
    Tip corners[3];
    GetTriangleTipHandles(overlay, key, corners);
    // The same group has to be found from the three corner tips alone, without naming a triangle.
    std::set<TriangleKey> spanned;
    IterateOnTrianglesPermanentCluster(overlay, corners, [&](const TriangleKey& found) {
      spanned.insert(found);
      return S_OK;
    });
    ASSERT_EQ(spanned, equal);

    for (int i = 0; i < 3; ++i) {
      const int next = (i + 1) % 3;
      ASSERT_EQ(KeysOf(PolyOverlay::CoTipIterator(face, v[i])), byPlace[{PlaceOf(p[i])}]);
      const std::set<TriangleKey>& along = byPlace[{PlaceOf(p[i]), PlaceOf(p[next])}];
      // The orbit is given a direction, so every triangle in it has to be turned to begin at v[i],
      // whichever way its own corners run.
      const PolyOverlay::EdgeOrbit orbit(face, v[i], v[next]);
      ASSERT_EQ(KeysOf(orbit), along);
      for (const OrientedTriangle& around : orbit) ASSERT_EQ(around.GetPosition(0), p[i]);

      std::set<TriangleKey> references, visited;
      // Coincident triangles along the bar count as one here. Two equal cubes have four triangles
      // along an edge but only two references.
      for (const TriangleKey& other : along) references.insert(GetPermanentRefKey(overlay, other));
      // A bar key does not say which end comes first. The triangles only have to agree on one, so
      // the number of starting places is checked and not the place.
      std::set<Place> starts;
      const Bar bar = PolyOverlay::MakeBarKey(face, v[i], v[next]);
      IterateThroughRefPermanentTriangles(overlay, bar, [&](const OrientedTriangle& around) {
        visited.insert(around.GetKey());
        starts.insert(PlaceOf(around.GetPosition(0)));
        return S_OK;
      });
      ASSERT_EQ(visited, references);
      ASSERT_EQ(starts.size(), 1u);
      ASSERT_EQ(GetPermanentRef(overlay, corners[i], corners[next]), GetPermanentRefKey(overlay, bar));
      // The neighbour across the bar is unique only if exactly two groups meet there. With one
      // there is nothing on the other side, and with more the choice is open.
      TriangleKey across;
      ASSERT_EQ(PolyOverlay::GetUniqueNeighbRef(face, v[i], v[next], key.triangle, across),
                references.size() == 2);
    }
  }
}

int CountOutOfPlay(const QORPolyBodyOverlay& overlay) {
  int count = 0;
  for (const TriangleKey& key : PolyOverlay::OverlayFaceIterator(overlay)) count += !IsInPlay(overlay, key);
  return count;
}

TEST(Coincidence, ClustersAreTheGroupsOfEqualPlacesInEveryOrderOfTheLists) {
  Random random(1);
  const auto latest = zul::MakeShared<QORSoftwareConfiguration>();
  for (int i = 0; i < Cases(40); ++i) {
    QORPolyBodyOverlayOptions options;
    // The options get a plain pointer, so the configuration is kept outside the loop, where it
    // outlives every overlay.
    if (i % 2) options.SetSoftwareConfiguration(latest.get());
    const OverlayPtr overlay = MakeTied(
        {Shuffled(RandomLatticeBox(random, 3), random), Shuffled(RandomLatticeBox(random, 3), random),
         Shuffled(RandomLatticeBox(random, 3), random)},
        options);
    ASSERT_TRUE(IsConsistent(*overlay));
    // The helper's assertions do not end this test by themselves; without the wrapper the passes
    // below would run on an overlay that has already failed.
    ASSERT_NO_FATAL_FAILURE(CheckAgainstSearch(*overlay));

    // The first of the triangles at one place stays in play, with the jumps of all of them.
    ASSERT_EQ(Poly::Overlay::ProcessOverlappingTriangles(*overlay, i % 3 == 0), S_OK);
    for (const auto& [places, equal] : SearchByPlace(*overlay)) {
      // Keys with one or two places belong to vertices and bars; only those with three name
      // triangles.
      if (places.size() != 3) continue;
      const TriangleKey first = *equal.begin();
      for (const TriangleKey& key : equal) {
        ASSERT_EQ(IsInPlay(*overlay, key), key == first);
        const int operand = overlay->GetFace(key.cellId)->operand->index;
        // The number is read from the first triangle, but for the operand of the other one: 1 if
        // both face the same way, -1 if they face opposite ways. For the first triangle itself it
        // is 1.
        ASSERT_EQ(PolyOverlay::GetTriangleFirstWN(overlay->GetFace(first.cellId), first.triangle, operand),
                  NormalOf(*overlay, first) * NormalOf(*overlay, key));
      }
    }
  }
}

TEST(Coincidence, CubesSideBySideLoseTwoTrianglesAndEqualCubesTwelve) {
  const Soup cube = LatticeBox({0, 0, 0}, {1, 1, 1});
  // The neighbour shares one square, that is two triangles, and the equal cube shares all twelve.
  // Of each coincident pair one triangle goes out of play.
  for (const auto& [other, nbAbsorbed] :
       {std::pair(LatticeBox({1, 0, 0}, {2, 1, 1}), 2), std::pair(cube, 12)}) {
    const OverlayPtr overlay = MakeTied({cube, other});
    ASSERT_EQ(overlay->FreezePatches(), S_OK);
    EXPECT_EQ(CountOutOfPlay(*overlay), nbAbsorbed);
  }
}

TEST(Coincidence, ABarThatAMergeHasLaidOntoAnEdgeGivesWayToThatOfTheEdge) {
  const Soup cube = Box({0, 0, 0}, {1, 1, 1});
  const OverlayPtr overlay = MakeTied({cube, cube});
  const std::size_t nbBars = overlay->Bars().ToVector().size();
  const auto bars = overlay->Bars().ToVector();
  const auto found = std::find_if(
      bars.begin(), bars.end(), [](const QORPolyOverlayBar* bar) { return bar->cell->AsEdge() != nullptr; });
  ASSERT_NE(found, bars.end());
  // The mate, the tips and the face are all read through the bar, so they have to be fetched
  // before it is removed.
  QORPolyOverlayBar* const mate = (*found)->segments->GetMate()->support->AsBar();
  const std::vector<QORPolyOverlayTip*> tips = {(*found)->GetTip(0), (*found)->GetTip(1)};
  QORPolyOverlayFace* const face = PolyOverlay::GetIncidentFaceCell((*found)->cell)->AsFace();
  ASSERT_EQ(overlay->RemoveBar(*found), S_OK);

  int vertices[2] = {};
  // The new bar is to belong to the face and is named by two of its vertices, so the face's
  // triangles are searched for the vertices that carry the two tips.
  for (const TriangleKey& key : PolyOverlay::OverlayFaceIterator(*overlay)) {
    int corners[3];
    if (key.cellId != face->id || FAILED(PolyOverlay::GetTriangleVertices(face, key.triangle, corners)))
      continue;
    for (const int vertex : corners)
      for (const int i : {0, 1})
        if (face->GetTip(vertex) == tips[i]) vertices[i] = vertex;
  }
  QORPolyOverlayBar* ofFace = nullptr;
  ASSERT_EQ(overlay->AddBarFromCell(face, face->GetOrAddBarIndex(vertices[0], vertices[1]), ofFace), S_OK);
  ASSERT_EQ(ofFace->cell, face);
  QORPolyOverlaySegment* segment = nullptr;
  // Tied to the old mate, the face's bar now holds the place where the edge's bar was.
  ASSERT_EQ(PolyOverlay::AddPermanentSegment(*overlay, ofFace, mate, segment), S_OK);

  EXPECT_GE(PolyOverlay::AddImplicitElementsOnTips(*overlay, tips), S_OK);
  // One bar was removed and one added. If the pass brought back the edge's bar and kept that of
  // the face, there would be one more than at the start.
  EXPECT_EQ(overlay->Bars().ToVector().size(), nbBars);
  CheckAgainstSearch(*overlay);
}

TEST(Coincidence, ThreadsChangeNoRecord) {
  const Soup sphere = Sphere({0, 0, 0}, 1, 12);
  std::vector<std::array<unsigned, 3>> records[2];
  // The flag is also the index: records[0] is filled with threads allowed, records[1] without
  // them.
  for (const bool alone : {false, true}) {
    QORPolyBodyOverlayOptions options;
    options.SetDisableMultithreading(alone);
    const OverlayPtr overlay = MakeTied({sphere, sphere, sphere}, options);
    // Identifiers are recorded in the order of the patches, so a different numbering or order
    // shows up as well as a different set.
    for (const QORPolyOverlayPatch* const patch : overlay->Patches())
      records[alone].push_back({patch->GetSupport(0)->id, patch->GetSupport(1)->id, patch->border[0]->id});
  }
  // Three equal triangles form the pairs 1-2, 1-3 and 2-3, so there are three patches for each
  // triangle of the sphere.
  EXPECT_EQ(records[0].size(), 3 * sphere.triangles.size());
  EXPECT_EQ(records[0], records[1]);
}

TEST(Coincidence, ATipIsRepeatedAtTheSamePlaceOfAMate) {
  Random random(2);
  const Soup cube = LatticeBox({0, 0, 0}, {1, 1, 1});
  const OverlayPtr overlay = MakeTied({Shuffled(cube, random), Reversed(Shuffled(cube, random))});
  // The first row is for a bar, which has two ends, so its third weight is 0; the second is for a
  // triangle. Each row adds up to 1 in binary fractions, which keeps the positions exact and
  // allows them to be compared without a tolerance.
  const double weights[2][3] = {{0.25, 0.75, 0}, {0.125, 0.25, 0.625}};
  for (QORPolyOverlayPatch* const patch : overlay->Patches()) {
    QORPolyOverlayTriangle* const triangle = patch->GetSupport(0)->AsTriangle();
    int mapping[3];
    // The second cube is shuffled and reversed, so corner i of one triangle need not be corner i
    // of its mate. The mapping tells which belongs to which.
    ASSERT_EQ(PolyOverlay::GetPatchVertexMapping(&patch->side[0], mapping), S_OK);
    for (QORPolyOverlayElement* const host :
         std::array<QORPolyOverlayElement*, 2>{PolyOverlay::FindTriangleBar(triangle, 1), triangle}) {
      const double* const onHost = weights[host->IsTriangle()];
      QORPolyOverlayTip* tip = nullptr;
      QORPolyOverlayPoint* link = nullptr;
      // The tip is first added to the overlay and then linked to its host with the same weights.
      // The mate is looked for through the place that results.
      overlay->AddTip(QORPolyOverlayTip(host->cell, PolyOverlay::WeightedVertexSum(host, onHost)), tip);
      ASSERT_EQ(PolyOverlay::AddPointOnElement(*overlay, tip, host, true, onHost, link), S_OK);

      QORPolyCopoint* const place = PolyOverlay::GetReferenceCopoint(tip);
      QORPolyOverlayTip* const mate =
          PolyOverlay::GetOrCreateMateTipOnTriangle(*overlay, &patch->side[0], place);
      ASSERT_TRUE(mate && mate->GetOperand() != tip->GetOperand());
      QORMathPoint byWeights;
      // The position is computed anew from the mate's own weights, since its stored position would
      // not show that they are wrong.
      PolyOverlay::GetReferenceCopoint(mate)->ComputePosition(byWeights);
      EXPECT_EQ(byWeights, tip->position);
      // Asked by another route, the overlay has to return the tip that is already there and not
      // make a second one.
      EXPECT_EQ(mate, PolyOverlay::GetOrCreateMateTipOnMappedTriangle(
                          *overlay, triangle, place, patch->GetSupport(1)->AsTriangle(), mapping));
    }
  }
}

TEST(Coincidence, TheShortestPathCrossesFromOneOperandToTheOther) {
  const OverlayPtr overlay = MakeTied({LatticeBox({0, 0, 0}, {2, 1, 1}), LatticeBox({2, 0, 0}, {5, 1, 1})});
  std::map<Place, Tip> lastAt;
  // Where both boxes have a vertex, the later tip replaces the earlier one, which matters for the
  // last goal below.
  for (const Tip& key : PolyOverlay::OverlayTipIterator(*overlay))
    lastAt[PlaceOf(GetTipHandlePosition(*overlay, key))] = key;
  const Tip from = lastAt[{0, 0, 0}];
  std::vector<Tip> path;
  // The last argument limits the length. The way from x = 0 to x = 5 is 5 long, so 4.9 is too
  // short and 5 itself is enough. The path has one tip for each whole x, so changing operand at x
  // = 2 adds no second tip there.
  EXPECT_EQ(GetShortestPathPermanent(*overlay, from, lastAt[{5, 0, 0}], path, 4.9), E_FAIL);
  EXPECT_EQ(GetShortestPathPermanent(*overlay, from, lastAt[{5, 0, 0}], path, 5), S_OK);
  EXPECT_EQ(path.size(), 6u);
  // This goal is not the reference of its cluster.
  EXPECT_EQ(GetShortestPathPermanent(*overlay, from, lastAt[{2, 0, 0}], path, 2), S_OK);
}

TEST(Coincidence, TheLineWhereTwoBoxesCrossIsOneClosedChain) {
  struct Chains : QORPolyOverlayClusterBarConcatenator::Receiver {
    // A constant direction and no objection to going on mean that the receiver never splits a
    // chain; only the choice of bars and the geometry do.
    int GetDirection(QORPolyOverlayBar*) override { return 1; }
    bool CanContinue(QORPolyOverlayTip*, QORPolyOverlayBar*) override { return true; }
    void AddTipAndBar(QORPolyOverlayTip* tip, QORPolyOverlayBar*) override {
      places.push_back(tip->position);
    }
    void EndChain() override { ++count; }
    std::vector<QORMathPoint> places;
    int count = 0;
  } chains;
  const OverlayPtr overlay = MakeTied({LatticeBox({0, 0, 0}, {4, 4, 4}), LatticeBox({2, 2, 2}, {6, 6, 6})});
  // Just the bars that both boxes have take part, which are those on the line where the surfaces
  // cross.
  const auto isShared = [](QORPolyOverlayBar* bar) { return PolyOverlay::HasPermanentMate(bar); };
  ASSERT_EQ(QORPolyOverlayClusterBarConcatenator(&chains).Run(*overlay, {}, isShared), S_OK);
  ASSERT_EQ(chains.count, 1);
  // The line has six straight parts of length 2, one for each pair of faces that cross, so 12 bars
  // of length 1. The first tip comes again at the end, which makes 13.
  ASSERT_EQ(chains.places.size(), 13u);
  EXPECT_EQ(chains.places.front(), chains.places.back());
  for (std::size_t i = 1; i < chains.places.size(); ++i)
    EXPECT_EQ(chains.places[i].DistanceTo(chains.places[i - 1]), 1);
}

TEST(Coincidence, SheetsThatMeetHaveNoBorderThere) {
  const auto square = [](double x) {
    return Soup{{{x, 0, 0}, {x + 1, 0, 0}, {x + 1, 1, 0}, {x, 1, 0}}, {{0, 1, 2}, {0, 2, 3}}};
  };
  const OverlayPtr overlay = MakeOverlay(square(0), square(1));
  // The overlay is not made by MakeTied here, so the tips and bars have to be created before they
  // can be merged.
  for (const QORPolyOverlayOperand* const operand : overlay->GetOperands()) AddAllElements(*operand);
  const std::vector<QORPolyOverlayTip*> tips = overlay->Tips().ToVector();
  // Each pair is tried in both orders, and each tip with itself. Merging has to succeed exactly
  // where the positions are equal, even if the two are already in one cluster.
  for (QORPolyOverlayTip* const a : tips)
    for (QORPolyOverlayTip* const b : tips)
      ASSERT_EQ(SUCCEEDED(PolyOverlay::MergePermanentCluster(*overlay, a, b)), a->position == b->position);
  ASSERT_GE(PolyOverlay::AddImplicitSegmentsOnTips(*overlay, tips), S_OK);

  for (QORPolyOverlayBar* const bar : overlay->Bars()) {
    const QORMathPoint middle = (bar->end[0] + bar->end[1]) * 0.5;
    // The inner bars are the two diagonals, with their middles at x = 0.5 and 1.5, and the two
    // coincident sides at x = 1. The outer sides at x = 0 and 2 also have y = 0.5, so x has to be
    // tested too.
    const bool isInner = middle.y == 0.5 && middle.x > 0 && middle.x < 2;
    EXPECT_EQ(PolyOverlay::IsBorderPermanentContact(bar), !isInner);
    EXPECT_EQ(PolyOverlay::HasFewerThanTwoUnkeptTrianglesAround(*overlay, Bar(bar)), !isInner);
    // At x = 1 each sheet by itself has just one triangle, and this query is given two tips of the
    // same sheet. The shared side therefore still counts as having fewer than two, unlike in the
    // checks above.
    EXPECT_EQ(PolyOverlay::HasFewerThanTwoFaceSides(bar->GetTip(0), bar->GetTip(1)),
              !isInner || middle.x == 1);
  }
  // All vertices lie on the outline of the joined rectangle, even those at the ends of the inner
  // side at x = 1.
  for (QORPolyOverlayTip* const tip : tips) EXPECT_TRUE(PolyOverlay::IsBorderPermanentContact(tip));
}

TEST(Coincidence, QueriesLeadFromOneOfTwoEqualCubesToTheOther) {
  using namespace PolyOverlay;
  Random random(3);
  const Soup cube = LatticeBox({0, 0, 0}, {1, 1, 1});
  const OverlayPtr overlay = MakeTied({cube, Shuffled(cube, random)});
  QORPolyOverlayFace* const whole = overlay->GetOperand(1)->faces[0];
  QORPolyOverlayClusterManager manager(*overlay, true);
  manager.Activate(false);

  for (QORPolyOverlayPatch* const patch : overlay->Patches()) {
    QORPolyOverlayTriangle *const first = patch->GetSupport(0)->AsTriangle(), *const second =
                                                                                  patch->GetSupport(1)
                                                                                      ->AsTriangle();
    ASSERT_EQ(second->cell, whole);
    TriangleKey smallest;
    GetMinContactTriangleKey(*overlay, TriangleKey(second), smallest);
    EXPECT_EQ(smallest, TriangleKey(first));
    // There is one triangle from each cube at the place, so the patch already joins the right two
    // and has to keep them in the same order.
    EXPECT_EQ(ReduceSupportsOfPatch(patch), S_OK);
    EXPECT_TRUE(patch->GetSupport(0) == first && patch->GetSupport(1) == second);

    for (int i = 0; i < 3; ++i) {
      QORPolyOverlayTip* const tip = FindTriangleTip(second, i);
      QORPolyOverlayTip* const mateTip = GetPermanentTipOnElement(tip, first);
      ASSERT_TRUE(mateTip && mateTip != tip && mateTip->position == tip->position);
      // The two lookups are opposite ways: the lowest cell leads to the first cube, and the mesh
      // of the second cube leads back to the tip.
      EXPECT_EQ(GetLowestCellPermanentTipKey(*overlay, Tip(tip)), Tip(mateTip));
      EXPECT_EQ(GetPermanentTipOnMesh(*overlay, Tip(mateTip), whole->mesh.get()), Tip(tip));

      QORPolyOverlayBar* const bar = FindTriangleBar(second, i);
      QORPolyOverlayBar* const mateBar = GetPermanentBarOnElement(bar, first);
      QORPolyOverlaySegment* const segment = FindPermanentSegment(bar, mateBar);
      ASSERT_TRUE(segment);
      // The sign compares the directions of the two bars: 1 if both start at the same place, -1 if
      // they run against each other.
      EXPECT_EQ(GetSegmentOrientation(segment), bar->end[0] == mateBar->end[0] ? 1 : -1);
      // Side i of a triangle starts at corner i, so a bar that starts elsewhere runs against it.
      EXPECT_EQ(GetBarOrientationInTriangle(whole, second->index, bar),
                bar->end[0] == second->corner[i] ? 1 : -1);
      // On the unit cube a bar of length 1 is an edge and a longer one is a diagonal. The second
      // cube is a single face, so the answer has to come from the mate on the first cube.
      EXPECT_EQ(IsOnEdgePermanentCluster(*overlay, Bar(bar)), GetBarLength(bar) == 1);
      EXPECT_EQ(FindSideOnElement(second, second, first, segment)->support, bar);
      EXPECT_EQ(GetContactSideOfElement(mateBar, segment)->support, mateBar);

      // Both calls fill the same set, and each time it has to hold one element. The second call
      // must therefore drop what the first one found.
      KeySet<QORPolyOverlayElement*> found;
      CollectTrackedContacts(manager, tip, first, found);
      EXPECT_TRUE(found.Size() == 1 && found[0] == mateTip);
      CollectBarClusterContacts(manager, bar, first, found);
      EXPECT_TRUE(found.Size() == 1 && found[0] == mateBar);
    }
  }
}

TEST(Coincidence, ThreeEqualBarsAreOneTrackedCluster) {
  const Soup cube = LatticeBox({0, 0, 0}, {1, 1, 1});
  const OverlayPtr overlay = MakeTied({cube, cube, cube});
  QORPolyOverlayClusterManager manager(*overlay, true);
  manager.Activate(false);
  // The cluster includes the bar that is asked about, so three equal cubes give 3.
  for (QORPolyOverlayBar* const bar : overlay->Bars()) EXPECT_EQ(manager.GetBarCluster(bar).size(), 3u);

  QORPolyOverlayBar* const bar = *overlay->Bars();
  // The mate is fetched first, because the removal takes the segments of the bar with it. The
  // manager then has to report the smaller cluster without being set up again.
  QORPolyOverlayElement* const mate = bar->segments->GetMate()->support;
  overlay->RemoveBar(bar);
  EXPECT_EQ(manager.GetBarCluster(mate).size(), 2u);
}

TEST(Coincidence, OnlyAContactThatIsNotStoredIsAnIssue) {
  // The boxes overlap in a unit cell, and their surfaces cross along lattice lines. The vertices
  // and bars there coincide already, so tying them is all that is needed.
  const Soup a = LatticeBox({0, 0, 0}, {2, 2, 2}), b = LatticeBox({1, 1, 1}, {3, 3, 3});
  for (const bool isTied : {false, true}) {
    const OverlayPtr overlay = isTied ? MakeTied({a, b}) : MakeOverlay(a, b);
    PolyOverlay::KeySet<TriangleKey> all;
    for (const TriangleKey& key : PolyOverlay::OverlayFaceIterator(*overlay)) all.Insert(key);
    // Both overlays have the same geometry and all their triangles are examined, so only the
    // stored contacts can make the difference.
    EXPECT_EQ(Poly::Overlay::HasConformityIssue(*overlay, all), !isTied);
  }
}

}  // namespace
}  // namespace test
