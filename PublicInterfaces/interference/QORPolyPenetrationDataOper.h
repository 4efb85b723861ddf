#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORIPolyPrimitiveSupport;
class QORPolyCollisionInterf;

/// Lets a caller decide about two bodies that both have a primitive support, in place of their triangles.
class QOR_EXPORT QORPolyPenetrationDataOper {
 public:
  enum ClashStatus : int {
    Undecided = 0,  ///< the triangles decide; with any other status they are not looked at
    Apart = 1,
    Touching = 2,
    Colliding = 3,
  };

  QORPolyPenetrationDataOper() = default;
  QORPolyPenetrationDataOper(const QORPolyPenetrationDataOper&) = default;
  QORPolyPenetrationDataOper& operator=(const QORPolyPenetrationDataOper&) = default;
  virtual ~QORPolyPenetrationDataOper() = default;

  /// May give a record made with `new`, which the operator takes over; only the collision operator reports
  /// it. Called by several threads at once. This one computes nothing and answers S_FALSE.
  virtual HRESULT ComputePenetration(const QORIPolyPrimitiveSupport* /*first*/,
                                     const QORIPolyPrimitiveSupport* /*second*/, ClashStatus& status,
                                     QORPolyCollisionInterf*& record) const {
    status = Undecided;
    record = nullptr;
    return S_FALSE;
  }
};
