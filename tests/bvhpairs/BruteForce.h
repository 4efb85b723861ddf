#pragma once

#include <gmpxx.h>

#include <algorithm>
#include <optional>

#include "Measures.h"
#include "QORIPolyCurveIterator.h"

/// What a clash must find, from all pairs of triangles and exact signs.
namespace test {

using Bar = std::array<QORMathPoint, 2>;

/// Where the segment passes through the triangle's plane within the triangle; nothing for one in that plane.
inline std::optional<QORMathPoint> FindCrossing(const QORMathPoint& p, const QORMathPoint& q,
                                                const Triangle& t) {
  if (Orientation(t[0], t[1], t[2], p) == 0 && Orientation(t[0], t[1], t[2], q) == 0) return {};
  if (!DoesSegmentMeet(p, q, t)) return {};
  // The height over the plane, times a constant; nearly parallel planes need it exactly.
  const auto height = [&](const QORMathPoint& point) {
    mpq_class rows[3][3];
    for (int axis = 0; axis < 3; ++axis) {
      rows[0][axis] = mpq_class(t[1][axis]) - mpq_class(t[0][axis]);
      rows[1][axis] = mpq_class(t[2][axis]) - mpq_class(t[0][axis]);
      rows[2][axis] = mpq_class(point[axis]) - mpq_class(t[0][axis]);
    }
    mpq_class sum;
    for (int i = 0; i < 3; ++i)
      sum += rows[2][i] *
             (rows[0][(i + 1) % 3] * rows[1][(i + 2) % 3] - rows[0][(i + 2) % 3] * rows[1][(i + 1) % 3]);
    return sum;
  };
  const mpq_class atP = height(p), way = atP - height(q);
  return p + (q - p) * mpq_class(atP / way).get_d();
}

/// The segment that two triangles of different planes have in common, if it has a length.
inline std::optional<Bar> FindCommonSegment(const Triangle& a, const Triangle& b) {
  std::vector<QORMathPoint> ends;  // each lies on an edge that passes through the other plane
  for (int i = 0; i < 3; ++i) {
    if (const auto point = FindCrossing(a[i], a[(i + 1) % 3], b)) ends.push_back(*point);
    if (const auto point = FindCrossing(b[i], b[(i + 1) % 3], a)) ends.push_back(*point);
  }
  Bar longest;
  for (const QORMathPoint& p : ends)
    for (const QORMathPoint& q : ends)
      if (p.DistanceTo(q) > longest[0].DistanceTo(longest[1])) longest = {p, q};
  if (longest[0].DistanceTo(longest[1]) < 1e-6) return {};
  return longest;
}

inline bool IsSame(const Bar& a, const Bar& b) {
  const auto fits = [&](int i) { return a[0].DistanceTo(b[i]) < 1e-5 && a[1].DistanceTo(b[1 - i]) < 1e-5; };
  return fits(0) || fits(1);
}

/// Every bar of one list stands in the other as well.
inline bool AreSame(const std::vector<Bar>& a, const std::vector<Bar>& b) {
  const auto contains = [](const std::vector<Bar>& bars, const Bar& wanted) {
    return std::any_of(bars.begin(), bars.end(), [&](const Bar& bar) { return IsSame(bar, wanted); });
  };
  return std::all_of(a.begin(), a.end(), [&](const Bar& bar) { return contains(b, bar); }) &&
         std::all_of(b.begin(), b.end(), [&](const Bar& bar) { return contains(a, bar); });
}

/// All bars of all curves, in their order.
inline std::vector<Bar> GetBars(QORIPolyCurveIterator* curves) {
  std::vector<Bar> bars;
  if (!curves) return bars;
  for (curves->Begin(); !curves->End(); ++*curves) {
    const QORIPolyCurve& curve = *curves->Get();
    std::vector<QORMathPoint> points;
    for (const int vertex : QORPolyCurveVertexIterator(curve))
      curve.GetVertexPosition(vertex, points.emplace_back());
    if (curve.IsClosed()) points.push_back(points[0]);
    for (std::size_t i = 1; i < points.size(); ++i) bars.push_back({points[i - 1], points[i]});
  }
  return bars;
}

}  // namespace test
