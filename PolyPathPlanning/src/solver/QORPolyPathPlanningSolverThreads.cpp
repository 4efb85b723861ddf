// The solver's workers: made, launched, waited for, stopped and deleted.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <new>

#include "PolyCloneForThread.h"
#include "QORPolyPPRRTThreadTask.h"
#include "QORPolyPPReport.h"
#include "QORPolyPathPlanningSolver.h"

using namespace Poly::Planning;

using QORPolyPPReport::Write;

/// The solvers whose threads run. They are stopped for good before the process or the library goes away below
/// them.
class QORPolyPathPlanningSolver_RunMTExitCleaners {
 public:
  static void Add(QORPolyPathPlanningSolver& solver) {
    List& list = GetList();
    std::lock_guard lock(list.mutex);
    if (!list.isRegistered) list.isRegistered = std::atexit(StopAll) == 0;
    list.solvers.push_back(&solver);
  }

  static void Remove(QORPolyPathPlanningSolver& solver) {
    List& list = GetList();
    std::lock_guard lock(list.mutex);
    std::erase(list.solvers, &solver);
  }

  /// Notes a launch that `Stop` has ended; the end of the process tells of it.
  static void NoteStop() {
    List& list = GetList();
    std::lock_guard lock(list.mutex);
    ++list.nbStopped;
  }

 private:
  struct List {
    std::mutex mutex;
    std::vector<QORPolyPathPlanningSolver*> solvers;
    int nbStopped = 0;
    bool isRegistered = false;
  };

  /// Never destroyed: solvers that are static objects themselves may end after any other.
  static List& GetList() {
    static List* const list = new List;
    return *list;
  }

  static void StopAll() {
    List& list = GetList();
    std::unique_lock lock(list.mutex);
    for (; list.nbStopped > 0; --list.nbStopped)
      Write("QORPolyPathPlanningSolver_RunMTExitCleaners already done ::STOP");
    while (!list.solvers.empty()) {
      QORPolyPathPlanningSolver& solver = *list.solvers.back();
      lock.unlock();
      Write("QORPolyPathPlanningSolver_RunMTExitCleaners already done");
      solver.HaltWorkers();
      solver._grower.reset();
      lock.lock();
    }
  }
};

namespace {

/// Deletes a worker, and then itself.
class QORPolyPPDeferredDeleteTask : public QORPolyThreadPoolTask {
 public:
  QORPolyPPDeferredDeleteTask(std::unique_ptr<QORPolyPPRRTThreadTask> worker, size_t id)
      : _worker(std::move(worker)), _id(id) {}

  void Run() override {
    QORPolyPPReport::Timed("CLeanThread", [&] { _worker.reset(); });
    Write("FROM ID", _id, ".0\n");
    delete this;
  }

 private:
  std::unique_ptr<QORPolyPPRRTThreadTask> _worker;
  size_t _id;
};

/// The first coordinate (from 0) on which they differ most.
unsigned GetSplitCoordinate(const QORPolyPPPosition& a, const QORPolyPPPosition& b) {
  unsigned split = 0;
  for (unsigned i = 1; i < a.Dimension(); ++i)
    if (std::abs(b[i] - a[i]) > std::abs(b[split] - a[split])) split = i;
  return split;
}

}  // namespace

HRESULT QORPolyPathPlanningSolver::RunMT(unsigned timeLimit) {
  SaveScenario(false);
  if (!_grower) return E_FAIL;
  if (_workers.empty() && FAILED(InitRRTThread())) return E_FAIL;
  if (!_race) LaunchWorkers();
  if (timeLimit == 0 || !_race->WaitFor(std::chrono::milliseconds(timeLimit))) return S_FALSE;

  const std::exception_ptr exception = _race->GetException();
  HaltWorkers();
  if (exception) std::rethrow_exception(exception);
  Write("[RunMT]  SolutionFound (search has cost =",
        std::chrono::duration<double>(std::chrono::steady_clock::now() - _created).count(), "s)\n");
  const HRESULT result = DeliverPath();
  Write("[RunMTEnd]\n");
  return result;
}

/// The dynamic domain workers come first. Where the checker has too few clones, the last ones are missing.
HRESULT QORPolyPathPlanningSolver::InitRRTThread() {
  const unsigned hullsOnly =
      std::lround(_dynamicDomainThreads * std::min(1.0, std::max(0.0, _hullOnlyRatio)));
  Write("InitRRTThread : ", _uniformThreads, " RRT,", _dynamicDomainThreads, " DDRRT, (", hullsOnly,
        " use HullOnly)\n");
  const QORPolyPPCartesianProduct& space = _definition->GetStart()->GetSpace();
  const unsigned seed = space.GetListOfTopoSpaces().front()->DrawSeed();
  std::vector<std::unique_ptr<QORPolyPPRRTThreadTask>> workers;
  for (unsigned i = 0; i < _dynamicDomainThreads + _uniformThreads; ++i) {
    zul::SharedPtr<QORPolyPPConfigurationChecker> checker;
    QORPolyPPReport::Timed("CloneInputForThread", [&] { checker = CloneForThread(*_checker); });
    if (!checker) break;
    checker->SetWorker(i, i < hullsOnly);
    checker->SetClashOriginalMutex(&_clashOriginalMutex, &_clashOriginalCount, 1);
    if (i < hullsOnly) Write("[DebugKit]DDRTT Thread[", i, "] will use hull only (if hull exist)\n");
    workers.push_back(
        std::make_unique<QORPolyPPRRTThreadTask>(*this, *_expander, i, std::move(checker), seed + i,
                                                 i < _dynamicDomainThreads ? DynamicDomain : Uniform));
  }

  _workers = std::move(workers);
  if (_workers.empty()) return E_FAIL;
  _workers.back()->GoFirst();  // those in front may take hulls for the obstacles
  if (_checker->CastToRobotChecker()) return S_OK;

  // The uniform workers share out one coordinate among them. A robot needs all values of a joint for any of
  // another.
  const unsigned split = GetSplitCoordinate(*_startTree->GetRoot()->GetConfiguration(),
                                            *_targetTree->GetRoot()->GetConfiguration());
  double low = 0, high = 0;
  space.GetSpaceLimits(split + 1, low, high);
  for (size_t i = _dynamicDomainThreads; i < _workers.size(); ++i) {
    const double width = (high - low) / (_workers.size() - _dynamicDomainThreads),
                 slab = i - _dynamicDomainThreads;
    _workers[i]->GetGrower().SampleSlab(split, low + slab * width, low + (slab + 1) * width);
  }
  return S_OK;
}

void QORPolyPathPlanningSolver::LaunchWorkers() {
  if (_pool->GetNbThreads() != _workers.size()) _pool->Restart(_workers.size());
  std::vector<QORPolyPPConfigurationChecker*> checkers;
  for (const auto& worker : _workers) checkers.push_back(&worker->GetChecker());
  _race = std::make_unique<QORPolyPPRace>(std::move(checkers));
  for (const auto& worker : _workers) {
    worker->Prepare(*_race, _settings);
    _pool->AddTask(*worker);
  }
  QORPolyPathPlanningSolver_RunMTExitCleaners::Add(*this);
  _pool->RunInParallel();
}

/// They can be launched again.
void QORPolyPathPlanningSolver::HaltWorkers() {
  if (!_race) return;
  _race->End();
  _pool->WaitAll();
  _race.reset();
  QORPolyPathPlanningSolver_RunMTExitCleaners::Remove(*this);
}

void QORPolyPathPlanningSolver::CleanThreads() {
  if (_workers.empty()) return;
  if (!_deletePool) return QORPolyPPReport::Timed("CLeanBuilder", [&] { _workers.clear(); });
  try {
    for (size_t i = 0; i < _workers.size(); ++i) {
      auto task = std::make_unique<QORPolyPPDeferredDeleteTask>(std::move(_workers[i]), i);
      _deletePool->AddTask(*task);
      task.release();
    }
  } catch (const std::bad_alloc&) {  // those that are left are deleted at once
  }
  _workers.clear();
  Write("[_DeportedDelete] Start cleaning will finish in the destructor \n");
  _deletePool->RunInParallel();
}

void QORPolyPathPlanningSolver::ResetThreads() {
  HaltWorkers();
  CleanThreads();
}

void QORPolyPathPlanningSolver::Stop() {
  if (_race) QORPolyPathPlanningSolver_RunMTExitCleaners::NoteStop();
  ResetThreads();
  _checker->SetFilterGuidingSegment(-1);
}

void QORPolyPathPlanningSolver::ActiveDeportedDelete() {
  if (!_deletePool) _deletePool = std::make_unique<QORPolyThreadPool>(1);
}
