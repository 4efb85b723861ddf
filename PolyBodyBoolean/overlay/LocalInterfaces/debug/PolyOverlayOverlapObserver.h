#pragma once

#include <memory>

#include "PolyOverlayForward.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORResult.h"

/// Lets a debugging client watch the stage that collects pairs of overlapping triangles.
namespace PolyOverlay {

using OverlapObserver = QORPolyBodyOverlayDebug::OverlapObserver;

/// What the stage talks to.
class OverlapObserverBase {
 public:
  virtual ~OverlapObserverBase() = default;
  virtual void Begin(double /*overlayingTolerance*/, double /*reclassificationTolerance*/) {}
  virtual HRESULT ReportElement(const QORPolyOverlayPatch&) { return S_OK; }
  virtual void ReactToElement(const QORPolyOverlayPatch&) {}
  virtual void End(HRESULT) {}
};

/// Returns null when the client has stored none.
OverlapObserver* FindOverlapObserver(const QORPolyBodyOverlayDebug::Registry& registry);

/// Hands on to the client what the stage tells, without the overlay's records.
class OverlapObserverAdapter final : public OverlapObserverBase {
 public:
  /// Returns null when no client watches.
  static std::unique_ptr<OverlapObserverAdapter> Create(const QORPolyBodyOverlayDebug::Registry& registry);
  explicit OverlapObserverAdapter(OverlapObserver& client) : _client(client) {}

  void Begin(double overlayingTolerance, double reclassificationTolerance) override {
    _client.Begin(overlayingTolerance, reclassificationTolerance);
  }
  /// S_FALSE, and the client hears nothing, unless both sides lie on triangles.
  HRESULT ReportElement(const QORPolyOverlayPatch& patch) override;
  void ReactToElement(const QORPolyOverlayPatch& patch) override;
  void End(HRESULT code) override { _client.End(code); }

 private:
  OverlapObserver& _client;
};

}  // namespace PolyOverlay
