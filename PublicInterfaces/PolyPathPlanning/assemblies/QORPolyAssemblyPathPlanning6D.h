/*
 * Specialises the general assembly problem for a part that can also turn, adding copying, a typed
 * way down from the base class and access to the kind of rotation.
 */
#pragma once

#include "QORPolyAssemblyPathPlanning.h"

/// Free motion of a rigid part: three translations, then the rotation.
class QOR_EXPORT QORPolyAssemblyPathPlanning6D : public QORPolyAssemblyPathPlanning {
 public:
  QORPolyAssemblyPathPlanning6D(QORBVHTreeSet& scene, QORBVHTreeSet& moving,
                                QORPolyPPTopologicalSpaceSO3::RotationType rotationType, unsigned seed,
                                QORPolyUniformRandomGenerator::Type type);
  QORPolyAssemblyPathPlanning6D(const QORPolyAssemblyPathPlanning6D&) = default;
  // A class derived from this one has to override it again, or its clones lose their own part.
  QORPolyAssemblyPathPlanning6D* Clone() const override { return new QORPolyAssemblyPathPlanning6D(*this); }
  QORPolyAssemblyPathPlanning6D* CastTo6D() override { return this; }

  QORPolyPPTopologicalSpaceSO3::RotationType GetRotationType() override {
    return GetRotationSpace()->GetRotationType();
  }
};
