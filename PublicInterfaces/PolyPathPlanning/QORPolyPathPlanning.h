#pragma once

#include <memory>
#include <vector>

#include "QORBIHContent.h"
#include "QORPolyPathPlanningPath.h"

class QORPolyPathPlanningBIHTree;

namespace Poly::Planning {
class CellTree;
class ClosedSkins;
}  // namespace Poly::Planning

/// Finds a way for a point among bodies, which it passes at a distance of at least the tolerance.
///
///     QORRawCollPV scene;
///     for (const auto& part : parts) scene.Append(part.get()), scene.Append(nullptr);  // stays where it is
///     QORPolyPathPlanning planner;
///     planner.SetGeometry(scene);
///     if (planner.Run(from, to, radius) == S_OK) {
///       planner.GetPath()->Minimize();
///       for (const auto& element : *planner.GetPath()) use(element.point);
///     }
///
/// Only their surfaces are in the way: the inside of a closed body is as free as the outside. An opening has
/// to be a fifth wider than twice the tolerance, and a start or target as much farther from a surface than
/// the tolerance; less may count as occupied. In scenes that are too large for being explored so closely, an
/// opening may have to be several times as wide. Space is explored as far as a way needs it, and remembered
/// for the next one.
class QOR_EXPORT QORPolyPathPlanning {
 public:
  QORPolyPathPlanning();
  QORPolyPathPlanning(const QORPolyPathPlanning&) = delete;
  QORPolyPathPlanning& operator=(const QORPolyPathPlanning&) = delete;
  ~QORPolyPathPlanning();

  /// Sets the bodies, in a list with two entries for each: the `QORPolyBody` and its `QORMathTransformation`,
  /// or null for one that stays where it is. The planner holds the bodies and copies the transformations.
  /// Bodies are read as runs need them, so give them again after a change.
  void SetGeometry(const QORRawCollPV& bodies);

  /// Finds a way. If the tolerance is too small for exploring the scene, it looks for one that keeps a larger
  /// distance. Returns S_FALSE if none leads there, E_FAIL if one of the points is too near to a body or a
  /// number is not finite, and E_OUTOFMEMORY if it finds none but cannot rule out a tight one. A tolerance
  /// that is not above 0 counts as 1.
  HRESULT Run(const QORMathPoint& start, const QORMathPoint& target, double tolerance);
  /// Returns the way that the last run has found, or null. The planner owns it.
  QORPolyPathPlanningPath* GetPath() const { return _path.get(); }

 private:
  struct PlacedBody {
    zul::SharedPtr<QORPolyBody> body;
    QORMathTransformation placement;
    QORMathBox extent;                                         ///< empty until the body is read
    std::shared_ptr<const Poly::Planning::ClosedSkins> skins;  ///< null until somebody needs them
  };

  bool MeasureBodies();
  bool AreSeparated(const QORMathPoint& start, const QORMathPoint& target);
  HRESULT Search(const QORMathPoint& start, const QORMathPoint& target, const QORMathBox& space,
                 double tolerance, double effort);
  void PrepareTree(QORMathBox space, double tolerance, double effort);
  HRESULT SearchTightly(const QORMathPoint& start, const QORMathPoint& target, QORMathBox space,
                        double tolerance);

  std::vector<PlacedBody> _bodies;
  QORMathBox _extent;            ///< of the bodies; empty until they are read
  std::size_t _nbTriangles = 0;  ///< of the bodies
  std::unique_ptr<QORPolyPathPlanningBIHTree> _tree;
  double _tolerance = 0;                                ///< of the tree
  std::unique_ptr<Poly::Planning::CellTree> _cellTree;  ///< null until a way needs it
  std::unique_ptr<QORPolyPathPlanningPath> _path;
};
