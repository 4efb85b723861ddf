#pragma once

#include <algorithm>
#include <limits>

#include "QORMathPoint2D.h"

/// A box along the axes of the plane; it starts empty.
class QOR_EXPORT QORMathBox2D {
 public:
  double xmin = None, ymin = None, xmax = -None, ymax = -None;

  constexpr QORMathBox2D() = default;
  /// Spanned by two points in any order.
  constexpr QORMathBox2D(const QORMathPoint2D& p, const QORMathPoint2D& q) { AddInside(p), AddInside(q); }

  constexpr bool IsEmpty() const { return !(xmin <= xmax && ymin <= ymax); }
  constexpr void AddInside(const QORMathPoint2D& p) {
    xmin = std::min(xmin, p.x), ymin = std::min(ymin, p.y);
    xmax = std::max(xmax, p.x), ymax = std::max(ymax, p.y);
  }
  constexpr void AddInside(const QORMathBox2D& box) {
    xmin = std::min(xmin, box.xmin), ymin = std::min(ymin, box.ymin);
    xmax = std::max(xmax, box.xmax), ymax = std::max(ymax, box.ymax);
  }
  /// Moves every side outwards.
  constexpr void Inflate(double distance) {
    xmin -= distance, ymin -= distance;
    xmax += distance, ymax += distance;
  }

 private:
  static constexpr double None = std::numeric_limits<double>::infinity();
};
