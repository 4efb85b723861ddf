#pragma once

#include <vector>

#include "QORPolyInterferenceImpl.h"

/// Two objects that collide, and at which points, how deep and in which direction one has run into the other.
class QOR_EXPORT QORPolyCollisionInterf : public QORPolyInterferenceImpl {
 public:
  static constexpr InterferenceType Type = Collision;
  struct ContactPoint {
    int first, second;  ///< what meets there, one number for each object
    QORMathPoint point;
    QORMathVector direction;
    double depth;
  };

  QORPolyCollisionInterf(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : QORPolyInterferenceImpl(firstId, secondId, firstAccuracy, secondAccuracy) {}
  InterferenceType GetInterferenceType() const override { return Type; }
  /// Points move to the other object's surface.
  void SwapInterferingObjects() override;

  void AddContactPoint(const ContactPoint& point) { _contacts.push_back(point); }
  /// Warning points have no part in the penetration.
  void AddWarningPoint(const ContactPoint& point) { _warnings.push_back(point); }
  unsigned NumberOfContactPoints() const { return static_cast<unsigned>(_contacts.size()); }
  unsigned NumberOfWarningPoints() const { return static_cast<unsigned>(_warnings.size()); }
  /// From 1. E_FAIL when there is no such point; then the pointer is null and the point stays as it was.
  HRESULT GetContactPoint(unsigned i, const ContactPoint*& point) const { return Get(_contacts, i, point); }
  HRESULT GetWarningPoint(unsigned i, const ContactPoint*& point) const { return Get(_warnings, i, point); }
  HRESULT GetContactPoint(unsigned i, QORMathPoint& point) const { return Get(_contacts, i, point); }
  HRESULT GetWarningPoint(unsigned i, QORMathPoint& point) const { return Get(_warnings, i, point); }
  /// The mean depth and direction of the contact points; zero without any.
  void GetPenetrationData(double& depth, QORMathVector& direction) const;

  void SetIsInclusionCollision(bool isInclusion) { _isInclusion = isInclusion; }
  bool IsInclusionCollision() const { return _isInclusion; }

 private:
  static HRESULT Get(const std::vector<ContactPoint>& points, unsigned i, const ContactPoint*& found);
  static HRESULT Get(const std::vector<ContactPoint>& points, unsigned i, QORMathPoint& point);

  std::vector<ContactPoint> _contacts, _warnings;
  bool _isInclusion = false;
};
