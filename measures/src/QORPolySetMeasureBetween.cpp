/*
 * Measures distances between the objects of two scenes, or within one scene when there is no
 * second operand. Run first drops cells of stale objects, then either measures every pair or, in
 * best mode with two operands, walks both scene trees from the most promising pair on. Both ways
 * end in Measure, which fills a cache of cells keyed by object ids and keeps the ids of the best
 * cell. The two GetResultData methods only read that cache. New operands or a new direction empty
 * it.
 */
#include "QORPolySetMeasureBetween.h"

#include <algorithm>
#include <cmath>
#include <queue>
#include <tuple>

#include "BVHMeasureBetweenLocal_TreeSetObserver.h"
#include "MeasureGoal.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyBVHDirectionalMinimalDistance.h"
#include "QORPolyBVHMaximalDistance.h"
#include "QORPolyBVHMaximalDistance1To2.h"
#include "QORPolyBVHMinimalDistance.h"

using namespace Poly::Measures;

namespace {

std::unique_ptr<QORPolyBVHDistanceBetween> MakeMeasure(QORPolySetMeasureBetween::MeasureType type,
                                                       const QORTolerance& tolerance) {
  using Sets = QORPolySetMeasureBetween;
  switch (type) {
    case Sets::Minimal:
      return std::make_unique<QORPolyBVHMinimalDistance>(tolerance);
    case Sets::DirectionalMinimal:
      return std::make_unique<QORPolyBVHDirectionalMinimalDistance>(tolerance);
    case Sets::Maximal:
      return std::make_unique<QORPolyBVHMaximalDistance>(tolerance);
    case Sets::Maximal1To2:
      return std::make_unique<QORPolyBVHMaximalDistance1To2>(tolerance);
  }
  // A type that the switch does not handle leaves no measure, and Run then fails.
  return nullptr;
}

/// Two places in the trees over the scenes' objects.
struct NodePair {
  double bound;
  int order;  ///< decides between equal bounds
  const QORBVHNodeConst *first, *second;

  /// For a queue with the best pair on top.
  bool operator<(const NodePair& other) const {
    // The standard queue puts its greatest element on top, so the operands are swapped: the lowest
    // bound comes out first. Of two pairs with bound 2, the one pushed earlier wins, which keeps
    // the walk repeatable.
    return std::tie(other.bound, other.order) < std::tie(bound, order);
  }
};

/// Lists the active objects in the order of the scene.
std::vector<const QORBVHNodeConst*> GetActiveObjects(const QORBVHTreeSet& set) {
  std::vector<const QORBVHNodeConst*> objects;
  for (const int id : set.GetObjectIds())
    if (const QORBVHNodeConst* const node = set.GetObjectNode(id); node && set.IsActivated(*node))
      objects.push_back(node);
  return objects;
}

}  // namespace

QORPolySetMeasureBetween::QORPolySetMeasureBetween(MeasureType type, const QORTolerance& tolerance)
    : _type(type), _measure(MakeMeasure(type, tolerance)) {}
QORPolySetMeasureBetween::~QORPolySetMeasureBetween() = default;

void QORPolySetMeasureBetween::SetDirection(const QORMathVector& direction) {
  if (_type != DirectionalMinimal) return;
  // The cast holds because MakeMeasure creates this very class for DirectionalMinimal.
  static_cast<QORPolyBVHDirectionalMinimalDistance&>(*_measure).SetDirection(direction);
  RebootResults();
}

HRESULT QORPolySetMeasureBetween::SetFirstOperand(QORBVHTreeSet* set) {
  if (!set) return E_INVALIDARG;
  _first = std::make_unique<Scene>(*set);
  RebootResults();
  return S_OK;
}

HRESULT QORPolySetMeasureBetween::SetSecondOperand(QORBVHTreeSet* set) {
  if (!set) return E_INVALIDARG;
  _second = std::make_unique<Scene>(*set);
  RebootResults();
  return S_OK;
}

void QORPolySetMeasureBetween::Reboot() {
  _first.reset(), _second.reset();
  _filters.clear();
  RebootResults();
}

void QORPolySetMeasureBetween::RebootResults() {
  _cells.clear();
  _best.reset();
  if (_measure) _measure->Reboot();
}

// True means that the pair is left out, for which one filter is enough. When the second operand is
// the same set as the first, a filter has to reject the pair in both orders.
bool QORPolySetMeasureBetween::Filter(const Ids& ids) const {
  const bool isSameSet = _second && &_second->GetSet() == &_first->GetSet();
  return std::ranges::any_of(_filters, [&](QORIPolyInterfInputCoupleFilter* filter) {
    return filter->Filter(ids.first, ids.second) && (!isSameSet || filter->Filter(ids.second, ids.first));
  });
}

HRESULT QORPolySetMeasureBetween::Run() {
  _best.reset();
  if (!_measure || !_first) return E_FAIL;
  DropStaleCells();
  if (_first->GetSet().GetNbObjects() == 0) return E_FAIL;
  const HRESULT result = _second && _mode == BestCouple ? RunBestMode() : RunEveryPair();
  // Cells measured before the failure stay, so the next run need not repeat them.
  if (FAILED(result)) _best.reset();
  return result;
}

void QORPolySetMeasureBetween::DropStaleCells() {
  std::erase_if(_cells, [this](const auto& cell) {
    return _first->IsStale(cell.first.first) || GetSecond().IsStale(cell.first.second);
  });
  // Clearing comes last, since the check of each cell above still asks both scenes what is stale.
  _first->Clear(), GetSecond().Clear();
}

HRESULT QORPolySetMeasureBetween::RunEveryPair() {
  const auto rows = GetActiveObjects(_first->GetSet()), columns = GetActiveObjects(GetSecond().GetSet());
  for (std::size_t i = 0; i < rows.size(); ++i)
    for (std::size_t j = IsMirrored() ? i : 0; j < columns.size(); ++j) {
      // An object is not measured against itself within one scene. If the pairs are mirrored,
      // three objects then give 0-1, 0-2 and 1-2.
      if (!_second && i == j) continue;
      if (const HRESULT result = Measure(*rows[i], *columns[j], false); FAILED(result)) return result;
    }
  return S_OK;
}

// Best-first search: a pair of inner nodes is replaced by pairs with the children of one of them,
// and two active leaves are measured. Pairs that the bound rules out get no cell, so asking for
// them by id fails.
HRESULT QORPolySetMeasureBetween::RunBestMode() {
  const QORBVHTreeSet &first = _first->GetSet(), &second = _second->GetSet();
  const auto treeOfFirst = zul::SharedPtr<QORBVHTree>::Attach(first.GetTree());
  const auto treeOfSecond = zul::SharedPtr<QORBVHTree>::Attach(second.GetTree());
  const std::unique_ptr<MeasureGoal> goal = _measure->MakeGoal({}, false);
  if (!treeOfFirst || !treeOfSecond || !goal) return S_OK;

  std::priority_queue<NodePair> pairs;
  int order = 0;
  const auto push = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    const double bound =
        goal->BoundingVolumeToBoundingVolumeMeasure(QORMathBox(a.GetBox()), QORMathBox(b.GetBox()));
    pairs.push({bound, order++, &a, &b});
  };
  // The sign turns the value into the scale of the bounds, where lower is better, so one loop
  // serves minimal and maximal measures. Until something is found nothing is ruled out.
  const auto getCeiling = [this] { return _best ? _measure->_sign * _cells.at(*_best).value : HUGE_VAL; };
  push(*treeOfFirst->GetRoot(), *treeOfSecond->GetRoot());
  while (!pairs.empty() && pairs.top().bound < getCeiling()) {
    // These refer to the nodes in the trees, not to the queue's entry, so they outlive the pop.
    const QORBVHNodeConst &a = *pairs.top().first, &b = *pairs.top().second;
    pairs.pop();
    // The node with more items is opened, the first one on a tie: of two inner nodes with 8 and 3
    // items, the first is split.
    if (!a.IsLeaf() && treeOfFirst->GetItems(a).size() >= treeOfSecond->GetItems(b).size()) {
      for (const QORBVHNodeConst& child : a.GetChildren()) push(child, b);
    } else if (!b.IsLeaf()) {
      for (const QORBVHNodeConst& child : b.GetChildren()) push(a, child);
    } else if (first.IsActivated(a) && second.IsActivated(b)) {
      if (const HRESULT result = Measure(a, b, true); FAILED(result)) return result;
    }
  }
  return S_OK;
}

HRESULT QORPolySetMeasureBetween::Measure(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                          bool withCeiling) {
  const QORBVHTreeSet &rows = _first->GetSet(), &columns = GetSecond().GetSet();
  const Ids ids(rows.GetObjectId(first), columns.GetObjectId(second));
  if (Filter(ids)) return S_OK;
  // A cached pair is not measured again, but below it still competes for the best, which Run has
  // reset.
  if (!_cells.contains(ids)) {
    HRESULT result = _measure->SetOperands(rows.GetTree(first), columns.GetTree(second),
                                           &rows.GetPosition(first), &columns.GetPosition(second));
    const bool hasCeiling = withCeiling && _best;
    if (hasCeiling) _measure->ForceInitCeilingMeasure(_cells.at(*_best).value);
    if (SUCCEEDED(result)) result = _measure->Run();
    if (FAILED(result)) return result;
    BVHMeasureBetweenLocal_PairCell cell;
    QORPolyBVHMeasureBetween::DistanceType type;
    _measure->GetResult(cell.value, cell.first, cell.second, type);
    if (type == QORPolyBVHMeasureBetween::NoDistance) {
      // Without a cell the pair stays open, and a later run can measure it in full.
      if (hasCeiling) return S_OK;  // nothing found under it does not mean that there is nothing
      cell.value = -1;
    }
    _cells.emplace(ids, cell);
  }
  const double value = _cells.at(ids).value;
  // The first best must be at least 0, because -1 stands for a pair without a distance.
  if (_best ? _measure->BetterMeasure(value, _cells.at(*_best).value) : value >= 0) _best = ids;
  return S_OK;
}

// A mirrored pair is stored in one order only. If the cell is (3, 8) and (8, 3) is asked for, that
// cell is found and its points are swapped. Filters are asked again here, so one added after the
// run hides a cell already measured. Success with a value of -1 means that the pair was measured
// and has no distance.
HRESULT QORPolySetMeasureBetween::GetResultData(int firstId, int secondId, double& value, QORMathPoint& first,
                                                QORMathPoint& second) const {
  value = -1;
  first = second = {};
  auto found = _cells.find({firstId, secondId});
  const bool isReversed = found == _cells.end() && IsMirrored();
  if (isReversed) found = _cells.find({secondId, firstId});
  if (found == _cells.end() || Filter({firstId, secondId})) return E_FAIL;
  const BVHMeasureBetweenLocal_PairCell& cell = found->second;
  value = cell.value;
  first = isReversed ? cell.second : cell.first;
  second = isReversed ? cell.first : cell.second;
  return S_OK;
}

// Gives the best pair in the order in which it was measured; fails when the last run found none.
HRESULT QORPolySetMeasureBetween::GetResultData(double& value, int& firstId, QORMathPoint& first,
                                                int& secondId, QORMathPoint& second) const {
  if (!_best) return E_FAIL;
  const BVHMeasureBetweenLocal_PairCell& cell = _cells.at(*_best);
  value = cell.value, first = cell.first, second = cell.second;
  firstId = _best->first, secondId = _best->second;
  return S_OK;
}
