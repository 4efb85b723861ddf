#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "PolyDisjointSets.h"
#include "QORPolyBody.h"

namespace Poly::Bodies {

/// All triangles of a body on common points. Points are numbered from 1, those of the first face first.
class JoinedMesh {
 public:
  /// Points that faces share at edges and vertices of the body are one. Without `byCells` nothing is
  /// joined: every vertex of a mesh is a point at its own position. E_FAIL when a face has no mesh.
  HRESULT Build(const QORPolyBody& body, bool byCells = true);
  /// Makes points with equal coordinates one where the mesh is open at them.
  void JoinByPosition();

  /// Each bar has an even number of triangles.
  bool IsEven() const;
  /// Each bar is run through as often one way as the other.
  bool IsBalanced() const;

  /// Codes of equal bars cancel each other out by exclusive or. The order of the two ends does not matter.
  static std::uint64_t GetCodeOfBar(int a, int b);

  /// The point of each vertex of a face's mesh, before any are joined by position; 0 or less where no
  /// triangle is.
  const QORRawCollint& GetPoints(const QORPolyFace& face) const { return _tables.at(GetRoot(face)); }

  struct Triangle {
    std::array<int, 3> corners;  ///< counter-clockwise seen from outside the body
    bool isWall;                 ///< bounds nothing: the same volume or two volumes are on its sides
  };
  std::vector<QORMathPoint> points;  ///< point p at p-1
  std::vector<Triangle> triangles;

 private:
  static const QORIPolyMesh* GetRoot(const QORPolyFace& face);
  /// Writes the negative number of a group into the tables at each vertex that has a place; the groups of one
  /// subset are one point.
  Poly::DisjointSets GroupSharedPoints(const QORPolyBody& body);
  /// Their corners are still vertices of the mesh.
  std::span<Triangle> AddTriangles(const QORIPolyMesh& mesh, int orientation);
  template <class Test>
  bool TestBars(Test test) const;
  std::vector<bool> FindOpenPoints() const;

  /// For each mesh the point by vertex number; faces that are parts of one mesh have one table.
  std::unordered_map<const QORIPolyMesh*, QORRawCollint> _tables;
};

}  // namespace Poly::Bodies
