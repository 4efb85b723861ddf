#include "QORPolySetMeasureBetween.h"

#include <queue>
#include <tuple>

#include "MeasureGoal.h"
#include "QORBVHTreeSet.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyBVHDirectionalMinimalDistance.h"
#include "QORPolyBVHMaximalDistance.h"
#include "QORPolyBVHMaximalDistance1To2.h"
#include "QORPolyBVHMinimalDistance.h"

namespace {

std::unique_ptr<QORPolyBVHMeasureBetween> MakeMeasure(QORPolySetMeasureBetween::MeasureType type,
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
  return nullptr;
}

/// Two places in the trees over the scenes' objects.
struct NodePair {
  double bound;
  int order;  ///< decides between equal bounds
  const QORBVHNodeConst *first, *second;

  /// For a queue with the best pair on top.
  bool operator<(const NodePair& other) const {
    return std::tie(other.bound, other.order) < std::tie(bound, order);
  }
};

}  // namespace

void QORPolySetMeasureBetween::Operand::Set(QORBVHTreeSet* set) {
  if (_set) _set->UnregisterObserver(this);
  _set = set;
  if (_set) _set->RegisterObserver(this);
}
int QORPolySetMeasureBetween::Operand::GetNbChanges(int id) const {
  const auto found = _changes.find(id);
  return found == _changes.end() ? 0 : found->second;
}

QORPolySetMeasureBetween::QORPolySetMeasureBetween(MeasureType type, const QORTolerance& tolerance)
    : _type(type), _measure(MakeMeasure(type, tolerance)) {}
QORPolySetMeasureBetween::~QORPolySetMeasureBetween() = default;

void QORPolySetMeasureBetween::SetDirection(const QORMathVector& direction) {
  if (_type != DirectionalMinimal) return;
  static_cast<QORPolyBVHDirectionalMinimalDistance&>(*_measure).SetDirection(direction);
  ForgetResults();
}

HRESULT QORPolySetMeasureBetween::SetFirstOperand(QORBVHTreeSet* set) {
  if (!set) return E_INVALIDARG;
  _first.Set(set);
  ForgetResults();
  return S_OK;
}
HRESULT QORPolySetMeasureBetween::SetSecondOperand(QORBVHTreeSet* set) {
  if (!set) return E_INVALIDARG;
  _second.Set(set);
  ForgetResults();
  return S_OK;
}
void QORPolySetMeasureBetween::Reboot() {
  _first.Set(nullptr);
  _second.Set(nullptr);
  _filters.clear();
  ForgetResults();
}
void QORPolySetMeasureBetween::ForgetResults() {
  _results.clear();
  _best.reset();
  if (_measure) _measure->Reboot();
}

bool QORPolySetMeasureBetween::IsFiltered(const Ids& ids) const {
  for (QORIPolyInterfInputCoupleFilter* const filter : _filters)
    if (filter->Filter(ids.first, ids.second) &&
        (_second.Get() != _first.Get() || filter->Filter(ids.second, ids.first)))
      return true;
  return false;
}

bool QORPolySetMeasureBetween::IsWanted(const Ids& ids) const {
  // Within one scene a pair is measured once, unless it matters which object comes first.
  const bool isSymmetric = _type == Minimal || _type == Maximal;
  if (IsAlone() && (isSymmetric ? ids.first >= ids.second : ids.first == ids.second)) return false;
  return !IsFiltered(ids);
}

HRESULT QORPolySetMeasureBetween::Run() {
  _best.reset();
  if (!_measure || !_first.Get() || _first.Get()->GetNbObjects() == 0) return E_FAIL;
  std::erase_if(_results, [&](const auto& result) {  // of objects that are gone
    const Ids& ids = result.first;
    return !_first.Get()->GetObjectNode(ids.first) || !GetSecond().Get()->GetObjectNode(ids.second);
  });
  return _mode == BestCouple ? RunBestCouple() : RunEveryPair();
}

HRESULT QORPolySetMeasureBetween::RunEveryPair() {
  const QORBVHTreeSet &first = *_first.Get(), &second = *GetSecond().Get();
  for (const int firstId : first.GetObjectIds()) {
    const QORBVHNodeConst* const a = first.GetObjectNode(firstId);
    if (!a || !first.IsActivated(*a)) continue;
    for (const int secondId : second.GetObjectIds()) {
      const QORBVHNodeConst* const b = second.GetObjectNode(secondId);
      if (!b || !second.IsActivated(*b) || !IsWanted({firstId, secondId})) continue;
      const HRESULT result = Measure({firstId, secondId}, *a, *b, false);
      if (FAILED(result)) return result;
    }
  }
  return S_OK;
}

HRESULT QORPolySetMeasureBetween::RunBestCouple() {
  const QORBVHTreeSet &first = *_first.Get(), &second = *GetSecond().Get();
  const auto treeOfFirst = zul::SharedPtr<QORBVHTree>::Attach(first.GetTree());
  const auto treeOfSecond = zul::SharedPtr<QORBVHTree>::Attach(second.GetTree());
  if (!treeOfFirst || !treeOfSecond) return S_OK;

  const std::unique_ptr<MeasureGoal> goal = _measure->MakeGoal({});
  std::priority_queue<NodePair> pairs;
  int order = 0;
  const auto push = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    pairs.push({goal->GetBound(QORMathBox(a.GetBox()), QORMathBox(b.GetBox())), order++, &a, &b});
  };
  push(*treeOfFirst->GetRoot(), *treeOfSecond->GetRoot());
  for (; !pairs.empty();) {
    const auto [bound, _, a, b] = pairs.top();
    pairs.pop();
    if (_best && !(bound < _measure->_sign * _results.at(*_best).value)) break;
    if (!a->IsLeaf() &&
        (b->IsLeaf() || treeOfFirst->GetItems(*a).size() >= treeOfSecond->GetItems(*b).size())) {
      for (const QORBVHNodeConst& child : a->GetChildren()) push(child, *b);
    } else if (!b->IsLeaf()) {
      for (const QORBVHNodeConst& child : b->GetChildren()) push(*a, child);
    } else if (first.IsActivated(*a) && second.IsActivated(*b)) {
      const Ids ids(first.GetObjectId(*a), second.GetObjectId(*b));
      if (!IsWanted(ids)) continue;
      if (const HRESULT result = Measure(ids, *a, *b, true); FAILED(result)) return result;
    }
  }
  return S_OK;
}

HRESULT QORPolySetMeasureBetween::Measure(const Ids& ids, const QORBVHNodeConst& first,
                                          const QORBVHNodeConst& second, bool withCeiling) {
  const Ids changes(_first.GetNbChanges(ids.first), GetSecond().GetNbChanges(ids.second));
  auto known = _results.find(ids);
  if (known == _results.end() || known->second.changes != changes) {
    if (known != _results.end()) _results.erase(known);
    HRESULT result =
        _measure->SetOperands(_first.Get()->GetTree(first), GetSecond().Get()->GetTree(second),
                              &_first.Get()->GetPosition(first), &GetSecond().Get()->GetPosition(second));
    if (withCeiling && _best) _measure->ForceInitCeilingMeasure(_results.at(*_best).value);
    if (SUCCEEDED(result)) result = _measure->Run();
    if (FAILED(result)) return result;
    Result found{-1, {}, {}, changes};
    QORPolyBVHMeasureBetween::DistanceType type;
    // Nothing found under a ceiling does not mean that there is nothing.
    if (_measure->GetResult(found.value, found.first, found.second, type) != S_OK && withCeiling && _best)
      return S_OK;
    known = _results.emplace(ids, found).first;
  }
  const double value = known->second.value;
  if (value >= 0 && (!_best || !_measure->BetterMeasure(_results.at(*_best).value, value))) _best = ids;
  return S_OK;
}

HRESULT QORPolySetMeasureBetween::GetResultData(int firstId, int secondId, double& value, QORMathPoint& first,
                                                QORMathPoint& second) const {
  value = -1;
  first = second = {};
  auto found = _results.find({firstId, secondId});
  const bool isReversed = found == _results.end() && IsAlone() && (_type == Minimal || _type == Maximal);
  if (isReversed) found = _results.find({secondId, firstId});
  if (found == _results.end() || IsFiltered({firstId, secondId})) return E_FAIL;
  const Result& result = found->second;
  value = result.value;
  first = isReversed ? result.second : result.first;
  second = isReversed ? result.first : result.second;
  return S_OK;
}

HRESULT QORPolySetMeasureBetween::GetResultData(double& value, int& firstId, QORMathPoint& first,
                                                int& secondId, QORMathPoint& second) const {
  if (!_best) return E_FAIL;
  const Result& result = _results.at(*_best);
  value = result.value, first = result.first, second = result.second;
  firstId = _best->first, secondId = _best->second;
  return S_OK;
}
