#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <vector>

namespace Poly::Boolean3D {

/// A side of a triangle that a flood has reached and from which it has to go on.
struct PropagationItem {
  static constexpr std::uint8_t NoEdge = 3;

  int triangle;
  std::uint8_t edge;  ///< over which it came
  std::uint8_t side;
};

/// Deals out items to any number of workers. Each has a list of his own, to which he adds what he finds, and
/// gives a part of it away when others have nothing to do. So most items never come in here.
class PropagationQueue {
 public:
  using Items = std::vector<PropagationItem>;

  /// A list for whoever comes next.
  void Push(Items items);
  /// Gives a worker a list. Waits while there is none and others are still at work. Returns false when all is
  /// done, or after a failure.
  bool Pop(Items& items);
  /// Each worker calls this when he has done a list.
  void Finish();
  /// Ends the run after a failure.
  void Stop();
  /// Returns true if there are more workers without a list than lists.
  bool IsShort() const { return _nbMissing.load(std::memory_order_relaxed) > 0; }

 private:
  void CountMissing() { _nbMissing = _nbWaiting - static_cast<int>(_lists.size()); }

  std::mutex _mutex;  ///< for all but the last member
  std::condition_variable _changed;
  std::vector<Items> _lists;
  int _pendingCount = 0;  ///< lists that are not done, with those that workers have
  int _nbWaiting = 0;
  bool _isStopped = false;
  std::atomic<int> _nbMissing = 0;
};

}  // namespace Poly::Boolean3D
