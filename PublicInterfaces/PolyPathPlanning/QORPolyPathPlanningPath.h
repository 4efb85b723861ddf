#pragma once

#include <vector>

#include "QORPolyPathPlanningPathElement.h"

/// A way through boxes of free space. Its elements are in turn a box and the portal to the next one: the
/// piece of a side that the two have in common. Their points form a polyline from the start to the target
/// that stays in the boxes; a box on the way repeats the point of the portal before it. A way within one box
/// has that box twice.
class QOR_EXPORT QORPolyPathPlanningPath {
 public:
  void Append(const QORPolyPathPlanningPathElement& element) { _elements.push_back(element); }
  /// Pulls the line taut, by moving the points in their portals. E_FAIL with fewer than three elements.
  HRESULT Minimize();

  int Size() const { return static_cast<int>(_elements.size()); }
  double GetLength() const;
  auto begin() const { return _elements.begin(); }
  auto end() const { return _elements.end(); }

  // These move a cursor over the elements.
  void Begin() { _cursor = 0; }
  bool End() const { return _cursor >= _elements.size(); }
  QORPolyPathPlanningPath& operator++() { return _cursor += !End(), *this; }
  QORMathBox GetBox() const { return End() ? QORMathBox() : _elements[_cursor].box; }
  QORMathPoint GetPoint() const { return End() ? QORMathPoint() : _elements[_cursor].point; }

 private:
  std::vector<QORPolyPathPlanningPathElement> _elements;
  std::size_t _cursor = 0;
};
