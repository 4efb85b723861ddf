#pragma once

#include <optional>
#include <vector>

#include "QORPolyElement2D.h"

/// One value for each vertex, or each bar, of a polygon that has been given one. Whoever clears the polygon
/// clears its layers too.
template <class Element, class Value>
class QORPolyPolygonLayer2D {
 public:
  void Set(const Element* element, const Value& value) {
    if (element->index >= static_cast<int>(_values.size())) _values.resize(element->index + 1);
    _values[element->index] = value;
  }
  std::optional<Value> Get(const Element* element) const {
    return element->index < static_cast<int>(_values.size()) ? _values[element->index] : std::nullopt;
  }
  void Clear() { _values.clear(); }

  /// The survivor of a merge keeps its value; without one it takes the other's.
  void Merge(const Element* kept, const Element* gone) {
    if (const std::optional<Value> value = Get(gone); value && !Get(kept)) Set(kept, *value);
  }

 private:
  std::vector<std::optional<Value>> _values;
};
