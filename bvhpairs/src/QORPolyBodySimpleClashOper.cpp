#include "QORPolyBodySimpleClashOper.h"

#include <algorithm>

#include "PolyCellClashes.h"
#include "PolyFaceClashes.h"
#include "PolyForEachRange.h"
#include "PolyThreadLimit.h"
#include "QORGetEnv.h"
#include "QORIPolyInterfInputNodeProcessor.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodySimpleClashResultIterator.h"
#include "QORPolyBodyTreeSetDescent.h"
#include "QORPolyCurveFromBarsIterator.h"

using namespace Poly::Clashes;

int QORPolyBodySimpleClashOper::nbthreads = QORGetEnvInteger("POLYCLASHMULTITHREAD");

namespace {

using Oper = QORPolyBodySimpleClashOper;
using CellResults = QORPolyBodySimpleClashFaceEdgeIterator;

Poly::ThreadMode GetThreadMode() { return Oper::nbthreads > 1 ? Poly::AllThreads : Poly::CallingThread; }

QORMathTransformation OrIdentity(const QORMathTransformation* placement) {
  return placement ? *placement : QORMathTransformation();
}

void AddCouplesToStack(const std::vector<PolyFaceClashes>& parts, QORPolyBVHNodePairStack& stack) {
  for (const PolyFaceClashes& part : parts)
    for (const PolyFaceClashes::Couple& couple : part.couples) {
      QORPolyBVHNodePair pair;
      pair.SetFirst(couple.first, nullptr);
      pair.SetSecond(couple.second, nullptr);
      stack.FastPush(pair);
    }
}

std::unique_ptr<QORIPolyCurveIterator> MakeCurves(const std::vector<PolyFaceClashes>& parts) {
  auto curves = std::make_unique<QORPolyCurveFromBarsIterator>();
  for (const PolyFaceClashes& part : parts)
    for (const auto& [start, end] : part.segments) curves->GetConcatenator().AddBar(start, end);
  return curves;
}

/// More than the rounding of a placed scene.
double GetRounding(const QORBVHTreeSet* scene, const QORMathTransformation& placement) {
  const auto tree = zul::SharedPtr<QORBVHTree>::Attach(scene ? scene->GetTree() : nullptr);
  return tree ? PolyPlacedBody{*tree->GetRoot(), placement}.GetRounding() : 0.0;
}

/// Two objects of scenes whose boxes overlap.
struct ObjectPair {
  zul::SharedPtr<QORBVHTree> first, second;
  QORMathTransformation positionOfFirst, positionOfSecond;
  int firstId, secondId;
  zul::SharedPtr<CellResults> cells = zul::MakeShared<CellResults>();
};

class PairCollector final : public QORIPolyInterfInputNodeProcessor {
 public:
  std::vector<ObjectPair> pairs;

  HRESULT ProcessInputNodes(QORBVHTree& first, const QORMathTransformation& positionOfFirst, int firstId,
                            QORBVHTree& second, const QORMathTransformation& positionOfSecond, int secondId,
                            double) override {
    pairs.push_back({&first, &second, positionOfFirst, positionOfSecond, firstId, secondId});
    return S_OK;
  }
};

}  // namespace

void QORPolyBodySimpleClashOper::SetTrees(QORBVHTree* first, QORBVHTree* second,
                                          const QORMathTransformation* placeFirst,
                                          const QORMathTransformation* placeSecond,
                                          const QORMathTransformation* /*secondToFirst*/) {
  _first.tree = first, _first.placement = OrIdentity(placeFirst);
  _second.tree = second, _second.placement = OrIdentity(placeSecond);
}

void QORPolyBodySimpleClashOper::SetFirstOperand(const QORBVHTreeSet* set,
                                                 const QORMathTransformation* placement) {
  _first.set = set, _first.placement = OrIdentity(placement);
}

void QORPolyBodySimpleClashOper::SetSecondOperand(const QORBVHTreeSet* set,
                                                  const QORMathTransformation* placement, bool sameSet) {
  _second.set = set, _second.placement = OrIdentity(placement);
  _sameSet = sameSet;
}

HRESULT QORPolyBodySimpleClashOper::Run(ClashMode mode, std::unique_ptr<QORIPolyCurveIterator>& curves,
                                        ClashStatus& status) {
  const Poly::ThreadLimit limit(std::max(nbthreads, 1));
  curves.reset();
  status = Unknown;
  _couples.Empty();
  _couples.SetFinish();
  _nbVolumeTests = _nbCouples = _nbClashingCouples = _nbTrianglePairs = 0;
  if (!_first.tree || !_second.tree) return E_INVALIDARG;

  std::vector<PolyFaceClashes> parts;
  if (_first.tree->GetRoot() && _second.tree->GetRoot()) {
    const PolyPlacedBody first{*_first.tree->GetRoot(), _first.placement},
        second{*_second.tree->GetRoot(), _second.placement};
    if (first.GetCellDimension() != 2 || second.GetCellDimension() != 2) return E_INVALIDARG;
    const PolyFaceClashes::Detail detail = mode == FirstClash  ? PolyFaceClashes::AnyClash
                                           : mode == BoxesOnly ? PolyFaceClashes::BoxesOnly
                                                               : PolyFaceClashes::AllSegments;
    if (const HRESULT result = PolyFaceClashes::Find(first, second, detail, GetThreadMode(), parts);
        FAILED(result))
      return result;
  }
  for (const PolyFaceClashes& part : parts) {
    _nbVolumeTests += part.nbVolumeTests;
    _nbCouples += part.nbCouples;
    _nbClashingCouples += part.couples.size();
    _nbTrianglePairs += part.nbTrianglePairs;
  }

  status = _nbClashingCouples > 0 ? Clash : NoClash;
  if (mode == BoxesOnly)
    AddCouplesToStack(parts, _couples);
  else if (status == Clash && mode != FirstClash)
    curves = MakeCurves(parts);
  return S_OK;
}

HRESULT QORPolyBodySimpleClashOper::RunOneAgainstOne(ClashMode mode, ClashEntities entities,
                                                     QORPolyBodySimpleClashResultIterator* results,
                                                     int firstId, int secondId, bool bothDirections,
                                                     bool excludeExtremities) {
  if (!results || !_first.tree || !_second.tree || !_first.tree->GetRoot() || !_second.tree->GetRoot())
    return E_INVALIDARG;
  const Poly::ThreadLimit limit(std::max(nbthreads, 1));
  const auto cells = zul::MakeShared<CellResults>();
  const PolyCellClashes clashes(mode, entities, bothDirections, excludeExtremities, GetThreadMode());
  const HRESULT result = clashes.ClashPolyBodies({*_first.tree->GetRoot(), _first.placement},
                                                 {*_second.tree->GetRoot(), _second.placement}, *cells);
  if (SUCCEEDED(result) && !cells->End()) results->Add(firstId, secondId, cells, Clash);
  return result;
}

HRESULT QORPolyBodySimpleClashOper::Run(ClashMode mode, ClashEntities entities,
                                        zul::SharedPtr<QORPolyBodySimpleClashResultIterator>& results,
                                        bool excludeExtremities, bool recordTrees, bool bothDirections) {
  const Poly::ThreadLimit limit(std::max(nbthreads, 1));
  for (QORSetOfInt& trees : _clashingTrees) trees.RemoveAll();
  const QORMathTransformation& placeSecond = _second.set ? _second.placement : _first.placement;
  QORMathTransformation worldToFirst;
  if (FAILED(_first.placement.ComputeInverse(worldToFirst))) return E_INVALIDARG;
  const QORMathTransformation secondToFirst =
      _first.placement == placeSecond ? QORMathTransformation() : worldToFirst * placeSecond;
  PairCollector collector;
  QORPolyBodyTreeSetDescent descent(QORGetDefaultTolerance());
  descent.SetInput(_first.set, _second.set, &secondToFirst);
  descent.SetTolerance(GetRounding(_first.set, _first.placement) + GetRounding(_second.set, placeSecond));
  descent.AddInputNodeProcessor(&collector);
  if (const HRESULT result = descent.Run(); FAILED(result)) return result;

  std::vector<ObjectPair>& pairs = collector.pairs;
  if (recordTrees)
    for (const ObjectPair& pair : pairs) {
      _clashingTrees[0].Insert(pair.firstId);
      _clashingTrees[_second.set ? 1 : 0].Insert(pair.secondId);
    }
  if (_second.set && _sameSet)
    std::erase_if(pairs, [](const ObjectPair& p) { return p.firstId == p.secondId; });

  const PolyCellClashes clashes(mode, entities, bothDirections || !_second.set, excludeExtremities,
                                GetThreadMode());
  std::vector<HRESULT> codes(pairs.size());
  const auto run = [&](std::size_t begin, std::size_t, unsigned) {
    const ObjectPair& pair = pairs[begin];
    codes[begin] =
        clashes.ClashPolyBodies({*pair.first->GetRoot(), _first.placement * pair.positionOfFirst},
                                {*pair.second->GetRoot(), placeSecond * pair.positionOfSecond}, *pair.cells);
  };
  Poly::ForEachRange(pairs.size(), 1, run, GetThreadMode());
  for (const HRESULT code : codes)
    if (FAILED(code)) return code;

  if (!results) results = zul::MakeShared<QORPolyBodySimpleClashResultIterator>();
  for (const ObjectPair& pair : pairs)
    if (!pair.cells->End()) results->Add(pair.firstId, pair.secondId, pair.cells, Clash);
  return S_OK;
}

void QORPolyBodySimpleClashOper::GetDebugInfos(std::int64_t& volumeTests, std::int64_t& secondVolumeTests,
                                               std::int64_t& couples, std::int64_t& clashingPairs,
                                               std::int64_t& trianglePairs) const {
  volumeTests = _nbVolumeTests;
  secondVolumeTests = 0;
  couples = _nbCouples;
  clashingPairs = _nbClashingCouples;
  trianglePairs = _nbTrianglePairs;
}

bool QORPolyBodySimpleClashOper::IsPolyBody(const QORBVHNodeConst& node) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute && attribute->GetPolyBody();
}

bool QORPolyBodySimpleClashOper::IsPolyFace(const QORBVHNodeConst& node) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute && attribute->GetOwnerFace();
}

bool QORPolyBodySimpleClashOper::IsPolyEdge(const QORBVHNodeConst& node) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute && attribute->GetPolyCurve();
}
