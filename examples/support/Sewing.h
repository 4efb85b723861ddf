#pragma once

#include "MeshFile.h"

/// Sews together the free borders that lie within the tolerance of each other, and turns the pieces to agree;
/// a tolerance of 0 joins equal points only. What lies away from free borders stays as it is. The result has
/// no triangles if the tolerance is larger than the mesh. Throws std::runtime_error when a step fails.
Mesh Sew(const Mesh& mesh, double tolerance);

/// Closes the gaps up to the tolerance, each with about the least tolerance that does, because a large one
/// also sews what only lies near: the border of a small hole, or two sheets that are meant to be one. What no
/// step closes stays as it is. `needed` gets a tolerance that would have done, 0 if nothing was sewn.
Mesh SewGaps(const Mesh& mesh, double tolerance, double* needed = nullptr);

/// Closes gaps that are wider than the tolerance, up to a fiftieth of the mesh's size. `needed` gets a
/// tolerance with which SewGaps closes most of them, or 0 if there is none.
Mesh SewWiderGaps(const Mesh& mesh, double tolerance, double& needed);
