#pragma once

#include <memory>

#include "QORPolyPolygon2D.h"

class QORPolyExactArithmetic;

/// Makes the polygon of one closed outline that neither crosses nor touches itself.
///
/// Vertex i of the polygon is the i-th point, counted from 1. The outline may turn either way. The polygon
/// has one face, the one inside, and no unbounded face.
class QOR_EXPORT QORPolyBuildSimplePolygonOper2D {
 public:
  /// Signs are exact in every mode of the arithmetic.
  explicit QORPolyBuildSimplePolygonOper2D(const QORPolyExactArithmetic&) {}

  /// The observer, which may be null, hears of the vertices and bars as they are added. Returns S_FALSE when
  /// the outline is not simple or has fewer than three points; there is no polygon then, nor after a failure.
  HRESULT Run(int count, const QORMathPoint2D* points, QORPolyPolygonObserver2D* = nullptr);
  /// Hands the polygon of the last run over to the caller.
  std::unique_ptr<QORPolyPolygon2D> GetPolygon() { return std::move(_polygon); }

 private:
  std::unique_ptr<QORPolyPolygon2D> _polygon;
};
