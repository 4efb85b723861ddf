#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "QORIPolyInterference.h"

class QORIPolyCurveIterator;

/// Two objects that meet, and the segments in which their triangles cross.
class QOR_EXPORT QORPolyClashInterf : public QORIPolyInterference {
 public:
  using Segment = std::array<QORMathPoint, 2>;

  QORPolyClashInterf(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : QORIPolyInterference(firstId, secondId, firstAccuracy, secondAccuracy) {}
  InterferenceType GetInterferenceType() const override { return Clash; }

  void AddIntersectionSegment(const QORMathPoint& start, const QORMathPoint& end) {
    _segments.push_back({start, end});
  }
  std::span<const Segment> GetSegments() const { return _segments; }
  /// The segments joined to polylines; null without any.
  std::unique_ptr<QORIPolyCurveIterator> GetIntersectionCurve() const;

 private:
  std::vector<Segment> _segments;
};
