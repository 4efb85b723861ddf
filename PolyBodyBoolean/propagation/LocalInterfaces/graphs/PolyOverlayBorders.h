#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

/// Finds the bars that bound a region of triangles. Elements that are tied permanently count as one.
namespace PolyOverlay {

/// Gets the tips at the ends of a bar; `isSingle` says that just one triangle of the region lies on it.
using BorderCallback = Poly::FunctionRef<HRESULT(const Tip&, const Tip&, bool isSingle)>;

/// Calls back, in the order of their keys, for the bars with one triangle that both filters accept; with
/// `oddCounts` for those with any odd number. The filters may be called on several threads at once. The first
/// failure of the callback ends the walk.
HRESULT NewGoThroughBorders(const QORPolyBodyOverlay& overlay,
                            Poly::FunctionRef<bool(QORPolyOverlayFace*)> faceFilter,
                            Poly::FunctionRef<bool(const Triangle&)> triangleFilter, BorderCallback callback,
                            bool oddCounts);

/// The same for all triangles of the accepted faces. With `outsideOnly`, just for those that have the outer
/// volume on both sides, as far as the volumes are known.
HRESULT GoThroughBorders(const QORPolyBodyOverlay& overlay, bool outsideOnly,
                         Poly::FunctionRef<bool(QORPolyOverlayFace*)> faceFilter, BorderCallback callback,
                         bool oddCounts);

}  // namespace PolyOverlay
