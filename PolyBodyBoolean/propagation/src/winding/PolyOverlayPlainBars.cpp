#include "PolyOverlayPlainBars.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <optional>
#include <span>

#include "PolyForEachRange.h"
#include "PolyLargeArray.h"
#include "PolyOverlayRecords.h"
#include "QORIPolyCurve.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyEdge.h"
#include "QORPolyFace.h"
#include "QORPolyFacePlaces.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

constexpr std::size_t VerticesPerTask = 4096;

/// An edge of a triangle, filed under its smaller vertex.
struct HalfBar {
  int largerVertex;
  int side;     ///< 3 * triangle + edge
  bool isDown;  ///< the edge begins at the larger vertex
};

/// Returns the corners of all triangles by 3 * triangle + corner, with zeros for those that were removed.
std::vector<int> ReadCorners(const QORPolyMeshImpl& mesh, Poly::ThreadMode mode) {
  std::vector<int> corners = Poly::LargeArray<int>(3 * (mesh.GetMaxTriangleIndex() + std::size_t{1}), mode);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh))
    mesh.GetTriangle(triangle, &corners[3 * triangle]);
  return corners;
}

/// Flags the vertices that have a tip or lie on a border cell. Only a bar between two of them can be shared.
std::vector<bool> FlagSharedVertices(const QORPolyOverlayFace& face) {
  std::vector<bool> shared(face.mesh->GetMaxVertexIndex() + 1);
  face.tips.ForEach([&](int vertex, const QORPolyOverlayTip*) { shared[vertex] = true; });
  if (face.vertexCells && !face.vertexCells->IsEmpty())
    for (int vertex = 1; vertex < static_cast<int>(shared.size()); ++vertex)
      if (face.vertexCells->Find(vertex)) shared[vertex] = true;
  return shared;
}

/// Lists the bars on the edges of a face in ascending order, each with its smaller vertex first.
std::vector<std::pair<int, int>> ListBarsOnEdges(const QORPolyOverlayFace& face) {
  std::vector<std::pair<int, int>> bars;
  for (const QORPolyEdge* const edge : face.GetPolyFace()->GetEdges()) {
    if (!face.operand->FindEdge(edge)) continue;
    for (const auto& use : edge->GetUses()) {
      const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
      if (!line || use.face != face.GetPolyFace()) continue;
      int previous = line->IsClosed() ? line->GetSurfaceVertex(line->GetLastVertex()) : 0;
      for (const int row : QORPolyCurveVertexIterator(*line)) {
        const int vertex = line->GetSurfaceVertex(row);
        if (previous) bars.push_back(std::minmax(previous, vertex));
        previous = vertex;
      }
    }
  }
  std::sort(bars.begin(), bars.end());
  return bars;
}

/// The half bars of all vertices, sorted by counting. It leaves a frozen mesh as small as it is.
class SortedHalfBars {
 public:
  SortedHalfBars(const QORPolyMeshImpl& mesh, Poly::ThreadMode mode) : _start(mesh.GetMaxVertexIndex() + 2) {
    const std::vector<int> corners = ReadCorners(mesh, mode);
    const int nbSides = static_cast<int>(corners.size());
    const auto nextOf = [&](int side) { return corners[side % 3 == 2 ? side - 2 : side + 1]; };
    for (int side = 0; side < nbSides; ++side) ++_start[std::min(corners[side], nextOf(side))];
    std::partial_sum(_start.begin(), _start.end(), _start.begin());
    _halves = Poly::LargeArray<HalfBar>(nbSides, mode);
    for (int side = 0; side < nbSides; ++side) {
      const int a = corners[side], b = nextOf(side);
      _halves[--_start[std::min(a, b)]] = {std::max(a, b), side, a > b};
    }
  }

  std::span<HalfBar> Get(int vertex) {
    return std::span(_halves).subspan(_start[vertex], _start[vertex + 1] - _start[vertex]);
  }

 private:
  std::vector<int> _start;
  std::vector<HalfBar> _halves;
};

/// Reads those of one vertex from the neighbourhood that an editable mesh keeps.
void ReadHalfBars(const QORPolyMeshImpl& mesh, int vertex, std::vector<HalfBar>& bars) {
  thread_local QORRawCollint triangles;
  bars.clear();
  mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
  for (const int triangle : triangles) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    for (int edge = 0; edge < 3; ++edge) {
      const int a = corners[edge], b = corners[edge == 2 ? 0 : edge + 1];
      if (std::min(a, b) == vertex) bars.push_back({std::max(a, b), 3 * triangle + edge, a > b});
    }
  }
}

}  // namespace

void PlainBars::Build(const QORPolyOverlayFace& face) {
  const Poly::ThreadMode mode = face.GetOverlay().GetThreadMode();
  const QORPolyMeshImpl& mesh = *face.mesh;
  std::optional<SortedHalfBars> sorted;
  if (mesh.IsFrozen()) sorted.emplace(mesh, mode);

  const std::vector<bool> sharedVertices = FlagSharedVertices(face);
  const std::vector<std::pair<int, int>> barsOnEdges = ListBarsOnEdges(face);
  const auto isShared = [&](int a, int b) {
    if (!sharedVertices[a] || !sharedVertices[b]) return false;
    const QORPolyOverlayBar* const bar = face.GetBar(a, b);
    return (bar && bar->segments) || std::ranges::binary_search(barsOnEdges, std::pair(a, b));
  };
  _across = Poly::LargeArray<int>(3 * (mesh.GetMaxTriangleIndex() + std::size_t{1}), mode);
  std::atomic<bool> hasBorderWithoutEdge = false;
  const auto pairBarsAt = [&](int vertex, std::span<HalfBar> halves) {
    std::sort(halves.begin(), halves.end(),
              [](const HalfBar& p, const HalfBar& q) { return p.largerVertex < q.largerVertex; });
    for (auto bar = halves.begin(), next = bar; bar != halves.end(); bar = next) {
      while (next != halves.end() && next->largerVertex == bar->largerVertex) ++next;
      if (isShared(vertex, bar->largerVertex)) continue;
      if (next - bar == 1) hasBorderWithoutEdge = true;
      if (next - bar != 2 || bar[0].isDown == bar[1].isDown) continue;
      _across[bar[0].side] = bar[1].side;
      _across[bar[1].side] = bar[0].side;
    }
  };
  const auto pairBars = [&](std::size_t first, std::size_t end, unsigned) {
    std::vector<HalfBar> own;
    for (int vertex = static_cast<int>(first) + 1; vertex <= static_cast<int>(end); ++vertex) {
      if (!sorted) ReadHalfBars(mesh, vertex, own);
      pairBarsAt(vertex, sorted ? sorted->Get(vertex) : std::span(own));
    }
  };
  Poly::ForEachRange(mesh.GetMaxVertexIndex(), VerticesPerTask, pairBars, mode);
  _hasBorderWithoutEdge = hasBorderWithoutEdge;
}

}  // namespace PolyOverlay
