#include "QORPolyBodyGeodesic.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <tuple>

#include "GeodesicSearch.h"
#include "QORGetEnv.h"
#include "QORPolyBody.h"
#include "QORPolyCellPoint.h"
#include "QORPolyEdgeVertexFacetNeighborhoodIterator.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshPoint.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"
#include "QORTolerance.h"
#include "RefineToLESP.h"

namespace {

const bool SkipsRefinement = QORGetEnv("PolyGeodesic_SkipRefinement") != nullptr;

/// The graph's vertex at the first face around a vertex or around a curve vertex of an edge; 0 when there is
/// no face.
template <class Facets>
int GetGraphVertex(const GeodesicMeshGraph& graph, const Facets& facets) {
  return facets.End() ? 0 : graph.GraphVertexOf(*facets.GetFace(), facets.GetSurfaceVertex());
}

int GetGraphVertex(const GeodesicMeshGraph& graph, QORPolyCell& cell, int number) {
  if (const QORPolyFace* const face = cell.CastToFace()) return graph.GraphVertexOf(*face, number);
  if (const QORPolyEdge* const edge = cell.CastToEdge())
    return GetGraphVertex(graph, QORPolyEdgeVertexFacetNeighborhoodIterator(edge, number));
  if (const QORPolyVertex* const vertex = cell.CastToVertex())
    return GetGraphVertex(graph, QORPolyVertexFacetNeighborhoodIterator(vertex));
  return 0;
}

/// False when the point does not lie on a triangle of the graph.
bool MakeEndElement(const GeodesicMeshGraph& graph, const QORPolyBody& body, const QORPolyCellPoint& from,
                    GeodesicPathPoint& point) {
  if (!from.cell || from.cell->GetBody() != &body) return false;
  QORPolyMeshPointDef def = from.point;
  if (from.cell->GetDimension() == 0) def = QORPolyMeshPointDef(1);  // the vertex says it all

  double sum = 0;
  int count = 0;
  point.weights[0] = 0;
  for (int i = 0; i < 3; ++i) {
    // Points on a side or a corner may come with weights that are 0 but for rounding.
    if (def.vertices[i] == 0 || std::abs(def.weights[i]) <= QORGetDefaultTolerance().GetRelativeFactor())
      continue;
    const int vertex = GetGraphVertex(graph, *from.cell, def.vertices[i]);
    if (vertex == 0 || !(def.weights[i] > 0)) return false;
    point.vertices[count] = vertex;
    point.weights[count++] = def.weights[i];
    sum += def.weights[i];
  }
  if (count == 0 || !std::isfinite(sum)) return false;
  QORMathPoint position;
  for (int i = 0; i < count; ++i) {
    point.weights[i] /= sum;
    position = position + graph.Position(point.vertices[i]) * point.weights[i];
  }
  point.position = position;
  return graph.VisitTriangles(point, [](int) { return true; });
}

/// The way as edges, one for each piece on one face. Null when it leaves the surface.
zul::SharedPtr<QORPolyBody> BuildPolyBody(const GeodesicPath& path, bool native) {
  const auto body = native ? QORPolyBody::NewNative(false) : QORPolyBody::New(true);
  const QORPolyFace* face = nullptr;
  zul::SharedPtr<QORPolyMeshCurve> curve;
  QORPolyVertex* last = nullptr;
  const auto makeVertex = [&] {
    QORPolyMeshPointDef def;
    curve->GetMeshPoint(curve->GetLastVertex(), def);
    const auto point = zul::SharedPtr<QORPolyMeshPoint>::Attach(QORPolyMeshPoint::New(curve->GetMesh()));
    point->SetMeshPoint(def);
    return body->MakeVertex(point.get());
  };
  const auto makeEdge = [&] {
    QORPolyVertex* const end = makeVertex();
    body->MakeEdge(curve.get(), last, end);
    last = end;
  };
  for (int i = 0; i + 1 < path.GetNbPoints(); ++i) {
    const int triangle = path.GetCommonTriangle(i, face);
    if (triangle < 0) return nullptr;
    if (const QORPolyFace* const next = path.graph.GetFace(triangle); next != face) {
      if (curve) makeEdge();
      face = next;
      curve = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(face->GetMesh()));
      curve->AppendVertex(path.graph.GetMeshPoint(path.GetPoint(i), triangle));
      if (!last) last = makeVertex();
    }
    curve->AppendVertex(path.graph.GetMeshPoint(path.GetPoint(i + 1), triangle));
  }
  makeEdge();
  return body;
}

}  // namespace

QORPolyBodyGeodesic::QORPolyBodyGeodesic(QORPolyBody* body, const QORTolerance* tolerance)
    : _body(body), _tolerance(tolerance) {
  if (!body) return;
  auto graph = std::make_unique<GeodesicMeshGraph>();
  if (FAILED(graph->Build(*body))) return;
  _graph = std::move(graph);
  _search = std::make_unique<GeodesicSearch>(*_graph);
}
QORPolyBodyGeodesic::~QORPolyBodyGeodesic() = default;

HRESULT QORPolyBodyGeodesic::ComputeGeodesic(const QORPolyCellPoint& start, const QORPolyCellPoint& end) {
  GeodesicPathPoint from, to;
  if (!_graph || !MakeEndElement(*_graph, *_body, start, from) || !MakeEndElement(*_graph, *_body, end, to))
    return E_FAIL;
  // Searched from the same end whichever is the start, so that the way back is the same way.
  const bool reversed = std::tie(to.vertices, to.weights) < std::tie(from.vertices, from.weights);
  if (reversed) std::swap(from, to);
  GeodesicPath path(*_graph, from, to);
  if (path.GetCommonTriangle(0, nullptr) < 0) {
    std::vector<GeodesicPath> ways;  // pulled tight they may pass hills on different sides
    const HRESULT found =
        _method == DijkstraMethod ? _search->Dijkstra(path, ways) : _search->ImprovedFMM(path, ways);
    if (FAILED(found)) return found;
    const double angular = (_tolerance ? *_tolerance : QORGetDefaultTolerance()).GetAngularTolerance();
    double least = std::numeric_limits<double>::infinity();
    for (GeodesicPath& way : ways) {
      const double length = SkipsRefinement ? 0 : RefineToLESP(way, std::numbers::pi - angular);
      if (length < least) least = length, path.elements = way.elements;
    }
    path.ReplaceEdgesExtremitiesByVertices(_tolerance ? _tolerance->GetResolution() : 0);
  }
  if (reversed) path.Reverse();
  auto result = BuildPolyBody(path, _body->GetAttributes() != nullptr);
  if (!result) return E_FAIL;
  _result = std::move(result);
  return S_OK;
}

zul::SharedPtr<QORPolyBody> QORPolyBodyGeodesic::GetGeodesicCurves() const { return _result; }
