#include "QORPolyBodyRayCastingIntersection.h"

#include "QORPolyBodyRayHits.h"

namespace {
const QORPolyBodyRayHit None;
}

const QORPolyBodyRayHit& QORPolyBodyRayCastingIntersection::Current() const {
  return End() ? None : _hits->hits[_current];
}
const QORPolyBodyProjectedPoint* QORPolyBodyRayCastingIntersection::Projected() const {
  return Current().projected < 0 ? nullptr : &_hits->projected[Current().projected];
}

const QORMathPoint& QORPolyBodyRayCastingIntersection::GetIntersectionPoint() const {
  return Current().point;
}
const QORMathVector& QORPolyBodyRayCastingIntersection::GetIntersectionNormal() const {
  return Current().normal;
}
int QORPolyBodyRayCastingIntersection::GetBodyId() const { return Current().object; }
zul::SharedPtr<QORCellId> QORPolyBodyRayCastingIntersection::GetFaceId() const { return Current().face; }
int QORPolyBodyRayCastingIntersection::GetFaceIndex() const {
  return Current().face ? Current().face->GetIndex() : -1;
}
int QORPolyBodyRayCastingIntersection::GetTriangleIndex() const { return Current().triangle; }

HRESULT QORPolyBodyRayCastingIntersection::GetTrianglePoints(QORMathPoint& a, QORMathPoint& b,
                                                             QORMathPoint& c) const {
  const QORPolyBodyProjectedPoint* const projected = Projected();
  if (!projected) return E_FAIL;
  a = projected->points[0], b = projected->points[1], c = projected->points[2];
  return S_OK;
}
HRESULT QORPolyBodyRayCastingIntersection::GetTriangleNormals(QORMathVector& a, QORMathVector& b,
                                                              QORMathVector& c) const {
  const QORPolyBodyProjectedPoint* const projected = Projected();
  if (!projected) return E_FAIL;
  a = projected->normals[0], b = projected->normals[1], c = projected->normals[2];
  return S_OK;
}
HRESULT QORPolyBodyRayCastingIntersection::GetTriangleWs(double& a, double& b, double& c) const {
  const QORPolyBodyProjectedPoint* const projected = Projected();
  if (!projected) return E_FAIL;
  a = projected->weights[0], b = projected->weights[1], c = projected->weights[2];
  return S_OK;
}
