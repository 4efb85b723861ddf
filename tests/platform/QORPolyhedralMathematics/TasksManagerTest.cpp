#include <gtest/gtest.h>

#include "PolyTasksManager.h"

namespace {

TEST(TasksManager, GivesTheFirstFailureAndTellsLaterTasksToStop) {
  for (const auto mode : {Poly::CallingThread, Poly::AllThreads}) {
    Poly::TasksManager manager(mode);
    std::atomic<int> stopped = 0, ran = 0;
    const auto task = [&](bool stop) {
      ++ran;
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
    EXPECT_EQ(ran, 10);
    if (mode == Poly::CallingThread) {
      EXPECT_EQ(stopped, 10);
    }
    manager.PushTask(task);
    EXPECT_EQ(manager.Wait(), S_OK) << "a new round starts afresh";
  }
}

}  // namespace
