#pragma once

#include "PolyOverlayIterators.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

// An untouched face takes part in most stages as a whole, under the triangle number 0. The getters of
// PolyOverlayTriangleState.h understand that number; the walks and setters here do too.
namespace PolyOverlay {

/// Calls `action(face, 0)` for an untouched face that has triangles, and `action(face, triangle)` for each
/// triangle of another. Returns the first failure, else S_OK.
template <class Action>
HRESULT ForEachTriangleOrWhole(QORPolyOverlayFace* face, Action&& action) {
  const bool isWhole = face->IsUntouched();
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
    if (const HRESULT code = action(face, isWhole ? 0 : triangle); FAILED(code)) return code;
    if (isWhole) break;
  }
  return S_OK;
}

/// The same for all faces of all operands.
template <class Action>
HRESULT ForEachTriangleOrWhole(const QORPolyBodyOverlay& overlay, Action&& action) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    if (const HRESULT code = ForEachTriangleOrWhole(face, action); FAILED(code)) return code;
  return S_OK;
}

/// Returns the key of the triangle, or that of its face if this is untouched.
inline Triangle GetKeyOrWhole(const QORPolyOverlayFace* face, int triangle) {
  return Triangle(face->id, face->IsUntouched() ? 0 : triangle);
}

/// Makes an untouched face a touched one, whose triangles have the jumps, the orientation, the winding
/// numbers, the volumes and the state that the face had as a whole.
void SpreadOverTriangles(QORPolyOverlayFace* face);

// These write the face-wide value for the triangle 0. For any other they spread an untouched face first.

void StoreJump(QORPolyOverlayFace* face, int triangle, int operand, int jump);
/// A number that is known already stays, unless it is to be replaced.
void StoreBackWN(QORPolyOverlayFace* face, int triangle, int operand, int back, bool replace = false);
void StoreOrientation(QORPolyOverlayFace* face, int triangle, int sign);
void StoreSideVolumes(QORPolyOverlayFace* face, int triangle, unsigned back, unsigned front);
/// Disables it. `side` is what `GetTriangleResultSide` will answer.
void StoreDisabled(QORPolyOverlayFace* face, int triangle, int side = 0);

}  // namespace PolyOverlay
