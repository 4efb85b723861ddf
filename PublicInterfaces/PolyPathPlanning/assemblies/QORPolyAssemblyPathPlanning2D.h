/*
 * Poses the assembly problem for a part that slides in a plane without turning: planning works on
 * configurations, and the two Convert methods lead from placements to these and back.
 */
#pragma once

#include "QORPolyAssemblyPathPlanning.h"

/// Translations in a plane: the first two directions of the translation frame.
class QOR_EXPORT QORPolyAssemblyPathPlanning2D : public QORPolyAssemblyPathPlanning {
 public:
  QORPolyAssemblyPathPlanning2D(QORBVHTreeSet& scene, QORBVHTreeSet& moving, unsigned seed,
                                QORPolyUniformRandomGenerator::Type type);
  // Carries the offset over as well, so a clone stays in the plane of its source.
  QORPolyAssemblyPathPlanning2D(const QORPolyAssemblyPathPlanning2D&) = default;
  QORPolyAssemblyPathPlanning2D* Clone() const override { return new QORPolyAssemblyPathPlanning2D(*this); }
  QORPolyAssemblyPathPlanning2D* CastTo2D() override { return this; }

  QORPolyPPPositionPtr Convert(const QORMathTransformation& placement) const override;
  QORMathTransformation Convert(const QORPolyPPPosition& configuration) const override;
  // Reads the offset at the time of the call, so a box converted earlier does not follow a later
  // SetOffset.
  QORMathBox ConvertToConfigSpace(const QORMathBox& box) const override {
    return ConvertToPlane(box, _offset);
  }
  /// Sets the third coordinate of every translation.
  void SetOffset(double offset) { _offset = offset; }

 private:
  double _offset = 0;
};
