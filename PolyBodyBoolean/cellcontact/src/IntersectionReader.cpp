#include "IntersectionReader.h"

#include <algorithm>

#include "PolyOverlayContactRecord.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayTriangleIntersectionIterator.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyCellContactOptions.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyCellContactTriangleOverlap.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay::CellContact {

namespace {

/// A place whose weight for a corner is smaller lies on the side opposite to it.
constexpr double LeastWeight = 1e-12;

/// Moves a place that lies next to the border of its element onto that border.
void SnapToBorder(QORPolyOverlayElement*& element, double weights[3]) {
  double sum = 0;
  for (int i = 0; i < 3; ++i) {
    if (weights[i] < LeastWeight) weights[i] = 0;
    sum += weights[i];
  }
  if (sum > 0)
    for (int i = 0; i < 3; ++i) weights[i] /= sum;
  ReduceToSubElement(element, weights);
}

void InsertTip(QORPolyOverlayTip* tip, std::vector<QORPolyOverlayTip*>& tips) {
  const auto place = std::lower_bound(tips.begin(), tips.end(), tip, ElementLess);
  if (place == tips.end() || *place != tip) tips.insert(place, tip);
}

}  // namespace

HRESULT IntersectionReader::SetTriangle(const ContactRecord& intersection, int number) {
  const Triangle key = intersection.sides[number].GetTriangle();
  Side& side = _sides[number] = {};
  side.triangle = GetOrCreateTriangle(_overlay, key);
  if (!side.triangle) return E_FAIL;
  GetOrCreateTriangleTips(side.triangle, side.corners);
  for (int k = 0; k < 3; ++k) {
    side.bars[k] = GetOrCreateTriangleBar(side.triangle, k);
    if (!side.corners[k] || !side.bars[k]) return E_FAIL;
    side.hasEdges |= side.bars[k]->cell->AsEdge() != nullptr;
  }
  return S_OK;
}

void IntersectionReader::AddCopoint(QORPolyCopoint* copoint, Side& side) const {
  QORPolyOverlayTip* const tip = copoint->support->AsTip();
  if (!tip) return;
  if (side.hasEdges && _options.IsAllowedCell(QORPolyBodyCellContactOptions::Edges)) {
    const QORPolyOverlayElement* const host = GetExplicitTip(tip);
    for (int k = 0; k < 3; ++k)
      if (side.bars[k]->cell->AsEdge() &&
          (host == side.bars[k] || host == side.corners[k] || host == side.corners[(k + 1) % 3]))
        side.pointsOnBars[k].push_back(copoint);
  }
  GetCommonSubElementInTriangle(side.triangle, side.corners, side.bars, tip, side.common);
  InsertTip(tip, side.tips);
}

HRESULT IntersectionReader::Read(const ContactRecord& intersection) {
  const std::size_t leastNbPoints = _options.IsAllowedContact(QORPolyBodyCellContactOptions::Curves) ? 2 : 3;
  if (intersection.points.size() < leastNbPoints) return S_OK;
  for (const int side : {0, 1})
    if (const HRESULT code = SetTriangle(intersection, side); FAILED(code)) return code;

  for (TriangleIntersectionIterator found(intersection); !found.IsEnd(); ++found) {
    QORPolyOverlayPoint prototype;
    for (const int side : {0, 1}) {
      QORPolyOverlayElement* support = nullptr;
      double weights[3];
      if (const HRESULT code = found.GetSupportCoordinates(_overlay, side, weights, support); FAILED(code))
        return code;
      if (!support->IsTip()) SnapToBorder(support, weights);
      prototype.side[side].SetSupportAndCoordinates(support, weights, true);
    }
    QORPolyOverlayPoint* point = nullptr;
    const HRESULT code = _overlay.AddPointWithTipSnapping(prototype, true, point);
    if (FAILED(code) || !point) return FirstFailure(code, E_FAIL);
    // A point that was there already may have its sides the other way round.
    const bool isReversed = GetExplicitElement(point->side[0].support) != prototype.side[0].support;
    for (const int side : {0, 1}) AddCopoint(&point->side[side ^ static_cast<int>(isReversed)], _sides[side]);
  }
  if (!_sides[0].common || !_sides[1].common) return E_FAIL;

  if (_options.IsAllowedCell(QORPolyBodyCellContactOptions::Edges))
    for (const int side : {0, 1}) AddContactsOfBars(side);
  for (const int side : {0, 1})
    if (_sides[side].tips.size() >= leastNbPoints)
      _collector.AddTriangleContact(_sides[side].triangle, _sides[1 - side].common->cell, _sides[side].tips);
  return S_OK;
}

/// For the bars of a triangle that lie on edges: what touches them, and where they lie on the other triangle.
void IntersectionReader::AddContactsOfBars(int number) {
  Side &side = _sides[number], &other = _sides[1 - number];
  for (int k = 0; k < 3; ++k) {
    std::vector<QORPolyCopoint*>& copoints = side.pointsOnBars[k];
    if (copoints.size() < 2) continue;
    _collector.AddBarContacts(side.bars[k], copoints);
    if (copoints.size() < 3 || !side.common->IsTriangle() || !other.common->IsTriangle()) continue;

    QORPolyOverlayElement* common = nullptr;
    std::vector<QORPolyOverlayTip*> mates;
    for (const QORPolyCopoint* const copoint : copoints)
      if (QORPolyOverlayTip* const mate = copoint->GetMate()->support->AsTip()) {
        GetCommonSubElementInTriangle(other.triangle, other.corners, other.bars, mate, common);
        InsertTip(mate, mates);
      }
    if (common == other.triangle) _collector.AddTriangleContact(other.triangle, side.bars[k]->cell, mates);
  }
}

}  // namespace PolyOverlay::CellContact
