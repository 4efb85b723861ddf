#pragma once

#include "MeshFile.h"

/// Turns over as little of a mesh as makes it closed: single triangles of a file often face the wrong way.
/// Returns false, and leaves the mesh as it is, if that is not all that it lacks.
bool TurnUntilClosed(Mesh& mesh);
