#pragma once

#include <limits>
#include <string_view>

#include "PolyHWORepaired.h"
#include "QORPolyBodyHealingWithOverlayOptions.h"
#include "QORPolyBodyOperandInfo.h"

class QORPolyBodyNaryObserverConcatenator;
class QORProgressCallback;

namespace Poly::HWO {

/// The body that an attempt starts from, and who hears of the origins of its result; null if nobody does.
struct RepairSource {
  QORPolyBodyOperandInfo operand;
  QORPolyBodyNaryObserverConcatenator* origins = nullptr;
};

/// One way to repair a body.
struct RepairWay {
  /// Which bodies are handed out: all, without any check; sound ones, which may lack something; or also those
  /// with vertices that are closer together than the resolution.
  enum class Accept { All, Sound, CloseVertices };

  std::string_view description;
  QORPolyBodyHealingWithOverlayOptions options;
  Accept accept = Accept::Sound;
  /// A sheet that is dropped counts as missing if it is wider.
  double widestFin = std::numeric_limits<double>::infinity();
};

/// Heals in one way, judges what comes out, and tells of it.
Repaired TryToRepair(const RepairWay& way, const RepairSource& source, QORProgressCallback* progress);

/// Prints a decision, and why it was taken, for who watches the run.
void TellOfRepair(std::string_view decision, std::string_view outcome = {});

}  // namespace Poly::HWO
