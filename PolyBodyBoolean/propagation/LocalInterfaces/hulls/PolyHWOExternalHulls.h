#pragma once

#include <functional>
#include <vector>

#include "PolyHWOTrianglePatchLayerLocal.h"

class QORPolyOverlayDebug;
class QORProgressCallback;

// The *external hull* of patches that hang together is their outermost skin. These functions find it and
// write it as the jumps of operand 0: +1 where the normal points outwards, -1 where it points inwards.

namespace Poly::HWO {

/// What the hulls need to know of the options of healing.
struct HullOptions {
  double volumesRatio = 1;         ///< with 0, hulls that touch each other all stay
  bool isBasicContactMode = true;  ///< with this and a ratio other than 0, open sheets take part
  double leastDetail = 0;          ///< nobody misses a hull whose box is no longer from corner to corner
};

/// Patches that hang together by bars at which they end.
struct GroupOfPatches {
  int id = -1;               ///< its place among the groups
  std::vector<int> patches;  ///< ascending
};

/// Writes the jumps of the external hull of each group, and then calls `FilterInvalidMultiplicity`. Other
/// triangles keep their jumps. `progress` and `debug` may be null.
HRESULT ExtractExternalHulls(QORPolyBodyOverlay& overlay, const HullOptions& options,
                             QORProgressCallback* progress, QORPolyOverlayDebug* debug);

/// Of the patches with a jump that touch each other, keeps the one that encloses most and clears the jumps of
/// the others; `clearCallback` is told of each such triangle first. All pointers may be null. Returns S_FALSE
/// if a hull went that encloses something.
HRESULT FilterInvalidMultiplicity(QORPolyBodyOverlay& overlay, const HullOptions& options,
                                  const std::function<HRESULT(QORPolyOverlayFace&, int)>* clearCallback,
                                  QORProgressCallback* progress, QORPolyOverlayDebug* debug);

/// Removes the patches with an open border, then those that this has opened, and so on.
HRESULT RemovePatchesWithBorder(QORPolyBodyOverlay& overlay, TrianglePatchLayerLocal& layer);

/// Appends the groups of the active patches, in the order of their smallest patch.
HRESULT NewCreatePatchesGroup(QORPolyBodyOverlay& overlay, const TrianglePatchLayerLocal& layer,
                              std::vector<GroupOfPatches>& groups);

}  // namespace Poly::HWO
