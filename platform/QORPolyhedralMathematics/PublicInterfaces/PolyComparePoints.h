#pragma once

#include "QORMathPoint.h"

// Two total orders of positions. They know no tolerance: the answer is 0 only for equal points.

namespace Poly {

/// Orders by x, then y, then z. Returns -2 when `p` lies left of `q`, +2 when it lies right of it.
constexpr int CompareLeftRight(const QORMathPoint& p, const QORMathPoint& q) {
  if (p.x != q.x) return p.x < q.x ? -2 : 2;
  if (p.y != q.y) return p.y < q.y ? -2 : 2;
  if (p.z != q.z) return p.z < q.z ? -2 : 2;
  return 0;
}

/// Orders by z, then y, then x. Returns -1 when `p` lies below `q`, +1 when it lies above it.
constexpr int CompareBelowAbove(const QORMathPoint& p, const QORMathPoint& q) {
  if (p.z != q.z) return p.z < q.z ? -1 : 1;
  if (p.y != q.y) return p.y < q.y ? -1 : 1;
  if (p.x != q.x) return p.x < q.x ? -1 : 1;
  return 0;
}

}  // namespace Poly
