#pragma once

#include <optional>

#include "PolyOverlayTrackers.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"

namespace PolyOverlay {

/// Finds the tips and bars on which contacts are made while it watches.
class JoinElementTracker final : public ScopedObserver {
 public:
  using ScopedObserver::ScopedObserver;

  /// Stops watching, and fills the two sets from the new contacts that are still there.
  void Finish();

  void AddPoint(QORPolyOverlayPoint* point) override;
  void RemovePoint(QORPolyOverlayPoint* point) override;
  void AddSegment(QORPolyOverlaySegment* segment) override;
  void RemoveSegment(QORPolyOverlaySegment* segment) override;

  KeySet<Tip> tips;
  KeySet<Bar> bars;

 private:
  KeySet<QORPolyOverlayContact*> _contacts;
  bool _isFinished = false;
};

/// The first pass after a stitching: cuts the triangles that the seams, which are *new*, come near to. What
/// is old moves to what is new.
class JoinFirstPass final : public QORPolyBodyOverlayIterativeBuilder::PassProcessor, private ScopedObserver {
 public:
  /// The tracker must be finished.
  JoinFirstPass(QORPolyBodyOverlay& overlay, const JoinElementTracker& tracker);

  HRESULT Run(ContactCondition pass, Poly::Overlay::ElementsList&) override { return AddContacts(pass); }

 private:
  HRESULT AddContacts(const ContactCondition& pass);
  HRESULT FindContacts(const ContactCondition& pass);
  HRESULT MakeConformal(const ContactCondition& pass);
  HRESULT FilterContacts(const ContactCondition& pass,
                         const std::shared_ptr<QORPolyOverlayClusterManager>& clusters);
  bool IsNewElement(const QORPolyOverlayElement* element) const;
  QORMathPoint GetClusterPosition(std::span<QORPolyOverlayTip* const> tips) const;

  void AddSegment(QORPolyOverlaySegment* segment) override;
  void RemoveTip(QORPolyOverlayTip* tip) override;
  void TipMadeExplicit(QORPolyOverlayTip* tip, QORPolyOverlayElement* formerCounterpart) override;
  void RemoveBar(QORPolyOverlayBar* bar) override;
  void BarMadeExplicit(QORPolyOverlayBar* bar, bool reversed) override;

  KeySet<Bar> _newBars;
  KeySet<Tip> _newTips;
  KeySet<Tip> _isolatedNewTips;  ///< those at which no new bar ends
  KeySet<unsigned> _newPieces;   ///< the serial numbers of the implicit bars on new ones
};

}  // namespace PolyOverlay
