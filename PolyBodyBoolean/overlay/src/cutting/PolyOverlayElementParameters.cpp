/*
 * Expresses where a contact side or a tip lies on a tip, bar or triangle as weights, one per
 * vertex of that element. The copoint functions branch on what supports the copoint, then read its
 * stored weights or rearrange them. The tip functions first test for an end or corner, and
 * otherwise look for a copoint that ties the tip to the element.
 * TransferParametersToExplicitElement interpolates between the ends of a bar and hands the result
 * to ReduceToSubElement.
 */
#include "PolyOverlayElementParameters.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {
namespace {

void SetParameters(double parameters[3], double p0, double p1, double p2) {
  parameters[0] = p0;
  parameters[1] = p1;
  parameters[2] = p2;
}

void ReadCoordinates(const QORPolyCopoint* copoint, double parameters[3]) {
  copoint->GetBarycentricCoordinates(parameters[0], parameters[1], parameters[2]);
}

BarParameters ReadBarCoordinates(const QORPolyCopoint* copoint) {
  double coordinates[3];
  ReadCoordinates(copoint, coordinates);
  return {coordinates[0], coordinates[1]};
}

/// Returns 0 or 1 when the tip is that end of the bar, else -1.
int FindEnd(const QORPolyOverlayTip* tip, const QORPolyOverlayBar* bar) {
  return tip == bar->FindTip(0) ? 0 : tip == bar->FindTip(1) ? 1 : -1;
}

// Translates the tip into the face's own vertex number and compares that with the corners, so a
// tip at corner 1 gives (0, 1, 0). A vertex that is no corner leaves zeros and fails.
HRESULT GetCornerParameters(const QORPolyOverlayElement* tip, const QORPolyOverlayTriangle* triangle,
                            double parameters[3]) {
  SetParameters(parameters, 0, 0, 0);
  const int vertex = triangle->GetFace()->GetVertexIndex(tip->cell, tip->index);
  for (int corner = 0; corner < 3; ++corner)
    if (triangle->vertex[corner] == vertex) {
      parameters[corner] = 1;
      return S_OK;
    }
  return E_FAIL;
}

/// The side on the bar of the point that joins a tip to it, or null.
const QORPolyCopoint* FindPlaceOnBar(const QORPolyOverlayTip* tip, const QORPolyOverlayBar* bar) {
  for (const QORPolyCopoint* side : tip->Points())
    if (side->GetMate()->support == bar) return side->GetMate();
  return nullptr;
}

}  // namespace

HRESULT GetCopointParametersOnElement(QORPolyOverlayElement* element, const QORPolyCopoint* copoint,
                                      double parameters[3]) {
  if (element->IsBar()) return GetCopointParametersOnBar(element->AsBar(), copoint, parameters);
  if (element->IsTriangle())
    return GetCopointParametersOnTriangle(element->AsTriangle(), copoint, parameters);
  ReadCoordinates(copoint, parameters);
  return S_OK;
}

HRESULT GetCopointParametersOnBar(QORPolyOverlayBar* bar, const QORPolyCopoint* copoint,
                                  double parameters[3]) {
  SetParameters(parameters, 0, 0, 0);
  const QORPolyOverlayElement* support = copoint->support;
  if (!support || support->IsTriangle()) return E_FAIL;
  if (support->IsTip())
    parameters[support == bar->FindTip(0) ? 0 : 1] = 1;
  else
    ReadCoordinates(copoint, parameters);
  return S_OK;
}

HRESULT GetCopointParametersOnTriangle(QORPolyOverlayTriangle* triangle, const QORPolyCopoint* copoint,
                                       double parameters[3]) {
  SetParameters(parameters, 0, 0, 0);
  const QORPolyOverlayElement* support = copoint->support;
  if (!support) return E_FAIL;
  if (support->IsTip()) return GetCornerParameters(support, triangle, parameters);
  if (support->IsTriangle()) {
    ReadCoordinates(copoint, parameters);
    return S_OK;
  }
  for (int side = 0; side < 3; ++side) {
    int orientation = 0;
    if (FindTriangleBarAndOrientation(triangle, side, orientation) == support)
      return PlaceBarParametersOnTriangleSide(copoint, side, orientation, parameters);
  }
  return E_FAIL;
}

// Side s joins corners s and (s + 1) % 3, and the third corner keeps 0. For side 2, weights (0.3,
// 0.7) become (0.7, 0, 0.3), or (0.3, 0, 0.7) if the bar runs against the side. S_FALSE with zeros
// means the copoint gave no weights; FAILED does not catch it.
HRESULT PlaceBarParametersOnTriangleSide(const QORPolyCopoint* copoint, int side, int orientation,
                                         double parameters[3]) {
  SetParameters(parameters, 0, 0, 0);
  double first = 0, second = 0, third = 0;
  if (copoint->GetBarycentricCoordinates(first, second, third) != S_OK) return S_FALSE;
  parameters[side] = orientation > 0 ? first : second;
  parameters[(side + 1) % 3] = orientation > 0 ? second : first;
  return S_OK;
}

// Writes two weights and leaves a third to the caller, which is why GetTipParametersOnElement
// clears its array first. Nothing is written on failure.
HRESULT GetTipParametersOnBar(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar, double parameters[2]) {
  if (const int end = FindEnd(tip, bar); end >= 0) {
    parameters[end] = 1;
    parameters[1 - end] = 0;
    return S_OK;
  }
  const QORPolyCopoint* place = FindPlaceOnBar(tip, bar);
  if (!place) return E_FAIL;
  std::ranges::copy(ReadBarCoordinates(place), parameters);
  return S_OK;
}

// Positions are measured by the second weight, 0 at end 0 and 1 at end 1, so FindEnd can stand in
// for it, and its -1 marks a tip that is not on the bar. The walk relies on the bar's points being
// linked in order of that weight. The swap makes it run towards end 1; a null start means the
// list's head, a null stop its tail.
std::vector<QORPolyOverlayTip*> GetTipsBetween(const QORPolyOverlayBar* bar, const QORPolyOverlayTip* a,
                                               const QORPolyOverlayTip* b) {
  const QORPolyCopoint *first = FindPlaceOnBar(a, bar), *last = FindPlaceOnBar(b, bar);
  const auto along = [bar](const QORPolyCopoint* place, const QORPolyOverlayTip* tip) {
    return place ? place->weight[1] : FindEnd(tip, bar);
  };
  const double from = along(first, a), to = along(last, b);
  if (from < 0 || to < 0 || from == to) return {};
  if (to < from) std::swap(first, last);
  std::vector<QORPolyOverlayTip*> tips;
  for (const QORPolyCopoint* place = first ? first->GetNext() : bar->points; place != last;
       place = place->GetNext())
    if (QORPolyOverlayTip* tip = place->GetMate()->support->AsTip()) tips.push_back(tip);
  return tips;
}

HRESULT CollectTipParametersOnBar(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar,
                                  std::vector<BarParameters>& places) {
  if (const int end = FindEnd(tip, bar); end >= 0) places.push_back({1.0 - end, 1.0 * end});
  for (const QORPolyCopoint* side : tip->Points())
    if (side->GetMate()->support == bar) places.push_back(ReadBarCoordinates(side->GetMate()));
  return places.empty() ? E_FAIL : S_OK;
}

HRESULT GetTipParametersOnElement(QORPolyOverlayTip* tip, QORPolyOverlayElement* element,
                                  double parameters[3]) {
  SetParameters(parameters, 0, 0, 0);
  if (element->IsBar()) return GetTipParametersOnBar(tip, element->AsBar(), parameters);
  return element->IsTriangle() ? GetTipCoordinatesOnElement(tip, element->AsTriangle(), parameters) : S_OK;
}

// An implicit tip is located through its reference copoint, and without one the weights stay
// untouched under S_OK. Other tips must be corners of the triangle.
HRESULT GetTipCoordinatesOnElement(QORPolyOverlayTip* tip, QORPolyOverlayTriangle* triangle,
                                   double parameters[3]) {
  if (!tip->IsImplicit()) return GetCornerParameters(tip, triangle, parameters);
  const QORPolyCopoint* onCounterpart = GetReferenceCopoint(tip);
  return onCounterpart ? GetCopointParametersOnTriangle(triangle, onCounterpart, parameters) : S_OK;
}

HRESULT TransferParametersToExplicitElement(const double onBar[3], QORPolyOverlayBar* bar,
                                            QORPolyOverlayElement*& element, double parameters[3]) {
  SetParameters(parameters, onBar[0], onBar[1], onBar[2]);
  element = GetExplicitElement(bar);
  if (!element || element == bar) return S_OK;

  double ends[2][3] = {};
  for (const int end : {0, 1})
    if (const HRESULT code = GetTipParametersOnElement(bar->GetTip(end), element, ends[end]); FAILED(code))
      return code;
  // Ends at (1, 0, 0) and (0, 0.5, 0.5) with bar weights (0.5, 0.5) give a share of 0.5 and the
  // place (0.5, 0.25, 0.25). A sum of 0 would divide by zero, so the weights then stay as copied.
  if (const double sum = parameters[0] + parameters[1]; sum > 0) {
    const double share = parameters[1] / sum;
    for (int i = 0; i < 3; ++i) parameters[i] = ends[0][i] + share * (ends[1][i] - ends[0][i]);
  }
  // Two weights that reach 1 leave the third as rounding noise. It is set to exactly 0, because
  // ReduceToSubElement compares with 0 and would otherwise keep the larger element.
  if (parameters[0] + parameters[1] >= 1) parameters[2] = 0;
  if (parameters[2] + parameters[1] >= 1) parameters[0] = 0;
  if (parameters[2] + parameters[0] >= 1) parameters[1] = 0;
  ReduceToSubElement(element, parameters);
  return S_OK;
}

// Changes the element and its weights together, so that both describe the same place. Triangle
// weights (0, 0.3, 0.7) have their zero at corner 0, so side 1 is taken and its bar gets (0.3,
// 0.7), or (0.7, 0.3) if it runs the other way.
void ReduceToSubElement(QORPolyOverlayElement*& element, double weights[3]) {
  if (!element || element->IsTip()) return;
  const int nbVertices = element->GetDimension() + 1;
  int nbZeros = 0, zero = 0, nonZero = 0;
  for (int i = 0; i < nbVertices; ++i) {
    nbZeros += weights[i] == 0;
    (weights[i] == 0 ? zero : nonZero) = i;
  }
  if (nbZeros == 0 || nbZeros == nbVertices) return;

  if (nbZeros == nbVertices - 1) {
    weights[0] = 1;
    weights[1] = 0;
    // A bar's array may hold just two weights, so the third is written for a triangle alone,
    // before element is replaced.
    if (element->IsTriangle()) weights[2] = 0;
    element = GetTip(element, nonZero);
    return;
  }
  // A bar with one zero has already become a tip, so a triangle with one zero remains.
  const QORPolyOverlayTriangle* const triangle = element->AsTriangle();
  const int side = (zero + 1) % 3;
  double first = weights[side], second = weights[(side + 1) % 3];
  element = GetOrCreateTriangleBar(triangle, side);
  int orientation = 0;
  FindTriangleBarAndOrientation(triangle, side, orientation);
  if (orientation < 0) std::swap(first, second);  // weights on a bar follow the bar's own direction
  weights[0] = first;
  weights[1] = second;
  weights[2] = 0;
}

}  // namespace PolyOverlay
