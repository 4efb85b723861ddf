#pragma once

#include "QORPolyBodySelfCheck.h"

/// Tells whether a body meets itself, or has two triangles that share no corner and are closer than a
/// clearance. Such triangles may also lie side by side in one piece of surface, beside a thin triangle or
/// where the mesh is finer than the clearance. So to look for thin walls and narrow slots, cast rays.
class QOR_EXPORT QORPolyBodySelfClearance : public QORPolyBodySelfCheck {
 public:
  explicit QORPolyBodySelfClearance(QORPolyBody& body,
                                    const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBodySelfCheck(body, tolerance) {}

  /// Without this, the check only looks for an intersection and passes over the clearance.
  void ComputeCurvesAndTriangles() { _computeAll = true; }

  /// Gives bits of QORPolyIntersectionChecker::Finding. E_INVALIDARG when the clearance is no number, E_FAIL
  /// when a coordinate is not finite, E_ABORT when the check was stopped. A failure and a body without faces
  /// leave the answer as it was.
  HRESULT Check(double clearance, unsigned char& findings);

  /// Copies of the triangles that are too close, two a pair; null when there are none.
  zul::SharedPtr<QORIPolyMesh> GetTriangles() const { return _triangles; }

 private:
  bool _computeAll = false;
};
