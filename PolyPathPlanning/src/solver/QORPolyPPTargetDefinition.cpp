/*
 * Decides whether a candidate counts as the target: by equal coordinates, or by a distance within
 * a limit.
 */
#include <algorithm>

#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPTargetDefinitionDistance.h"
#include "QORPolyPPTargetDefinitionStrict.h"

bool QORPolyPPTargetDefinitionStrict::IsValidTarget(const QORPolyPPPosition&,
                                                    const QORPolyPPPosition& candidate,
                                                    QORPolyPPConfigurationChecker*) {
  // Dimension 0 is refused because the addresses of the first elements are taken below.
  if (!_target || candidate.Dimension() == 0 || candidate.Dimension() != _target->Dimension()) return false;
  const double* const coordinates = &candidate[0];
  return std::equal(coordinates, coordinates + candidate.Dimension(), &(*_target)[0]);
}

bool QORPolyPPTargetDefinitionDistance::IsValidTarget(const QORPolyPPPosition&,
                                                      const QORPolyPPPosition& candidate,
                                                      QORPolyPPConfigurationChecker* checker) {
  // Written as a negated `<=`, so that a distance that is not a number is refused as well.
  if (!_target || candidate.Dimension() != _target->Dimension() ||
      !(_target->GetSpace().L2Distance(*_target, candidate) <= _distance))
    return false;
  // The costly segment test comes last, and just if it is wanted and there is a checker.
  return !_validLastSegment || !checker ||
         checker->TestConfigurations(candidate, *_target) < QORPolyPPConfigurationChecker::Clash;
}
