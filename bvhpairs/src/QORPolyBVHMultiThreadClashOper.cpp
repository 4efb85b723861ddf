/*
 * Clashes node pairs in a background task while the caller may still be filling their stack. Run
 * starts the task, Join waits for it and takes over its findings, and GetResult then hands these
 * out. The stack is held by reference, so it must outlive the task, which ends when Pop reports
 * E_FAIL or the answer is decided.
 */
#include "QORPolyBVHMultiThreadClashOper.h"

#include <system_error>
#include <thread>

#include "PolyThreadLimit.h"
#include "QORIPolyCurveIterator.h"
#include "QORPolyMultiThreadedClashStructure.h"

QORPolyBVHMultiThreadClashOper::QORPolyBVHMultiThreadClashOper() = default;
QORPolyBVHMultiThreadClashOper::~QORPolyBVHMultiThreadClashOper() {
  if (_running.valid()) _running.wait();
}

QORPolyBVHMultiThreadClashOper::QORPolyBVHMultiThreadClashOper(const QORPolyBVHMultiThreadClashOper& other) {
  *this = other;
}
QORPolyBVHMultiThreadClashOper& QORPolyBVHMultiThreadClashOper::operator=(
    const QORPolyBVHMultiThreadClashOper& other) {
  if (this == &other) return *this;
  // Ends the task of this object first, or a later Join would overwrite the copied findings.
  Join();
  // The curves have a single owner and stay with the other object.
  _findings = {.result = other._findings.result,
               .status = other._findings.status,
               .curves = nullptr,
               .nbClashingPairs = other._findings.nbClashingPairs};
  return *this;
}

HRESULT QORPolyBVHMultiThreadClashOper::Run(ClashMode mode, QORPolyBVHNodePairStack& pairs, int nbThreads) {
  // Only Join releases the future, so a second Run needs a Join in between.
  if (_running.valid()) return E_FAIL;
  _findings = {};
  try {
    // This policy demands a thread of its own; if none can be started, async throws instead of
    // deferring the work.
    _running =
        std::async(std::launch::async, [mode, &pairs, nbThreads] { return Test(mode, pairs, nbThreads); });
  } catch (const std::system_error&) {
    return E_FAIL;
  }
  return S_OK;
}

QORMutex& QORPolyBVHMultiThreadClashOper::GetMutexForMeshesAccess() {
  static QORMutex mutex;
  return mutex;
}

HRESULT QORPolyBVHMultiThreadClashOper::Join() {
  // With no task pending the findings stay as they are.
  if (!_running.valid()) return S_OK;
  _findings = _running.get();
  return _findings.result;
}

QORPolyBVHMultiThreadClashOper::Findings QORPolyBVHMultiThreadClashOper::Test(ClashMode mode,
                                                                              QORPolyBVHNodePairStack& pairs,
                                                                              int nbThreads) {
  const Poly::ThreadLimit limit(std::max(nbThreads, 1));
  QORPolyMultiThreadedClashStructure clashes(mode, Poly::AllThreads);
  std::vector<QORPolyBVHNodePair> next;
  QORPolyBVHNodePair pair;
  for (HRESULT popped; !clashes.IsDecided() && (popped = pairs.Pop(pair)) != E_FAIL;) {
    if (popped != S_OK) {  // a stack that does not wait
      std::this_thread::yield();
      continue;
    }
    // All that is there by now: how the pairs come in does not change the answer.
    next.assign(1, pair);
    // The size is read once, so pairs pushed meanwhile wait for the next round. With 5 more
    // queued, the batch holds 6.
    for (int left = pairs.QueueSize(); left > 0 && pairs.Pop(pair) == S_OK; --left) next.push_back(pair);
    clashes.ComputeClash(next);
  }
  if (FAILED(clashes.GetResult())) return {.result = clashes.GetResult(), .curves = nullptr};
  return {S_OK, clashes.GetStatus(), clashes.MakeCurves(), clashes.GetNbClashingPairs()};
}

std::unique_ptr<QORIPolyCurveIterator> QORPolyBVHMultiThreadClashOper::GetResult(ClashStatus& status) {
  status = _findings.status;
  // The curves are moved out, so a second call gives the same status but null curves.
  return std::move(_findings.curves);
}
