/*
 * Runs queued tasks in batches, on threads of its own or, where it has none, in the thread that
 * starts the batch. Added tasks wait until `_running` is set; once the queue is empty and no
 * thread is busy, it is cleared and those who wait are woken. `_mutex` guards this state and is
 * let go while a task runs. The queue holds bare pointers, so a task must live until it has run.
 */
#include "QORPolyThreadPool.h"

void QORPolyThreadPool::Start(unsigned nbThreads) {
  _stop = false;
  try {
    while (_threads.size() < nbThreads) _threads.emplace_back([this] { ThreadRun(); });
  } catch (...) {
    // Destroying a std::thread that is still joinable ends the process, so those already begun are
    // joined first.
    StopThreads();
    throw;
  }
}

void QORPolyThreadPool::StopThreads() {
  {
    std::lock_guard lock(_mutex);
    _stop = true;
  }
  _work.notify_all();
  for (std::thread& thread : _threads) thread.join();
  _threads.clear();
  _running = false;
}

void QORPolyThreadPool::Restart(unsigned nbThreads) {
  StopThreads();
  Start(nbThreads);
}

void QORPolyThreadPool::EndBatchIfDone() {
  if (_busy > 0 || !_pending.empty()) return;
  _running = false;
  _done.notify_all();
}

QORPolyThreadPoolTask* QORPolyThreadPool::PopPendingTask() {
  QORPolyThreadPoolTask* const task = _pending.front();
  _pending.pop_front();
  return task;
}

void QORPolyThreadPool::ThreadRun() {
  std::unique_lock lock(_mutex);
  while (true) {
    _work.wait(lock, [&] { return _stop || (_running && !_pending.empty()); });
    if (_stop) return;
    QORPolyThreadPoolTask* const task = PopPendingTask();
    ++_busy;
    lock.unlock();
    // A task may delete itself in here, so its pointer is not used afterwards.
    task->Run();
    lock.lock();
    --_busy;
    EndBatchIfDone();
  }
}

void QORPolyThreadPool::AddTask(QORPolyThreadPoolTask& task) {
  std::lock_guard lock(_mutex);
  _pending.push_back(&task);
  if (_running) _work.notify_one();
}

void QORPolyThreadPool::RunInParallel() {
  std::unique_lock lock(_mutex);
  _running = true;
  _work.notify_all();
  if (_threads.empty()) RunInCallingThread(lock);
  // Ends a batch that had no tasks, for which `WaitAll` would otherwise wait for ever.
  EndBatchIfDone();
}

void QORPolyThreadPool::RunInCallingThread(std::unique_lock<std::mutex>& lock) {
  while (!_pending.empty()) {
    QORPolyThreadPoolTask* const task = PopPendingTask();
    lock.unlock();
    task->Run();
    lock.lock();
  }
}

void QORPolyThreadPool::WaitAll() {
  std::unique_lock lock(_mutex);
  _done.wait(lock, [&] { return !_running; });
}

void QORPolyThreadPool::ClearPendingTasks() {
  std::lock_guard lock(_mutex);
  _pending.clear();
  EndBatchIfDone();
}
