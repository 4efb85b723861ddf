#pragma once

#include <memory>

class QORIPolyInterfBuilder;
class QORSoftwareConfiguration;
class QORTolerance;

/// Makes the builder of each thread of a run; several threads may ask at once.
class QORIPolyInterfBuilderFactory {
 public:
  virtual ~QORIPolyInterfBuilderFactory() = default;
  /// Null when there is no builder for the settings.
  virtual std::unique_ptr<QORIPolyInterfBuilder> CreateBuilder(
      const QORTolerance& tolerance, QORSoftwareConfiguration* configuration) const = 0;
};
