#pragma once

#include "QORPolyAssemblyPathPlanning.h"

/// Translations in a plane, and a turn about the third direction of the rotation frame.
class QOR_EXPORT QORPolyAssemblyPathPlanning2Dx1 : public QORPolyAssemblyPathPlanning {
 public:
  QORPolyAssemblyPathPlanning2Dx1(QORBVHTreeSet& scene, QORBVHTreeSet& moving, unsigned seed,
                                  QORPolyUniformRandomGenerator::Type type);
  QORPolyAssemblyPathPlanning2Dx1(const QORPolyAssemblyPathPlanning2Dx1&) = default;
  QORPolyAssemblyPathPlanning2Dx1* Clone() const override {
    return new QORPolyAssemblyPathPlanning2Dx1(*this);
  }
  QORPolyAssemblyPathPlanning2Dx1* CastTo2Dx1() override { return this; }

  QORPolyPPPositionPtr Convert(const QORMathTransformation& placement) const override;
  QORMathTransformation Convert(const QORPolyPPPosition& configuration) const override;
  QORMathBox ConvertToConfigSpace(const QORMathBox& box) const override {
    return ConvertToPlane(box, _offset);
  }
  /// Sets the third coordinate of every translation.
  void SetOffset(double offset) { _offset = offset; }

 private:
  double _offset = 0;
};
