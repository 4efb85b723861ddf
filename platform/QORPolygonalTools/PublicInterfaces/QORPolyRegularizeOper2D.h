#pragma once

#include <vector>

#include "QORPolyPolygonOverlayOptions2D.h"
#include "QORResult.h"

class QORPolyPolygon2D;
class QORPolyBar2D;

/// Gives triangles a better shape by flipping the bars between them, until no corner of a neighbour lies in
/// the circle around a triangle.
class QOR_EXPORT QORPolyRegularizeOper2D {
 public:
  explicit QORPolyRegularizeOper2D(const QORPolyPolygonOverlayOptions2D& options) : _options(options) {}
  explicit QORPolyRegularizeOper2D(const QORPolyExactArithmetic& arithmetic) : _options(arithmetic) {}

  /// Flips no other bars than these, and of them only those between two triangles that have the same winding
  /// numbers and are both holes or both not. A flipped bar keeps its number and its word; the observers hear
  /// that it is removed and added. 1: impossible, because bars meet outside their ends; nothing changed.
  HRESULT Regularize(QORPolyPolygon2D&, const std::vector<QORPolyBar2D*>& bars);

 private:
  QORPolyPolygonOverlayOptions2D _options;
};
