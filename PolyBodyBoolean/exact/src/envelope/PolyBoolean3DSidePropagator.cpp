#include "PolyBoolean3DSidePropagator.h"

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementLazyTriangulator.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementVertexPoint.h"

namespace Poly::Boolean3D {

/// A triangle on an edge.
struct SidePropagator::EdgeUse {
  int triangle;
  int apex;        ///< the vertex off the edge
  bool isForward;  ///< whether the triangle runs along the edge, not against it
};

SidePropagator::SidePropagator(const MeshArrangement::MeshAccess& mesh, ArrangementMesh& pieces,
                               MeshArrangement::LazyTriangulator& triangulator, ThreadMode mode)
    : _triangulator(triangulator),
      _mesh(mesh),
      _pieces(pieces),
      _isShellReached(LargeArray<char>(mesh.Size() + std::size_t{1}, mode)) {
  FindShells(mode);
}

void SidePropagator::FindShells(ThreadMode mode) {
  DisjointSets shells(_mesh.Size() + 1);
  const auto uniteAround = [&](std::size_t begin, std::size_t end, unsigned) {
    std::vector<std::pair<int, int>> edges;  // to a vertex, of a triangle
    for (int from = static_cast<int>(begin); from < static_cast<int>(end); ++from) {
      edges.clear();
      _pieces.ForEachFacet(from, [&](int triangle, const std::array<int, 3>& corners) {
        for (const int to : corners)
          if (to > from) edges.emplace_back(to, triangle);
      });
      std::sort(edges.begin(), edges.end());
      for (std::size_t i = 1; i < edges.size(); ++i)
        if (edges[i - 1].first == edges[i].first) shells.Unite(edges[i - 1].second, edges[i].second);
    }
  };
  ForEachRange(_mesh.points.size() + 1, IndexGrain, uniteAround, mode);
  _shells = shells.FindAll();
}

void SidePropagator::PropagateOnBoundary(int triangle, Side side) {
  Items left;
  Reach(triangle, side, PropagationItem::NoEdge, left);
  if (!left.empty()) RunQueue(std::move(left));
}

/// The last item comes first: what is around it is still in the cache.
void SidePropagator::GoOneStep(Items& left) {
  const PropagationItem item = left.back();
  left.pop_back();
  for (int edge = 0; edge < 3; ++edge)
    if (edge != item.edge) PropagateSideAroundEdge(item.triangle, edge, Side(item.side), left);
}

void SidePropagator::PropagateSideAroundEdge(int triangle, int edge, Side side, Items& found) {
  const std::array<int, 3> corners = _pieces.GetCorners(triangle);
  const int a = corners[edge], b = corners[(edge + 1) % 3];
  // Many hidden triangles may lie a rounding error beside the edge. Cutting one costs far more than the proof
  // that it does not hold the edge.
  _triangulator.ForEachHolderOfEdge(triangle, edge, [&](int holder) {
    if (IsGroupRequested(holder) || (IsInPlane(a, holder) && IsInPlane(b, holder))) RequestGroup(holder);
  });
  PushMeshNeighbour(FindNextTriangleAroundEdge(triangle, a, b, side), a, b, side, found);
}

/// For a triangle of the base.
bool SidePropagator::IsInPlane(int vertex, int triangle) const {
  using MeshArrangement::VertexKey;
  const VertexKey key = _pieces.GetVertexKey(vertex);
  const auto hasCorners = [&](int i, int j) {
    const std::array<int, 3>& corners = _mesh.corners[triangle - 1];
    return std::ranges::count(corners, key.elements[i]) + std::ranges::count(corners, key.elements[j]) == 2;
  };
  // Most keys name the triangle or one of its edges.
  if (key.kind == VertexKey::ThreeTriangles && std::ranges::count(key.elements, triangle - 1) > 0)
    return true;
  if (key.kind == VertexKey::EdgeAndTriangle && (key.elements[2] == triangle - 1 || hasCorners(0, 1)))
    return true;
  if (key.kind == VertexKey::TwoEdges && (hasCorners(0, 1) || hasCorners(2, 3))) return true;
  return MeshArrangement::GetSide(_mesh, triangle - 1, MeshArrangement::VertexPoint(_mesh, key)) == 0;
}

/// Returns the triangle whose side looks at this one around the edge from a to b, with nothing between them.
/// Where a triangle ends alone, that is its own other side.
int SidePropagator::FindNextTriangleAroundEdge(int triangle, int a, int b, Side side) const {
  const EdgeUse self{triangle, 0, true};
  EdgeUse next = self;
  _pieces.ForEachFacetOfBar(a, b, [&](int other) {
    if (other == triangle || !_pieces.IsLive(other)) return;
    const std::array<int, 3> corners = _pieces.GetCorners(other);
    const int from = static_cast<int>(std::ranges::find(corners, a) - corners.begin());
    const bool isForward = corners[(from + 1) % 3] == b;
    const EdgeUse use{other, corners[(from + (isForward ? 2 : 1)) % 3], isForward};
    // Seen from the end of the edge, the front of a triangle that runs along it looks counter-clockwise.
    if (next.triangle == triangle || (side == Front ? IsBefore(self, use, next) : IsBefore(self, next, use)))
      next = use;
  });
  return next.triangle;
}

/// Marks the side of a triangle that looks at the side of another one around the edge from a to b.
void SidePropagator::PushMeshNeighbour(int triangle, int a, int b, Side side, Items& found) {
  const std::array<int, 3> corners = _pieces.GetCorners(triangle);
  for (int edge = 0; edge < 3; ++edge) {
    const int from = corners[edge], to = corners[(edge + 1) % 3];
    if (from == a && to == b) return Reach(triangle, Opposite(side), edge, found);
    if (from == b && to == a) return Reach(triangle, side, edge, found);
  }
  ThrowExceptionHR(E_FAIL);
}

void SidePropagator::Reach(int triangle, Side side, int edge, Items& found) {
  if (IsReached(triangle, side)) return;
  const std::atomic_ref sides(_pieces.GetSideByte(triangle));
  if (sides.fetch_or(side, std::memory_order_relaxed) & side) return;
  std::atomic_ref(_isShellReached[_shells[_pieces.GetBaseTriangle(triangle)]])
      .store(true, std::memory_order_relaxed);
  found.push_back({triangle, static_cast<std::uint8_t>(edge), static_cast<std::uint8_t>(side)});
}

/// Returns true if a comes before b when one turns around their edge, counter-clockwise, from `from` on.
bool SidePropagator::IsBefore(const EdgeUse& from, const EdgeUse& a, const EdgeUse& b) const {
  const int halfOfA = GetTurn(from, a), halfOfB = GetTurn(from, b);
  return halfOfA != halfOfB ? halfOfA > halfOfB : GetTurn(a, b) > 0;
}

/// Returns +1 if it is less than half a turn from a to b, -1 if it is more, and 0 for exactly half a turn.
int SidePropagator::GetTurn(const EdgeUse& a, const EdgeUse& b) const {
  const int triangle = _pieces.GetBaseTriangle(a.triangle);
  if (triangle == _pieces.GetBaseTriangle(b.triangle)) return 0;
  const MeshArrangement::VertexPoint apex(_mesh, _pieces.GetVertexKey(b.apex));
  const int side = MeshArrangement::GetSide(_mesh, triangle - 1, apex);
  return a.isForward ? side : -side;
}

}  // namespace Poly::Boolean3D
