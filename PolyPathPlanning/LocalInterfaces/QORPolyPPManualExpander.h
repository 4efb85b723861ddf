#pragma once

#include <mutex>

#include "QORPolyPPRRT.h"

/// A configuration around which all growers of a solver take their next samples.
class QORPolyPPManualExpander {
 public:
  void SetPosition(QORPolyPPPositionPtr position);  ///< null ends it
  /// A sample at most `radius` away; null when there is nothing to expand to. It ends by itself after a
  /// number of samples.
  QORPolyPPPositionPtr Get(const QORPolyPPCartesianProduct& space, double radius);

 private:
  static constexpr int Uses = 51;
  std::mutex _mutex;
  QORPolyPPPositionPtr _position;
  int _usesLeft = 0;
};
