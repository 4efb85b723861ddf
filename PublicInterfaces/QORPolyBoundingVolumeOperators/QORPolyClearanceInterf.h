#pragma once

#include "QORPolyContactInterf.h"

/// Two objects that come closer to each other than they should: the triangles within the clearance, and the
/// two closest points.
class QOR_EXPORT QORPolyClearanceInterf : public QORPolyContactInterf {
 public:
  static constexpr InterferenceType Type = Clearance;
  using QORPolyContactInterf::QORPolyContactInterf;
  InterferenceType GetInterferenceType() const override { return Type; }

  zul::SharedPtr<QORIPolyMesh> GetFirstObjectClearance() const { return GetFirstObjectContact(); }
  zul::SharedPtr<QORIPolyMesh> GetSecondObjectClearance() const { return GetSecondObjectContact(); }
  const zul::SharedPtr<QORIPolyMesh>& GetFirstObjectRefinedClearanceArea() const {
    return GetFirstObjectRefinedContactArea();
  }
  const zul::SharedPtr<QORIPolyMesh>& GetSecondObjectRefinedClearanceArea() const {
    return GetSecondObjectRefinedContactArea();
  }
  void SetMinDistancePoints(const QORMathPoint& onFirst, const QORMathPoint& onSecond) {
    SetTwoPointsInContact(onFirst, onSecond);
  }
  HRESULT GetMinDistancePoints(QORMathPoint& onFirst, QORMathPoint& onSecond) const {
    return GetTwoPointsInContact(onFirst, onSecond);
  }
  /// -1 when the points are unknown.
  double GetMinDistance() const {
    QORMathPoint first, second;
    return SUCCEEDED(GetTwoPointsInContact(first, second)) ? first.DistanceTo(second) : -1.0;
  }
};
