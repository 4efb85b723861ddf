#pragma once

#include <map>
#include <memory>

#include "PolyOverlayTrianglesPatches.h"
#include "PolySet.h"

class QORPolyCell;

// Finds on which side of one operand the triangles of an overlay lie, without rays and without failing where
// that has no answer. A patch of the operand itself knows its two sides, and hands them to the patches that
// face the same wedges around its bars.
namespace PolyOverlay {

/// What has been heard about the back (0) and the front (1) of a patch.
struct SurfacicSideInfo {
  bool outside[2] = {false, false};
  bool inside[2] = {false, false};

  bool IsEmpty() const { return !outside[0] && !outside[1] && !inside[0] && !inside[1]; }
  bool IsContradictory() const { return outside[0] && outside[1] && inside[0] && inside[1]; }
  /// Returns true if the patch bounds the operand.
  bool IsDecided() const {
    return ((outside[0] && inside[1]) || (outside[1] && inside[0])) && !IsContradictory();
  }
};

using SurfacicSides = std::map<int, SurfacicSideInfo>;

/// Parts the triangles into patches on which the jump of the operand is the same, and finds their sides.
HRESULT GetPatchesSide(QORPolyBodyOverlay& overlay, int operand, std::shared_ptr<ITrianglesPatches>& patches,
                       SurfacicSides& sides);

/// Writes the winding numbers of the operand, 0 outside and 1 inside, on the patches that have heard of one
/// side only or bound it. The operand then counts as done. The side that the caller wants changes nothing.
HRESULT AppySide(QORPolyBodyOverlay& overlay, int operand, int wantedSide, const ITrianglesPatches& patches,
                 const SurfacicSides& sides);

/// Inserts the cells of the callers' bodies from which the contradictory patches come.
HRESULT GetInconsistency(QORPolyBodyOverlay& overlay, const ITrianglesPatches& patches,
                         const SurfacicSides& sides, Poly::Set<QORPolyCell*>& cells);

}  // namespace PolyOverlay
