#pragma once

#include <vector>

#include "QORPolyOverlayBodyBuilder.h"

namespace PolyOverlay {

/// Sorts triangles of one face into groups, so that each group makes a mesh that is manifold along its bars.
/// A bar is not manifold when, together with the bars of the face that coincide with it, it has three or more
/// of the triangles, or two that run along it in the same direction. Such bars and the borders between the
/// groups get segments, so that the result has edges there.
///
/// This only splits faces: it never joins triangles of two faces.
///
/// Only bars whose ends have tips or lie on edges are looked at. S_FALSE, and nothing changes, when all of
/// them are manifold.
HRESULT GroupAtNonManifoldBars(QORPolyOverlayFace* face,
                               std::vector<QORPolyOverlayBodyBuilder::TriangleToAdd>& triangles,
                               const QORPolyOverlayBodyBuilder::TriangleTest& isInResult);

}  // namespace PolyOverlay
