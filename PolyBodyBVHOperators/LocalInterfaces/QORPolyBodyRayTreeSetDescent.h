#pragma once

#include <span>

#include "QORPolyBodyRayDescent.h"

/// Casts rays through the scene of a QORPolyBodyRayCastingOper, on one thread: finds the objects on their way
/// and hands them to a QORPolyBodyRayDescent.
class QORPolyBodyRayTreeSetDescent {
 public:
  /// `objects` is the scene's tree. Single rays need no more; `stop` is shared by all threads of a cast, of
  /// whose rays this one may get so many.
  QORPolyBodyRayTreeSetDescent(const QORPolyBodyRayCastingOper& oper, const QORBVHTree* objects,
                               std::atomic<bool>* stop = nullptr, std::size_t nbRays = 1)
      : _oper(oper), _objects(objects), _stop(stop), _descent(oper, stop, nbRays) {}

  /// A failure leaves the result as it was.
  HRESULT Run(const QORMathPoint& origin, const QORMathVector& direction, double radius, int rayId,
              QORPolyBodyRayCastingIntersection& result);
  /// The rays at these positions of the lists, each of which gets the result at its position. Observers are
  /// asked about each result.
  HRESULT RunPack(std::span<const std::uint32_t> pack, const QORMathSetOfPoints& origins,
                  const QORMathSetOfVectors& directions, double radius,
                  std::span<QORPolyBodyRayCastingIntersection> results);

 private:
  bool IsWanted(const QORBVHNodeConst& objectNode) const;
  HRESULT RunUnit(const QORMathPoint& origin, const QORMathVector& unit, double radius, int rayId,
                  QORPolyBodyRayCastingIntersection& result);
  /// Through all objects, for a ray that has begun.
  HRESULT Descend(const QORMathPoint& origin, const QORMathVector& direction, double radius);

  const QORPolyBodyRayCastingOper& _oper;
  const QORBVHTree* _objects;  ///< null: there is nothing to hit
  std::atomic<bool>* _stop;
  QORPolyBodyRayDescent _descent;
  std::vector<std::pair<QORMathPoint, QORMathVector>> _rays;  ///< of the current pack
};
