#pragma once

#include <vector>

#include "MeshFile.h"

/// Cuts polygons, convex or not, into triangles and adds them to a mesh.
class PolygonCutter {
 public:
  explicit PolygonCutter(Mesh& mesh) : _mesh(mesh) {}

  /// The corners are numbers of the mesh's points; the list is used up.
  void Add(std::vector<int>& corners);

 private:
  void AddTriangle(int a, int b, int c);
  void CutEars(const std::vector<int>& corners);
  void ChooseProjection(const std::vector<int>& corners);
  double Turn(int a, int b, int c) const;
  bool IsEar(int a, int b, int c) const;

  Mesh& _mesh;
  int _u = 0, _v = 1;  ///< the axes seen
  /// Corners that do not turn left; when any corner lies in a triangle, one of these does.
  std::vector<int> _dents;
  std::vector<std::size_t> _next;  ///< by position in the polygon: the next corner that is left
};
