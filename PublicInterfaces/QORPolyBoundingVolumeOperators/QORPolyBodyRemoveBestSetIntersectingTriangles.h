#pragma once

#include "QORPolyBody.h"

/// Removes triangles until no face meets itself or comes too close to itself: those first that are small and
/// in conflict with many others, and last those on the border of their face. Border triangles that are only
/// in conflict with each other stay.
class QOR_EXPORT QORPolyBodyRemoveBestSetIntersectingTriangles {
 public:
  /// The meshes of the faces have to be editable.
  explicit QORPolyBodyRemoveBestSetIntersectingTriangles(QORPolyBody& body) : _body(body) {}
  /// Works on all faces and gives the first failure.
  HRESULT Run();

 private:
  QORPolyBody& _body;
};
