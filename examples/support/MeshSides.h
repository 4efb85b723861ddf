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

/// Free sides that hang together: a border, or several that meet at points.
struct Border {
  int point;  ///< one of its points
  int nbSides;
  double length = 0;
  double area = 0;  ///< that it encloses
  /// Where the surface would go beyond the border: inwards all around a hole in a plane (-1), straight on at
  /// the end of a tube (0), outwards around a plate (1).
  double spread = 0;
};
/// Takes a mesh whose equal points are joined.
std::vector<Border> GetBorders(const Mesh& mesh);

/// Returns true if the mesh is closed but for small faults, such as a missing or a doubled triangle: its
/// borders enclose no more than a tenth of its area.
bool IsNearlyClosed(Mesh mesh);
