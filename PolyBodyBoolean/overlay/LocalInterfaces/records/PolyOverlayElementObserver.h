#pragma once

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// Hears of the cells, elements and contacts that enter the overlay, change or leave it. "Remove" and
/// "Prepare" come before the change, from the last registered observer to the first; all others after it,
/// from the first.
class ElementObserver {
 public:
  virtual ~ElementObserver() = default;

  virtual void AddCell(QORPolyOverlayCell*) {}
  virtual void RemoveCell(QORPolyOverlayCell*) {}
  virtual void AddTip(QORPolyOverlayTip*) {}
  virtual void RemoveTip(QORPolyOverlayTip*) {}
  virtual void TipMadeExplicit(QORPolyOverlayTip*, QORPolyOverlayElement* /*formerCounterpart*/) {}
  virtual void AddBar(QORPolyOverlayBar*) {}
  virtual void RemoveBar(QORPolyOverlayBar*) {}
  /// `reversed` is true when the bar now starts at its other tip.
  virtual void BarMadeExplicit(QORPolyOverlayBar*, bool /*reversed*/) {}
  virtual void AddTriangle(QORPolyOverlayTriangle*) {}
  virtual void RemoveTriangle(QORPolyOverlayTriangle*) {}
  virtual void AddPoint(QORPolyOverlayPoint*) {}
  virtual void RemovePoint(QORPolyOverlayPoint*) {}
  virtual void AddSegment(QORPolyOverlaySegment*) {}
  virtual void RemoveSegment(QORPolyOverlaySegment*) {}
  virtual void AddPatch(QORPolyOverlayPatch*) {}
  virtual void RemovePatch(QORPolyOverlayPatch*) {}
  virtual void PrepareToEditEdgeAtVertex(QORPolyOverlayVertex*, QORPolyOverlayEdge*) {}
  virtual void ReactToEditEdgeAtVertex(QORPolyOverlayVertex*, QORPolyOverlayEdge*) {}
  virtual void PrepareTipMove(QORPolyOverlayTip*) {}
  virtual void ReactTipMove(QORPolyOverlayTip*) {}
  virtual void PrepareMergeTip(QORPolyOverlayTip* /*kept*/, QORPolyOverlayTip* /*mergedAway*/) {}
  virtual void ReactMergeTip(QORPolyOverlayTip* /*kept*/) {}
  /// A side of the point has got another support.
  virtual void ReactUpdatePoint(QORPolyOverlayPoint*) {}
  virtual void PrepareUpdatePoint(QORPolyCopoint*, QORPolyOverlayElement* /*newSupport*/) {}
  virtual void PreparePointSubstitution(QORPolyOverlayPoint* /*kept*/, QORPolyOverlayPoint* /*mergedAway*/) {}
  virtual void ReactPointSubstitution(QORPolyOverlayPoint* /*kept*/) {}
  /// A side of the segment has got another support.
  virtual void UpdateSegment(QORPolyOverlaySegment*) {}
};

}  // namespace PolyOverlay
