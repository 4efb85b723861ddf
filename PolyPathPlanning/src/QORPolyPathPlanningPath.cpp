#include "QORPolyPathPlanningPath.h"

#include <algorithm>
#include <cmath>
#include <utility>

/// Limits that the straight line misses are kept one after the other, and the rest follows as if the way were
/// folded flat along the limit.
QORMathPoint QORPolyPathPlanningPath::Cross(const QORMathPoint& a, const QORMathPoint& b,
                                            const QORMathBox& side) {
  const QORMathPoint &low = side.GetLow(), &high = side.GetHigh();
  const int flat = low.x == high.x ? 0 : low.y == high.y ? 1 : 2;
  const int u = (flat + 1) % 3, v = (flat + 2) % 3;
  const auto between = [](double p, double q, double fromP, double toQ) {
    return fromP + toQ > 0 ? (p * toQ + q * fromP) / (fromP + toQ) : p;
  };
  double fromA = std::abs(a[flat] - low[flat]), toB = std::abs(b[flat] - low[flat]);
  QORMathPoint x = low;
  x[u] = between(a[u], b[u], fromA, toB), x[v] = between(a[v], b[v], fromA, toB);
  for (const auto& [outside, other] : {std::pair(u, v), {v, u}}) {
    const double kept = std::clamp(x[outside], low[outside], high[outside]);
    if (kept == x[outside]) continue;
    x[outside] = kept;
    x[other] =
        between(a[other], b[other], std::hypot(fromA, a[outside] - kept), std::hypot(toB, b[outside] - kept));
    x[other] = std::clamp(x[other], low[other], high[other]);
  }
  return x;
}

double QORPolyPathPlanningPath::GetLength() const {
  double length = 0;
  for (int i = 1; i < Size(); ++i) length += GetPoint(i - 1).DistanceTo(GetPoint(i));
  return length;
}

void QORPolyPathPlanningPath::Minimize() {
  // Every point moves to its best place between its neighbours, until nothing gains any more.
  double before = GetLength();
  for (int sweep = 0; sweep < 10 * Size(); ++sweep) {
    for (int i = 1; i + 1 < Size(); ++i)
      _elements[i].point = Cross(_elements[i - 1].point, _elements[i + 1].point, _elements[i].box);
    for (int i = Size() - 2; i > 0; --i)
      _elements[i].point = Cross(_elements[i - 1].point, _elements[i + 1].point, _elements[i].box);
    const double length = GetLength();
    if (!(length < before * (1 - 1e-9))) break;
    before = length;
  }
}
