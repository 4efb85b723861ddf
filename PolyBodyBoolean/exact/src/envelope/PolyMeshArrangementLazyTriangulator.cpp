// An envelope needs only the outer pieces of the surface, so triangles are searched for contacts and cut when
// somebody asks for them. The search goes by leaves of the tree, which hold a few triangles each: the first
// question about one of them settles the whole leaf, under a lock. What a neighbouring leaf has already found
// out about the pair is copied from there.
//
// Whoever follows the surface over its edges has to know which pieces meet at an edge, also those of
// triangles that nobody has cut yet. So each edge of a piece has a list of *holders*, the triangles on which
// it may lie, as one bit for each of the neighbours. They are found from intervals around the exact points,
// which may name a triangle too many but never miss one. Triangles with more than 64 neighbours have a tree
// of these instead.

#include "PolyMeshArrangementLazyTriangulator.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "PolyIndexLoops.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyMeshArrangementTriangulator.h"
#include "PolyMeshArrangementVerticalLine.h"
#include "PolySortUnique.h"
#include "QORThreads.h"

namespace Poly::MeshArrangement {

namespace {

zul::SharedPtr<QORBVHTree> MakeTree(std::vector<QORBVHItem> items) {
  return zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New(std::move(items), TriangleTree::LeafSize, 0.0, CallingThread));
}

}  // namespace

LazyTriangulator::LazyTriangulator(const MeshAccess& mesh, const TriangleTree& tree,
                                   const IntersectionSearch& search, Boolean3D::ArrangementMesh& pieces,
                                   ThreadMode mode)
    : _mesh(mesh),
      _tree(tree),
      _search(search),
      _pieces(pieces),
      _noContacts({}, 0),
      _leafOf(LargeArray<int>(mesh.Size(), mode)),
      _leaves(tree.GetRoot()->GetTree().GetNbNodes()),
      _isTouched(LargeArray<char>(mesh.Size(), mode)),
      _cuts(mesh.Size()),
      _triangulators(GetNbThreadsForCPUIntensiveUsage()) {
  for (const QORMathPoint& p : mesh.points)
    _size = std::max({_size, std::fabs(p.x), std::fabs(p.y), std::fabs(p.z)});
  const QORBVHTree& nodes = tree.GetRoot()->GetTree();
  ForEachIndex(nodes.GetNbNodes(), mode, [&](int i) {
    if (!nodes.GetNode(i).IsLeaf()) return;
    for (const QORBVHItem& item : nodes.GetItems(nodes.GetNode(i))) _leafOf[item.number - 1] = i;
  });
}

LazyTriangulator::~LazyTriangulator() = default;

// ---- searching and cutting ----

void LazyTriangulator::SearchOnDemand(int leaf) {
  if (_leaves[leaf].isDone.load(std::memory_order_acquire)) return;
  const std::lock_guard lock(_mutexes[leaf % std::size(_mutexes)]);
  if (!_leaves[leaf].isDone.load(std::memory_order_relaxed)) Search(leaf);
}

void LazyTriangulator::Search(int leaf) {
  const QORBVHTree& nodes = _tree.GetRoot()->GetTree();
  Leaf& result = _leaves[leaf];
  std::vector<Contact>& contacts = result.contacts;
  thread_local std::vector<const QORBVHNodeConst*> near;  // for its memory
  _search.FindNearLeaves(nodes.GetNode(leaf), near);
  for (const QORBVHNodeConst* const node : near) {
    const int other = nodes.GetIndex(*node), begin = static_cast<int>(contacts.size());
    if (const Leaf& known = _leaves[other]; !known.isDone.load(std::memory_order_acquire)) {
      _search.ProcessLeafPair(nodes.GetNode(leaf), *node, contacts);
    } else {
      const auto found = std::ranges::find(known.stretches, leaf, &Leaf::Stretch::leaf);
      if (found != known.stretches.end())
        contacts.insert(contacts.end(), known.contacts.begin() + found->begin,
                        known.contacts.begin() + found->end);
    }
    if (const int end = static_cast<int>(contacts.size()); end > begin)
      result.stretches.push_back({other, begin, end});
  }
  for (const Contact& contact : contacts)
    for (const int triangle : {contact.first, contact.second})
      if (_leafOf[triangle] == leaf) _isTouched[triangle] = true;
  result.isDone.store(true, std::memory_order_release);
}

void LazyTriangulator::TriangulateTriangle(int triangle) {
  const int number = triangle - 1;  // in the mesh that is cut
  SearchOnDemand(_leafOf[number]);
  if (!_isTouched[number]) return;
  auto cut = std::make_unique<CutTriangle>();
  thread_local std::vector<Contact> contacts;  // for its memory
  contacts.clear();
  for (const Contact& contact : _leaves[_leafOf[number]].contacts) {
    if (contact.first != number && contact.second != number) continue;
    contacts.push_back(contact);
    if (contact.count > 1) cut->neighbours.push_back(contact.GetOther(number) + 1);
  }
  // The order in which they are drawn shapes the pieces.
  std::sort(contacts.begin(), contacts.end(), [](const Contact& a, const Contact& b) {
    return std::pair(a.first, a.second) < std::pair(b.first, b.second);
  });
  const std::array<int, 3> corners = _pieces.GetCorners(triangle);
  for (int k = 0; k < 3; ++k)
    _pieces.ForEachFacetOfBar(corners[k], corners[(k + 1) % 3], [&](int other) {
      if (other != triangle && _pieces.IsBase(other)) cut->neighbours.push_back(other);
    });
  SortUnique(cut->neighbours);

  auto& triangulator = _triangulators[QORThreads::GetCurrentThreadId()];
  if (!triangulator) triangulator = std::make_unique<Triangulator>(_mesh, _noContacts, _noSeams);
  triangulator->TriangulateTriangle(number, contacts);
  AddPieces(triangle, *triangulator, *cut);
  _cuts[number] = std::move(cut);
}

void LazyTriangulator::AddPieces(int triangle, Triangulator& triangulator, CutTriangle& cut) {
  thread_local std::vector<Piece> pieces;  // all these for their memory
  thread_local std::vector<VertexKey> keys;
  thread_local std::vector<int> inputs;
  thread_local std::vector<Vertex> vertices;
  thread_local std::vector<std::array<int, 3>> places, corners;
  pieces.clear(), keys.clear(), inputs.clear(), vertices.clear(), places.clear(), corners.clear();
  triangulator.Collect(pieces, keys);

  // The input points follow the new ones.
  const int nbNew = static_cast<int>(keys.size());
  for (const Piece& piece : pieces)
    std::ranges::copy_if(piece.corners, std::back_inserter(inputs), [](int corner) { return corner >= 0; });
  SortUnique(inputs);
  for (const int input : inputs) keys.push_back(VertexKey::OfInput(input));
  for (const VertexKey& key : keys) {
    const auto [x, y, z] = VertexPoint(_mesh, key).Get().GetIntervalCoordinates();
    const QORMathBox box({x.lower, y.lower, z.lower}, {x.upper, y.upper, z.upper});
    vertices.push_back({_pieces.AddVertex(key, box), box});
  }
  for (const Piece& piece : pieces) {
    std::array<int, 3>& at = places.emplace_back();
    for (int k = 0; k < 3; ++k) {
      const int corner = piece.corners[k];
      at[k] = corner < 0
                  ? ~corner
                  : nbNew + static_cast<int>(std::ranges::lower_bound(inputs, corner) - inputs.begin());
    }
    corners.push_back({vertices[at[0]].number, vertices[at[1]].number, vertices[at[2]].number});
  }
  FindHolders(vertices, places, cut);

  _pieces.ReplaceTriangle(triangle, corners);
}

// ---- who holds an edge ----

void LazyTriangulator::FindHolders(const std::vector<Vertex>& vertices,
                                   const std::vector<std::array<int, 3>>& pieces, CutTriangle& cut) const {
  if (cut.neighbours.size() > 64) {
    std::vector<QORBVHItem> items;
    for (const int neighbour : cut.neighbours) {
      const int t = neighbour - 1;
      const QORMathBox box(_mesh.Corner(t, 0), _mesh.Corner(t, 1), _mesh.Corner(t, 2));
      items.push_back({_tree.ToFrame(box.GetLow(), box.GetHigh()), neighbour});
    }
    cut.neighbourTree = MakeTree(std::move(items));
    return;
  }
  thread_local std::vector<std::uint64_t> ofVertex;  // for its memory
  ofVertex.assign(vertices.size(), 0);
  for (std::size_t i = 0; i < cut.neighbours.size(); ++i)
    for (std::size_t vertex = 0; vertex < vertices.size(); ++vertex)
      ofVertex[vertex] |= std::uint64_t{MayHold(cut.neighbours[i], vertices[vertex].box)} << i;
  cut.holders.reserve(3 * pieces.size());
  for (const std::array<int, 3>& corners : pieces)
    for (int k = 0; k < 3; ++k) cut.holders.push_back(ofVertex[corners[k]] & ofVertex[corners[(k + 1) % 3]]);
}

bool LazyTriangulator::MayHold(int triangle, const QORMathBox& point) const {
  const QORMathPoint& a = _mesh.Corner(triangle - 1, 0);
  const QORMathPoint& b = _mesh.Corner(triangle - 1, 1);
  const QORMathPoint& c = _mesh.Corner(triangle - 1, 2);
  const QORMathPoint& low = point.GetLow();
  const QORMathPoint& high = point.GetHigh();
  // Above the rounding errors of coordinates.
  const double slack = 8 * DBL_EPSILON * _size;
  for (int axis = 0; axis < 3; ++axis)
    if (high[axis] < std::min({a[axis], b[axis], c[axis]}) - slack ||
        low[axis] > std::max({a[axis], b[axis], c[axis]}) + slack)
      return false;
  const QORMathVector ab = b - a, ac = c - a, normal = ab ^ ac;
  double reach = 8 * slack * std::max(ab.SquareNorm(), ac.SquareNorm());
  for (int axis = 0; axis < 3; ++axis) reach += std::fabs(normal[axis]) * (high[axis] - low[axis]);
  return !(std::fabs(normal * (low - a)) > reach);  // true, too, where numbers are too large
}

std::vector<int> LazyTriangulator::FindHoldersInTree(int piece, int edge, const CutTriangle& cut) const {
  const std::array<int, 3>& corners = _pieces.GetCorners(piece);
  const QORMathBox p = GetBoxOfVertex(corners[edge]), q = GetBoxOfVertex(corners[(edge + 1) % 3]);
  QORMathBox box = p;
  box.AddInside(q);
  std::vector<int> holders;
  VisitItems(*cut.neighbourTree, _tree.ToFrame(box.GetLow(), box.GetHigh()), [&](int triangle) {
    if (MayHold(triangle, p) && MayHold(triangle, q)) holders.push_back(triangle);
    return false;
  });
  return holders;
}

QORMathBox LazyTriangulator::GetBoxOfVertex(int vertex) const {
  const auto [x, y, z] = VertexPoint(_mesh, _pieces.GetVertexKey(vertex)).Get().GetIntervalCoordinates();
  return QORMathBox({x.lower, y.lower, z.lower}, {x.upper, y.upper, z.upper});
}

// ---- pieces on a line ----

int LazyTriangulator::FindPieceOn(const VerticalLine& line, int triangle) const {
  const CutTriangle* const cut = GetCut(triangle);
  if (!cut) return triangle;
  if (const auto [first, next] = _pieces.GetReplacement(triangle); first == next) return 0;
  std::call_once(cut->treeIsMade, [&] { cut->tree = MakeTreeOfPieces(triangle); });
  int found = 0;
  VisitItems(*cut->tree, line.GetColumn(), [&](int piece) {
    const auto [a, b, c] = _pieces.GetCorners(piece);
    if (line.CrossesTriangle(VertexPoint(_mesh, _pieces.GetVertexKey(a)),
                             VertexPoint(_mesh, _pieces.GetVertexKey(b)),
                             VertexPoint(_mesh, _pieces.GetVertexKey(c))))
      found = piece;
    return found != 0;
  });
  return found;
}

zul::SharedPtr<QORBVHTree> LazyTriangulator::MakeTreeOfPieces(int triangle) const {
  const auto [first, next] = _pieces.GetReplacement(triangle);
  std::vector<int> vertices;
  for (int piece = first; piece < next; ++piece)
    for (const int vertex : _pieces.GetCorners(piece)) vertices.push_back(vertex);
  SortUnique(vertices);
  std::vector<QORMathBox> boxes;
  for (const int vertex : vertices) boxes.push_back(GetBoxOfVertex(vertex));

  std::vector<QORBVHItem> items;
  for (int piece = first; piece < next; ++piece) {
    QORMathBox box;
    for (const int vertex : _pieces.GetCorners(piece))
      box.AddInside(boxes[std::ranges::lower_bound(vertices, vertex) - vertices.begin()]);
    items.push_back({_tree.ToFrame(box.GetLow(), box.GetHigh()), piece});
  }
  return MakeTree(std::move(items));
}

}  // namespace Poly::MeshArrangement
