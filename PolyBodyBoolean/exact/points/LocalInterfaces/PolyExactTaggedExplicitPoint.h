#pragma once

#include "PolyExactExplicitPoint.h"

namespace Poly::Exact {

/// A vertex as a value, for arrays and pairs: its position, or the implicit point that it stands for.
struct TaggedExplicitPoint {
  const Point* tag = nullptr;  ///< not counted; null: the position is exact
  ExplicitPoint point{QORMathPoint()};

  TaggedExplicitPoint() = default;
  explicit TaggedExplicitPoint(const Point* tag_) : tag(tag_) {}
  explicit TaggedExplicitPoint(const QORMathPoint& position) : point(position) {}

  /// What the predicates take.
  const Point& Get() const { return tag ? *tag : point; }
};

}  // namespace Poly::Exact
