#pragma once

#include <deque>

#include "PolyOverlayGapCurves.h"
#include "QORIPolyHoleBoundary.h"
#include "QORPolyHoleFilling.h"
#include "QORPolyMeshOptimizer.h"

class QORPolyHoleBoundary;
class QORPolyMeshImpl;

namespace PolyOverlay {

/// The two rims of a gap as one boundary: first the nodes of the curve on the first sheet, then those on the
/// second. The triangles in the gap must have been forced out of play.
class OverlayHoleBoundary final : public QORIPolyHoleBoundary {
 public:
  OverlayHoleBoundary(const QORPolyBodyOverlay& overlay, const GapCurve& curve);

  /// Halfway between a node on the first sheet and its counterpart.
  QORMathPoint GetMiddle(int node) const {
    return _positions[node] + (_positions[node + _nbNodes / 2] - _positions[node]) / 2;
  }
  QORMathVector GetMiddleNormal(int node) const;

  const Tip& GetTip(int node) const { return _curve[node % _curve.size()][node / _curve.size()]; }
  /// The node that follows on the same sheet.
  int GetNext(int node) const {
    return (node + 1) % static_cast<int>(_curve.size()) == 0 ? node + 1 - static_cast<int>(_curve.size())
                                                             : node + 1;
  }
  /// Returns true if the sheet ends at the bar that leaves the node, now that the triangles in the gap are
  /// out of play.
  bool IsRim(int node) const;
  /// Returns true if the curve leaves the node on both sheets along a rim. On one of them it may wait at a
  /// point of the rim instead.
  bool IsBridged(int node) const;

 private:
  const QORPolyBodyOverlay& _overlay;
  const GapCurve& _curve;
};

/// Makes the triangles that stand for the two sides of a gap: a patch between the loops around it, halfway
/// between the sheets, and a strip from there to the rim of each sheet. One object serves one run.
class HolePatchFiller {
 public:
  /// Both may be null, and are not owned.
  void SetObserver(QORPolyHoleFilling::Observer* observer) { _observer = observer; }
  void AddGrad(const QORPolyMeshOptimizer::Gradient* gradient) { _optimizer.AddGrad(gradient); }

  /// Reverses the curve if it runs round the gap the other way than the loops before it. It has to outlive
  /// the run.
  void AddLoop(const QORPolyBodyOverlay& overlay, GapCurve& curve);

  /// The mesh has to be editable and to have vertex normals. Where a sheet ends within the gap there is no
  /// need for a patch: the strips alone close the body. E_INVALIDARG without loops, E_FAIL when the patch
  /// does not close.
  HRESULT Run(bool withPatch, QORPolyMeshImpl& mesh);

 private:
  /// Returns the length of the longest bar of a rim.
  double AddStrips(std::deque<QORPolyHoleBoundary>& middles, QORPolyMeshImpl& mesh);
  HRESULT MakePatch(std::deque<QORPolyHoleBoundary>& middles, QORPolyMeshImpl& mesh) const;

  QORPolyHoleFilling::Observer* _observer = nullptr;
  QORPolyMeshOptimizer _optimizer;
  std::deque<OverlayHoleBoundary> _loops;
};

}  // namespace PolyOverlay
