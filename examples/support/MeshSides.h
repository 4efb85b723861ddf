#pragma once

#include <vector>

#include "MeshFile.h"

/// Joins points at the same position, as many programs write every triangle with points of its own. Triangles
/// that lose a corner by that go.
void JoinEqualPoints(Mesh& mesh);

/// Returns true if as many sides of triangles run from each position to another as back.
bool IsClosed(const Mesh& mesh);
/// Returns how many sides of triangles no other one answers by running back between the same two points.
std::size_t CountFreeSides(const Mesh& mesh);
/// Returns true if the mesh is closed but for small faults, such as a missing or a doubled triangle: its
/// borders enclose no more than a tenth of its area.
bool IsNearlyClosed(Mesh mesh);
