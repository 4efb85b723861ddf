#pragma once

#include "QORPolyBodySelfCheck.h"

/// Tells whether a body meets itself elsewhere than where its triangles are joined.
///
///     unsigned char intersects = 0;
///     QORPolyBodySelfIntersector(body).Check(intersects);
///
/// It does so, too, where two smooth faces touch along a line inside both, and where a triangle without area
/// has a corner on the side of its neighbour, as in the files of many programs.
class QOR_EXPORT QORPolyBodySelfIntersector : public QORPolyBodySelfCheck {
 public:
  explicit QORPolyBodySelfIntersector(QORPolyBody& body,
                                      const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBodySelfCheck(body, tolerance) {}

  void ComputeCurves() { _computeCurves = true; }
  /// Faces that were found valid by an earlier check are only tested against others.
  void OptimizeCheckWithTags(bool optimize) { _optimize = optimize; }

  /// Tells whether the body meets itself: 0 if not. Returns E_FAIL if a coordinate is not finite, and E_ABORT
  /// if the check was stopped. A failure and a body without faces leave the answer as it was.
  HRESULT Check(unsigned char& intersects) { return Check(intersects, {}); }
  /// Checks only the faces at these positions, against each other and all others. An empty list stands for
  /// all.
  HRESULT Check(unsigned char& intersects, const QORRawCollint& faces);

 private:
  bool _computeCurves = false, _optimize = false;
};
