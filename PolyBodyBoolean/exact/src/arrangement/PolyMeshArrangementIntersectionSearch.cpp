// Finds all contacts between the triangles of a mesh. A tree of boxes is descended against itself, which
// gives pairs of triangles that may meet. The exact intersector decides about these, but it is slow, and
// nearly all pairs are mere neighbours. So most of this file finds out quickly that two triangles have
// nothing to cut in each other. An earlier boolean may have proven it (`_origins`). They may share a point
// around which the surface is known to be sound (`FindSimpleFans`). One may touch the plane of the other only
// in what they share. Or one of eight planes clearly parts them.
//
// Where triangles are long and slanted, their boxes along the axes overlap everywhere. Then boxes that are
// turned to fit them decide as well, and *hubs*: a hub is a corner that all triangles below a node have in
// common, and around which the surface is sound. Where most triangles are known to be apart, only the others
// are in the tree, and those are led down it in groups (`SearchStretch`). On a sound mesh with n triangles
// all this takes n log n steps, and then some for each contact.

#include "PolyMeshArrangementIntersectionSearch.h"

#include <algorithm>
#include <atomic>
#include <cfloat>
#include <cmath>

#include "PolyDescendPairs.h"
#include "PolyIndexLoops.h"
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

/// The least and the largest of three numbers.
struct Span {
  Span(double a, double b, double c) : low(std::min(std::min(a, b), c)), high(std::max(std::max(a, b), c)) {}
  double low, high;
};

double Largest(const QORMathVector& v) {
  return std::max(std::max(std::fabs(v.x), std::fabs(v.y)), std::fabs(v.z));
}

/// Returns true if the plane of one of the triangles, or one that stands upright on it along an edge, clearly
/// parts the two. Any direction proves that, however it was rounded, if the gap along it exceeds the rounding
/// of the heights.
bool AreClearlyApart(const MeshAccess& mesh, int a, int b) {
  const QORMathPoint& origin = mesh.Corner(a, 0);
  const QORMathVector ofA[] = {{}, mesh.Corner(a, 1) - origin, mesh.Corner(a, 2) - origin};
  const QORMathVector ofB[] = {mesh.Corner(b, 0) - origin, mesh.Corner(b, 1) - origin,
                               mesh.Corner(b, 2) - origin};
  const double size = std::max(std::max(Largest(ofA[1]), Largest(ofA[2])),
                               std::max(std::max(Largest(ofB[0]), Largest(ofB[1])), Largest(ofB[2])));

  const auto parts = [&](const QORMathVector& direction) {
    const Span heightsOfA(0.0, direction * ofA[1], direction * ofA[2]);
    const Span heightsOfB(direction * ofB[0], direction * ofB[1], direction * ofB[2]);
    // Two heights are off by up to eight units in the last place, and by twice that while rounding is
    // directed.
    const double error =
        0x1p-48 * size * (std::fabs(direction.x) + std::fabs(direction.y) + std::fabs(direction.z)) + DBL_MIN;
    return std::max(heightsOfB.low - heightsOfA.high, heightsOfA.low - heightsOfB.high) > error;
  };
  const QORMathVector normalOfA = ofA[1] ^ ofA[2];
  if (parts(normalOfA)) return true;
  const QORMathVector normalOfB = (ofB[1] - ofB[0]) ^ (ofB[2] - ofB[0]);
  if (parts(normalOfB)) return true;
  for (int k = 0; k < 3; ++k)
    if (parts((ofA[(k + 1) % 3] - ofA[k]) ^ normalOfA) || parts((ofB[(k + 1) % 3] - ofB[k]) ^ normalOfB))
      return true;
  return false;
}

/// Tells by point whether the tree has a triangle there, or nothing if it has all triangles.
std::vector<char> CornersInTree(const MeshAccess& mesh, const TriangleTree& tree) {
  if (tree.GetApart().empty()) return {};
  std::vector<char> isInTree(mesh.points.size());
  if (tree.GetRoot())
    for (const QORBVHItem& item : tree.GetItems(*tree.GetRoot()))
      for (int point : mesh.corners[item.number - 1]) isInTree[point] = true;
  return isInTree;
}

}  // namespace

IntersectionSearch::IntersectionSearch(const MeshAccess& mesh, const TriangleTree& tree, ThreadMode mode)
    : _mesh(mesh),
      _tree(tree),
      _mode(mode),
      _isSimpleFan(FindSimpleFans(mesh, mode, CornersInTree(mesh, tree))) {
  FindOrigins();
  FitIfItPays();
}

void IntersectionSearch::FindOrigins() {
  const auto isProven = [](char origin) { return !(origin & MeshAccess::Unproven); };
  if (!_tree.GetRoot() || std::ranges::none_of(_mesh.origins, isProven)) return;
  const QORBVHTree& tree = _tree.GetRoot()->GetTree();
  _origins.resize(tree.GetNbNodes());
  for (int i = tree.GetNbNodes() - 1; i >= 0; --i) {  // children stand behind their parent
    const QORBVHNodeConst& node = tree.GetNode(i);
    for (const QORBVHNodeConst& child : node.GetChildren()) _origins[i] |= _origins[tree.GetIndex(child)];
    if (!node.IsLeaf()) continue;
    for (const QORBVHItem& item : tree.GetItems(node)) _origins[i] |= _mesh.origins[item.number - 1];
  }
}

bool IntersectionSearch::AreApart(const QORBVHNodeConst& a, const QORBVHNodeConst& b) const {
  if (_origins.empty()) return false;
  const QORBVHTree& tree = a.GetTree();
  return MeshAccess::AreApart(_origins[tree.GetIndex(a)], _origins[tree.GetIndex(b)]);
}

bool IntersectionSearch::DoAxesPruneBadly() const {
  // A leaf of an even mesh meets about a dozen leaves. Some leaves tell for all.
  constexpr int NbSamples = 128, Many = 60;
  const QORBVHTree& tree = _tree.GetRoot()->GetTree();
  const int step = std::max(1, tree.GetNbNodes() / NbSamples), nbAsked = (tree.GetNbNodes() - 1) / step + 1;
  std::atomic<int> nbMet = 0;
  const auto ask = [&](std::size_t begin, std::size_t end, unsigned) {
    int met = 0;
    std::vector<const QORBVHNodeConst*> left;
    for (std::size_t i = begin; i < end; ++i) {
      const QORBVHNodeConst* leaf = &tree.GetNode(static_cast<int>(i) * step);
      while (!leaf->IsLeaf()) leaf = leaf->GetChild(1);
      for (left.assign(1, tree.GetRoot()); !left.empty();) {
        const QORBVHNodeConst& node = *left.back();
        left.pop_back();
        if (!Meet(node.GetBox(), leaf->GetBox())) continue;
        met += node.IsLeaf();
        for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
      }
    }
    nbMet += met;
  };
  ForEachRange(nbAsked, NbSamples / 8, ask, _mode);
  return nbMet > Many * nbAsked;
}

void IntersectionSearch::FitIfItPays() {
  if (!_tree.GetRoot() || !DoAxesPruneBadly()) return;
  const auto appendCorners = [this](const QORBVHNodeConst& leaf, std::vector<QORMathPoint>& corners) {
    for (const QORBVHItem& item : _tree.GetItems(leaf))
      for (int i = 0; i < 3; ++i) corners.push_back(_tree.ToFrame(_mesh.Corner(item.number - 1, i)));
  };
  constexpr double Rounding = 1e-13;  // hundreds of times that of coordinates below 2
  _fittedTree = std::make_unique<Clashes::PolyFittedTree>(_tree.GetRoot()->GetTree(), appendCorners);
  _fitted = std::make_unique<Clashes::PolyFittedPair>(*_fittedTree, *_fittedTree, QORMathTransformation(),
                                                      Rounding);
  FindHubs();
}

void IntersectionSearch::FindHubs() {
  const QORBVHTree& tree = _tree.GetRoot()->GetTree();
  _hubs.resize(tree.GetNbNodes());
  const auto keepCommon = [](std::array<int, 3>& hubs, const std::array<int, 3>& others) {
    for (int& hub : hubs)
      if (std::ranges::find(others, hub) == others.end()) hub = -1;
  };
  for (int i = tree.GetNbNodes() - 1; i >= 0; --i) {  // children stand behind their parent
    const QORBVHNodeConst& node = tree.GetNode(i);
    if (node.IsLeaf()) {
      const std::span<const QORBVHItem> items = tree.GetItems(node);
      _hubs[i] = _mesh.corners[items[0].number - 1];
      for (int& hub : _hubs[i])
        if (!_isSimpleFan[hub]) hub = -1;
      for (const QORBVHItem& item : items.subspan(1)) keepCommon(_hubs[i], _mesh.corners[item.number - 1]);
    } else {
      _hubs[i] = _hubs[tree.GetIndex(*node.GetChild(1))];
      for (const QORBVHNodeConst& child : node.GetChildren().subspan(1))
        keepCommon(_hubs[i], _hubs[tree.GetIndex(child)]);
    }
  }
}

bool IntersectionSearch::ShareHub(const QORBVHNodeConst& a, const QORBVHNodeConst& b) const {
  const QORBVHTree& tree = a.GetTree();
  const std::array<int, 3>& ofB = _hubs[tree.GetIndex(b)];
  return std::ranges::any_of(_hubs[tree.GetIndex(a)],
                             [&](int hub) { return hub >= 0 && std::ranges::find(ofB, hub) != ofB.end(); });
}

std::vector<Contact> IntersectionSearch::Run() const {
  if (!_tree.GetRoot()) return {};
  const auto leafPair = [this](const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                               std::vector<Contact>& contacts) { ProcessLeafPair(a, b, contacts); };
  struct MayMeet : BoxOverlap {
    explicit MayMeet(const IntersectionSearch& search) : search(search) {}
    bool operator()(const QORBVHNodeConst& a, const QORBVHNodeConst& b) const {
      return BoxOverlap::operator()(a, b) && !search.AreApart(a, b);
    }
    bool Confirms(const QORBVHNodeConst& a, const QORBVHNodeConst& b) const {
      return !search._fitted || (!search.ShareHub(a, b) && search._fitted->MayComeWithin(a, b, 0.0));
    }
    const IntersectionSearch& search;
  };
  std::vector<Contact> all;
  for (const auto& part :
       DescendPairs<std::vector<Contact>>(*_tree.GetRoot(), MayMeet(*this), leafPair, _mode))
    all.insert(all.end(), part.begin(), part.end());
  const std::vector<Contact> ofApart = SearchApart();
  all.insert(all.end(), ofApart.begin(), ofApart.end());
  std::ranges::sort(all, {}, [](const Contact& contact) { return std::pair(contact.first, contact.second); });
  return all;
}

std::vector<Contact> IntersectionSearch::SearchApart() const {
  const std::span<const QORBVHItem> apart = _tree.GetApart();
  constexpr std::size_t Grain = 1024;
  std::vector<std::vector<Contact>> found((apart.size() + Grain - 1) / Grain);
  ForEachRange(
      apart.size(), Grain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        SearchStretch(apart.subspan(begin, end - begin), found[begin / Grain]);
      },
      _mode);
  std::vector<Contact> all;
  for (const std::vector<Contact>& part : found) all.insert(all.end(), part.begin(), part.end());
  return all;
}

void IntersectionSearch::SearchStretch(std::span<const QORBVHItem> apart,
                                       std::vector<Contact>& contacts) const {
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyTriangleIntersector intersector(arithmetic);
  std::vector<const QORBVHItem*> items;  // those that reach into the nodes that are left, node by node
  struct Place {
    const QORBVHNodeConst* node;
    std::size_t first, last;  ///< of its items
  };
  std::vector<Place> left;
  const auto enter = [&](const QORBVHNodeConst& node, std::size_t count, const auto& itemAt) {
    const std::size_t first = items.size();
    items.resize(first + count);
    std::size_t last = first;
    for (std::size_t i = 0; i < count; ++i) {
      const QORBVHItem* const item = items[last] = itemAt(i);
      last += Meet(item->box, node.GetBox());
    }
    items.resize(last);
    if (last > first) left.push_back({&node, first, last});
  };
  enter(*_tree.GetRoot(), apart.size(), [&](std::size_t i) { return &apart[i]; });
  while (!left.empty()) {
    const auto [node, first, last] = left.back();
    left.pop_back();
    items.resize(last);
    for (const QORBVHNodeConst& child : node->GetChildren())
      enter(child, last - first, [&items, start = first](std::size_t i) { return items[start + i]; });
    if (!node->IsLeaf()) continue;
    for (const QORBVHItem* item : std::span(items).subspan(first))
      for (const QORBVHItem& other : _tree.GetItems(*node))
        if (Meet(item->box, other.box) && !ShareSimpleFan(item->number - 1, other.number - 1))
          ClassifyTrianglePair(item->number - 1, other.number - 1, intersector, contacts);
  }
}

void IntersectionSearch::FindNearLeaves(const QORBVHNodeConst& leaf,
                                        std::vector<const QORBVHNodeConst*>& near) const {
  const auto mayMeet = [&](const QORBVHNodeConst& node) {
    return Meet(node.GetBox(), leaf.GetBox()) &&
           (!_fitted || &node == &leaf || (!ShareHub(leaf, node) && _fitted->MayComeWithin(leaf, node, 0.0)));
  };
  near.clear();
  thread_local std::vector<const QORBVHNodeConst*> left;  // for its memory
  for (left.assign(1, _tree.GetRoot()); !left.empty();) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    if (!mayMeet(node)) continue;
    if (node.IsLeaf()) near.push_back(&node);
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
  }
}

void IntersectionSearch::ProcessLeafPair(const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                                         std::vector<Contact>& contacts) const {
  // Leaves that are neighbours mostly meet in a few of their triangles.
  const NearItems ofA(_tree.GetItems(a), b.GetBox());
  if (ofA.size == 0) return;
  const NearItems ofB(_tree.GetItems(b), a.GetBox());

  struct Pair {
    const QORBVHItem *first, *second;
  };
  Pair pairs[TriangleTree::LeafSize * TriangleTree::LeafSize];
  int nbPairs = 0, nbLeft = 0;
  for (int i = 0; i < ofA.size; ++i)
    for (int j = &a == &b ? i + 1 : 0; j < ofB.size; ++j) {
      pairs[nbPairs] = {ofA.items[i], ofB.items[j]};
      nbPairs += Meet(ofA.items[i]->box, ofB.items[j]->box);
    }
  for (int i = 0; i < nbPairs; ++i) {
    const Pair pair = pairs[nbLeft] = pairs[i];
    const int first = pair.first->number - 1, second = pair.second->number - 1;
    nbLeft += !(AreApart(first, second) || ShareSimpleFan(first, second));
  }
  if (nbLeft == 0) return;

  // Bit j of entry i says that triangle i of the first leaf may meet triangle j of the second.
  unsigned mayMeet[TriangleTree::LeafSize];
  std::ranges::fill(mayMeet, _fitted ? 0u : ~0u);
  if (_fitted) {
    thread_local std::vector<Clashes::PolyFittedPair::Candidate> candidates;  // for its memory
    _fitted->FindCandidates(a, b, 0.0, candidates);
    for (const auto& candidate : candidates) mayMeet[candidate.first] |= 1u << candidate.second;
  }
  const QORBVHItem *const firstOfA = _tree.GetItems(a).data(), *const firstOfB = _tree.GetItems(b).data();
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyTriangleIntersector intersector(arithmetic);
  for (const auto& [first, second] : std::span(pairs, nbLeft))
    if (mayMeet[first - firstOfA] >> (second - firstOfB) & 1)
      ClassifyTrianglePair(first->number - 1, second->number - 1, intersector, contacts);
}

bool IntersectionSearch::AreApart(int a, int b) const {
  return !_mesh.origins.empty() && MeshAccess::AreApart(_mesh.origins[a], _mesh.origins[b]);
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

  if (common == 0 && AreClearlyApart(_mesh, a, b)) return;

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
