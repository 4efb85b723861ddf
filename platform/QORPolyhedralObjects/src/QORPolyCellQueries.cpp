/*
 * Small queries on the cells of a body: their curves, points, surfaces and neighbours, and how
 * lines run along a mesh. Geometry hangs on the uses of a cell, one use naming a face or none, so
 * most answers come from a search through these. IsBarOnAnEdge goes the other way, from two
 * surface vertices back to the edge between them.
 */
#include "QORPolyCellQueries.h"

#include <algorithm>

#include "QORIPolyMesh.h"
#include "QORIPolySurfaceVertexLine.h"

QORIPolyCurve* Poly::GetCurve(const QORPolyEdge* edge) {
  // The first use stands for the edge, whichever face it is on.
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
  // Without a point of its own, the vertex takes its position from the end of the first adjacent
  // edge that has a curve.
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
  // Only an edge with exactly two uses has a clear other side; a border or an edge with three
  // faces gives null. If both uses are on the given face, the answer is that face itself.
  if (!edge || edge->GetUses().size() != 2) return nullptr;
  const auto uses = edge->GetUses();
  return uses[0].face == face ? uses[1].face : uses[1].face == face ? uses[0].face : nullptr;
}

namespace {

/// The curve vertex beside `row` at which the line has the surface vertex, or 0.
int FindBeside(const QORIPolySurfaceVertexLine& line, int row, int vertex) {
  int next = line.GetNextVertex(row), previous = line.GetPreviousVertex(row);
  // On a closed line the neighbour search goes on past the ends, from last to first and back.
  if (line.IsClosed() && !next) next = line.GetFirstVertex();
  if (line.IsClosed() && !previous) previous = line.GetLastVertex();
  return line.GetSurfaceVertex(next) == vertex       ? next
         : line.GetSurfaceVertex(previous) == vertex ? previous
                                                     : 0;
}

}  // namespace

bool Poly::IsBarOnAnEdge(const QORIPolySurfaceVertexCellLayer& layer, int a, int b, QORPolyEdge*& edge,
                         int& curveVertexA, int& curveVertexB) {
  edge = nullptr;
  curveVertexA = curveVertexB = 0;
  QORPolyCell *atA, *atB;
  int numberA, numberB;
  if (FAILED(layer.GetCell(a, atA, numberA)) || FAILED(layer.GetCell(b, atB, numberB))) return false;
  // A vertex inside the face cannot be on an edge, so neither can the bar.
  if (atA->CastToFace() || atB->CastToFace()) return false;
  // Swaps the ends, with their outputs, so that a is the one inside an edge. After this, a is on
  // an edge, or both are body vertices; the swapped call cannot swap again.
  if (atA->CastToVertex() && atB->CastToEdge())
    return IsBarOnAnEdge(layer, b, a, edge, curveVertexB, curveVertexA);

  // On a line of this face, a is at an end or at the curve vertex that its place names.
  const auto liesOn = [&](QORPolyEdge* candidate, int named) {
    for (const auto& use : candidate->GetUses()) {
      // The edge may have lines on other faces, whose surface vertex numbers mean nothing in this
      // layer.
      if (!use.face || use.face->GetSurfaceVertexCellLayer() != &layer) continue;
      const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
      if (!line) continue;
      // A body vertex has no row on the candidate, so 0 is passed and the two ends decide. Both
      // ends are tried, as the edge may start or stop at a.
      for (const int row : {named, line->GetFirstVertex(), line->GetLastVertex()})
        if (const int beside = line->GetSurfaceVertex(row) == a ? FindBeside(*line, row, b) : 0) {
          edge = candidate, curveVertexA = row, curveVertexB = beside;
          return true;
        }
    }
    return false;
  };
  // Inside an edge there is one candidate; at a body vertex, any of its edges may hold the bar.
  if (atA->CastToEdge()) return liesOn(atA->CastToEdge(), numberA);
  return std::ranges::any_of(atA->CastToVertex()->GetEdges(),
                             [&](QORPolyEdge* candidate) { return liesOn(candidate, 0); });
}

// Tells whether the line runs with the triangles beside it (1) or against them (-1). The first bar
// that has triangles decides; 0 means there was none, or no clear answer.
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
        // For the bar from 4 to 7, triangle 4, 7, 9 runs along it and triangle 7, 4, 9 against it.
        const bool runs =
            (a == before && b == vertex) || (b == before && c == vertex) || (c == before && a == vertex);
        (runs ? along : against) = true;
      }
      // Triangles on both sides of a bar inside the mesh normally run opposite ways, which gives
      // 0.
      return along == against ? 0 : along ? 1 : -1;
    }
    before = vertex;
  }
  return 0;
}
