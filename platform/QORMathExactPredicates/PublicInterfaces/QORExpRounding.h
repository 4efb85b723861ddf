#pragma once

#include "QORExport.h"

/// Keeps the running thread in round-to-nearest while it lives, then gives the thread its own mode back.
/// Guards nest. Signs and intervals need none; it is for stages that compute plain doubles and store them.
class QOR_EXPORT QORExpRounding {
 public:
  QORExpRounding();
  virtual ~QORExpRounding();
  QORExpRounding(const QORExpRounding&) = delete;
  QORExpRounding& operator=(const QORExpRounding&) = delete;

  static int _GetRoundingMode();  ///< 0: to nearest
  static void _SetNearestMode();

 private:
  int _callersMode;
};
