#pragma once

#include "PolyOverlayEdgeBarKDTree.h"
#include "QORPolyOverlayTipKDTree.h"
#include "QORPolyOverlayTriangleKDTree.h"

// Builds the three search trees that an overlay owns. QORPolyBodyOverlay::UpdateKDTrees keeps them up to
// date.

namespace PolyOverlay {

/// These two replace the tree that the overlay has.
HRESULT BuildTriangleKDTree(QORPolyBodyOverlay& overlay, double tolerance);
HRESULT BuildTipKDTree(QORPolyBodyOverlay& overlay);
/// Builds the trees that are missing or have another tolerance, and updates the others. Any failure is
/// E_FAIL.
HRESULT BuildKDTrees(QORPolyBodyOverlay& overlay, double tolerance);

/// Null until the tree is built.
QORPolyOverlayTriangleKDTree* GetTriangleKDTree(const QORPolyBodyOverlay& overlay);
EdgeBarKDTree* GetEdgeBarKDTree(const QORPolyBodyOverlay& overlay);
QORPolyOverlayTipKDTree* GetTipKDTree(const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
