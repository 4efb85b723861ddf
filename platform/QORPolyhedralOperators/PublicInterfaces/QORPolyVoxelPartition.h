#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "QORMathBox.h"

/// Cubes of one size over a box. It only numbers them; what they hold is up to the caller.
class QORPolyVoxelPartition {
 public:
  static constexpr int MostVoxels = 1 << 20;  ///< along one axis; the cubes grow where that is too few

  /// The size must be positive.
  QORPolyVoxelPartition(const QORMathBox& box, double voxelSize) : _low(box.GetLow()), _size(voxelSize) {
    const QORMathVector extent = box.GetDiagonal();
    for (int axis = 0; axis < 3; ++axis) _size = std::max(_size, extent[axis] / MostVoxels);
    for (int axis = 0; axis < 3; ++axis)
      _counts[axis] = Clamp(std::ceil(extent[axis] / _size), 1, MostVoxels);
  }

  int GetNbVoxels(int axis) const { return _counts[axis]; }
  /// Indices count from 0. A point outside the box gets the nearest voxel.
  void GetVoxel(const QORMathPoint& point, int& i, int& j, int& k) const {
    int* const indices[3] = {&i, &j, &k};
    for (int axis = 0; axis < 3; ++axis)
      *indices[axis] = Clamp((point[axis] - _low[axis]) / _size, 0, _counts[axis] - 1);
  }
  std::int64_t GetVoxelNumber(int i, int j, int k) const {
    return (std::int64_t{k} * _counts[1] + j) * _counts[0] + i;
  }
  /// Returns a box that holds every point to which `GetVoxel` gives this voxel. On the outside of the
  /// partition it goes on to infinity.
  QORMathBox GetVoxelBox(int i, int j, int k) const {
    constexpr double Infinite = std::numeric_limits<double>::infinity();
    const int indices[3] = {i, j, k};
    QORMathPoint low, high;
    for (int axis = 0; axis < 3; ++axis) {
      // GetVoxel rounds a point's offset, and then the quotient, which is at most MostVoxels.
      const double margin = 1e-9 * _size + 1e-15 * std::abs(_low[axis]);
      const int index = indices[axis];
      low[axis] = index == 0 ? -Infinite : _low[axis] + index * _size - margin;
      high[axis] = index == _counts[axis] - 1 ? Infinite : _low[axis] + (index + 1) * _size + margin;
    }
    return QORMathBox(low, high);
  }

 private:
  static int Clamp(double value, int low, int high) {
    return value >= high ? high : value > low ? static_cast<int>(value) : low;
  }

  QORMathPoint _low;
  double _size;
  int _counts[3];
};
