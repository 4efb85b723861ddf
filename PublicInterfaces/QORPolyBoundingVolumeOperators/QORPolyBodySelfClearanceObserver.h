#pragma once

#include "QORListValQORMathPoint.h"
#include "QORPolyCellId.h"
#include "QORPolyObserver.h"

/// Gets the pairs of triangles that a check of a body against itself finds, on the thread that called the
/// check and in the same order every time. Each triangle is named by its face and its number in the face's
/// mesh.
class QOR_EXPORT QORPolyBodySelfClearanceObserver : public QORPolyObserver<QORPolyBodySelfClearanceObserver> {
 public:
  /// Two triangles closer than the clearance, and the weights of their corners that give the closest points.
  virtual void AddClearance(QORCellId* firstFace, int firstTriangle, const QORMathPoint& firstWeights,
                            QORCellId* secondFace, int secondTriangle, const QORMathPoint& secondWeights,
                            double distance) = 0;
  /// Two triangles that meet: in one point, along a segment, whose two ends are given, or over an area; then
  /// the points are the corners of the first and of the second.
  virtual void AddIntersection(QORCellId* firstFace, int firstTriangle, QORCellId* secondFace,
                               int secondTriangle, const QORListValQORMathPoint& points) = 0;
  /// Anything but 0 ends the check. It answers with what was found by then, or with E_ABORT if that is
  /// nothing.
  virtual int Progress(int /*done*/, int /*total*/) { return 0; }
};
