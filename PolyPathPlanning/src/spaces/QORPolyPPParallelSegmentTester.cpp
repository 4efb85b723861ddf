/*
 * Tests the configurations between the two ends of a segment on several threads. TestSegment
 * computes them, has the first worker's checker look for an obstacle in the way, and then lets the
 * workers draw indices from one shared Segment until these run out or a result, an interruption or
 * an exception ends the draw. Each worker tests with its own clone of the checker, so only the
 * draw and the merging of results need the lock.
 */
#include "QORPolyPPParallelSegmentTester.h"

#include <algorithm>
#include <exception>

#include "PolyCloneForThread.h"
#include "QORPolyPPBisection.h"
#include "QORPolyPPCartesianProduct.h"

using namespace Poly::Planning;

using Checker = QORPolyPPConfigurationChecker;

namespace {

/// The segment under test, which the workers share out among them.
struct Segment {
  const Checker& checker;
  const std::vector<QORPolyPPPositionPtr>& positions;  ///< the first `count` lie between its ends
  const unsigned first, count;                         ///< those before `first` need no test
  std::mutex mutex{};                                  ///< guards what follows
  // Members are initialised in the order of their declaration, so this has to stay below `first`
  // and `count`.
  QORPolyPPBisection order{count - first};
  Checker::CollisionType worst = Checker::Free;
  std::exception_ptr exception{};  ///< the first that a checker threw

  // Hands out each index once. The order counts from 0, so `first` is added: with first = 3 and
  // count = 10 it yields 0 to 6, which become 3 to 9.
  bool Next(unsigned& k) {
    std::lock_guard lock(mutex);
    if (checker.IsInterrupted()) worst = Checker::Interrupted;
    if (worst >= Checker::Clash || exception || !order.Next(k)) return false;
    k += first;
    return true;
  }
};

}  // namespace

class QORPolyPPSegmentTestWorker : public QORPolyThreadPoolTask {
 public:
  explicit QORPolyPPSegmentTestWorker(zul::SharedPtr<Checker> checker) : _checker(std::move(checker)) {}

  // The clones date from the constructor, so settings changed since then are carried over for each
  // segment.
  void SetSegment(Segment& segment) {
    _segment = &segment;
    _checker->SetDistanceScale(segment.checker.GetDistanceScale());
    _checker->SetPrecisionDistanceFactor(segment.checker.GetPrecisionDistanceFactor());
    _checker->SetDirectionInBiDirSearch(segment.checker.GetDirectionInBiDirSearch());
  }

  Checker& GetChecker() const { return *_checker; }

  void Run() override {
    try {
      for (unsigned k; _segment->Next(k);) {
        const Checker::CollisionType type = Test(k);
        // Taken only after the test, so that the tests themselves run side by side.
        std::lock_guard lock(_segment->mutex);
        _segment->worst = std::max(_segment->worst, type);
      }
    } catch (...) {
      // An exception must not leave the pool's thread. It is kept for TestSegment to rethrow, and
      // makes Next refuse further indices to all workers.
      std::lock_guard lock(_segment->mutex);
      if (!_segment->exception) _segment->exception = std::current_exception();
    }
  }

 private:
  Checker::CollisionType Test(unsigned k) {
    const QORPolyPPPositionPtr& position = _segment->positions[k];
    if (!position || position->GetType() == QORPolyPPPosition::Invalid) return Checker::NoResult;
    return _checker->TestConfiguration(*position, false);
  }

  zul::SharedPtr<Checker> _checker;
  // Points to a local of TestSegment, so it is valid only during that call.
  Segment* _segment = nullptr;
};

QORPolyPPParallelSegmentTester::QORPolyPPParallelSegmentTester(const Checker& checker, int nbThreads)
    : _checker(checker) {
  // Leaves one hardware thread over, but gives at least 1, also where the count is unknown and
  // reported as 0.
  const int most = std::max(1, static_cast<int>(std::thread::hardware_concurrency()) - 1);
  if (nbThreads < 1 || nbThreads > most) nbThreads = most;
  for (int i = 0; i < nbThreads; ++i)
    if (auto clone = CloneForThread(checker))
      _workers.push_back(std::make_unique<QORPolyPPSegmentTestWorker>(std::move(clone)));
  _pool.Restart(GetNbThreads());
}

QORPolyPPParallelSegmentTester::~QORPolyPPParallelSegmentTester() = default;

Checker::CollisionType QORPolyPPParallelSegmentTester::TestSegment(const QORPolyPPPosition& a,
                                                                   const QORPolyPPPosition& b,
                                                                   bool useDistance) {
  if (_workers.empty()) return Checker::NoResult;
  const QORPolyPPCartesianProduct& space = a.GetSpace();
  const unsigned count = space.GetInterpolationStep(a, b, _checker.GetInterpolationStep(), useDistance);
  if (count == space.Uncountable) return Checker::NoResult;
  if (space.HasOwnWay())
    _positions = space.Interpolates(a, b, count);
  else
    space.InterpolateCached(a, b, count, _positions);
  const unsigned nbPositions = std::min(count, static_cast<unsigned>(_positions.size()));
  unsigned nbFree = 0;
  // Asked even without positions between the ends, since the single step from a to b may still be
  // blocked.
  if (!FindWay(a, b, nbPositions, nbFree)) return Checker::Clash;
  if (nbPositions == 0) return Checker::Free;
  // Starts at the last position known to be free: of 10 positions, nbFree = 4 gives 3, 0 gives 0
  // and 11 gives 9.
  Segment segment{_checker, _positions, std::min(std::max(nbFree, 1u), nbPositions) - 1, nbPositions};
  for (const auto& worker : _workers) {
    worker->SetSegment(segment);
    _pool.AddTask(*worker);
  }
  _pool.RunInParallel();
  _pool.WaitAll();
  // Only after WaitAll, as the workers use the local segment until then.
  if (segment.exception) std::rethrow_exception(segment.exception);
  return segment.worst;
}

/// Returns false if something lies in the way. Where the way is not straight, that is asked for each step.
bool QORPolyPPParallelSegmentTester::FindWay(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                             unsigned nbPositions, unsigned& nbFree) const {
  const QORPolyPPCartesianProduct& space = a.GetSpace();
  Checker& checker = _workers.front()->GetChecker();
  checker.SetDistanceScale(_checker.GetDistanceScale());
  checker.SetPrecisionDistanceFactor(_checker.GetPrecisionDistanceFactor());
  if (space.GoesStraight()) {
    const Checker::OpenWay way = checker.FindOpenWayBetweenEnds(space, a, b, nbPositions + 1);
    nbFree = way.nbFree;
    // With 9 positions there are 10 steps, and all 10 must be reachable.
    return way.nbReachable > nbPositions;
  }
  const QORPolyPPPosition* last = &a;
  for (unsigned k = 0; k <= nbPositions; ++k) {
    const QORPolyPPPosition* const next = k < nbPositions ? _positions[k].get() : &b;
    // A null position ends the search without a clash; the worker that draws it reports NoResult.
    if (!next || checker.FindOpenWayBetweenEnds(space, *last, *next, 1).nbReachable < 1) return !next;
    last = next;
  }
  return true;
}
