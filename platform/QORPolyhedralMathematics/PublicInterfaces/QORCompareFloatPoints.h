#pragma once

/// An order of points in single precision, in which those that count as one are equal. This class knows only
/// equal coordinates; derive from it for anything else.
class QORCompareFloatPoints {
 public:
  virtual ~QORCompareFloatPoints() = default;

  /// Returns a number below 0 if `a` comes first, above 0 if `b` does, and 0 if the two count as one.
  virtual int Compare(const float a[3], const float b[3]) const {
    for (int axis = 0; axis < 3; ++axis)
      if (a[axis] != b[axis]) return a[axis] < b[axis] ? -1 : 1;
    return 0;
  }
};
