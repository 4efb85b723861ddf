#pragma once

#include "QORPolyIntersectionChecker.h"

/// What the checks of a whole body against itself have in common.
class QOR_EXPORT QORPolyBodySelfCheck : public QORPolySelfCheckSettings {
 public:
  /// Hands the curves of the last check to the caller; null if there are none. A check that was stopped has
  /// those that it had found by then.
  std::unique_ptr<QORIPolyCurveIterator> GetCurves() { return std::move(_curves); }

 protected:
  /// The body stays the caller's.
  QORPolyBodySelfCheck(QORPolyBody& body, const QORTolerance& tolerance)
      : _body(body), _tolerance(tolerance) {}

  /// Options and findings are those of QORPolyIntersectionChecker. Without `faces` all faces are checked,
  /// else these, against all others. For a body without faces nothing is written.
  HRESULT Run(int options, double clearance, bool discardValidFaces, const QORRawCollint& faces,
              unsigned char& findings);

  QORPolyBody& _body;
  QORTolerance _tolerance;
  std::unique_ptr<QORIPolyCurveIterator> _curves;
  zul::SharedPtr<QORIPolyMesh> _triangles;
};
