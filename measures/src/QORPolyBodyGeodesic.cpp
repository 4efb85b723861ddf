#include "QORPolyBodyGeodesic.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "GeodesicBeams.h"
#include "GeodesicSearch.h"
#include "QORGetEnv.h"
#include "QORPolyBody.h"
#include "QORPolyCellPoint.h"
#include "QORPolyEdgeVertexFacetNeighborhoodIterator.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshPoint.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"
#include "QORTolerance.h"

using namespace Poly::Measures;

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

/// The vertices that carry the point, with weights whose sum is 1. False when it has none on the graph.
bool CellPointGraphVertices(const GeodesicMeshGraph& graph, const QORPolyCellPoint& from,
                            GeodesicPathPoint& point) {
  // Of a point on a vertex the cell says it all.
  const QORPolyMeshPointDef def = from.cell->GetDimension() == 0 ? QORPolyMeshPointDef(1) : from.point;
  double sum = 0;
  int count = 0;
  for (int i = 0; i < 3; ++i) {
    // Points on a side or a corner may come with weights that are 0 but for rounding.
    if (def.vertices[i] == 0 || std::abs(def.weights[i]) <= QORGetDefaultTolerance().GetRelativeFactor())
      continue;
    const int vertex = GetGraphVertex(graph, *from.cell, def.vertices[i]);
    if (vertex == 0 || !(def.weights[i] > 0)) return false;
    const auto slot =
        std::find(point.vertices.begin(), point.vertices.begin() + count, vertex) - point.vertices.begin();
    if (slot == count) point.vertices[count] = vertex, point.weights[count++] = 0;
    point.weights[slot] += def.weights[i];
    sum += def.weights[i];
  }
  for (int i = 0; i < count; ++i) point.weights[i] /= sum;
  return count > 0 && std::isfinite(sum);
}

QORMathPoint CellPointPosition(const GeodesicMeshGraph& graph, const GeodesicPathPoint& point) {
  QORMathPoint position;
  for (int i = 0; i < 3 && point.vertices[i]; ++i)
    position = position + graph.Position(point.vertices[i]) * point.weights[i];
  return position;
}

/// False when the point does not lie on a triangle of the graph.
bool MakeEndElement(const GeodesicMeshGraph& graph, const QORPolyBody& body, const QORPolyCellPoint& from,
                    GeodesicPathPoint& point) {
  if (!from.cell || from.cell->GetBody() != &body || !CellPointGraphVertices(graph, from, point))
    return false;
  point.position = CellPointPosition(graph, point);
  return graph.VisitTriangles(point, [](int) { return true; });
}

/// Whether both ends of a way that has no steps yet lie on one triangle.
bool IsDirectlyConnected(const GeodesicPath& path) { return path.GetCommonTriangle(0) >= 0; }

using Curves = std::vector<zul::SharedPtr<QORPolyMeshCurve>>;

/// The way as mesh curves, one for each piece on one face. None when it leaves the surface.
Curves ConvertResult(const GeodesicPath& path) {
  Curves curves;
  const QORPolyFace* face = nullptr;
  for (int i = 0; i + 1 < path.GetNbPoints(); ++i) {
    const int triangle = path.GetCommonTriangle(i);
    if (triangle < 0) return {};
    const auto addPoint = [&](int index) {
      return SUCCEEDED(curves.back()->AppendVertex(path.graph.GetMeshPoint(path.GetPoint(index), triangle)));
    };
    if (const QORPolyFace* const next = path.graph.GetFace(triangle); next != face) {
      face = next;
      curves.push_back(zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(face->GetMesh())));
      if (!addPoint(i)) return {};
    }
    if (!addPoint(i + 1)) return {};
  }
  return curves;
}

/// A chain of edges; null without curves.
zul::SharedPtr<QORPolyBody> BuildPolyBody(const Curves& curves, bool native) {
  if (curves.empty()) return nullptr;
  const auto body = native ? QORPolyBody::NewNative(false) : QORPolyBody::New(true);
  const auto makeVertex = [&](QORPolyMeshCurve& curve, int vertex) {
    QORPolyMeshPointDef def;
    curve.GetMeshPoint(vertex, def);
    const auto point = zul::SharedPtr<QORPolyMeshPoint>::Attach(QORPolyMeshPoint::New(curve.GetMesh()));
    point->SetMeshPoint(def);
    return body->MakeVertex(point.get());
  };
  QORPolyVertex* start = makeVertex(*curves.front(), curves.front()->GetFirstVertex());
  for (const auto& curve : curves) {
    QORPolyVertex* const end = makeVertex(*curve, curve->GetLastVertex());
    if (!body->MakeEdge(curve.get(), std::exchange(start, end), end)) return nullptr;
  }
  return body;
}

}  // namespace

QORPolyBodyGeodesic::QORPolyBodyGeodesic(QORPolyBody* body, const QORTolerance* tolerance)
    : _body(body), _tolerance(tolerance ? std::optional(*tolerance) : std::nullopt) {
  if (!body) return;
  auto graph = std::make_unique<GeodesicMeshGraph>();
  if (FAILED(graph->Build(*body))) return;
  _graph = std::move(graph);
  if (SkipsRefinement)
    _search = std::make_unique<GeodesicSearch>(*_graph);
  else
    _beams = std::make_unique<GeodesicBeams>(*_graph);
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
  if (!IsDirectlyConnected(path)) {
    if (const HRESULT found = FindWay(path); FAILED(found)) return found;
    path.ReplaceEdgesExtremitiesByVertices(_tolerance ? _tolerance->GetResolution() : 0);
  }
  if (reversed) path.Reverse();
  auto result = BuildPolyBody(ConvertResult(path), _body->GetAttributes() != nullptr);
  if (!result) return E_FAIL;
  _result = std::move(result);
  return S_OK;
}

HRESULT QORPolyBodyGeodesic::FindWay(GeodesicPath& path) {
  if (_beams) return _beams->FindShortest(path);
  return _method == DijkstraMethod ? _search->Dijkstra(path) : _search->ImprovedFMM(path);
}

zul::SharedPtr<QORPolyBody> QORPolyBodyGeodesic::GetGeodesicCurves() const { return _result; }
