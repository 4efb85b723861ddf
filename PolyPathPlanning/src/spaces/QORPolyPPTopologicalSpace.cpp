/*
 * Treats the coordinates as independent numbers in a box of limits, with straight segments and
 * Euclidean distance; spaces with angles replace parts of this and use the angle helpers at the
 * end. The work is done on plain arrays, and the versions that return a point create one of this
 * space and pass on its data. Random numbers come from the generator, so each draw moves it on.
 * SetLimits and GetLimits count coordinates from 1, the helpers from 0.
 */
#include "QORPolyPPTopologicalSpace.h"

#include <algorithm>
#include <cmath>

#include "QORMathConstants.h"
#include "QORPolyUniformRandomGenerator.h"
#include "QORTolerance.h"

void QORPolyPPTopologicalSpace::GetRandomPoint(double* point) const {
  for (size_t i = 0; i < _limits.size(); ++i) point[i] = _limits[i].At(_generator->DoubleRand());
}

void QORPolyPPTopologicalSpace::GetRandomPoint(const double* low, const double* high, double margin,
                                               double* point) const {
  // With limits 0 to 10, a box from 1 to 3 and a margin of 2, the draw is between 0 and 5.
  for (size_t i = 0; i < _limits.size(); ++i)
    point[i] = Widened(i, low[i], high[i], margin).At(_generator->DoubleRand());
}

void QORPolyPPTopologicalSpace::GetRandomPoint(const double* center, double radius, double* point) const {
  // A box of no size, widened by the radius. With two or more coordinates its corners are farther
  // from the centre than the radius.
  GetRandomPoint(center, center, radius, point);
}

// The lower radius and the ratio have no effect here, and rotationLength keeps the caller's value.
void QORPolyPPTopologicalSpace::GetRandomPoint(const double* center, double /*rMin*/, double rMax,
                                               double /*ratio*/, double& /*rotationLength*/,
                                               double* point) const {
  GetRandomPoint(center, rMax, point);
}

double QORPolyPPTopologicalSpace::SqDistance(const double* a, const double* b) const {
  double sum = 0;
  for (size_t i = 0; i < _limits.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}

void QORPolyPPTopologicalSpace::Interpolate(const double* a, const double* b, double t,
                                            double* result) const {
  for (size_t i = 0; i < _limits.size(); ++i) result[i] = (1.0 - t) * a[i] + t * b[i];
}

double QORPolyPPTopologicalSpace::SqDistanceInterval(int /*index*/, double x, double low, double high) const {
  // At most one difference is positive, and 0 stands for a point inside: 7 is 2 away from the
  // interval 2 to 5, which gives 4.
  const double distance = std::max({low - x, x - high, 0.0});
  return distance * distance;
}

void QORPolyPPTopologicalSpace::GetImage(const double* point, double* image) const {
  std::copy_n(point, _limits.size(), image);
}

HRESULT QORPolyPPTopologicalSpace::SetLimits(int coordinate, double low, double high) {
  if (_limits.empty()) return E_FAIL;
  if (coordinate < 1 || coordinate > static_cast<int>(_limits.size()) || !(low <= high)) return E_INVALIDARG;
  _limits[coordinate - 1] = {low, high};
  return S_OK;
}

HRESULT QORPolyPPTopologicalSpace::GetLimits(int coordinate, double& low, double& high) const {
  if (_limits.empty()) return E_FAIL;
  if (coordinate < 1 || coordinate > static_cast<int>(_limits.size())) return E_INVALIDARG;
  low = _limits[coordinate - 1].low, high = _limits[coordinate - 1].high;
  return S_OK;
}

bool QORPolyPPTopologicalSpace::IsInsideLimits(const double* point) const {
  constexpr double Slack = 1e-6;
  // The negation lets NaN fail, and the slack accepts points that rounding has put just outside.
  for (size_t i = 0; i < _limits.size(); ++i)
    if (!(point[i] >= _limits[i].low - Slack && point[i] <= _limits[i].high + Slack)) return false;
  return true;
}

HRESULT QORPolyPPTopologicalSpace::ClampToLimits(double* point) const {
  for (size_t i = 0; i < _limits.size(); ++i) point[i] = Clamped(i, point[i]);
  return S_OK;
}

QORPolyPPTopologicalPoint QORPolyPPTopologicalSpace::GetRandomPoint() const {
  Point point(*this);
  GetRandomPoint(point.data());
  return point;
}

QORPolyPPTopologicalPoint QORPolyPPTopologicalSpace::GetRandomPoint(const double* low, const double* high,
                                                                    double margin) const {
  Point point(*this);
  GetRandomPoint(low, high, margin, point.data());
  return point;
}

QORPolyPPTopologicalPoint QORPolyPPTopologicalSpace::GetRandomPoint(const Point& center,
                                                                    double radius) const {
  Point point(*this);
  GetRandomPoint(center.data(), radius, point.data());
  return point;
}

QORPolyPPTopologicalPoint QORPolyPPTopologicalSpace::GetRandomPoint(const Point& center, double rMin,
                                                                    double rMax,
                                                                    QORPolyConcentricIterator* iterator,
                                                                    double ratio, double& rotationLength,
                                                                    double* rotation) const {
  Point point(*this);
  GetRandomPoint(center.data(), rMin, rMax, iterator, ratio, rotationLength, rotation, point.data());
  return point;
}

QORPolyPPTopologicalPoint QORPolyPPTopologicalSpace::GetPoint(const Point& center, double radius,
                                                              QORPolyConcentricIterator* iterator,
                                                              double ratio, double& rotationLength,
                                                              double* rotation) const {
  Point point(*this);
  GetPoint(center.data(), radius, iterator, ratio, rotationLength, rotation, point.data());
  return point;
}

QORPolyPPTopologicalPoint QORPolyPPTopologicalSpace::Interpolate(const Point& a, const Point& b,
                                                                 double t) const {
  Point point(*this);
  Interpolate(a, b, t, point);
  return point;
}

std::vector<QORPolyPPTopologicalPoint> QORPolyPPTopologicalSpace::Interpolate(const Point& a, const Point& b,
                                                                              unsigned count) const {
  std::vector<Point> points;
  // Both ends are left out: a count of 3 gives t = 0.25, 0.5 and 0.75, and 0 gives an empty list.
  for (unsigned k = 0; k < count; ++k) points.push_back(Interpolate(a, b, (k + 1) / (count + 1.0)));
  return points;
}

HRESULT QORPolyPPTopologicalSpace::ClampToLimits(Point& point) const {
  return &point.GetSpace() == this ? ClampToLimits(point.data()) : E_INVALIDARG;
}

unsigned QORPolyPPTopologicalSpace::DrawSeed() const {
  return static_cast<unsigned>(_generator->DoubleRand() * 4294967296.0);
}

QORPolyPPTopologicalSpace::Interval QORPolyPPTopologicalSpace::Widened(int index, double low, double high,
                                                                       double margin) const {
  // Both ends are clamped on their own, so an interval that lies outside the limits shrinks to the
  // nearest one.
  return {Clamped(index, low - margin), Clamped(index, high + margin)};
}

double QORPolyPPTopologicalSpace::Clamped(int index, double x) const {
  const auto [low, high] = _limits[index];
  // std::clamp needs ordered limits, so reversed ones mean that the coordinate is unbounded.
  return low <= high ? std::clamp(x, low, high) : x;
}

double QORPolyPPTopologicalSpace::BoundedAngle(int index, double angle) const {
  const double low = _limits[index].low;
  // Angles within the limits stay as they are, so that the upper limit is not turned into the
  // lower. With limits of -pi and pi, 4 lies one turn too high and becomes -2.283.
  if (!IsFullTurn(index) || (angle >= low && angle <= _limits[index].high)) return Clamped(index, angle);
  return angle - QOR2PI * std::floor((angle - low) / QOR2PI);
}

double QORPolyPPTopologicalSpace::SqAngleInterval(int index, double x, double low, double high) const {
  if (IsFullTurn(index)) {
    // Brings x to within half a turn of the middle, where the plain distance is the shortest one
    // round the circle. For -3 and the interval 3 to 3.1, x becomes 3.283, which is 0.183 away and
    // not 6.
    const double middle = (low + high) / 2;
    x = middle + std::remainder(x - middle, QOR2PI);
  }
  // The class name is needed, since the SO2 and SO3 versions of SqDistanceInterval call back here.
  return QORPolyPPTopologicalSpace::SqDistanceInterval(index, x, low, high);
}

bool QORPolyPPTopologicalSpace::IsFullTurn(int index) const {
  return _limits[index].Range() >= QOR2PI - QORGetDefaultTolerance().GetAngularTolerance();
}
