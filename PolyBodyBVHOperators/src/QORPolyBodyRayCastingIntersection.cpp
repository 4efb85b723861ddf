#include "QORPolyBodyRayCastingIntersection.h"

#include "QORPolyBodyRayHitCompare.h"

using namespace Poly::Rays;

namespace {
const QORPolyBodyRayHit None;
}

HRESULT QORPolyBodyRayCastingIntersection::AddIntersectionPoint(const QORMathPoint& point,
                                                                const QORMathVector& normal, int object,
                                                                QORCellId* face, int faceIndex, int triangle,
                                                                const QORPolyBodyProjectedPoint* projected) {
  if (!std::isfinite((point - _origin).SquareNorm() + normal.SquareNorm())) return E_INVALIDARG;
  const auto own = std::make_shared<QORPolyBodyRayHits>();
  for (Begin(); !End(); ++*this) {
    QORPolyBodyRayHit hit = Current();
    QORPolyBodyRayHit& copy = own->Add(hit.face, Projected());
    hit.projected = copy.projected;
    copy = hit;
  }
  const std::size_t nbBefore = own->hits.size();
  QORPolyBodyRayHit& hit = own->Add(face, projected);
  hit.point = point;
  hit.normal = normal;
  hit.object = object;
  hit.faceIndex = faceIndex;
  hit.triangle = triangle;
  QORPolyBodyRayHitCompare(_resolution).Arrange(_origin, own->hits, 0);
  SetHits(own, 0);
  return own->hits.size() > nbBefore ? S_OK : S_FALSE;
}

void QORPolyBodyRayCastingIntersection::SetHits(std::shared_ptr<const QORPolyBodyRayHits> hits,
                                                std::size_t first) {
  _hits = std::move(hits);
  _first = _current = static_cast<unsigned>(first);
  _last = static_cast<unsigned>(_hits->hits.size());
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
int QORPolyBodyRayCastingIntersection::GetFaceIndex() const { return Current().faceIndex; }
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
