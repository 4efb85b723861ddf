/*
 * Maps a step's progress into its parent's range: 1 of 4 within 20 to 60 reports 30 percent.
 */
#include "QORProgressCallback.h"

#include <algorithm>

bool QORProgressCallback::SetProgress(double done, double total) {
  if (!_parent) return true;
  // A total of zero or less counts as finished.
  const double share = total > 0.0 ? std::clamp(done / total, 0.0, 1.0) : 1.0;
  return _parent->SetProgress(_from + (_to - _from) * share, 100.0);
}
