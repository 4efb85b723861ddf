/*
 * Turns places of tips into overlay points and joins pairs of tips by bars. A tip's place on a
 * host bar is converted into weights on another bar, clamped and stored in a point with the tip on
 * side 0 and the element on side 1. Those points later give a new bar its direction, and they
 * become the ends of the explicit segment that ties it to its host. Functions that add points or
 * bars hand them back by reference, so callers must look at the pointer as well as the code.
 */
#include "PolyOverlayTipPoints.h"

#include <algorithm>
#include <utility>

#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {
namespace {

/// How far along the bar a tip lies that is one of its ends, or an implicit tip on it.
double GetPlaceAlong(const QORPolyOverlayPoint* tipPoint, const QORPolyOverlayBar* bar) {
  // Side 1 holds the element under the tip. If that is not the bar itself it is taken to be one of
  // the bar's ends, hence a plain 0 or 1.
  const QORPolyCopoint& place = tipPoint->side[1];
  if (place.support == bar) return place.weight[1];
  return place.support == bar->FindTip(0) ? 0 : 1;
}

QORPolyOverlayBar* GetMeshBar(QORPolyOverlayCell* cell, const QORPolyOverlayTip* a,
                              const QORPolyOverlayTip* b) {
  int first = 0, second = 0;
  // An index of 0 means that no vertex was found for that end, and equal indices would give a bar
  // without length. Both cases yield null.
  cell->GetVertexIndicesOfEnds(a, b, first, second);
  return first && second && first != second ? GetOrCreateBarOfVertexPair(cell, first, second) : nullptr;
}

}  // namespace

HRESULT AddPointOnElement(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip, QORPolyOverlayElement* element,
                          bool isExplicitLink, const double coordinates[3], QORPolyOverlayPoint*& point) {
  // These weights stay as they are when the element is a tip, whatever coordinates were passed.
  double weights[3] = {1, 0, 0};
  if (element->IsBar()) {
    std::copy_n(coordinates, 2, weights);
    ClampBarParameters(weights[0], weights[1]);
  } else if (element->IsTriangle()) {
    std::copy_n(coordinates, 3, weights);
    ClampTriangleParameters(weights[0], weights[1], weights[2]);
  }
  QORPolyOverlayPoint prototype;
  if (isExplicitLink) prototype.flags |= QORPolyOverlayContact::ExplicitLink;
  prototype.side[0].SetSupport(tip);
  prototype.side[1].SetSupportAndCoordinates(element, weights, false);
  // Both sides take the tip's own position instead of one computed from the weights, so they agree
  // exactly.
  for (QORPolyCopoint& side : prototype.side) side.SetPosition(tip->position);
  return overlay.AddPoint(prototype, point);
}

// Returns S_OK with a null point when the tip lies beyond the ends of the bar, and S_FALSE when
// the tip is itself the end it falls on.
HRESULT AddTipPointOnBar(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip, QORPolyOverlayBar* bar,
                         QORPolyOverlayBar* host, const double* otherPlace, QORPolyOverlayPoint*& point) {
  point = nullptr;
  if (!bar || !host) return E_FAIL;
  double place[2], start[2], end[2];
  HRESULT code = GetTipParametersOnBar(bar->GetTip(0), host, start);
  code = FirstFailure(code, GetTipParametersOnBar(bar->GetTip(1), host, end));
  if (FAILED(code)) return code;
  code = GetTipParametersOnBar(tip, host, place);
  const auto isWithin = [&] {
    return std::min(start[1], end[1]) <= place[1] && place[1] <= std::max(start[1], end[1]);
  };
  // The caller's place is a fallback, used only if the tip has no parameters on the host or they
  // fall outside the bar.
  if (otherPlace && (FAILED(code) || !isWithin()))
    std::copy_n(otherPlace, 2, place);
  else if (FAILED(code))
    return code;
  if (!isWithin()) return S_OK;

  // With start (0.8, 0.2), end (0.4, 0.6) and place (0.5, 0.5), toEnd is 0.1 and fromStart 0.3,
  // which gives weights 0.25 and 0.75. If the bar runs against the host, both differences and the
  // length are negative and the signs cancel.
  const double toEnd = place[0] - end[0], fromStart = place[1] - start[1], length = fromStart + toEnd;
  if (length == 0) return E_FAIL;
  const double coordinates[3] = {toEnd / length, fromStart / length, 0};
  QORPolyOverlayElement* support = bar;
  // A place exactly at an end goes on the tip there, so that no point on the bar coincides with
  // its end.
  if (coordinates[1] == 0 || coordinates[1] == 1) support = bar->GetTip(coordinates[1] == 0 ? 0 : 1);
  return support == tip ? S_FALSE : AddPointOnElement(overlay, tip, support, false, coordinates, point);
}

HRESULT AddTipPointOnSegmentBars(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip,
                                 QORPolyOverlaySegment* segment) {
  QORPolyOverlayPoint* point = nullptr;
  return AddTipPointOnBar(overlay, tip, segment->side[0].support->AsBar(), segment->side[1].support->AsBar(),
                          nullptr, point);
}

HRESULT GetOrAddBarBetweenTips(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                               QORPolyOverlayBar*& bar, QORPolyOverlayElement* host, bool addLink) {
  if (!a->IsImplicit() && !b->IsImplicit()) {
    bar = GetMeshBar(host->cell, a, b);
    return S_OK;
  }
  QORPolyOverlayPoint *begin = GetTipPoint(a), *end = GetTipPoint(b);
  // The new bar follows the direction of its host: places 0.7 and 0.2 are swapped, so it runs from
  // 0.2 to 0.7.
  if (host->IsBar() && begin && end &&
      GetPlaceAlong(begin, host->AsBar()) > GetPlaceAlong(end, host->AsBar())) {
    std::swap(a, b);
    std::swap(begin, end);
  }
  const HRESULT code = overlay.AddBar(QORPolyOverlayBar(host->cell, a, b), bar);
  if (FAILED(code) || !bar || !begin || !end || !addLink) return code;

  QORPolyOverlaySegment link;
  link.flags |= QORPolyOverlayContact::ExplicitLink;
  // With multiplicity 0 the link leaves the sum of multiplicities around its end points unchanged.
  link.SetMultiplicity(0);
  link.side[0].SetSupport(bar);
  link.side[1].SetSupport(host);
  link.begin = begin;
  link.end = end;
  QORPolyOverlaySegment* stored = nullptr;
  const HRESULT linked = overlay.AddSegment(link, stored);
  return FAILED(linked) ? linked : code;
}

HRESULT AddSegmentBetweenTips(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                              QORPolyOverlayBar*& bar, QORPolyOverlayCell* hint, bool addLink) {
  bar = nullptr;
  QORPolyOverlayElement* underA = a ? GetExplicitElement(a) : nullptr;
  QORPolyOverlayElement* underB = b ? GetExplicitElement(b) : nullptr;
  // Any common support of the elements under both tips can be the host. Without one, or with a
  // null tip, the call fails.
  QORPolyOverlayElement* host = underA && underB ? GetFirstCommonSupport(underA, underB, hint) : nullptr;
  return host ? GetOrAddBarBetweenTips(overlay, a, b, bar, host, addLink) : E_FAIL;
}

HRESULT RemoveRedundantImplicitTips(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayTip* tip : overlay.Tips())
    if (HasOnlyExplicitLinks(tip)) overlay.RemoveTip(tip);
  return S_OK;
}

bool IsNotImplicitFlagged(const QORPolyOverlayElement* element) {
  return element && !(element->IsImplicit() && (element->flags & QORPolyOverlayElement::MadeByTransfer));
}

}  // namespace PolyOverlay
