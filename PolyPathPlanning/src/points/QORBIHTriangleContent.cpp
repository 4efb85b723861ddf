#include "QORBIHTriangleContent.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "QORMathPoint2D.h"

namespace {

using Box = QORBIHContent::Box;
using Triangle = QORBIHTriangleContent::Triangle;

/// A box is thin where it is at most so many tolerances wide.
constexpr double Thin = 2.5;
/// In tolerances: more than rounding makes of a length.
constexpr double Negligible = 0.01;
/// About the most cells along one side of a grid; where more would be needed, each is this many times wider.
constexpr double MostCells = 8;

double Extent(const Box& box, int axis) { return box[2 * axis + 1] - box[2 * axis]; }
bool IsThin(const Box& box, int axis, double tolerance) { return Extent(box, axis) <= Thin * tolerance; }

/// The cells that an interval meets in a row that starts at 0. All triangles use the same rows, so that their
/// boxes have sides in common and leave no slivers between them.
class Cells {
 public:
  /// What rounding leaves over at an end gets no cell of its own, but widens the next one.
  Cells(const Box& box, int axis, double size, double negligible)
      : _low(box[2 * axis]),
        _high(box[2 * axis + 1]),
        _size(size),
        _first(std::floor((_low + negligible) / size)),
        _count(static_cast<int>(
            std::clamp(std::ceil((_high - negligible) / size) - _first, 1.0, MostCells + 2))) {}

  int Count() const { return _count; }
  /// Where a cell starts, and the one before it ends.
  double Limit(int cell) const { return cell == 0 ? _low : cell == _count ? _high : (_first + cell) * _size; }

 private:
  double _low, _high, _size, _first;
  int _count;
};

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
    const double margin = distance * std::sqrt(1 + slopeU * slopeU + slopeV * slopeV);
    for (const int end : {0, 1})
      box[2 * d + end] = _origin[d] + slopeU * (box[2 * u + (end == (slopeU > 0))] - _origin[u]) +
                         slopeV * (box[2 * v + (end == (slopeV > 0))] - _origin[v]) +
                         (end ? margin : -margin);
  }

  /// Whether the triangle, widened by the distance on u and v, lies over some of the cell of the box.
  bool Touches(const Box& box, double distance) const { return IsOver(box, distance, 1); }
  /// Whether it lies over all of it.
  bool Covers(const Box& box, double distance) const { return IsOver(box, distance, -1); }

  int u, v, d;  ///< in this order they are right-handed

 private:
  /// Asks each side for the corner of the cell that lies farthest inwards (1) or outwards (-1).
  bool IsOver(const Box& box, double distance, int inwards) const {
    const QORMathPoint2D middle((box[2 * u] + box[2 * u + 1]) / 2, (box[2 * v] + box[2 * v + 1]) / 2);
    const double reachU = distance + inwards * Extent(box, u) / 2,
                 reachV = distance + inwards * Extent(box, v) / 2;
    const auto [left, right] = std::minmax({_corners[0].x, _corners[1].x, _corners[2].x});
    const auto [bottom, top] = std::minmax({_corners[0].y, _corners[1].y, _corners[2].y});
    if (middle.x + reachU < left || middle.x - reachU > right || middle.y + reachV < bottom ||
        middle.y - reachV > top)
      return false;
    const double sign = _normal[d] > 0 ? 1 : -1;
    for (int k = 0; k < 3; ++k) {
      const QORMathPoint2D &a = _corners[k], &b = _corners[(k + 1) % 3];
      const double x = sign * (a.y - b.y), y = sign * (b.x - a.x);
      if (x * (middle.x - a.x) + y * (middle.y - a.y) + std::abs(x) * reachU + std::abs(y) * reachV < 0)
        return false;
    }
    return true;
  }

  /// A triangle without area lies in every plane through its longest side.
  static QORMathVector NormalOf(const Triangle& t) {
    const QORMathVector normal = (t[1] - t[0]) ^ (t[2] - t[0]);
    const QORMathVector side = std::max({t[1] - t[0], t[2] - t[1], t[0] - t[2]},
                                        [](const auto& a, const auto& b) { return a * a < b * b; });
    constexpr double Flat =
        1e-9;  // the area that rounding gives to a triangle without any, by its side squared
    if (normal.Norm() > Flat * (side * side)) return normal;
    return side.x != 0 || side.y != 0 ? QORMathVector(-side.y, side.x, 0) : QORMathVector(1, 0, 0);
  }

  QORMathPoint _origin;
  QORMathVector _normal;
  QORMathPoint2D _corners[3];
};

}  // namespace

QORBIHTriangleContent::QORBIHTriangleContent(const Triangle& triangle, const Box& box, double tolerance)
    : QORBIHBoxContent(box, tolerance), _triangle(triangle) {
  // A needle fills its box, and is no better known by smaller ones.
  _isExpanded = IsThin(box, 0, tolerance) + IsThin(box, 1, tolerance) + IsThin(box, 2, tolerance) >= 2;
}

QORBIHContent::Ptr QORBIHTriangleContent::Copy(const double* box) { return CopyAs(ToBox(box), _isWideCell); }

QORBIHContent::Ptr QORBIHTriangleContent::CopyAs(const Box& box, bool isWideCell) const {
  const auto copy = zul::MakeShared<QORBIHTriangleContent>(_triangle, box, _tolerance);
  // A wide cell that is cut thin is no needle: the triangle may touch one end only.
  if (isWideCell) copy->_isWideCell = true, copy->_isExpanded = false;
  return copy;
}

void QORBIHTriangleContent::Expand() {
  if (_isExpanded) return;
  _isExpanded = true;
  if (!(_tolerance > 0) || !std::isfinite(Extent(_box, 0) + Extent(_box, 1) + Extent(_box, 2))) return;

  const Projection seen(_triangle);
  const int u = seen.u, v = seen.v, d = seen.d;
  double size = _tolerance;
  while (std::max(Extent(_box, u), Extent(_box, v)) > (MostCells + 1) * size) size *= MostCells;
  const double negligible = Negligible * _tolerance;
  const Cells columns(_box, u, size, negligible), rows(_box, v, size, negligible);
  for (int row = 0; row < rows.Count(); ++row) {
    std::optional<Box> run;  // occupied cells that follow each other at one height
    const auto endRun = [&] {
      if (run) _contents.push_back(QORBIHBoxContent::Copy(run->data()));
      run.reset();
    };
    for (int column = 0; column < columns.Count(); ++column) {
      Box box;
      box[2 * u] = columns.Limit(column), box[2 * u + 1] = columns.Limit(column + 1);
      box[2 * v] = rows.Limit(row), box[2 * v + 1] = rows.Limit(row + 1);
      seen.FitHeight(box, _tolerance);
      if (!Overlap(box, _box) || !seen.Touches(box, _tolerance)) continue;
      // A wall along the axes needs no finer cells than those that it fills. Very far from the origin, there
      // are no numbers left between the sides of a box.
      const bool fills = IsThin(box, d, _tolerance) && seen.Covers(box, _tolerance + 2 * negligible);
      box = Intersection(box, _box);
      const bool isFinal = size == _tolerance || fills || box == _box;
      if (isFinal && _isWideCell && run && (*run)[2 * u + 1] == box[2 * u] && (*run)[2 * d] == box[2 * d] &&
          (*run)[2 * d + 1] == box[2 * d + 1]) {
        (*run)[2 * u + 1] = box[2 * u + 1];
        continue;
      }
      endRun();
      if (isFinal)
        run = box;
      else
        _contents.push_back(CopyAs(box, true));
    }
    endRun();
  }
  if (_contents.empty()) MarkHollow();
}
