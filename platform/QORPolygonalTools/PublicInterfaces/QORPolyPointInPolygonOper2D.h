#pragma once

#include <utility>
#include <vector>

#include "QORMathPoint2D.h"
#include "QORPolyExactArithmetic.h"

class QORPolyPolygon2D;

/// Tells exactly whether points lie in the solid faces of a polygon, as that was when the operator was made.
/// Each question takes time in proportion to the number of bars around those faces.
class QOR_EXPORT QORPolyPointInPolygonOper2D {
 public:
  enum Answer { Outside = -1, OnBorder = 0, Inside = 1 };

  /// An operator has found the faces of the polygon.
  QORPolyPointInPolygonOper2D(const QORPolyExactArithmetic& arithmetic, const QORPolyPolygon2D& polygon);

  int IsInsidePolygon(const QORMathPoint2D& point) const;

 private:
  QORPolyExactArithmetic _arithmetic;
  std::vector<std::pair<QORMathPoint2D, QORMathPoint2D>> _border;  ///< each bar from its lower end
};
