#pragma once

#include <functional>
#include <map>
#include <vector>

#include "PolyOverlayForward.h"
#include "QORResult.h"

// Questions about the winding numbers that a propagation has left on the faces. Filters get the triangle 0
// for an untouched face. A vector holds one number for each operand, 0 where it is not known.
namespace PolyOverlay {

using WNFaceFilter = std::function<bool(QORPolyOverlayFace*, int triangle)>;

/// Returns true if the predicate holds for the numbers at the back and in front of some accepted triangle.
bool HasWNConfig(const QORPolyBodyOverlay& overlay, const WNFaceFilter& filter,
                 const std::function<bool(const std::vector<int>&, const std::vector<int>&)>& predicate);
/// Returns true if it holds for one of the two sides of some accepted triangle.
bool HasWNConfig(const QORPolyBodyOverlay& overlay, const WNFaceFilter& filter,
                 const std::function<bool(const std::vector<int>&)>& predicate);

/// How many triangles of a surface have a volume of the overlay beside them. An untouched face counts once.
struct SideInfo {
  int first = 0;   ///< on their lower side, where the surface's own winding number is the smaller one
  int second = 0;  ///< on their upper side
};

/// For an overlay of two operands: counts the accepted triangles of the surface `operand` beside each volume
/// that lies inside the other operand. The volumes are entered under the numbers that `indexMap` gives them.
HRESULT GetVolumesSurfaceSideInfo(const QORPolyBodyOverlay& overlay, unsigned operand,
                                  const WNFaceFilter& filter,
                                  const std::function<unsigned(unsigned)>& indexMap,
                                  std::map<int, SideInfo>& sides);

}  // namespace PolyOverlay
