// The image of a tip on the other side of a segment or a patch. Three things are tried in this order: a tip
// that is known to coincide with it there; a tip that lies at the same place within the tolerance of the
// weights; and a new one.
//
// Across a segment the place is found by the share of the bar's length. Across a patch, which is a polygon
// with the same number of corners on both triangles, it is found by mean value coordinates (Floater): the
// place is written as a weighted mean of the corners on this side, and the same weights are given to the
// corners on the other side. `own` is the element from which we come and `mate` the one across.

#include "QORPolyOverlayTriangulatorTransferElement.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayCoincidentTips.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyPolygon2D.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using TransferElement = QORPolyOverlayTriangulatorN::TransferElement;

namespace {

using TipSet = TransferElement::TipSet;

/// Collects the tips on the side of a contact that is not the tip's.
void CollectMateTipsOfContact(const QORPolyOverlayTip* tip, const QORPolyOverlayContact* contact,
                              TipSet& tips) {
  if (const QORPolyOverlayPatch* patch = contact->AsPatch()) {
    for (const QORPolyOverlaySegment* segment : patch->border) CollectMateTipsOfContact(tip, segment, tips);
    return;
  }
  QORPolyOverlayElement* mate = contact->GetSupport(contact->GetSupport(0) == tip ? 1 : 0);
  if (mate->IsTriangle()) return;
  for (int end = 0; end <= mate->GetDimension(); ++end) tips.Insert(GetTip(mate, end));
}

/// The mesh elements that a tip lies on or touches, and those that coincide with them.
KeySet<const QORPolyOverlayElement*> CollectExplicitNeighbours(const QORPolyOverlayTip* tip) {
  KeySet<const QORPolyOverlayElement*> neighbours;
  const auto insert = [&](const QORPolyOverlayElement* element) {
    if (IsNotImplicitFlagged(element)) neighbours.Insert(GetExplicitElement(element));
  };
  if (!IsNotImplicitFlagged(tip)) return neighbours;
  if (!tip->IsImplicit()) neighbours.Insert(tip);
  for (const QORPolyCopoint* place : tip->Points()) {
    const QORPolyOverlayElement* mate = place->GetMate()->support;
    insert(mate);
    if (mate->IsTriangle()) continue;
    for (const QORPolyOverlayCoelement* side = GetContactList(mate); side; side = side->next)
      if (side->owner->IsBetweenTips()) insert(side->GetMate()->support);
  }
  return neighbours;
}

/// Finds the tip on a bar that is the meeting of the same mesh elements as the given one.
QORPolyOverlayTip* FindTipWithSameNeighbours(const QORPolyOverlayTip* tip, const QORPolyOverlayElement* bar) {
  const KeySet<const QORPolyOverlayElement*> wanted = CollectExplicitNeighbours(tip);
  for (const QORPolyCopoint* place : bar->Points()) {
    QORPolyOverlayTip* candidate = GetTipOfSide(place->GetMate());
    if (!candidate) continue;
    const KeySet<const QORPolyOverlayElement*> found = CollectExplicitNeighbours(candidate);
    if (found.Size() == wanted.Size() &&
        std::all_of(found.begin(), found.end(), [&](auto* element) { return wanted.Contains(element); }))
      return candidate;
  }
  return nullptr;
}

/// Of several tips near a place on `host`, the nearest of those that lie on it rather than at an end.
QORPolyOverlayTip* ChooseNearest(const TipSet& candidates, QORPolyOverlayElement* host,
                                 const double place[3]) {
  QORPolyOverlayTip* best = nullptr;
  std::pair<bool, double> bestRank;
  for (QORPolyOverlayTip* candidate : candidates) {
    double weights[3];
    if (FAILED(GetTipParametersOnElement(candidate, host, weights))) continue;
    const QORMathVector offset(weights[0] - place[0], weights[1] - place[1], weights[2] - place[2]);
    const std::pair rank(GetExplicitElement(candidate) != host, offset.SquareNorm());
    if (best && !(rank < bestRank)) continue;
    best = candidate;
    bestRank = rank;
  }
  return best;
}

/// For a tip that lies on the explicit bar under an implicit one, but not between its ends: the nearer end.
QORPolyOverlayTip* FindEndPassed(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar) {
  QORPolyOverlayBar* host = bar->IsImplicit() ? GetExplicitElement(bar)->AsBar() : nullptr;
  double place[2], ends[2][2];
  if (!host || FAILED(GetTipParametersOnBar(tip, host, place))) return nullptr;
  for (const int end : {0, 1})
    if (FAILED(GetTipParametersOnBar(bar->GetTip(end), host, ends[end]))) return nullptr;
  const int lower = ends[1][1] < ends[0][1];
  if (place[1] <= ends[lower][1]) return bar->GetTip(lower);
  return place[1] >= ends[1 - lower][1] ? bar->GetTip(1 - lower) : nullptr;
}

/// A corner of a patch: the tip on the side from which we come, and the one across.
struct PatchCorner {
  QORPolyOverlayTip *own, *mate;
};

/// Lists the corners of a patch in the order of its border. Throws unless the border is one closed chain.
std::vector<PatchCorner> GetPatchPolygon(const QORPolyOverlayCoelement* side) {
  std::vector<PatchCorner> corners;
  const SmallSortedMap& border = side->owner->AsPatch()->border;
  if (border.IsEmpty()) ThrowExceptionHR(E_FAIL);
  const auto liesOn = [](const QORPolyOverlayTip* tip, const QORPolyOverlayCoelement* on) {
    return IsSameOrSubElement(GetExplicitElement(tip), on->support);
  };
  const QORPolyOverlaySegment* segment = border[0];
  const QORPolyOverlayPoint* point = segment->begin;
  while (corners.size() < border.Size()) {
    const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    if (!tips[0] || !tips[1]) ThrowExceptionHR(E_FAIL);
    const bool isSwapped = !liesOn(tips[0], side) || !liesOn(tips[1], side->GetMate());
    corners.push_back({tips[isSwapped], tips[!isSwapped]});
    point = segment->GetOtherPoint(point);
    const auto next = std::find_if(border.begin(), border.end(), [&](const QORPolyOverlaySegment* other) {
      return other != segment && (other->begin == point || other->end == point);
    });
    if (next == border.end()) ThrowExceptionHR(E_FAIL);
    segment = *next;
  }
  if (segment != border[0]) ThrowExceptionHR(E_FAIL);
  return corners;
}

/// The place of a tip in the chart of an element on which it lies.
QORMathPoint2D GetChartPlace(QORPolyOverlayTip* tip, QORPolyOverlayElement* element) {
  double weights[3];
  ThrowIfFailed(GetTipParametersOnElement(tip, element, weights));
  return {weights[1], weights[2]};
}

/// Maps a place inside a polygon to the polygon `to` by its mean value coordinates, which reproduce the
/// affine map between two charts of one plane. A place within the tolerance of an edge stays on that edge.
QORMathPoint2D InterpolateInPatchPolygon(const QORMathPoint2D& place, const std::vector<QORMathPoint2D>& from,
                                         const std::vector<QORMathPoint2D>& to, double squareTolerance) {
  const std::size_t count = from.size();
  double sum = 0, x = 0, y = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t j = (i + 1) % count;
    const QORMathVector2D here = from[i] - place, next = from[j] - place;
    const double hereLength = here.Norm(), nextLength = next.Norm(), area = here ^ next, dot = here * next;
    if (hereLength == 0) return to[i];
    if (nextLength == 0) return to[j];
    if (std::fabs(area) <= squareTolerance) {
      if (dot < 0) return to[i] + (to[j] - to[i]) * (hereLength / (hereLength + nextLength));
      continue;
    }
    const double tangentOfHalfAngle =
        dot < 0 ? (hereLength * nextLength - dot) / area : area / (hereLength * nextLength + dot);
    for (const auto& [corner, length] : {std::pair(i, hereLength), std::pair(j, nextLength)}) {
      const double weight = tangentOfHalfAngle / length;
      sum += weight;
      x += weight * to[corner].x;
      y += weight * to[corner].y;
    }
  }
  return {x / sum, y / sum};
}

}  // namespace

void TransferElement::TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, TipSet& images,
                                    bool noGeometricSearch) {
  images.RemoveAll();
  const auto dropIncompatibleImages = [&] {
    for (unsigned i = images.Size(); i-- > 0;)
      if (!AreTipsCompatibleIfTolerant(tip, images[i])) images.Remove(images[i]);
  };
  QORPolyOverlayElement *own = side->support, *mate = side->GetMate()->support;
  if (!own || !mate || !GetExplicitElement(own) || !GetExplicitElement(mate)) ThrowExceptionHR(E_FAIL);
  const QORPolyOverlayContact* contact = side->owner;

  if (mate->IsTip()) {
    images.Insert(mate->AsTip());
  } else if (own->IsTip()) {
    CollectMateTipsOfContact(tip, contact, images);
    dropIncompatibleImages();
    return;
  } else {
    // Permanent clusters pass their tips on themselves.
    const bool isLeftToCluster = _options.GetFlagA() && contact->IsPermanent();
    if (contact->IsExplicitLink() && _overlay.FindPoint(tip, mate)) images.Insert(tip);
    if (!contact->IsExplicitLink() && !isLeftToCluster) CollectKnownImages(tip, mate, images);
    if (images.IsEmpty() || isLeftToCluster) {
      if (noGeometricSearch || isLeftToCluster) return;
      if (contact->IsSegment())
        TransferTipAcrossBarContact(tip, side, images);
      else
        TransferTipAcrossPatch(tip, side, images);
    }
  }

  dropIncompatibleImages();
  for (QORPolyOverlayTip* image : images) {
    if (image == tip) continue;
    QORPolyOverlayPoint* point = nullptr;
    const HRESULT code = _overlay.AddPointOnElements(tip, image, point);
    ThrowIfFailed(code);
    if (code == S_OK) point->UpdateFlags(contact);
  }
}

/// The tips of the same cluster that are ends or corners of `mate`, or else lie on it.
void TransferElement::CollectKnownImages(QORPolyOverlayTip* tip, QORPolyOverlayElement* mate,
                                         TipSet& images) {
  KeySet<QORPolyOverlayElement*> corners;
  CollectTrackedContacts(*_clusterManager, tip, mate, corners);
  for (QORPolyOverlayElement* corner : corners) images.Insert(corner->AsTip());
  if (!images.IsEmpty()) return;
  for (const QORPolyCopoint* place : tip->Points())
    if (QORPolyOverlayTip* other = GetTipOfSide(place->GetMate()); other && _overlay.FindPoint(other, mate))
      images.Insert(other);
  // Within a tolerance a tip can come back to an element by way of others, a little aside, and would go round
  // for ever.
  if (!images.IsEmpty() || !(_options.tolerant || _overlay.GetOptions().DoTolerant())) return;
  for (QORPolyOverlayTip* member : _clusterManager->GetTrackedElements(tip))
    if (_overlay.FindPoint(member, mate)) images.Insert(member);
}

void TransferElement::TransferTipAcrossBarContact(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side,
                                                  TipSet& images) {
  QORPolyOverlaySegment* segment = side->owner->AsSegment();
  if (segment->IsExplicitLink()) {
    images.Insert(tip);
    ThrowIfFailed(AddTipPointOnSegmentBars(_overlay, tip, segment));
    return;
  }
  QORPolyOverlayBar *own = GetBarOfSide(side), *mate = GetBarOfSide(side->GetMate());
  if (!own || !mate) return;
  double place[3] = {};
  const int orientation = GetSegmentOrientationOnBars(segment);
  if (orientation == 0 || FAILED(GetTipParametersOnBar(tip, own, place))) ThrowExceptionHR(E_FAIL);
  if (orientation < 0) std::swap(place[0], place[1]);
  FindOrAddTipOnBar(tip, mate, place, images);
}

/// Gives `source` its image at a place of a bar, and makes sure that the bar carries it.
void TransferElement::FindOrAddTipOnBar(QORPolyOverlayTip* source, QORPolyOverlayBar* bar,
                                        const double place[3], TipSet& images) {
  QORPolyOverlayElement* host = nullptr;
  double onHost[3];
  if (FAILED(TransferParametersToExplicitElement(place, bar, host, onHost)) || !host)
    ThrowExceptionHR(E_FAIL);

  const double squareTolerance = GetSquareWeightTolerance(_overlay);
  TipSet candidates;
  CollectCoincidentMateTips(bar, place, candidates, squareTolerance);
  if (candidates.IsEmpty() && host->IsTip()) candidates.Insert(host->AsTip());
  if (candidates.IsEmpty() && host != bar)
    CollectCoincidentMateTips(host, onHost, candidates, squareTolerance);
  if (candidates.IsEmpty()) CollectKnownImages(source, host, candidates);

  QORPolyOverlayTip* image = nullptr;
  if (!candidates.IsEmpty()) {
    image = candidates.Size() == 1 ? candidates[0] : ChooseNearest(candidates, host, onHost);
    if (!image) ThrowExceptionHR(E_FAIL);
  } else if ((source->flags & QORPolyOverlayElement::LookAmongNeighbors) && IsNotImplicitFlagged(source) &&
             host->IsBar()) {
    image = FindTipWithSameNeighbours(source, host);
  }
  if (!image) {
    QORMathPoint position;
    InterpolateOnSegment(place[0], place[1], bar->GetTip(0)->position, bar->GetTip(1)->position, position);
    if (!MayHaveImageAt(source, position)) return;
    image = AddImageTip(host, onHost, position);
  }

  if (QORPolyOverlayTip* end = FindEndPassed(image, bar)) image = end;
  images.Insert(image);
  if (image == bar->GetTip(0) || image == bar->GetTip(1) || _overlay.FindPoint(image, bar)) return;
  QORPolyOverlayPoint* point = nullptr;
  QORPolyOverlayBar* hostBar = GetExplicitElement(bar)->AsBar();
  ThrowIfFailed(hostBar && _overlay.FindPoint(image, hostBar)
                    ? AddTipPointOnBar(_overlay, image, bar, hostBar, nullptr, point)
                    : AddPointOnElement(_overlay, image, bar, false, place, point));
}

void TransferElement::TransferTipAcrossPatch(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side,
                                             TipSet& images) {
  const std::vector<PatchCorner> corners = GetPatchPolygon(side);
  for (const PatchCorner& corner : corners)
    if (corner.own == tip) images.Insert(corner.mate);
  if (!images.IsEmpty()) return;

  QORPolyOverlayElement *own = side->support, *mate = side->GetMate()->support;
  const QORMathPoint2D place = GetChartPlace(tip, own);
  std::vector<QORMathPoint2D> from, to;
  for (const PatchCorner& corner : corners) {
    from.push_back(GetChartPlace(corner.own, own));
    to.push_back(GetChartPlace(corner.mate, mate));
  }

  const double squareTolerance = GetSquareWeightTolerance(_overlay);
  for (std::size_t i = 0; i < corners.size(); ++i)
    if ((from[i] - place).SquareNorm() <= squareTolerance) {
      images.Insert(corners[i].mate);
      return;
    }
  const QORMathPoint2D mapped = InterpolateInPatchPolygon(place, from, to, squareTolerance);
  if (!(0 <= mapped.x && mapped.x <= 1 && 0 <= mapped.y && mapped.y <= 1)) ThrowExceptionHR(E_FAIL);
  const double weights[3] = {1 - mapped.x - mapped.y, mapped.x, mapped.y};
  if (mate->IsBar()) return FindOrAddTipOnBar(tip, mate->AsBar(), weights, images);

  CollectCoincidentMateTips(mate, weights, images, squareTolerance);
  if (!images.IsEmpty()) return;
  const QORMathPoint* corner = mate->AsTriangle()->corner;
  const QORMathPoint position =
      corner[0] + (corner[1] - corner[0]) * weights[1] + (corner[2] - corner[0]) * weights[2];
  if (MayHaveImageAt(tip, position)) images.Insert(AddImageTip(mate, weights, position));
}

QORPolyOverlayTip* TransferElement::AddImageTip(QORPolyOverlayElement* host, const double place[3],
                                                const QORMathPoint& position) {
  QORPolyOverlayTip* image = nullptr;
  const HRESULT code =
      _overlay.AddTip(QORPolyOverlayTip(host->cell, host->GetOperand()->Snap(position)), image);
  if (!image) ThrowExceptionHR(FirstFailure(code, E_FAIL));
  image->flags |= QORPolyOverlayElement::MadeByTransfer;
  QORPolyOverlayPoint* link = nullptr;
  ThrowIfFailed(AddPointOnElement(_overlay, image, host, true, place, link));
  return image;
}
