/*
 * Runs a callback over the tips, bars or triangles of an overlay or of one operand, or over the
 * triangles around a single element. The walks over records all end in ForEachRecord, which asks
 * the filter before the action. The walk around a tip or bar goes through VisitTriangles. In both,
 * the first failure stops the walk and is returned.
 */
#include "PolyOverlayElementWalks.h"

#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

/// Visits the records of one operand, or all of them when it is null.
template <class Records, class Filter, class Action>
HRESULT ForEachRecord(const Records& records, const QORPolyOverlayOperand* operand, const Filter& filter,
                      const Action& action) {
  for (auto* const record : records) {
    if (operand && record->GetOperand() != operand) continue;
    // An empty filter accepts every record. A refused one counts as S_OK, so the walk goes on.
    const HRESULT result = !filter || filter(record) ? action(record) : S_OK;
    if (FAILED(result)) return result;
  }
  // Success codes of the action, such as S_FALSE, are dropped here.
  return S_OK;
}

template <class Triangles>
HRESULT VisitTriangles(const Triangles& triangles, Poly::FunctionRef<HRESULT(const Triangle&, int)> visitor) {
  // Unlike ForEachRecord, this returns the last visitor's result, so an S_FALSE from the last
  // triangle reaches the caller. No triangles give S_OK.
  HRESULT result = S_OK;
  for (std::size_t i = 0; i < triangles.size() && SUCCEEDED(result); ++i)
    result = visitor(triangles[i].GetKey(), triangles[i].triangle);
  return result;
}

}  // namespace

HRESULT ForEachBar(const QORPolyBodyOverlay& overlay, BarFilter filter, BarAction action) {
  return ForEachRecord(overlay.Bars(), nullptr, filter, action);
}

HRESULT ForEachTip(const QORPolyBodyOverlay& overlay, TipFilter filter, TipAction action) {
  return ForEachRecord(overlay.Tips(), nullptr, filter, action);
}

HRESULT ForEachTipWithDefaultFilter(const QORPolyBodyOverlay& overlay, TipAction action) {
  return ForEachTip(overlay, {}, action);
}

HRESULT ForEachTipOfOperand(const QORPolyOverlayOperand* operand, TipFilter filter, TipAction action) {
  return ForEachRecord(operand->overlay->Tips(), operand, filter, action);
}

HRESULT ForEachBarOfOperand(const QORPolyOverlayOperand* operand, BarFilter filter, BarAction action) {
  return ForEachRecord(operand->overlay->Bars(), operand, filter, action);
}

HRESULT ForEachTriangleOfOperand(const QORPolyOverlayOperand* operand,
                                 Poly::FunctionRef<bool(QORPolyOverlayTriangle*)> filter,
                                 Poly::FunctionRef<HRESULT(QORPolyOverlayTriangle*)> action) {
  return ForEachRecord(operand->overlay->Triangles(), operand, filter, action);
}

HRESULT IterateOnElementTriangles(QORPolyOverlayElement* element,
                                  Poly::FunctionRef<HRESULT(const Triangle&, int)> visitor) {
  if (!element) return S_OK;
  if (element->IsTip()) return VisitTriangles(TipTriangleIterator(element->AsTip()), visitor);
  if (element->IsBar()) return VisitTriangles(EdgeTriangles(element->AsBar()), visitor);
  // A triangle is its own only neighbour here, so the visitor is called once. A null element has
  // already returned S_OK.
  return visitor(Triangle(element->AsTriangle()), element->index);
}

}  // namespace PolyOverlay
