#pragma once

#include <memory>

#include "QORMathBox.h"
#include "QORPolyPPConfigurationDistance.h"

class QOR3DPointSetKDTree;
class QORPolyAssemblyPathPlanning;

/// The distance between two configurations of an assembly problem: the largest displacement of a point of the
/// moving part's box or, if the environment has QORPolyPPDISP_UseExactDISP, of one of its vertices. It fails
/// for a problem without a moving part, and once the problem is gone.
class QOR_EXPORT QORPolyAssemblyPathPlanningCDIST : public QORPolyPPConfigurationDistance {
 public:
  explicit QORPolyAssemblyPathPlanningCDIST(const QORPolyAssemblyPathPlanning& problem);
  QORPolyAssemblyPathPlanningCDIST(const QORPolyAssemblyPathPlanning& problem, bool exact);

  HRESULT SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                         double& square) const override;
  HRESULT TravelLength(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double& length) const override;
  int GetNbBoundingCoordinates() const override;

 private:
  friend class QORPolyAssemblyPathPlanning;
  ~QORPolyAssemblyPathPlanningCDIST() override;

  const QORPolyAssemblyPathPlanning* _problem;
  QORMathBox _box;                               ///< of the whole part, in its own frame
  std::unique_ptr<QOR3DPointSetKDTree> _points;  ///< null unless the distance is exact
};
