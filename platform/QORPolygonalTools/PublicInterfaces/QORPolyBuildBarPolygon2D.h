#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyPolygon2D;

/// Finds the faces between the bars of a polygon as they are.
class QOR_EXPORT QORPolyBuildBarPolygon2D {
 public:
  /// Edits no vertex and no bar; 1 when bars meet outside their ends, and then no faces are found.
  static HRESULT Run(QORPolyPolygon2D&);
};
