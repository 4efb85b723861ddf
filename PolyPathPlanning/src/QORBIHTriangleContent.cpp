#include "QORBIHTriangleContent.h"

#include <algorithm>
#include <cmath>

#include "QORMathPoint2D.h"

namespace {

using Box = QORBIHContent::Box;
using Triangle = QORBIHTriangleContent::Triangle;

/// A box is thin where it is at most so many tolerances wide.
constexpr double Thin = 2.5;
/// About the most cells along one side of a grid; where more would be needed, each is this many times wider.
constexpr double MostCells = 8;

double Extent(const Box& box, int axis) { return box[2 * axis + 1] - box[2 * axis]; }

/// What rounding leaves over gets no cell of its own, but widens the last one.
double CountCells(double extent, double size) { return std::max(1.0, std::ceil(extent / size - 0.01)); }

/// A triangle seen along the axis d: heights on d over the plane of the axes u and v.
class Projection {
 public:
  explicit Projection(const Triangle& triangle) : _origin(triangle[0]), _normal(NormalOf(triangle)) {
    const double x = std::abs(_normal.x), y = std::abs(_normal.y), z = std::abs(_normal.z);
    d = z >= std::max(x, y) ? 2 : y > x ? 1 : 0;
    u = (d + 1) % 3, v = (d + 2) % 3;
    for (int k = 0; k < 3; ++k) _corners[k] = {triangle[k][u], triangle[k][v]};
  }

  /// Sets the limits on d so that the box holds all over its cell that is within the distance of the plane.
  void FitHeight(Box& box, double distance) const {
    const double slopeU = -_normal[u] / _normal[d], slopeV = -_normal[v] / _normal[d];
    const double margin = distance * std::hypot(1.0, slopeU, slopeV);
    for (const int end : {0, 1})
      box[2 * d + end] = _origin[d] + slopeU * (box[2 * u + (end == (slopeU > 0))] - _origin[u]) +
                         slopeV * (box[2 * v + (end == (slopeV > 0))] - _origin[v]) +
                         (end ? margin : -margin);
  }

  /// Whether the triangle lies over the whole cell of the box.
  bool Covers(const Box& box) const {
    for (int k = 0; k < 3; ++k)
      if (Inwards(k, box, 0)[0] <= 0) return false;
    return true;
  }

  /// Whether it lies over some of the cell, when that is widened by the distance.
  bool ComesNear(const Box& box, double distance) const {
    const auto [left, right] = std::minmax({_corners[0].x, _corners[1].x, _corners[2].x});
    const auto [bottom, top] = std::minmax({_corners[0].y, _corners[1].y, _corners[2].y});
    if (left - distance > box[2 * u + 1] || right + distance < box[2 * u] ||
        bottom - distance > box[2 * v + 1] || top + distance < box[2 * v])
      return false;
    for (int k = 0; k < 3; ++k)
      if (Inwards(k, box, distance)[1] < 0) return false;
    return true;
  }

  int u, v, d;  ///< in this order they are right-handed

 private:
  /// How far the widened cell lies on the inner side of a side of the triangle, at the least and at the most,
  /// in no fixed unit.
  std::array<double, 2> Inwards(int side, const Box& box, double distance) const {
    const QORMathPoint2D &a = _corners[side], &b = _corners[(side + 1) % 3];
    const double sign = _normal[d] > 0 ? 1 : -1, x = sign * (a.y - b.y), y = sign * (b.x - a.x);
    const double middle =
        x * ((box[2 * u] + box[2 * u + 1]) / 2 - a.x) + y * ((box[2 * v] + box[2 * v + 1]) / 2 - a.y);
    const double reach =
        std::abs(x) * (Extent(box, u) / 2 + distance) + std::abs(y) * (Extent(box, v) / 2 + distance);
    return {middle - reach, middle + reach};
  }

  /// A triangle without area lies in every plane through its longest side.
  static QORMathVector NormalOf(const Triangle& t) {
    const QORMathVector normal = (t[1] - t[0]) ^ (t[2] - t[0]);
    const QORMathVector side = std::max({t[1] - t[0], t[2] - t[1], t[0] - t[2]},
                                        [](const auto& a, const auto& b) { return a * a < b * b; });
    if (normal.Norm() > 1e-9 * (side * side)) return normal;
    return side.x != 0 || side.y != 0 ? QORMathVector(-side.y, side.x, 0) : QORMathVector(1, 0, 0);
  }

  QORMathPoint _origin;
  QORMathVector _normal;
  QORMathPoint2D _corners[3];
};

}  // namespace

QORBIHTriangleContent::QORBIHTriangleContent(const Triangle& triangle, const Box& box, double tolerance)
    : QORBIHBoxContent(box, tolerance), _triangle(triangle) {
  _isExpanded = false;
}

QORBIHContent::Ptr QORBIHTriangleContent::Copy(const Box& box) {
  return zul::MakeShared<QORBIHTriangleContent>(_triangle, box, _tolerance);
}

void QORBIHTriangleContent::Expand() {
  if (_isExpanded) return;
  _isExpanded = true;
  const auto isThin = [&](const Box& box, int axis) { return Extent(box, axis) <= Thin * _tolerance; };
  if (!(_tolerance > 0) || isThin(_box, 0) + isThin(_box, 1) + isThin(_box, 2) >= 2) return;
  if (!std::isfinite(Extent(_box, 0) + Extent(_box, 1) + Extent(_box, 2))) return;

  const Projection seen(_triangle);
  const double longest = std::max(Extent(_box, seen.u), Extent(_box, seen.v));
  double size = _tolerance;
  while (longest > (MostCells + 1) * size) size *= MostCells;
  const int columns = static_cast<int>(CountCells(Extent(_box, seen.u), size)),
            rows = static_cast<int>(CountCells(Extent(_box, seen.v), size));
  const auto cut = [&](Box& box, int axis, int index, int count) {
    box[2 * axis] = _box[2 * axis] + index * size;
    if (index + 1 < count) box[2 * axis + 1] = _box[2 * axis] + (index + 1) * size;
  };
  for (int cell = 0; cell < columns * rows; ++cell) {
    Box box = _box;
    cut(box, seen.u, cell % columns, columns), cut(box, seen.v, cell / columns, rows);
    seen.FitHeight(box, _tolerance);
    if (!Overlap(box, _box) || !seen.ComesNear(box, _tolerance)) continue;
    // A wall along the axes needs no finer cells than those that it fills.
    const bool isFinal = size == _tolerance || (isThin(box, seen.d) && seen.Covers(box));
    box = Intersection(box, _box);
    _contents.push_back(isFinal ? QORBIHBoxContent::Copy(box) : Copy(box));
  }
  if (_contents.empty()) MarkHollow();
}
