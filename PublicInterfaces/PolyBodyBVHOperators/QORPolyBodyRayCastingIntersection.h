#pragma once

#include <memory>

#include "QORMathPoint.h"
#include "QORPolyCellId.h"

struct QORPolyBodyProjectedPoint;
struct QORPolyBodyRayHit;
struct QORPolyBodyRayHits;

/// The hits of one ray, the nearest first:
///
///     for (hits.Begin(); !hits.End(); ++hits) use(hits.GetIntersectionPoint());
///
/// Hits closer to each other than the resolution come by their objects' numbers, in one object the way in
/// before the way out. Where the ray runs through an edge or a corner of an object, triangles with the same
/// normal count as one hit. Hits never change, so copies share them; each has its own current hit.
class QOR_EXPORT QORPolyBodyRayCastingIntersection {
 public:
  /// Without hits.
  QORPolyBodyRayCastingIntersection() = default;

  int GetRayId() const { return _rayId; }
  bool IsEmpty() const { return _first == _last; }

  QORPolyBodyRayCastingIntersection& Begin() {
    _current = _first;
    return *this;
  }
  bool End() const { return _current == _last; }
  QORPolyBodyRayCastingIntersection& operator++() {
    if (!End()) ++_current;
    return *this;
  }

  // The current hit, first of all the nearest; at the end zero, null or -1.
  const QORMathPoint& GetIntersectionPoint() const;
  const QORMathVector& GetIntersectionNormal() const;  ///< unit vector, out of the solid
  int GetBodyId() const;                               ///< the object's number in the scene
  zul::SharedPtr<QORCellId> GetFaceId() const;
  int GetFaceIndex() const;      ///< position in the body's list of faces, from 1
  int GetTriangleIndex() const;  ///< the triangle's number in the face's mesh
  // The triangle's corners, the normals there and the weights of the hit; E_FAIL unless the caster was asked
  // for full results.
  HRESULT GetTrianglePoints(QORMathPoint& a, QORMathPoint& b, QORMathPoint& c) const;
  HRESULT GetTriangleNormals(QORMathVector& a, QORMathVector& b, QORMathVector& c) const;
  HRESULT GetTriangleWs(double& a, double& b, double& c) const;

 private:
  friend class QORPolyBodyRayDescent;
  QORPolyBodyRayCastingIntersection(int rayId, std::shared_ptr<const QORPolyBodyRayHits> hits,
                                    std::size_t first, std::size_t last)
      : _hits(std::move(hits)),
        _first(static_cast<unsigned>(first)),
        _last(static_cast<unsigned>(last)),
        _current(_first),
        _rayId(rayId) {}
  const QORPolyBodyRayHit& Current() const;
  const QORPolyBodyProjectedPoint* Projected() const;

  std::shared_ptr<const QORPolyBodyRayHits> _hits;  ///< of several rays
  unsigned _first = 0, _last = 0, _current = 0;     ///< places of this one's
  int _rayId = -1;
};
