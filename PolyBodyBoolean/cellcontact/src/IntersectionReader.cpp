/*
 * Reads the points at which two triangles meet and passes on what they say about contacts. For
 * each point, Read moves the place on either triangle to the border if it lies next to it, lets
 * TipMaker find or make a tip there, and links the two tips in the overlay. AddCopoint then notes
 * the tip for its triangle and for the bars on edges. Only when all points are in do the bars and
 * triangles go to the collector, because each side is reported against the cell that all points of
 * the other side have in common.
 */
#include "IntersectionReader.h"

#include <algorithm>
#include <cmath>

#include "PolyCellContactElementSupport.h"
#include "PolyOverlayContactRecord.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayTipPoints.h"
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
  // Negative weights count as zero too, and the rest is scaled to add up to 1 again: (-0.25, 0.5,
  // 0.75) becomes (0, 0.4, 0.6), which lies on the side opposite to the first corner. If nothing
  // is left, the division is skipped.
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
  // The list must already be sorted by ElementLess; this keeps it so, with each tip in it once.
  const auto place = std::lower_bound(tips.begin(), tips.end(), tip, ElementLess);
  if (place == tips.end() || *place != tip) tips.insert(place, tip);
}

}  // namespace

QORPolyOverlayTip* TipMaker::Find(const QORPolyCopoint& side) const {
  // A place near the end of its step may have been entered in the next one.
  constexpr double Slack = 1e-3;
  // A weight of 1 is step 1e12, which needs a 64-bit integer. Two weights are enough for the key,
  // as the third follows from their sum of 1.
  const auto getStep = [&](int i, double slack) {
    return static_cast<std::int64_t>(std::floor(side.weight[i] / LeastWeight + slack));
  };
  // Insert uses no slack, so both neighbours are tried for each weight. A tip entered at 7.0004
  // steps is kept under step 7; a search at 6.9996 tries 6 and then 7, and finds it.
  for (const double slackU : {-Slack, Slack})
    for (const double slackV : {-Slack, Slack})
      if (const auto found = _tips.find({side.support->serial, getStep(0, slackU), getStep(1, slackV)});
          found != _tips.end())
        return found->second;
  return nullptr;
}

void TipMaker::Insert(const QORPolyCopoint& side, QORPolyOverlayTip* tip) {
  const auto getStep = [&](int i) {
    return static_cast<std::int64_t>(std::floor(side.weight[i] / LeastWeight));
  };
  // The first tip entered for a step stays; later ones do not replace it.
  _tips.try_emplace({side.support->serial, getStep(0), getStep(1)}, tip);
}

QORPolyOverlayTip* TipMaker::GetOrAddTip(const QORPolyCopoint& side) {
  QORPolyOverlayElement* const support = side.support;
  if (support->IsTip()) return support->AsTip();
  // The tips already linked to a support are entered once, at its first use, so that they are
  // found again and not doubled. Later ones made here are entered one by one below.
  if (_knownSupports.insert(support->serial).second)
    for (const QORPolyCopoint* const place : support->Points())
      if (QORPolyOverlayTip* const tip = place->GetMate()->support->AsTip();
          tip && place->GetPoint()->IsExplicitLink())
        Insert(*place, tip);
  if (QORPolyOverlayTip* const tip = Find(side)) return tip;

  QORPolyOverlayTip* tip = nullptr;
  QORPolyOverlayPoint* link = nullptr;
  if (FAILED(_overlay.AddTip(QORPolyOverlayTip(support->cell, side.GetPosition()), tip)) || !tip ||
      FAILED(AddPointOnElement(_overlay, tip, support, /*isExplicitLink=*/true, side.weight, link)))
    return nullptr;
  Insert(side, tip);
  return tip;
}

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
    // A corner belongs to two bars: a tip at corner 1 counts for bar 0, as its end, and for bar 1,
    // as its start.
    for (int k = 0; k < 3; ++k)
      if (side.bars[k]->cell->AsEdge() &&
          (host == side.bars[k] || host == side.corners[k] || host == side.corners[(k + 1) % 3]))
        side.pointsOnBars[k].push_back(copoint);
  }
  GetCommonSubElementInTriangle(side.triangle, side.corners, side.bars, tip, side.common);
  InsertTip(tip, side.tips);
}

HRESULT IntersectionReader::Read(const ContactRecord& intersection) {
  // Two points span no more than a line, which matters only if curves are wanted.
  const std::size_t leastNbPoints = _options.IsAllowedContact(QORPolyBodyCellContactOptions::Curves) ? 2 : 3;
  if (intersection.points.size() < leastNbPoints) return S_OK;
  for (const int side : {0, 1})
    if (const HRESULT code = SetTriangle(intersection, side); FAILED(code)) return code;

  for (TriangleIntersectionIterator found(intersection); !found.IsEnd(); ++found) {
    QORPolyOverlayPoint prototype;
    QORPolyOverlayTip* tips[2];
    for (const int side : {0, 1}) {
      QORPolyOverlayElement* support = nullptr;
      double weights[3];
      if (const HRESULT code = found.GetSupportCoordinates(_overlay, side, weights, support); FAILED(code))
        return code;
      if (!support->IsTip()) SnapToBorder(support, weights);
      prototype.side[side].SetSupportAndCoordinates(support, weights, true);
      tips[side] = _tips.GetOrAddTip(prototype.side[side]);
    }
    QORPolyOverlayPoint* point = nullptr;
    const HRESULT code = _overlay.AddPointOnElements(tips[0], tips[1], point);
    if (FAILED(code) || !point) return FirstFailure(code, E_FAIL);
    // A point that was there already may have its sides the other way round.
    const int first = point->side[0].support != tips[0];
    // If the point is stored the other way round, `first` is 1 and side 0 takes the copoint of
    // side 1, so each triangle gets its own.
    for (const int side : {0, 1}) AddCopoint(&point->side[side ^ first], _sides[side]);
  }
  if (!_sides[0].common || !_sides[1].common) return E_FAIL;

  if (_options.IsAllowedCell(QORPolyBodyCellContactOptions::Edges))
    for (const int side : {0, 1}) AddContactsOfBars(side);
  // The tips are counted again, since several points may have ended in one tip. The other side is
  // named by its smallest common element: if all its tips lie on one bar, the contact is with the
  // cell of that bar.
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
    // Both triangles must be touched over more than a single side before the bar's edge can also
    // count as a contact of the other triangle.
    if (copoints.size() < 3 || !side.common->IsTriangle() || !other.common->IsTriangle()) continue;

    // Starts from nothing instead of `other.common`, because only the mates of this bar may
    // decide. If they all lie on one side of the other triangle, nothing is added for it here.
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
