#include "QORPolyPathPlanningPortal.h"

#include <algorithm>
#include <cmath>
#include <utility>

/// Limits that the straight line misses are kept one after the other, and the rest follows as if the way were
/// folded flat along the limit.
QORMathPoint CrossPortal(const QORMathPoint& a, const QORMathPoint& b, const QORMathBox& portal) {
  const QORMathPoint &low = portal.GetLow(), &high = portal.GetHigh();
  const int flat = low.x == high.x ? 0 : low.y == high.y ? 1 : 2;
  const int u = (flat + 1) % 3, v = (flat + 2) % 3;
  const auto between = [](double p, double q, double fromP, double toQ) {
    return fromP + toQ > 0 ? (p * toQ + q * fromP) / (fromP + toQ) : p;
  };
  const auto norm = [](double x, double y) { return std::sqrt(x * x + y * y); };
  const double fromA = std::abs(a[flat] - low[flat]), toB = std::abs(b[flat] - low[flat]);
  QORMathPoint x = low;
  x[u] = between(a[u], b[u], fromA, toB), x[v] = between(a[v], b[v], fromA, toB);
  for (const auto& [outside, other] : {std::pair(u, v), {v, u}}) {
    const double kept = std::clamp(x[outside], low[outside], high[outside]);
    if (kept == x[outside]) continue;
    x[outside] = kept;
    x[other] = between(a[other], b[other], norm(fromA, a[outside] - kept), norm(toB, b[outside] - kept));
    x[other] = std::clamp(x[other], low[other], high[other]);
  }
  return x;
}
