/*
 * Finds the element of a face that carries a stretch between two tips, and the smallest element of
 * a triangle that holds a set of points. Both start from the explicit element under a tip, which
 * is a tip, a bar or a triangle, and compare dimensions or sides from there. The callers learn in
 * which direction a bar is run through, and whether the stretch leaves part of it free.
 */
#include "PolyCellContactElementSupport.h"

#include <algorithm>
#include <utility>

#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolySmallVector.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay::CellContact {

namespace {

using TriangleNumbers = Poly::SmallVector<int, 8>;

/// The triangles of the face around one of its tips or bars.
TriangleNumbers GetTrianglesAround(const QORPolyOverlayElement* element, const QORPolyOverlayFace& face) {
  // The element must be a tip if it is not a bar. Triangles of other faces around it are left out.
  TriangleNumbers triangles;
  const auto add = [&](const OrientedTriangle& around) {
    if (around.face == &face) triangles.push_back(around.triangle);
  };
  if (const QORPolyOverlayBar* const bar = element->AsBar())
    for (const OrientedTriangle& around : EdgeTriangles(bar)) add(around);
  else
    for (const OrientedTriangle& around : TipTriangleIterator(element->AsTip())) add(around);
  return triangles;
}

const QORPolyOverlayElement* FindCommonTriangle(const QORPolyOverlayElement* a,
                                                const QORPolyOverlayElement* b,
                                                const QORPolyOverlayFace& face) {
  const TriangleNumbers first = GetTrianglesAround(a, face), second = GetTrianglesAround(b, face);
  // Two bars of one triangle, or a tip and the bar opposite, normally have a single triangle in
  // common; if there are more, the first around `b` is taken.
  const auto common = std::find_first_of(second.begin(), second.end(), first.begin(), first.end());
  return common == second.end() ? nullptr : face.GetTriangle(*common);
}

/// How far along the bar a tip on it lies, from 0 to 1.
double GetParameter(const QORPolyOverlayTip& tip) {
  const QORPolyCopoint* const place = GetReferenceCopoint(&tip);
  return place ? place->weight[1] : 0;
}

/// One bit for each side of a triangle that holds the element.
unsigned GetSidesThatHold(const QORPolyOverlayElement* element, QORPolyOverlayTip* const tips[3],
                          QORPolyOverlayBar* const bars[3]) {
  // Bar k has bit k, and corner k lies on the bars k and k+2: corner 0 gives 1 | 4 = 5, corner 1
  // gives 3, corner 2 gives 6. What matches nothing else is taken for the last bar or corner, so
  // the element must belong to this triangle.
  if (element->IsBar()) return element == bars[0] ? 1 : element == bars[1] ? 2 : 4;
  if (!element->IsTip()) return 0;
  const int corner = element == tips[0] ? 0 : element == tips[1] ? 1 : 2;
  return 1u << corner | 1u << (corner + 2) % 3;
}

}  // namespace

// The orientation is 1 when the way from first to second follows the bar from its tip 0 to its tip
// 1, -1 against it, and 0 in a triangle. `onElement` stays false when the stretch is the whole
// bar.
const QORPolyOverlayElement* FetchOverlayElementSupport(const QORPolyOverlayTip& first,
                                                        const QORPolyOverlayTip& second,
                                                        const QORPolyOverlayFace& face, bool& onElement,
                                                        int& orientation) {
  onElement = false;
  orientation = 1;
  const QORPolyOverlayElement *lower = GetExplicitTip(&first), *higher = GetExplicitTip(&second);
  if (!lower || !higher) return nullptr;

  if (lower == higher) {
    // Twice the same tip spans no stretch.
    if (lower->IsTip()) return nullptr;
    onElement = true;
    // On one bar the parameters decide: from 0.75 to 0.25 gives -1.
    orientation = lower->IsTriangle() ? 0 : GetParameter(first) > GetParameter(second) ? -1 : 1;
    return lower;
  }

  int sign = 1;
  if (lower->GetDimension() > higher->GetDimension()) {
    std::swap(lower, higher);
    sign = -1;
  }
  if (higher->IsTip()) {
    // A vertex number of 0 means that the tip is not in this face.
    const int a = face.GetVertexIndexOfElement(lower), b = face.GetVertexIndexOfElement(higher);
    if (const QORPolyOverlayBar* const bar = a && b ? face.GetBar(a, b) : nullptr) {
      orientation = bar->FindTip(0) == higher ? -1 : 1;
      return bar;
    }
  } else if (const QORPolyOverlayBar* const bar = higher->AsBar(); bar && IsSubElementOf(lower, bar)) {
    onElement = true;
    // If first lies within the bar and second is its tip 1, the swap made the sign -1, and -sign
    // gives 1, as the way leads towards tip 1.
    orientation = bar->FindTip(1) == lower ? -sign : sign;
    return bar;
  }
  const QORPolyOverlayElement* const triangle =
      higher->IsTriangle() ? higher : FindCommonTriangle(lower, higher, face);
  onElement = triangle != nullptr;
  orientation = triangle ? 0 : 1;
  return triangle;
}

// Call it once for each point, starting with a null `common`, which grows as needed to hold the
// next one. A null element changes nothing.
HRESULT GetCommonSubElementInTriangle(QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* const tips[3],
                                      QORPolyOverlayBar* const bars[3], QORPolyOverlayElement* element,
                                      QORPolyOverlayElement*& common) {
  QORPolyOverlayElement* const host = element ? GetExplicitElement(element) : nullptr;
  if (!host) return S_OK;
  if (!common) {
    common = host;
    return S_OK;
  }
  // Indexed by the sides that both elements lie on. Corners 0 and 1 give 5 & 3 = 1, which is bar
  // 0; bars 0 and 1 give 1 & 2 = 0, which leaves the triangle.
  QORPolyOverlayElement* const bySides[8] = {triangle, bars[0], bars[1], tips[1],
                                             bars[2],  tips[0], tips[2], triangle};
  common = bySides[GetSidesThatHold(common, tips, bars) & GetSidesThatHold(host, tips, bars)];
  return S_OK;
}

}  // namespace PolyOverlay::CellContact
