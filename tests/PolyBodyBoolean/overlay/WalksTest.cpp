// The walks within one operand, against a search by position over all its triangles.

#include <set>

#include "Overlays.h"
#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementSetWithIterator.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayKeySetWithIterator.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "PolyOverlayTipNeighbourIterator.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORPolyOverlayTipPolyOverlayBarIterator.h"
#include "SeamedCylinder.h"

namespace test {
namespace {

using PolyOverlay::OrientedTriangle;
using Places = std::set<std::array<double, 3>>;

// Identifies an element by the positions of its corners, whatever its vertex numbers. This keeps
// the searches independent of the tables that the walks use, and lets both ends of a seam count as
// one place.
Places PlacesOf(const QORPolyOverlayElement* element) {
  Places places;
  for (int i = 0; i <= element->GetDimension(); ++i) {
    const QORMathPoint& point = PolyOverlay::GetVertexPosition(element, i);
    places.insert({point.x, point.y, point.z});
  }
  return places;
}

/// A body of many faces, one with a seam and loops, and an open one; each with all its records.
std::vector<OverlayPtr> MakeOverlays() {
  Random random(1);
  const Soup torus = Torus({0, 0, 0}, 2, 1, 6, 4);
  std::vector<OverlayPtr> overlays;
  // Each body is the sole operand of its own overlay, so a walk cannot meet elements of another
  // body.
  for (const auto& body : {MakeBody(torus, FacesByDirection(torus), true), MakeSeamedCylinder(5, 2, 1, 2),
                           MakeBody(Sheet(1, 1, 3, 3, 0.1, random), std::vector<int>(18, 0))}) {
    overlays.push_back(MakeOverlay({body}));
    // The searches see only elements that have records, so a missing one would make a correct walk
    // look wrong.
    AddAllElements(*overlays.back()->GetOperand(0));
  }
  return overlays;
}

// Also checks that no two records have the same corner positions; otherwise a lookup by place
// would be ambiguous.
std::map<Places, QORPolyOverlayElement*> GetElementsByPlace(const QORPolyBodyOverlay& overlay) {
  std::map<Places, QORPolyOverlayElement*> elements;
  const auto enter = [&](const auto& records) {
    for (QORPolyOverlayElement* const element : records)
      EXPECT_TRUE(elements.emplace(PlacesOf(element), element).second);
  };
  enter(overlay.Tips());
  enter(overlay.Bars());
  enter(overlay.Triangles());
  return elements;
}

TEST(Walks, FindWhatLiesAroundEveryTipAndBar) {
  for (const OverlayPtr& overlay : MakeOverlays()) {
    const auto elements = GetElementsByPlace(*overlay);
    for (const auto& [places, element] : elements) {
      // Everything that contains the element, found by comparing corners alone: bars end up in
      // above[1], triangles in above[2].
      std::set<QORPolyOverlayElement*> above[3];  // by dimension
      for (const auto& [otherPlaces, other] : elements) {
        // std::includes needs sorted ranges, which the sets provide. The element itself is left
        // out, since its places include themselves.
        const bool holds = other != element && std::includes(otherPlaces.begin(), otherPlaces.end(),
                                                             places.begin(), places.end());
        ASSERT_EQ(PolyOverlay::IsSubElementOf(element, other), holds);
        if (holds) above[other->GetDimension()].insert(other);
      }

      // A multiset keeps a triangle that a walk delivers twice, so the comparison with the set in
      // above[2] fails on repeats as well as on gaps.
      std::multiset<QORPolyOverlayElement*> triangles;
      // The init capture gives the lambda a variable of its own, because before C++20 a structured
      // binding cannot be captured.
      const auto note = [&, element = element](const auto& walk) {
        for (const OrientedTriangle& around : walk) {
          triangles.insert(around.GetTriangle());
          EXPECT_EQ(around.GetPosition(0), PolyOverlay::GetVertexPosition(element, 0));
          // Building the triangle again from its code must give the same vertex order, so code and
          // vertices cannot drift apart during a walk.
          const OrientedTriangle byCode(around.face, around.triangle, around.code);
          EXPECT_TRUE(std::equal(around.vertex, around.vertex + 3, byCode.vertex));
        }
      };
      if (element->IsBar()) note(PolyOverlay::EdgeTriangles(element->AsBar()));
      if (element->IsTip()) note(PolyOverlay::TipTriangleIterator(element->AsTip()));
      // For a triangle neither walk runs, and both sides are empty because no other triangle
      // contains it.
      ASSERT_TRUE(std::equal(triangles.begin(), triangles.end(), above[2].begin(), above[2].end()));
      if (element->IsBar()) {
        ASSERT_EQ(PolyOverlay::IsOnOperandBoundary(element), triangles.size() == 1);
      }

      QORPolyOverlayTip* const tip = element->AsTip();
      if (!tip) continue;
      const PolyOverlay::ElementSetWithIterator bars(tip, true);
      ASSERT_EQ(std::set<QORPolyOverlayElement*>(bars.begin(), bars.end()), above[1]);
      // Around an inner tip there are as many bars as triangles. On the boundary the fan is open
      // and has one bar more: a single triangle at a corner has two bars there.
      ASSERT_EQ(PolyOverlay::IsOnOperandBoundary(tip), above[1].size() != above[2].size());
      const QORPolyOverlayTipPolyOverlayBarIterator barKeys(*overlay, PolyOverlay::Tip(tip), true);
      const PolyOverlay::KeySetWithIterator ringKeys(*overlay, PolyOverlay::Tip(tip));
      const PolyOverlay::TipNeighbourIterator ring(tip, true);
      // Equal sizes together with the Contains checks below show that the key sets hold no surplus
      // entries.
      ASSERT_TRUE(barKeys.size() == bars.size() && ringKeys.size() == bars.size() &&
                  ring.size() == bars.size());
      for (QORPolyOverlayTip* const neighbour : ring) {
        ASSERT_TRUE(ringKeys.Contains(PolyOverlay::Tip(neighbour)));
        // Also at both ends of a loop, whose vertex has two numbers.
        const QORPolyOverlayBar* const bar = PolyOverlay::FindBarBetweenTips(tip, neighbour);
        int a = 0, b = 0;
        // Takes the bar to a pair of vertex numbers in its cell and back; wrong numbers at a seam
        // would find another bar or none.
        bar->cell->GetVertexIndicesOfEnds(tip, neighbour, a, b);
        ASSERT_EQ(bar->cell->GetBar(a, b), bar);
        ASSERT_TRUE(barKeys.Contains(PolyOverlay::Bar(bar)));
      }
    }
  }
}

TEST(Walks, TheCommonSupportHasTheVerticesOfBoth) {
  for (const OverlayPtr& overlay : MakeOverlays()) {
    const auto elements = GetElementsByPlace(*overlay);
    for (const auto& [placesOfA, a] : elements)
      for (const auto& [placesOfB, b] : elements) {
        // The smallest element containing both has exactly the union of their corners. Two tips of
        // one bar give that bar, and two sides of a triangle give the triangle. A union of more
        // than three places matches nothing, so null is expected.
        Places both = placesOfA;
        both.insert(placesOfB.begin(), placesOfB.end());
        const auto expected = elements.find(both);
        ASSERT_EQ(PolyOverlay::GetFirstCommonSupport(a, b),
                  expected == elements.end() ? nullptr : expected->second);
      }
  }
}

TEST(Walks, APermutedTriangleHasTheCodeOfItsOrder) {
  const OverlayPtr overlay = MakeOverlay({MakeBody(Box({0, 0, 0}, {1, 1, 1}))});
  QORPolyOverlayFace* const face = overlay->GetOperand(0)->faces[0];
  const OrientedTriangle plain(face, 1, 0u), reversed(face, 1, 4u);
  EXPECT_TRUE(reversed.vertex[0] == plain.vertex[1] && reversed.vertex[1] == plain.vertex[0]);
  EXPECT_EQ(OrientedTriangle(face, 1, 3u).vertex[0], 0);
  // These six codes stand for the six orders of three corners. Each is combined with all six
  // permutations, so 36 results must agree with their codes.
  for (const unsigned code : {0, 1, 2, 4, 5, 6}) {
    // std::next_permutation reaches every order only when it starts from the sorted one.
    int order[3] = {0, 1, 2};
    do {
      OrientedTriangle permuted(face, 1, code);
      permuted.Permute(order[0], order[1], order[2]);
      const OrientedTriangle byCode(face, 1, permuted.code);
      EXPECT_TRUE(std::equal(permuted.vertex, permuted.vertex + 3, byCode.vertex));
    } while (std::next_permutation(order, order + 3));
  }
}

TEST(Walks, WeightsOnASideFollowTheBar) {
  for (const OverlayPtr& overlay : MakeOverlays())
    for (QORPolyOverlayTriangle* const triangle : overlay->Triangles())
      for (int zero = 0; zero < 3; ++zero) {
        // For zero = 0 the weights are {0, 0.25, 0.75}, so the point lies on the side between
        // corners 1 and 2. Unequal weights show which end each belongs to.
        double weights[3] = {};
        weights[(zero + 1) % 3] = 0.25;
        weights[(zero + 2) % 3] = 0.75;
        QORPolyOverlayElement* element = triangle;
        PolyOverlay::ReduceToSubElement(element, weights);
        ASSERT_TRUE(element->IsBar());
        // The bar has its own order of ends, which may run against the triangle's, so the weights
        // must be swapped along with them.
        EXPECT_EQ(element->AsBar()->end[weights[0] == 0.25 ? 0 : 1], triangle->corner[(zero + 1) % 3]);
      }
}

TEST(Walks, OnlyExactlyFlatTrianglesAreDegenerate) {
  // The first triangle misses the diagonal by one step of a double, about 4.4e-16 at 3, and must
  // not count as flat. The second lies exactly on it and is reported as triangle 2, counting from
  // 1.
  const Soup soup{{{0, 0, 0}, {1, 1, 1}, {3, 3, 3}, {3, 3, std::nextafter(3.0, 4.0)}},
                  {{0, 1, 3}, {0, 2, 1}}};
  const OverlayPtr overlay = MakeOverlay({MakeBody(soup)});
  PolyOverlay::KeySet<PolyOverlay::Triangle> flat;
  ASSERT_EQ(FindDegeneratedTriangles(*overlay, flat), S_OK);
  ASSERT_EQ(flat.Size(), 1u);
  EXPECT_EQ(flat[0].triangle, 2);
}

}  // namespace
}  // namespace test
