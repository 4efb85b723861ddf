#include "QORPolyDeviation.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "DeviationSurface.h"
#include "PolyForEachRange.h"
#include "QOR3DPointSetKDTree.h"
#include "QORPolyDeviationObserver.h"

namespace {

constexpr double None = std::numeric_limits<double>::quiet_NaN();
constexpr std::size_t Grain = 256;  // points that one thread measures in a row

/// The signed distance from a point to its nearest place, which moves onto a vertex within `match`, or to a
/// border within `snap`.
double Settle(const DeviationSurface& surface, const QORMathPoint& p, double match, double snap,
              DeviationSurface::Place& place) {
  for (const QORMathPoint& corner : place.data.corners)
    if (p.DistanceTo(corner) <= match) {
      place.point = corner;
      return 0;
    }
  const double distance = std::sqrt(place.square);
  const bool isBehind = surface.IsBehind(p, place);
  if (snap > 0)
    DeviationSurface::Util::SqDistanceMin_PointTriangle(p, place.data, place.point, place.corners, snap);
  return isBehind ? -distance : distance;
}

}  // namespace

/// What the observer hears about a point.
struct QORPolyDeviation::Found {
  const QORBVHNodeConst* leaf = nullptr;
  int triangle = 0;
};

HRESULT QORPolyDeviation::SetObserver(QORPolyDeviationObserver* observer) {
  _observer = observer;
  return _observer && _map ? _observer->AfterInitialize(*_points, *_map) : S_OK;
}

HRESULT QORPolyDeviation::Initialize(const QOR3DPointSetKDTree* points, QORBVHTree* surface,
                                     const QORMathTransformation* placement) {
  if (!points || !points->GetTree() || !surface) return E_FAIL;
  Reboot();
  _points = points;
  _tree = surface;
  if (placement) _placement = *placement;
  const QORBVHNodeConst* const root = points->GetTree()->GetRoot();
  _map = zul::MakeShared<QORPolyDeviationMap>(root ? points->GetPoints(*root).size() : 0);
  return SetObserver(_observer);
}

void QORPolyDeviation::Reboot() {
  _points = nullptr;
  _tree.Reset();
  _placement = {};
  _map.Reset();
  _minimum = _maximum = None;
}

HRESULT QORPolyDeviation::Run(const QORMathTransformation* position, Poly::ThreadMode mode) {
  if (!_map) return E_FAIL;
  const QORMathTransformation placement = position ? *position * _placement : _placement;
  if (_observer)
    if (const HRESULT result = _observer->BeforeRun(placement); FAILED(result)) return result;
  const std::vector<Found> found = Measure(placement, mode);
  if (_observer) {
    for (std::size_t i = 0; i < found.size(); ++i)
      if (found[i].leaf) _observer->Update(i, found[i].triangle, *found[i].leaf);
    if (const HRESULT result = _observer->Finish(); FAILED(result)) return result;
  }
  return std::isnan(_minimum) ? S_FALSE : S_OK;
}

std::vector<QORPolyDeviation::Found> QORPolyDeviation::Measure(const QORMathTransformation& placement,
                                                               Poly::ThreadMode mode) {
  // A placement that keeps all lengths moves the points instead of the surface.
  QORMathTransformation toSurface;
  const bool isRigid = placement.IsIsometry() && SUCCEEDED(placement.ComputeInverse(toSurface));
  const bool isMoved = isRigid && placement != QORMathTransformation();
  const DeviationSurface surface(*_tree, isRigid ? QORMathTransformation() : placement);

  const double match = _isMatching ? _tolerance.GetLengthEpsilon() : -1;
  const double snap = _level >= QORPolyDeviationUtils::TolerantBoundarySnap ? _tolerance.GetResolution() : 0;
  std::vector<Found> found(_observer ? _map->GetNbPoints() : 0);
  _map->Reset();
  const auto measure = [&](std::size_t begin, std::size_t end, unsigned) {
    // In the order of their tree, in which each point is close to the one before.
    const QORBVHNodeConst& root = *_points->GetTree()->GetRoot();
    const std::span<const QORMathPoint> points = _points->GetPoints(root);
    const std::span<const QORBVHItem> items = _points->GetTree()->GetItems(root);
    DeviationSurface::Place place;
    for (std::size_t i = begin; i < end; ++i) {
      const QORMathPoint p = isMoved ? toSurface * points[i] : points[i];
      surface.FindNearest(p, _farthest * _farthest, place);
      if (!place.leaf) continue;
      const std::size_t number = items[i].number;
      (*_map) ^ number = Settle(surface, p, match, snap, place);
      (*_map) / number = isMoved ? placement * place.point : place.point;
      if (_observer) found[number] = {place.leaf, place.triangle};
    }
  };
  Poly::ForEachRange(_map->GetNbPoints(), Grain, measure, mode);

  _minimum = _maximum = None;
  for (std::size_t i = 0; i < _map->GetNbPoints(); ++i)
    _minimum = std::fmin(_minimum, (*_map)[i]), _maximum = std::fmax(_maximum, (*_map)[i]);
  return found;
}
