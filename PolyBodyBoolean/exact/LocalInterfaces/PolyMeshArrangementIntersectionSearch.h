#pragma once

#include <vector>

#include "PolyMeshArrangementContact.h"
#include "PolyThreadMode.h"

class QORBVHNodeConst;
class QORPolyTriangleIntersector;

namespace Poly::MeshArrangement {

class TriangleTree;

/// Finds where the triangles of a mesh meet, by descending their tree against itself. Equal positions have to
/// be one point, and every triangle has to have an area.
class IntersectionSearch {
 public:
  IntersectionSearch(const MeshAccess& mesh, const TriangleTree& tree) : _mesh(mesh), _tree(tree) {}

  /// All contacts, the smaller triangle first, in an order that does not depend on the number of threads.
  std::vector<Contact> Run(ThreadMode mode) const;

 private:
  void ProcessLeafPair(const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                       std::vector<Contact>& contacts) const;
  void ClassifyTrianglePair(int a, int b, QORPolyTriangleIntersector& intersector,
                            std::vector<Contact>& contacts) const;
  /// Whether the other triangle touches the plane in this corner alone.
  bool IsOnOneSideOf(int triangle, int other, int corner) const;

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
};

}  // namespace Poly::MeshArrangement
