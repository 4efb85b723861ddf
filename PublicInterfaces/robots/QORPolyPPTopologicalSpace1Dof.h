#pragma once

#include "QORMathConstants.h"
#include "QORPolyPPTopologicalSpace.h"

/// The value of one robot joint, in radians or lengths, from -2 pi to 2 pi unless limited. Never periodic: a
/// joint that has turned once around is somewhere else than before.
class QOR_EXPORT QORPolyPPTopologicalSpace1Dof : public QORPolyPPTopologicalSpace {
 public:
  explicit QORPolyPPTopologicalSpace1Dof(QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(1, generator) {
    _limits[0] = {-QOR2PI, QOR2PI};
  }
  QORPolyPPTopologicalSpace1Dof(const QORPolyPPTopologicalSpace1Dof& other,
                                QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(other, generator) {}
  using QORPolyPPTopologicalSpace::Clone;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpace1Dof>(*this, generator);
  }
};
