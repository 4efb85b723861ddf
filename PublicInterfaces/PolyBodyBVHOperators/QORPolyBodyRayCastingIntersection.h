#pragma once

#include <memory>

#include "QORPolyBodyProjectedPoint.h"
#include "QORPolyCellId.h"

struct QORPolyBodyRayHit;
namespace Poly::Rays {

struct QORPolyBodyRayHits;

}  // namespace Poly::Rays

/// The hits of one ray, the nearest first:
///
///     for (hits.Begin(); !hits.End(); ++hits) use(hits.GetIntersectionPoint());
///
/// Hits closer to each other than the resolution come by their objects' numbers, in one object the way in
/// before the way out. Where the ray runs through an edge or a corner of an object, triangles with the same
/// normal count as one hit. Copies do not depend on each other.
class QOR_EXPORT QORPolyBodyRayCastingIntersection {
 public:
  /// Without hits.
  QORPolyBodyRayCastingIntersection() = default;
  QORPolyBodyRayCastingIntersection(const QORMathPoint& origin, int rayId, double resolution)
      : _origin(origin), _resolution(resolution), _rayId(rayId) {}
  /// The results of many rays share their memory. A copy leaves it, and may be kept as long as one likes.
  QORPolyBodyRayCastingIntersection(const QORPolyBodyRayCastingIntersection& other);
  QORPolyBodyRayCastingIntersection(QORPolyBodyRayCastingIntersection&&) = default;
  QORPolyBodyRayCastingIntersection& operator=(const QORPolyBodyRayCastingIntersection& other) {
    return *this = QORPolyBodyRayCastingIntersection(other);
  }
  QORPolyBodyRayCastingIntersection& operator=(QORPolyBodyRayCastingIntersection&&) = default;

  /// Puts a hit in its place and goes back to the nearest one. The face and the triangle's data may be null.
  /// Returns S_FALSE if there are no more hits than before, since the new one counts as one with another, and
  /// E_INVALIDARG for what is not finite.
  HRESULT AddIntersectionPoint(const QORMathPoint& point, const QORMathVector& normal, int object,
                               QORCellId* face, int faceIndex, int triangle,
                               const QORPolyBodyProjectedPoint* projected = nullptr);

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
  /// True if no other result has its hits there, too.
  bool HasOwnBlock() const;
  /// Copies the hits out of a block that others use.
  void LeaveBlock();
  /// The hits of the block from that position on.
  void SetHits(std::shared_ptr<const Poly::Rays::QORPolyBodyRayHits> hits, std::size_t first);
  const QORPolyBodyRayHit& Current() const;
  const QORPolyBodyProjectedPoint* Projected() const;

  QORMathPoint _origin;
  double _resolution = 0.0;
  std::shared_ptr<const Poly::Rays::QORPolyBodyRayHits> _hits;  ///< of several rays; they never change
  unsigned _first = 0, _last = 0, _current = 0;                 ///< places of this one's
  int _rayId = -1;
};
