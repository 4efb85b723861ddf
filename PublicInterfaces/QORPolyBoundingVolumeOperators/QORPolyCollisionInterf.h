#pragma once

#include <vector>

#include "QORIPolyInterference.h"

/// Two objects that collide, and at which points, how deep and in which direction one has run into the other.
class QOR_EXPORT QORPolyCollisionInterf : public QORIPolyInterference {
 public:
  static constexpr InterferenceType Type = Collision;
  struct ContactPoint {
    int first, second;  ///< what meets there, one number for each object
    QORMathPoint point;
    QORMathVector direction;
    double depth;
  };

  QORPolyCollisionInterf(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : QORIPolyInterference(firstId, secondId, firstAccuracy, secondAccuracy) {}
  InterferenceType GetInterferenceType() const override { return Type; }
  /// Points move to the other object's surface.
  void SwapInterferingObjects() override;

  void AddContactPoint(const ContactPoint& point) { _contacts.push_back(point); }
  /// Warning points have no part in the penetration.
  void AddWarningPoint(const ContactPoint& point) { _warnings.push_back(point); }
  unsigned NumberOfContactPoints() const { return static_cast<unsigned>(_contacts.size()); }
  unsigned NumberOfWarningPoints() const { return static_cast<unsigned>(_warnings.size()); }
  /// From 1; null when there is no such point.
  const ContactPoint* GetContactPoint(unsigned i) const { return Get(_contacts, i); }
  const ContactPoint* GetWarningPoint(unsigned i) const { return Get(_warnings, i); }

  /// The mean depth and direction of the contact points; zero without any.
  void GetPenetrationData(double& depth, QORMathVector& direction) const;

  void SetIsInclusionCollision(bool isInclusion) { _isInclusion = isInclusion; }
  bool IsInclusionCollision() const { return _isInclusion; }

 private:
  static const ContactPoint* Get(const std::vector<ContactPoint>& points, unsigned i) {
    return i >= 1 && i <= points.size() ? &points[i - 1] : nullptr;
  }

  std::vector<ContactPoint> _contacts, _warnings;
  bool _isInclusion = false;
};
