#pragma once

#include <map>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshImpl.h"

/// Says of all triangles of a mesh that they are apart, and then watches that the mesh repeats this only of
/// those whose corners stand where they stood.
class ApartWatch {
 public:
  explicit ApartWatch(const QORPolyMeshImpl& mesh) {
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      mesh.GetApartTriangles().Add(triangle, mesh.GetMaxTriangleIndex());
      _corners[triangle] = CornersOf(mesh, triangle);
    }
  }

  /// Returns how many triangles are still known to be apart, or -1 if one of them should not be.
  int CountIn(const QORPolyMeshImpl& mesh) const {
    int count = 0;
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      if (!mesh.GetApartTriangles().Holds(triangle)) continue;
      const auto known = _corners.find(triangle);
      if (known == _corners.end() || known->second != CornersOf(mesh, triangle)) return -1;
      ++count;
    }
    return count;
  }

 private:
  static std::array<QORMathPoint, 3> CornersOf(const QORPolyMeshImpl& mesh, int triangle) {
    std::array<QORMathPoint, 3> corners;
    mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
    return corners;
  }

  std::map<int, std::array<QORMathPoint, 3>> _corners;
};
