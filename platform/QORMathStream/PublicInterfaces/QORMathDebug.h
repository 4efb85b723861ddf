#pragma once

#include "QORGetEnv.h"
#include "QORZULDebugAvailable.h"

/// Reads the environment switches that are meant for debugging.
struct QORMathDebug {
  /// The value of a switch as a whole number; 0 when it is not set, or when debugging is not available.
  static int _integerGetEnv(const char* name) { return QORZULDebugAvailable() ? QORGetEnvInteger(name) : 0; }
};
