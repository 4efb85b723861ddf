#pragma once

#include <array>
#include <map>
#include <utility>
#include <vector>

#include "PolyBarTriangles.h"
#include "PolyDisjointSets.h"
#include "QORMathBox.h"

class QORIPolyMesh;

namespace Poly::Holes {

/// Three vertices of a mesh.
using Triangle = std::array<int, 3>;
/// Triangles that may close a hole.
using Patch = std::vector<Triangle>;

/// A cosine above which a triangle continues another one, without an edge between them.
constexpr double Continuing = 0.99;
/// A cosine above which two triangles lie in one plane.
constexpr double InOnePlane = 1 - 1e-6;
/// How far the points of a flat face may lie from its plane, as a share of the rim's length. Files with six
/// digits are no flatter.
constexpr double Flatness = 1e-4;

double GetAngle(const QORMathVector& a, const QORMathVector& b);  ///< between unit vectors
int CountTrianglesAtBar(const QORIPolyMesh& mesh, int a, int b);
/// Returns the bars with a single triangle, from vertex to vertex as a patch there has to run.
std::multimap<int, int> FindFreeSides(const QORIPolyMesh& mesh);

/// Answers questions about a mesh with holes.
class OpenSurface {
 public:
  explicit OpenSurface(const QORIPolyMesh& mesh);

  const QORIPolyMesh& GetMesh() const { return _mesh; }
  QORMathPoint At(int vertex) const;
  QORMathVector GetNormal(const Triangle& triangle) const;
  /// Returns the normal of the first triangle at a bar, or a null vector if it has none.
  QORMathVector GetNormalAtBar(int a, int b) const;
  /// The normal of each triangle around a vertex.
  std::vector<QORMathVector> GetNormalsAround(int vertex) const;
  /// Whether the mesh is no design but a scan: at most vertices no two triangles lie in one plane.
  bool IsScan() const { return _isScan; }
  /// Returns the largest angle between the normals of two neighbours.
  double GetSharpestBend() const { return _sharpestBend; }
  /// Returns the normal of the flat face in which all triangles around a vertex lie, or a null vector. Parts
  /// are designed so that vertices lie on edges, so a patch has to leave that face there. In a mesh whose
  /// faces are cut evenly there is nothing to tell, and the answer is always null.
  QORMathVector GetFaceToLeave(int vertex) const;
  /// The pieces of the surface that hang together by their corners, as sets of vertices.
  const DisjointSets& GetPieces() const { return _pieces; }
  /// Whether the piece of the surface around a vertex shows one side only when seen from somewhere, and lies
  /// among pieces that do not. So it encloses nothing, like the deck of a ship.
  bool IsInSheet(int vertex) const { return _isSheet[_pieces.Find(vertex)]; }
  /// `length` is that of the rim.
  bool IsInPlane(int vertex, const QORMathPoint& origin, const QORMathVector& normal, double length) const;

 private:
  void FindSheets(const TriangleList& triangles);

  const QORIPolyMesh& _mesh;
  DisjointSets _pieces;
  std::vector<bool> _isSheet;  ///< by the piece
  bool _isScan = false, _hasVerticesOnEdges = true;
  double _sharpestBend = 0;
};

/// A closed loop of free sides, which passes no vertex twice.
struct HoleRim {
  HoleRim(const OpenSurface& surface, std::vector<int> loop);

  bool IsInPlaneOf(const OpenSurface& surface, const HoleRim& other) const {
    return surface.IsInPlane(vertices[0], surface.At(other.vertices[0]), other.normal, other.length);
  }

  std::vector<int> vertices;          ///< as a patch has to run
  std::vector<QORMathVector> beyond;  ///< the normal of the surface at the side after each vertex
  QORMathVector normal;               ///< of a flat lid
  QORMathBox box;
  double length = 0;
  bool isFlat = false;
  bool isBackOfFace = false;  ///< what it encloses is the other side of a flat face, and no hole
};

std::vector<HoleRim> FindHoleRims(const OpenSurface& surface);

}  // namespace Poly::Holes
