// `PolyFaceClashes` clashes two bodies, on several threads if they are allowed. But a derived class may
// replace single steps of the search, such as the test of two boxes. For such a class `RunStepByStep`
// descends both trees by recursion and calls each step; the answer is the same.
//
// In scenes, the boxes of whole objects are compared first, and each two that overlap are then clashed cell
// by cell.

#include "QORPolyBodySimpleClashOper.h"

#include <algorithm>
#include <optional>
#include <typeinfo>

#include "Placements.h"
#include "PolyCellClashes.h"
#include "PolyFaceClashes.h"
#include "PolyForEachRange.h"
#include "PolyThreadLimit.h"
#include "QORGetEnv.h"
#include "QORIPolyInterfInputNodeProcessor.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHClashOper.h"
#include "QORPolyBodySimpleClashResultIterator.h"
#include "QORPolyBodyTreeSetDescent.h"
#include "QORPolyCurveFromBarsIterator.h"

using namespace Poly::Clashes;

// Read from the environment once, during static initialisation.
int QORPolyBodySimpleClashOper::nbthreads = QORGetEnvInteger("POLYCLASHMULTITHREAD");

namespace {

using Oper = QORPolyBodySimpleClashOper;
using CellResults = QORPolyBodySimpleClashFaceEdgeIterator;

// Evaluated at each call, so a changed nbthreads counts from the next run on. A value of 4 allows
// several threads, while 1, 0 or a negative value keeps the work on the calling thread.
Poly::ThreadMode GetThreadMode() { return Oper::nbthreads > 1 ? Poly::AllThreads : Poly::CallingThread; }

void AddCouplesToStack(const std::vector<PolyFaceClashes>& parts, QORPolyBVHNodePairStack& stack) {
  for (const PolyFaceClashes& part : parts)
    for (const PolyFaceClashes::Couple& couple : part.couples) {
      QORPolyBVHNodePair pair;
      // The meshes stay null because this serves BoxesOnly, where just the nodes are of interest.
      pair.SetFirst(couple.first, nullptr);
      pair.SetSecond(couple.second, nullptr);
      stack.FastPush(pair);
    }
}

std::unique_ptr<QORIPolyCurveIterator> MakeCurves(const std::vector<PolyFaceClashes>& parts) {
  // All parts feed one concatenator, since neighbouring segments of a curve may have been found in
  // different parts.
  auto curves = std::make_unique<QORPolyCurveFromBarsIterator>();
  for (const PolyFaceClashes& part : parts)
    for (const auto& [start, end] : part.segments) curves->GetConcatenator().AddBar(start, end);
  return curves;
}

/// More than the rounding of a placed scene.
double GetRounding(const QORBVHTreeSet* scene, const QORMathTransformation& placement) {
  const auto tree = zul::SharedPtr<QORBVHTree>::Attach(scene ? scene->GetTree() : nullptr);
  // A missing scene or tree adds nothing to the tolerance.
  return tree ? PolyPlacedBody{*tree->GetRoot(), placement}.GetRounding() : 0.0;
}

/// Two objects of scenes whose boxes overlap.
struct ObjectPair {
  zul::SharedPtr<QORBVHTree> first, second;
  QORMathTransformation positionOfFirst, positionOfSecond;
  int firstId, secondId;
  // Each pair has its own container, so threads that clash different pairs share no results.
  zul::SharedPtr<CellResults> cells = zul::MakeShared<CellResults>();
};

// Only stores what the scene descent reports. The costly clash of cells waits until all pairs are
// known and can be spread over threads.
class PairCollector final : public QORIPolyInterfInputNodeProcessor {
 public:
  std::vector<ObjectPair> pairs;

  HRESULT ProcessInputNodes(QORBVHTree& first, const QORMathTransformation& positionOfFirst, int firstId,
                            QORBVHTree& second, const QORMathTransformation& positionOfSecond, int secondId,
                            double) override {
    pairs.push_back({&first, &second, positionOfFirst, positionOfSecond, firstId, secondId});
    // Answering S_OK every time keeps the descent going to its end.
    return S_OK;
  }
};

}  // namespace

void QORPolyBodySimpleClashOper::SetTrees(QORBVHTree* first, QORBVHTree* second,
                                          const QORMathTransformation* placeFirst,
                                          const QORMathTransformation* placeSecond,
                                          const QORMathTransformation* /*secondToFirst*/) {
  // Both placements are kept as given, which is why the relative one is not needed.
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
  // Tells the run over scenes that equal ids on both sides mean one and the same object.
  _sameSet = sameSet;
}

HRESULT QORPolyBodySimpleClashOper::Run(ClashMode mode, std::unique_ptr<QORIPolyCurveIterator>& curves,
                                        ClashStatus& status) {
  // The maximum keeps the limit at 1 or more when nbthreads is zero or negative.
  const Poly::ThreadLimit limit(std::max(nbthreads, 1));
  curves.reset();
  status = Unknown;
  // Outputs, couples and counters are reset before the first check, so an early error leaves
  // nothing behind from the previous run.
  _couples.Empty();
  _couples.SetFinish();
  _nbVolumeTests = _nbCouples = _nbClashingCouples = _nbTrianglePairs = 0;
  if (!_first.tree || !_second.tree) return E_INVALIDARG;
  // This compares the exact dynamic type, so even a subclass that replaces no step takes the
  // slower path.
  if (typeid(*this) != typeid(QORPolyBodySimpleClashOper)) return RunStepByStep(mode, curves, status);

  std::vector<PolyFaceClashes> parts;
  // A tree without a root has nothing to clash: the parts stay empty and the status becomes
  // NoClash, not an error.
  if (_first.tree->GetRoot() && _second.tree->GetRoot()) {
    const PolyPlacedBody first{*_first.tree->GetRoot(), _first.placement},
        second{*_second.tree->GetRoot(), _second.placement};
    if (first.GetCellDimension() != 2 || second.GetCellDimension() != 2) return E_INVALIDARG;
    // FirstClash needs no more than proof of one clash, BoxesOnly leaves the triangles alone, and
    // the other modes need all segments for the curves.
    const PolyFaceClashes::Detail detail = mode == FirstClash  ? PolyFaceClashes::AnyClash
                                           : mode == BoxesOnly ? PolyFaceClashes::BoxesOnly
                                                               : PolyFaceClashes::AllSegments;
    if (const HRESULT result = PolyFaceClashes::Find(first, second, detail, GetThreadMode(), parts);
        FAILED(result))
      return result;
  }
  // Each part carries its own counts, so they are summed: parts with 3 and 0 couples give 3
  // clashing couples.
  for (const PolyFaceClashes& part : parts) {
    _nbVolumeTests += part.nbVolumeTests;
    _nbCouples += part.nbCouples;
    _nbClashingCouples += part.couples.size();
    _nbTrianglePairs += part.nbTrianglePairs;
  }

  // In BoxesOnly the couples are pairs of overlapping boxes, so Clash then says nothing about the
  // triangles.
  status = _nbClashingCouples > 0 ? Clash : NoClash;
  if (mode == BoxesOnly)
    AddCouplesToStack(parts, _couples);
  else if (status == Clash && mode != FirstClash)
    curves = MakeCurves(parts);
  return S_OK;
}

// State of one step-by-step descent, which Filter, Cancel and ProcessLeafNodes reach through
// _descent. It lives only during the recursion in RunStepByStep; at other times Filter rejects
// each pair and ProcessLeafNodes returns an error.
struct QORPolyBodySimpleClashOper::Descent {
  ClashMode mode;
  Poly::BoxOverlap overlap;
  QORMathTransformation placements[2];  ///< of the meshes
  // Set in FirstClash mode once a clash is found; Cancel then makes the remaining calls of Descend
  // return at once.
  bool isDone = false;
};

HRESULT QORPolyBodySimpleClashOper::RunStepByStep(ClashMode mode,
                                                  std::unique_ptr<QORIPolyCurveIterator>& curves,
                                                  ClashStatus& status) {
  if (!_first.tree->GetRoot() || !_second.tree->GetRoot()) {
    status = NoClash;
    return S_OK;
  }
  const PolyPlacedBody first{*_first.tree->GetRoot(), _first.placement},
      second{*_second.tree->GetRoot(), _second.placement};
  if (first.GetCellDimension() != 2 || second.GetCellDimension() != 2) return E_INVALIDARG;
  const std::optional<Poly::BoxOverlap> overlap = first.GetOverlap(second);
  // Without a box test the trees cannot be descended, so the placements are refused.
  if (!overlap) return E_INVALIDARG;

  _descent = std::make_shared<Descent>(
      Descent{mode, *overlap, {first.GetCellPlacement(), second.GetCellPlacement()}});
  const HRESULT result = Descend(first.root, second.root);
  // Dropped before the result is looked at, so that the state does not outlive a failed descent
  // either.
  _descent.reset();
  if (FAILED(result)) return result;
  // No triangles are tested in this mode, so each couple of leaves counts as clashing.
  if (mode == BoxesOnly) _nbClashingCouples = _nbCouples;
  // The descent has only gathered couples in these modes, and their triangles are clashed together
  // now. FirstClash has already done this leaf by leaf.
  if (mode != BoxesOnly && mode != FirstClash) return ClashCouples(mode, curves, status);
  status = _nbClashingCouples > 0 ? Clash : NoClash;
  return S_OK;
}

HRESULT QORPolyBodySimpleClashOper::Descend(const QORBVHNodeConst& first, const QORBVHNodeConst& second) {
  // Pairs dropped here never reach End, so End is called just for pairs that passed both steps.
  if (Cancel() != 0 || !Filter(&first, &second)) return S_OK;
  HRESULT result = S_OK;
  // Two leaves are processed, and a leaf against an inner node splits the inner one. Choose is
  // therefore asked only when both nodes can be split.
  if (first.IsLeaf() && second.IsLeaf()) {
    result = ProcessLeafNodes(&first, &second);
  } else if (second.IsLeaf() || (!first.IsLeaf() && Choose(&first, &second) == 1)) {
    for (const QORBVHNodeConst& child : first.GetChildren())
      if (result = Descend(child, second); FAILED(result)) break;
  } else {
    for (const QORBVHNodeConst& child : second.GetChildren())
      if (result = Descend(first, child); FAILED(result)) break;
  }
  // Reached after a failure below as well, so a pair that was let in is also closed.
  End(&first, &second);
  return result;
}

HRESULT QORPolyBodySimpleClashOper::ClashCouples(ClashMode mode,
                                                 std::unique_ptr<QORIPolyCurveIterator>& curves,
                                                 ClashStatus& status) {
  QORPolyBVHClashOper oper;
  // The operands are copied out before the stack is emptied. In FirstClash mode this happens for
  // each couple of leaves, so the stack holds one couple at a time.
  oper.SetOperands(_couples);
  _couples.Empty();
  _couples.SetFinish();
  const HRESULT result = oper.Run(mode, curves, status);
  std::int64_t clashing, triangles;
  oper.GetDebugInfos(clashing, triangles);
  // Added rather than assigned, because FirstClash comes here repeatedly: couples with 0, 0 and 1
  // clashing pairs sum to 1.
  _nbClashingCouples += clashing, _nbTrianglePairs += triangles;
  return result;
}

bool QORPolyBodySimpleClashOper::Filter(const QORBVHNodeConst* first, const QORBVHNodeConst* second) {
  if (!_descent || !first || !second) return false;
  // Counts the box tests made, whether or not the boxes overlap.
  ++_nbVolumeTests;
  return _descent->overlap(*first, *second);
}

int QORPolyBodySimpleClashOper::Cancel() { return _descent && _descent->isDone; }

HRESULT QORPolyBodySimpleClashOper::ProcessLeafNodes(const QORBVHNodeConst* first,
                                                     const QORBVHNodeConst* second) {
  if (!_descent || !first || !second) return E_INVALIDARG;
  const auto meshOf = [&](const QORBVHNodeConst& leaf) {
    const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(leaf);
    // BoxesOnly never looks at triangles, so the surface is not even asked for and the mesh stays
    // null.
    return attribute && _descent->mode != BoxesOnly ? QORIPolyMesh::Cast(attribute->GetSurface()) : nullptr;
  };
  QORPolyBVHNodePair pair;
  pair.SetFirst(first, meshOf(*first), &_descent->placements[0]);
  pair.SetSecond(second, meshOf(*second), &_descent->placements[1]);
  _couples.FastPush(pair);
  ++_nbCouples;
  // Other modes only collect the couple here and leave the triangles to the end of the descent.
  if (_descent->mode != FirstClash) return S_OK;
  std::unique_ptr<QORIPolyCurveIterator> none;
  ClashStatus status;
  const HRESULT result = ClashCouples(FirstClash, none, status);
  // The inner operator sets its status before it can fail, so the value can be read here even with
  // a failing result.
  _descent->isDone = status == Clash;
  return result;
}

int QORPolyBodySimpleClashOper::Choose(const QORBVHNodeConst* first, const QORBVHNodeConst* second) {
  const auto volumeOf = [](const QORBVHNodeConst& node) {
    const QORMathVector size = QORMathBox(node.GetBox()).GetDiagonal();
    return size.x * size.y * size.z;
  };
  // Returns 1 to split the first node and 2 to split the second. Boxes of 2 x 2 x 2 and 1 x 1 x 5
  // have volumes 8 and 5, so the first is split; equal volumes, such as two flat boxes with 0,
  // split the second.
  return first && second && volumeOf(*first) > volumeOf(*second) ? 1 : 2;
}

// Clashes the two trees given to SetTrees cell by cell. The ids play no part in the search and
// only label the entry in the results.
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
  // On a freshly filled container End means that it is empty, so a pair without clashes leaves no
  // entry.
  if (SUCCEEDED(result) && !cells->End()) results->Add(firstId, secondId, cells, Clash);
  return result;
}

HRESULT QORPolyBodySimpleClashOper::Run(ClashMode mode, ClashEntities entities,
                                        zul::SharedPtr<QORPolyBodySimpleClashResultIterator>& results,
                                        bool excludeExtremities, bool recordTrees, bool bothDirections) {
  const Poly::ThreadLimit limit(std::max(nbthreads, 1));
  for (QORSetOfInt& trees : _clashingTrees) trees.RemoveAll();
  // Without a second set the first is clashed against itself, so its placement holds for both
  // sides.
  const QORMathTransformation& placeSecond = _second.set ? _second.placement : _first.placement;
  QORMathTransformation worldToFirst;
  if (FAILED(_first.placement.ComputeInverse(worldToFirst))) return E_INVALIDARG;
  // Equal placements get an exact identity, since the product with an inverse would carry
  // rounding. The scene descent uses its fitted boxes only when the position equals the identity.
  const QORMathTransformation secondToFirst =
      _first.placement == placeSecond ? QORMathTransformation() : worldToFirst * placeSecond;
  PairCollector collector;
  QORPolyBodyTreeSetDescent descent(QORGetDefaultTolerance());
  descent.SetInput(_first.set, _second.set, &secondToFirst);
  // Widens the box test by the rounding of both placed scenes, so that touching objects are not
  // lost to it.
  descent.SetTolerance(GetRounding(_first.set, _first.placement) + GetRounding(_second.set, placeSecond));
  descent.AddInputNodeProcessor(&collector);
  if (const HRESULT result = descent.Run(); FAILED(result)) return result;

  std::vector<ObjectPair>& pairs = collector.pairs;
  // Recorded before pairs are removed and before cells are clashed, so these are the objects whose
  // boxes come close. With a single set both ids go into the first list.
  if (recordTrees)
    for (const ObjectPair& pair : pairs) {
      _clashingTrees[0].Insert(pair.firstId);
      _clashingTrees[_second.set ? 1 : 0].Insert(pair.secondId);
    }
  if (_second.set && _sameSet)
    std::erase_if(pairs, [](const ObjectPair& p) { return p.firstId == p.secondId; });

  // Within a single set neither object of a pair has the role of the first operand, so both
  // directions are tested whatever the caller asks.
  const PolyCellClashes clashes(mode, entities, bothDirections || !_second.set, excludeExtremities,
                                GetThreadMode());
  // One slot for each pair lets the threads write their codes without a lock.
  std::vector<HRESULT> codes(pairs.size());
  const auto run = [&](std::size_t begin, std::size_t, unsigned) {
    const ObjectPair& pair = pairs[begin];
    codes[begin] =
        clashes.ClashPolyBodies({*pair.first->GetRoot(), _first.placement * pair.positionOfFirst},
                                {*pair.second->GetRoot(), placeSecond * pair.positionOfSecond}, *pair.cells);
  };
  // A range size of 1 gives each call a single pair, which is why the callback reads only the
  // beginning of its range.
  Poly::ForEachRange(pairs.size(), 1, run, GetThreadMode());
  // The first failure in the order of the pairs is returned, whichever thread finished first, and
  // the caller's results remain untouched.
  for (const HRESULT code : codes)
    if (FAILED(code)) return code;

  // An iterator passed in is extended, so several runs can gather into one.
  if (!results) results = zul::MakeShared<QORPolyBodySimpleClashResultIterator>();
  // Done on this thread after the parallel part, so the order of the entries follows the pairs and
  // not the threads.
  for (const ObjectPair& pair : pairs)
    if (!pair.cells->End()) results->Add(pair.firstId, pair.secondId, pair.cells, Clash);
  return S_OK;
}

void QORPolyBodySimpleClashOper::GetDebugInfos(std::int64_t& volumeTests, std::int64_t& secondVolumeTests,
                                               std::int64_t& couples, std::int64_t& clashingPairs,
                                               std::int64_t& trianglePairs) const {
  volumeTests = _nbVolumeTests;
  // All box tests are counted in the first number.
  secondVolumeTests = 0;
  couples = _nbCouples;
  clashingPairs = _nbClashingCouples;
  trianglePairs = _nbTrianglePairs;
}

// The kind of a node is read from its attribute, so a node without one is neither body, face nor
// edge.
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
