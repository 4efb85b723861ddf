#pragma once

#include <algorithm>
#include <cmath>

#include "QORMathBox.h"

/// A small box for long tables of them: six floats, rounded outwards, so that it always contains what it was
/// made from. Empty when a lower limit lies above the upper one, as after construction.
class QOR_EXPORT QORPolyBoxf {
 public:
  float low[3] = {1, 1, 1}, high[3] = {-1, -1, -1};

  constexpr QORPolyBoxf() = default;
  explicit QORPolyBoxf(const QORMathBox& box) {
    if (box.IsEmpty()) return;
    for (int axis = 0; axis < 3; ++axis)
      low[axis] = RoundDown(box.GetLow()[axis]), high[axis] = RoundUp(box.GetHigh()[axis]);
  }
  /// The empty box for an empty box.
  explicit operator QORMathBox() const {
    return IsEmpty() ? QORMathBox() : QORMathBox({low[0], low[1], low[2]}, {high[0], high[1], high[2]});
  }

  bool IsEmpty() const { return !(low[0] <= high[0] && low[1] <= high[1] && low[2] <= high[2]); }
  bool operator==(const QORPolyBoxf&) const = default;

  void AddInside(const QORPolyBoxf& box) {
    if (box.IsEmpty()) return;
    if (IsEmpty()) {
      *this = box;
      return;
    }
    for (int axis = 0; axis < 3; ++axis)
      low[axis] = std::min(low[axis], box.low[axis]), high[axis] = std::max(high[axis], box.high[axis]);
  }
  void AddInside(const QORMathPoint& p) { AddInside(QORPolyBoxf(QORMathBox(p, p))); }
  void Inflate(double distance) {
    if (IsEmpty()) return;
    for (int axis = 0; axis < 3; ++axis)
      low[axis] = RoundDown(low[axis] - distance), high[axis] = RoundUp(high[axis] + distance);
  }

  /// Boxes that touch intersect. Two boxes that are not empty are expected.
  bool IsIntersecting(const QORPolyBoxf& box) const {
    return low[0] <= box.high[0] && box.low[0] <= high[0] && low[1] <= box.high[1] && box.low[1] <= high[1] &&
           low[2] <= box.high[2] && box.low[2] <= high[2];
  }

  /// The nearest float that is not above, or not below, the value.
  static float RoundDown(double value) {
    const float nearest = static_cast<float>(value);
    return nearest > value ? std::nextafter(nearest, -HUGE_VALF) : nearest;
  }
  static float RoundUp(double value) {
    const float nearest = static_cast<float>(value);
    return nearest < value ? std::nextafter(nearest, HUGE_VALF) : nearest;
  }
};
