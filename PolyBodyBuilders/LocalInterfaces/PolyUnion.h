#pragma once

#include <numeric>
#include <vector>

/// Groups of numbers, which grow together; each is known by its lowest number.
class PolyUnion {
 public:
  explicit PolyUnion(int count) : _parents(count) { std::iota(_parents.begin(), _parents.end(), 0); }

  int Find(int number) {
    while (_parents[number] != number) number = _parents[number] = _parents[_parents[number]];
    return number;
  }
  void Join(int a, int b) {
    a = Find(a), b = Find(b);
    if (a < b)
      _parents[b] = a;
    else
      _parents[a] = b;
  }

 private:
  std::vector<int> _parents;
};
