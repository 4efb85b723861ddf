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

  /// Sets the bodies. They are read as runs need them, so give them again after a change.
  void SetGeometry(std::vector<PlacedBody> bodies);

  /// Finds a way. Returns S_FALSE if none leads there, E_FAIL if one of the points is too near to a body or a
  /// number is not finite, and E_OUTOFMEMORY if the tolerance is far too small for the scene. A tolerance
  /// that is not above 0 counts as 1.
  HRESULT Run(const QORMathPoint& start, const QORMathPoint& target, double tolerance);
  /// Returns the way that the last run has found, or null. The planner owns it.
  QORPolyPathPlanningPath* GetPath() const { return _path.get(); }

 private:
  HRESULT PrepareTree(const QORMathBox& ends, double tolerance);

  std::vector<PlacedBody> _bodies;
  std::unique_ptr<QORPolyPathPlanningBIHTree> _tree;
  double _tolerance = 0;  ///< of the tree
  std::unique_ptr<QORPolyPathPlanningPath> _path;
};
