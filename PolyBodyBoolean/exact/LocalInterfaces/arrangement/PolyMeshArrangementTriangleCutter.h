#pragma once

#include <array>
#include <span>
#include <vector>

#include "PolyMeshArrangementTriangulator.h"

namespace Poly::MeshArrangement {

/// Cuts one triangle after the other, and draws a planar graph only where it has to. One object for each
/// thread.
///
/// Most triangles are cut only once, from edge to edge, by a single other one. What the graph makes of such a
/// triangle hangs on nothing but the edges that are cut, the order in which its sweep meets the five points,
/// and the better diagonal of the quadrangle. So it is asked once for each such case in the life of a
/// process, and all further triangles are cut alike: into the same pieces in the same order, on which the
/// later stages depend.
class TriangleCutter {
 public:
  TriangleCutter(const MeshAccess& mesh, const ContactGraph& contacts, const Seams& seams)
      : _mesh(mesh), _contacts(contacts), _triangulator(mesh, contacts, seams) {}

  /// Appends the pieces as `Triangulator::Collect` does, and throws like that class.
  void Cut(int triangle, std::vector<Piece>& pieces, std::vector<VertexKey>& keys);

 private:
  struct Case {
    static constexpr int Unknown = -1;
    int number = Unknown;             ///< then the graph has to decide
    std::array<VertexKey, 5> points;  ///< around the triangle, with the ends of the cut at 1 and 3
  };
  Case FindCase(int triangle) const;
  static void Learn(const Case& found, std::span<const Piece> pieces, const std::vector<VertexKey>& keys);

  const MeshAccess& _mesh;
  const ContactGraph& _contacts;
  Triangulator _triangulator;
};

}  // namespace Poly::MeshArrangement
