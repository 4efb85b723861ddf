#pragma once

#include <vector>

#include "QORResult.h"

namespace PolyOverlay {

/// Gives each living triangle of a face its row in the face's tables. The rows of removed triangles are given
/// out again, so that the tables do not grow while a face is cut in place.
class TriangleIndexMap {
 public:
  static constexpr int NoRow = -1;

  /// Room for triangles up to that number; only a hint.
  void Reserve(int highestTriangle) { _rows.reserve(highestTriangle + 1); }
  /// S_FALSE, with the row that it has, for a triangle that is known.
  HRESULT Insert(int triangle, int& row);
  /// S_FALSE for a triangle that is not known.
  HRESULT Remove(int triangle);
  int GetRow(int triangle) const {
    return static_cast<unsigned>(triangle) < _rows.size() ? _rows[triangle] : NoRow;
  }
  /// All rows are below this number.
  int GetCapacity() const { return _capacity; }

 private:
  std::vector<int> _rows;  ///< by triangle
  std::vector<int> _freeRows;
  int _capacity = 0;
};

}  // namespace PolyOverlay
