#pragma once

#include "PolyOverlayGapCurves.h"
#include "QORIPolyHoleBoundary.h"
#include "QORPolyHoleFilling.h"
#include "QORPolyMeshOptimizer.h"

class QORPolyMeshImpl;

namespace PolyOverlay {

/// The two rims of a gap as one boundary: first the nodes of the curve on the first sheet, then those on the
/// second. The triangles in the gap must have been forced out of play.
class OverlayHoleBoundary final : public QORIPolyHoleBoundary {
 public:
  OverlayHoleBoundary(const QORPolyBodyOverlay& overlay, const GapCurve& curve);

  const Tip& GetTip(int node) const { return _curve[node % _curve.size()][node / _curve.size()]; }
  /// The node that follows on the same sheet.
  int GetNext(int node) const {
    return (node + 1) % static_cast<int>(_curve.size()) == 0 ? node + 1 - static_cast<int>(_curve.size())
                                                             : node + 1;
  }
  /// Returns true if the sheet goes on beyond the bar that leaves the node.
  bool IsInsideSheet(int node) const {
    return GetTrianglesOnBar(_overlay, GetTip(node), GetTip(GetNext(node))).size() >= 2;
  }

 private:
  const QORPolyBodyOverlay& _overlay;
  const GapCurve& _curve;
};

/// Makes the triangles that stand for the two sides of a gap: a patch in the loop halfway between its rims,
/// and a strip from there to each rim. One object serves one run.
class HolePatchFiller {
 public:
  /// Both may be null, and are not owned.
  void SetObserver(QORPolyHoleFilling::Observer* observer) { _observer = observer; }
  void AddGrad(const QORPolyMeshOptimizer::Gradient* gradient) { _optimizer.AddGrad(gradient); }

  /// The mesh has to be editable and to have vertex normals. E_INVALIDARG for a boundary without nodes,
  /// E_FAIL when the patch does not close.
  HRESULT Run(OverlayHoleBoundary& boundary, QORPolyMeshImpl& mesh);

 private:
  QORPolyHoleFilling::Observer* _observer = nullptr;
  QORPolyMeshOptimizer _optimizer;
};

}  // namespace PolyOverlay
