#include "QORBIHTriangleContent.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "QORPolyMathGeoDistanceUtil.h"

namespace {

using Box = QORBIHContent::Box;
using Triangle = QORBIHTriangleContent::Triangle;

/// In cells: more than rounding makes of a length.
constexpr double Negligible = 0.01;
/// About the most cells along one side of a grid; where more would be needed, each is this many times wider.
constexpr double MostCells = 8;

double Extent(const Box& box, int axis) { return box[2 * axis + 1] - box[2 * axis]; }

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

/// All points within a distance of a triangle. They are a convex set: a box belongs to it if its corners do,
/// and a plane through a point of its surface, across the way to the triangle, has all of it on one side.
class Surroundings {
 public:
  Surroundings(const Triangle& triangle, double distance) : _triangle(triangle.data()), _distance(distance) {}

  const QORMathVector& GetNormal() const { return _triangle.normal; }

  /// Returns true if no point of the box is farther away than this beyond the distance.
  bool Contain(const Box& box, double beyond) const {
    for (int corner = 0; corner < 8; ++corner) {
      const QORMathPoint p(box[corner & 1], box[2 + (corner >> 1 & 1)], box[4 + (corner >> 2)]);
      if (!(p.DistanceTo(Closest(p)) <= _distance + beyond)) return false;
    }
    return true;
  }

  /// Moves both limits of the box on an axis inwards until they are about as near as the points in it let
  /// them. Returns false if there are none.
  bool Fit(Box& box, int axis, double accuracy) const {
    constexpr int MostSteps = 8;
    const int u = (axis + 1) % 3, v = (axis + 2) % 3;
    QORMathPoint middle;  // of the side that moves
    middle[u] = (box[2 * u] + box[2 * u + 1]) / 2, middle[v] = (box[2 * v] + box[2 * v + 1]) / 2;
    for (const int side : {2 * axis, 2 * axis + 1}) {
      for (int step = 0; step < MostSteps; ++step) {
        middle[axis] = box[side];
        const QORMathVector away = middle - Closest(middle);
        const double length = away.Norm();
        // How far even the nearest corner of the side lies outside the plane, times the length.
        const double outside = length * (length - _distance) -
                               (std::abs(away[u]) * Extent(box, u) + std::abs(away[v]) * Extent(box, v)) / 2;
        if (!(outside > accuracy * std::abs(away[axis]))) break;
        if (side % 2 ? away[axis] <= 0 : away[axis] >= 0) return false;
        box[side] -= outside / away[axis];
        if (!(box[2 * axis] < box[2 * axis + 1])) return false;
      }
    }
    return true;
  }

 private:
  QORMathPoint Closest(const QORMathPoint& p) const {
    return QORPolyMathGeoDistanceUtil::ClosestPoint(p, _triangle).point;
  }

  QORPolyMathGeoDistanceUtil::TriangleData _triangle;
  double _distance;
};

}  // namespace

QORBIHTriangleContent::QORBIHTriangleContent(const Triangle& triangle, const Box& box, double tolerance)
    : QORBIHBoxContent(box, tolerance), _triangle(triangle) {
  _isExpanded = false;
}

QORBIHContent::Ptr QORBIHTriangleContent::Copy(const double* box) {
  return zul::MakeShared<QORBIHTriangleContent>(_triangle, ToBox(box), _tolerance);
}

void QORBIHTriangleContent::Expand() {
  if (_isExpanded) return;
  _isExpanded = true;
  if (!(_tolerance > 0) || !std::isfinite(Extent(_box, 0) + Extent(_box, 1) + Extent(_box, 2))) return;
  const Surroundings near(_triangle, _tolerance);
  if (near.Contain(_box, std::sqrt(3) * _tolerance)) return;

  const QORMathVector& normal = near.GetNormal();
  const double x = std::abs(normal.x), y = std::abs(normal.y), z = std::abs(normal.z);
  const int d = z >= std::max(x, y) ? 2 : y > x ? 1 : 0, u = (d + 1) % 3, v = (d + 2) % 3;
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
      Box box = _box;
      box[2 * u] = columns.Limit(column), box[2 * u + 1] = columns.Limit(column + 1);
      box[2 * v] = rows.Limit(row), box[2 * v + 1] = rows.Limit(row + 1);
      if (!near.Fit(box, d, _tolerance)) continue;
      // Very far from the origin, there are no numbers left between the sides of a box.
      const bool isFinal = size == _tolerance || box == _box || near.Contain(box, std::sqrt(3) * _tolerance);
      if (isFinal && run && (*run)[2 * u + 1] == box[2 * u] && (*run)[2 * d] == box[2 * d] &&
          (*run)[2 * d + 1] == box[2 * d + 1]) {
        (*run)[2 * u + 1] = box[2 * u + 1];
        continue;
      }
      endRun();
      if (isFinal)
        run = box;
      else
        _contents.push_back(Copy(box.data()));
    }
    endRun();
  }
  if (_contents.empty()) MarkHollow();
}
