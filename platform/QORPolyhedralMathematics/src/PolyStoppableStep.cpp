/*
 * Runs a step that can be stopped both when it reports progress and when it merely asks whether it
 * may go on. The relay hands reports to the caller's callback, and after 30 ms of silence MayGoOn
 * repeats the last one to get a fresh answer. A Stopped exception from the step becomes E_ABORT.
 */
#include "PolyStoppableStep.h"

#include <atomic>
#include <chrono>
#include <mutex>

namespace {

using Clock = std::chrono::steady_clock;

/// Passes on what a step reports, and knows when that was.
class Relay : public QORProgressCallback {
 public:
  explicit Relay(QORProgressCallback& target) : _target(&target) {}

  bool SetProgress(double done, double total) override {
    const std::lock_guard lock(_mutex);
    _done = done, _total = total;
    return Ask();
  }

  bool MayGoOn() {
    constexpr Clock::duration Silence = std::chrono::milliseconds(30);
    if (_isRefused) return false;
    if (Clock::now().time_since_epoch().count() - _last < Silence.count()) return true;
    // If another thread holds the lock, the callback is already being asked, and this thread goes
    // on instead of waiting.
    const std::unique_lock lock(_mutex, std::try_to_lock);
    return !lock || Ask();
  }

 private:
  /// The callback may itself call operators: they are none of this run.
  bool Ask() {
    const Poly::StopQuestion none(nullptr);
    // A refusal is final: the callback is not asked again.
    if (!_isRefused && !_target->SetProgress(_done, _total)) _isRefused = true;
    _last = Clock::now().time_since_epoch().count();
    return !_isRefused;
  }

  const zul::SharedPtr<QORProgressCallback> _target;
  std::mutex _mutex;
  // Repeated as 0 of 100 until the step first reports.
  double _done = 0, _total = 100;
  std::atomic<Clock::rep> _last = Clock::now().time_since_epoch().count();
  std::atomic<bool> _isRefused = false;
};

}  // namespace

HRESULT Poly::RunStoppably(QORProgressCallback* progress,
                           const std::function<HRESULT(QORProgressCallback*)>& step) {
  if (!progress) return step(nullptr);
  const auto relay = zul::MakeShared<Relay>(*progress);
  const std::function<bool()> mayGoOn = [&] { return relay->MayGoOn(); };
  const StopQuestion question(&mayGoOn);
  try {
    return step(relay.get());
  } catch (const Stopped&) {
    return E_ABORT;
  }
}
