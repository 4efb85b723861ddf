// All parallel stages of the library run here, on oneTBB; only path planning has threads of its own. The file
// makes four promises beyond those of oneTBB. Each thread of a stage has an id of its own, which callers use
// as an index. A thread that waits for an inner loop never begins a task of the outer one, which would run
// under an id in use. No stage uses more threads than a `ThreadLimit` around it allows. And what holds for
// the caller, such as that limit or the question whether to stop, holds in its tasks: these take it over as
// their *heritage*.
//
// Under the thread sanitizer, which does not understand oneTBB, plain threads do the same
// (`QOR_PLAIN_THREADS`).

#include "QORTaskGroup.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <exception>
#include <mutex>
#include <utility>
#include <vector>

#include "PolyForEachRange.h"
#include "PolyStopQuestion.h"
#include "PolyThreadLimit.h"
#include "QORThreadId.h"

#ifdef QOR_PLAIN_THREADS
#include <condition_variable>
#include <thread>
#else
#include <tbb/info.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>
#include <tbb/task_group.h>
#endif

using namespace Poly::Threads;

using Task = std::function<void()>;
using Team = Poly::ThreadLimit::Team;

struct Poly::ThreadLimit::Team {
  explicit Team(int count) : size(count) {}

  int size;
#ifndef QOR_PLAIN_THREADS
  tbb::task_arena arena;
#endif
};

namespace {

thread_local Team* currentTeam = nullptr;  ///< of the innermost limit; null without one
thread_local const std::function<bool()>* currentQuestion = nullptr;
thread_local bool insideTask = false;

/// What the tasks of a parallel stage take over from the thread that began it.
struct Heritage {
  Team* team = currentTeam;
  const std::function<bool()>* question = std::uncaught_exceptions() ? nullptr : currentQuestion;
};

/// Lives while a thread runs a task of a parallel stage: gives it its id and the heritage of the stage.
class TaskScope {
 public:
  TaskScope(unsigned id, const Heritage& heritage)
      : _id(id),
        _outerTeam(std::exchange(currentTeam, heritage.team)),
        _question(heritage.question),
        _wasInside(std::exchange(insideTask, true)) {}
  ~TaskScope() {
    currentTeam = _outerTeam;
    insideTask = _wasInside;
  }

 private:
  QORThreadId _id;
  Team* _outerTeam;
  Poly::StopQuestion _question;
  bool _wasInside;
};

}  // namespace

// Two kinds of workers, oneTBB's and plain threads. Each gives a loop over numbers and the state of a group
// with `Start(task)`, for a task pushed by a task, and `RunAll()`, which returns when all of them are done.

#ifndef QOR_PLAIN_THREADS
namespace {

int GetNbCores() {
  static const int count = tbb::info::default_concurrency();
  return count;
}

/// The arenas of parallel stages without a limit that no thread uses at the moment. They are never destroyed:
/// threads may outlive main.
class FreeArenas {
 public:
  struct Arena {
    tbb::task_arena threads;
    std::unique_ptr<Arena> next;
  };

  std::unique_ptr<Arena> Take() {
    {
      const std::lock_guard lock(_mutex);
      if (std::unique_ptr<Arena> arena = std::move(_first)) {
        _first = std::move(arena->next);
        return arena;
      }
    }
    return std::make_unique<Arena>();
  }
  void GiveBack(std::unique_ptr<Arena> arena) {
    const std::lock_guard lock(_mutex);
    arena->next = std::move(_first);
    _first = std::move(arena);
  }

 private:
  std::mutex _mutex;
  std::unique_ptr<Arena> _first;
};

template <class Stage>
void RunInArena(tbb::task_arena& arena, int nbThreads, const Stage& stage) {
  // One that was left to begin by itself, and ran out of memory then, would stand still at the next attempt.
  if (!arena.is_active()) arena.initialize(nbThreads, /*reserved_for_masters=*/1);
  arena.execute(stage);
}

/// Runs a parallel stage in an arena, whose slots are the thread ids. A thread that comes from outside gets
/// an arena of its own, and the workers divide themselves between these. So it never waits for a place that
/// others hold, who may in turn be waiting for something that it has locked.
template <class Stage>
void RunInArena(const Stage& stage) {
  if (currentTeam) return RunInArena(currentTeam->arena, currentTeam->size, stage);
  if (insideTask) return stage();
  static FreeArenas& arenas = *new FreeArenas;
  struct Loan {
    std::unique_ptr<FreeArenas::Arena> arena = arenas.Take();
    ~Loan() { arenas.GiveBack(std::move(arena)); }
  } loan;
  RunInArena(loan.arena->threads, GetNbCores(), stage);
}

unsigned Slot() { return static_cast<unsigned>(tbb::this_task_arena::current_thread_index()); }

/// For the tasks of one loop or group. They round as their caller does, not as whoever used the arena first,
/// and a failure in a surrounding loop does not end them half done.
struct Context : tbb::task_group_context {
  Context() : task_group_context(isolated, fp_settings) {}
};

void ForEachNumber(std::size_t count, const std::function<void(std::size_t, unsigned)>& body) {
  Context context;
  const Heritage heritage;
  // Isolated, so that a thread that waits here does not begin a task of a surrounding loop: that task would
  // run under an id that is in use.
  RunInArena([&] {
    tbb::this_task_arena::isolate([&] {
      tbb::parallel_for(
          std::size_t{0}, count,
          [&](std::size_t number) {
            const TaskScope scope(Slot(), heritage);
            body(number, QORThreadId::Current());
          },
          context);
    });
  });
}
}  // namespace

struct QORTaskGroup::State {
  Poly::ThreadMode mode;
  std::deque<Task> waiting;          ///< pushed from outside, or everything when the caller works alone
  std::atomic<bool> open = false;    ///< inside Wait: tasks go straight to the workers
  tbb::task_group* tasks = nullptr;  ///< while open
  Heritage heritage;                 ///< of the caller of Wait

  void Start(Task task) {
    tasks->run([task = std::move(task), heritage = heritage] {
      const TaskScope scope(Slot(), heritage);
      Poly::GoOnOrStop();
      task();
    });
  }
  void RunAll() {
    Context context;
    tbb::task_group group(context);
    tasks = &group;
    heritage = Heritage();
    RunInArena([this] {
      tbb::this_task_arena::isolate([this] {
        open = true;
        struct Close {
          std::atomic<bool>& open;
          ~Close() { open = false; }
        } close{open};
        for (Task& task : waiting) Start(std::move(task));
        waiting.clear();
        tasks->wait();
      });
    });
  }
};

#else
namespace {

int GetNbCores() { return std::max(2, static_cast<int>(std::thread::hardware_concurrency())); }

/// Runs `body(id, number of ids)` on every id at once. Loops inside tasks stay on their thread, so that the
/// number of threads does not multiply.
void OnAllThreads(const std::function<void(unsigned, unsigned)>& body) {
  const Heritage heritage;
  const int count = insideTask ? 1 : heritage.team ? heritage.team->size : GetNbCores();
  const auto enter = [&](int number) {
    const TaskScope scope(number, heritage);
    body(number, count);
  };
  std::vector<std::thread> threads;
  for (int number = 1; number < count; ++number) threads.emplace_back(enter, number);
  enter(0);
  for (std::thread& thread : threads) thread.join();
}

/// The threads take turns by number, whichever is the quickest, and nothing orders them until they join. So
/// the thread sanitizer sees every race between neighbours, also when they did not run at the same time.
void ForEachNumber(std::size_t count, const std::function<void(std::size_t, unsigned)>& body) {
  std::atomic<bool> hasFailed = false;
  std::mutex mutex;
  std::exception_ptr error;
  OnAllThreads([&](unsigned id, unsigned nbIds) {
    for (std::size_t number = id; number < count && !hasFailed.load(std::memory_order_relaxed);
         number += nbIds)
      try {
        body(number, id);
      } catch (...) {
        std::lock_guard lock(mutex);
        if (!error) error = std::current_exception();
        hasFailed.store(true, std::memory_order_relaxed);
      }
  });
  if (error) std::rethrow_exception(error);
}
}  // namespace

struct QORTaskGroup::State {
  Poly::ThreadMode mode;
  std::deque<Task> waiting;
  std::atomic<bool> open = false;
  std::mutex mutex;
  std::condition_variable changed;
  std::size_t unfinished = 0;  ///< waiting or running
  std::exception_ptr error;

  void Start(Task task) {
    std::lock_guard lock(mutex);
    waiting.push_back(std::move(task));
    ++unfinished;
    changed.notify_one();
  }
  void RunAll() {
    unfinished = waiting.size();
    open = true;
    OnAllThreads([this](unsigned, unsigned) {
      std::unique_lock lock(mutex);
      while (true) {
        changed.wait(lock, [this] { return !waiting.empty() || unfinished == 0; });
        if (unfinished == 0) return;
        const Task task = std::move(waiting.front());
        waiting.pop_front();
        const bool skip = error != nullptr;
        lock.unlock();
        std::exception_ptr thrown;
        try {
          if (!skip) Poly::GoOnOrStop(), task();
        } catch (...) {
          thrown = std::current_exception();
        }
        lock.lock();
        if (thrown && !error) error = thrown;
        if (--unfinished == 0) changed.notify_all();
      }
    });
    open = false;
    if (std::exception_ptr first = std::exchange(error, nullptr)) std::rethrow_exception(first);
  }
};
#endif

namespace {

int GetNbAllowedThreads() { return currentTeam ? currentTeam->size : GetNbCores(); }

bool IsParallel(Poly::ThreadMode mode) { return mode == Poly::AllThreads && GetNbAllowedThreads() > 1; }

}  // namespace

int Poly::GetNbThreadsForCPUIntensiveUsage() { return GetNbCores(); }

Poly::ThreadLimit::ThreadLimit(int count) : _outer(currentTeam) {
  if (count < 1 || count >= GetNbAllowedThreads()) return;
  // The other tasks of a limited stage keep its threads busy: a team of its own would come on top of them.
  _team = std::make_unique<Team>(insideTask && currentTeam ? 1 : count);
  currentTeam = _team.get();
}

Poly::ThreadLimit::~ThreadLimit() { currentTeam = _outer; }

Poly::StopQuestion::StopQuestion(const std::function<bool()>* mayGoOn)
    : _outer(std::exchange(currentQuestion, mayGoOn)) {}

Poly::StopQuestion::~StopQuestion() { currentQuestion = _outer; }

void Poly::GoOnOrStop() {
  if (currentQuestion && !std::uncaught_exceptions() && !(*currentQuestion)()) throw Stopped();
}

void Poly::ForEachRange(std::size_t count, std::size_t grain,
                        const std::function<void(std::size_t, std::size_t, unsigned)>& body,
                        ThreadMode mode) {
  grain = std::max<std::size_t>(grain, 1);
  const std::size_t nbRanges = count / grain + (count % grain != 0);
  const auto run = [&](std::size_t range, unsigned id) {
    GoOnOrStop();
    body(range * grain, range + 1 < nbRanges ? (range + 1) * grain : count, id);
  };
  if (IsParallel(mode) && nbRanges > 1) return ForEachNumber(nbRanges, run);
  const QORThreadId id(0);
  for (std::size_t range = 0; range < nbRanges; ++range) run(range, 0);
}

QORTaskGroup::QORTaskGroup(Poly::ThreadMode mode) : _state(new State) { _state->mode = mode; }

QORTaskGroup::~QORTaskGroup() = default;

void QORTaskGroup::SetThreadMode(Poly::ThreadMode mode) { _state->mode = mode; }

void QORTaskGroup::Push(Task task) {
  if (_state->open)
    _state->Start(std::move(task));
  else
    _state->waiting.push_back(std::move(task));
}

void QORTaskGroup::Wait() {
  if (IsParallel(_state->mode)) return _state->RunAll();
  const QORThreadId id(0);
  // A stack of what is left to run, the next task on top. New tasks go on top of it in their order.
  std::vector<Task> left;
  do {
    for (; !_state->waiting.empty(); _state->waiting.pop_back())
      left.push_back(std::move(_state->waiting.back()));
    if (left.empty()) return;
    const Task task = std::move(left.back());
    left.pop_back();
    try {
      Poly::GoOnOrStop();
      task();
    } catch (...) {
      _state->waiting.clear();
      throw;
    }
  } while (true);
}
