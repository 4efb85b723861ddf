#pragma once

#include <array>
#include <vector>

#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "QORPolyExactCoordinateInterface2D.h"

namespace Poly::MeshArrangement {

struct Contact;

/// The geometry of the planar graph in which a triangle is cut. The graph has no coordinates: each of its
/// vertices is an exact point, known by its key, and the word of each bar is its support. Vertices are told
/// by their numbers in the graph, which stay valid here when the graph merges them away.
class CoordinateInterface final : public QORPolyExactCoordinateInterface2D {
 public:
  CoordinateInterface(QORPolyPolygon2D& polygon, const MeshAccess& mesh)
      : QORPolyExactCoordinateInterface2D(polygon), _mesh(mesh) {}

  /// For an empty graph in the plane of this triangle.
  void Reset(int owner);
  /// How a triangle of that plane turns in the graph: +1 or -1.
  int GetTurn(int triangle) const { return _mesh.GetTurn(triangle, _axes); }
  /// The same for the corners of an overlap.
  int GetTurn(const Contact& overlap) const;
  /// For a point and a triangle of the plane; its outline counts.
  bool IsOnTriangle(const Exact::Point& point, int triangle) const;

  /// Tells what the latest vertex of the graph is.
  void Define(const VertexKey& key);
  /// Three vertices that are known to lie on one line need no exact number to prove it.
  void PutOn(int vertex, BarSupport line);
  /// Two vertices are one point: it keeps the smaller key.
  void Merge(int kept, int gone);

  const VertexKey& GetKey(int vertex) const { return At(vertex).key; }
  const Exact::Point& GetPoint(int vertex) const { return At(vertex).point; }
  /// The vertex itself, or the one into which it was merged.
  int GetSurvivor(int vertex) const;
  int GetOrientation(int a, int b, int c) const;

  int CompareX(QORPolyVertex2D* a, QORPolyVertex2D* b) override;
  int CompareY(QORPolyVertex2D* a, QORPolyVertex2D* b) override;
  int Orientation(QORPolyVertex2D* a, QORPolyVertex2D* b, QORPolyVertex2D* c) override;
  QORPolyVertex2D* IsIntersecting(const Bar& lower, const Bar& upper) override;
  bool Estimate(QORPolyVertex2D* vertex, QORMathPoint2D& position) override;

 private:
  struct Vertex {
    Vertex(const MeshAccess& mesh, const VertexKey& key_) : key(key_), point(mesh, key_) {}
    bool LiesOn(BarSupport line) const;

    VertexKey key;
    int mergedInto = 0;
    int nbLines = 0;
    std::array<BarSupport, 4> lines;  ///< some of those on which it lies
    VertexPoint point;
    double at[2];  ///< by axis of the projection: a double near the coordinate
    double error;  ///< by how much they are off together, at most
  };
  Vertex& At(int vertex) { return _vertices[vertex - 1]; }
  const Vertex& At(int vertex) const { return _vertices[vertex - 1]; }

  int Orient(const Exact::Point& a, const Exact::Point& b, const Exact::Point& c) const;
  int CompareAlong(int a, int b, int axis) const;

  const MeshAccess& _mesh;
  int _owner = -1;
  MeshAccess::Projection _axes{};
  std::vector<Vertex> _vertices;
};

}  // namespace Poly::MeshArrangement
