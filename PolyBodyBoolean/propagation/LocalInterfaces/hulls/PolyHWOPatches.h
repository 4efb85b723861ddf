#pragma once

#include <functional>
#include <memory>

#include "PolyHWOTrianglePatchLayerLocal.h"

class QORPolyOverlayDebug;
class QORProgressCallback;

// Building the patches of an overlay, and making each of them turn one way. Triangles hang together where
// their tips are tied permanently. The predicates may be called on several threads at once; an empty one
// accepts all.

namespace Poly::HWO {

struct CellPredicate : std::function<bool(const QORPolyOverlayCell&)> {
  using function::function;
  /// Accepts the cells of one operand. The others are not even looked at, however many there are.
  explicit CellPredicate(const QORPolyOverlayOperand& only);

  const QORPolyOverlayOperand* operand = nullptr;  ///< null: cells of any operand may be accepted
};
using FacePredicate = std::function<bool(const QORPolyOverlayFace&, int triangle)>;
using TriangleFilter = std::function<bool(QORPolyOverlayFace&, int triangle)>;
/// Returns false for two triangles on one bar that the bar shall not join.
using TrianglePairPredicate = std::function<bool(const PolyOverlay::Triangle&, const PolyOverlay::Triangle&)>;
/// Returns TRUE for two tips whose bar shall PART its triangles.
using TipPairPredicate = std::function<bool(const PolyOverlay::Tip&, const PolyOverlay::Tip&)>;

/// These make a new layer of the accepted triangles that are in play. The first form never merges patches and
/// keeps the layer after a failure; the others then leave it null.
HRESULT GetPatchCPMB(QORPolyBodyOverlay& overlay, const CellPredicate& cells, const FacePredicate& faces,
                     const TrianglePairPredicate& trianglePairs, const TipPairPredicate& tipPairs,
                     std::shared_ptr<PolyOverlay::ITrianglesPatches>& layer);
HRESULT GetPatchCPMB(QORPolyBodyOverlay& overlay, std::shared_ptr<PolyOverlay::ITrianglesPatches>& layer,
                     bool noMerge);
HRESULT GetPatchCPMB(QORPolyBodyOverlay& overlay, const FacePredicate& faces,
                     std::shared_ptr<PolyOverlay::ITrianglesPatches>& layer, bool noMerge);

/// Fills an empty layer with the accepted triangles that are in play and their own reference; with
/// `useWinding` only with those that have a jump for operand 0. `merge` adds `OptimizePatches`.
HRESULT CreatePatches(QORPolyBodyOverlay& overlay, const CellPredicate& cells, const FacePredicate& faces,
                      bool useWinding, TrianglePatchLayerLocal& layer, bool merge);

/// Fills an empty layer with all triangles that the filter accepts. The two pointers may be null.
HRESULT CreateBasicPatches(QORPolyBodyOverlay& overlay, const CellPredicate& cells,
                           const TriangleFilter& filter, const TrianglePairPredicate* trianglePairs,
                           const TipPairPredicate* tipPairs, TrianglePatchLayerLocal& layer);

/// Merges two patches wherever they alone end at a bar. With `useWinding` it also pairs those at bars where
/// four, six or more end. Records of tips and bars without contacts are removed from the overlay.
HRESULT OptimizePatches(QORPolyBodyOverlay& overlay, TrianglePatchLayerLocal& layer, bool useWinding);

/// Gives all triangles of each patch the orientation of its smallest one. Where their oriented jumps for an
/// accepted operand then differ in sign, all get the sign of the majority. `progress` and `debug` may be
/// null.
HRESULT ReconcileOrientation(QORPolyBodyOverlay& overlay, const FacePredicate& faces,
                             QORProgressCallback* progress, QORPolyOverlayDebug* debug);
HRESULT ReconcileOrientation(QORPolyBodyOverlay& overlay, const FacePredicate& faces,
                             const std::function<bool(int)>& operandFilter, QORProgressCallback* progress,
                             QORPolyOverlayDebug* debug);
HRESULT ReconcileOrientation(QORPolyBodyOverlay& overlay, const CellPredicate& cells,
                             const FacePredicate& faces, const std::function<bool(int)>& operandFilter,
                             QORProgressCallback* progress, QORPolyOverlayDebug* debug);

}  // namespace Poly::HWO
