/*
 * Walks the leaves of a planar section and stops only where the attribute has a surface. The face
 * comes from the same leaf but has no part in that choice, so it is asked for separately.
 */
#include "QORPolyBVHPlanarSectionSurfaceIter.h"

#include "QORPolyBVHAttribute.h"

void QORPolyBVHPlanarSectionSurfaceIter::Begin() {
  _leaves.Begin();
  if (!End() && !GetSurface()) ++*this;
}

QORIPolySurfaceIterator& QORPolyBVHPlanarSectionSurfaceIter::operator++() {
  do _leaves.Next();
  while (!End() && !GetSurface());
  return *this;
}

QORIPolySurface* QORPolyBVHPlanarSectionSurfaceIter::GetSurface() const {
  const QORPolyBVHAttribute* const attribute = _leaves.GetAttribute();
  return attribute ? attribute->GetSurface() : nullptr;
}

QORPolyFace* QORPolyBVHPlanarSectionSurfaceIter::GetFace() const {
  const QORPolyBVHAttribute* const attribute = _leaves.GetAttribute();
  return attribute ? attribute->GetOwnerFace() : nullptr;
}
