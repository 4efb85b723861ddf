#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"

/// Lawson's flips in a conformal overlay. A bar is flipped by splitting it and merging the new tip into a
/// vertex opposite, so all triangles that coincide there follow. Bars on edges stay.
///
/// The two diagonals must come closer than `distance`, which bounds how far the surface moves, and the
/// squared cosine between the normals of the two triangles must be above the cosine of `angle`.
/// All three functions throw `Poly::ExceptionHR`.
namespace PolyOverlay {

/// Flips the sides of the triangles, then the bars around the flips, and so on for at most that many passes.
void TryFlip(QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles, double distance, double angle,
             int nbPasses);
/// The same for bars, which must be permanent references. The set is used up.
void TryFlip(QORPolyBodyOverlay& overlay, KeySet<Bar>& bars, double distance, double angle, int nbPasses);
/// When the bar is flipped, the callback gets the four bars around the new one.
void TryFlip(QORPolyBodyOverlay& overlay, const Bar& bar, double distance, double angle,
             Poly::FunctionRef<void(const Bar&)> callback);

}  // namespace PolyOverlay
