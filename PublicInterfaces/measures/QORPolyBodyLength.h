#pragma once

#include "QORMathPoint.h"
#include "QORResult.h"

class QORPolyBody;
class QORPolyEdge;

/// Measures how long edges are. Points for which there is no edge are left as they were.
class QOR_EXPORT QORPolyBodyLength {
 public:
  /// The middle lies half the length away from the start, along the edge.
  HRESULT ComputeEdgeLength(const QORPolyEdge& edge, double& length, QORMathPoint& start, QORMathPoint& end,
                            QORMathPoint& middle, QORMathPoint& centroid) const;

  /// All edges of the body together. For an open chain `first` and `second` are its two ends, for closed
  /// loops those of the first edge. The middle is that of the last edge.
  HRESULT ComputeEdgesLength(const QORPolyBody& body, double& length, QORMathPoint& first,
                             QORMathPoint& second, QORMathPoint& middle, QORMathPoint& centroid) const;
  HRESULT ComputeEdgesLength(const QORPolyBody& body, double& length, QORMathPoint& first,
                             QORMathPoint& second, QORMathPoint& middle) const {
    QORMathPoint centroid;
    return ComputeEdgesLength(body, length, first, second, middle, centroid);
  }
};
