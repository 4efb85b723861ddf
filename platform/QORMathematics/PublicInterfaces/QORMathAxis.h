#pragma once

#include "QORMathPoint.h"

/// A frame: an origin and three directions, kept as they are given. By default the standard frame of the
/// model.
class QOR_EXPORT QORMathAxis {
 public:
  constexpr QORMathAxis() = default;
  constexpr QORMathAxis(const QORMathPoint& origin, const QORMathVector& first, const QORMathVector& second,
                        const QORMathVector& third)
      : _origin(origin), _directions{first, second, third} {}

  constexpr const QORMathPoint& GetOrigin() const { return _origin; }
  constexpr void SetOrigin(const QORMathPoint& origin) { _origin = origin; }
  constexpr const QORMathVector& GetFirstDirection() const { return _directions[0]; }
  constexpr const QORMathVector& GetSecondDirection() const { return _directions[1]; }
  constexpr const QORMathVector& GetThirdDirection() const { return _directions[2]; }

 private:
  QORMathPoint _origin;
  QORMathVector _directions[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
};
