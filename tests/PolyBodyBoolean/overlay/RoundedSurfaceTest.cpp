/*
 * Checks that a search for self-crossings over two triangles stays silent until a vertex has been
 * given an exact point. Each case searches a face holding the fixed triangle and the case's own,
 * first as built, then with its last corner stored in the vertex cache. The plain pass must come
 * first, because the stored point stays with the face.
 */
#include "Overlays.h"
#include "PolyExactExplicitPoint.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayRoundedSurface.h"

namespace {

TEST(RoundedSurface, LooksOnlyForWhatRoundingCanHaveMoved) {
  const struct {
    const char* what;
    std::vector<QORMathPoint> others;  // its corners; the last one is rounded
    // Expected once the corner is rounded; the last case is true although its flat triangle
    // touches nothing.
    bool crosses;
  } cases[] = {{"a neighbour in one plane", {{4, 0, 0}, {0, 4, 0}, {4, 4, 0}}, false},
               {"a neighbour that is folded back", {{4, 0, 0}, {0, 4, 0}, {1, 1, 0}}, true},
               {"a triangle through it", {{1, 1, -1}, {1, 1, 1}, {5, 5, 0}}, true},
               {"a corner on its edge", {{2, 0, 0}, {2, -1, 0}, {3, -1, 0}}, true},
               {"a common corner", {{0, 0, 0}, {-1, 0, 1}, {-1, 1, 1}}, false},
               {"a triangle above it", {{0, 0, 1}, {4, 0, 1}, {0, 4, 1}}, false},
               {"a flat triangle far away", {{8, 0, 0}, {9, 0, 0}, {10, 0, 0}}, true}};
  for (const auto& [what, others, crosses] : cases) {
    test::Soup soup = {{{0, 0, 0}, {4, 0, 0}, {0, 4, 0}}, {{0, 1, 2}, {3, 4, 5}}};
    // These become points 3 to 5, and the face counts from 1, so others[2] is vertex 6.
    soup.points.insert(soup.points.end(), others.begin(), others.end());
    const auto overlay = test::MakeOverlay({test::MakeBody(soup)});
    QORPolyOverlayFace& face = *overlay->GetOperand(0)->faces[0];
    for (const bool isRounded : {false, true}) {
      if (isRounded)
        face.GetExactVertexCache()->SetVertexPoint(
            6, Poly::Exact::UncachedExplicitPoint(others[2]).CreateCachedCopy());
      PolyOverlay::RoundedSurface surface;
      for (const int triangle : {1, 2}) surface.Add(face, triangle);
      EXPECT_EQ(surface.DoesCrossItself(Poly::CallingThread), isRounded && crosses) << what;
    }
  }
}

}  // namespace
