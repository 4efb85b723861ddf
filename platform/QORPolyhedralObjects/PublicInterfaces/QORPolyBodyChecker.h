#pragma once

#include "QORPolyBody.h"

/// Checks how the cells of a body hang together.
class QOR_EXPORT QORPolyBodyChecker {
 public:
  enum ErrorCode {
    BorderWithoutEdge = 0x80042,         ///< on a face: a border of its mesh lies on no edge
    VerticesWithoutTriangle = 0x200042,  ///< on a face
    EdgeBesideTriangles = 0x400042       ///< on an edge: it leaves the sides of the triangles of a face
  };
  /// 0 when nothing is wrong, 1 when something is, which is then logged in the body's diagnosis.
  static HRESULT FullCheck(QORPolyBody& body);
};
