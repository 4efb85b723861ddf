#pragma once

#include <utility>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayTrianglesPatches.h"
#include "QORMathBox.h"

namespace Poly::HWO {

/// The patch of each triangle: by the id of the face, then by the number of the triangle; -1 for none. It
/// takes no room for the faces before the first one, so that one operand among thousands costs what it holds.
struct QORMapFaceToMapIdTToIdPatch {
  unsigned firstFace = 0;
  std::vector<std::vector<int>> ofFaces;  ///< from the first face on
};

/// Returns -1 for a triangle without a patch.
inline int GetPatchId(const QORMapFaceToMapIdTToIdPatch& map, const PolyOverlay::Triangle& triangle) {
  const unsigned place = triangle.cellId - map.firstFace;  // far beyond the end for a lower id
  if (place >= map.ofFaces.size()) return -1;
  const std::vector<int>& ofFace = map.ofFaces[place];
  return static_cast<std::size_t>(triangle.triangle) < ofFace.size() ? ofFace[triangle.triangle] : -1;
}

/// Fails, and changes nothing, when the triangle has a patch already.
HRESULT SetPatchId(QORMapFaceToMapIdTToIdPatch& map, const PolyOverlay::Triangle& triangle, int patch);

/// What is known of one patch.
struct PatchConnexePerBarManifold {
  unsigned id = 0;                     ///< its place in the layer
  QORPolyOverlayFace* face = nullptr;  ///< with `triangle`, its smallest triangle
  int triangle = 0;
  QORPolyOverlayCell* lowestCell = nullptr;  ///< with `lowestVertex`, the tip at `lowestPoint`
  int lowestVertex = 0;
  QORMathPoint lowestPoint;  ///< in the order of `Poly::CompareBelowAbove`
  QORMathBox box;
  bool active = true;  ///< false once it has been merged into another patch, or removed
};

/// Parts the triangles of an overlay into *patches*: the largest sets that hang together by bars with just
/// two triangles. PolyHWOPatches.h fills it. Whole faces (triangle 0) have no patch, and edits are not
/// followed.
class TrianglePatchLayerLocal final : public PolyOverlay::ITrianglesPatches {
 public:
  explicit TrianglePatchLayerLocal(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// The patch may be one that has been removed.
  int GetPatchOf(const PolyOverlay::Triangle& triangle) const override { return GetPatchId(map, triangle); }
  /// The same, but `NoPatch` for a patch that has been removed.
  int GetActivePatchOf(const PolyOverlay::Triangle& triangle) const;
  bool GetSeed(int patch, PolyOverlay::Triangle& seed) const override;
  bool IsPatchFlagged(int) const override { return false; }
  HRESULT VisitPatches(FunctionRef<HRESULT(int patch)> callback) const override;
  std::pair<QORPolyOverlayFace*, int> GetSeedTriangle(int patch) const override;
  /// A flood, which clears the flood marks first.
  HRESULT Visit(int patch, FunctionRef<HRESULT(const PolyOverlay::Triangle&)> callback) const override;

  QORMapFaceToMapIdTToIdPatch map;
  std::vector<PatchConnexePerBarManifold> patches;  ///< in the order of their smallest triangles

 private:
  bool IsActive(int patch) const {
    return patch >= 0 && patch < std::ssize(patches) && patches[patch].active;
  }

  QORPolyBodyOverlay& _overlay;
};

}  // namespace Poly::HWO
