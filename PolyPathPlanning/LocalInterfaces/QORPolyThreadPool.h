#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

/// Something to do on a thread of a pool. Its maker keeps it alive until it has run and reads the results
/// from it; no exception may leave `Run`.
class QORPolyThreadPoolTask {
 public:
  virtual ~QORPolyThreadPoolTask() = default;
  virtual void Run() = 0;
};

/// Runs batches of tasks on threads of its own, in the order in which they were added. The threads sleep
/// between batches. All operations are for the pool's owner, but `ClearPendingTasks`, which a task may call.
class QORPolyThreadPool {
 public:
  /// Without threads, `RunInParallel` does the work itself.
  explicit QORPolyThreadPool(unsigned nbThreads) { Start(nbThreads); }
  QORPolyThreadPool(const QORPolyThreadPool&) = delete;
  QORPolyThreadPool& operator=(const QORPolyThreadPool&) = delete;
  /// Tasks that wait are dropped, tasks that run are waited for.
  ~QORPolyThreadPool() { StopThreads(); }

  void AddTask(QORPolyThreadPoolTask& task);
  /// Starts what was added, and what is added until the batch is done.
  void RunInParallel();
  /// Returns when the batch is done.
  void WaitAll();
  /// Drops the tasks that have not begun.
  void ClearPendingTasks();
  /// Finishes what runs and ends the threads; tasks that wait stay for the next batch.
  void StopThreads();
  /// Does the same, and goes on with another number of threads.
  void Restart(unsigned nbThreads);
  unsigned GetNbThreads() const { return static_cast<unsigned>(_threads.size()); }

 private:
  void Start(unsigned nbThreads);
  void RunInCallingThread(std::unique_lock<std::mutex>& lock);
  QORPolyThreadPoolTask* PopPendingTask();
  void ThreadRun();
  void EndBatchIfDone();

  std::mutex _mutex;  ///< guards all but the threads
  std::condition_variable _work, _done;
  std::deque<QORPolyThreadPoolTask*> _pending;
  unsigned _busy = 0;     ///< tasks that run
  bool _running = false;  ///< between `RunInParallel` and the end of the last task
  bool _stop = false;
  std::vector<std::thread> _threads;
};
