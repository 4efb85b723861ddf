#pragma once

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

namespace PolyOverlay {

/// Hears what the propagation of winding numbers is doing. It never changes a result.
class PropagationDebugObserver {
 public:
  virtual ~PropagationDebugObserver() = default;

  virtual void DumpVertexFan(QORPolyOverlayFace*, int /*vertex*/) {}
  /// A walk around the bar from `first` to `second` starts at the triangle with that third corner.
  virtual void BeginBar(const QORMathPoint& /*first*/, const QORMathPoint& /*second*/,
                        const QORMathPoint& /*third*/) {}
  virtual void AddBarTriangle(bool /*reversed*/, const QORMathPoint& /*third*/) {}
  virtual void EndBar(HRESULT /*code*/) {}
  /// The propagation has failed.
  virtual void DumpOverlay(QORPolyBodyOverlay&) {}
};

/// Makes small bodies of these events and hands them to the caller's hook.
class WNPropagationDebugObserver final : public PropagationDebugObserver {
 public:
  /// The hook is not owned.
  explicit WNPropagationDebugObserver(QORPolyBodyOverlayDebug::WNPropagateObserver& hook);
  ~WNPropagationDebugObserver() override;

  void DumpVertexFan(QORPolyOverlayFace* face, int vertex) override;
  void BeginBar(const QORMathPoint& first, const QORMathPoint& second, const QORMathPoint& third) override;
  void AddBarTriangle(bool reversed, const QORMathPoint& third) override;
  void EndBar(HRESULT code) override;
  /// Shows the triangles that have their numbers for operands 0 and 1, those with equal numbers as one body.
  void DumpOverlay(QORPolyBodyOverlay& overlay) override;

 private:
  static constexpr unsigned MaxNbFans = 32;

  QORPolyBodyOverlayDebug::WNPropagateObserver& _hook;
  unsigned _nbFans = 0;
  unsigned _nbBars = 0;
  QORMathPoint _barEnds[2];
  zul::SharedPtr<QORPolyBody> _barBody;  ///< null between two bars
};

}  // namespace PolyOverlay
