#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "PolyMeshArrangementFiliation.h"
#include "PolyMeshArrangementVertexTable.h"
#include "PolyWindingPair.h"

namespace Poly::MeshArrangement {

struct MeshAccess;
struct Contact;

/// Cuts one triangle after the other along its contacts. One object for each thread.
///
/// The faces into which a triangle falls depend on nothing but where others meet it. So two triangles that
/// overlap in one plane have the same faces where they do: these belong to the triangle with the smaller
/// number, which adds up the multiplicities, and the other one leaves them out.
class Triangulator {
 public:
  /// It turns like the triangle that was cut.
  struct Face {
    std::array<VertexTable::Vertex*, 3> corners;
    WindingPair multiplicity;
  };

  struct Place {
    VertexTable::Vertex* vertex;
    Element element;  ///< of the triangle that was cut
  };

  Triangulator(const MeshAccess& triangles, VertexTable& vertices);
  ~Triangulator();

  /// `places` receives all vertices on the triangle, also where its faces belong to others; null: not asked.
  std::vector<Face> Cut(int triangle, std::span<const Contact* const> contacts, std::vector<Place>* places);

 private:
  class Polygon;
  std::unique_ptr<Polygon> _polygon;
};

}  // namespace Poly::MeshArrangement
