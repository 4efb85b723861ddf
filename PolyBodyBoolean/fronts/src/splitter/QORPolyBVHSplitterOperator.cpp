/*
 * Queues split operations and runs them together over one overlay of two bounding volume trees.
 * AddOperation fills the list, the four-argument Run hands it to a TreePairOverlayRunner made from
 * the options, and FlushOperations empties it. The list survives that Run and goes only when it is
 * flushed, whereas the Run that takes a side flushes by itself.
 */
#include "QORPolyBVHSplitterOperator.h"

#include "PolyOverlayDebugContext.h"
#include "PolyOverlaySplitOperationList.h"
#include "PolyOverlayTreePairOverlayRunner.h"
#include "QORBVHTree.h"
#include "QORPolyBodyBinaryObserver.h"
#include "QORPolyOverlayDebug.h"

using namespace PolyOverlay;

QORPolyBVHSplitterOperator::QORPolyBVHSplitterOperator(const QORPolyBodyOverlayOptions* options) {
  if (options) _options = *options;
}

QORPolyBVHSplitterOperator::QORPolyBVHSplitterOperator(double tolerance,
                                                       const QORPolyBodyOverlayOptions* options)
    : QORPolyBVHSplitterOperator(options) {
  // Only an overlaying tolerance of 0 gives way to the argument: with 0.01 in the options and 0.1
  // here, 0.01 stands.
  if (_options.GetOverlayingTolerance() == 0) _options.SetOverlayingTolerance(tolerance);
}

// A copy takes the options alone and starts with no operations, so its Run returns S_FALSE until
// some are added.
QORPolyBVHSplitterOperator::QORPolyBVHSplitterOperator(const QORPolyBVHSplitterOperator& other)
    : _options(other._options) {}

QORPolyBVHSplitterOperator::~QORPolyBVHSplitterOperator() = default;

HRESULT QORPolyBVHSplitterOperator::AddOperation(unsigned operand, QORPolyBodySplitter::Side side,
                                                 QORPolyBodyBinaryObserver& observer) {
  if (operand > 1) return E_FAIL;
  if (_operations) return _operations->AddOperation(operand, side, &observer);
  // The first operation creates the list and later ones join it. The list gets the address of the
  // observer, which therefore has to outlive the run.
  _operations = std::make_unique<SplitOperationList>(operand, side, &observer);
  return S_OK;
}

void QORPolyBVHSplitterOperator::FlushOperations() { _operations.reset(); }

HRESULT QORPolyBVHSplitterOperator::Run(const QORBVHTree& first,
                                        const QORMathTransformation* firstTransformation,
                                        const QORBVHTree& second,
                                        const QORMathTransformation* secondTransformation) {
  // S_FALSE passes SUCCEEDED, so a caller who needs a result has to compare with S_OK.
  if (!_operations || !first.GetRoot() || !second.GetRoot()) return S_FALSE;
  return TreePairOverlayRunner{_options}.Run(*first.GetRoot(), firstTransformation, *second.GetRoot(),
                                             secondTransformation, *_operations,
                                             NewDebugContext(_options).get());
}

HRESULT QORPolyBVHSplitterOperator::Run(const QORBVHTree& first,
                                        const QORMathTransformation* firstTransformation,
                                        const QORBVHTree& second,
                                        const QORMathTransformation* secondTransformation,
                                        QORPolyBodySplitter::Side side, QORPolyBodyBinaryObserver& observer) {
  // Operations queued earlier run along with this one, and the flush drops them all, after a
  // failure too.
  HRESULT code = AddOperation(0, side, observer);
  if (SUCCEEDED(code)) code = Run(first, firstTransformation, second, secondTransformation);
  FlushOperations();
  return code;
}
