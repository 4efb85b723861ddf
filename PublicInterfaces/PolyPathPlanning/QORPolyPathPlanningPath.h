#pragma once

#include <vector>

#include "QORMathBox.h"

/// A way through boxes of free space: the start, a point on every side that leads from one box into the next,
/// and the target. The straight lines between them lie in the boxes.
class QOR_EXPORT QORPolyPathPlanningPath {
 public:
  struct Element {
    QORMathBox box;  ///< where the point may lie: the piece of the side, or the point alone at both ends
    QORMathPoint point;
  };

  int Size() const { return static_cast<int>(_elements.size()); }
  const QORMathBox& GetBox(int index) const { return _elements[index].box; }        ///< from 0
  const QORMathPoint& GetPoint(int index) const { return _elements[index].point; }  ///< from 0
  double GetLength() const;

  /// The point of a side over which the way from a to b is short: that of the straight line, if it goes
  /// through there.
  static QORMathPoint Cross(const QORMathPoint& a, const QORMathPoint& b, const QORMathBox& side);

  void Append(const Element& element) { _elements.push_back(element); }
  /// Pulls the line taut.
  void Minimize();

 private:
  std::vector<Element> _elements;
};
