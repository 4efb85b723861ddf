/*
 * Measures the signed distances of a set of points from a surface and stores them with the
 * projections in a map. Initialize takes the points and the tree and creates the map; Run may then
 * be called repeatedly with different positions. Measure does the work on several threads, each
 * point writing only to its own entry. An observer is told of the results afterwards, on the
 * calling thread. Minimum and maximum are NaN until a run has found something.
 */
#include "QORPolyDeviation.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Placements.h"
#include "PointToTriangleDistanceProcessor.h"
#include "PolyForEachRange.h"
#include "QOR3DPointSetKDTree.h"
#include "QORPolyDeviationObserver.h"

namespace {

constexpr double None = std::numeric_limits<double>::quiet_NaN();
constexpr std::size_t Grain = 256;  // points that one thread measures in a row
constexpr double SnapFactor = 1e4;  // times the length epsilon

}  // namespace

/// What the observer hears about a point.
struct QORPolyDeviation::Found {
  const QORBVHNodeConst* leaf = nullptr;
  int item = 0;
};

HRESULT QORPolyDeviation::SetObserver(QORPolyDeviationObserver* observer) {
  _observer = observer;
  // An observer that comes after Initialize is told at once; Initialize ends with this call too,
  // so either order works.
  return _observer && _map ? _observer->AfterInitialize(*_points, *_map) : S_OK;
}

HRESULT QORPolyDeviation::Initialize(const QOR3DPointSetKDTree* points, const QORBVHTree* surface,
                                     const QORMathTransformation* placement) {
  return surface ? Initialize(points, surface->GetRoot(), placement) : E_FAIL;
}

HRESULT QORPolyDeviation::Initialize(const QOR3DPointSetKDTree* points, const QORBVHNodeConst* surface,
                                     const QORMathTransformation* placement) {
  if (!points || !points->GetTree() || !surface || !IsFinite(placement)) return E_FAIL;
  // Reboot releases the old tree. If the new surface belongs to that same tree, this reference
  // keeps it alive.
  const zul::SharedPtr<const QORBVHTree> tree = &surface->GetTree();  // perhaps held by this operator alone
  Reboot();
  _points = points, _tree = tree, _root = surface;
  if (placement) _placement = *placement;
  const QORBVHNodeConst* const all = points->GetTree()->GetRoot();
  _map = zul::MakeShared<QORPolyDeviationMap>(all ? points->GetPoints(*all).size() : 0);
  // The observer may refuse, and then Initialize returns its failure.
  return SetObserver(_observer);
}

void QORPolyDeviation::Reboot() {
  _points = nullptr, _root = nullptr;
  _tree.Reset();
  _placement.reset();
  _map.Reset();
  _minimum = _maximum = None;
}

HRESULT QORPolyDeviation::Run(const QORMathTransformation* position, Poly::ThreadMode mode) {
  QORMathTransformation placement = _placement.value_or(QORMathTransformation());
  // The placement given to Initialize acts first, then the position.
  if (position) placement = *position * placement;
  if (!_map || !IsFinite(&placement)) return E_FAIL;
  if (_observer) {
    const HRESULT result = _observer->BeforeRun(position || _placement ? &placement : nullptr);
    if (FAILED(result)) return result;
  }
  const std::vector<Found> found = Measure(placement, mode);
  _minimum = _maximum = None;
  // Only now, in the order of the point numbers, so an observer needs no locks.
  if (_observer) {
    for (std::size_t i = 0; i < found.size(); ++i)
      if (found[i].leaf) _observer->Update(i, found[i].item, *found[i].leaf);
    if (const HRESULT result = _observer->Finish(); FAILED(result)) return result;
  }
  // fmin and fmax ignore a NaN beside a number: the first distance replaces None, and points that
  // found nothing are passed over.
  for (std::size_t i = 0; i < _map->GetNbPoints(); ++i)
    _minimum = std::fmin(_minimum, (*_map)[i]), _maximum = std::fmax(_maximum, (*_map)[i]);
  return std::isnan(_minimum) ? S_FALSE : S_OK;
}

std::vector<QORPolyDeviation::Found> QORPolyDeviation::Measure(const QORMathTransformation& placement,
                                                               Poly::ThreadMode mode) {
  // A placement that keeps all lengths moves the points instead of the surface.
  QORMathTransformation toSurface;
  const bool isRigid = placement.IsIsometry() && SUCCEEDED(placement.ComputeInverse(toSurface));
  const bool isMoved = isRigid && placement != QORMathTransformation();
  // For a rigid placement the surface stays unmoved, and its node boxes need not be transformed.
  const Deviation_Surface surface(*_root, isRigid ? QORMathTransformation() : placement);

  const double epsilon = _tolerance.GetLengthEpsilon();
  const PointToTriangleDistanceProcessor processor{
      .matchesVertices = _isMatching,
      .snapTolerance = _level >= QORPolyDeviationUtils::TolerantBoundarySnap ? SnapFactor * epsilon : 0};
  // The square is rounded; whether a point is near enough is decided by its distance.
  const double square = std::max(_farthest * _farthest * (1 + 1e-15), std::numeric_limits<double>::min());
  std::vector<Found> found(_observer ? _map->GetNbPoints() : 0);
  // Points that find nothing are skipped below and must not keep values of an earlier run.
  _map->Reset();
  const auto measure = [&](std::size_t begin, std::size_t end, unsigned) {
    // In the order of their tree, in which each point is close to the one before.
    const QORBVHNodeConst& all = *_points->GetTree()->GetRoot();
    const std::span<const QORMathPoint> points = _points->GetPoints(all);
    // Points and items have the same order, so the item at i gives the number under which the map
    // knows the point.
    const std::span<const QORBVHItem> items = _points->GetTree()->GetItems(all);
    Deviation_Surface::Place place;
    for (std::size_t i = begin; i < end; ++i) {
      const QORMathPoint p = isMoved ? toSurface * points[i] : points[i];
      surface.FindNearest(p, square, place);
      // The limit itself is excluded: a point exactly _farthest away gets no entry.
      if (!place.leaf || !(std::sqrt(place.square) < _farthest)) continue;
      // Process comes first because it may still move the projection. That is then taken back out
      // of the surface's space, except where it equals the point: the original is copied, free of
      // rounding from the way there and back.
      const std::size_t number = items[i].number;
      (*_map) ^ number = processor.Process(surface, p, place);
      (*_map) / number = place.point == p ? points[i] : isMoved ? placement * place.point : place.point;
      if (_observer) found[number] = {place.leaf, place.item};
    }
  };
  Poly::ForEachRange(_map->GetNbPoints(), Grain, measure, mode);
  return found;
}
