// The image of a bar on the other side of a patch: the bar between the images of its ends.

#include "QORPolyOverlayTriangulatorTransferElement.h"

#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyConvexHullOper2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyPolygon2D.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using TransferElement = QORPolyOverlayTriangulatorN::TransferElement;

/// Makes the images of one bar on one mate element, and the segments that join it to them.
class TransferElement::BarImage {
 public:
  BarImage(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar, QORPolyOverlayElement* mate)
      : _overlay(overlay), _bar(bar), _mate(mate) {}

  /// When both tips are one, the bar has shrunk to that tip.
  void AddBarImageBetweenTips(QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
    if (a == b) return Join(a, a, b);
    QORPolyOverlayBar* image = nullptr;
    const HRESULT code = AddSegmentBetweenTips(_overlay, a, b, image, _mate->cell, true);
    ThrowIfFailed(code);
    if (!image) ThrowExceptionHR(E_FAIL);
    if (code == S_OK && image->IsImplicit()) image->flags |= QORPolyOverlayElement::MadeByTransfer;
    Join(image, a, b);
  }

  /// For a bar that has shrunk to a tip: joins that tip to the other images that both ends of the bar have.
  void LinkBarImages(QORPolyOverlayTip* tip, const TipSet& ofStart, const TipSet& ofEnd) {
    for (QORPolyOverlayTip* other : ofStart)
      if (other != tip && ofEnd.Contains(other)) AddBarImageBetweenTips(tip, other);
  }

  /// For ends with several images: takes the edges of their convex hull that lead from one end to the other.
  void AddHullImages(const TipSet& all, const TipSet& ofEnd) {
    QORPolyPolygon2D polygon;
    std::vector<QORPolyVertex2D*> vertices, hull;
    for (QORPolyOverlayTip* tip : all) {
      double weights[3];
      ThrowIfFailed(GetTipParametersOnElement(tip, _mate, weights));
      ThrowIfFailed(polygon.AddVertex({weights[0], weights[1]}, vertices.emplace_back()));
      Poly::SetAttribute(vertices.back(), tip);
    }
    ThrowIfFailed(QORPolyConvexHullOper2D(*_overlay.GetArithmetic()).Run(polygon, hull));
    for (std::size_t i = 0; i < hull.size(); ++i) {
      QORPolyOverlayTip* a = Poly::GetAttribute<QORPolyOverlayTip>(hull[i]);
      QORPolyOverlayTip* b = Poly::GetAttribute<QORPolyOverlayTip>(hull[(i + 1) % hull.size()]);
      if (ofEnd.Contains(a) == ofEnd.Contains(b)) continue;
      AddBarImageBetweenTips(a, b);
    }
  }

 private:
  /// A tip that two triangles of one operand share is its own image, and gets its own point.
  QORPolyOverlayPoint* FindJoint(QORPolyOverlayTip* end, QORPolyOverlayTip* image) {
    QORPolyOverlayPoint* point = _overlay.FindPoint(end, image);
    if (!point && end == image) _overlay.GetOrAddPointOfElement(end, point);
    return point;
  }

  /// Adds a segment for each way in which points join the ends of the bar to a and b. Throws when there is
  /// none.
  void Join(QORPolyOverlayElement* image, QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
    bool isJoined = false;
    for (int first = 0; first < (a == b ? 1 : 2); ++first) {
      QORPolyOverlayPoint* begin = FindJoint(_bar->GetTip(first), a);
      QORPolyOverlayPoint* end = FindJoint(_bar->GetTip(1 - first), b);
      if (!begin || !end) continue;
      if (end->id < begin->id) std::swap(begin, end);
      QORPolyOverlaySegment* segment = nullptr;
      ThrowIfFailed(_overlay.AddSegmentOnElements(_bar, image, begin, end, segment));
      isJoined = true;
    }
    if (!isJoined) ThrowExceptionHR(E_FAIL);
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayBar* _bar;
  QORPolyOverlayElement* _mate;
};

void TransferElement::TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side) {
  TipSet images[2];
  for (const int end : {0, 1}) TransferToTip(bar->GetTip(end), side, images[end], false);
  QORPolyOverlayElement* mate = side->GetMate()->support;
  BarImage maker(_overlay, bar, mate);

  KeySet<QORPolyOverlayElement*> known;
  ThrowIfFailed(CollectBarClusterContacts(*_clusterManager, bar, mate, known));
  for (QORPolyOverlayElement* image : known) {
    if (image == bar || FindLinkingContact(bar, image)) continue;
    maker.AddBarImageBetweenTips(GetTip(image, 0), GetTip(image, 1));
    if (image->IsTip() && !_options.clusterManagerFlag)
      maker.LinkBarImages(image->AsTip(), images[0], images[1]);
  }
  if (!known.IsEmpty() || images[0].IsEmpty() || images[1].IsEmpty()) return;

  TipSet all = images[0];
  for (QORPolyOverlayTip* tip : images[1]) all.Insert(tip);
  if (all.Size() <= 2)
    maker.AddBarImageBetweenTips(all[0], all[all.Size() - 1]);
  else if (mate->IsTriangle())
    maker.AddHullImages(all, images[1]);
}
