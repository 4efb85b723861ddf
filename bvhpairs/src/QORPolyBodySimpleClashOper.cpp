#include "QORPolyBodySimpleClashOper.h"

#include <algorithm>

#include "PolyFaceClashes.h"
#include "PolyForEachRange.h"
#include "QORGetEnv.h"
#include "QORIPolyInterfInputNodeProcessor.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyEdgeFaceClashOper.h"
#include "QORPolyBodySimpleClashResultIterator.h"
#include "QORPolyBodyTreeSetDescent.h"
#include "QORPolyCellQueries.h"
#include "QORPolyCurveFromBarsIterator.h"

int QORPolyBodySimpleClashOper::nbthreads = QORGetEnvInteger("POLYCLASHMULTITHREAD");

namespace {

using Oper = QORPolyBodySimpleClashOper;
using CellResults = QORPolyBodySimpleClashFaceEdgeIterator;

Poly::ThreadMode GetThreadMode() { return Oper::nbthreads > 1 ? Poly::AllThreads : Poly::CallingThread; }

/// The leaves of a body's tree hold either triangles of faces or the curves of edges.
int GetCellDimension(const QORBVHTree& tree) {
  const QORBVHNodeConst* node = tree.GetRoot();
  while (!node->IsLeaf()) node = node->GetChild(1);
  QORBVHAttribute* const attribute = node->GetAttribute();
  const QORPolyBVHAttribute* const poly = attribute ? attribute->CastAsPolyAttribute() : nullptr;
  const QORPolyCell* const cell = poly ? poly->GetOwnerCell() : nullptr;
  return cell ? cell->GetDimension() : -1;
}

/// The faces of two bodies that meet, each pair once, by their numbers.
HRESULT AddFaces(const PolyPlacedBody& first, const PolyPlacedBody& second, Oper::ClashMode mode,
                 CellResults& results) {
  const PolyFaceClashes::Detail detail = mode == Oper::FirstClash  ? PolyFaceClashes::ClashingLeaves
                                         : mode == Oper::BoxesOnly ? PolyFaceClashes::BoxesOnly
                                                                   : PolyFaceClashes::AllSegments;
  std::vector<PolyFaceClashes> parts;
  if (const HRESULT result = PolyFaceClashes::Find(first, second, detail, GetThreadMode(), parts);
      FAILED(result))
    return result;

  struct Couple {
    QORPolyFace *first, *second;
    const PolyFaceClashes::Segment* segments;
    std::size_t nbSegments;

    std::pair<unsigned, unsigned> Key() const { return {first->GetTag(), second->GetTag()}; }
  };
  const auto faceOf = [](const QORBVHNodeConst* leaf) {
    return leaf->GetAttribute()->CastAsPolyAttribute()->GetOwnerFace();
  };
  std::vector<Couple> couples;
  for (const PolyFaceClashes& part : parts) {
    const PolyFaceClashes::Segment* segments = part.segments.data();
    for (const PolyFaceClashes::Couple& couple : part.couples) {
      couples.push_back({faceOf(couple.first), faceOf(couple.second), segments, couple.nbSegments});
      segments += couple.nbSegments;
    }
  }
  std::stable_sort(couples.begin(), couples.end(),
                   [](const Couple& a, const Couple& b) { return a.Key() < b.Key(); });
  for (std::size_t i = 0, next = 0; i < couples.size(); i = next) {
    std::unique_ptr<QORPolyCurveFromBarsIterator> curves;
    if (detail == PolyFaceClashes::AllSegments) curves = std::make_unique<QORPolyCurveFromBarsIterator>();
    for (; next < couples.size() && couples[next].Key() == couples[i].Key(); ++next)
      for (std::size_t k = 0; k < couples[next].nbSegments; ++k)
        curves->GetConcatenator().AddBar(couples[next].segments[k][0], couples[next].segments[k][1]);
    results.AddCurves(zul::SharedPtr<QORCellId>::Attach(QORCellId::New(couples[i].first)).get(),
                      zul::SharedPtr<QORCellId>::Attach(QORCellId::New(couples[i].second)).get(),
                      std::move(curves), Oper::Clash);
  }
  return S_OK;
}

/// The edges of one body that cross faces of the other, by their numbers.
HRESULT AddEdges(const PolyPlacedBody& edges, const PolyPlacedBody& faces, bool edgesAreFirst,
                 bool excludeExtremities, CellResults& results) {
  using Crossings = std::vector<QORPolyBodyEdgeFaceClashOper::Crossing>;
  const auto all = edges.GetRoot().GetAttribute()->CastAsPolyAttribute()->GetPolyBody()->GetEdges();
  const QORMathTransformation placeEdges = edges.GetCellPlacement();
  const QORPolyBodyEdgeFaceClashOper oper(&placeEdges, &faces.placement);
  std::vector<Crossings> found(all.size());
  std::vector<HRESULT> codes(all.size());
  const auto run = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i)
      if (const QORIPolyCurve* curve = Poly::GetCurve(all[i]))
        codes[i] = oper.ClashEdgeAgainstFaces(*curve, faces.tree, found[i], excludeExtremities);
  };
  Poly::ForEachRange(all.size(), 16, run, GetThreadMode());

  for (std::size_t i = 0; i < all.size(); ++i) {
    if (FAILED(codes[i])) return codes[i];
    const auto edge = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(all[i]));
    for (auto next = found[i].begin(); next != found[i].end();) {
      QORPolyFace* const face = next->face;
      std::vector<CellResults::Crossing> crossings;
      for (; next != found[i].end() && next->face == face; ++next) crossings.push_back(*next);
      const auto other = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(face));
      results.AddIntersectionPoints((edgesAreFirst ? edge : other).get(),
                                    (edgesAreFirst ? other : edge).get(), std::move(crossings));
    }
  }
  return S_OK;
}

struct Question {
  Oper::ClashMode mode;
  bool faceFace, edgeFace, faceEdge;
  bool excludeExtremities;

  Question(Oper::ClashMode mode_, Oper::ClashEntities entities, bool bothDirections, bool excludeExtremities_)
      : mode(mode_),
        faceFace(entities != Oper::EdgeFace && entities != Oper::FaceEdge),
        edgeFace(entities == Oper::EdgeFace || entities == Oper::FaceFaceAndEdgeFace ||
                 entities == Oper::AllEntities),
        faceEdge(entities == Oper::FaceEdge || entities == Oper::FaceFaceAndFaceEdge ||
                 entities == Oper::AllEntities),
        excludeExtremities(excludeExtremities_) {
    if (bothDirections) edgeFace = faceEdge = edgeFace || faceEdge;
  }
};

HRESULT AddCells(const PolyPlacedBody& first, const PolyPlacedBody& second, const Question& question,
                 CellResults& results) {
  const int a = GetCellDimension(first.tree), b = GetCellDimension(second.tree);
  if (a < 0 || b < 0) return E_INVALIDARG;
  if (a == 2 && b == 2 && question.faceFace) return AddFaces(first, second, question.mode, results);
  if (a == 1 && b == 2 && question.edgeFace)
    return AddEdges(first, second, true, question.excludeExtremities, results);
  if (a == 2 && b == 1 && question.faceEdge)
    return AddEdges(second, first, false, question.excludeExtremities, results);
  return S_OK;
}

/// More than the rounding of a placed scene.
double GetRounding(const QORBVHTreeSet* scene, const QORMathTransformation& placement) {
  const auto tree = zul::SharedPtr<QORBVHTree>::Attach(scene ? scene->GetTree() : nullptr);
  return tree ? PolyPlacedBody::Rounding * PolyPlacedBody{*tree, placement}.GetReach() : 0.0;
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
                                          const QORMathTransformation* placeSecond) {
  _first = {first, nullptr, placeFirst ? *placeFirst : QORMathTransformation()};
  _second = {second, nullptr, placeSecond ? *placeSecond : QORMathTransformation()};
}

void QORPolyBodySimpleClashOper::SetFirstOperand(const QORBVHTreeSet* set,
                                                 const QORMathTransformation* placement) {
  _first = {nullptr, set, placement ? *placement : QORMathTransformation()};
}

void QORPolyBodySimpleClashOper::SetSecondOperand(const QORBVHTreeSet* set,
                                                  const QORMathTransformation* placement, bool sameSet) {
  _second = {nullptr, set, placement ? *placement : QORMathTransformation()};
  _sameSet = sameSet;
}

HRESULT QORPolyBodySimpleClashOper::Run(ClashMode mode, std::unique_ptr<QORIPolyCurveIterator>& curves,
                                        ClashStatus& status) {
  curves.reset();
  status = Unknown;
  _couples.Empty();
  _nbCouples = _nbClashingCouples = _nbTrianglePairs = 0;
  if (!_first.tree || !_second.tree) return E_INVALIDARG;

  std::vector<PolyFaceClashes> parts;
  if (_first.tree->GetRoot() && _second.tree->GetRoot()) {
    if (GetCellDimension(*_first.tree) != 2 || GetCellDimension(*_second.tree) != 2) return E_INVALIDARG;
    const PolyFaceClashes::Detail detail = mode == FirstClash  ? PolyFaceClashes::AnyClash
                                           : mode == BoxesOnly ? PolyFaceClashes::BoxesOnly
                                                               : PolyFaceClashes::AllSegments;
    const HRESULT result = PolyFaceClashes::Find(
        {*_first.tree, _first.placement}, {*_second.tree, _second.placement}, detail, GetThreadMode(), parts);
    if (FAILED(result)) return result;
  }
  for (const PolyFaceClashes& part : parts) {
    _nbCouples += part.nbCouples;
    _nbClashingCouples += part.couples.size();
    _nbTrianglePairs += part.nbTrianglePairs;
  }
  status = _nbClashingCouples > 0 ? Clash : NoClash;
  if (status == NoClash || mode == FirstClash) return S_OK;

  if (mode == BoxesOnly) {
    for (const PolyFaceClashes& part : parts)
      for (const PolyFaceClashes::Couple& couple : part.couples) {
        QORPolyBVHNodePair pair;
        pair.SetFirst(couple.first, nullptr);
        pair.SetSecond(couple.second, nullptr);
        _couples.Push(pair);
      }
    _couples.SetFinish();
    return S_OK;
  }
  auto joined = std::make_unique<QORPolyCurveFromBarsIterator>();
  for (const PolyFaceClashes& part : parts)
    for (const auto& [start, end] : part.segments) joined->GetConcatenator().AddBar(start, end);
  curves = std::move(joined);
  return S_OK;
}

HRESULT QORPolyBodySimpleClashOper::RunOneAgainstOne(ClashMode mode, ClashEntities entities,
                                                     QORPolyBodySimpleClashResultIterator* results,
                                                     int firstId, int secondId, bool bothDirections,
                                                     bool excludeExtremities) {
  if (!results || !_first.tree || !_second.tree || !_first.tree->GetRoot() || !_second.tree->GetRoot())
    return E_INVALIDARG;
  const auto cells = zul::MakeShared<CellResults>();
  const HRESULT result = AddCells({*_first.tree, _first.placement}, {*_second.tree, _second.placement},
                                  Question(mode, entities, bothDirections, excludeExtremities), *cells);
  if (SUCCEEDED(result) && !cells->End()) results->Add(firstId, secondId, cells, Clash);
  return result;
}

HRESULT QORPolyBodySimpleClashOper::Run(ClashMode mode, ClashEntities entities,
                                        zul::SharedPtr<QORPolyBodySimpleClashResultIterator>& results,
                                        bool excludeExtremities, bool recordTrees, bool bothDirections) {
  for (QORSetOfInt& trees : _clashingTrees) trees.RemoveAll();
  const QORMathTransformation& placeSecond = _second.set ? _second.placement : _first.placement;
  QORMathTransformation secondToFirst;
  if (_first.placement != placeSecond) {
    if (FAILED(_first.placement.ComputeInverse(secondToFirst))) return E_INVALIDARG;
    secondToFirst = secondToFirst * placeSecond;
  }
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

  const Question question(mode, entities, bothDirections || !_second.set, excludeExtremities);
  std::vector<HRESULT> codes(pairs.size());
  const auto run = [&](std::size_t begin, std::size_t, unsigned) {
    const ObjectPair& pair = pairs[begin];
    codes[begin] = AddCells({*pair.first, _first.placement * pair.positionOfFirst},
                            {*pair.second, placeSecond * pair.positionOfSecond}, question, *pair.cells);
  };
  Poly::ForEachRange(pairs.size(), 1, run, GetThreadMode());
  for (const HRESULT code : codes)
    if (FAILED(code)) return code;

  if (!results) results = zul::MakeShared<QORPolyBodySimpleClashResultIterator>();
  for (const ObjectPair& pair : pairs)
    if (!pair.cells->End()) results->Add(pair.firstId, pair.secondId, pair.cells, Clash);
  return S_OK;
}

void QORPolyBodySimpleClashOper::GetDebugInfos(std::int64_t& couples, std::int64_t& clashingPairs,
                                               std::int64_t& trianglePairs) const {
  couples = _nbCouples;
  clashingPairs = _nbClashingCouples;
  trianglePairs = _nbTrianglePairs;
}
