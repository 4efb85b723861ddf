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
  IntersectionSearch(const MeshAccess& mesh, const TriangleTree& tree, ThreadMode mode);

  /// All contacts, the smaller triangle first, in an order that does not depend on the number of threads.
  std::vector<Contact> Run() const;

 private:
  void ProcessLeafPair(const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                       std::vector<Contact>& contacts) const;
  bool ShareSimpleFan(int a, int b) const;
  void ClassifyTrianglePair(int a, int b, QORPolyTriangleIntersector& intersector,
                            std::vector<Contact>& contacts) const;
  /// Whether the other triangle touches the plane in this corner alone.
  bool IsOnOneSideOf(int triangle, int other, int corner) const;

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
  ThreadMode _mode;
  std::vector<char> _isSimpleFan;  ///< by point
};

}  // namespace Poly::MeshArrangement
