#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayKeySet.h"
#include "QORResult.h"

/// Decides whether two tips of one operand that stand for one position may become one vertex, and merges
/// them.
namespace PolyOverlay {

/// Which of two tips survives their merge.
enum MergeDirection : int { KeepSecond = -1, NoMerge = 0, KeepFirst = 1 };

using PairDecision = Poly::FunctionRef<MergeDirection(QORPolyOverlayTip*, QORPolyOverlayTip*)>;
using MergedPointFilter = Poly::FunctionRef<bool(QORPolyOverlayPoint*)>;

/// For two vertices: the one in the lower cell survives. There is no merge where it would change how the
/// cells of the body hang together, as between two edges, or across a face from border to border.
MergeDirection GetTipMergeDirection(QORPolyOverlayTip* a, QORPolyOverlayTip* b);
/// Returns false only if a and b are the two vertex cells of the edge `support`, and another edge joins them
/// too.
bool HasNoOtherEdgeBetween(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b,
                           const QORPolyOverlayCell* support);

/// Carries a decision out. The pointer to the tip that goes becomes null. S_FALSE when nothing was merged.
HRESULT MergeTips(QORPolyOverlayTip*& a, QORPolyOverlayTip*& b, MergeDirection direction);

/// Takes the points out of the set one by one and merges their two tips as decided. The points of each
/// survivor that the filter accepts are looked at again; the filter may be empty. Returns the code of the
/// last point: S_FALSE when it gave no merge.
HRESULT MergeTipsOfPoints(QORPolyBodyOverlay& overlay, KeySet<QORPolyOverlayPoint*>& points,
                          PairDecision decide, MergedPointFilter filter);
/// Merges two tips when the mesh element under one is that under the other, or a part of its border. The tip
/// on the smaller element survives. This is the form for implicit tips.
HRESULT MergeMatchingTips(QORPolyBodyOverlay& overlay, KeySet<QORPolyOverlayPoint*>& points);
/// Merges vertices, by `GetTipMergeDirection`.
HRESULT MergeMatchingTips(QORPolyBodyOverlay& overlay, KeySet<QORPolyOverlayPoint*>& points,
                          MergedPointFilter filter);

}  // namespace PolyOverlay
