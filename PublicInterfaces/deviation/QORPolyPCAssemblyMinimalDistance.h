#pragma once

#include <vector>

#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORSharedPtr.h"
#include "QORTolerance.h"

class QOR3DPointSetKDTree;
class QORBVHTreeSet;

/// The smallest distance between a cloud of points, or a single point, and the surfaces of an assembly. It is
/// a length, not a square.
class QOR_EXPORT QORPolyPCAssemblyMinimalDistance {
 public:
  explicit QORPolyPCAssemblyMinimalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _farthest(tolerance.GetInfinite()) {}

  /// The cloud stays the caller's and has to live as long as it is used; null for none.
  HRESULT SetPointCLoud(const QOR3DPointSetKDTree* cloud);
  /// Takes all active objects of a scene in their present positions. Returns E_INVALIDARG if none of them has
  /// anything in it.
  HRESULT SetAssembly(const QORBVHTreeSet& set);
  /// Takes a single tree. Returns E_INVALIDARG if it is missing or empty.
  HRESULT SetAssembly(QORBVHTree* tree);

  /// The placement moves the assembly as a whole. S_FALSE when everything is infinitely far; E_FAIL without
  /// cloud or assembly, and when a point or the placement is not finite.
  HRESULT Run(const QORMathTransformation* placement = nullptr);
  /// Measures one point in place of a cloud. Returns E_FAIL, too, if there is a cloud.
  HRESULT RunOnePoint(const QORMathPoint& point, const QORMathTransformation* placement = nullptr);
  /// Gives the distance and the two closest points; of several pairs that are equally close it is one, the
  /// same in every run. Returns E_FAIL if the last run found nothing.
  HRESULT GetResult(double& distance, QORMathPoint& ofCloud, QORMathPoint& onAssembly) const;

 private:
  struct Part {
    zul::SharedPtr<QORBVHTree> tree;
    QORMathTransformation position;
  };
  HRESULT Measure(const QOR3DPointSetKDTree& cloud, const QORMathTransformation* placement);

  double _farthest;
  const QOR3DPointSetKDTree* _cloud = nullptr;
  std::vector<Part> _assembly;
  double _distance = -1;  ///< -1: nothing found
  QORMathPoint _ofCloud, _onAssembly;
};
