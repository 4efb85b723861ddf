#pragma once

#include "QORMathSetOfPoints.h"
#include "QORPolyCellId.h"

class QORBVHTreeSet;
class QORPolyBodyRayCastingIntersection;
class QORPolyBodyRayCastingIntersections;

/// Watches the casting of rays and steers it. An operator never calls its observers from two threads at once.
class QOR_EXPORT QORPolyBodyRayCastingObserver : public QORRefCounted {
 public:
  /// What an observer wants; the values are bits and may be added.
  enum Status {
    Continue = 0,
    IgnoreHit = 1,   ///< this hit is not recorded
    StopRay = 2,     ///< no further hit of this ray in this object
    DropResult = 4,  ///< a ray of many: its result is thrown away
    StopAll = 8      ///< many rays: those that are not finished are left out
  };
  /// Of two answers the larger one counts.
  friend Status& operator|=(Status& status, Status other) { return status = other > status ? other : status; }

  /// Hears of each hit before it is recorded, in no special order, and tells what becomes of it.
  virtual Status ReactToIntersection(int rayId, const QORMathPoint& point, const QORMathVector& normal,
                                     int object, QORCellId* face, int faceIndex, int triangle) = 0;
  /// Hears of each of many rays that has hits.
  virtual Status ReactToRayResult(int rayId, QORPolyBodyRayCastingIntersection* result) = 0;

  // When the observer is added.
  virtual void SetTreeSet(QORBVHTreeSet*) {}
  virtual void SetNbThreads(int) {}

  // Around each cast. The check point is always 0, and many rays have the id -1. The result is null if a
  // single ray has hit nothing, or if casting many has failed.
  virtual void BeginCastRay(int /*checkPoint*/, const QORMathPoint& /*origin*/,
                            const QORMathVector& /*direction*/, double /*radius*/, int /*rayId*/) {}
  virtual void EndCastRay(int /*checkPoint*/, HRESULT, QORPolyBodyRayCastingIntersection* /*result*/) {}
  virtual void BeginCastMultipleRays(int /*checkPoint*/, const QORMathSetOfPoints& /*origins*/,
                                     const QORMathSetOfVectors& /*directions*/, double /*radius*/,
                                     int /*rayId*/) {}
  virtual void EndCastMultipleRays(int /*checkPoint*/, HRESULT,
                                   QORPolyBodyRayCastingIntersections* /*results*/) {}
};
