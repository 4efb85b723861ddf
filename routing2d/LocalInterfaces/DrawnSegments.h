#pragma once

#include <algorithm>
#include <array>
#include <limits>
#include <set>
#include <tuple>
#include <vector>

#include "QORMathPoint2D.h"

namespace Poly::Routing {

/// Lines look like one when they are nearer to each other than this part of their distance.
constexpr double LeastShare = 0.25;

/// A straight piece of a connector.
struct DrawnSegment {
  int axis;
  double position;  ///< across its direction
  double from, to;
  int connector;
  int number;  ///< consecutive along the connector

  bool operator<(const DrawnSegment& other) const {
    return std::tie(position, connector, number) < std::tie(other.position, other.connector, other.number);
  }
  bool Overlaps(double low, double high) const { return from < high && low < to; }
};

/// The pieces of a connector with these corners.
inline std::vector<DrawnSegment> SegmentsOf(const std::vector<QORMathPoint2D>& line, int connector) {
  std::vector<DrawnSegment> segments;
  for (int k = 0; k + 1 < static_cast<int>(line.size()); ++k) {
    const int axis = line[k].y == line[k + 1].y ? 0 : 1;
    const auto [from, to] = std::minmax({line[k][axis], line[k + 1][axis]});
    segments.push_back({axis, line[k][1 - axis], from, to, connector, k});
  }
  return segments;
}

/// The pieces of all connectors, for searches around one of them while they still move.
class DrawnSegments {
 public:
  void Insert(const DrawnSegment& segment) { _byAxis[segment.axis].insert(segment); }
  void Erase(const DrawnSegment& segment) { _byAxis[segment.axis].erase(segment); }

  /// Visits those along this axis that lie between two coordinates, from low to high.
  template <class Visit>
  void VisitBetween(int axis, double low, double high, Visit visit) const {
    const std::set<DrawnSegment>& all = _byAxis[axis];
    constexpr int Last = std::numeric_limits<int>::max();
    for (auto other = all.upper_bound({axis, low, 0, 0, Last, Last});
         other != all.end() && other->position < high; ++other)
      visit(*other);
  }
  /// Visits those that cross or touch this one.
  template <class Visit>
  void VisitCrossing(const DrawnSegment& segment, Visit visit) const {
    const std::set<DrawnSegment>& all = _byAxis[1 - segment.axis];
    for (auto other = all.lower_bound({1 - segment.axis, segment.from, 0, 0, -1, -1});
         other != all.end() && other->position <= segment.to; ++other)
      if (other->from <= segment.position && segment.position <= other->to) visit(*other);
  }

 private:
  std::array<std::set<DrawnSegment>, 2> _byAxis;
};

}  // namespace Poly::Routing
