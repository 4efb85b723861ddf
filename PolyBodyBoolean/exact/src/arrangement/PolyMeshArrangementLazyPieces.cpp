/*
 * Finds the contacts between triangles, and cuts triangles into pieces, only when a query needs
 * them. The constructor prepares lists of the triangle edges that share a line and the tree leaf
 * of each triangle. CutOnDemand first searches the leaf of a triangle for contacts, then
 * triangulates the triangle if something touches it. FindOthersOnEdge steps from a piece to the
 * others along an edge and cuts the triangles it reaches on the way, while FindPieceOn locates a
 * piece on a vertical line. Threads share the results: each is built under a mutex, published by a
 * release store and only read afterwards.
 */
#include "PolyMeshArrangementLazyPieces.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <numeric>

#include "PolyExactPredicates.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyMeshArrangementTriangulator.h"
#include "PolyMeshArrangementVerticalLine.h"
#include "PolyWeld.h"
#include "QORThreads.h"

namespace Poly::MeshArrangement {

namespace {

double LowX(const LazyPieces::Vertex& vertex) { return vertex.box.GetLow().x; }

void SortOnce(std::vector<int>& numbers) {
  std::sort(numbers.begin(), numbers.end());
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
}

bool Involves(const Contact& contact, int triangle) {
  return contact.first == triangle || contact.second == triangle;
}

}  // namespace

// Leaf entries are indexed by tree node, so inner nodes have unused ones too. The triangulators
// start as null, and each thread makes its own when it first cuts a triangle.
LazyPieces::LazyPieces(const MeshAccess& mesh, const TriangleTree& tree, const IntersectionSearch& search,
                       ThreadMode mode)
    : _mesh(mesh),
      _tree(tree),
      _search(search),
      _noContacts({}, 0),
      _leafOf(LargeArray<int>(mesh.Size(), mode)),
      _leaves(tree.GetRoot()->GetTree().GetNbNodes()),
      _isTouched(LargeArray<char>(mesh.Size(), mode)),
      _isCut(mesh.Size()),
      _cuts(mesh.Size()),
      _triangulators(GetNbThreadsForCPUIntensiveUsage()) {
  // The largest absolute coordinate sets the scale of the rounding slack in MayHold.
  for (const QORMathPoint& p : mesh.points)
    _size = std::max({_size, std::fabs(p.x), std::fabs(p.y), std::fabs(p.z)});

  // Edge k of triangle t has the number 3 * t + k, so edge 7 is edge 1 of triangle 2. The same
  // numbering serves _lineOf, _nextOnLine and ForEachSameEdge.
  std::vector<std::uint64_t> lines(3 * mesh.corners.size());
  ForEachIndex(lines.size(), mode, [&](int i) { lines[i] = mesh.GetEdge(i / 3, i % 3).ToWord(); });
  // The high half of the product is taken because its low bits depend only on the low bits of the
  // word.
  const auto hashOf = [](std::uint64_t line) { return line * 0x9E3779B97F4A7C15u >> 32; };
  _lineOf = Weld(lines, hashOf, mode);
  // Weld has reduced lines to the distinct ones, so there is one list head per line, and -1 ends a
  // list.
  _firstOnLine = LargeArray(lines.size(), mode, -1);
  _nextOnLine = LargeArray<int>(_lineOf.size(), mode);
  // Each edge is pushed to the front of the list of its line. If edge 2 comes before edge 7 on a
  // line, the head becomes 7, the next of 7 is 2 and the next of 2 is -1. Relaxed order is enough
  // since nothing follows the lists before the loop is over, but with several threads the order
  // within a list is not fixed.
  ForEachIndex(_lineOf.size(), mode, [&](int edge) {
    const std::atomic_ref first(_firstOnLine[_lineOf[edge]]);
    _nextOnLine[edge] = first.exchange(edge, std::memory_order_relaxed);
  });

  const QORBVHTree& nodes = tree.GetRoot()->GetTree();
  ForEachIndex(nodes.GetNbNodes(), mode, [&](int i) {
    if (!nodes.GetNode(i).IsLeaf()) return;
    // Item numbers in the tree of triangles start at 1, triangle numbers at 0.
    for (const QORBVHItem& item : nodes.GetItems(nodes.GetNode(i))) _leafOf[item.number - 1] = i;
  });
}

LazyPieces::~LazyPieces() = default;

// ---- searching and cutting ----

void LazyPieces::SearchOnDemand(int leaf) {
  // The acquire pairs with the release at the end of Search, so whoever sees the flag also sees
  // the contacts, the stretches and the touched marks of the leaf. The second test under the lock
  // keeps a thread that had to wait from searching again.
  if (_leaves[leaf].isDone.load(std::memory_order_acquire)) return;
  const std::lock_guard lock(MutexOf(leaf));
  if (!_leaves[leaf].isDone.load(std::memory_order_relaxed)) Search(leaf);
}

// Expects the mutex of the leaf to be held and the leaf not to be done. Both leaves of a pair may
// be searched at the same time, in which case each computes their common contacts for itself, so
// neither has to wait for the other.
void LazyPieces::Search(int leaf) {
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
      // A finished leaf no longer changes and can be read without its mutex. It has already met
      // this leaf, so its stretch holds their contacts, and a missing stretch means that there are
      // none.
      const auto found = std::ranges::find(known.stretches, leaf, &Leaf::Stretch::leaf);
      if (found != known.stretches.end())
        contacts.insert(contacts.end(), known.contacts.begin() + found->begin,
                        known.contacts.begin() + found->end);
    }
    if (const int end = static_cast<int>(contacts.size()); end > begin)
      result.stretches.push_back({other, begin, end});
  }
  // Only triangles of this leaf are marked. Those of the other leaf are left to its own search, so
  // two threads never write the same mark.
  for (const Contact& contact : contacts)
    for (const int triangle : {contact.first, contact.second})
      if (_leafOf[triangle] == leaf) _isTouched[triangle] = true;
  result.isDone.store(true, std::memory_order_release);
}

// Returns null for a triangle without contacts, which then counts as a single piece with number 0.
// The search ends before the mutex of the triangle is taken, so the two locks are never nested;
// Cut must not call back into the on-demand methods either.
auto LazyPieces::CutOnDemand(int triangle) -> CutTriangle* {
  SearchOnDemand(_leafOf[triangle]);
  if (!_isTouched[triangle]) return nullptr;
  if (!_isCut[triangle].load(std::memory_order_acquire)) {
    const std::lock_guard lock(MutexOf(triangle));
    if (!_isCut[triangle].load(std::memory_order_relaxed)) {
      _cuts[triangle] = Cut(triangle);
      _isCut[triangle].store(true, std::memory_order_release);
    }
  }
  return _cuts[triangle].get();
}

auto LazyPieces::Cut(int triangle) -> std::unique_ptr<CutTriangle> {
  auto cut = std::make_unique<CutTriangle>();
  thread_local std::vector<Contact> contacts;  // for its memory
  contacts.clear();
  // The contacts of the leaf include those of its other triangles, so they are filtered.
  // Neighbours are the triangles that may have an edge in common with a piece, which a contact
  // with a count of 1 does not provide.
  for (const Contact& contact : _leaves[_leafOf[triangle]].contacts) {
    if (!Involves(contact, triangle)) continue;
    contacts.push_back(contact);
    if (contact.count > 1) cut->neighbours.push_back(contact.GetOther(triangle));
    if (contact.IsOverlap()) cut->overlaps.push_back(contact.GetOther(triangle));
  }
  // Triangles on the same mesh edge are neighbours even if the search reports no contact with
  // them. One that is found in both ways is listed twice until SortOnce.
  for (int k = 0; k < 3; ++k)
    ForEachSameEdge(3 * triangle + k, [&](int same) {
      if (same / 3 != triangle) cut->neighbours.push_back(same / 3);
    });
  SortOnce(cut->neighbours);

  // A triangulator keeps working state, so it is never shared between threads. It is built without
  // contacts because those of the triangle are handed over with each call.
  auto& triangulator = _triangulators[QORThreads::GetCurrentThreadId()];
  if (!triangulator) triangulator = std::make_unique<Triangulator>(_mesh, _noContacts, _noSeams);
  triangulator->TriangulateTriangle(triangle, contacts);
  AddPieces(*triangulator, *cut);
  FindHolders(*cut);
  return cut;
}

// Corners of collected pieces are either input points, as numbers from 0 up, or new points, as the
// complement of their index in keys. Both are turned into places in one list of vertices sorted by
// the low x of their boxes, which FindVertex searches.
void LazyPieces::AddPieces(Triangulator& triangulator, CutTriangle& cut) const {
  thread_local std::vector<Piece> pieces;  // all these for their memory
  thread_local std::vector<VertexKey> keys;
  thread_local std::vector<int> inputs, order, places;
  thread_local std::vector<Vertex> vertices;
  pieces.clear(), keys.clear(), inputs.clear(), vertices.clear();
  triangulator.Collect(pieces, keys);

  // The input points follow the new ones.
  const int nbNew = static_cast<int>(keys.size());
  for (const Piece& piece : pieces)
    std::ranges::copy_if(piece.corners, std::back_inserter(inputs), [](int corner) { return corner >= 0; });
  SortOnce(inputs);
  for (const int input : inputs) keys.push_back(VertexKey::OfInput(input));
  for (const VertexKey& key : keys) {
    const auto [x, y, z] = VertexPoint(_mesh, key).Get().GetIntervalCoordinates();
    vertices.push_back({key, QORMathBox({x.lower, y.lower, z.lower}, {x.upper, y.upper, z.upper})});
    // The widest box in x tells FindVertex how far back it has to look.
    cut.width = std::max(cut.width, x.upper - x.lower);
  }
  order.resize(keys.size()), places.resize(keys.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int vertex) { return LowX(vertices[vertex]); });
  cut.vertices.reserve(order.size());
  // Here places maps the index of a key to its position in the sorted list.
  for (const int vertex : order) {
    places[vertex] = static_cast<int>(cut.vertices.size());
    cut.vertices.push_back(vertices[vertex]);
  }

  cut.pieces.reserve(pieces.size()), cut.edges.reserve(3 * pieces.size());
  for (const Piece& piece : pieces) {
    std::array<int, 3> corners;
    for (int k = 0; k < 3; ++k) {
      const int corner = piece.corners[k];
      const auto input = std::ranges::lower_bound(inputs, corner);
      // With 2 new points and the inputs 4 and 9, corner -2 stands for key 1, and corner 9 for key
      // 2 + 1 = 3. The search result is used only for corners that are not negative.
      corners[k] = places[corner < 0 ? ~corner : nbNew + static_cast<int>(input - inputs.begin())];
    }
    for (int k = 0; k < 3; ++k)
      cut.edges.push_back({corners[k], corners[(k + 1) % 3], static_cast<int>(cut.pieces.size())});
    cut.pieces.push_back(corners);
  }
  // Sorting by from, to and piece lets AppendUses find all pieces on a directed edge by binary
  // search.
  std::ranges::sort(cut.edges);
  cut.marks.resize(pieces.size());

  constexpr std::size_t Many = 256;
  if (pieces.size() < Many) return;
  std::vector<QORBVHItem> items(pieces.size());
  // Unlike in the tree of triangles, the item numbers here start at 0 and are the piece numbers
  // themselves.
  for (int piece = 0; piece < std::ssize(items); ++piece) items[piece] = {GetBox(cut, piece), piece};
  cut.tree = zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New(std::move(items), TriangleTree::LeafSize, 0.0, CallingThread));
}

/// Returns the box around a piece in the frame of the tree.
QORPolyBoxf LazyPieces::GetBox(const CutTriangle& cut, int piece) const {
  const auto [a, b, c] = cut.pieces[piece];
  QORMathBox box = cut.vertices[a].box;
  for (const int vertex : {b, c}) {
    box.AddInside(cut.vertices[vertex].box.GetLow());
    box.AddInside(cut.vertices[vertex].box.GetHigh());
  }
  return _tree.ToFrame(box.GetLow(), box.GetHigh());
}

// ---- from piece to piece ----

auto LazyPieces::GetVertex(const Place& place, int corner) const -> Vertex {
  if (const CutTriangle* const cut = GetCut(place.triangle))
    return cut->vertices[cut->pieces[place.piece][corner]];
  const int point = _mesh.corners[place.triangle][corner];
  return {VertexKey::OfInput(point), QORMathBox(_mesh.points[point], _mesh.points[point])};
}

// Without a cut, only triangles on the same mesh edge can share the edge. With a cut, candidates
// come from the holders masks, or from the tree if there are too many neighbours for the masks.
// These filters may let too many through, as AppendUses checks the actual vertices.
void LazyPieces::FindOthersOnEdge(const Place& place, int edge, std::vector<EdgeUse>& others) {
  others.clear();
  const int triangle = place.triangle;
  const CutTriangle* const cut = CutOnDemand(triangle);
  const Vertex p = GetVertex(place, edge), q = GetVertex(place, (edge + 1) % 3);
  if (!cut)
    return ForEachSameEdge(3 * triangle + edge, [&](int same) {
      if (same / 3 != triangle) AppendUses(same / 3, p, q, others);
    });
  AppendUses(triangle, p, q, others);
  // This must come before other triangles are added, since only the piece number is compared and
  // their pieces may have the same one.
  std::erase_if(others, [&](const EdgeUse& use) { return use.place.piece == place.piece; });
  if (!cut->holders.empty()) {
    const std::array<int, 3>& corners = cut->pieces[place.piece];
    // Each set bit is a neighbour that may hold both ends. Masks 0110 and 1100 leave 0100, which
    // is neighbour 2, and each round clears the lowest bit.
    for (std::uint64_t both = cut->holders[corners[edge]] & cut->holders[corners[(edge + 1) % 3]]; both != 0;
         both &= both - 1)
      AppendUses(cut->neighbours[std::countr_zero(both)], p, q, others);
    return;
  }
  QORMathBox box = p.box;
  box.AddInside(q.box.GetLow());
  box.AddInside(q.box.GetHigh());
  VisitItems(_tree.GetRoot()->GetTree(), _tree.ToFrame(box.GetLow(), box.GetHigh()), [&](int number) {
    const int other = number - 1;
    if (other != triangle && MayHold(other, p) && MayHold(other, q)) AppendUses(other, p, q, others);
    return false;
  });
}

void LazyPieces::FindHolders(CutTriangle& cut) const {
  // A mask has 64 bits, one per neighbour. Beyond that the holders stay empty, which
  // FindOthersOnEdge takes as the sign to use the tree.
  if (cut.neighbours.size() > 64) return;
  cut.holders.resize(cut.vertices.size());
  for (std::size_t i = 0; i < cut.neighbours.size(); ++i)
    for (std::size_t vertex = 0; vertex < cut.vertices.size(); ++vertex)
      cut.holders[vertex] |= std::uint64_t{MayHold(cut.neighbours[i], cut.vertices[vertex])} << i;
}

// A quick test that may say true for a vertex off the triangle, but false only if the box of the
// vertex is clearly apart from the bounds or the plane of the triangle.
bool LazyPieces::MayHold(int triangle, const Vertex& vertex) const {
  const QORMathPoint &a = _mesh.Corner(triangle, 0), &b = _mesh.Corner(triangle, 1),
                     &c = _mesh.Corner(triangle, 2), &low = vertex.box.GetLow(), &high = vertex.box.GetHigh();
  // Above the rounding errors of coordinates.
  const double slack = 8 * DBL_EPSILON * _size;
  for (int axis = 0; axis < 3; ++axis)
    if (high[axis] < std::min({a[axis], b[axis], c[axis]}) - slack ||
        low[axis] > std::max({a[axis], b[axis], c[axis]}) + slack)
      return false;
  // Going from the low corner to any other point of the box changes the product with the normal by
  // at most the sum in the loop. For the corners (0,0,0), (1,1,0) and (0,0,1) the normal is
  // (1,-1,0). The point (0.8,0.2,0.5) lies within the bounds but gives 0.6, far above a reach of
  // about 3e-14.
  const QORMathVector ab = b - a, ac = c - a, normal = ab ^ ac;
  double reach = 8 * slack * std::max(ab.SquareNorm(), ac.SquareNorm());
  for (int axis = 0; axis < 3; ++axis) reach += std::fabs(normal[axis]) * (high[axis] - low[axis]);
  return !(std::fabs(normal * (low - a)) > reach);  // true, too, where numbers are too large
}

// Adds each piece of the triangle that has an edge between p and q, in either direction. The
// triangle is cut if needed, so this must not run under one of the mutexes.
void LazyPieces::AppendUses(int triangle, const Vertex& p, const Vertex& q, std::vector<EdgeUse>& uses) {
  const CutTriangle* const cut = CutOnDemand(triangle);
  if (!cut) {
    // An uncut triangle has only its input points as vertices, so an edge with a new point at
    // either end cannot be one of its edges.
    if (p.key.kind != VertexKey::Input || q.key.kind != VertexKey::Input) return;
    const int from = p.key.elements[0], to = q.key.elements[0];
    for (int k = 0; k < 3; ++k) {
      const int a = _mesh.corners[triangle][k], b = _mesh.corners[triangle][(k + 1) % 3];
      if ((a == from && b == to) || (a == to && b == from)) uses.push_back({{triangle, 0}, k, a == from});
    }
    return;
  }
  const int from = FindVertex(*cut, p), to = from < 0 ? -1 : FindVertex(*cut, q);
  if (to < 0) return;
  for (const bool isForward : {true, false}) {
    const int a = isForward ? from : to, b = isForward ? to : from;
    for (auto edge = std::ranges::lower_bound(cut->edges, CutTriangle::Edge{a, b, 0});
         edge != cut->edges.end() && edge->from == a && edge->to == b; ++edge) {
      const std::array<int, 3>& corners = cut->pieces[edge->piece];
      // The number of an edge in a piece is that of the corner where it starts.
      uses.push_back({{triangle, edge->piece}, corners[0] == a ? 0 : corners[1] == a ? 1 : 2, isForward});
    }
  }
}

// Only boxes that can overlap in x are looked at. With a width of 0.2 and a vertex from 5 to 5.1,
// the search starts at a low x of 4.7998, as a box that starts lower ends before 5, and it stops
// at the first low x above 5.1. Equal keys are tried first because they need no exact arithmetic.
// Returns -1 if the point is not a vertex of the cut.
int LazyPieces::FindVertex(const CutTriangle& cut, const Vertex& vertex) const {
  const auto begin = std::ranges::lower_bound(cut.vertices, LowX(vertex) - 1.001 * cut.width, {}, LowX);
  const auto end = std::find_if(begin, cut.vertices.end(),
                                [&](const Vertex& v) { return LowX(v) > vertex.box.GetHigh().x; });
  auto found = std::find_if(begin, end, [&](const Vertex& v) { return v.key == vertex.key; });
  // A point in which many elements meet may have another key here.
  if (found == end)
    found = std::find_if(begin, end, [&](const Vertex& v) {
      return v.box.IsIntersecting(vertex.box) &&
             Exact::Compare(VertexPoint(_mesh, v.key), VertexPoint(_mesh, vertex.key)) == 0;
    });
  return found == end ? -1 : static_cast<int>(found - cut.vertices.begin());
}

// Returns -1 if no piece is crossed. For an uncut triangle the answer is piece 0 without a test,
// so the caller has to know that the line meets the triangle. The boxes are compared first to
// spare most exact tests.
int LazyPieces::FindPieceOn(const VerticalLine& line, const CutTriangle* cut) const {
  if (!cut) return 0;
  const QORPolyBoxf column = line.GetColumn();
  int found = -1;
  const auto visit = [&](int piece) {
    const auto [a, b, c] = cut->pieces[piece];
    if (column.IsIntersecting(GetBox(*cut, piece)) &&
        line.CrossesTriangle(VertexPoint(_mesh, cut->vertices[a].key),
                             VertexPoint(_mesh, cut->vertices[b].key),
                             VertexPoint(_mesh, cut->vertices[c].key)))
      found = piece;
    return found >= 0;
  };
  if (cut->tree) {
    VisitItems(*cut->tree, column, visit);
  } else {
    for (int piece = 0; piece < std::ssize(cut->pieces) && !visit(piece); ++piece) {
    }
  }
  return found;
}

// ---- contacts ----

std::vector<Contact> LazyPieces::CollectContacts(const std::vector<char>& isMarked, ThreadMode mode) {
  constexpr std::size_t Grain = 64;
  const QORBVHTree& nodes = _tree.GetRoot()->GetTree();
  std::vector<std::vector<Contact>> parts(_leaves.size() / Grain + 1);
  const auto collect = [&](int leaf, std::vector<Contact>& part) {
    const QORBVHNodeConst& node = nodes.GetNode(leaf);
    const auto isItemMarked = [&](const QORBVHItem& item) { return isMarked[item.number - 1]; };
    if (!node.IsLeaf() || std::ranges::none_of(nodes.GetItems(node), isItemMarked)) return;
    SearchOnDemand(leaf);
    const std::ptrdiff_t first = std::ssize(part);
    // A contact is taken only from the leaf of its first triangle, so one that two leaves hold is
    // collected once. This also allows leaves without marked triangles to be skipped unsearched.
    for (const Contact& contact : _leaves[leaf].contacts)  // those between two leaves are in both
      if (_leafOf[contact.first] == leaf && isMarked[contact.first] && isMarked[contact.second])
        part.push_back(contact);
    // The order within a leaf can depend on which of two leaves was searched first, so it is fixed
    // here by the triangle numbers.
    std::sort(part.begin() + first, part.end(), [](const Contact& a, const Contact& b) {
      return std::pair(a.first, a.second) < std::pair(b.first, b.second);
    });
  };
  ForEachRange(
      _leaves.size(), Grain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t leaf = begin; leaf < end; ++leaf)
          collect(static_cast<int>(leaf), parts[begin / Grain]);
      },
      mode);
  std::vector<Contact> all;
  // Each range of leaves fills its own part, and joining the parts by leaf number keeps the result
  // independent of the timing of threads.
  for (const std::vector<Contact>& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

}  // namespace Poly::MeshArrangement
