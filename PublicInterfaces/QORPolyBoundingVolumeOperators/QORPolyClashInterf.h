#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "QORIPolyCurveIterator.h"
#include "QORPolyInterferenceImpl.h"

/// Two objects that meet, and what is known of that: the segments in which their triangles cross, whether one
/// lies in the other, the way out, and the space that they share.
class QOR_EXPORT QORPolyClashInterf : public QORPolyInterferenceImpl {
 public:
  static constexpr InterferenceType Type = Clash;
  using Segment = std::array<QORMathPoint, 2>;
  enum InclusionStatus { NoInclusion = 0, FirstInSecond = 1, SecondInFirst = 2, PartialInclusion = 3 };
  /// Which object has to move to come free.
  enum DepthPenetrationDirection { FirstMoves = 0, SecondMoves = 1 };

  /// Walk over the segments of a record, which has to outlive it.
  class SegmentIterator {
   public:
    explicit SegmentIterator(const QORPolyClashInterf& record) : _record(&record) {}
    void Begin() { _position = 0; }
    bool End() const { return _position >= _record->_segments.size(); }
    SegmentIterator& operator++() {
      ++_position;
      return *this;
    }
    void GetSegment(QORMathPoint& start, QORMathPoint& end) const {
      start = _record->_segments[_position][0], end = _record->_segments[_position][1];
    }

   private:
    const QORPolyClashInterf* _record;
    std::size_t _position = 0;
  };

  QORPolyClashInterf(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : QORPolyInterferenceImpl(firstId, secondId, firstAccuracy, secondAccuracy) {}
  InterferenceType GetInterferenceType() const override { return Type; }
  void SwapInterferingObjects() override;

  void AddIntersectionSegment(const QORMathPoint& start, const QORMathPoint& end) {
    _segments.push_back({start, end});
  }
  /// Drops the segments; curves that were made of them stay.
  void RemoveIntersectionCurves() { _segments.clear(); }
  SegmentIterator GetSegmentIterator() const { return SegmentIterator(*this); }
  /// Returns the segments joined to polylines; null without any. They are joined once, by the first call that
  /// finds some, so only one thread at a time may ask.
  std::unique_ptr<QORIPolyCurveIterator> GetIntersectionCurve() const;
  /// Curves to give in their place; null has them joined anew.
  void SetCurveIterator(std::unique_ptr<QORIPolyCurveIterator> curves) { _curves = std::move(curves); }

  void SetIsInclusionClash(InclusionStatus status) { _inclusion = status; }
  InclusionStatus IsInclusion() const { return _inclusion; }
  bool IsInclusionClash() const { return _inclusion != NoInclusion; }

  /// How far and in which direction an object has to move, and about which point the two meet.
  void SetPenetrationData(double depth, const double direction[3], const double center[3],
                          DepthPenetrationDirection moving) {
    _depth = depth, _moving = moving;
    std::copy_n(direction, 3, _direction), std::copy_n(center, 3, _penetrationCenter);
  }
  void GetPenetrationData(double& depth, double direction[3], double center[3]) const {
    depth = _depth;
    std::copy_n(_direction, 3, direction), std::copy_n(_penetrationCenter, 3, center);
  }
  DepthPenetrationDirection GetDepthPenetrationDirection() const { return _moving; }

  /// For the builders of records: all regions in which two objects clash take the sense of their ways out
  /// from one of them, which asks for it.
  void SetReferencePenetration(const QORMathVector& direction, DepthPenetrationDirection moving) {
    _referenceDirection = direction;
    _referenceMoving = moving;
  }
  const QORMathVector& GetReferencePenetrationVector() const { return _referenceDirection; }
  DepthPenetrationDirection GetReferencePenetrationDirection() const { return _referenceMoving; }
  void AskForReferenceDirection(bool asks) { _asksForReference = asks; }
  bool IsAskingForReferenceDirection() const { return _asksForReference; }

  /// The closed surface around the space that both objects fill; null for none.
  void SetIntersection(QORIPolyMesh* mesh);
  const zul::SharedPtr<QORIPolyMesh>& GetIntersection() const { return _intersection; }
  /// -1, and the origin, when there is no such surface or it encloses nothing.
  double GetIntersectionVolume() const { return _volume; }
  const QORMathPoint& GetIntersectionCenterOfGravity() const { return _centerOfGravity; }

 private:
  std::vector<Segment> _segments;
  mutable std::unique_ptr<QORIPolyCurveIterator> _curves;
  InclusionStatus _inclusion = NoInclusion;
  double _depth = 0.0, _direction[3] = {}, _penetrationCenter[3] = {};
  DepthPenetrationDirection _moving = FirstMoves;
  QORMathVector _referenceDirection;
  DepthPenetrationDirection _referenceMoving = FirstMoves;
  bool _asksForReference = false;
  zul::SharedPtr<QORIPolyMesh> _intersection;
  double _volume = -1.0;
  QORMathPoint _centerOfGravity;
};
