#pragma once

#include "QORPolyMeshPointDef.h"

class QORPolyCell;

/// A point on a cell: on a face at vertices of its mesh, on an edge at vertices of its curve.
class QOR_EXPORT QORPolyCellPoint {
 public:
  QORPolyCell* cell = nullptr;  ///< null: no point
  QORPolyMeshPointDef point;    ///< up to three vertices, 0 where a slot is not used, and their weights
};
