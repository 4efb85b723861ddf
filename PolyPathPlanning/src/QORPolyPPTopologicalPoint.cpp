/*
 * Holds the coordinates of one point, with heap memory only above InlineDimension. The copying
 * constructors end in the assignment, which keeps the point's own space and copies the dimensions
 * that both have.
 */
#include "QORPolyPPTopologicalPoint.h"

#include <algorithm>

#include "QORPolyPPTopologicalSpace.h"

QORPolyPPTopologicalPoint::QORPolyPPTopologicalPoint(const QORPolyPPTopologicalSpace& space)
    : _space(&space) {
  if (space.Dimension() > InlineDimension) _wide = std::make_unique<double[]>(space.Dimension());
}

// Delegating first sizes the storage for the new space, which the assignment then relies on.
QORPolyPPTopologicalPoint::QORPolyPPTopologicalPoint(const QORPolyPPTopologicalSpace& space,
                                                     const QORPolyPPTopologicalPoint& source)
    : QORPolyPPTopologicalPoint(space) {
  *this = source;
}

QORPolyPPTopologicalPoint::QORPolyPPTopologicalPoint(const QORPolyPPTopologicalPoint& other)
    : QORPolyPPTopologicalPoint(*other._space, other) {}

QORPolyPPTopologicalPoint& QORPolyPPTopologicalPoint::operator=(const QORPolyPPTopologicalPoint& other) {
  // From 3 dimensions into 2 the third value is dropped; the other way round it stays as it was.
  std::copy_n(other.Data(), std::min(_space->Dimension(), other._space->Dimension()), Data());
  return *this;
}

bool QORPolyPPTopologicalPoint::IsInsideLimits() const { return _space->IsInsideLimits(*this); }
