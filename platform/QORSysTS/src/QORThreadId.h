#pragma once

#include <utility>

namespace Poly::Threads {

/// Sets the id that the running task sees, and puts the surrounding task's id back at its end.
class QORThreadId {
 public:
  explicit QORThreadId(unsigned id) : _outer(std::exchange(_current, id)) {}
  ~QORThreadId() { _current = _outer; }
  QORThreadId(const QORThreadId&) = delete;
  QORThreadId& operator=(const QORThreadId&) = delete;

  static unsigned Current() { return _current; }

 private:
  static thread_local unsigned _current;
  unsigned _outer;
};

}  // namespace Poly::Threads
