#pragma once

#include <algorithm>
#include <limits>

#include "QORMathPoint.h"
#include "QORResult.h"

class QORMathLine;

/// A box along the axes. It starts empty, and an empty box stays so until something is added to it.
class QOR_EXPORT QORMathBox {
 public:
  constexpr QORMathBox() = default;
  /// Spanned by two points in any order.
  constexpr QORMathBox(const QORMathPoint& p, const QORMathPoint& q) { AddInside(p), AddInside(q); }
  constexpr QORMathBox(const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r)
      : QORMathBox(p, q) {
    AddInside(r);
  }

  constexpr bool IsEmpty() const { return !(_low.x <= _high.x && _low.y <= _high.y && _low.z <= _high.z); }
  void SetEmpty() { *this = {}; }

  /// A coordinate that is NaN is passed over.
  constexpr void AddInside(const QORMathPoint& p) {
    _low = {std::min(_low.x, p.x), std::min(_low.y, p.y), std::min(_low.z, p.z)};
    _high = {std::max(_high.x, p.x), std::max(_high.y, p.y), std::max(_high.z, p.z)};
  }
  constexpr void AddInside(double x, double y, double z) { AddInside({x, y, z}); }
  constexpr void AddInside(const QORMathBox& box) {
    if (!box.IsEmpty()) AddInside(box._low), AddInside(box._high);
  }
  /// Moves every side outwards; a box that shrinks to nothing becomes empty.
  constexpr void Inflate(double distance) {
    const QORMathVector margin(distance, distance, distance);
    _low -= margin, _high += margin;
    if (IsEmpty()) *this = {};
  }
  /// Scales about the centre.
  void LocalScale(double factor);

  /// The corner of the smallest coordinates. Meaningless when empty, as is all below that is no question.
  constexpr const QORMathPoint& GetLow() const { return _low; }
  constexpr const QORMathPoint& GetHigh() const { return _high; }
  constexpr QORMathPoint GetBoxCenter() const { return _low * 0.5 + _high * 0.5; }
  /// From the low to the high corner; zero when empty.
  constexpr QORMathVector GetDiagonal() const { return IsEmpty() ? QORMathVector() : _high - _low; }
  constexpr double Volume() const { return GetDiagonal().x * GetDiagonal().y * GetDiagonal().z; }
  /// Fails on an empty box and leaves the limits as they were.
  HRESULT GetLimits(double& xmin, double& xmax, double& ymin, double& ymax, double& zmin, double& zmax) const;

  constexpr bool IsContaining(const QORMathPoint& p, double tolerance = 0.0) const {
    return p.x >= _low.x - tolerance && p.x <= _high.x + tolerance && p.y >= _low.y - tolerance &&
           p.y <= _high.y + tolerance && p.z >= _low.z - tolerance && p.z <= _high.z + tolerance;
  }
  /// Boxes that touch intersect.
  constexpr bool IsIntersecting(const QORMathBox& box, double tolerance = 0.0) const {
    return box._low.x <= _high.x + tolerance && box._high.x >= _low.x - tolerance &&
           box._low.y <= _high.y + tolerance && box._high.y >= _low.y - tolerance &&
           box._low.z <= _high.z + tolerance && box._high.z >= _low.z - tolerance;
  }
  /// Never misses a line that meets the box; rounding may let one in that passes by closely.
  bool IsIntersecting(const QORMathLine& line) const;

  /// 0 inside; infinite when empty.
  double SquareDistanceTo(const QORMathPoint& p) const { return SquareDistanceTo(QORMathBox(p, p)); }
  double SquareDistanceTo(const QORMathBox& box) const;

 private:
  static constexpr double None = std::numeric_limits<double>::infinity();
  QORMathPoint _low{None, None, None}, _high{-None, -None, -None};
};
