#pragma once

#include <functional>

#include "QORExport.h"

namespace Poly {

/// What `GoOnOrStop` throws. It is no failure and has no code, so that no rescue on its way takes it for one.
struct QOR_EXPORT Stopped {};

/// While it lives, `GoOnOrStop` puts this question to the caller, in its thread and in the tasks that begin
/// there.
class QOR_EXPORT StopQuestion {
 public:
  /// False asks to stop. Several threads may ask at once. Null: nobody is asked.
  explicit StopQuestion(const std::function<bool()>* mayGoOn);
  ~StopQuestion();
  StopQuestion(const StopQuestion&) = delete;
  StopQuestion& operator=(const StopQuestion&) = delete;

 private:
  const std::function<bool()>* _outer;
};

/// Throws `Stopped` when the caller of the running operator wants it to end. All parallel loops and tasks do
/// so before they begin; loops on one thread that may take a tenth of a second call it themselves. It takes
/// some nanoseconds, and does nothing while an exception is on its way.
QOR_EXPORT void GoOnOrStop();

}  // namespace Poly
