/*
 * Holds the hits of one ray as a window, from _first up to _last, on a block of hits that several
 * objects may share, with _current as the cursor. Reading goes through Current and Projected.
 * Adding a hit first makes sure that the block belongs to this object alone, copying the window if
 * needed, and then keeps the hits arranged by distance from the origin.
 */
#include "QORPolyBodyRayCastingIntersection.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "QORPolyBodyRayHitCompare.h"

using namespace Poly::Rays;

namespace {
// Stands in for the current hit past the end, so the getters need no check of their own.
const QORPolyBodyRayHit None;
}

// A copy shares the block if its window covers all of it; otherwise it takes just its own hits,
// and does not keep a large block alive for a few of them.
QORPolyBodyRayCastingIntersection::QORPolyBodyRayCastingIntersection(
    const QORPolyBodyRayCastingIntersection& other)
    : _origin(other._origin),
      _resolution(other._resolution),
      _hits(other._hits),
      _first(other._first),
      _last(other._last),
      _current(other._current),
      _rayId(other._rayId) {
  if (_hits && !HasOwnBlock()) LeaveBlock();
}

// Compares sizes only: a window of 2 hits on a block of 10 is not its own. Other objects may still
// share a block that passes, and _hits must not be null.
bool QORPolyBodyRayCastingIntersection::HasOwnBlock() const { return _hits->hits.size() == _last - _first; }

void QORPolyBodyRayCastingIntersection::LeaveBlock() {
  const auto own = std::make_shared<QORPolyBodyRayHits>();
  // The cursor is kept as an offset, since the new block starts at 0: with _first 3 and _current 4
  // it becomes 1. SetHits resets the cursor, so it is restored last.
  const unsigned current = _current - _first;
  for (Begin(); !End(); ++*this) {
    QORPolyBodyRayHit hit = Current();
    QORPolyBodyRayHit& copy = own->Add(hit.face, Projected());
    // The copied hit carries an index into the old block's projected points, so the new index is
    // put in before the hit is stored.
    hit.projected = copy.projected;
    copy = hit;
  }
  SetHits(own, 0);
  _current = current;
}

HRESULT QORPolyBodyRayCastingIntersection::AddIntersectionPoint(const QORMathPoint& point,
                                                                const QORMathVector& normal, int object,
                                                                QORCellId* face, int faceIndex, int triangle,
                                                                const QORPolyBodyProjectedPoint* projected) {
  // One sum tests both vectors, because a NaN or infinity in any coordinate makes it non-finite.
  if (!std::isfinite((point - _origin).SquareNorm() + normal.SquareNorm())) return E_INVALIDARG;
  // Writing needs a block that no other object holds and that has no hits outside the window.
  if (!_hits || _hits.use_count() > 1 || !HasOwnBlock()) LeaveBlock();
  const auto own = std::const_pointer_cast<QORPolyBodyRayHits>(_hits);
  auto& hits = own->hits;
  const std::size_t nbBefore = hits.size();
  QORPolyBodyRayHit& hit = own->Add(face, projected);
  hit.point = point;
  hit.normal = normal;
  hit.object = object;
  hit.faceIndex = faceIndex;
  hit.triangle = triangle;
  // A hit that is alone in its place goes there, which leaves the others as they are.
  const double distance = point.DistanceTo(_origin);
  // Counts the nearer hits to find the place. With resolution 0.01, hits at 1, 2 and 4 and a new
  // one at 3, place is 2 and the rotation gives 1, 2, 3, 4. A new hit at 2.01 lies within 0.02 of
  // another, so the whole list is arranged again.
  std::size_t place = 0;
  bool isAlone = true;
  for (const QORPolyBodyRayHit& other : std::span(hits.data(), nbBefore)) {
    const double difference = other.point.DistanceTo(_origin) - distance;
    isAlone &= std::abs(difference) > 2 * _resolution;
    place += difference < 0.0;
  }
  if (isAlone)
    std::rotate(hits.begin() + place, hits.end() - 1, hits.end());
  else
    QORPolyBodyRayHitCompare(_resolution).Arrange(_origin, hits, 0);
  // Takes in the new size and puts the cursor back on the first hit.
  SetHits(own, 0);
  // S_FALSE tells that arranging left no more hits than before.
  return hits.size() > nbBefore ? S_OK : S_FALSE;
}

// The window runs from first to the present end of the block; hits appended to the block later
// stay outside it. The block must not be null.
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

// Fails and leaves the arguments untouched if the current hit has no projected point.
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
