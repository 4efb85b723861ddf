#pragma once

#include "QORPolyAssemblyPathInterpolator.h"
#include "QORPolyPPConfigurationChecker.h"

/// What guiding paths need to know of a moving part: its placements as configurations, and the checker that
/// tests them. Every QORPolyAssemblyPathPlanning is one; for a checker of your own, derive from it.
class QOR_EXPORT QORPolyPPGuidingPlanner : public QORPolyAssemblyPathInterpolator {
 public:
  using QORPolyAssemblyPathInterpolator::QORPolyAssemblyPathInterpolator;

  virtual QORPolyPPConfigurationChecker& GetChecker() const = 0;
  double GetSteeringDistance() const { return GetChecker().GetSteeringDistance(); }
  /// Writes radii for guiding paths that suit the part. Fails unless scale and steering distance of the
  /// checker are above 0.
  HRESULT GetPreferedRadius(double& smallest, double& largest, double& usual) const;
};
