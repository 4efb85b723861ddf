#pragma once

#include <array>
#include <iosfwd>
#include <span>

#include "PolyExactCoordinates.h"
#include "QORMathPoint.h"
#include "QORPolyRefCounted.h"
#include "QORSharedPtr.h"

class QORMathBox;

namespace Poly::Exact {

/// A point that is never rounded before a decision: given by its coordinates, or by the lines and planes that
/// meet in it. Points do not change, and any number of threads may read one. Short-lived ones may stand on
/// the stack.
///
/// Each kind has an uncached class, which holds only what defines the point, and a caching one for points
/// that are asked again and again. A kind of your own derives from this class.
class Point : public QORPolyRefCounted {
 public:
  /// Three input points.
  using Plane = std::array<QORMathPoint, 3>;

  /// Whether it is an `UncachedExplicitPoint` or derives from it.
  bool IsExplicit() const { return _isExplicit; }
  /// Whether the lines and planes meet in exactly one point. The coordinates of other points mean nothing.
  virtual bool IsValid() const = 0;
  /// The planes among the lines and planes that define it.
  virtual std::span<const Plane> GetPlanes() const { return {}; }
  /// Returns true if what defines the point puts it into this plane. It may lie there all the same if not.
  virtual bool IsDefinedIn(const Plane&) const { return false; }
  /// Adds the input points that define it.
  virtual void AddToBox(QORMathBox& box) const = 0;
  /// The nearest double for each coordinate: equal points give equal positions, however they are defined.
  virtual QORMathPoint GetApproximation() const = 0;
  /// The same point in the caching class of its kind, with empty caches; null for a kind that has none.
  virtual zul::SharedPtr<Point> CreateCachedCopy() const = 0;
  /// A tag and the input points, without a line end.
  virtual void Print(std::ostream& out) const = 0;

  virtual ExactCoordinates GetExactCoordinates() const = 0;
  virtual FilteredCoordinates GetFilteredCoordinates() const = 0;
  virtual IntervalCoordinates GetIntervalCoordinates() const = 0;

  /// Whether its intervals come without computing. They decide more than the filter, which then saves
  /// nothing.
  bool HasIntervalsAtHand() const { return _hasIntervalsAtHand; }

 protected:
  Point() = default;
  Point(const Point&) = default;
  Point& operator=(const Point&) = default;

 private:
  friend class UncachedExplicitPoint;
  template <class>
  friend class CachingPoint;

  bool _isExplicit = false;
  bool _hasIntervalsAtHand = false;
};

}  // namespace Poly::Exact
