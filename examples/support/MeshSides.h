#pragma once

#include "MeshFile.h"

/// Returns true if as many sides of triangles run from each point to another as back.
bool IsClosed(const Mesh& mesh);

/// Turns over parts that hang together by points, each as a whole. A closed one then faces away from the
/// material: outwards, or inwards around a cavity. An open one faces as most of its triangles did in the mesh
/// that it was made from.
void ChooseSides(Mesh& mesh, const Mesh& before);
