#pragma once

#include "PolyDistanceBBOper_Distance.h"
#include "PolyThreadMode.h"
#include "QORBVHTree.h"
#include "QORPolyBodyVertexDistanceLayer.h"
#include "QORTolerance.h"

/// For each vertex of one body the distance to the surface of another one, as a length, with the nearest
/// point.
class QOR_EXPORT QORPolyBodyDistance {
 public:
  explicit QORPolyBodyDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _farthest(tolerance.GetInfinite()) {}

  /// With a limit above 0, vertices are added to the first body until no bar is longer.
  void SetRefinementLimit(double longestBar) { _refinementLimit = longestBar; }
  /// E_FAIL without a body, when the first one cannot be copied, when the second has no triangles, and when
  /// there are bodies already: `Reboot` first.
  HRESULT Initialize(QORPolyBody* first, QORPolyBody* second);
  /// E_FAIL without bodies, and when a vertex is infinitely far away.
  HRESULT Run(Poly::ThreadMode mode = Poly::AllThreads);
  void Reboot();

  /// With a reference for the caller; null before `Initialize`.
  QORPolyBodyVertexDistanceLayer* GetResult() const { return zul::SharedPtr(_layer).Detach(); }
  /// The smallest and the largest distance of all vertices; -1 before a run.
  double GetMin() const { return _minimum; }
  double GetMax() const { return _maximum; }

  static PolyDistanceBBOper_Distance PointTriangleDistance(const QORMathPoint& p, const QORMathPoint& a,
                                                           const QORMathPoint& b, const QORMathPoint& c);

 private:
  double _farthest;
  double _refinementLimit = 0;
  zul::SharedPtr<QORPolyBodyVertexDistanceLayer> _layer;
  zul::SharedPtr<QORBVHTree> _tree;  ///< of the second body
  double _minimum = -1, _maximum = -1;
};
