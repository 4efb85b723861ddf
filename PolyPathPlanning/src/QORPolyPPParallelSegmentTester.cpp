/*
 * Checks the way between two positions on several threads. Each worker has its own clone of the
 * checker, draws indices from the shared Segment and merges its results into it under the mutex.
 * TestSegment starts the workers and waits for them, so the Segment can live on its stack.
 */
#include "QORPolyPPParallelSegmentTester.h"

#include <algorithm>
#include <exception>

#include "QORPolyPPBisection.h"
#include "QORPolyPPCartesianProduct.h"

using Checker = QORPolyPPConfigurationChecker;

/// The segment under test, which the workers share out among them.
struct QORPolyPPParallelSegmentTester::Segment {
  Segment(const QORPolyPPPosition& a_, const QORPolyPPPosition& b_, unsigned count_)
      : a(a_), b(b_), count(count_) {}

  const QORPolyPPPosition &a, &b;
  const unsigned count;
  std::mutex mutex;  ///< guards what follows
  QORPolyPPBisection order{count};
  Checker::CollisionType worst = Checker::Free;
  std::exception_ptr exception;  ///< the first that a checker threw

  // False ends a worker's loop: the order is used up, a clash is known or a checker has thrown.
  // Configurations already being tested are still finished.
  bool Next(unsigned& k) {
    std::lock_guard lock(mutex);
    return worst < Checker::Clash && !exception && order.Next(k);
  }
};

class QORPolyPPParallelSegmentTester::Worker : public QORPolyThreadPoolTask {
 public:
  explicit Worker(zul::SharedPtr<Checker> checker) : _checker(std::move(checker)) {}
  void SetSegment(Segment* segment) { _segment = segment; }
  const Checker& GetChecker() const { return *_checker; }

  void Run() override {
    try {
      const QORPolyPPCartesianProduct& space = _segment->a.GetSpace();
      const auto between = zul::MakeShared<QORPolyPPPosition>(space);
      for (unsigned k; _segment->Next(k);) {
        // The ends themselves are left out: with count 3, k from 0 to 2 gives 0.25, 0.5 and 0.75.
        space.Interpolate(_segment->a, _segment->b, (k + 1) / (_segment->count + 1.0), *between);
        const Checker::CollisionType type = _checker->TestConfiguration(*between, false);
        std::lock_guard lock(_segment->mutex);
        _segment->worst = std::max(_segment->worst, type);
      }
    } catch (...) {
      // Kept for TestSegment to rethrow on the calling thread.
      std::lock_guard lock(_segment->mutex);
      if (!_segment->exception) _segment->exception = std::current_exception();
    }
  }

 private:
  zul::SharedPtr<Checker> _checker;
  Segment* _segment = nullptr;
};

QORPolyPPParallelSegmentTester::QORPolyPPParallelSegmentTester(const Checker& checker, int nbThreads) {
  // One hardware thread stays free: of 8, at most 7 are used. The standard lets
  // hardware_concurrency return 0, and the maximum then still gives 1.
  const int most = std::max(1, static_cast<int>(std::thread::hardware_concurrency()) - 1);
  if (nbThreads < 1 || nbThreads > most) nbThreads = most;
  for (int i = 0; i < nbThreads; ++i)
    if (auto clone = checker.Clone()) _workers.push_back(std::make_unique<Worker>(std::move(clone)));
  _pool.Restart(GetNbThreads());
}

QORPolyPPParallelSegmentTester::~QORPolyPPParallelSegmentTester() = default;

Checker::CollisionType QORPolyPPParallelSegmentTester::TestSegment(const QORPolyPPPosition& a,
                                                                   const QORPolyPPPosition& b) {
  if (_workers.empty()) return Checker::NoResult;
  const double step = _workers.front()->GetChecker().GetInterpolationStep();
  const auto count = a.GetSpace().GetInterpolationStep(a, b, step, true);
  // Without a count nothing can be said about the segment, whereas a count of 0 means that there
  // is nothing to test between the ends.
  if (!count) return Checker::NoResult;
  if (*count == 0) return Checker::Free;
  Segment segment(a, b, *count);
  for (const auto& worker : _workers) {
    worker->SetSegment(&segment);
    _pool.AddTask(*worker);
  }
  _pool.RunInParallel();
  _pool.WaitAll();
  // All workers are done by now, so the segment is read without its mutex.
  if (segment.exception) std::rethrow_exception(segment.exception);
  return segment.worst;
}
