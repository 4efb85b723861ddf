/*
 * Joins the mesh vertices of all faces into points, so that a vertex seen by several faces is
 * handled as one. Each point lists its places, and each face keeps the way back from mesh vertex
 * to point; Enter writes both together. Build goes from body vertices over edges to face interiors
 * and marks some points as fixed. The vertex star then moves points while the simplified meshes
 * shrink, and WritePositions carries the result to the projection body.
 */
#include "QORMAPSPolyVertices.h"

#include <algorithm>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

using namespace Poly::Remeshing;

HRESULT QORMAPSPolyVertices::Build(QORPolyBody& simplified, const QORPolyBody& projection) {
  for (int f = 1; f <= simplified.GetNbFaces(); ++f) {
    QORIPolyMesh* const mesh = simplified.GetFace(f)->GetMesh();
    if (!mesh) return E_FAIL;
    // Bodies number their faces from 1, this table from 0. The vector is indexed by mesh vertex,
    // and -1 means that the vertex has no point yet.
    _faces.push_back(
        {mesh, projection.GetFace(f)->GetMesh(), std::vector<int>(mesh->GetMaxVertexIndex() + 1, -1), {}});
  }
  // Body vertices come first, because AddEdge takes a point that it finds already there for a
  // junction and fixes it. Vertices that still have no point after the edges get one of their own.
  AddVertices(simplified);
  for (const QORPolyEdge* const edge : simplified.GetEdges())
    if (FAILED(AddEdge(*edge))) return E_FAIL;
  for (int face = 0; face < simplified.GetNbFaces(); ++face)
    for (const int vertex : QORIPolySurfaceVertexIterator(GetSimplifiedMesh(face)))
      if (int point = -1; PointOf(face, vertex) < 0) Enter(point, {face, vertex});
  for (const QORPolyFace* const face : simplified.GetFaces()) FixSlits(*face);
  for (int point = 0; point < Size(); ++point) UpdatePriority(point);
  return S_OK;
}

/// Adds a place to a point, which is made when it is -1.
void QORMAPSPolyVertices::Enter(int& point, const Place& place) {
  if (point < 0) {
    point = Size();
    _points.emplace_back().position = PositionOf(GetSimplifiedMesh(place.face), place.vertex);
  }
  _points[point].places.push_back(place);
  _faces[place.face].points[place.vertex] = point;
}

void QORMAPSPolyVertices::AddVertices(const QORPolyBody& body) {
  for (const QORPolyVertex* const vertex : body.GetVertices()) {
    int point = -1;
    for (const QORPolyVertex::PointUse& use : vertex->GetPointUses()) {
      const QORPolySurfaceVertex* const on = QORPolySurfaceVertex::Cast(use.point.get());
      if (use.face && on && use.face->GetMesh()->IsVertex(on->GetSurfaceVertex()))
        Enter(point, {use.face->GetIndex() - 1, on->GetSurfaceVertex()});
    }
    if (point >= 0) _points[point].isFixed = true;
  }
}

HRESULT QORMAPSPolyVertices::AddEdge(const QORPolyEdge& edge) {
  std::vector<Place> places;
  for (const QORPolyEdge::Use& use : edge.GetUses()) {
    if (!use.face) continue;
    places.push_back({use.face->GetIndex() - 1, 0, QORPolySurfaceVertexLine::Cast(use.curve.get())});
    if (!places.back().line) return E_FAIL;
  }
  if (places.empty()) return S_OK;

  // The vertex numbers of the first curve are put to all the lines, so the curves of an edge must
  // share one numbering.
  const QORIPolyCurve& curve = *places[0].line;
  for (const int curveVertex : QORPolyCurveVertexIterator(curve)) {
    int point = -1;
    for (Place& place : places) {
      place.vertex = place.line->GetSurfaceVertex(curveVertex);
      if (!GetSimplifiedMesh(place.face).IsVertex(place.vertex)) return E_FAIL;
      point = std::max(point, PointOf(place.face, place.vertex));
    }
    const bool isEnd =
        curveVertex == curve.GetFirstVertex() || (curveVertex == curve.GetLastVertex() && !curve.IsClosed());
    // Has to be read before the loop below, where Enter sets the point.
    const bool isJunction = point >= 0;
    for (const Place& place : places)
      if (PointOf(place.face, place.vertex) < 0) Enter(point, place);
    _points[point].curveVertex = curveVertex;
    // If a face uses the edge twice with the same mesh vertex, two uses give one place, and the
    // point is fixed. As junctions are fixed too, the curve vertex of a point that is not fixed
    // belongs to one edge.
    _points[point].isFixed |= isEnd || isJunction || _points[point].places.size() != places.size();
  }
  return S_OK;
}

/// Two edges between the same two vertices, or the two sides of one, would otherwise become the same bar.
void QORMAPSPolyVertices::FixSlits(const QORPolyFace& face) {
  const QORPolyEdge* previous = nullptr;
  for (const QORPolyEdge* const edge : face.GetEdges()) {
    if (std::ranges::count(edge->GetUses(), &face, &QORPolyEdge::Use::face) > 1) FixMiddle(*edge);
    if (previous && previous->GetEndVertex() == edge->GetStartVertex() &&
        (previous->GetStartVertex() == edge->GetStartVertex() ||
         previous->GetStartVertex() == edge->GetEndVertex())) {
      FixMiddle(*previous);
      FixMiddle(*edge);
    }
    previous = edge;
  }
}

void QORMAPSPolyVertices::FixMiddle(const QORPolyEdge& edge) {
  // Needs a use with a face, which the edges that FixSlits takes from a face have. AddEdge has
  // already checked the cast below.
  const auto use =
      std::ranges::find_if(edge.GetUses(), [](const QORPolyEdge::Use& each) { return each.face != nullptr; });
  const auto& line = *QORPolySurfaceVertexLine::Cast(use->curve.get());
  std::vector<int> points;
  std::vector<QORMathPoint> positions;
  for (const int vertex : QORPolyCurveVertexIterator(line)) {
    points.push_back(PointOf(use->face->GetIndex() - 1, line.GetSurfaceVertex(vertex)));
    positions.push_back(_points[points.back()].position);
  }
  if (points.size() < 3) return;
  const std::vector<double> lengths = GetArcLengths(positions);
  std::size_t k = 1;
  while (k + 2 < points.size() && lengths[k] + lengths[k - 1] <= lengths.back()) ++k;
  _points[points[k]].isFixed = true;
}

// Lists are made when first asked for. A call with a higher triangle number may move all lists of
// the face, so a reference must not be kept across it.
std::vector<int>& QORMAPSPolyVertices::GetParametrised(int face, int triangle) {
  std::vector<std::vector<int>>& lists = _faces[face].parametrised;
  if (triangle >= static_cast<int>(lists.size())) lists.resize(triangle + 1);
  return lists[triangle];
}

// The priority is the quality of the worst simplified triangle around the point in any of its
// faces, and at most 1. Commit calls this again for the whole ring, whose triangles have changed.
void QORMAPSPolyVertices::UpdatePriority(int point) {
  double worst = 1;
  QORRawCollint triangles;
  for (const Place& place : _points[point].places) {
    GetSimplifiedMesh(place.face).GetTriangleNeighborsOfVertex(place.vertex, triangles);
    for (const int triangle : triangles)
      worst = std::min(worst, ShapeQuality(CornersOf(GetSimplifiedMesh(place.face), triangle)));
  }
  _points[point].priority = worst;
}

// A neighbour along an edge comes once for each face that shares the bar; AreBarsNew only asks
// whether it occurs.
std::vector<int> QORMAPSPolyVertices::GetNeighbours(int point) const {
  std::vector<int> neighbours;
  QORRawCollint vertices;
  for (const Place& place : _points[point].places) {
    GetSimplifiedMesh(place.face).GetVertexNeighborsOfVertex(place.vertex, vertices);
    for (const int vertex : vertices) neighbours.push_back(PointOf(place.face, vertex));
  }
  return neighbours;
}

// Only removed points have been moved by Commit. Both meshes of a face must number their vertices
// alike. A failed write does not keep the remaining ones from being tried.
HRESULT QORMAPSPolyVertices::WritePositions() const {
  HRESULT result = S_OK;
  for (const PolyVertex& point : _points)
    if (point.isRemoved)
      for (const Place& place : point.places)
        result = FirstFailure(result,
                              _faces[place.face].projection->SetVertexPosition(place.vertex, point.position));
  return result;
}
