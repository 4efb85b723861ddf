/*
 * Runs tasks through a queue and gathers their results into one code, which Wait returns once they
 * are done.
 */
#include "PolyTasksManager.h"

#include "PolyForEachRange.h"

namespace Poly {

void TasksManager::SetThreadMode(ThreadMode mode) {
  _mode = mode;
  _tasks.SetThreadMode(mode);
}

void TasksManager::IterateOnThreadID(const std::function<void(unsigned)>& visitor) const {
  const int count = _mode == AllThreads ? GetNbThreadsForCPUIntensiveUsage() : 1;
  for (int id = 0; id < count; ++id) visitor(id);
}

HRESULT TasksManager::PushTask(Task task) {
  _tasks.Push([this, task = std::move(task)] {
    // After a failure later tasks still run, but are told of it.
    const HRESULT code = task(FAILED(_failure));
    HRESULT none = S_OK;
    // Replaces only S_OK, so the first recorded failure stays.
    if (FAILED(code)) _failure.compare_exchange_strong(none, code);
  });
  return S_OK;
}

HRESULT TasksManager::PushTasks(const std::function<HRESULT(const PushFunction&)>& generator) {
  return generator([this](Task task) { return PushTask(std::move(task)); });
}

HRESULT TasksManager::Wait() {
  struct Reset {
    std::atomic<HRESULT>& failure;
    // Runs after the return value is read, leaving S_OK for the next tasks.
    ~Reset() { failure = S_OK; }
  } reset{_failure};
  _tasks.Wait();
  return _failure;
}

}  // namespace Poly
