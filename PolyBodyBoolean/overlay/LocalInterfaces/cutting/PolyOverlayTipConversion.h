#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

/// Rewrites contacts in terms of tips: a place inside a bar or a triangle becomes an implicit tip, a stretch
/// an implicit bar between two tips.
///
/// Where an operand is given, only the sides on that operand are converted and the others stay where they
/// are.
namespace PolyOverlay {

class TipPlaces;

/// Replaces all points, segments and patches that need it. Fails, before anything changes, when a side of a
/// point does not lie strictly inside its support. No contact is removed unless all have been replaced.
HRESULT CheckCopoints(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand);

bool NeedsTipConversion(const QORPolyOverlayPoint* point, const QORPolyOverlayOperand* operand);

/// Adds the point between tips that stands for `source`, which may be a prototype. With `reuse`, a tip that
/// is at the same place of a support already is taken instead of a new one; `places` finds it quickly, for
/// callers that add many.
HRESULT MakeTipTipPoint(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                        const QORPolyOverlayPoint& source, QORPolyOverlayPoint*& point, bool reuse,
                        TipPlaces* places = nullptr);
/// Adds the point between two tips that takes the positions of `source`.
HRESULT AddTipTipPoint(QORPolyBodyOverlay& overlay, const QORPolyOverlayPoint& source, QORPolyOverlayTip* a,
                       QORPolyOverlayTip* b, QORPolyOverlayPoint*& point);  // spare
/// Adds the segment between bars that stands for `source`. `begin` and `end` stand for its points, side for
/// side.
HRESULT MakeTipTipSegment(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                          QORPolyOverlaySegment& source, QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end,
                          QORPolyOverlaySegment*& segment);

}  // namespace PolyOverlay
