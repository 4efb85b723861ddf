#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "PolyExactPoint.h"
#include "PolyMeshArrangementVertexName.h"
#include "PolyWindingPair.h"
#include "QORSharedPtr.h"

namespace Poly::MeshArrangement {

struct Triangles;
struct Contact;

/// Cuts one triangle after the other along its contacts. One object for each thread.
///
/// The faces into which a triangle falls depend on nothing but where others meet it. So two triangles that
/// overlap in one plane have the same faces where they do: these belong to the triangle with the smaller
/// number, which adds up the multiplicities, and the other one leaves them out.
class Triangulator {
 public:
  struct Vertex {
    VertexName name;
    zul::SharedPtr<const Exact::Point> point;
  };
  /// Corners are positions in `vertices`; it turns like the triangle that was cut.
  struct Face {
    std::array<int, 3> corners;
    WindingPair multiplicity;
  };
  struct Result {
    std::vector<Vertex> vertices;
    std::vector<Face> faces;
  };

  explicit Triangulator(const Triangles& triangles);
  ~Triangulator();

  Result Cut(int triangle, std::span<const Contact* const> contacts);

 private:
  class Polygon;
  std::unique_ptr<Polygon> _polygon;
};

}  // namespace Poly::MeshArrangement
