#pragma once

#include <cstdint>

#include "QORPolyRefCounted.h"

/// Asks operators to behave as in an earlier state of the library, for callers who need their stored results
/// back. Every change of behaviour has a level; it acts when the configuration's level has reached it.
/// A new configuration has the latest level, operators without a configuration are at level 0.
class QOR_EXPORT QORSoftwareConfiguration : public QORPolyRefCounted {
 public:
  explicit QORSoftwareConfiguration(std::int16_t level = INT16_MAX) : _level(level) {}

  /// The query names a family of operators; all of them share the one level.
  std::int16_t GetZULLevel(const char* query) const;

 private:
  std::int16_t _level;
};

/// 0 without a configuration.
QOR_EXPORT std::int16_t GetZULLevel(const QORSoftwareConfiguration* configuration, const char* query);

inline constexpr std::int16_t QORZULVersionLevel_PolyDeviation_TolerantBoundarySnap = 100;
inline constexpr std::int16_t QORZULVersionLevel_MeasureBetween_QSortOptim_CellConvergence = 110;
