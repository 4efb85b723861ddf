#pragma once

#include <memory>
#include <vector>

#include "QORMathBox.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"

class QORBIHTree;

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

  void Append(const Element& element) { _elements.push_back(element); }
  /// Pulls the line taut.
  void Minimize();

 private:
  std::vector<Element> _elements;
};

/// Finds a way for a point among bodies, which it passes at a distance of at least the tolerance. Space is
/// explored as far as a way needs it, and remembered for the next one.
class QOR_EXPORT QORPolyPathPlanning {
 public:
  QORPolyPathPlanning();
  QORPolyPathPlanning(const QORPolyPathPlanning&) = delete;
  QORPolyPathPlanning& operator=(const QORPolyPathPlanning&) = delete;
  ~QORPolyPathPlanning();

  struct PlacedBody {
    zul::SharedPtr<const QORPolyBody> body;
    QORMathTransformation placement;
  };
  /// The bodies are read at the next run.
  void SetGeometry(std::vector<PlacedBody> bodies);

  /// S_FALSE when no way leads there; E_FAIL when one of the points is too near to a body; E_OUTOFMEMORY when
  /// the tolerance is far too small for the scene. A tolerance that is not above 0 counts as 1.
  HRESULT Run(const QORMathPoint& start, const QORMathPoint& target, double tolerance);
  /// Of the last run; null when it found none.
  const QORPolyPathPlanningPath* GetPath() const { return _path.get(); }

 private:
  HRESULT Search(const QORMathPoint& start, const QORMathPoint& target);

  std::vector<PlacedBody> _bodies;
  std::unique_ptr<QORBIHTree> _tree;
  std::unique_ptr<QORPolyPathPlanningPath> _path;
};
