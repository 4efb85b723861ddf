#pragma once

#include <atomic>
#include <functional>

#include "QORExport.h"
#include "QORResult.h"
#include "QORTaskGroup.h"

namespace Poly {

/// Runs tasks with result codes, which may push further tasks. Once one has failed, those that begin later
/// are told to stop, and `Wait` gives that first failure.
class QOR_EXPORT TasksManager {
 public:
  using Task = std::function<HRESULT(bool stop)>;
  using PushFunction = std::function<HRESULT(Task)>;

  explicit TasksManager(ThreadMode mode = CallingThread) : _mode(mode), _tasks(mode) {}

  /// For the tasks of the next `Wait`.
  void SetThreadMode(ThreadMode mode);

  /// Calls the visitor with every id that QORThreads::GetCurrentThreadId() can give in a task of this
  /// manager: 0, 1, 2 ... So tasks can find a record of their own in a vector, without a lock.
  void IterateOnThreadID(const std::function<void(unsigned id)>& visitor) const;

  HRESULT PushTask(Task task);
  /// Hands the generator a function that pushes one task, and gives the generator's result.
  HRESULT PushTasks(const std::function<HRESULT(const PushFunction&)>& generator);

  /// Runs what is left, also what tasks push, and gives the first failure, else 0. All that the tasks wrote
  /// is visible afterwards; the manager can be used again.
  HRESULT Wait();

 private:
  ThreadMode _mode;
  QORTaskGroup _tasks;
  std::atomic<HRESULT> _failure = S_OK;
};

}  // namespace Poly
