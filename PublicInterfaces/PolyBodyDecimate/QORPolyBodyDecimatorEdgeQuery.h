#pragma once

#include "QORExport.h"

class QORPolyEdge;

/// Chooses the edges that a decimation takes away before it starts.
class QOR_EXPORT QORPolyBodyDecimatorEdgeQuery {
 public:
  /// Returns true if the faces on both sides of this edge of the input are to become one.
  virtual bool operator()(const QORPolyEdge* edge) const = 0;

 protected:
  ~QORPolyBodyDecimatorEdgeQuery() = default;
};
