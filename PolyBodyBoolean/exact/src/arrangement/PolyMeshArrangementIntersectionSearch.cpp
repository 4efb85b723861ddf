#include "PolyMeshArrangementIntersectionSearch.h"

#include <algorithm>

#include "PolyDescendPairs.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementSimpleFans.h"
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

// Whether boxes meet and corners are shared is hard to guess for the processor, so these tests do not branch.

bool Meet(const QORPolyBoxf& a, const QORPolyBoxf& b) {
  return (a.low[0] <= b.high[0]) & (b.low[0] <= a.high[0]) & (a.low[1] <= b.high[1]) &
         (b.low[1] <= a.high[1]) & (a.low[2] <= b.high[2]) & (b.low[2] <= a.high[2]);
}

/// The triangles of a leaf that reach into a box.
struct NearItems {
  NearItems(std::span<const QORBVHItem> all, const QORPolyBoxf& box) {
    for (const QORBVHItem& item : all) items[size] = &item, size += Meet(item.box, box);
  }
  const QORBVHItem* items[TriangleTree::LeafSize];
  int size = 0;
};

}  // namespace

IntersectionSearch::IntersectionSearch(const MeshAccess& mesh, const TriangleTree& tree, ThreadMode mode)
    : _mesh(mesh), _tree(tree), _mode(mode), _isSimpleFan(FindSimpleFans(mesh, mode)) {}

std::vector<Contact> IntersectionSearch::Run() const {
  if (!_tree.GetRoot()) return {};
  const auto leafPair = [this](const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                               std::vector<Contact>& contacts) { ProcessLeafPair(a, b, contacts); };
  std::vector<Contact> all;
  for (const auto& part : DescendPairs<std::vector<Contact>>(*_tree.GetRoot(), BoxOverlap(), leafPair, _mode))
    all.insert(all.end(), part.begin(), part.end());
  return all;
}

void IntersectionSearch::ProcessLeafPair(const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                                         std::vector<Contact>& contacts) const {
  // Leaves that are neighbours mostly meet in a few of their triangles.
  const NearItems ofA(_tree.GetItems(a), b.GetBox());
  if (ofA.size == 0) return;
  const NearItems ofB(_tree.GetItems(b), a.GetBox());

  std::array<int, 2> pairs[TriangleTree::LeafSize * TriangleTree::LeafSize];
  int nbPairs = 0, nbLeft = 0;
  for (int i = 0; i < ofA.size; ++i)
    for (int j = &a == &b ? i + 1 : 0; j < ofB.size; ++j) {
      pairs[nbPairs] = {ofA.items[i]->number - 1, ofB.items[j]->number - 1};
      nbPairs += Meet(ofA.items[i]->box, ofB.items[j]->box);
    }
  for (int i = 0; i < nbPairs; ++i) {
    const auto pair = pairs[nbLeft] = pairs[i];
    nbLeft += !ShareSimpleFan(pair[0], pair[1]);
  }
  if (nbLeft == 0) return;

  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyTriangleIntersector intersector(arithmetic);
  for (int i = 0; i < nbLeft; ++i) ClassifyTrianglePair(pairs[i][0], pairs[i][1], intersector, contacts);
}

bool IntersectionSearch::ShareSimpleFan(int a, int b) const {
  const auto [p, q, r] = _mesh.corners[b];
  int any = 0;
  for (int point : _mesh.corners[a])
    any |= ((point == p) | (point == q) | (point == r)) & _isSimpleFan[point];
  return any;
}

void IntersectionSearch::ClassifyTrianglePair(int a, int b, QORPolyTriangleIntersector& intersector,
                                              std::vector<Contact>& contacts) const {
  if (a > b) std::swap(a, b);
  const auto &cornersA = _mesh.corners[a], &cornersB = _mesh.corners[b];
  int common = 0, cornerOfA = 0, cornerOfB = 0, apexOfB = 3;  // 0 + 1 + 2, less the corners in common
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      if (cornersA[i] == cornersB[j]) ++common, cornerOfA = i, cornerOfB = j, apexOfB -= j;
  // Nearly all neighbours part at once.
  if (common == 2 && _mesh.GetSide(a, b, apexOfB) != 0) return;
  if (common == 1 && (IsOnOneSideOf(a, b, cornerOfB) || IsOnOneSideOf(b, a, cornerOfA))) return;

  const auto points = _mesh.Intersect(a, b, intersector);
  if (points.size() <= 2 && std::ranges::all_of(points, IsShared)) return;
  Contact contact{a, b, static_cast<std::uint8_t>(points.size()), {}};
  std::ranges::copy(points, contact.points);
  contacts.push_back(contact);
}

bool IntersectionSearch::IsOnOneSideOf(int triangle, int other, int corner) const {
  const int side = _mesh.GetSide(triangle, other, (corner + 1) % 3);
  return side != 0 && side == _mesh.GetSide(triangle, other, (corner + 2) % 3);
}

}  // namespace Poly::MeshArrangement
