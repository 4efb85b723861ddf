#include "SharedBar.h"

#include <algorithm>

#include "QORPolyCellQueries.h"
#include "QORPolyFace.h"
#include "QORPolyMeshQueries.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

bool Follows(const QORIPolyCurve& curve, int from, int to) {
  const int next = curve.GetNextVertex(from);
  return next ? next == to : curve.IsClosed() && to == curve.GetFirstVertex();
}

}  // namespace

std::vector<const QORPolyFacePlaces*> SharedBar::GetPlaces(const QORIPolyMesh& mesh) {
  std::vector<const QORPolyFacePlaces*> places;
  for (const auto& layer : mesh.GetLayers())
    if (layer->GetClassId() == QORPolyFacePlaces::ClassId)
      places.push_back(static_cast<const QORPolyFacePlaces*>(layer.get()));
  return places;
}

bool SharedBar::Find(QORPolyMeshImpl& mesh, int a, int b) {
  if (!Add(&mesh, a, b)) return false;
  for (std::size_t i = 0; i < bars.size(); ++i)
    for (const QORPolyFacePlaces* const places : GetPlaces(*bars[i].mesh)) {
      OnEdge on;
      if (!Poly::IsBarOnAnEdge(*places, bars[i].a, bars[i].b, on.edge, on.from, on.to)) continue;
      if (!Follows(*Poly::GetCurve(on.edge, places->_face), on.from, on.to)) std::swap(on.from, on.to);
      if (!Add(on)) return false;
    }
  return true;
}

SharedBar::InMesh* SharedBar::FindBar(const QORIPolySurface* mesh, int a, int b) {
  for (InMesh& bar : bars)
    if (bar.mesh == mesh && std::minmax(bar.a, bar.b) == std::minmax(a, b)) return &bar;
  return nullptr;
}

bool SharedBar::Add(QORIPolySurface* surface, int a, int b) {
  if (FindBar(surface, a, b)) return true;
  if (!Poly::IsEditable(surface)) return false;
  auto* const mesh = static_cast<QORPolyMeshImpl*>(surface);
  QORRawCollint triangles;
  mesh->GetTriangleNeighborsOfBar(a, b, triangles);
  bars.push_back({mesh, a, b});
  return !triangles.IsEmpty();
}

bool SharedBar::Add(const OnEdge& on) {
  if (std::find(_edges.begin(), _edges.end(), on) != _edges.end()) return true;
  _edges.push_back(on);
  // Other curves than lines have vertices of their own and stay as they are.
  for (const QORPolyEdge::Use& use : on.edge->GetUses())
    if (const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get()))
      if (!Follows(*line, on.from, on.to) ||
          !Add(line->GetSurface(), line->GetSurfaceVertex(on.from), line->GetSurfaceVertex(on.to)))
        return false;
  return true;
}

void SharedBar::SplitEdges() {
  for (const auto& [edge, from, to] : _edges)
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
      if (!line) continue;
      const int middle =
          FindBar(line->GetSurface(), line->GetSurfaceVertex(from), line->GetSurfaceVertex(to))->middle;
      const int row = line->InsertSurfaceVertex(middle, line->GetNextVertex(from));
      if (use.face) use.face->_places->Set(middle, edge, row);
    }
}
