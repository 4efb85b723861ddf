/*
 * Lets a task push ten more and then fail, to check which result Wait gives and what the ten are
 * told, on one thread and on many.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "PolyTasksManager.h"
#include "QORThreads.h"

namespace {

TEST(TasksManager, GivesTheFirstFailureAndTellsLaterTasksToStop) {
  for (const auto mode : {Poly::CallingThread, Poly::AllThreads}) {
    Poly::TasksManager manager(mode);
    std::atomic<int> stopped = 0;
    std::vector<int> ranOn;
    // Gives each thread a counter of its own, so that tasks can count without a lock.
    manager.IterateOnThreadID([&](unsigned id) {
      EXPECT_EQ(id, ranOn.size());
      ranOn.push_back(0);
    });
    const auto task = [&](bool stop) {
      ++ranOn.at(QORThreads::GetCurrentThreadId());
      if (!stop) return S_FALSE;
      ++stopped;
      return E_ABORT;
    };
    manager.PushTask([&](bool) {
      return manager.PushTasks([&](const Poly::TasksManager::PushFunction& push) {
        for (int i = 0; i < 10; ++i) push(task);
        return E_INVALIDARG;
      });
    });
    EXPECT_EQ(manager.Wait(), E_INVALIDARG);
    // Tasks pushed before the failure still run; they are told to stop, not dropped.
    EXPECT_EQ(std::accumulate(ranOn.begin(), ranOn.end(), 0), 10);
    if (mode == Poly::CallingThread) {
      EXPECT_EQ(stopped, 10);
    }
    manager.PushTask(task);
    EXPECT_EQ(manager.Wait(), S_OK) << "a new round starts afresh";
  }
}

}  // namespace
