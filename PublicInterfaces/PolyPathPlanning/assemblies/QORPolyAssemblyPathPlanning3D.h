/*
 * Poses the assembly problem for a part that is moved in space but not turned, with the two
 * Convert methods leading from placements to configurations and back.
 */
#pragma once

#include "QORPolyAssemblyPathPlanning.h"

/// Translations in space.
class QOR_EXPORT QORPolyAssemblyPathPlanning3D : public QORPolyAssemblyPathPlanning {
 public:
  QORPolyAssemblyPathPlanning3D(QORBVHTreeSet& scene, QORBVHTreeSet& moving, unsigned seed,
                                QORPolyUniformRandomGenerator::Type type);
  // This class adds no fields, so the copy constructor of the base does all the work for Clone.
  QORPolyAssemblyPathPlanning3D(const QORPolyAssemblyPathPlanning3D&) = default;
  QORPolyAssemblyPathPlanning3D* Clone() const override { return new QORPolyAssemblyPathPlanning3D(*this); }
  QORPolyAssemblyPathPlanning3D* CastTo3D() override { return this; }

  QORPolyPPPositionPtr Convert(const QORMathTransformation& placement) const override;
  QORMathTransformation Convert(const QORPolyPPPosition& configuration) const override;
};
