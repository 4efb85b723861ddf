#pragma once

#include <functional>
#include <span>

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORResult.h"

/// Makes one vertex of a cluster of tips that stand for one position: moves them there, and merges those that
/// share a face or an edge. Each operation stops at its first failure, and what was moved or merged by then
/// stays so. Functions without a code throw `Poly::ExceptionHR`.
namespace PolyOverlay {

using TipSpan = std::span<QORPolyOverlayTip* const>;
using TipAcceptance = std::function<bool(QORPolyOverlayTip*, QORPolyBodyOverlay&)>;

/// Merges the tips cell by cell, faces first: in a face into the tip of the lowest cell, along an edge each
/// with its neighbours. No acceptance function is supported: with one the answer is E_NOTIMPL.
HRESULT OptimizeTipCluster(QORPolyBodyOverlay& overlay, TipSpan tips,
                           const TipAcceptance* acceptance = nullptr);
/// The same; then the triangles that had two of the tips as corners and are still there are marked as flat.
HRESULT OptimizeTipClusterAndUpdate(QORPolyBodyOverlay& overlay, TipSpan tips,
                                    const TipAcceptance* acceptance = nullptr);

/// Moves those of the tips that are not at the position.
void MoveTipsTo(TipSpan tips, const QORMathPoint& position);
/// In each face that has several of the tips, puts them all where the one of the lowest cell is; among equals
/// that is the one nearest to `position`.
void AlignTipsInFaceMeshes(TipSpan tips, const QORMathPoint& position);
/// Aligns, then moves.
void SetTipsPosition(TipSpan tips, const QORMathPoint& position);

/// Returns the mean of the tips; but if some lie on vertices or edges of a body, the nearest of the lowest of
/// these.
QORMathPoint GetTipClusterPosition(TipSpan tips);  // spare

/// Optimises the permanent cluster of `tip`, which becomes the cluster's reference. With `other`, which may
/// be the same tip, both clusters are first moved to the position; and when it is another tip they become one
/// cluster, with the permanent segments and patches that follow.
void ReconcileAndTryToMerge(QORPolyBodyOverlay& overlay, const QORMathPoint& position,
                            QORPolyOverlayTip*& tip, QORPolyOverlayTip* other);
/// The same at the position of `tip`.
void ReconcileAndTryToMerge(QORPolyBodyOverlay& overlay, QORPolyOverlayTip*& tip, QORPolyOverlayTip* other);

}  // namespace PolyOverlay
