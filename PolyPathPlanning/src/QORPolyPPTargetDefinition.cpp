/*
 * Decides whether a candidate counts as the target: either by exactly equal coordinates or by
 * lying within a distance, if wanted with a free last segment. Without target or candidate the
 * answer is no.
 */
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPTargetDefinitionDistance.h"
#include "QORPolyPPTargetDefinitionStrict.h"

bool QORPolyPPTargetDefinitionStrict::IsValidTarget(const QORPolyPPPosition&,
                                                    const QORPolyPPPositionPtr& candidate,
                                                    QORPolyPPConfigurationChecker*) const {
  // Two positions without coordinates would compare equal, hence the test of the dimension.
  return _target && candidate && candidate->Dimension() > 0 && candidate->toVector() == _target->toVector();
}

bool QORPolyPPTargetDefinitionDistance::IsValidTarget(const QORPolyPPPosition&,
                                                      const QORPolyPPPositionPtr& candidate,
                                                      QORPolyPPConfigurationChecker* checker) const {
  // Negating the comparison also refuses a distance that is not a number.
  if (!_target || !candidate || !(_target->GetSpace().L2Distance(*_target, *candidate) <= _distance))
    return false;
  return !_validLastSegment || !checker ||
         checker->TestConfigurations(*candidate, *_target) < QORPolyPPConfigurationChecker::Clash;
}
