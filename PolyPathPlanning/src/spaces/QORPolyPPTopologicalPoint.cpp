/*
 * Holds a copy of the coordinates of one point and refers to its space, which has to outlive it
 * and gives the number of coordinates.
 */
#include "QORPolyPPTopologicalPoint.h"

#include <algorithm>

#include "QORPolyPPTopologicalSpace.h"

QORPolyPPTopologicalPoint::QORPolyPPTopologicalPoint(const QORPolyPPTopologicalSpace& space)
    : _space(space), _coordinates(space.Dimension()) {}

QORPolyPPTopologicalPoint::QORPolyPPTopologicalPoint(const QORPolyPPTopologicalSpace& space,
                                                     const double* coordinates)
    : _space(space), _coordinates(coordinates, coordinates + space.Dimension()) {}

QORPolyPPTopologicalPoint& QORPolyPPTopologicalPoint::operator=(const QORPolyPPTopologicalPoint& other) {
  // Neither space nor size changes here: only the leading coordinates that both points have are
  // copied.
  if (this != &other)
    std::copy_n(other.data(), std::min(_coordinates.size(), other._coordinates.size()), data());
  return *this;
}

bool QORPolyPPTopologicalPoint::IsInsideLimits() const { return _space.IsInsideLimits(*this); }
