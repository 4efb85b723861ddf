#pragma once

#include "QORResult.h"

class QORIPolyMesh;
class QORProgressCallback;

namespace Poly::Holes {

/// Closes the holes of a mesh where their rims tell what is missing, and leaves the others open:
///
/// 1. A flat rim gets a lid, any other the patch on its own vertices that bends least.
/// 2. Where two patches lie on each other and face opposite ways, both give way. So a face comes back around
///    its bores.
/// 3. A rim in the midst of a flat face, which a lid would undo, begins a wall that ends at another rim. None
///    begins where a piece of a curved face is missing, which a lid continues.
/// 4. A patch stays only if each of its triangles continues a neighbour, if it leaves the faces that end at
///    the rim, and if it does not cross the piece of the surface that it closes.
/// 5. In a scan the advancing front closes the rest, and patches that cross nothing the rest of that. It also
///    puts back the top of a ball.
/// 6. A crack, far narrower than long, closes whatever its triangles cross.
///
/// The mesh has to be editable. It gets new triangles, and from the front new vertices; all others keep their
/// numbers. `nbOpenSides` gets the number of bars that still have a single triangle. After a failure, which
/// is E_ABORT when the callback refuses, the mesh is as it was.
HRESULT CloseHoles(QORIPolyMesh& mesh, QORProgressCallback* progress, int& nbOpenSides);

}  // namespace Poly::Holes
