#pragma once

#include <string>

#include "QORGetEnv.h"

/// Switches of the environment for watching an offset; each is read once.
namespace Poly::FPOffset {

/// Whether the stages write their meshes as ".poly" files.
inline bool IsStreamOn() {
  static const bool isOn = QORGetEnv("FPOffsetStream");
  return isOn;
}

/// Whether the way of the winding numbers is printed.
inline bool IsTraceOn() {
  static const bool isOn = QORGetEnv("FPOffsetTraces");
  return isOn;
}

/// The folder has to end with its separator.
inline std::string GetDumpPath(const std::string& name) {
  const char* const folder = QORGetEnv("FPOffsetFolder");
  return folder ? folder + name : name;
}

}  // namespace Poly::FPOffset
