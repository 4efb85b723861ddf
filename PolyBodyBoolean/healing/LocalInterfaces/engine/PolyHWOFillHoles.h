#pragma once

#include <span>

#include "PolyOverlayForward.h"
#include "QORResult.h"

class QORPolyOverlayDebug;
class QORPolyMeshImpl;
class QORProgressCallback;

namespace Poly::HWO {

/// Fills the holes of an overlay that is being healed with one new face, which has no jump, and makes that
/// agree with the rest in the way of the contact mode. With exact conformity the face is only added, so call
/// this before the cut. S_FALSE when some hole stays open. The callback and the debug context may be null.
HRESULT NewFillHole(QORPolyBodyOverlay& overlay, QORProgressCallback* progress, QORPolyOverlayDebug* debug);
/// Adds a copy of the mesh to the first operand, as a face that bounds no material.
HRESULT AddFillingFace(QORPolyBodyOverlay& overlay, QORPolyMeshImpl& mesh, QORPolyOverlayFace*& face);
/// Returns true if the triangle lies in a lid, and in no other face. `lids` has the ids of the faces that
/// fill holes.
bool IsOnlyLid(QORPolyOverlayFace* face, int triangle, std::span<const unsigned> lids);

}  // namespace Poly::HWO
