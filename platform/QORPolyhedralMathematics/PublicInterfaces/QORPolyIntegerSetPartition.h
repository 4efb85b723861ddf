#pragma once

#include <algorithm>
#include <numeric>
#include <vector>

/// The numbers from 0 on in subsets that grow together. A subset is known by its lowest number.
class QORPolyIntegerSetPartition {
 public:
  /// So many numbers, each alone.
  explicit QORPolyIntegerSetPartition(int count = 0) : _lower(count) {
    std::iota(_lower.begin(), _lower.end(), 0);
  }

  int Size() const { return static_cast<int>(_lower.size()); }
  /// The next number, alone.
  int Add() { return _lower.emplace_back(Size()); }

  int Find(int number) {
    while (_lower[number] != number) number = _lower[number] = _lower[_lower[number]];
    return number;
  }
  /// The subset of each number.
  const std::vector<int>& FindAll() {
    for (int& lower : _lower) lower = _lower[lower];  // that one is done already
    return _lower;
  }
  void Join(int a, int b) {
    a = Find(a), b = Find(b);
    _lower[std::max(a, b)] = std::min(a, b);
  }

 private:
  std::vector<int> _lower;  ///< a number of the same subset; the lowest one has itself
};
