#include "PolyMeshArrangementContact.h"

#include <algorithm>

#include "PolyDescendPairs.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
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
  explicit PairSearch(const MeshAccess& triangles)
      : _triangles(triangles), _arithmetic(QORPolyExactArithmetic::Floating), _intersector(_arithmetic) {}

  void Examine(int a, int b, std::vector<Contact>& contacts) {
    if (a > b) std::swap(a, b);
    const auto &cornersA = _triangles.corners[a], &cornersB = _triangles.corners[b];
    int common = 0, cornerOfA = 0, cornerOfB = 0, apexOfB = 3;  // 0 + 1 + 2, less the corners in common
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j)
        if (cornersA[i] == cornersB[j]) ++common, cornerOfA = i, cornerOfB = j, apexOfB -= j;
    // Nearly all pairs are neighbours, and nearly all of those part at once.
    if (common == 2 && SideOf(a, b, apexOfB) != 0) return;
    if (common == 1 && (IsOnOneSideOf(a, b, cornerOfB) || IsOnOneSideOf(b, a, cornerOfA))) return;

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
  /// Of a corner of another triangle against the plane of this one.
  int SideOf(int triangle, int other, int corner) const {
    return _arithmetic.Orientation3D(_triangles.Corner(triangle, 0), _triangles.Corner(triangle, 1),
                                     _triangles.Corner(triangle, 2), _triangles.Corner(other, corner));
  }
  /// Whether the other triangle touches the plane in this corner alone.
  bool IsOnOneSideOf(int triangle, int other, int corner) const {
    const int side = SideOf(triangle, other, (corner + 1) % 3);
    return side != 0 && side == SideOf(triangle, other, (corner + 2) % 3);
  }

  const MeshAccess& _triangles;
  QORPolyExactArithmetic _arithmetic;
  QORPolyTriangleIntersector _intersector;
};

}  // namespace

std::vector<Contact> FindContacts(const MeshAccess& triangles, const TriangleTree& tree, ThreadMode mode) {
  if (!tree.GetRoot()) return {};
  const BoxOverlap mayMeet;
  const auto leafPair = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                            std::vector<Contact>& contacts) {
    PairSearch search(triangles);
    const auto itemsA = tree.GetItems(a), itemsB = tree.GetItems(b);
    if (&a == &b) {
      for (std::size_t i = 0; i < itemsA.size(); ++i)
        for (std::size_t j = i + 1; j < itemsA.size(); ++j)
          if (mayMeet(itemsA[i].box, itemsA[j].box))
            search.Examine(itemsA[i].number - 1, itemsA[j].number - 1, contacts);
      return;
    }
    // Leaves that are neighbours mostly meet in a few of their triangles.
    const QORBVHItem* near[TriangleTree::LeafSize];
    int nbNear = 0;
    for (const QORBVHItem& item : itemsB)
      if (mayMeet(a.GetBox(), item.box)) near[nbNear++] = &item;
    if (nbNear == 0) return;
    for (const QORBVHItem& item : itemsA) {
      if (!mayMeet(item.box, b.GetBox())) continue;
      for (int j = 0; j < nbNear; ++j)
        if (mayMeet(item.box, near[j]->box)) search.Examine(item.number - 1, near[j]->number - 1, contacts);
    }
  };
  std::vector<Contact> all;
  for (const auto& part : DescendPairs<std::vector<Contact>>(*tree.GetRoot(), mayMeet, leafPair, mode))
    all.insert(all.end(), part.begin(), part.end());
  return all;
}

}  // namespace Poly::MeshArrangement
