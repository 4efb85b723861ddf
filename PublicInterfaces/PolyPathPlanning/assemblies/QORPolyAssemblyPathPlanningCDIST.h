#pragma once

#include <memory>

#include "QORMathBox.h"
#include "QORPolyPPConfigurationDistance.h"

class QOR3DPointSetKDTree;
class QORPolyAssemblyPathPlanning;

/// The configuration distance (CDIST) of an assembly problem: the largest displacement of a point of the
/// moving part's box or, if the environment has QORPolyPPDISP_UseExactDISP, of one of its vertices. It fails
/// for a problem without a moving part, and once the problem is gone.
///
/// So it decides how turning counts against shifting: a turn counts as the way by which it carries the part.
/// That weight lies in `GetImage`, of which the distance is made unless it is that of the vertices.
///
/// Vertices inside the convex hull of others are left out unless there is QORPolyPPDISP_UseAllPoints, and
/// QORPolyPPDISP_UseNonRecursive searches them with a queue.
class QOR_EXPORT QORPolyAssemblyPathPlanningCDIST : public QORPolyPPConfigurationDistance {
 public:
  explicit QORPolyAssemblyPathPlanningCDIST(const QORPolyAssemblyPathPlanning& problem);
  QORPolyAssemblyPathPlanningCDIST(const QORPolyAssemblyPathPlanning& problem, bool exact);
  /// Makes the same distance for a copy of the problem.
  QORPolyAssemblyPathPlanningCDIST(const QORPolyAssemblyPathPlanningCDIST& source,
                                   const QORPolyAssemblyPathPlanning& copy);

  HRESULT SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double& square) override;
  HRESULT TravelLength(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double& length) const override;
  /// Writes the centre of the part and the half axes of its box.
  void GetImage(const QORPolyPPPosition& position, double* image) const override;
  unsigned GetImageDimension() const override;
  HRESULT SquareDistanceOfImages(const double* a, const double* b, double& square) const override;

 private:
  friend class QORPolyAssemblyPathPlanning;
  friend class QORPolyAssemblyPathPlanning3DChecker;
  ~QORPolyAssemblyPathPlanningCDIST() override;
  /// Does what `TravelLength` does. `sag` receives the farthest that a point gets from the straight line
  /// between its two places.
  HRESULT GetTravel(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double& length,
                    double& sag) const;

  const QORPolyAssemblyPathPlanning* _problem;
  QORMathBox _box;                                     ///< of the whole part, in its own frame
  QORMathPoint _center;                                ///< of the box, or the mean of the vertices
  std::shared_ptr<const QOR3DPointSetKDTree> _points;  ///< null unless the distance is exact
};
