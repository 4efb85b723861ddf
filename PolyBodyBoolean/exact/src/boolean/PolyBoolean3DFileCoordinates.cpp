/*
 * Judges from the digits and bits of mesh points whether their coordinates were written as floats
 * or as short decimals, and how far apart neighbouring numbers then lie. LearnFileCoordinates
 * feeds corners of cut triangles to one object per operand, where Learn takes them back through
 * the inverse position and counts them. GetStep answers from these counts, so learning has to be
 * finished first.
 */
#include "PolyBoolean3DFileCoordinates.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "PolyIndexLoops.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

constexpr int FewestDigits = 6, MostDigits = 9;  // what programs write who do not write all of them

/// Returns how many decimal digits a number has that may be off by `noise`, or one more than the most.
int CountDigits(double x, double noise) {
  x = std::fabs(x);
  if (x <= std::max<double>(noise, FLT_TRUE_MIN)) return 0;
  // Scales to nine digits before the point. For 12.5 that takes 7 places, whole becomes 125000000
  // and loses 6 zeros below, which leaves 3 digits.
  const int places = MostDigits - 1 - static_cast<int>(std::floor(std::log10(x)));
  const double power = std::pow(10, std::abs(places));
  const double whole = std::nearbyint(places > 0 ? x * power : x / power);
  const double read = places > 0 ? whole / power : whole * power;
  constexpr int MostExactPower = 22;  // larger powers of ten are rounded themselves
  if (std::fabs(read - x) > noise + (std::abs(places) > MostExactPower ? 0x1p-50 * x : 0))
    return MostDigits + 1;
  int digits = MostDigits;
  for (auto left = static_cast<long long>(whole); digits > 0 && left % 10 == 0; left /= 10) --digits;
  return digits;
}

/// Returns true if so many bits are enough for a number that may be off by `noise`.
bool HasBits(double x, double noise, int count) {
  if (std::fabs(x) <= std::max<double>(noise, FLT_TRUE_MIN)) return true;
  // The value of the last bit: for x = 5 and 24 bits it is 2 to the power -21.
  const double unit = std::ldexp(1.0, std::ilogb(x) + 1 - count);
  return std::fabs(std::nearbyint(x / unit) * unit - x) <= noise;
}

}  // namespace

FileCoordinates::FileCoordinates(const QORMathTransformation* position) : _isPlaced(position) {
  if (!position) return;
  _isKnown = SUCCEEDED(position->ComputeInverse(_toFile));
  _stretch = position->GetLargestStretch();
}

FileCoordinates::Look FileCoordinates::LookAt(const QORMathPoint& point) const {
  const QORMathPoint inFile = _isPlaced ? _toFile * point : point;
  Look look;
  look.largest = LargestOf(inFile.ToVector());
  // There and back, a point is rounded about ten times.
  const double noise = _isPlaced ? 0x1p-49 * (look.largest + LargestOf(_toFile.GetVector())) : 0;
  for (int axis = 0; axis < 3; ++axis) {
    const double x = inFile[axis];
    look.digits = std::max(look.digits, CountDigits(x, noise));
    look.areFloats = look.areFloats && HasBits(x, noise, FLT_MANT_DIG);
    if (look.digits > MostDigits && !look.areFloats) break;
    // A number that needs more than 22 bits is a float in earnest, while one like 0.5 fits by
    // chance.
    look.areFullFloats |= !HasBits(x, noise, FLT_MANT_DIG - 2);
  }
  return look;
}

void FileCoordinates::Learn(const QORMathPoint& point) {
  if (!_isKnown) return;
  const Look look = LookAt(point);
  if (look.digits > MostDigits && !look.areFloats) return;
  ++_nbPoints;
  _nbFullFloats += look.areFloats && look.areFullFloats;
  _nbFullDecimals += look.digits >= FewestDigits;
  // What fits a float may still have MostDigits + 1 digits, so it must not raise _digits.
  if (look.areFloats) return;
  _hasDecimals = true;
  _digits = std::max(_digits, look.digits);
}

double FileCoordinates::GetStep(const QORMathPoint& point) const {
  // More than half of the counted points must use the full precision. Without any points this
  // returns 0 too.
  if (2 * (_hasDecimals ? _nbFullDecimals : _nbFullFloats) <= _nbPoints) return 0;
  const Look look = LookAt(point);
  if (look.largest <= FLT_TRUE_MIN) return FLT_TRUE_MIN;
  // With largest = 12.5 and 7 digits the power is 1 + 1 - 7, so the step is 0.00001 before
  // stretching.
  if (_hasDecimals && look.digits <= MostDigits)
    return _stretch *
           std::pow(10, std::floor(std::log10(look.largest)) + 1 - std::max(_digits, FewestDigits));
  return look.areFloats ? _stretch * std::ldexp(1.0, std::ilogb(look.largest) + 1 - FLT_MANT_DIG) : 0;
}

std::array<FileCoordinates, 2> LearnFileCoordinates(const QORPolyMeshArrangement& arrangement,
                                                    const Positions& positions, ThreadMode mode) {
  std::array files{FileCoordinates(positions[0]), FileCoordinates(positions[1])};
  const MeshArrangement::MeshAccess& mesh = arrangement.GetTriangles();
  std::vector<char> isKnown(mesh.points.size());
  const std::vector<int> cut = Select(arrangement.GetNbPieces(), mode,
                                      [&](int i) { return !arrangement.IsWhole(arrangement.GetPiece(i)); });
  for (int i : cut) {
    const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(i);
    const int owners = OwnersOf(mesh.multiplicities[piece.origin]);
    if (owners == Both) continue;  // one of many solids, which can come from as many files
    for (int corner : mesh.corners[piece.origin])
      if (!isKnown[corner]) {
        // Cut triangles share corners, and a corner counted twice would distort the majority that
        // GetStep asks for.
        isKnown[corner] = true;
        files[owners == Second].Learn(mesh.points[corner]);
      }
  }
  return files;
}

}  // namespace Poly::Boolean3D
