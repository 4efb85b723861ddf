#include "PolyMeshArrangementContact.h"

#include <algorithm>

#include "PolyDescendPairs.h"
#include "PolyMeshArrangementTree.h"
#include "PolyMeshArrangementTriangles.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyTriangleIntersector.h"

namespace Poly::MeshArrangement {

namespace {

/// A point that is a corner of both triangles is a point of the mesh, and a segment between two of those an
/// edge: nothing is cut there.
bool IsShared(const QORPolyIntersectionPoint& point) {
  return point.GetKind(0) == QORPolyIntersectionPoint::Corner &&
         point.GetKind(1) == QORPolyIntersectionPoint::Corner;
}

class PairSearch {
 public:
  explicit PairSearch(const Triangles& triangles)
      : _triangles(triangles), _arithmetic(QORPolyExactArithmetic::Floating), _intersector(_arithmetic) {}

  void Examine(int a, int b, std::vector<Contact>& contacts) {
    if (a > b) std::swap(a, b);
    const auto &cornersA = _triangles.corners[a], &cornersB = _triangles.corners[b];
    int common = 0, apexOfB = 3;  // 0 + 1 + 2, less the corners in common
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j)
        if (cornersA[i] == cornersB[j]) ++common, apexOfB -= j;
    if (common == 2 && !IsInPlane(a, _triangles.Corner(b, apexOfB))) return;  // the usual neighbours

    const int result =
        _intersector.Intersect(_triangles.Corner(a, 0), _triangles.Corner(a, 1), _triangles.Corner(a, 2),
                               _triangles.Corner(b, 0), _triangles.Corner(b, 1), _triangles.Corner(b, 2));
    if (result <= 0) return;
    Contact contact{a, b, 0, {}};
    int count;
    const QORPolyIntersectionPoint* points = _intersector.GetIntersectionPoints(count);
    if (count <= 2 && std::all_of(points, points + count, IsShared)) return;
    contact.count = static_cast<std::uint8_t>(count);
    std::copy_n(points, count, contact.points);
    contacts.push_back(contact);
  }

 private:
  bool IsInPlane(int triangle, const QORMathPoint& point) const {
    return _arithmetic.Orientation3D(_triangles.Corner(triangle, 0), _triangles.Corner(triangle, 1),
                                     _triangles.Corner(triangle, 2), point) == 0;
  }

  const Triangles& _triangles;
  QORPolyExactArithmetic _arithmetic;
  QORPolyTriangleIntersector _intersector;
};

}  // namespace

std::vector<Contact> FindContacts(const Triangles& triangles, const TriangleTree& tree, ThreadMode mode) {
  if (!tree.GetRoot()) return {};
  const BoxOverlap mayMeet;
  const auto leafPair = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                            std::vector<Contact>& contacts) {
    PairSearch search(triangles);
    const auto itemsA = tree.GetItems(a), itemsB = tree.GetItems(b);
    for (std::size_t i = 0; i < itemsA.size(); ++i)
      for (std::size_t j = &a == &b ? i + 1 : 0; j < itemsB.size(); ++j)
        if (mayMeet(itemsA[i].box, itemsB[j].box))
          search.Examine(itemsA[i].number - 1, itemsB[j].number - 1, contacts);
  };
  std::vector<Contact> all;
  for (const auto& part : DescendPairs<std::vector<Contact>>(*tree.GetRoot(), mayMeet, leafPair, mode))
    all.insert(all.end(), part.begin(), part.end());
  return all;
}

}  // namespace Poly::MeshArrangement
