/*
 * Checks the parallel loops, task groups, thread limits and events that the operators run on. The
 * tests count in atomics or in one slot for each thread id, and compare the counts once a loop has
 * returned or Wait has joined the tasks. Several of them nest loops and groups, since a thread
 * that waits for inner work must neither deadlock nor take up work that breaks the rules of the
 * outer loop. Failures, limits and rounding modes are followed across threads too.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <numeric>
#include <stdexcept>
#include <thread>
#include <vector>

#include "PolyForEachRange.h"
#include "PolyThreadLimit.h"
#include "QOREvent.h"
#include "QORTaskGroup.h"
#include "QORThreads.h"
#include "RandomCases.h"
#include "Rational.h"

namespace {

/// One plain counter for each id. Two tasks under one id at the same time are caught here, and by the thread
/// sanitizer as well.
class Slots {
 public:
  // The body must return void, as a failed ASSERT returns from it at once. The work is then
  // skipped.
  template <class F>
  void Use(unsigned id, F work) {
    ASSERT_EQ(id, QORThreads::GetCurrentThreadId());
    ASSERT_LT(id, _busy.size());
    ASSERT_EQ(_busy[id]++, 0) << "two tasks of one loop share the id " << id;
    work();
    --_busy[id];
  }

 private:
  std::vector<int> _busy = std::vector<int>(Poly::GetNbThreadsForCPUIntensiveUsage());
};

// A tree of loops inside loops, as when the bodies of a set are handled at once and each of them in parallel.
std::size_t NestedSum(std::size_t count, int depth) {
  std::vector<std::size_t> sums(Poly::GetNbThreadsForCPUIntensiveUsage());
  Slots slots;
  Poly::ForEachRange(count, 3, [&](std::size_t begin, std::size_t end, unsigned id) {
    // While a thread waits for the nested loop it must not begin another range of this one. It
    // would come back here under the same id and find a count of 1 instead of 0.
    slots.Use(id, [&] {
      // Each id adds to its own element, so no lock is needed.
      for (std::size_t i = begin; i < end; ++i) sums[id] += depth ? NestedSum(count, depth - 1) : i;
    });
  });
  return std::accumulate(sums.begin(), sums.end(), std::size_t{0});
}

TEST(ForEachRange, ManyCallersWithNestedLoopsNeverShareAnId) {
  std::vector<std::thread> callers;
  for (int caller = 0; caller < 12; ++caller)
    callers.emplace_back([] {
      // The innermost loop adds 0 to 19, which is 190, and the two loops around it repeat that 20
      // times each.
      for (int i = 0; i < test::Cases(40); ++i) EXPECT_EQ(NestedSum(20, 2), 20u * 20u * 190u);
    });
  for (std::thread& caller : callers) caller.join();
}

TEST(ForEachRange, RunsWhileAllWorkersWaitForItsCaller) {
  std::mutex mutex;
  // Held until the end, so each task of the other loop blocks as soon as it has counted itself.
  std::unique_lock lock(mutex);
  std::atomic<int> waiting = 0, done = 0;
  std::thread other([&] {
    Poly::ForEachRange(64, 1, [&](std::size_t, std::size_t, unsigned) {
      ++waiting;
      const std::lock_guard turn(mutex);
    });
  });
  constexpr int Patience = 500;  // milliseconds, for machines whose workers are busy elsewhere
  for (int i = 0; i < Patience && waiting < Poly::GetNbThreadsForCPUIntensiveUsage(); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // With the workers blocked, this thread has to do all 64 ranges and the pushed task by itself.
  // Waiting for a worker would hang here.
  Poly::ForEachRange(64, 1, [&](std::size_t, std::size_t, unsigned) { ++done; });
  QORTaskGroup group(Poly::AllThreads);
  group.Push([&] { ++done; });
  group.Wait();
  EXPECT_EQ(done, 65);
  // Must come before the join, since the other thread needs the mutex to finish.
  lock.unlock();
  other.join();
}

TEST(ThreadLimit, HoldsForLoopsAndGroupsInsideEachOther) {
  for (const int allowed : {1, 2, 3}) {
    std::atomic<int> running = 0, most = 0, done = 0;
    const auto work = [&](std::size_t, std::size_t, unsigned) {
      const int now = ++running;
      // Raises the maximum to the new count. A failed exchange reloads the value seen, so the loop
      // ends once this thread has stored its count or another has stored one at least as high.
      for (int seen = most; seen < now && !most.compare_exchange_weak(seen, now);) {
      }
      std::this_thread::sleep_for(std::chrono::microseconds(200));
      --running;
      ++done;
    };
    const Poly::ThreadLimit limit(allowed);
    QORTaskGroup group(Poly::AllThreads);
    for (int task = 0; task < 12; ++task)
      group.Push([&, task] {
        // A wider limit inside must not lift the outer one, even when the task runs on another
        // thread than the one that set it.
        const Poly::ThreadLimit inner(task);  // none, tighter and wider ones
        Poly::ForEachRange(20, 1, work);
      });
    group.Wait();
    Poly::ForEachRange(60, 1, work);
    // 12 tasks of 20 ranges and one loop of 60.
    EXPECT_EQ(done, 300);
    EXPECT_LE(most, allowed);
  }
}

TEST(ForEachRange, RangesDependOnTheGrainAlone) {
  for (const auto mode : {Poly::CallingThread, Poly::AllThreads})
    for (const std::size_t count : {0, 1, 9, 10, 11, 1000})
      for (const std::size_t grain : {0, 1, 10, 5000}) {
        // Each range writes its end at its own beginning. With 11 items and a grain of 10, element
        // 0 becomes 10, element 10 becomes 11 and the others stay 0. A grain of 0 counts as 1.
        std::vector<int> ends(count + 1);
        Poly::ForEachRange(
            count, grain, [&](std::size_t begin, std::size_t end, unsigned) { ends[begin] = int(end); },
            mode);
        const std::size_t step = std::max<std::size_t>(grain, 1);
        for (std::size_t i = 0; i < count; ++i)
          EXPECT_EQ(ends[i], i % step ? 0 : int(std::min(i + step, count)));
      }
}

TEST(ForEachRange, ThrowsTheExceptionAfterTheJoin) {
  for (const auto mode : {Poly::CallingThread, Poly::AllThreads}) {
    std::atomic<int> running = 0;
    const auto loop = [&] {
      Poly::ForEachRange(
          1000, 1,
          [&](std::size_t begin, std::size_t, unsigned) {
            ++running;
            std::this_thread::yield();
            --running;
            if (begin == 500) throw std::runtime_error("500");
          },
          mode);
    };
    EXPECT_THROW(loop(), std::runtime_error);
    // The counter falls before the throw, so anything but 0 means that a body was still running
    // when the exception left the loop.
    EXPECT_EQ(running, 0);
  }
}

// Each task pushes two more, down to the given depth.
void Grow(QORTaskGroup& group, Slots& slots, std::atomic<int>& count, int depth) {
  // The depth is copied because the call that pushed the task may have returned by the time it
  // runs.
  group.Push([&, depth] {
    slots.Use(QORThreads::GetCurrentThreadId(), [&] {
      ++count;
      if (depth == 0) return;
      Grow(group, slots, count, depth - 1);
      Grow(group, slots, count, depth - 1);
    });
  });
}

TEST(TaskGroup, WaitsForTasksPushedByTasks) {
  for (const auto mode : {Poly::CallingThread, Poly::AllThreads}) {
    QORTaskGroup group(mode);
    for (int round = 0; round < 3; ++round) {
      Slots slots;
      std::atomic<int> count = 0;
      Grow(group, slots, count, 10);
      group.Wait();
      // 1 + 2 + 4 + ... + 1024 tasks. The group is used again in each round, while slots and count
      // live for one round only, so Wait may leave no task behind.
      EXPECT_EQ(count, 2047);
    }
    std::atomic<bool> throwing = true;
    group.Push([&] {
      // This task may run or be dropped, but not be kept for the next Wait. That second Wait must
      // not throw again either.
      group.Push([&] { EXPECT_TRUE(throwing) << "dropped tasks came back"; });
      throw std::runtime_error("task");
    });
    EXPECT_THROW(group.Wait(), std::runtime_error);
    throwing = false;
    group.Wait();
  }
}

TEST(TaskGroup, TheCallerAloneRunsNestedTasksRightAfterTheirParent) {
  QORTaskGroup group(Poly::CallingThread);
  std::string order;
  group.Push([&] {
    order += "a";
    group.Push([&] { order += "b"; });
    group.Push([&] { order += "c"; });
  });
  group.Push([&] { order += "d"; });
  group.Wait();
  // A plain queue would give "adbc".
  EXPECT_EQ(order, "abcd");
}

TEST(Event, StaysSetUntilReset) {
  QOREvent event;
  EXPECT_FALSE(event.Wait(1));
  event.Signal();
  EXPECT_TRUE(event.Wait());
  EXPECT_TRUE(event.Wait(0));
  event.Reset();
  std::thread other([&] { event.Signal(); });
  EXPECT_TRUE(event.Wait());
  other.join();
}

TEST(Tasks, RoundAsTheirCallerDoes) {
  test::InEveryRoundingMode([] {
    const int mode = std::fegetround();
    std::atomic<int> others = 0;
    const auto look = [&] {
      std::this_thread::sleep_for(std::chrono::microseconds(100));  // for the workers to join in
      others += std::fegetround() != mode;
    };
    Poly::ForEachRange(100, 1, [&](std::size_t, std::size_t, unsigned) { look(); });
    QORTaskGroup group(Poly::AllThreads);
    // The inner task is pushed by whichever thread runs the outer one, so the rounding mode has to
    // be handed on twice.
    for (int i = 0; i < 50; ++i) group.Push([&] { group.Push(look); });
    group.Wait();
    EXPECT_EQ(others, 0);
  });
}

TEST(ForEachRange, ALoopThatReturnsIsCompleteWhateverFailsAroundIt) {
  std::atomic<int> incomplete = 0;
  // The first range fails after about 2 ms, while others may be inside their inner loops. Such an
  // inner loop may end by an exception, but if it returns normally it must have done all 50 steps.
  const auto body = [&](std::size_t begin, std::size_t, unsigned) {
    const auto pause = [] { std::this_thread::sleep_for(std::chrono::microseconds(200)); };
    if (begin == 0) {
      for (int i = 0; i < 10; ++i) pause();
      throw std::runtime_error("failed");
    }
    std::atomic<int> done = 0;
    Poly::ForEachRange(50, 1, [&](std::size_t, std::size_t, unsigned) { pause(), ++done; });
    incomplete += done != 50;
  };
  EXPECT_THROW(Poly::ForEachRange(8, 1, body), std::runtime_error);
  EXPECT_EQ(incomplete, 0);
}

}  // namespace
