#include "QORPolyCellQueries.h"

#include "QORIPolyMesh.h"
#include "QORIPolySurfaceVertexLine.h"

QORIPolyCurve* Poly::GetCurve(const QORPolyEdge* edge) {
  return edge && !edge->GetUses().empty() ? edge->GetUses().front().curve.get() : nullptr;
}

QORIPolyCurve* Poly::GetCurve(const QORPolyEdge* edge, const QORPolyFace* face) {
  if (edge)
    for (const auto& use : edge->GetUses())
      if (use.face == face) return use.curve.get();
  return nullptr;
}

QORIPolyPoint* Poly::GetPoint(const QORPolyVertex* vertex) {
  return vertex && !vertex->GetPointUses().empty() ? vertex->GetPointUses().front().point.get() : nullptr;
}

QORIPolySurface* Poly::GetSurface(QORPolyCell* cell) {
  QORPolyFace* const face = cell ? cell->CastToFace() : nullptr;
  return face ? face->GetSurface() : nullptr;
}

HRESULT Poly::GetPosition(const QORPolyVertex* vertex, QORMathPoint& position) {
  if (!vertex) return E_INVALIDARG;
  if (const QORIPolyPoint* const point = GetPoint(vertex)) return point->GetPosition(position);
  for (const QORPolyEdge* const edge : vertex->GetEdges())
    if (const QORIPolyCurve* const curve = GetCurve(edge))
      return curve->GetVertexPosition(
          edge->GetStartVertex() == vertex ? curve->GetFirstVertex() : curve->GetLastVertex(), position);
  return E_FAIL;
}

int Poly::GetValence(const QORPolyVertex* vertex) {
  return vertex ? static_cast<int>(vertex->GetEdges().size()) : 0;
}

QORPolyFace* Poly::GetAdjacentFace(const QORPolyEdge* edge) {
  if (edge)
    for (const auto& use : edge->GetUses())
      if (use.face) return use.face;
  return nullptr;
}

QORPolyFace* Poly::GetAdjacentFace(const QORPolyEdge* edge, const QORPolyFace* face) {
  if (!edge || edge->GetUses().size() != 2) return nullptr;
  const auto uses = edge->GetUses();
  return uses[0].face == face ? uses[1].face : uses[1].face == face ? uses[0].face : nullptr;
}

bool Poly::IsBarOnAnEdge(const QORIPolySurfaceVertexCellLayer& layer, int a, int b, QORPolyEdge*& edge,
                         int& curveVertexA, int& curveVertexB) {
  edge = nullptr;
  curveVertexA = curveVertexB = 0;

  // Whether the edge has a and b side by side on this face, a at the given curve vertex.
  const auto runsAlong = [&](QORPolyEdge* candidate, const QORIPolySurfaceVertexLine& line, int row) {
    if (line.GetSurfaceVertex(row) != a) return false;
    for (const int beside : {line.GetNextVertex(row), line.GetPreviousVertex(row)})
      if (beside && line.GetSurfaceVertex(beside) == b) {
        edge = candidate;
        curveVertexA = row;
        curveVertexB = beside;
        return true;
      }
    return false;
  };
  const auto forLines = [&](QORPolyEdge* candidate, auto test) {
    for (const auto& use : candidate->GetUses())
      if (use.face && use.face->GetSurfaceVertexCellLayer() == &layer)
        if (const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get()); line && test(*line))
          return true;
    return false;
  };

  QORPolyCell *atA, *atB;
  int numberA, numberB;
  if (FAILED(layer.GetCell(a, atA, numberA)) || FAILED(layer.GetCell(b, atB, numberB))) return false;
  if (atA->CastToFace() || atB->CastToFace()) return false;
  if (QORPolyEdge* const inside = atA->CastToEdge())
    return forLines(inside, [&](const auto& line) { return runsAlong(inside, line, numberA); });
  if (atB->CastToEdge()) {
    std::swap(a, b);
    const bool found = IsBarOnAnEdge(layer, a, b, edge, curveVertexB, curveVertexA);
    return found;
  }
  for (QORPolyEdge* const candidate : atA->CastToVertex()->GetEdges())
    if (forLines(candidate, [&](const auto& line) {
          return runsAlong(candidate, line, line.GetFirstVertex()) ||
                 runsAlong(candidate, line, line.GetLastVertex());
        }))
      return true;
  return false;
}

int Poly::GetRelativeOrientation(const QORIPolySurfaceVertexLine& line) {
  const QORIPolyMesh* const mesh = line.GetSurface()->CastToTriMesh();
  if (!mesh) return 0;
  QORRawCollint triangles;
  int before = 0;
  for (const int row : QORPolyCurveVertexIterator(line)) {
    const int vertex = line.GetSurfaceVertex(row);
    if (before && vertex && SUCCEEDED(mesh->GetTriangleNeighborsOfBar(before, vertex, triangles)) &&
        !triangles.IsEmpty()) {
      bool along = false, against = false;
      for (const int triangle : triangles) {
        int a, b, c;
        if (FAILED(mesh->GetTriangle(triangle, a, b, c))) continue;
        const bool runs =
            (a == before && b == vertex) || (b == before && c == vertex) || (c == before && a == vertex);
        (runs ? along : against) = true;
      }
      return along == against ? 0 : along ? 1 : -1;
    }
    before = vertex;
  }
  return 0;
}
