#pragma once

#include "QORExport.h"

/// Shows how far a computation is. Derive from it; the computation does not own it.
class QOR_EXPORT QORZULProgressBar {
 public:
  virtual ~QORZULProgressBar() = default;
  virtual int SetProgress(double value, double maximum, int step = 0, const char* text = nullptr) = 0;
};
