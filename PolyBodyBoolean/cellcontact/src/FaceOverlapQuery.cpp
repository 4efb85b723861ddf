// Unites, within one triangle, the parts of it on which triangles of another cell lie. Each part is a convex
// polygon of tips, whose corners come in any order, so Andrew's monotone chain sorts them first. The sides of
// all polygons are then added up with signs: a side that two neighbours share appears once in each direction
// and cancels. What is left is drawn as a planar graph with winding numbers, and the bars between covered and
// free faces of that graph are the border of the contact.
//
// All places are in the chart of the triangle: u and v are the weights of its second and third corner. A
// `multiplicity` says how often the border runs from the tip with the lower id to the other one; 0 keeps a
// line that only cuts.

#include "FaceOverlapQuery.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "CellTipLists.h"
#include "PolyCellContactElementSupport.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBarIter2D.h"
#include "QORPolyBodyCellContactOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"

using namespace PolyOverlay;
using namespace PolyOverlay::CellContact;

namespace {

/// Three points are taken for points of one line when twice the area between them is at most so much of the
/// length of their first side.
constexpr double FlatShare = 1e-13;
/// How far inside the triangle a place has to lie that is no tip, in weights.
constexpr double LeastWeight = 1e-12;

struct KeepAllFaces : QORPolyPolygonWNBuilder2D::WindingRule {
  bool Keep(const QORPolyFace2D*, int) const override { return true; }
};

bool IsCovered(const QORPolyVertex2D* vertex, const QORPolyBar2D* bar) {
  const QORPolyFace2D* const face = QORPolyPolygonTools2D::GetFace(vertex, bar);
  return face && face->winding[0] > 0;
}

}  // namespace

QORPolyCellContactTriangleOverlap::FaceOverlapQuery::FaceOverlapQuery(
    const QORPolyBodyCellContactOptions& options)
    : _options(options), _polygon(std::make_unique<QORPolyPolygon2D>()) {}
QORPolyCellContactTriangleOverlap::FaceOverlapQuery::FaceOverlapQuery(FaceOverlapQuery&&) noexcept = default;
QORPolyCellContactTriangleOverlap::FaceOverlapQuery::~FaceOverlapQuery() = default;

HRESULT QORPolyCellContactTriangleOverlap::FaceOverlapQuery::Compute(const QORPolyExactArithmetic& arithmetic,
                                                                     TriangleCellContact& item) {
  _triangle = item.element;
  if (!_triangle) return E_FAIL;
  for (int k = 0; k < 3; ++k) {
    _corners[k] = FindTriangleTip(_triangle, k);
    _sides[k] = FindTriangleBar(_triangle, k);
    if (!_corners[k] || !_sides[k]) return E_FAIL;
  }
  SortTipLists(item.cells);
  for (std::size_t i = 0; i < item.cells.size(); ++i) {  // Cells are added behind i meanwhile.
    if (_options.IsAllowedCell(QORPolyBodyCellContactOptions::Edges)) RegisterIncidentEdges(item.cells, i);
    if (_options.IsAllowedCell(QORPolyBodyCellContactOptions::Faces))
      IterateOnIncidentFaceCells(item.cells[i].cell, [&](QORPolyOverlayFace* face) {
        RegisterContactCell(item.cells, face, i);
        return S_OK;
      });
    for (Tips& polygon : item.cells[i].lists)
      if (const HRESULT code = MakeConvexPolygon(arithmetic, polygon); FAILED(code)) return code;
  }
  return ProcessCoplanarPolygons(arithmetic, item);
}

HRESULT QORPolyCellContactTriangleOverlap::FaceOverlapQuery::GetTriangleParameters(QORPolyOverlayTip* tip,
                                                                                   double& u,
                                                                                   double& v) const {
  double weights[3];
  const HRESULT code = GetTipCoordinatesOnElement(tip, _triangle, weights);
  u = weights[1];
  v = weights[2];
  return code;
}

/// Puts the corners into counter-clockwise order. Those inside the hull or on its sides go.
HRESULT QORPolyCellContactTriangleOverlap::FaceOverlapQuery::MakeConvexPolygon(
    const QORPolyExactArithmetic& arithmetic, Tips& polygon) const {
  if (polygon.size() < 3) return S_OK;
  struct Corner {
    QORMathPoint2D place;
    QORPolyOverlayTip* tip;
  };
  std::vector<Corner> corners;
  for (QORPolyOverlayTip* const tip : polygon) {
    if (std::ranges::find(corners, tip, &Corner::tip) != corners.end()) continue;
    double u, v;
    if (const HRESULT code = GetTriangleParameters(tip, u, v); FAILED(code)) return code;
    corners.push_back({{u, v}, tip});
  }
  polygon.clear();
  if (corners.size() < 3) return S_OK;
  std::ranges::sort(corners, {}, [](const Corner& corner) {
    return std::tuple(corner.place.x, corner.place.y, corner.tip->id);
  });

  // Andrew's monotone chain.
  std::vector<const Corner*> hull;
  const auto append = [&](const Corner& next, std::size_t nbFixed) {
    for (; hull.size() > nbFixed; hull.pop_back()) {
      const QORMathPoint2D &a = hull[hull.size() - 2]->place, &b = hull.back()->place;
      if (arithmetic.Determinant2D(a, b, next.place) > FlatShare * std::hypot(a.x - b.x, a.y - b.y)) break;
    }
    hull.push_back(&next);
  };
  for (const Corner& corner : corners) append(corner, 1);
  const std::size_t nbOnLowerChain = hull.size();
  for (std::size_t i = corners.size() - 1; i-- > 0;) append(corners[i], nbOnLowerChain);
  hull.pop_back();
  for (const Corner* const corner : hull) polygon.push_back(corner->tip);
  return S_OK;
}

void QORPolyCellContactTriangleOverlap::FaceOverlapQuery::AddBoundaryEdge(QORPolyOverlayTip* a,
                                                                          QORPolyOverlayTip* b,
                                                                          int multiplicity) {
  if (a == b) return;
  if (a->id < b->id)
    _boundary.push_back({a, b, multiplicity});
  else
    _boundary.push_back({b, a, -multiplicity});
}

/// An edge along a side of the triangle is cut at all tips on that side, so that it meets what lies there.
HRESULT QORPolyCellContactTriangleOverlap::FaceOverlapQuery::AddBoundarySegment(QORPolyOverlayTip* a,
                                                                                QORPolyOverlayTip* b,
                                                                                int multiplicity) {
  QORPolyOverlayElement* common = nullptr;
  HRESULT code = GetCommonSubElementInTriangle(_triangle, _corners, _sides, a, common);
  if (SUCCEEDED(code)) code = GetCommonSubElementInTriangle(_triangle, _corners, _sides, b, common);
  if (FAILED(code)) return code;
  QORPolyOverlayBar* const side = common ? common->AsBar() : nullptr;
  double ofA[2], ofB[2];
  if (!side || FAILED(GetTipParametersOnBar(a, side, ofA)) || FAILED(GetTipParametersOnBar(b, side, ofB))) {
    AddBoundaryEdge(a, b, multiplicity);
    return S_OK;
  }
  if (ofA[1] > ofB[1]) {
    std::swap(a, b);
    multiplicity = -multiplicity;
  }
  for (QORPolyOverlayTip* const between : GetTipsBetween(side, a, b)) {
    AddBoundaryEdge(a, between, multiplicity);
    a = between;
  }
  AddBoundaryEdge(a, b, multiplicity);
  return S_OK;
}

/// Adds up the sides of all polygons. A line of two tips only cuts.
HRESULT QORPolyCellContactTriangleOverlap::FaceOverlapQuery::CollectBoundary(
    const std::vector<Tips>& polygons) {
  _boundary.clear();
  for (const Tips& polygon : polygons) {
    const bool isClosed = polygon.size() > 2;
    for (std::size_t i = isClosed ? 0 : 1; i < polygon.size(); ++i)
      if (const HRESULT code =
              AddBoundarySegment(polygon[i == 0 ? polygon.size() - 1 : i - 1], polygon[i], isClosed);
          FAILED(code))
        return code;
  }
  const auto getIds = [](const BoundaryEdge& edge) { return std::pair(edge.first->id, edge.second->id); };
  std::ranges::sort(_boundary, {}, getIds);
  std::size_t nbEdges = 0;
  for (const BoundaryEdge& edge : _boundary)
    if (nbEdges > 0 && getIds(_boundary[nbEdges - 1]) == getIds(edge))
      _boundary[nbEdges - 1].multiplicity += edge.multiplicity;
    else
      _boundary[nbEdges++] = edge;
  _boundary.resize(nbEdges);
  return S_OK;
}

HRESULT QORPolyCellContactTriangleOverlap::FaceOverlapQuery::DrawBoundary(
    const QORPolyExactArithmetic& arithmetic) {
  _polygon->Clear();
  QORPolyPolygonWNBuilder2D builder(arithmetic, *_polygon);
  Poly::Map<const QORPolyOverlayTip*, QORPolyVertex2D*> vertices;
  const auto getVertex = [&](QORPolyOverlayTip* tip, QORPolyVertex2D*& vertex) {
    if (vertices.Locate(tip, vertex)) return S_OK;
    double u, v;
    HRESULT code = GetTriangleParameters(tip, u, v);
    if (SUCCEEDED(code)) code = builder.AddVertex({u, v}, vertex);
    if (FAILED(code)) return code;
    Poly::SetAttribute(vertex, tip);
    return vertices.Insert(tip, vertex);
  };
  for (const BoundaryEdge& edge : _boundary) {
    QORPolyVertex2D *start = nullptr, *end = nullptr;
    QORPolyBar2D* bar = nullptr;
    HRESULT code = getVertex(edge.first, start);
    if (SUCCEEDED(code)) code = getVertex(edge.second, end);
    if (SUCCEEDED(code)) code = builder.AddBar(start, end, edge.multiplicity, bar);
    if (FAILED(code)) return code;
  }
  return builder.Run(KeepAllFaces());
}

PolyOverlay::CellContact::ContactPoint QORPolyCellContactTriangleOverlap::FaceOverlapQuery::GetContactPoint(
    const QORPolyVertex2D* vertex) const {
  if (auto* const tip = Poly::GetAttribute<QORPolyOverlayTip>(vertex)) return ContactPoint(tip);
  double u = std::clamp(vertex->position.x, LeastWeight, 1 - LeastWeight);
  double v = std::clamp(vertex->position.y, LeastWeight, 1 - LeastWeight);
  if (u + v >= 1 - LeastWeight) (u >= v ? u : v) -= LeastWeight;
  return {_triangle, u, v};
}

void QORPolyCellContactTriangleOverlap::FaceOverlapQuery::CollectPieces(SideResult& side) const {
  bool isCovered = false;
  for (QORPolyBarIter2D bars(*_polygon); !bars.End(); ++bars) {
    const QORPolyVertex2D *const start = Poly::StartVertex(*bars), *const end = Poly::EndVertex(*bars);
    const bool left = IsCovered(start, *bars), right = IsCovered(end, *bars);
    const bool isCurve = !left && !right && _options.IsAllowedContact(QORPolyBodyCellContactOptions::Curves);
    if (left == right && !isCurve) continue;
    side.pieces.push_back({{GetContactPoint(start), GetContactPoint(end)}, left - right, isCurve});
    isCovered |= left != right;
  }
  if (isCovered) side.coveredTriangles.emplace_back(_triangle);
}

HRESULT QORPolyCellContactTriangleOverlap::FaceOverlapQuery::ProcessCoplanarPolygons(
    const QORPolyExactArithmetic& arithmetic, const TriangleCellContact& item) {
  QORPolyOverlayFace* const face = _triangle->GetFace();
  if (!face) return E_FAIL;
  for (const CellTipLists& entry : item.cells) {
    if (!_options.IsAllowedCellDim(entry.cell->GetDimension()) || entry.lists.empty()) continue;
    HRESULT code = CollectBoundary(entry.lists);
    if (SUCCEEDED(code)) code = DrawBoundary(arithmetic);
    if (FAILED(code)) return code;
    const CellPair pair(entry.cell, face);
    CollectPieces(results[pair][pair.GetSide(face)]);
  }
  return S_OK;
}
