#pragma once

#include <limits>

#include "QORPolyMathGeoDistanceUtil.h"

namespace Poly::Measures {

/// What a measure looks for in pairs of elements, as a cost: the smaller the better. The cost is the squared
/// distance, negative when the largest one is wanted.
class MeasureGoal {
 public:
  using Util = QORPolyMathGeoDistanceUtil;
  using Element = Util::Element;

  virtual ~MeasureGoal() = default;

  /// Returns the cost of a pair of elements, which is infinite if the pair has no such distance. `at` gets
  /// the point on each element.
  virtual double GetCost(const Element& first, const Element& second, Util::Points& at) const = 0;
  /// Returns a lower bound: no pair of elements in the two boxes costs less.
  virtual double BoundingVolumeToBoundingVolumeMeasure(const QORMathBox& first,
                                                       const QORMathBox& second) const = 0;
  /// What is known of all ways from a point of one place to a point of another.
  struct Ways {
    QORMathVector direction;
    double least, most;  ///< that they measure along the direction; only the first is a close guess
    double aside;        ///< the most that they measure across it
  };
  /// Boxes are a poor guess where surfaces run aslant. So places are compared along a direction as well,
  /// chosen by the way between them and by how their surfaces lie (0 when that is not known).
  virtual QORMathVector GetDirection(const QORMathVector& way, const QORMathVector& normalOfFirst = {},
                                     const QORMathVector& normalOfSecond = {}) const = 0;
  /// Returns a lower bound for the cost of all pairs of elements between which the ways are like that.
  virtual double GetBound(const Ways& ways) const = 0;
  /// Returns the same bound for an element without end and all elements in a box.
  virtual double GetBound(const Element& /*endless*/, const QORMathBox&) const {
    return -std::numeric_limits<double>::max();
  }

 protected:
  // The distances of any two elements.
  static constexpr Util::Smallest<const Element&, const Element&> Smallest{};
  static constexpr Util::Largest<const Element&, const Element&> Largest{};
  static constexpr Util::Farthest<const Element&, const Element&> Farthest{};
  static constexpr Util::Way<const Element&, const Element&> Way{};
};

}  // namespace Poly::Measures
