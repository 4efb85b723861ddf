#include "PolyLineDepths.h"

#include <numeric>
#include <utility>

#include "PolyForEachRange.h"
#include "PolyLargeArray.h"
#include "PolyStopQuestion.h"
#include "QORExpShewchuk.h"

namespace Poly {

namespace {

const std::array<QORMathVector, 3>& GetDirections() {
  static const std::array<QORMathVector, 3> directions = [] {
    const QORMathVector first = QORMathVector(0.3517, 0.2171, 0.9106).Normalized();
    const QORMathVector second = (first ^ QORMathVector(0.6113, -0.7629, 0.2104)).Normalized();
    return std::array{first, second, first ^ second};
  }();
  return directions;
}

/// Returns the number of the direction that is nearest to the normal.
int ChooseDirection(const QORMathVector& normal) {
  const auto& directions = GetDirections();
  int direction = 0;
  for (const int other : {1, 2})
    if (std::abs(normal * directions[other]) > std::abs(normal * directions[direction])) direction = other;
  return direction;
}

}  // namespace

LineGrid::Seen LineGrid::See(const QORMathPoint& point, int direction) {
  const auto& directions = GetDirections();
  const QORMathVector v = point.ToVector();
  return {v * directions[(direction + 1) % 3], v * directions[(direction + 2) % 3],
          v * directions[direction]};
}

/// Returns on which side of a line a place lies. A place on the line counts as a little up, and less to the
/// left, for all lines alike. So the answer for the opposite line is always the opposite one.
bool LineGrid::IsLeft(const Seen& from, const Seen& to, const Seen& place) {
  const bool isTurned = to[0] != from[0] ? to[0] < from[0] : to[1] < from[1];
  const Seen &first = isTurned ? to : from, &last = isTurned ? from : to;
  return (QORExpShewchuk::orient2d(first.data(), last.data(), place.data(), place.data()) >= 0) != isTurned;
}

int LineGrid::View::GetSquare(double value, int axis) const {
  return static_cast<int>(std::clamp((value - low[axis]) / size, 0.0, nbAlong - 1.0));
}

/// Calls `visit` with each square that the triangle touches, row by row.
template <class Visit>
void LineGrid::View::ForEachSquare(const SeenTriangle& triangle, const Visit& visit) const {
  const double margin = 0.01 * size;  // so that rounding does not matter
  const auto [lowest, highest] = std::minmax({triangle[0][1], triangle[1][1], triangle[2][1]});
  const int last = GetSquare(highest + margin, 1);
  for (int row = GetSquare(lowest - margin, 1); row <= last; ++row) {
    const double floor = low[1] + row * size - margin, ceiling = floor + size + 2 * margin;
    double left = std::numeric_limits<double>::max(), right = -left;
    for (int k = 0; k < 3; ++k) {
      const Seen &a = triangle[k], &b = triangle[(k + 1) % 3];
      const auto [bottom, top] = std::minmax(a[1], b[1]);
      if (bottom == top || top < floor || bottom > ceiling) continue;
      for (const double y : {std::max(bottom, floor), std::min(top, ceiling)}) {
        const double x = a[0] + (y - a[1]) / (b[1] - a[1]) * (b[0] - a[0]);
        left = std::min(left, x);
        right = std::max(right, x);
      }
    }
    if (left > right) continue;
    const int end = row * nbAlong + GetSquare(right + margin, 0);
    for (int square = row * nbAlong + GetSquare(left - margin, 0); square <= end; ++square) visit(square);
  }
}

void LineGrid::View::Build(const std::vector<std::array<QORMathPoint, 3>>& all, int direction) {
  ReserveLarge(triangles, all.size(), CallingThread);
  std::array<double, 2> high;
  low.fill(std::numeric_limits<double>::max());
  high.fill(-std::numeric_limits<double>::max());
  double surface = 0, outline = 0;  // as they are seen: all areas, and the widths and heights of all boxes
  for (const auto& [a, b, c] : all) {
    const auto& [p, q, r] =
        triangles.emplace_back(SeenTriangle{See(a, direction), See(b, direction), See(c, direction)});
    for (const int axis : {0, 1}) {
      const auto [least, most] = std::minmax({p[axis], q[axis], r[axis]});
      low[axis] = std::min(low[axis], least);
      high[axis] = std::max(high[axis], most);
      outline += most - least;
    }
    surface += std::abs((q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0])) / 2;
  }
  // So many squares that each triangle lies in some ten of them: large triangles need few, as a line meets
  // many of them anyway. A triangle lies in as many squares as its area holds, and in those along its
  // outline, which is nearly all there is of a long thin one.
  constexpr double SquaresOfTriangle = 10, Most = 2048;
  const double extent = std::max({high[0] - low[0], high[1] - low[1], std::numeric_limits<double>::min()});
  // The positive root of layers * n * n + rows * n = wanted, for n squares side by side.
  const double layers = std::max(1.0, surface / extent / extent), rows = outline / extent,
               wanted = SquaresOfTriangle * static_cast<double>(all.size());
  nbAlong = static_cast<int>(
      std::clamp(2 * wanted / (rows + std::sqrt(rows * rows + 4 * layers * wanted)), 1.0, Most));
  size = extent / nbAlong;

  // Two walks take less time than memory for what the first one meets.
  first.assign(nbAlong * nbAlong + 1, 0);
  for (const SeenTriangle& triangle : triangles) {
    GoOnOrStop();
    ForEachSquare(triangle, [&](int square) { ++first[square]; });
  }
  std::partial_sum(first.begin(), first.end(), first.begin());
  ReserveLarge(listed, first.back(), CallingThread);
  listed.resize(first.back());
  // Each square is filled from its end, so that `first` comes to tell where it begins.
  for (int i = static_cast<int>(triangles.size()); i-- > 0;)
    ForEachSquare(triangles[i], [&](int square) { listed[--first[square]] = i; });
}

void LineGrid::Build(ThreadMode mode, const QORMathVector* onlyNormal) {
  if (_triangles.empty()) return;
  double largest = 0;
  for (const auto& corners : _triangles)
    for (const QORMathPoint& corner : corners)
      largest = std::max({largest, std::abs(corner.x), std::abs(corner.y), std::abs(corner.z)});
  constexpr double Roundings = 4096;  // of places that other computations have found, too
  _noise = Roundings * std::numeric_limits<double>::epsilon() * largest;
  if (onlyNormal) {
    const int direction = ChooseDirection(*onlyNormal);
    _views[direction].Build(_triangles, direction);
  } else {
    ForEachRange(
        _views.size(), 1,
        [&](std::size_t i, std::size_t, unsigned) { _views[i].Build(_triangles, static_cast<int>(i)); },
        mode);
  }
  _triangles = {};
}

void LineGrid::ForEachCrossing(const QORMathPoint& place, const QORMathVector& normal, double reach,
                               Visitor visit) const {
  const int direction = ChooseDirection(normal);
  // How far the line leads along the normal for each unit of its length.
  const double rise = normal * GetDirections()[direction] / normal.Norm();
  const View& view = _views[direction];
  if (view.triangles.empty()) return;
  const Seen seen = See(place, direction);
  const double lowestHeight = seen[2] - reach / std::abs(rise),
               highestHeight = seen[2] + reach / std::abs(rise);
  const int square = view.GetSquare(seen[1], 1) * view.nbAlong + view.GetSquare(seen[0], 0);
  for (int i = view.first[square]; i < view.first[square + 1]; ++i) {
    const int triangle = view.listed[i];
    const auto& [a, b, c] = view.triangles[triangle];
    // Most triangles of the square lie beside the line, and that is told much faster than by exact signs.
    if (std::max({a[0], b[0], c[0]}) < seen[0] || std::min({a[0], b[0], c[0]}) > seen[0] ||
        std::max({a[1], b[1], c[1]}) < seen[1] || std::min({a[1], b[1], c[1]}) > seen[1])
      continue;
    const auto [lowest, highest] = std::minmax({a[2], b[2], c[2]});
    if (lowest > highestHeight || highest < lowestHeight) continue;
    const bool looksToViewer = IsLeft(a, b, seen);
    if (IsLeft(b, c, seen) != looksToViewer || IsLeft(c, a, seen) != looksToViewer) continue;

    const QORMathVector toB(b[0] - a[0], b[1] - a[1], b[2] - a[2]),
        toC(c[0] - a[0], c[1] - a[1], c[2] - a[2]), across = toB ^ toC;
    double height = lowest, slope = std::numeric_limits<double>::infinity();
    if (across.z != 0) {
      const double step = (across.x * (seen[0] - a[0]) + across.y * (seen[1] - a[1])) / across.z;
      height = std::clamp(a[2] - step, lowest, highest);
      slope = std::abs(rise) * std::hypot(across.x, across.y) / std::abs(across.z);
    }
    if (height < lowestHeight || height > highestHeight) continue;
    visit(triangle, rise * (height - seen[2]), slope, looksToViewer == (rise > 0));
  }
}

}  // namespace Poly
