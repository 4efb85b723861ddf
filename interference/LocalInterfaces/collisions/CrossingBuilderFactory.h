#pragma once

#include "CrossingBuilder.h"
#include "QORIPolyInterfBuilderFactory.h"

namespace Poly::Interferences {

/// The factory of the collision or of the ACM operator, which keeps it for its whole life.
class CrossingBuilderFactory : public QORIPolyInterfBuilderFactory {
 public:
  CrossingSettings settings;
};

/// One that makes builders of this class.
template <class Builder>
class CrossingBuilderFactoryOf final : public CrossingBuilderFactory {
 public:
  std::unique_ptr<QORIPolyInterfBuilder> CreateBuilder(const QORTolerance& tolerance,
                                                       QORSoftwareConfiguration*) const override {
    return std::make_unique<Builder>(settings, tolerance);
  }
};

}  // namespace Poly::Interferences
