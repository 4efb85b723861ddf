#pragma once

#include <vector>

#include "QORIPolyMesh.h"

/// Finds the border loops of a mesh: closed walks along the bars that have one triangle. Loops that touch
/// themselves or each other at a vertex come out apart.
class QOR_EXPORT QORPolySurfaceBorderLoopsExtractor {
 public:
  explicit QORPolySurfaceBorderLoopsExtractor(const QORIPolyMesh& mesh) : _mesh(&mesh) {}

  /// E_FAIL when the way around a border leads over a bar with more than two triangles.
  HRESULT Run();

  /// The vertices of each loop, along its triangles (the mesh lies on the left), always in the same order.
  const std::vector<QORRawCollint>& GetLoops() const { return _loops; }
  /// How often the loops pass through the vertex: 1 ordinary, more where they touch.
  int GetNbPasses(int vertex) const;

 private:
  zul::SharedPtr<const QORIPolyMesh> _mesh;
  std::vector<QORRawCollint> _loops;
  std::vector<int> _passes;  ///< all vertices of all loops, ascending
};
