/*
 * Takes in couples of trees, has them examined and merges their results in the order of arrival.
 * StartProcessing comes first, then ProcessInputNodes for each couple, then EndProcessing. Without
 * threads a couple is examined as it arrives; otherwise all wait for EndProcessing, which shares
 * them out in batches. _hasEnded is the common stop signal, raised by a couple's result, by the
 * progress callback or by a failed start.
 */
#include "QORPolyInterferenceRecorder.h"

#include <algorithm>

#include "PolyForEachRange.h"
#include "QORAssert.h"

namespace {
constexpr double WholePercent = 100.0;
}

void QORPolyInterferenceRecorder::StartProcessing() {
  // The list never shrinks, so threads from earlier runs keep their decorated trees.
  _threads.resize(std::max<std::size_t>(_threads.size(), Poly::GetNbThreadsForCPUIntensiveUsage()));
  for (const auto& thread : _threads)
    if (thread) thread->Reset();
  _couples.FlushRemainingPairs();
  _nbDone = 0;
  // Building the first thread now shows at once whether the factory can make a builder. If not,
  // ProcessInputNodes refuses every couple.
  _code = BuildThread(0) ? S_OK : E_FAIL;
  _hasEnded = FAILED(_code);
  ReportProgress(0.0);
}

// Threads are built on first use, and one that is already running keeps its builder for the whole
// run. Null means that the factory made none.
QORPolyInterfDescentThread* QORPolyInterferenceRecorder::BuildThread(unsigned id) {
  std::unique_ptr<QORPolyInterfDescentThread>& thread = _threads[id];
  if (!thread) thread = std::make_unique<QORPolyInterfDescentThread>(_couples, _tolerance);
  if (thread->IsRunning()) return thread.get();
  std::unique_ptr<QORIPolyInterfBuilder> builder = _factory->CreateBuilder(_tolerance, _configuration.get());
  if (!builder) return nullptr;
  builder->SetInterferenceCallBacks(_callbacks);
  thread->BeginRun(std::move(builder), _chooser, _hint);
  return thread.get();
}

HRESULT QORPolyInterferenceRecorder::ProcessInputNodes(QORBVHTree& first,
                                                       const QORMathTransformation& positionOfFirst,
                                                       int firstId, QORBVHTree& second,
                                                       const QORMathTransformation& positionOfSecond,
                                                       int secondId, double tolerance) {
  if (_hasEnded) return E_ABORT;
  _couples.AppendPair(
      {{{&first, positionOfFirst, firstId}, {&second, positionOfSecond, secondId}}, tolerance});
  if (!_allowsThreads) {
    Examine(_couples.Size() - 1, 0);
    // How many couples will come is not known, but the caller can still stop the run.
    ReportProgress(0.0);
  }
  return _hasEnded ? E_ABORT : S_OK;
}

void QORPolyInterferenceRecorder::Examine(std::size_t index, unsigned id) {
  PositionnedTreeCouple& couple = _couples.PopTreePair(index);
  QORPolyInterfDescentThread* const thread = BuildThread(id);
  QOR_ASSERT(thread);
  thread->FindInterferencesBWInputNodes(couple);
  // Any code other than S_OK stops the run, even a successful one, whereas ProcessThreadsResults
  // passes on failures only.
  if (couple.code != S_OK) _hasEnded = true;
}

void QORPolyInterferenceRecorder::ComputeAllInterferences() {
  // Couples differ much in their cost, so that each thread should get many batches.
  constexpr std::size_t BatchesPerThread = 16, LargestBatch = 64;
  // With 4 threads, 1000 couples give batches of 15, 10 couples give 1 and 100000 are held to 64.
  const std::size_t batch =
      std::clamp<std::size_t>(_couples.Size() / (BatchesPerThread * _nbThreads), 1, LargestBatch);
  const auto examine = [this](std::size_t begin, std::size_t end, unsigned id) {
    for (std::size_t i = begin; i < end && !_hasEnded; ++i) {
      Examine(i, id);
      if (!_progress) continue;
      // The lock covers both the count and the call, so that the percentages reach the caller in
      // rising order.
      const std::lock_guard lock(_progressMutex);
      ReportProgress(WholePercent * static_cast<double>(++_nbDone) / static_cast<double>(_couples.Size()));
    }
  };
  if (_nbThreads > 1 && _couples.Size() > 1)
    Poly::ForEachRange(_couples.Size(), batch, examine);
  else
    examine(0, _couples.Size(), 0);
}

// A false answer from the callback stops the run. Once it has ended the callback is not asked
// again, so an earlier cause is not overwritten by E_ABORT.
void QORPolyInterferenceRecorder::ReportProgress(double percent) {
  if (!_progress || _hasEnded || _progress->SetProgress(percent, WholePercent)) return;
  _code = E_ABORT;
  _hasEnded = true;
}

void QORPolyInterferenceRecorder::EndProcessing() {
  if (_allowsThreads) ComputeAllInterferences();
  ProcessThreadsResults();
  // If all couples were counted, the last of them has already reported 100. A count of zero covers
  // the run without threads and the empty one.
  if (_progress && SUCCEEDED(_code) && (_nbDone == 0 || _nbDone < _couples.Size()))
    _progress->SetProgress(WholePercent, WholePercent);
  // This has to come last: the results are read from the couples, and EndRun still asks which of
  // them are pending.
  _couples.FlushRemainingPairs();
}

// Going by couple and not by thread makes the order of results, and the choice of the first
// failure, independent of which thread was quicker. An abort already in _code stays.
void QORPolyInterferenceRecorder::ProcessThreadsResults() {
  _output = zul::MakeShared<QORPolyInterferenceList>();
  _warnings = zul::MakeShared<QORPolyInterfWarningList>();
  for (std::size_t i = 0; i < _couples.Size(); ++i) {
    const PositionnedTreeCouple& couple = _couples[i];
    _output->AddInterferences(couple.interferences.get());
    if (couple.warnings) _warnings->AddWarnings(*couple.warnings);
    if (SUCCEEDED(_code) && FAILED(couple.code)) _code = couple.code;
  }
  _nbTests = 0;
  for (const auto& thread : _threads)
    if (thread && thread->IsRunning()) _nbTests += thread->EndRun(_visitor);
}
