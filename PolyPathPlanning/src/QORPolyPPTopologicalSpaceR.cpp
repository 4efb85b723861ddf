/*
 * Draws random points and computes squared distances and interpolations for spaces of two and
 * three real coordinates. The random points are built from a length and a direction around a
 * centre, and both spaces share one loop for the distance.
 */
#include "QORPolyPPRandomDirection.h"
#include "QORPolyPPTopologicalSpaceR2.h"
#include "QORPolyPPTopologicalSpaceR3.h"

namespace {

// No root is taken: (0, 0) and (3, 4) give 25.
double SquareLength(const QORPolyPPTopologicalPoint& a, const QORPolyPPTopologicalPoint& b, int dimension) {
  double sum = 0;
  for (int i = 0; i < dimension; ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}

}  // namespace

QORPolyPPTopologicalPoint QORPolyPPTopologicalSpaceR2::GetRandomPoint(const QORPolyPPTopologicalPoint& center,
                                                                      double radius) const {
  // The radius is drawn evenly, not the area, so points lie denser near the centre.
  const double distance = radius * _generator->DoubleRand();
  const double angle = QOR2PI * _generator->DoubleRand();
  QORPolyPPTopologicalPoint point(*this);
  point[0] = Clamped(0, center[0] + distance * std::cos(angle));
  point[1] = Clamped(1, center[1] + distance * std::sin(angle));
  return point;
}

double QORPolyPPTopologicalSpaceR2::SqDistance(const QORPolyPPTopologicalPoint& a,
                                               const QORPolyPPTopologicalPoint& b) const {
  return SquareLength(a, b, 2);
}

void QORPolyPPTopologicalSpaceR2::Interpolate(const QORPolyPPTopologicalPoint& a,
                                              const QORPolyPPTopologicalPoint& b, double t,
                                              QORPolyPPTopologicalPoint& result) const {
  // Weighting both ends gives exactly a at t = 0 and exactly b at t = 1, which a + t * (b - a)
  // need not do after rounding.
  for (int i = 0; i < 2; ++i) result[i] = (1.0 - t) * a[i] + t * b[i];
}

QORPolyPPTopologicalPoint QORPolyPPTopologicalSpaceR3::GetRandomPoint(const QORPolyPPTopologicalPoint& center,
                                                                      double radius) const {
  const double distance = radius * _generator->DoubleRand();
  const QORMathVector move = distance * QORPolyPPRandomDirection(*_generator);
  QORPolyPPTopologicalPoint point(*this);
  for (int i = 0; i < 3; ++i) point[i] = Clamped(i, center[i] + move[i]);
  return point;
}

// Draws a step between rMin and rMax and returns the translated point, with the share of the
// rotation in rotationLength. A ratio of 0 or less leaves the rotation at 0. Unlike in the other
// overload the coordinates do not go through Clamped.
QORPolyPPTopologicalPoint QORPolyPPTopologicalSpaceR3::GetRandomPoint(const QORPolyPPTopologicalPoint& center,
                                                                      double rMin, double rMax, double ratio,
                                                                      double& rotationLength) const {
  const double whole = rMin + (rMax - rMin) * _generator->DoubleRand();
  const QORMathVector direction = QORPolyPPRandomDirection(*_generator);
  double length = whole;
  rotationLength = 0;
  if (ratio > 0) {
    length *= _generator->DoubleRand();
    // The two parts are the legs of a right triangle: a whole of 5 with a translation of 3 leaves
    // 4 for the rotation.
    rotationLength = std::sqrt(whole * whole - length * length);
    if (_generator->DoubleRand() < 0.5) rotationLength = -rotationLength;
    // Comes after the root, which needs the shortened length. The translation then gets the full
    // step back, while the rotation keeps its share.
    if (ratio >= 1) length = whole;
  }
  QORPolyPPTopologicalPoint point(*this);
  for (int i = 0; i < 3; ++i) point[i] = center[i] + length * direction[i];
  return point;
}

double QORPolyPPTopologicalSpaceR3::SqDistance(const QORPolyPPTopologicalPoint& a,
                                               const QORPolyPPTopologicalPoint& b) const {
  return SquareLength(a, b, 3);
}

void QORPolyPPTopologicalSpaceR3::Interpolate(const QORPolyPPTopologicalPoint& a,
                                              const QORPolyPPTopologicalPoint& b, double t,
                                              QORPolyPPTopologicalPoint& result) const {
  for (int i = 0; i < 3; ++i) result[i] = (1.0 - t) * a[i] + t * b[i];
}
