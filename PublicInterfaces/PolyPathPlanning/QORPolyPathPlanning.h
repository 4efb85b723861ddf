#pragma once

#include <memory>
#include <vector>

#include "QORBIHContent.h"
#include "QORPolyPathPlanningPath.h"

class QORPolyPathPlanningBIHTree;

/// Finds a way for a point among bodies, which it passes at a distance of at least the tolerance. Only their
/// surfaces are in the way: the inside of a closed body is as free as the outside. Gaps and points that keep
/// less than about five times the tolerance from a surface may count as occupied. Space is explored as far as
/// a way needs it, and remembered for the next one.
class QOR_EXPORT QORPolyPathPlanning {
 public:
  using PlacedBody = QORBIHContent::PlacedBody;

  QORPolyPathPlanning();
  QORPolyPathPlanning(const QORPolyPathPlanning&) = delete;
  QORPolyPathPlanning& operator=(const QORPolyPathPlanning&) = delete;
  ~QORPolyPathPlanning();

  /// The bodies are read as runs need them, so give them again after a change.
  void SetGeometry(std::vector<PlacedBody> bodies);

  /// S_FALSE when no way leads there; E_FAIL when one of the points is too near to a body, or when a number
  /// is not finite; E_OUTOFMEMORY when the tolerance is far too small for the scene. A tolerance that is not
  /// above 0 counts as 1.
  HRESULT Run(const QORMathPoint& start, const QORMathPoint& target, double tolerance);
  /// Of the last run, and owned by the planner; null when that found none.
  QORPolyPathPlanningPath* GetPath() const { return _path.get(); }

 private:
  HRESULT PrepareTree(const QORMathBox& ends, double tolerance);

  std::vector<PlacedBody> _bodies;
  std::unique_ptr<QORPolyPathPlanningBIHTree> _tree;
  double _tolerance = 0;  ///< of the tree
  std::unique_ptr<QORPolyPathPlanningPath> _path;
};
