#pragma once

#include <vector>

#include "PolyLargeArray.h"
#include "PolyOverlayTriangleIndexMap.h"

namespace PolyOverlay {

/// One value for each triangle of a face. A triangle that has not been given one has the default value.
template <class Value>
class TriangleValueTable {
 public:
  explicit TriangleValueTable(const TriangleIndexMap& rows) : _rows(rows) {}

  bool Contains(int triangle) const { return _rows.GetRow(triangle) != TriangleIndexMap::NoRow; }
  const Value& Get(int triangle) const {
    static const Value none{};
    const auto row = static_cast<std::size_t>(_rows.GetRow(triangle));
    return row < _values.size() ? _values[row] : none;
  }
  /// Puts the default value back.
  void Reset(int triangle) {
    const auto row = static_cast<std::size_t>(_rows.GetRow(triangle));
    if (row < _values.size()) _values[row] = Value{};
  }

 protected:
  /// The value for writing, or null for a triangle that is not known. The next call may move it.
  Value* Edit(int triangle) {
    const int row = _rows.GetRow(triangle);
    if (row == TriangleIndexMap::NoRow) return nullptr;
    if (_values.empty()) Poly::ReserveLarge(_values, _rows.GetCapacity(), Poly::AllThreads);
    if (row >= static_cast<int>(_values.size())) _values.resize(_rows.GetCapacity());
    return &_values[row];
  }

 private:
  const TriangleIndexMap& _rows;
  std::vector<Value> _values;
};

}  // namespace PolyOverlay
