/*
 * Turns a measured point into a point object on its element: a free point, a place on a curve or a
 * place on a mesh, depending on the element's kind. Vertices, parameters and weights are worked
 * out in the frame of the measure, where the element's corners lie; the placement only affects the
 * position set at the end.
 */
#include "BVHMeasureBetweenLocal_CreatePolyPoint.h"

#include "MakeMeshPoint.h"
#include "QORPolyCurvePoint.h"
#include "QORPolyMeshPoint.h"
#include "QORPolyPoint.h"
#include "QORPolySurfaceVertex.h"

namespace {

using PointPtr = zul::SharedPtr<QORIPolyPoint>;
using Side = BVHMeasureBetweenLocal_DistanceRecord::Side;
using Util = QORPolyMathGeoDistanceUtil;

/// Beyond the ends of a curve that goes on, the parameter lies below 0 or above 1.
PointPtr CreateCurvePoint(const Side& side) {
  QORIPolyCurve* const curve = side.attribute->GetPolyCurve();
  const QORMathPoint &start = side.element.corners[0], &end = side.element.corners[1];
  const int vertex = side.element.number;
  if (side.point == start) return PointPtr::Attach(QORPolyCurveVertex::New(curve, vertex));
  if (side.point == end) {
    // A next vertex of 0 means that the bar leads back to the first vertex, as the last bar of a
    // closed curve does.
    const int next = curve->GetNextVertex(vertex);
    return PointPtr::Attach(QORPolyCurveVertex::New(curve, next ? next : curve->GetFirstVertex()));
  }
  const QORMathVector bar = end - start;
  // The projection is not clamped: on a bar from x = 2 to x = 6, a point at x = 8 gets 6 * 4 / 16
  // = 1.5.
  return PointPtr::Attach(QORPolyCurvePoint::New(curve, vertex, (side.point - start) * bar / (bar * bar)));
}

PointPtr CreateSurfacePoint(const Side& side) {
  QORIPolyMesh* const mesh = side.attribute->GetSurface(true)->CastToTriMesh();
  int vertices[3];
  if (FAILED(mesh->GetTriangle(side.element.number, vertices))) return nullptr;
  // Corner weights stay the same under a placement, so they also fit the mesh's own triangle.
  const Util::TrianglePoint place = Util::ClosestPoint(side.point, Util::TriangleData(side.element.corners));
  const QORPolyMeshPointDef definition = MakeMeshPoint(side.element.number, vertices, place.weights);
  if (definition.GetType() == QORPolyMeshPointDef::Vertex)
    return PointPtr::Attach(QORPolySurfaceVertex::New(mesh, definition.vertices[0]));
  const auto point = zul::SharedPtr<QORPolyMeshPoint>::Attach(QORPolyMeshPoint::New(mesh));
  point->SetMeshPoint(definition);
  return point;
}

}  // namespace

PointPtr BVHMeasureBetweenLocal_CreatePolyPoint(const Side& side, const QORMathTransformation& placement) {
  if (side.kind == Util::Element::IsPlane) return nullptr;
  const QORMathPoint position = placement * side.point;
  if (side.kind == Util::Element::IsPoint) return PointPtr::Attach(QORPolyPoint::New(position));
  const PointPtr point =
      side.kind == Util::Element::IsTriangle ? CreateSurfacePoint(side) : CreateCurvePoint(side);
  if (point) point->SetPosition(position);
  return point;
}
