#pragma once

#include <memory>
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

  /// Null is ignored.
  void AddContactPoint(std::unique_ptr<ContactPoint> point) { Add(std::move(point), _contacts); }
  /// Warning points have no part in the penetration. Null is ignored.
  void AddWarningPoint(std::unique_ptr<ContactPoint> point) { Add(std::move(point), _warnings); }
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
  using Points = std::vector<std::unique_ptr<ContactPoint>>;

  static void Add(std::unique_ptr<ContactPoint> point, Points& points) {
    if (point) points.push_back(std::move(point));
  }
  static HRESULT Get(const Points& points, unsigned i, const ContactPoint*& found);
  static HRESULT Get(const Points& points, unsigned i, QORMathPoint& point);

  Points _contacts, _warnings;
  bool _isInclusion = false;
};
