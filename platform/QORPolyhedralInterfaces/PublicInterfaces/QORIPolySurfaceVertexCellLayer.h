#pragma once

#include "QORIPolyLayer.h"
#include "QORResult.h"

class QORPolyCell;

/// Tells which cell of a body a vertex of a face's surface lies on.
class QOR_EXPORT QORIPolySurfaceVertexCellLayer : public QORIPolyLayer {
 public:
  /// The body vertex or the edge under a surface vertex, with the number of the point there (for an edge the
  /// vertex of its curve, for a body vertex the position among its points); inside the face the face itself
  /// and the surface vertex.
  virtual HRESULT GetCell(int vertex, QORPolyCell*& cell, int& number) const = 0;
};
using QORIPolySurfaceVertexCellConstLayer = QORIPolySurfaceVertexCellLayer;
