// The booleans and the overlays of two trees and of two sets of trees.
#include <optional>

#include "PolyOverlayCurveReportOperation.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayTreePairOverlayRunner.h"
#include "QORBVHNodePairDescent.h"
#include "QORBVHTreeSetPairDescent.h"
#include "QORGetEnv.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHSetBooleanOperator.h"
#include "QORPolyBVHSetOverlayOperator.h"
#include "QORPolyBodyBinaryObserver.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayBooleanOperator.h"
#include "QORPolyOverlayDebug.h"

using namespace PolyOverlay;

namespace {

/// The body of a node, placed by the node and then by its tree.
class PlacedBody {
 public:
  // The node must have an attribute with a body, which ForEachBodyPair has checked for the nodes
  // it hands out.
  PlacedBody(const QORBVHNodeConst& node, const QORMathTransformation* ofTree)
      : body(QORPolyBVHAttribute::Get(node)->GetPolyBody()) {
    const QORMathTransformation* const own = QORPolyBVHAttribute::Get(node)->GetPosition();
    // The product applies the node's own position first and the tree's transformation after it.
    // With only one of them that one is copied, and with neither _placement stays empty.
    if (own || ofTree) _placement = own && ofTree ? *ofTree * *own : own ? *own : *ofTree;
  }
  // Null stands for no placement. Otherwise the pointer leads into this object and is valid only
  // as long as it lives.
  const QORMathTransformation* GetTransformation() const { return _placement ? &*_placement : nullptr; }

  // Borrowed from the attribute of the node; this class does not release it.
  QORPolyBody* const body;

 private:
  std::optional<QORMathTransformation> _placement;
};

/// One run does not cut triangles that lie on each other alike, which winding numbers need.
class OneRunBoolean final : public QORPolyOverlayBooleanOperator {
 public:
  using QORPolyOverlayBooleanOperator::QORPolyOverlayBooleanOperator;

  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override {
    // E_FAIL does not end the whole run: TreePairOverlayRunner passes the pair on to its retry,
    // which RunWithOverlay sets to QORPolyBodyBoolean.
    return overlay.GetNbPatches() > 0 ? E_FAIL
                                      : QORPolyOverlayBooleanOperator::Run(overlay, transformation, debug);
  }
};

/// Hands what the report of curves tells on to the caller.
class CurveReporter final : public CurveReportOperation::Receiver {
 public:
  // Both members keep a reference to the same observer, so it has to outlive the reporter.
  explicit CurveReporter(QORPolyBVHOverlayOperator::Observer& observer)
      : _observer(observer), _cells(observer) {}

  void BeginInitialIntersectionCurves() override { _observer.BeginInitialIntersectionCurves(); }
  void EndInitialIntersectionCurves() override { _observer.EndInitialIntersectionCurves(); }
  void BeginProcessedIntersectionCurves() override { _observer.BeginProcessedIntersectionCurves(); }
  void EndProcessedIntersectionCurves() override { _observer.EndProcessedIntersectionCurves(); }
  void IntersectionCurve(QORIPolyCurve& curve, QORPolyCell* a, QORPolyCell* b) override {
    _observer.IntersectionCurve(curve, a, b);
  }
  // Points to a member, so what the mapper receives about vertices, edges and faces reaches
  // MapPolyCells of the same observer as the curves.
  QORPolyBodyNaryObserver* GetOperandObserver() override { return &_cells; }
  void ProcessedOperand0(QORPolyBody& body) override { _observer.ProcessedOperand0(body); }
  void ProcessedOperand1(QORPolyBody& body) override { _observer.ProcessedOperand1(body); }

 private:
  // Turns the end of each vertex, edge and face into one MapPolyCells call with its two source
  // cells. The using lines keep the base's other overloads visible, which the overrides would hide
  // by name.
  struct CellMapper final : QORPolyBodyBinaryObserver {
    explicit CellMapper(QORPolyBVHOverlayOperator::Observer& observer_) : observer(observer_) {}
    using QORPolyBodyBinaryObserver::EndEdge;
    using QORPolyBodyBinaryObserver::EndFace;
    using QORPolyBodyBinaryObserver::EndVertex;
    void EndVertex(QORPolyVertex* cell, QORPolyCell* a, QORPolyCell* b) override {
      observer.MapPolyCells(cell, a, b);
    }
    void EndEdge(QORPolyEdge* cell, QORPolyCell* a, QORPolyCell* b) override {
      observer.MapPolyCells(cell, a, b);
    }
    void EndFace(QORPolyFace* cell, QORPolyCell* a, QORPolyCell* b) override {
      observer.MapPolyCells(cell, a, b);
    }

    QORPolyBVHOverlayOperator::Observer& observer;
  };

  QORPolyBVHOverlayOperator::Observer& _observer;
  CellMapper _cells;
};

/// Calls `run(first, position, second, position)` on the pairs of objects that are close, up to its first
/// failure.
template <class Run>
HRESULT ForEachTreePair(const QORBVHTreeSet& first, const QORBVHTreeSet& second, double tolerance,
                        const Run& run) {
  // Keeps the code of a failed pair, so that it can still be returned after the descent is over.
  struct Processor final : QORBVHTreeSetPairDescent::BVHTreePairProcessor {
    explicit Processor(const Run& run_) : run(run_) {}
    HRESULT ProcessTreePair(QORBVHTree* a, const QORMathTransformation* ofA, QORBVHTree* b,
                            const QORMathTransformation* ofB) override {
      const HRESULT code = run(*a, ofA, *b, ofB);
      // Assigns and returns at once. Success codes are flattened: a pair of trees without a root
      // yields S_FALSE from run, and this turns it into S_OK.
      return failure = FAILED(code) ? code : S_OK;
    }

    const Run& run;
    HRESULT failure = S_OK;
  } processor(run);
  const HRESULT code = QORBVHTreeSetPairDescent(first, second, tolerance).Descend(processor);
  // A failure of the descent itself goes first; if it reports success, the code kept from the
  // pairs decides.
  return FAILED(code) ? code : processor.failure;
}

}  // namespace

// ---- booleans ----

QORPolyBVHBooleanOperator::QORPolyBVHBooleanOperator(const QORPolyBodyBooleanOptions* options) {
  if (options) SetOptions(*options);
}

// Checks the operation before the roots, so one that is not provided fails even on empty trees. A
// tree without a root gives S_FALSE, which still passes SUCCEEDED, and the observer hears nothing
// in either case.
HRESULT QORPolyBVHBooleanOperator::Run(const QORBVHTree& first,
                                       const QORMathTransformation* firstTransformation,
                                       const QORBVHTree& second,
                                       const QORMathTransformation* secondTransformation,
                                       QORPolyBoolean::BooleanOperation operation,
                                       QORPolyBodyBinaryObserver& observer) const {
  // Read once, at the first call in the process; changing the variable later has no effect.
  static const bool isLegacy = QORGetEnvInteger("SwitchOffQORPolyBodyOverlay") != 0;
  if (!QORPolyBodyBooleanImpl::IsProvided(operation)) return E_FAIL;
  if (!first.GetRoot() || !second.GetRoot()) return S_FALSE;
  if (isLegacy)
    return DescendAndRunWithPolyBodyOperator(first, firstTransformation, second, secondTransformation,
                                             operation, observer);
  return RunWithOverlay(first, firstTransformation, second, secondTransformation, operation, observer);
}

// Tries each pair of bodies with a single overlay and falls back on runOnBodies where that fails.
// The fallback takes its options from this operator too.
HRESULT QORPolyBVHBooleanOperator::RunWithOverlay(const QORBVHTree& first,
                                                  const QORMathTransformation* firstTransformation,
                                                  const QORBVHTree& second,
                                                  const QORMathTransformation* secondTransformation,
                                                  QORPolyBoolean::BooleanOperation operation,
                                                  QORPolyBodyBinaryObserver& observer) const {
  const auto runOnBodies = [&](const QORBVHNodeConst& ofFirst, const QORBVHNodeConst& ofSecond) {
    const PlacedBody a(ofFirst, firstTransformation), b(ofSecond, secondTransformation);
    QORPolyBody* result = nullptr;
    const HRESULT code = QORPolyBodyBoolean(this).Run(*a.body, a.GetTransformation(), *b.body,
                                                      b.GetTransformation(), operation, result, &observer);
    // The observer has been told during the run, so the reference to the body is given up here,
    // also when the code is a failure.
    if (result) result->Release();
    return code;
  };
  OneRunBoolean boolean(operation, &observer);
  boolean.SetRefuseOverlaps(~0u);
  // Only an intersection may skip bodies that are apart, since they have nothing in common. For
  // the other operations such bodies still count: trees of 2 and 3 bodies give 6 pairs.
  const TreePairOverlayRunner runner{*this, operation != QORPolyBoolean::eBooleanIntersection, runOnBodies};
  // The debug context is a temporary that lives until the end of this statement, hence through the
  // whole run.
  return runner.Run(*first.GetRoot(), firstTransformation, *second.GetRoot(), secondTransformation, boolean,
                    NewDebugContext(*this).get());
}

// Runs QORPolyBodyBoolean on each pair without trying an overlay first. The observer is not passed
// to it but is called around it: Begins, then Result if a body was made, then Ends.
HRESULT QORPolyBVHBooleanOperator::DescendAndRunWithPolyBodyOperator(
    const QORBVHTree& first, const QORMathTransformation* firstTransformation, const QORBVHTree& second,
    const QORMathTransformation* secondTransformation, QORPolyBoolean::BooleanOperation operation,
    QORPolyBodyBinaryObserver& observer) const {
  const auto runOnBodies = [&](const QORBVHNodeConst& ofFirst, const QORBVHNodeConst& ofSecond) {
    const PlacedBody a(ofFirst, firstTransformation), b(ofSecond, secondTransformation);
    observer.Begins(a.body, a.GetTransformation(), b.body, b.GetTransformation());
    QORPolyBody* made = nullptr;
    const HRESULT code = QORPolyBodyBoolean(this).Run(*a.body, a.GetTransformation(), *b.body,
                                                      b.GetTransformation(), operation, made);
    // Attach takes over the reference that Run has handed out. The body thus lives through the
    // Result call and is released right after, so an observer that wants it longer must hold its
    // own reference.
    if (const auto result = zul::SharedPtr<QORPolyBody>::Attach(made))
      observer.Result(made, a.GetTransformation());
    // Comes after a failure as well, so that each Begins has its Ends.
    observer.Ends(code);
    return code;
  };
  const QORBVHNodePairDescent descent(firstTransformation, secondTransformation, GetOverlayingTolerance());
  return ForEachBodyPair(*first.GetRoot(), *second.GetRoot(), descent, /*allPairs=*/false, runOnBodies);
}

HRESULT QORPolyBVHSetBooleanOperator::Run(const QORBVHTreeSet& first, const QORBVHTreeSet& second,
                                          QORPolyBoolean::BooleanOperation operation,
                                          Observer& observer) const {
  // The pack holds four arguments, tree and position of the first object and then of the second,
  // in the order Run expects. The qualified name is needed because the Run of this class hides the
  // one of its base.
  return ForEachTreePair(first, second, _tolerance, [&](const auto&... placedTrees) {
    return QORPolyBVHBooleanOperator::Run(placedTrees..., operation, observer.GetObserver());
  });
}

// ---- curves ----

QORPolyBVHOverlayOperator::QORPolyBVHOverlayOperator(const QORPolyBodyOverlayOptions* options) {
  if (options) SetOptions(*options);
}

HRESULT QORPolyBVHOverlayOperator::Run(const QORBVHTree& first,
                                       const QORMathTransformation* firstTransformation,
                                       const QORBVHTree& second,
                                       const QORMathTransformation* secondTransformation, Observer& observer,
                                       QORPolyBodyOverlayDebug* debug) const {
  if (!first.GetRoot() || !second.GetRoot()) return S_FALSE;
  // Stays null without a debug object, and the runner then gets a null pointer.
  const auto context = debug ? std::make_unique<QORPolyOverlayDebug>(debug) : nullptr;
  // Reporter refers to the observer and operation to the reporter, so they are made in this order
  // and must last until the run has returned.
  CurveReporter reporter(observer);
  CurveReportOperation operation(reporter);
  return TreePairOverlayRunner{*this}.Run(*first.GetRoot(), firstTransformation, *second.GetRoot(),
                                          secondTransformation, operation, context.get());
}

QORPolyBVHSetOverlayOperator::QORPolyBVHSetOverlayOperator(const QORPolyBodyOverlayOptions* options) {
  if (options) SetOptions(*options);
}

HRESULT QORPolyBVHSetOverlayOperator::Run(const QORBVHTreeSet& first, const QORBVHTreeSet& second,
                                          Observer& observer) const {
  // One operator with the options of this one serves every pair of trees, while the observer is
  // asked for anew for each pair.
  const QORPolyBVHOverlayOperator overlay(this);
  return ForEachTreePair(first, second, GetOverlayingTolerance(), [&](const auto&... placedTrees) {
    return overlay.Run(placedTrees..., observer.GetObserver());
  });
}
