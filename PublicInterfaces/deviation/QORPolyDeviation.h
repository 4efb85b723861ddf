#pragma once

#include <optional>
#include <vector>

#include "PolyThreadMode.h"
#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORPolyDeviationMap.h"
#include "QORPolyDeviationUtils.h"
#include "QORSharedPtr.h"
#include "QORTolerance.h"

class QOR3DPointSetKDTree;
class QORPolyDeviationObserver;

/// The signed distance of many points to the surface of a body, with the nearest point of the surface for
/// each.
///
/// Distances are negative inside a solid, and behind the triangles of an open surface. The body must not be
/// edited between `Initialize` and the last run. The points stay the caller's and have to live as long.
class QOR_EXPORT QORPolyDeviation {
 public:
  explicit QORPolyDeviation(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _tolerance(tolerance), _farthest(tolerance.GetInfinite()) {}
  QORPolyDeviation(const QORPolyDeviation&) = delete;
  QORPolyDeviation& operator=(const QORPolyDeviation&) = delete;

  void SetLevel(QORPolyDeviationUtils::Level level) { _level = level; }
  /// A point with the coordinates of a vertex of the surface has distance 0, whatever rounding does to
  /// others.
  void MatchVertices(bool isMatching) { _isMatching = isMatching; }
  /// Points this far away or farther get no distance; the fewer they are, the quicker it goes.
  void SetInfiniteValue(double distance) { _farthest = distance; }
  /// Not owned; null for none. It hears of the inputs at once when they are known.
  HRESULT SetObserver(QORPolyDeviationObserver* observer);

  /// The surface is that of a body's tree, moved by the placement. E_FAIL without points, without a tree or
  /// with an empty one, and when a point or the placement is not finite.
  HRESULT Initialize(const QOR3DPointSetKDTree* points, const QORBVHTree* surface,
                     const QORMathTransformation* placement = nullptr);
  /// The surface is only what lies below a node of such a tree, for instance one face.
  HRESULT Initialize(const QOR3DPointSetKDTree* points, const QORBVHNodeConst* surface,
                     const QORMathTransformation* placement = nullptr);
  /// The position moves the placed surface further, for this run. S_FALSE when no point has a distance.
  HRESULT Run(const QORMathTransformation* position = nullptr, Poly::ThreadMode mode = Poly::AllThreads);
  /// Forgets the inputs and the map.
  void Reboot();

  /// The map with a reference for the caller; null before `Initialize`. Every run fills it anew.
  QORPolyDeviationMap* GetResult() const { return GetDeviationMap().Detach(); }
  zul::SharedPtr<QORPolyDeviationMap> GetDeviationMap() const { return _map; }
  /// The smallest and the largest signed distance of the last run, no number when there was none; -1 without
  /// a map.
  double GetMin() const { return _map ? _minimum : -1; }
  double GetMax() const { return _map ? _maximum : -1; }

 private:
  struct Found;
  std::vector<Found> Measure(const QORMathTransformation& placement, Poly::ThreadMode mode);

  QORTolerance _tolerance;
  double _farthest;
  QORPolyDeviationUtils::Level _level = QORPolyDeviationUtils::Plain;
  bool _isMatching = false;
  QORPolyDeviationObserver* _observer = nullptr;

  const QOR3DPointSetKDTree* _points = nullptr;
  zul::SharedPtr<const QORBVHTree> _tree;
  const QORBVHNodeConst* _root = nullptr;  ///< in that tree
  std::optional<QORMathTransformation> _placement;
  zul::SharedPtr<QORPolyDeviationMap> _map;
  double _minimum = 0, _maximum = 0;
};
