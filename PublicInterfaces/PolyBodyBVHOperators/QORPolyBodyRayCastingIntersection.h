#pragma once

#include <vector>

#include "QORPolyBodyRayHit.h"

/// The hits of one ray, the nearest first:
///
///     for (hits.Begin(); !hits.End(); ++hits) use(hits.GetIntersectionPoint());
///
/// Hits closer to each other than the resolution come by their objects' numbers, in one object the way in
/// before the way out. Where the ray runs through an edge or a corner of an object, triangles with the same
/// normal count as one hit.
class QOR_EXPORT QORPolyBodyRayCastingIntersection {
 public:
  /// Without hits.
  QORPolyBodyRayCastingIntersection() = default;
  /// From hits in any order.
  QORPolyBodyRayCastingIntersection(int rayId, std::vector<QORPolyBodyRayHit>& hits,
                                    std::vector<QORPolyBodyProjectedPoint> projected, double resolution);

  int GetRayId() const { return _rayId; }
  bool IsEmpty() const { return _hits.empty(); }

  QORPolyBodyRayCastingIntersection& Begin() {
    _current = 0;
    return *this;
  }
  bool End() const { return _current >= _hits.size(); }
  QORPolyBodyRayCastingIntersection& operator++() {
    if (!End()) ++_current;
    return *this;
  }

  // The current hit, first of all the nearest; at the end zero, null or -1.
  const QORMathPoint& GetIntersectionPoint() const { return Current().point; }
  const QORMathVector& GetIntersectionNormal() const { return Current().normal; }
  int GetBodyId() const { return Current().object; }
  zul::SharedPtr<QORCellId> GetFaceId() const { return Current().face; }
  int GetFaceIndex() const { return Current().faceIndex; }
  int GetTriangleIndex() const { return Current().triangle; }
  // The triangle's corners, the normals there and the weights of the hit; E_FAIL unless the caster was asked
  // for full results.
  HRESULT GetTrianglePoints(QORMathPoint& a, QORMathPoint& b, QORMathPoint& c) const;
  HRESULT GetTriangleNormals(QORMathVector& a, QORMathVector& b, QORMathVector& c) const;
  HRESULT GetTriangleWs(double& a, double& b, double& c) const;

 private:
  const QORPolyBodyRayHit& Current() const;

  std::vector<QORPolyBodyRayHit> _hits;
  std::vector<QORPolyBodyProjectedPoint> _projected;
  std::size_t _current = 0;
  int _rayId = -1;
};
