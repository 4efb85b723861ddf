#pragma once

#include <functional>
#include <vector>

#include "QORMathPoint2D.h"
#include "QORPolyPolygonOverlayOptions2D.h"
#include "QORResult.h"

class QORPolyPolygon2D;
class QORPolyBar2D;
class QORPolyVertex2D;

/// Gives triangles a better shape by flipping the bars between them, until no corner of a neighbour lies in
/// the circle around a triangle.
class QOR_EXPORT QORPolyRegularizeOper2D {
 public:
  /// What a flip function answers.
  enum FlipAnswer {
    NoOpinion = -1,  ///< the circle test decides
    NeverFlip = 0,
    Flip = 1  ///< flip, if the two triangles form a convex quadrilateral
  };
  using PositionProvider = std::function<QORMathPoint2D(const QORPolyVertex2D*)>;
  /// Is asked about the bar from a to b, which the bar from c to d would replace, and gives a `FlipAnswer`.
  using FlipFunction = std::function<int(const QORPolyVertex2D* a, const QORPolyVertex2D* b,
                                         const QORPolyVertex2D* c, const QORPolyVertex2D* d)>;

  explicit QORPolyRegularizeOper2D(const QORPolyPolygonOverlayOptions2D& options) : _options(options) {}
  explicit QORPolyRegularizeOper2D(const QORPolyExactArithmetic& arithmetic) : _options(arithmetic) {}

  /// Flips no other bars than these, and of them only those between two triangles that have the same winding
  /// numbers and are both holes or both not. A flipped bar keeps its number and its word; the observers hear
  /// that it is removed and added. 1: impossible, because bars meet outside their ends; nothing changed.
  HRESULT Regularize(QORPolyPolygon2D&, const std::vector<QORPolyBar2D*>& bars);

  /// Lets the circle test see other positions than the polygon's own, such as those of a surface of which the
  /// polygon is a chart. They must turn the same way as the polygon. Whether a flip is possible is still
  /// decided in the polygon, so a triangle that is flat or folded only at these positions is flipped away.
  void SetPositionProvider(PositionProvider provider) { _positionProvider = std::move(provider); }
  const PositionProvider& GetPositionProvider() const { return _positionProvider; }
  void SetExternalFlipBarFunction(FlipFunction function) { _flipFunction = std::move(function); }
  const FlipFunction& GetExternalFlipBarFunction() const { return _flipFunction; }

 private:
  QORPolyPolygonOverlayOptions2D _options;
  PositionProvider _positionProvider;
  FlipFunction _flipFunction;
};
