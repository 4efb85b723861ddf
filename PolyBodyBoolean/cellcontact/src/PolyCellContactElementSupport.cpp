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
  const auto common = std::find_first_of(second.begin(), second.end(), first.begin(), first.end());
  return common == second.end() ? nullptr : face.GetTriangle(*common);
}

/// How far along the bar a tip on it lies, from 0 to 1.
double GetParameter(const QORPolyOverlayTip& tip) {
  const QORPolyCopoint* const place = GetReferenceCopoint(&tip);
  return place ? place->weight[1] : 0;
}

}  // namespace

const QORPolyOverlayElement* FetchOverlayElementSupport(const QORPolyOverlayTip& first,
                                                        const QORPolyOverlayTip& second,
                                                        const QORPolyOverlayFace& face, bool& onElement,
                                                        int& orientation) {
  onElement = false;
  orientation = 1;
  const QORPolyOverlayElement *lower = GetExplicitTip(&first), *higher = GetExplicitTip(&second);
  if (!lower || !higher) return nullptr;

  if (lower == higher) {
    if (lower->IsTip()) return nullptr;
    onElement = true;
    orientation = lower->IsTriangle() ? 0 : GetParameter(first) > GetParameter(second) ? -1 : 1;
    return lower;
  }

  int sign = 1;
  if (lower->GetDimension() > higher->GetDimension()) {
    std::swap(lower, higher);
    sign = -1;
  }
  if (higher->IsTip()) {
    const int a = face.GetVertexIndexOfElement(lower), b = face.GetVertexIndexOfElement(higher);
    if (const QORPolyOverlayBar* const bar = a && b ? face.GetBar(a, b) : nullptr) {
      orientation = bar->FindTip(0) == higher ? -1 : 1;
      return bar;
    }
  } else if (const QORPolyOverlayBar* const bar = higher->AsBar(); bar && IsSubElementOf(lower, bar)) {
    onElement = true;
    orientation = bar->FindTip(1) == lower ? -sign : sign;
    return bar;
  }
  const QORPolyOverlayElement* const triangle =
      higher->IsTriangle() ? higher : FindCommonTriangle(lower, higher, face);
  onElement = triangle != nullptr;
  orientation = triangle ? 0 : 1;
  return triangle;
}

}  // namespace PolyOverlay::CellContact
