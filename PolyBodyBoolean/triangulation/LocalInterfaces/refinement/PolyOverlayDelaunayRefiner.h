#pragma once

#include <functional>
#include <optional>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// The shape of a triangle, and where it is best split.
struct TriangleAnalysis {
  static constexpr int AtCircumcentre = -1;

  int vertices[3] = {};
  QORMathPoint positions[3];
  double weights[3] = {};  ///< of the place of the split
  double squareSize = 0;   ///< of the circumradius, or of the side that is split
  double squareThickness = 0;
  int side = AtCircumcentre;  ///< or the side that is split in the middle
};

/// Improves the triangles of a conformal overlay by Delaunay refinement: it splits the worst first, flips the
/// bars around each new tip, and after each pass collapses the bars that have become very short. What is
/// short follows the overlaying tolerance, between the length epsilon and the resolution of the options'
/// tolerance object or of the default one. It throws `Poly::ExceptionHR`.
class DelaunayRefiner {
 public:
  /// A triangle with a negative cost is left alone.
  using CostFunction = std::function<double(const Triangle&, const TriangleAnalysis&)>;

  explicit DelaunayRefiner(QORPolyBodyOverlay& overlay);

  /// The default is `GetAspectCost`.
  void SetCostFunction(CostFunction cost) { _cost = std::move(cost); }
  /// The squared size over the squared thickness.
  static double GetAspectCost(const TriangleAnalysis& analysis);

  /// The triangles that one pass makes are looked at in the next one.
  void Run(const KeySet<Triangle>& triangles, int nbPasses);
  /// Splits the triangle, or its neighbour if that has the better place.
  void Refine(const Triangle& triangle);
  /// Returns nothing if there is no such triangle.
  std::optional<TriangleAnalysis> AnalyseTriangle(const Triangle& triangle) const;

 private:
  QORPolyOverlayTip* Split(const Triangle& triangle);
  void FlipAround(const QORPolyOverlayTip* tip);

  QORPolyBodyOverlay& _overlay;
  CostFunction _cost;
  double _length;         ///< what is nearer to a side than this lies on it
  double _areaThreshold;  ///< below this, twice the squared normal gives no circumcentre
};

}  // namespace PolyOverlay
