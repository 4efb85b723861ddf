#pragma once

#include "MeshFile.h"

/// Sews together the free borders that lie within the tolerance of each other, and turns the pieces to agree;
/// a tolerance of 0 joins equal points only. What lies away from free borders stays as it is. The result has
/// no triangles if the tolerance is larger than the mesh. Throws std::runtime_error when a step fails.
Mesh Sew(const Mesh& mesh, double tolerance);
