#pragma once

#include <functional>
#include <memory>

#include "PolyThreadMode.h"
#include "QORExport.h"

/// Runs tasks that may push further tasks. What is pushed before `Wait` starts there; what a running task
/// pushes starts as soon as a thread is free, or right after that task when the calling thread works alone.
class QOR_EXPORT QORTaskGroup {
 public:
  explicit QORTaskGroup(Poly::ThreadMode);
  ~QORTaskGroup();
  QORTaskGroup(const QORTaskGroup&) = delete;
  QORTaskGroup& operator=(const QORTaskGroup&) = delete;

  /// For the tasks of the next `Wait`.
  void SetThreadMode(Poly::ThreadMode);
  void Push(std::function<void()> task);
  /// Returns when every task has run, also those that tasks pushed, and throws the first exception of a task
  /// again; tasks that had not begun by then are dropped. The group can be used again afterwards.
  void Wait();

 private:
  struct State;
  std::unique_ptr<State> _state;
};
