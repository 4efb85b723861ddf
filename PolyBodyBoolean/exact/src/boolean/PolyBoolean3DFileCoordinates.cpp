#include "PolyBoolean3DFileCoordinates.h"

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>

namespace Poly::Boolean3D {

namespace {

/// Returns the distance from a number to the next one that the same file could hold, or 0 if that file holds
/// all digits of a double. The number itself may be off by `noise`.
double StepOf(double x, double noise) {
  if (std::fabs(x) <= noise) return FLT_TRUE_MIN;
  if (std::fabs(static_cast<float>(x) - x) <= noise) return std::ldexp(1.0, std::ilogb(x) + 1 - FLT_MANT_DIG);
  constexpr int FewestDigits = 6, MostDigits = 9;  // what programs write who do not write all of them
  for (int digits = FewestDigits; digits <= MostDigits; ++digits) {
    char text[32];
    const char* const end =
        std::to_chars(text, text + sizeof text, x, std::chars_format::scientific, digits - 1).ptr;
    double read = 0;
    std::from_chars(text, end, read);
    if (std::fabs(read - x) <= noise) return std::pow(10, std::floor(std::log10(std::fabs(x))) + 1 - digits);
  }
  return 0;
}

double LargestOf(const QORMathVector& v) {
  return std::max({std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)});
}

}  // namespace

FileCoordinates::FileCoordinates(const QORMathTransformation* position) : _isPlaced(position) {
  if (!position) return;
  _isKnown = SUCCEEDED(position->ComputeInverse(_toFile));
  _stretch = position->GetLargestStretch();
}

double FileCoordinates::GetStep(const QORMathPoint& point) const {
  if (!_isKnown) return 0;
  const QORMathPoint inFile = _isPlaced ? _toFile * point : point;
  // There and back, a point is rounded about ten times.
  const double noise =
      _isPlaced ? 0x1p-49 * (LargestOf(inFile.ToVector()) + LargestOf(_toFile.GetVector())) : 0;
  double largest = 0;
  for (int axis = 0; axis < 3; ++axis) {
    const double step = StepOf(inFile[axis], noise);
    if (step == 0) return 0;
    largest = std::max(largest, step);
  }
  return largest * _stretch;
}

}  // namespace Poly::Boolean3D
