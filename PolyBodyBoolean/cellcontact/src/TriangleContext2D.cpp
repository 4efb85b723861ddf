/*
 * Finds the part of a triangle that merged overlaps cover and splits it into triangles given by
 * point numbers. FillTriangle draws the corners, the boundary bars inside and then the sides into
 * a planar polygon, lets the winding number builder make its faces, and picks those that lie to
 * the left of a boundary. Numbers attached to vertices and bars lead from the polygon back to the
 * merge result. The polygon and the vertex map are reused, so each call clears them first.
 */
#include "TriangleContext2D.h"

#include <algorithm>

#include "ContactCurves.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyPolygonObserver2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolyTriangulateOper2D.h"

// Vertices carry the place of their point in the merge result plus 1, bars that of the boundary bar plus 1.

namespace PolyOverlay::CellContact {

namespace {

constexpr QORMathPoint2D CornerPlaces[3] = {{0, 0}, {1, 0}, {0, 1}};

/// The boundary was computed in this plane, so nothing may have to be cut or merged again: a new vertex would
/// have no counterpart in the neighbouring triangles.
class FrozenPolygonObserver final : public QORPolyPolygonObserver2D {
 public:
  // Registered for its own lifetime only, so its scope decides which steps may not change the
  // polygon.
  explicit FrozenPolygonObserver(QORPolyPolygon2D& polygon) : _polygon(polygon) {
    _polygon.RegisterObserver(this);
  }
  ~FrozenPolygonObserver() override { _polygon.UnregisterObserver(this); }

  HRESULT ReactToAddVertex(QORPolyVertex2D*) override { return E_FAIL; }
  HRESULT PrepareToRemoveVertex(QORPolyVertex2D*) override { return E_FAIL; }
  HRESULT ReactToAddBar(QORPolyBar2D*) override { return E_FAIL; }
  HRESULT PrepareToRemoveBar(QORPolyBar2D*) override { return E_FAIL; }
  HRESULT PrepareToMergeVertices(QORPolyVertex2D*, QORPolyVertex2D*) override { return E_FAIL; }
  HRESULT PrepareToMergeBars(QORPolyBar2D*, QORPolyBar2D*) override { return E_FAIL; }
  HRESULT PrepareToSplitBar(QORPolyBar2D*) override { return E_FAIL; }

 private:
  QORPolyPolygon2D& _polygon;
};

}  // namespace

TriangleContext2D::TriangleContext2D(const TriangleOverlap::OverlapMergeResult& merged,
                                     const BoundarySupports& supports,
                                     const QORPolyExactArithmetic& arithmetic)
    : _merged(merged),
      _supports(supports),
      _arithmetic(arithmetic),
      _polygon(std::make_unique<QORPolyPolygon2D>()) {}
TriangleContext2D::TriangleContext2D(TriangleContext2D&&) noexcept = default;
TriangleContext2D::~TriangleContext2D() = default;

// Bars that end in the same point must share a vertex, or the outline would fall apart; the map
// makes sure of that within one triangle.
HRESULT TriangleContext2D::GetPointVertex(int point, QORPolyPolygonWNBuilder2D& builder,
                                          QORPolyVertex2D*& vertex) {
  if (_vertices.Locate(point, vertex)) return S_OK;
  const ContactPoint& place = _merged.points[point];
  // Only the last two weights serve as coordinates, since the first follows from them. A point
  // without a tip brings its U and V along.
  double weights[3] = {0, place.U, place.V};
  HRESULT code = place.Tip ? GetTipCoordinatesOnElement(place.Tip, _triangle, weights) : S_OK;
  if (SUCCEEDED(code)) code = builder.AddVertex({weights[1], weights[2]}, vertex);
  if (FAILED(code)) return code;
  // Shifted by 1 because 0 stands for no number: point 0 is stored as 1.
  Poly::SetAttribute(vertex, static_cast<std::uint64_t>(point) + 1);
  return _vertices.Insert(point, vertex);
}

// Adds a boundary bar with its count times `factor`. FillTriangle passes 0 for bars inside the
// triangle: they divide it into faces but leave the winding numbers alone. Bars on a side get 1,
// as they stand in for a stretch of the outline.
HRESULT TriangleContext2D::AddEdgeBar(int bar, QORPolyPolygonWNBuilder2D& builder, int factor) {
  const TriangleOverlap::OverlapMergeResult::OverlapBar& boundary = _merged.bars[bar];
  QORPolyVertex2D *first = nullptr, *second = nullptr;
  QORPolyBar2D* added = nullptr;
  HRESULT code = GetPointVertex(boundary.first, builder, first);
  if (SUCCEEDED(code)) code = GetPointVertex(boundary.second, builder, second);
  if (SUCCEEDED(code)) code = builder.AddBar(first, second, boundary.count * factor, added);
  if (added) Poly::SetAttribute(added, static_cast<std::uint64_t>(bar) + 1);
  _hasBoundary = true;
  return code;
}

/// Draws a side of the triangle from corner to corner, with the points on it between them.
HRESULT TriangleContext2D::AddSideBars(int side, QORPolyPolygonWNBuilder2D& builder) {
  int orientation = 0;
  // The orientation tells whether the side runs along the overlay's bar (1) or against it.
  QORPolyOverlayBar* const support = FindTriangleBarAndOrientation(_triangle, side, orientation);
  if (!support) return E_FAIL;
  if (const auto* const boundaries = _supports.onBars.Find(support))
    for (const BoundarySupports::BarOnBar& boundary : *boundaries)
      if (boundary.direction * _merged.bars[boundary.bar].count == orientation)
        if (const HRESULT code = AddEdgeBar(boundary.bar, builder, 1); FAILED(code)) return code;

  // Keys are parameters times orientation, so that they rise along the side: against the bar, 0.2
  // and 0.7 become -0.2 and -0.7, and 0.7 comes first.
  std::vector<std::pair<double, QORPolyVertex2D*>> chain;
  if (const std::vector<int>* const points = _supports.pointsOnBars.Find(support))
    for (const int point : *points) {
      double parameters[2];
      QORPolyVertex2D* vertex = nullptr;
      HRESULT code = GetTipParametersOnBar(_merged.points[point].Tip, support, parameters);
      if (SUCCEEDED(code)) code = GetPointVertex(point, builder, vertex);
      if (FAILED(code)) return code;
      chain.emplace_back(orientation * parameters[1], vertex);
    }
  std::ranges::sort(chain, {}, [](const auto& place) { return place.first; });
  // Appended after the sort, so its key of 0 plays no part; the far corner has to be the last.
  chain.emplace_back(0, _corners[(side + 1) % 3]);
  QORPolyVertex2D* previous = _corners[side];
  for (const auto& [parameter, vertex] : chain) {
    // A stretch already drawn as a boundary is not added again, or it would count twice in the
    // outline.
    QORPolyBar2D* bar = QORPolyPolygonTools2D::GetBar(previous, vertex);
    if (!bar)
      if (const HRESULT code = builder.AddBar(previous, vertex, 1, bar); FAILED(code)) return code;
    previous = vertex;
  }
  return S_OK;
}

/// Returns true if the bar bounds the covered part and this lies on the left of the way from `start`.
bool TriangleContext2D::IsInside(const QORPolyVertex2D* start, const QORPolyBar2D* bar) const {
  // Bars that are no boundary have the number 0 and tell nothing about cover.
  const std::uint64_t number = Poly::GetAttribute(bar);
  if (number == 0) return false;
  const TriangleOverlap::OverlapMergeResult::OverlapBar& boundary = _merged.bars[number - 1];
  // With a positive count the covered part is on the left of the way from `first` to `second`,
  // with a negative one on the left of the way back. For a bar from point 3 to point 5 with count
  // 1, only a walk that starts at 3 gives true.
  return *_vertices.Find(boundary.count > 0 ? boundary.first : boundary.second) == start;
}

HRESULT TriangleContext2D::FillTriangle(const QORPolyOverlayTriangle* triangle,
                                        std::vector<PointTriple>& pieces) {
  _triangle = const_cast<QORPolyOverlayTriangle*>(triangle);
  _hasBoundary = false;
  _vertices.RemoveAll();
  _polygon->Clear();
  QORPolyPolygonWNBuilder2D builder(_arithmetic, *_polygon);
  HRESULT code = S_OK;
  for (int k = 0; k < 3 && SUCCEEDED(code); ++k) {
    // A corner that is also a point of the merge result gets that point's vertex and number. Any
    // other corner stays without a number and cannot be part of a piece. The sides read
    // `_corners`, so this loop comes first.
    const int point = FindPoint(_merged.points, ContactPoint(FindTriangleTip(triangle, k)));
    code = point < 0 ? builder.AddVertex(CornerPlaces[k], _corners[k])
                     : GetPointVertex(point, builder, _corners[k]);
  }
  if (const std::vector<int>* const boundaries = _supports.onTriangles.Find(triangle))
    for (const int bar : *boundaries)
      if (SUCCEEDED(code)) code = AddEdgeBar(bar, builder, 0);
  for (int side = 0; side < 3 && SUCCEEDED(code); ++side) code = AddSideBars(side, builder);
  if (SUCCEEDED(code)) {
    // Frozen just for this run: the drawing before it adds vertices and bars, and so does the
    // triangulation after it.
    const FrozenPolygonObserver frozen(*_polygon);
    code = builder.Run(QORPolyPolygonWNBuilder2D::WindingRule());
  }
  if (FAILED(code)) return code;

  std::vector<QORPolyFace2D*> covered;
  for (QORPolyFaceIter2D faces(*_polygon); !faces.End(); ++faces) {
    bool isCovered = !_hasBoundary;  // Then a boundary only touches the triangle.
    // One boundary with the face on its left is enough, as cover changes only across boundaries.
    for (QORPolyFaceLoopIter2D loops(*faces); !loops.End() && !isCovered; ++loops)
      for (QORPolyLoopBarIter2D bars(*loops); !bars.End() && !isCovered; ++bars)
        isCovered = IsInside(bars.GetVertex(), *bars);
    if (isCovered) covered.push_back(*faces);
  }
  // No cover is a valid result and leaves `pieces` as it was.
  if (covered.empty()) return S_OK;
  std::vector<QORPolyFace2D*> made;
  code = QORPolyTriangulateOper2D(_arithmetic).Run(*_polygon, nullptr, &covered, &made);
  if (FAILED(code)) return code;
  for (const QORPolyFace2D* const face : made) {
    std::array<QORPolyVertex2D*, 3> corners;
    if (!QORPolyPolygonTools2D::GetTriangularFace(face, corners)) return E_FAIL;
    PointTriple piece;
    for (int k = 0; k < 3; ++k) piece[k] = static_cast<int>(Poly::GetAttribute(corners[k])) - 1;
    // A vertex without a number gives 0 - 1 = -1 and makes the call fail; pieces appended before
    // that stay in the list.
    if (std::ranges::min(piece) < 0) return E_FAIL;
    pieces.push_back(piece);
  }
  return S_OK;
}

}  // namespace PolyOverlay::CellContact
