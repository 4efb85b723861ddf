#pragma once

#include "QORPolyAssemblyPathInterpolator.h"
#include "QORPolyPPConfigurationChecker.h"

/// A part that has to move through a scene: its placements as configurations, and the checker that tests
/// them. Guiding paths need one. Derive from it and bring the checker.
class QOR_EXPORT QORPolyAssemblyPathPlanning : public QORPolyAssemblyPathInterpolator {
 public:
  using QORPolyAssemblyPathInterpolator::QORPolyAssemblyPathInterpolator;

  virtual QORPolyPPConfigurationChecker& GetChecker() const = 0;
  double GetSteeringDistance() const { return GetChecker().GetSteeringDistance(); }
  /// Radii for guiding paths that suit the part. Fails unless scale and steering distance of the checker are
  /// above 0.
  HRESULT GetPreferedRadius(double& smallest, double& largest, double& usual) const;
};
