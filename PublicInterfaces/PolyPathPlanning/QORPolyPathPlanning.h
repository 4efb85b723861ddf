#pragma once

#include <memory>
#include <vector>

#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyPathPlanningPath.h"

class QORBIHTree;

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
