#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "QORIPolyInterference.h"

class QORIPolyCurveIterator;

/// Two objects that meet, and what is known of that: the segments in which their triangles cross, whether one
/// lies in the other, the way out, and the space that they share.
class QOR_EXPORT QORPolyClashInterf : public QORIPolyInterference {
 public:
  static constexpr InterferenceType Type = Clash;
  using Segment = std::array<QORMathPoint, 2>;
  enum InclusionStatus { NoInclusion = 0, FirstInSecond = 1, SecondInFirst = 2, PartialInclusion = 3 };
  /// Which object has to move to come free.
  enum DepthPenetrationDirection { FirstMoves = 0, SecondMoves = 1 };

  QORPolyClashInterf(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : QORIPolyInterference(firstId, secondId, firstAccuracy, secondAccuracy) {}
  InterferenceType GetInterferenceType() const override { return Type; }
  void SwapInterferingObjects() override;

  void AddIntersectionSegment(const QORMathPoint& start, const QORMathPoint& end) {
    _segments.push_back({start, end});
  }
  void RemoveIntersectionCurves() { _segments.clear(); }
  std::span<const Segment> GetSegments() const { return _segments; }
  /// The segments joined to polylines; null without any.
  std::unique_ptr<QORIPolyCurveIterator> GetIntersectionCurve() const;

  void SetIsInclusionClash(InclusionStatus status) { _inclusion = status; }
  InclusionStatus IsInclusion() const { return _inclusion; }
  bool IsInclusionClash() const { return _inclusion != NoInclusion; }

  /// How far and in which direction an object has to move, and about which point the two meet.
  void SetPenetrationData(double depth, const QORMathVector& direction, const QORMathVector& center,
                          DepthPenetrationDirection moving) {
    _depth = depth, _direction = direction, _penetrationCenter = center, _moving = moving;
  }
  void GetPenetrationData(double& depth, QORMathVector& direction, QORMathVector& center) const {
    depth = _depth, direction = _direction, center = _penetrationCenter;
  }
  DepthPenetrationDirection GetDepthPenetrationDirection() const { return _moving; }

  /// The closed surface around the space that both objects fill; null for none.
  void SetIntersection(QORIPolyMesh* mesh);
  const zul::SharedPtr<QORIPolyMesh>& GetIntersection() const { return _intersection; }
  /// -1, and the origin, when there is no such surface or it encloses nothing.
  double GetIntersectionVolume() const { return _volume; }
  const QORMathPoint& GetIntersectionCenterOfGravity() const { return _centerOfGravity; }

 private:
  std::vector<Segment> _segments;
  InclusionStatus _inclusion = NoInclusion;
  double _depth = 0.0;
  QORMathVector _direction, _penetrationCenter;
  DepthPenetrationDirection _moving = FirstMoves;
  zul::SharedPtr<QORIPolyMesh> _intersection;
  double _volume = -1.0;
  QORMathPoint _centerOfGravity;
};
