#include "PolyOverlayPlainBars.h"

#include <algorithm>
#include <atomic>
#include <numeric>

#include "PolyForEachRange.h"
#include "PolyLargeArray.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayRecords.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyFacePlaces.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {
namespace {

constexpr std::size_t VerticesPerTask = 4096;

/// An edge of a triangle, filed under its smaller vertex.
struct HalfBar {
  int largerVertex;
  int side;  ///< 3 * triangle + edge
};

/// Returns the corners of all triangles by 3 * triangle + corner, with zeros for those that were removed.
std::vector<int> ReadCorners(const QORPolyMeshImpl& mesh, Poly::ThreadMode mode) {
  std::vector<int> corners = Poly::LargeArray<int>(3 * (mesh.GetMaxTriangleIndex() + std::size_t{1}), mode);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh))
    mesh.GetTriangle(triangle, &corners[3 * triangle]);
  return corners;
}

int NextSide(int side) { return side % 3 == 2 ? side - 2 : side + 1; }

/// Flags the vertices that have a tip or lie on a border cell. Only a bar between two of them can be shared.
std::vector<bool> FlagSharedVertices(const QORPolyOverlayFace& face) {
  std::vector<bool> shared(face.mesh->GetMaxVertexIndex() + 1);
  face.tips.ForEach([&](int vertex, const QORPolyOverlayTip*) { shared[vertex] = true; });
  if (face.vertexCells && !face.vertexCells->IsEmpty())
    for (int vertex = 1; vertex < static_cast<int>(shared.size()); ++vertex)
      if (face.vertexCells->Find(vertex)) shared[vertex] = true;
  return shared;
}

bool IsShared(const QORPolyOverlayFace& face, int a, int b) {
  const QORPolyOverlayBar* const bar = face.GetBar(a, b);
  return (bar && bar->segments) || GetOverlayCellOfBar(&face, a, b) != &face;
}

}  // namespace

void PlainBars::Build(const QORPolyOverlayFace& face) {
  const Poly::ThreadMode mode = face.GetOverlay().GetThreadMode();
  const std::vector<int> corners = ReadCorners(*face.mesh, mode);
  const int nbSides = static_cast<int>(corners.size());
  const int maxVertex = face.mesh->GetMaxVertexIndex();

  // A counting sort. Afterwards those of vertex v stand from start[v] to start[v + 1].
  std::vector<int> start(maxVertex + 2);
  for (int side = 0; side < nbSides; ++side) ++start[std::min(corners[side], corners[NextSide(side)])];
  std::partial_sum(start.begin(), start.end(), start.begin());
  std::vector<HalfBar> halves = Poly::LargeArray<HalfBar>(nbSides, mode);
  for (int side = 0; side < nbSides; ++side) {
    const int a = corners[side], b = corners[NextSide(side)];
    halves[--start[std::min(a, b)]] = {std::max(a, b), side};
  }

  const std::vector<bool> shared = FlagSharedVertices(face);
  _across = Poly::LargeArray<int>(nbSides, mode);
  std::atomic<bool> hasBorderWithoutEdge = false;
  const auto pairBarsAt = [&](int vertex) {
    HalfBar* const end = halves.data() + start[vertex + 1];
    HalfBar* bar = halves.data() + start[vertex];
    std::sort(bar, end, [](const HalfBar& p, const HalfBar& q) { return p.largerVertex < q.largerVertex; });
    for (HalfBar* next = bar; bar != end; bar = next) {
      while (next != end && next->largerVertex == bar->largerVertex) ++next;
      if (shared[vertex] && shared[bar->largerVertex] && IsShared(face, vertex, bar->largerVertex)) continue;
      if (next - bar == 1) hasBorderWithoutEdge = true;
      if (next - bar != 2 || corners[bar[0].side] == corners[bar[1].side]) continue;
      _across[bar[0].side] = bar[1].side;
      _across[bar[1].side] = bar[0].side;
    }
  };
  const auto pairBars = [&](std::size_t first, std::size_t end, unsigned) {
    for (std::size_t i = first; i < end; ++i) pairBarsAt(static_cast<int>(i) + 1);
  };
  Poly::ForEachRange(maxVertex, VerticesPerTask, pairBars, mode);
  _hasBorderWithoutEdge = hasBorderWithoutEdge;
}

}  // namespace PolyOverlay
