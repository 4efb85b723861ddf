#pragma once

#include <thread>

#include "QORExport.h"
#include "QORResult.h"

/// A thread. Derive from it and do the work in `Begin`; `Join` before the derived object goes away.
class QOR_EXPORT QORThreads {
 public:
  QORThreads() = default;
  QORThreads(const QORThreads&) = delete;
  QORThreads& operator=(const QORThreads&) = delete;
  virtual ~QORThreads();

  /// Starts the thread; negative when the system gives none or the thread runs already.
  HRESULT Run();
  /// Waits for the end of `Begin` and gives what it returned; 0 when nothing was started.
  int Join();

  /// In a task of ForEachRange, QORTaskGroup or Poly::TasksManager: its id, which no other running task of
  /// the same loop or group has. Everywhere else 0.
  static unsigned GetCurrentThreadId();

 protected:
  virtual int Begin() = 0;

 private:
  std::thread _thread;
  int _result = 0;
};
