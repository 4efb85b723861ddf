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
  QORPolyBodyRayCastingIntersection(const QORMathPoint& origin, int rayId, double resolution)
      : _origin(origin), _resolution(resolution), _rayId(rayId) {}
  QORPolyBodyRayCastingIntersection(const QORPolyBodyRayCastingIntersection&) = delete;
  QORPolyBodyRayCastingIntersection& operator=(const QORPolyBodyRayCastingIntersection&) = delete;

  int GetRayId() const { return _rayId; }

  QORPolyBodyRayCastingIntersection& Begin();
  bool End() const { return _current >= _hits.size(); }
  QORPolyBodyRayCastingIntersection& operator++();

  // The current hit; at the end zero, null or -1.
  QORMathPoint GetIntersectionPoint() const { return Current().point; }
  QORMathVector GetIntersectionNormal() const { return Current().normal; }
  int GetBodyId() const { return Current().object; }
  zul::SharedPtr<QORCellId> GetFaceId() const { return Current().face; }
  int GetFaceIndex() const { return Current().faceIndex; }
  int GetTriangleIndex() const { return Current().triangle; }
  // The triangle's corners, the normals there and the weights of the hit; E_FAIL unless the caster was asked
  // for full results.
  HRESULT GetTrianglePoints(QORMathPoint& a, QORMathPoint& b, QORMathPoint& c) const;
  HRESULT GetTriangleNormals(QORMathVector& a, QORMathVector& b, QORMathVector& c) const;
  HRESULT GetTriangleWs(double& a, double& b, double& c) const;

  /// Takes the current position back to the end.
  void AddIntersectionPoint(QORPolyBodyRayHit hit);

 private:
  const QORPolyBodyRayHit& Current() const;
  void Arrange();

  QORMathPoint _origin;
  double _resolution;
  int _rayId;
  bool _arranged = true;
  std::vector<QORPolyBodyRayHit> _hits;
  std::size_t _current = static_cast<std::size_t>(-1);
};
