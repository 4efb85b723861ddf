/*
 * Projects the border loops of meshes onto a plane and builds 2D polygons from them by winding
 * number. A body gives one polygon for each face and, if there are any, one more for its wires,
 * the edges without a face. Beside each polygon goes a layer with the 3D positions of its
 * vertices, which is tied to the polygon by an observer scope before the first vertex is added.
 * The projection of a body works on local lists and hands them over only when everything has
 * succeeded.
 */
#include "QORPolyBodyToPolygon2DConverter.h"

#include <algorithm>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyCellQueries.h"
#include "QORPolyPolygonObserverScope.h"
#include "QORPolyPolygonVertex3DPositionLayerObserver.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolySurfaceBorderLoopsExtractor.h"

using namespace Poly::Rays;

// The comparison is false for a NaN normal too.
static bool HasDirection(const QORMathPlane& plane) { return plane.GetNormal().SquareNorm() > 0; }

/// How points get onto the plane.
class QORPolyBodyToPolygon2DConverter::Projection {
 public:
  // Keeps a reference to the plane and the bare pointer to the transformation, so both must
  // outlive the projection.
  Projection(const QORMathPlane& plane, const QORMathTransformation* transformation, bool isOnPlane)
      : _plane(plane), _transformation(transformation), _isOnPlane(isOnPlane) {}

  /// `point` becomes what the layer gets.
  QORMathPoint2D operator()(QORMathPoint& point) const {
    // The transformation comes first, so the plane is given in the space that it leads to. The
    // layer gets the transformed point, or its foot on the plane if _isOnPlane is set.
    if (_transformation) point = *_transformation * point;
    QORMathPoint2D flat;
    _plane.Project(point, flat.x, flat.y);
    if (_isOnPlane) point = _plane.EvalPoint(flat.x, flat.y);
    return flat;
  }

  /// Whether the first triangle that does not stand upright on the plane shows it its back.
  bool IsTurned(const QORIPolyMesh& mesh) const {
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      QORMathPoint a, b, c;
      mesh.GetTrianglePoints(triangle, a, b, c);
      const QORMathPoint2D p = (*this)(a), q = (*this)(b), r = (*this)(c);
      // Upright triangles have area 0 and say nothing, so the search goes on. The corners (0,0),
      // (0,1), (1,0) give -1, which means turned. One triangle decides for the whole mesh.
      if (const double area = (q - p) ^ (r - p)) return area < 0;
    }
    return false;
  }

 private:
  const QORMathPlane& _plane;
  const QORMathTransformation* _transformation;
  bool _isOnPlane;
};

HRESULT QORPolyBodyToPolygon2DConverter::Project(const QORIPolyMesh& mesh, Polygon& polygon,
                                                 const QORMathPlane& plane, Positions* positions,
                                                 const QORMathTransformation* transformation,
                                                 bool turnsLoops) const {
  if (!HasDirection(plane)) return E_INVALIDARG;
  QORPolySurfaceBorderLoopsExtractor border(mesh);
  const HRESULT extracted = border.Run();
  // A mesh without a border, such as a closed one, ends here and leaves the polygon as it was,
  // even null.
  if (FAILED(extracted) || border.GetLoops().empty()) return extracted;

  const Projection projection(plane, transformation, _isOnPlane);
  // A trial run over all points, so that a bad one is found before the polygon is created or
  // changed.
  for (const QORRawCollint& loop : border.GetLoops())
    for (const int number : loop) {
      QORMathPoint point;
      mesh.GetVertexPosition(number, point);
      // The sum tests both coordinates at once: infinity or NaN in either makes it infinite or
      // NaN.
      if (const QORMathPoint2D flat = projection(point); !std::isfinite(flat.x + flat.y)) return E_INVALIDARG;
    }

  // A polygon that the caller brings along is kept, and the loops are added to it.
  if (!polygon) polygon = std::make_unique<QORPolyPolygon2D>();
  // Gives the observer a layer to work on when the caller wants none. It is declared before the
  // scope so that it outlives it.
  Positions unused;
  if (!positions) positions = &unused;
  const QORPolyPolygonObserverScope<QORPolyPolygonVertex3DPositionLayerObserver> keep(*polygon, *positions);
  QORPolyPolygonOverlayOptions2D options;
  options.SetGMTolerance(_tolerance);
  options.SetSoftwareConfiguration(_configuration.get());
  QORPolyPolygonWNBuilder2D builder(options, *polygon);

  const bool isTurned = turnsLoops && projection.IsTurned(mesh);
  HRESULT result = S_OK;
  for (QORRawCollint loop : border.GetLoops()) {
    // All loops are turned together, so holes still run against their outer border.
    if (isTurned) std::reverse(loop.begin(), loop.end());
    std::vector<QORPolyVertex2D*> vertices;
    for (const int number : loop) {
      QORMathPoint point;
      mesh.GetVertexPosition(number, point);
      const QORMathPoint2D flat = projection(point);
      result = FirstFailure(result, builder.AddVertex(flat, vertices.emplace_back()));
      if (FAILED(result)) return result;
      positions->Set(vertices.back(), point);
    }
    QORPolyBar2D* bar;
    // The remainder closes the loop: four vertices give the bars 0-1, 1-2, 2-3 and 3-0.
    for (std::size_t i = 0; i < vertices.size(); ++i)
      result = FirstFailure(result, builder.AddBar(vertices[i], vertices[(i + 1) % vertices.size()], 1, bar));
  }
  return FirstFailure(result, builder.Run(QORPolyPolygonWNBuilder2D::WindingRule()));
}

HRESULT QORPolyBodyToPolygon2DConverter::Project(const QORPolyFace& face, Polygon& polygon,
                                                 const QORMathPlane& plane, Positions* positions,
                                                 const QORMathTransformation* transformation,
                                                 bool turnsLoops) const {
  const QORIPolyMesh* const mesh = face.GetMesh();
  // A face without a mesh is no failure; S_FALSE lets the projection of a body go on with the next
  // face.
  return mesh ? Project(*mesh, polygon, plane, positions, transformation, turnsLoops) : S_FALSE;
}

HRESULT QORPolyBodyToPolygon2DConverter::PrivateProjectWires(const QORPolyBody& body,
                                                             const Projection& projection,
                                                             QORPolyPolygon2D& polygon,
                                                             Positions& positions) const {
  const QORPolyPolygonObserverScope<QORPolyPolygonVertex3DPositionLayerObserver> keep(polygon, positions);
  QORPolyBooleanOper2D boolean{QORPolyPolygonOverlayOptions2D()};
  boolean.Set(polygon);
  HRESULT result = S_OK;
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    // Edges next to a face are left out, because face borders come from the meshes.
    const QORIPolyCurve* const curve = Poly::GetAdjacentFace(edge) ? nullptr : Poly::GetCurve(edge);
    if (!curve) continue;
    QORPolyVertex2D *first = nullptr, *previous = nullptr;
    // Wires only cut the plane: they cover nothing, so their bars have multiplicity 0.
    const auto goTo = [&](QORPolyVertex2D* vertex) {
      QORPolyBar2D* bar;
      // There is no bar before the first point, nor from a vertex to itself. A failure here stays
      // in result and is returned after the next vertex or at the end.
      if (previous && previous != vertex)
        result = FirstFailure(result, boolean.AddBar(0, previous, vertex, bar, 0));
      previous = vertex;
    };
    for (const int number : QORPolyCurveVertexIterator(*curve)) {
      QORMathPoint point;
      result = FirstFailure(result, curve->GetVertexPosition(number, point));
      const QORMathPoint2D flat = projection(point);
      QORPolyVertex2D* vertex;
      result = FirstFailure(result, boolean.AddVertex(0, flat, vertex));
      if (FAILED(result)) return result;
      positions.Set(vertex, point);
      goTo(vertex);
      if (!first) first = vertex;
    }
    // A curve without points leaves first null and one with a single point leads back to itself;
    // goTo adds no bar in either case.
    if (curve->IsClosed()) goTo(first);
  }
  return FirstFailure(result, boolean.Run(QORPolyBooleanOper2D::Overlay));
}

HRESULT QORPolyBodyToPolygon2DConverter::Project(const QORPolyBody& body, std::vector<Polygon>& polygons,
                                                 const QORMathPlane& plane, std::vector<Positions>* positions,
                                                 const QORMathTransformation* transformation,
                                                 bool turnsLoops) const {
  if (!HasDirection(plane)) return E_INVALIDARG;
  std::vector<Polygon> made;
  std::vector<Positions> layers;
  HRESULT result = S_OK;
  for (const QORPolyFace* const face : body.GetFaces()) {
    // Each face gets its polygon and its layer, even when both stay empty, so the position in the
    // lists tells the face.
    made.push_back(std::make_unique<QORPolyPolygon2D>());
    const HRESULT projected =
        Project(*face, made.back(), plane, &layers.emplace_back(), transformation, turnsLoops);
    if (FAILED(projected)) return projected;
    if (projected != S_OK) result = S_FALSE;
  }
  auto wires = std::make_unique<QORPolyPolygon2D>();
  const HRESULT projected =
      PrivateProjectWires(body, Projection(plane, transformation, _isOnPlane), *wires, layers.emplace_back());
  if (FAILED(projected)) return projected;
  // Without wires the last layer has to go as well, or the two lists would differ in length.
  if (!wires->IsEmpty())
    made.push_back(std::move(wires));
  else
    layers.pop_back();

  // Results are appended, so what the caller already had in the lists stays in front.
  std::move(made.begin(), made.end(), std::back_inserter(polygons));
  if (positions) std::move(layers.begin(), layers.end(), std::back_inserter(*positions));
  return result;
}
