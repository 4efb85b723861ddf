#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyBody;
class QORPolyFace;

/// Checks that edges bound the faces of a body. The answers are 0 when they do, 1 when not, and negative for
/// a face that cannot be read.
class QOR_EXPORT QORPolyBodyBoundingEdgesChecker {
 public:
  /// Each border bar of its mesh lies on an edge.
  static HRESULT Check(const QORPolyFace& face);
  /// That holds for all faces, and each edge has as many faces on its left as on its right. Walls inside the
  /// material do not count, nor do sheets beside the volumes of a body.
  static HRESULT Check(const QORPolyBody& body);
};
