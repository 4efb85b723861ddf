/*
 * Pairs up the triangles of one face across its plain bars, those that no other part of the
 * overlay shares. A bar counts as shared if it carries segments or lies on an edge of the face.
 * Each remaining bar with two triangles that run along it in opposite ways links their sides in
 * one table, which the sheets are later built from. A plain bar with a single triangle is noted as
 * a border without an edge.
 */
#include "PolyOverlayPlainBars.h"

#include <algorithm>
#include <atomic>

#include "PolyBarTriangles.h"
#include "PolyLargeArray.h"
#include "PolyOverlayRecords.h"
#include "QORIPolyCurve.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyEdge.h"
#include "QORPolyFace.h"
#include "QORPolyFacePlaces.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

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
  // The binary search in Build relies on this order.
  std::sort(bars.begin(), bars.end());
  return bars;
}

}  // namespace

void PlainBars::Build(const QORPolyOverlayFace& face) {
  const QORPolyMeshImpl& mesh = *face.mesh;
  const std::vector<bool> sharedVertices = FlagSharedVertices(face);
  const std::vector<std::pair<int, int>> barsOnEdges = ListBarsOnEdges(face);
  // The flags come first since they are cheap and rule out bars without a look at the records. The
  // smaller vertex must be passed first, or the bar is not found in the list.
  const auto isShared = [&](int a, int b) {
    if (!sharedVertices[a] || !sharedVertices[b]) return false;
    const QORPolyOverlayBar* const bar = face.GetBar(a, b);
    return (bar && bar->segments) || std::ranges::binary_search(barsOnEdges, std::pair(a, b));
  };
  const Poly::ThreadMode mode = face.GetOverlay().GetThreadMode();
  const Poly::TriangleList corners = Poly::ReadCorners(mesh);
  _across = Poly::LargeArray<int>(3 * corners.size(), mode);
  // Bars may be visited by several threads at once, so the flag is atomic. The table needs no
  // lock, as a side belongs to one bar only.
  std::atomic<bool> hasBorderWithoutEdge = false;
  const auto pairSides = [&](int low, int high, Poly::BarTriangles::Sides sides) {
    if (isShared(low, high)) return;
    if (sides.size() == 1) hasBorderWithoutEdge = true;
    // Three or more triangles on a bar, or two that run the same way along it, have no clear
    // neighbour and stay apart.
    if (sides.size() != 2 || sides[0].isForward == sides[1].isForward) return;
    // A side has the index 3 * triangle + corner: corner 2 of triangle 5 is 17 and corner 0 of
    // triangle 8 is 24, so entry 17 gets 24 and entry 24 gets 17.
    const int first = 3 * sides[0].triangle + sides[0].corner,
              second = 3 * sides[1].triangle + sides[1].corner;
    _across[first] = second;
    _across[second] = first;
  };
  Poly::BarTriangles(corners, mesh.GetMaxVertexIndex(), nullptr, mode).ForEachBar(pairSides, mode);
  _hasBorderWithoutEdge = hasBorderWithoutEdge;
}

}  // namespace PolyOverlay
