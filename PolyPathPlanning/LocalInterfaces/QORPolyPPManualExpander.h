#pragma once

#include <atomic>
#include <mutex>

#include "QORPolyConcentricIterator.h"
#include "QORPolyPPPosition.h"

/// A configuration around which all growers of a solver take their next samples.
class QORPolyPPManualExpander {
 public:
  /// Takes one sample more than `limit` around a position.
  explicit QORPolyPPManualExpander(unsigned limit) : _limit(limit) {}

  void SetPosition(QORPolyPPPositionPtr position);
  void Reset() { SetPosition(nullptr); }
  bool HasPosition() const { return _hasPosition; }
  /// Returns a sample at most `radius` from the position and inside the limits, or null without a position.
  QORPolyPPPositionPtr Get(const QORPolyPPCartesianProduct& space, double radius);

 private:
  const unsigned _limit;
  std::atomic<bool> _hasPosition = false;  ///< asked at every step of every thread, so without the mutex
  std::mutex _mutex;                       ///< guards what follows
  QORPolyPPPositionPtr _position;
  unsigned _uses = 0;
  QORPolyConcentricIterator _iterator{3, 1, 1};  ///< chooses how the samples are turned
};
