/*
 * Walks the leaves of a planar section and stops only at those whose attribute has a curve, at the
 * start as well as after each step.
 */
#include "QORPolyBVHPlanarSectionCurveIter.h"

#include "QORPolyBVHAttribute.h"

void QORPolyBVHPlanarSectionCurveIter::Begin() {
  _leaves.Begin();
  if (!End() && !Get()) ++*this;
}

QORIPolyCurveIterator& QORPolyBVHPlanarSectionCurveIter::operator++() {
  do _leaves.Next();
  while (!End() && !Get());
  return *this;
}

QORIPolyCurve* QORPolyBVHPlanarSectionCurveIter::Get() const {
  const QORPolyBVHAttribute* const attribute = _leaves.GetAttribute();
  return attribute ? attribute->GetPolyCurve() : nullptr;
}
