#pragma once

#include <iosfwd>

#include "QORPolyBodyOverlayDiagnosis.h"

/// Prints errors and warnings by name, to the standard output and to a side log.
class QORPolyOverlayDebugDiagnosis final : public QORPolyBodyOverlayDiagnosis {
 public:
  /// The log is not owned, and may be null.
  explicit QORPolyOverlayDebugDiagnosis(std::ostream* sideLog) : _sideLog(sideLog) {}

  void ReportError(unsigned code) override;
  void ReportWarning(unsigned code) override;

 private:
  std::ostream* _sideLog;
};
