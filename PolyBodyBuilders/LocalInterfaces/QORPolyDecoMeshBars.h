#pragma once

#include <array>
#include <vector>

#include "QORIPolyMesh.h"

class QORMathTransformation;

/// What every builder fills and turns into a body in the end: triangles, each with the number of its face,
/// and bars that shall become edges.
///
/// A vertex is a position with a normal and coordinates. Several may lie at one place, one for each face
/// there as a rule; they have a *point* in common, which is one of them. All numbers here count from 0.
struct QORPolyDecoMeshBars {
  struct Triangle {
    std::array<int, 3> vertices;
    int face;  ///< 0: none yet
  };
  struct Bar {
    int first, second;  ///< vertices
    int support;        ///< what the bar stands for
  };

  std::vector<QORMathPoint> positions;  ///< by vertex; where a point is, its own entry holds
  std::vector<int> points;              ///< by vertex; a point's own entry is itself
  std::vector<Triangle> triangles;
  std::vector<Bar> bars;
  // By vertex; empty while no vertex has any.
  std::vector<QORMathVector> normals;
  std::vector<QORMathPoint2D> textures, uvs;

  int NbVertices() const { return static_cast<int>(positions.size()); }
  std::array<int, 3> PointsOf(const Triangle& triangle) const {
    const auto [a, b, c] = triangle.vertices;
    return {points[a], points[b], points[c]};
  }

  /// A vertex that is a point of its own.
  int AddVertex(const QORMathPoint& position);
  /// A vertex on the way from `first` (0) to `second` (1), with the mean of what they have.
  int AddVertexBetween(int first, int second, double parameter);
  void SetNormal(int vertex, const QORMathVector& normal) { Set(normals, vertex, normal); }
  void SetTexture(int vertex, const QORMathPoint2D& pair) { Set(textures, vertex, pair); }
  void SetUV(int vertex, const QORMathPoint2D& pair) { Set(uvs, vertex, pair); }

  /// Adds the triangles of a mesh with all that its vertices have, moved if told so. `vertices` then tells
  /// the vertex of each one of the mesh, -1 for those without triangles. E_INVALIDARG, with nothing added,
  /// for a position that is not finite.
  HRESULT Append(const QORIPolyMesh& mesh, const QORMathTransformation* transformation, int face,
                 std::vector<int>* vertices = nullptr);

  struct Size {
    std::size_t nbVertices, nbTriangles, nbBars;
  };
  Size GetSize() const { return {positions.size(), triangles.size(), bars.size()}; }
  /// Drops all that was added since.
  void ShrinkTo(const Size& size);

 private:
  template <class Value>
  void Set(std::vector<Value>& values, int vertex, const Value& value) {
    if (values.size() < positions.size()) values.resize(positions.size());
    values[vertex] = value;
  }
};
