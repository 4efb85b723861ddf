/*
 * Finds the pairs of triangles that meet in more than their common corners or edge, and records
 * the points where they do. Run descends the box tree against itself, leaf pairs are narrowed down
 * by boxes, and ClassifyTrianglePair settles each remaining pair, with cheap side tests ahead of
 * the full intersection.
 */
#include "PolyMeshArrangementIntersectionSearch.h"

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

}  // namespace

std::vector<Contact> IntersectionSearch::Run(ThreadMode mode) const {
  if (!_tree.GetRoot()) return {};
  const auto leafPair = [this](const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                               std::vector<Contact>& contacts) { ProcessLeafPair(a, b, contacts); };
  std::vector<Contact> all;
  for (const auto& part : DescendPairs<std::vector<Contact>>(*_tree.GetRoot(), BoxOverlap(), leafPair, mode))
    all.insert(all.end(), part.begin(), part.end());
  return all;
}

void IntersectionSearch::ProcessLeafPair(const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                                         std::vector<Contact>& contacts) const {
  // Made anew for each leaf pair, so concurrent leaf pairs share neither object.
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyTriangleIntersector intersector(arithmetic);
  const auto examine = [&](const QORBVHItem& first, const QORBVHItem& second) {
    if (first.box.IsIntersecting(second.box))
      ClassifyTrianglePair(first.number - 1, second.number - 1, intersector, contacts);
  };
  const auto itemsA = _tree.GetItems(a), itemsB = _tree.GetItems(b);
  // Within one leaf, starting j after i examines each pair once and no triangle against itself.
  if (&a == &b) {
    for (std::size_t i = 0; i < itemsA.size(); ++i)
      for (std::size_t j = i + 1; j < itemsA.size(); ++j) examine(itemsA[i], itemsA[j]);
    return;
  }
  // Leaves that are neighbours mostly meet in a few of their triangles.
  const QORBVHItem* near[TriangleTree::LeafSize];
  // The array cannot overflow, because the tree is built with at most LeafSize items in a leaf.
  int nbNear = 0;
  for (const QORBVHItem& item : itemsB)
    if (item.box.IsIntersecting(a.GetBox())) near[nbNear++] = &item;
  if (nbNear == 0) return;
  for (const QORBVHItem& item : itemsA)
    if (item.box.IsIntersecting(b.GetBox()))
      for (int j = 0; j < nbNear; ++j) examine(item, *near[j]);
}

void IntersectionSearch::ClassifyTrianglePair(int a, int b, QORPolyTriangleIntersector& intersector,
                                              std::vector<Contact>& contacts) const {
  // Contacts hold the smaller number first, so a pair has one form whichever leaf came first.
  if (a > b) std::swap(a, b);
  const auto &cornersA = _mesh.corners[a], &cornersB = _mesh.corners[b];
  // With two corners in common, apexOfB ends as the third corner of b: if corners 0 and 2 are
  // shared, 3 - 0 - 2 leaves 1. If that corner is off the plane of a, the two meet in their common
  // edge alone.
  int common = 0, cornerOfA = 0, cornerOfB = 0, apexOfB = 3;  // 0 + 1 + 2, less the corners in common
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      if (cornersA[i] == cornersB[j]) ++common, cornerOfA = i, cornerOfB = j, apexOfB -= j;
  // Nearly all pairs are neighbours, and nearly all of those part at once.
  if (common == 2 && _mesh.GetSide(a, b, apexOfB) != 0) return;
  // If the two free corners of one triangle lie strictly on one side of the other's plane, only
  // the shared corner can touch it.
  if (common == 1 && (IsOnOneSideOf(a, b, cornerOfB) || IsOnOneSideOf(b, a, cornerOfA))) return;

  const auto points = _mesh.Intersect(a, b, intersector);
  // Three shared points are kept, since two triangles on the same three corners cover each other.
  if (points.size() <= 2 && std::ranges::all_of(points, IsShared)) return;
  Contact contact{a, b, static_cast<std::uint8_t>(points.size()), {}};
  std::ranges::copy(points, contact.points);
  contacts.push_back(contact);
}

// A corner exactly on the plane gives side 0 and counts as undecided, which leads to the full
// intersection.
bool IntersectionSearch::IsOnOneSideOf(int triangle, int other, int corner) const {
  const int side = _mesh.GetSide(triangle, other, (corner + 1) % 3);
  return side != 0 && side == _mesh.GetSide(triangle, other, (corner + 2) % 3);
}

}  // namespace Poly::MeshArrangement
