#pragma once

#include <utility>
#include <vector>

#include "MeshFile.h"

/// Joins points at the same position, as many programs write every triangle with points of its own. Takes out
/// the triangles that lose a corner by that, and returns them.
std::vector<std::array<int, 3>> JoinEqualPoints(Mesh& mesh);

/// Returns the sides of triangles that none answers by running back between the same two points.
std::vector<std::pair<int, int>> GetFreeSides(const Mesh& mesh);
std::size_t CountFreeSides(const Mesh& mesh);
/// Returns true if as many sides of triangles run from each point to another as back.
bool IsClosed(const Mesh& mesh);
/// Returns the parts of a mesh that hang together by points. Points at the same position are one, unless the
/// mesh is closed without that.
std::vector<Mesh> SplitIntoParts(Mesh mesh);
/// The same, but points at the same position stay apart, as those of solids that touch.
std::vector<Mesh> SplitByPoints(const Mesh& mesh);
/// Returns true if the mesh is closed but for small faults, such as a missing or a doubled triangle: its
/// borders enclose no more than a tenth of its area.
bool IsNearlyClosed(Mesh mesh);
/// Turns over pieces of surface, each as a whole. A closed one then faces away from the material: outwards,
/// or inwards around a cavity. An open one faces as most of its triangles did in the mesh that it was made
/// from. Solids that only touch are pieces of their own.
void ChooseSides(Mesh& mesh, const Mesh& before);
