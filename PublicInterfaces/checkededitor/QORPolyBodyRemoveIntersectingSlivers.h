#pragma once

#include <memory>

#include "QORPolyBodyGeoCheckerObserver.h"
#include "QORPolyBodyIntersectionAnomalyList.h"

class QORPolyBody;
class QORPolyBodyCheckedEditor;
class QORProgressCallback;

/// Removes the intersections that thin triangles make with triangles close by on the same surface, within
/// three rings of points. It flips bars and merges points through a checked editor, those edits first that
/// change the shape least, and keeps an edit only when it lowers the number of intersecting pairs.
/// Intersections between distant parts of the surface stay. The editor has to outlive the operator.
class QOR_EXPORT QORPolyBodyRemoveIntersectingSlivers {
 public:
  /// Collects the intersections that a `QORPolyBodyGeoChecker` finds, without their points.
  class QOR_EXPORT GeoCheckObserver : public QORPolyBodyGeoCheckerObserver {
   public:
    using QORPolyBodyGeoCheckerObserver::AddIntersection;
    void AddIntersection(QORPolyFace* firstFace, QORIPolyMesh*, int firstTriangle, QORPolyFace* secondFace,
                         QORIPolyMesh*, int secondTriangle, const QORListValQORMathPoint&) override {
      _anomalies.AddPair(firstTriangle, firstFace, secondTriangle, secondFace);
    }
    const QORPolyBodyIntersectionAnomalyList& GetAnomalyList() const { return _anomalies; }

   private:
    QORPolyBodyIntersectionAnomalyList _anomalies;
  };

  /// `Run` will look for the intersections itself.
  explicit QORPolyBodyRemoveIntersectingSlivers(QORPolyBodyCheckedEditor& editor);
  /// Treats all intersections of these triangles. Their faces are those of the editor's input or of its copy.
  QORPolyBodyRemoveIntersectingSlivers(QORPolyBodyCheckedEditor& editor,
                                       const QORPolyBodyIntersectionAnomalyList& anomalies);
  ~QORPolyBodyRemoveIntersectingSlivers();
  QORPolyBodyRemoveIntersectingSlivers(const QORPolyBodyRemoveIntersectingSlivers&) = delete;
  QORPolyBodyRemoveIntersectingSlivers& operator=(const QORPolyBodyRemoveIntersectingSlivers&) = delete;

  /// Each edit changes the shape by less than this length. Unless it is above 0, it is 0.002 times the
  /// diagonal of the body's box.
  HRESULT SetTolerance(double tolerance);
  /// Not counted; may be null.
  HRESULT SetProgressCallback(QORProgressCallback* callback);

  /// S_OK when no intersection is left; S_FALSE when some are, or when distant parts intersected at the
  /// start. E_FAIL, without any edit, when an anomaly names no triangle. After E_ABORT the edits made so far
  /// stay.
  HRESULT Run();

  /// Whether a merge, even one that was taken back, has pinched or glued the surface.
  bool TopologyChanged() const;
  /// Copies the editor's body; the caller gets one reference. E_FAIL when the topology has changed, unless
  /// forced.
  HRESULT GetResult(QORPolyBody*& result, bool force);
  /// The same; null on failure.
  zul::SharedPtr<QORPolyBody> GetResult(bool force);

 private:
  class Impl;
  std::unique_ptr<Impl> _impl;
};
