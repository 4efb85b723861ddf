#pragma once

#include "QORMathPoint2D.h"
#include "QORResult.h"

class QORPolyBar2D;
class QORPolyPolygon2D;
class QORPolyVertex2D;

/// Cuts the plane along bars of any direction. Every bounded region becomes a solid face, and the unbounded
/// one a hole face. Where bars cross, new vertices are made, whose word is 0.
class QOR_EXPORT QORPolySolidBuilder2D {
 public:
  /// The polygon that is built; it is not owned. Without one the other operations answer E_FAIL.
  void Set(QORPolyPolygon2D& polygon) { _polygon = &polygon; }

  HRESULT AddVertex(const QORMathPoint2D& position, QORPolyVertex2D*& vertex);
  HRESULT AddBar(QORPolyVertex2D* start, QORPolyVertex2D* end, QORPolyBar2D*& bar);
  HRESULT Run();

 private:
  QORPolyPolygon2D* _polygon = nullptr;
};
