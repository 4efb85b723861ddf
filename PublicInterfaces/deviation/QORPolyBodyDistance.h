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
  QORPolyBodyDistance(const QORPolyBodyDistance&) = default;
  QORPolyBodyDistance& operator=(const QORPolyBodyDistance&) = default;
  virtual ~QORPolyBodyDistance() = default;

  /// With a limit above 0, vertices are added to the first body until no bar is longer.
  void SetRefinementLimit(double longestBar) { _refinementLimit = longestBar; }
  /// Sets the bodies. Returns E_FAIL if one is missing, if the first cannot be copied, if the second has no
  /// triangles, and if there are bodies already: call `Reboot` first.
  virtual HRESULT Initialize(QORPolyBody* first, QORPolyBody* second);
  /// Measures all vertices. Returns E_FAIL without bodies, and if a vertex is infinitely far away.
  virtual HRESULT Run() { return Run(Poly::AllThreads); }
  HRESULT Run(Poly::ThreadMode mode);
  virtual void Reboot();

  /// Returns the distances with a reference for the caller; null before `Initialize`.
  virtual QORPolyBodyVertexDistanceLayer* GetResult() { return zul::SharedPtr(_layer).Detach(); }
  /// The smallest and the largest distance of all vertices; -1 before a run.
  virtual double GetMin() const { return _minimum; }
  virtual double GetMax() const { return _maximum; }

  static PolyDistanceBBOper_Distance PointTriangleDistance(const QORMathPoint& p, const QORMathPoint& a,
                                                           const QORMathPoint& b, const QORMathPoint& c);

 private:
  double _farthest;
  double _refinementLimit = 0;
  zul::SharedPtr<QORPolyBodyVertexDistanceLayer> _layer;
  zul::SharedPtr<QORBVHTree> _tree;  ///< of the second body
  double _minimum = -1, _maximum = -1;
};
