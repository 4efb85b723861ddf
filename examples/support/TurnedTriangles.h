#pragma once

#include "MeshFile.h"

/// Turns over as little of a mesh as lets its triangles agree: single ones of a file often face the wrong
/// way.
void TurnToAgree(Mesh& mesh);
/// The same if that makes the mesh closed. Otherwise returns false, and leaves it as it is.
bool TurnUntilClosed(Mesh& mesh);
