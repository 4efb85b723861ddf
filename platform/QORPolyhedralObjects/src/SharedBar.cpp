/*
 * Finds the meshes, edges and lines that share one bar and splits it in all of them together. Find
 * enters the first mesh or edge, and Complete goes on from meshes to edges and from edges to the
 * meshes under their lines until nothing new turns up. Split works from these lists, so it needs a
 * Find that returned true; a failed one leaves them partly filled.
 */
#include "SharedBar.h"

#include <algorithm>

#include "BodySurgery.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMeshQueries.h"
#include "SharedPoint.h"

using namespace Poly::Bodies;

bool SharedBar::Find(QORPolyMeshImpl& mesh, int a, int b) { return Add(&mesh, a, b) && Complete(); }
bool SharedBar::Find(QORPolyEdge& edge, int a, int b) { return Add(OnEdge{&edge, a, b}) && Complete(); }

bool SharedBar::Complete() {
  // Add appends to bars during this loop, so it goes by index and also visits the meshes found on
  // the way.
  for (std::size_t i = 0; i < bars.size(); ++i)
    for (const QORPolyFacePlaces* const places : BodySurgery::GetPlaces(*bars[i].mesh)) {
      OnEdge on;
      if (Poly::IsBarOnAnEdge(*places, bars[i].a, bars[i].b, on.edge, on.a, on.b) && !Add(on)) return false;
    }
  return true;
}

bool SharedBar::HasTriangles() const {
  QORRawCollint triangles;
  return std::ranges::all_of(bars, [&](const InMesh& bar) {
    bar.mesh->GetTriangleNeighborsOfBar(bar.a, bar.b, triangles);
    return !triangles.IsEmpty();
  });
}

SharedBar::InMesh* SharedBar::FindBar(const QORIPolySurface* mesh, int a, int b) {
  // The ends match in either order: a bar from 3 to 7 is also the one from 7 to 3.
  for (InMesh& bar : bars)
    if (bar.mesh == mesh && std::minmax(bar.a, bar.b) == std::minmax(a, b)) return &bar;
  return nullptr;
}

bool SharedBar::Add(QORIPolySurface* surface, int a, int b) {
  if (FindBar(surface, a, b)) return true;
  // The cast below relies on this test.
  if (!Poly::IsEditable(surface)) return false;
  auto* const mesh = static_cast<QORPolyMeshImpl*>(surface);
  bars.push_back({mesh, a, b});
  return a != b && mesh->IsLiving(a) && mesh->IsLiving(b);
}

bool SharedBar::Add(const OnEdge& on) {
  for (const OnEdge& known : edges)
    if (known.edge == on.edge && std::minmax(known.a, known.b) == std::minmax(on.a, on.b)) return true;
  edges.push_back(on);
  // Other curves than lines have vertices of their own and stay as they are.
  for (const QORPolyEdge::Use& use : on.edge->GetUses()) {
    auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
    if (!line) continue;
    if (!line->IsBar(on.a, on.b) && !line->IsBar(on.b, on.a)) return false;
    if (!Add(line->GetSurface(), line->GetSurfaceVertex(on.a), line->GetSurfaceVertex(on.b))) return false;
    lines.push_back({line, on.a, on.b});
  }
  return true;
}

void SharedBar::SplitLine(OnLine& on) {
  QORPolySurfaceVertexLine& line = *on.line;
  // The bar is looked up by the line's ends, so this comes before the line changes, and bar.middle
  // must be set by then.
  const InMesh& bar = *FindBar(line.GetSurface(), line.GetSurfaceVertex(on.a), line.GetSurfaceVertex(on.b));
  on.middle = line.InsertSurfaceVertex(bar.middle, line.GetNextVertex(on.a));
  for (const auto& layer : line.GetLayers()) layer->SplitBar(on.a, on.b, on.middle);
}

HRESULT SharedBar::Split(const QORMathPoint& position, bool cutsTriangles) {
  // Lines hear of the split before any mesh or line changes. on.a must come first along the line,
  // because SplitLine inserts the new vertex in front of the one after on.a.
  for (OnLine& on : lines) {
    if (!on.line->IsBar(on.a, on.b)) std::swap(on.a, on.b);  // curves hear of it in their own direction
    BodySurgery::Tell(*on.line, &QORIPolyCurveObserver::PrepareToSplitBar, on.a, on.b);
  }
  std::vector<std::vector<QORPolyMeshImpl::Halves>> cuts;
  for (InMesh& bar : bars) {
    bar.middle = bar.mesh->NewVertex(position);
    for (const auto& layer : bar.mesh->GetLayers()) layer->SplitBar(bar.a, bar.b, bar.middle);
    if (cutsTriangles) cuts.push_back(bar.mesh->CutTriangles(bar.a, bar.b, bar.middle));
  }
  for (OnLine& on : lines) SplitLine(on);

  // Observers hear of it only now, when the body is whole again.
  HRESULT result = S_OK;
  const auto tell = [&result](const InMesh& bar, auto event, auto... numbers) {
    result = FirstFailure(result, BodySurgery::Tell(*bar.mesh, event, numbers...));
  };
  for (const InMesh& bar : bars) tell(bar, &QORIPolyMeshObserver::ReactToAddVertex, bar.middle);
  for (const OnLine& on : lines)
    BodySurgery::Tell(*on.line, &QORIPolyCurveObserver::ReactToSplitBar, on.a, on.b, on.middle);
  // cuts runs parallel to bars and is empty unless triangles were cut; without cuts, mesh
  // observers hear only of the new vertex.
  for (std::size_t i = 0; i < cuts.size(); ++i) {
    tell(bars[i], &QORIPolyMeshObserver::ReactToSplitBar, bars[i].a, bars[i].b, bars[i].middle);
    for (const QORPolyMeshImpl::Halves& cut : cuts[i])
      tell(bars[i], &QORIPolyMeshObserver::ReactToSplitTriangle, cut.triangle, cut.first, cut.second);
  }

  const auto positionOf = [](const InMesh& bar) { return bar.mesh->_positions[bar.middle - 1]; };
  // An observer may have moved the new vertex in one of the meshes. The position in the first mesh
  // then counts for all.
  const QORMathPoint last = positionOf(bars.front());
  if (std::ranges::any_of(bars, [&](const InMesh& bar) { return positionOf(bar) != last; }))
    result = FirstFailure(result, SharedPoint(*bars.front().mesh, bars.front().middle).MoveTo(last));
  return result;
}
