// All measures between two bodies are one search, known as *best-first branch and bound*. It goes through
// pairs of tree nodes, one of each body. The key of a pair is the measure between the boxes of its nodes, and
// nothing inside them can have a better one. A queue hands out the pair with the best key. If that is not
// made of two elements yet, such as triangles, the node with the larger box gives way to those below it;
// otherwise the elements are measured. The *ceiling* is the best measure found so far, so the search ends
// with the first pair whose key is worse. A derived class says what is measured and what is better: less for
// the smallest distance, more for the largest one.
//
// The search visits the pairs whose keys are as good as the answer. These are few where the answer lies in
// one place, and many between surfaces that run side by side.
#include "QORPolyBVHMeasureBetween.h"

#include <queue>
#include <utility>

#include "MeasuredTree.h"
#include "Placements.h"
#include "QORGetEnv.h"
#include "QORPolyAABB.h"
#include "QORSoftwareConfiguration.h"
#include "TreeContent.h"

HRESULT QORPolyBVHMeasureBetween::SetOperands(QORBVHTree* first, QORBVHTree* second,
                                              const QORMathTransformation* positionOfFirst,
                                              const QORMathTransformation* positionOfSecond) {
  if (!first || !second || !IsFinite(positionOfFirst) || !IsFinite(positionOfSecond)) return E_INVALIDARG;
  Replace({first, OrIdentity(positionOfFirst)}, {second, OrIdentity(positionOfSecond)});
  return S_OK;
}

HRESULT QORPolyBVHMeasureBetween::SetFirstOperand(QORBVHTree* tree, const QORMathTransformation* position) {
  if (!tree || !IsFinite(position)) return E_INVALIDARG;
  Replace({tree, OrIdentity(position)}, _second);
  return S_OK;
}

HRESULT QORPolyBVHMeasureBetween::SetSecondOperand(QORBVHTree* tree, const QORMathTransformation* position) {
  if (!tree || !IsFinite(position)) return E_INVALIDARG;
  Replace(_first, {tree, OrIdentity(position)});
  return S_OK;
}

void QORPolyBVHMeasureBetween::Replace(Operand first, Operand second) {
  Reboot();
  _first = std::move(first), _second = std::move(second);
}

void QORPolyBVHMeasureBetween::Reboot() {
  _first = _second = {};
  _ceiling = -1;
  _contents.byLeaf.clear();
}

BVHMeasureBetweenLocal_BVHContent* QORPolyBVHMeasureBetween::GetContent(
    const QORBVHNodeConst* leaf, QORCellId* cell, const QORMathTransformation* position,
    const QORMathTransformation* relative) {
  if (const auto known = _contents.byLeaf.find(leaf); known != _contents.byLeaf.end())
    return known->second.get();
  if (!leaf || !leaf->IsLeaf()) return nullptr;

  QORMathTransformation placement = OrIdentity(relative);
  if (position) {
    QORMathTransformation fromBody;
    if (FAILED(GetBodyPosition(leaf->GetTree()).ComputeInverse(fromBody))) return nullptr;
    placement = placement * *position * fromBody;
  }
  using Poly::Measures::MeasuredTree;
  MeasuredTree measured(leaf->GetTree(), placement, {.observer = _observer});
  std::vector<MeasuredTree::Place> below;
  if (FAILED(measured.GetBelow({leaf}, below)) || below.empty()) return nullptr;
  auto content = std::make_unique<Content>(*below.front().content);
  content->cell = cell;
  return (_contents.byLeaf[leaf] = std::move(content)).get();
}

void QORPolyBVHMeasureBetween::SetSoftwareConfiguration(const QORSoftwareConfiguration* configuration) {
  if (!configuration)
    _convergesOnCells = QORGetEnv("MeasureBetween_ForceQSortOptimization") != nullptr;
  else if (GetZULLevel(configuration, "QORPolyBVHMeasureBetween") >=
           QORZULVersionLevel_MeasureBetween_QSortOptim_CellConvergence)
    _convergesOnCells = true;
}

HRESULT QORPolyBVHMeasureBetween::SetObserver(QORPolyBVHMeasureBetweenObserver* observer) {
  if (observer && _observer) return E_FAIL;
  _observer = observer;
  return S_OK;
}

HRESULT QORPolyBVHMeasureBetween::Run(QORBVHTree* first, QORBVHTree* second,
                                      const QORMathTransformation* positionOfFirst,
                                      const QORMathTransformation* positionOfSecond) {
  const HRESULT result = SetOperands(first, second, positionOfFirst, positionOfSecond);
  return FAILED(result) ? result : Run();
}

HRESULT QORPolyBVHMeasureBetween::Run() {
  using Poly::Measures::MeasuredTree;
  if (!_first.tree || !_second.tree || !_first.tree->GetRoot() || !_second.tree->GetRoot()) return E_FAIL;
  QORMathTransformation toSecond;
  if (FAILED(_second.position.ComputeInverse(toSecond))) return E_FAIL;
  const MeasuredTree::Options options{.observer = _observer};
  MeasuredTree first(*_first.tree, toSecond * _first.position, options), second(*_second.tree, {}, options);

  struct Pair : BVHMeasureBetweenLocal_NodePair {
    std::size_t number;  ///< decides between equal keys
    MeasuredTree::Place first, second;
  };
  const auto comesFirst = [this](const Pair& a, const Pair& b) {
    return _comparator ? _comparator(&a, &b) < 0 : BetterMeasure(a.key, b.key);
  };
  const auto comesLater = [&](const Pair& a, const Pair& b) {
    const bool isFirst = comesFirst(a, b);
    return isFirst == comesFirst(b, a) ? a.number > b.number : !isFirst;
  };
  std::priority_queue<Pair, std::vector<Pair>, decltype(comesLater)> waiting(comesLater);

  const QORPolyAABB rootOfFirst(first.GetBox({_first.tree->GetRoot()})),
      rootOfSecond(second.GetBox({_second.tree->GetRoot()}));
  double ceiling = InitCeilingMeasure(&rootOfFirst, &rootOfSecond, nullptr);
  if (_ceiling > 0 && BetterMeasure(_ceiling, ceiling)) ceiling = _ceiling;
  const double rootKey = BoundingVolumeToBoundingVolumeMeasure(&rootOfFirst, &rootOfSecond, nullptr);
  if (!(rootKey >= 0)) return S_OK;
  std::size_t nbPairs = 0;
  waiting.push({{rootKey}, nbPairs++, {_first.tree->GetRoot()}, {_second.tree->GetRoot()}});

  std::vector<MeasuredTree::Place> below;
  while (!waiting.empty() && BetterMeasure(waiting.top().key, ceiling)) {
    const MeasuredTree::Place a = waiting.top().first, b = waiting.top().second;
    waiting.pop();
    if (a.IsAtBottom() && b.IsAtBottom()) {
      const HRESULT result = ElementToElementMeasure(a.content, b.content, ceiling);
      if (FAILED(result)) return result;
      continue;
    }
    const auto sizeOf = [](const QORMathBox& box) { return box.GetDiagonal().SquareNorm(); };
    const bool splitsFirst =
        b.IsAtBottom() || (!a.IsAtBottom() && sizeOf(first.GetBox(a)) > sizeOf(second.GetBox(b)));
    below.clear();
    const HRESULT result = splitsFirst ? first.GetBelow(a, below) : second.GetBelow(b, below);
    if (FAILED(result)) return result;
    for (const MeasuredTree::Place& place : below) {
      const MeasuredTree::Place &p = splitsFirst ? place : a, &q = splitsFirst ? b : place;
      const QORPolyAABB boxOfP(first.GetBox(p)), boxOfQ(second.GetBox(q));
      const double keyBelow = BoundingVolumeToBoundingVolumeMeasure(&boxOfP, &boxOfQ, nullptr);
      if (BetterMeasure(keyBelow, ceiling)) waiting.push({{keyBelow}, nbPairs++, p, q});
    }
  }
  return S_OK;
}

double QORPolyBVHMeasureBetween::InitCeilingMeasure(const QORPolyBoundingVolume*,
                                                    const QORPolyBoundingVolume*,
                                                    const QORMathTransformation*) {
  return _tolerance.GetInfinite();
}

double QORPolyBVHMeasureBetween::BoundingVolumeToBoundingVolumeMeasure(const QORPolyBoundingVolume*,
                                                                       const QORPolyBoundingVolume*,
                                                                       const QORMathTransformation*) {
  return -1;
}

HRESULT QORPolyBVHMeasureBetween::ElementToElementMeasure(const Content*, const Content*, double&) {
  return E_NOTIMPL;
}

HRESULT QORPolyBVHMeasureBetween::GetResultPolyPoints(zul::SharedPtr<QORIPolyPoint>& first,
                                                      zul::SharedPtr<QORIPolyPoint>& second) const {
  first = second = nullptr;
  return S_FALSE;
}
