#pragma once

#include "QORPolyPolygonOverlayOptions2D.h"
#include "QORResult.h"

class QORPolyPolygon2D;

/// Splits and merges the bars that are present in a polygon until they meet in vertices only, and finds the
/// faces between them.
class QOR_EXPORT QORPolyPolygonOverlay2D {
 public:
  explicit QORPolyPolygonOverlay2D(const QORPolyPolygonOverlayOptions2D& options) : _options(options) {}
  explicit QORPolyPolygonOverlay2D(const QORPolyExactArithmetic& arithmetic,
                                   const QORPolySpatialPartition2D* partition = nullptr)
      : _options(arithmetic, partition) {}

  HRESULT Run(QORPolyPolygon2D&);

 private:
  QORPolyPolygonOverlayOptions2D _options;
};
