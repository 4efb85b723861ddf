/*
 * Rounds chains of gap segments, whose ends are given as corner weights in one triangle on each of
 * two sheets, so that ends, bends and crossings lying close together share one place.
 * RoundGapChains first snaps the ends, then records where lines in the same triangle cross, and
 * last cuts the segments at the known places they pass. These steps share one GapPlaces, which
 * remembers what was snapped before, so the result depends on the order in which places arrive.
 */
#include "PolyOverlayGapChains.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "PolyOverlayKeyQueries.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

/// The places at which chains start, end, bend or meet.
class GapPlaces {
 public:
  GapPlaces(const QORPolyBodyOverlay& overlay, double distance) : _overlay(overlay), _distance(distance) {}

  /// Returns the known place within the distance, else makes this one known, moved onto a side or into a
  /// corner that is so near.
  Place Snap(const Triangle& triangle, const Place& place) {
    Chart& chart = GetChart(triangle);
    const QORMathPoint position = chart.GetPosition(place);
    // Corners are tried before sides and sides before the inside, so a place near several of them
    // takes the one that most triangles can share.
    for (int i = 0; i < 3; ++i)
      if (position.DistanceTo(chart.corners[i]) <= _distance) return GetCorner(i);
    int side = 0;
    // A weight times the height over its side is the distance from that side: weight 0.02 with
    // height 5 lies 0.1 away. Weights alone would not compare, as the heights differ.
    for (int i = 1; i < 3; ++i)
      if (place[i] * chart.heights[i] < place[side] * chart.heights[side]) side = i;
    if (place[side] * chart.heights[side] <= _distance) return SnapToSide(chart, side, place);

    // A move by the distance changes the first weight by at most this much, so places outside the
    // range need no test. Distance 0.1 and height 10 give 0.01.
    const double reach = _distance / chart.heights[0];
    const Place* nearest = nullptr;
    double shortest = _distance;
    for (auto known = chart.inside.lower_bound(place[0] - reach);
         known != chart.inside.end() && known->first <= place[0] + reach; ++known)
      if (const double length = chart.GetPosition(known->second).DistanceTo(position); length <= shortest) {
        shortest = length;
        nearest = &known->second;
      }
    return nearest ? *nearest : chart.inside.emplace(place[0], place)->second;
  }

  /// The part of the way from one place to another that the distance makes up.
  double GetShare(const Triangle& triangle, const Place& from, const Place& to) {
    const Chart& chart = GetChart(triangle);
    return _distance / chart.GetPosition(from).DistanceTo(chart.GetPosition(to));
  }

  /// Finds the places that the way from one place to another passes within the distance, and how far along it
  /// they lie.
  void FindOnWay(const Triangle& triangle, const Place& from, const Place& to,
                 std::vector<std::pair<double, Place>>& found) {
    // The projection below would divide by zero for a way without length.
    if (from == to) return;
    const Chart& chart = GetChart(triangle);
    const QORMathPoint start = chart.GetPosition(from);
    const QORMathVector way = chart.GetPosition(to) - start;
    const auto test = [&](const Place& place) {
      if (place == from || place == to) return;
      const QORMathVector offset = chart.GetPosition(place) - start;
      // This is 0 at the start of the way and 1 at its end. Sideways the limit is half the
      // distance, narrower than the one for snapping.
      const double along = offset * way / way.SquareNorm();
      if (along > 0 && along < 1 && (offset - way * along).Norm() <= _distance / 2)
        found.emplace_back(along, place);
    };
    // A place near the way has weights near those that occur on it.
    const auto getRange = [&](int corner) {
      const double reach = _distance / chart.heights[corner];
      return std::pair(std::min(from[corner], to[corner]) - reach,
                       std::max(from[corner], to[corner]) + reach);
    };
    for (int i = 0; i < 3; ++i) {
      test(GetCorner(i));
      const auto known = _onBars.find(chart.GetBar(i));
      if (known == _onBars.end()) continue;
      // The number stored for a bar is the weight of the side's second end, so the range must come
      // from that corner.
      const auto [low, high] = getRange(chart.GetSide(i).second);
      for (auto along = known->second.lower_bound(low); along != known->second.end() && *along <= high;
           ++along)
        test(chart.GetOnSide(i, *along));
    }
    const auto [low, high] = getRange(0);
    for (auto known = chart.inside.lower_bound(low); known != chart.inside.end() && known->first <= high;
         ++known)
      test(known->second);
  }

 private:
  struct Chart {
    Tip tips[3];
    QORMathPoint corners[3];
    double heights[3];                    ///< over the side opposite to each corner
    std::multimap<double, Place> inside;  ///< by the first weight

    QORMathPoint GetPosition(const Place& place) const {
      return corners[0] + ((corners[1] - corners[0]) * place[1] + (corners[2] - corners[0]) * place[2]);
    }
    /// The ends of the side opposite to a corner, the one with the smaller key first.
    std::pair<int, int> GetSide(int corner) const {
      const int a = (corner + 1) % 3, b = (corner + 2) % 3;
      // Ordering by key gives all triangles on a bar the same direction, so that a number in
      // _onBars means the same point for each of them.
      return tips[a] < tips[b] ? std::pair(a, b) : std::pair(b, a);
    }
    std::pair<Tip, Tip> GetBar(int corner) const {
      const auto [a, b] = GetSide(corner);
      return {tips[a], tips[b]};
    }
    Place GetOnSide(int corner, double along) const {
      const auto [a, b] = GetSide(corner);
      Place place{};
      place[a] = 1 - along;
      place[b] = along;
      return place;
    }
  };

  static Place GetCorner(int corner) {
    Place place{};
    place[corner] = 1;
    return place;
  }

  Chart& GetChart(const Triangle& triangle) {
    const auto [entry, isNew] = _charts.try_emplace(triangle);
    Chart& chart = entry->second;
    if (!isNew) return chart;
    GetTriangleTipHandles(_overlay, triangle, chart.tips);
    GetTrianglePositions(_overlay, triangle, chart.corners);
    // This is twice the area of the triangle; divided by the length of a side it gives the height
    // over that side.
    const double area =
        ((chart.corners[1] - chart.corners[0]) ^ (chart.corners[2] - chart.corners[0])).Norm();
    for (int i = 0; i < 3; ++i)
      chart.heights[i] = area / chart.corners[(i + 1) % 3].DistanceTo(chart.corners[(i + 2) % 3]);
    return chart;
  }

  Place SnapToSide(const Chart& chart, int side, const Place& place) {
    const auto [a, b] = chart.GetSide(side);
    const double length = chart.corners[a].DistanceTo(chart.corners[b]), reach = _distance / length;
    // Dropping the small third weight moves the place onto the side, along the line from the
    // opposite corner: 0.02, 0.49 and 0.49 give 0.5.
    const double along = place[b] / (place[a] + place[b]);
    if (along <= reach) return GetCorner(a);
    if (along >= 1 - reach) return GetCorner(b);
    std::set<double>& known = _onBars[chart.GetBar(side)];
    const auto next = known.lower_bound(along);
    // The values 2 and -1 lie more than 1 away from `along`. Having passed both corner tests, the
    // reach is below one half, so neither can be taken for a known place.
    const double after = next == known.end() ? 2 : *next,
                 before = next == known.begin() ? -1 : *std::prev(next);
    const double nearest = after - along < along - before ? after : before;
    if (std::abs(nearest - along) <= reach) return chart.GetOnSide(side, nearest);
    known.insert(along);
    return chart.GetOnSide(side, along);
  }

  const QORPolyBodyOverlay& _overlay;
  const double _distance;
  std::map<Triangle, Chart> _charts;
  std::map<std::pair<Tip, Tip>, std::set<double>> _onBars;  ///< how far along the bar
};

Place Interpolate(const Place& from, const Place& to, double along) {
  Place place;
  for (int i = 0; i < 3; ++i) place[i] = from[i] + (to[i] - from[i]) * along;
  return place;
}

/// A line of a chain on one sheet.
struct Line {
  Place from, to;

  double GetLow() const { return std::min(from[0], to[0]); }
  double GetHigh() const { return std::max(from[0], to[0]); }
};

/// How far along one line lies its crossing with another one, if they cross between their ends.
bool Cross(const Line& a, const Line& b, double& along) {
  // The first two weights serve as plane coordinates. They distort lengths but keep lines straight
  // and ratios along them, so crossings come out as in space.
  const auto turn = [](const Place& p, const Place& q, const Place& r) {
    return (q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]);
  };
  const double start = turn(b.from, b.to, a.from), end = turn(b.from, b.to, a.to);
  // The ends must lie strictly on opposite sides, both ways round, so lines that only touch, share
  // an end or run parallel do not cross.
  if (start * end >= 0 || turn(a.from, a.to, b.from) * turn(a.from, a.to, b.to) >= 0) return false;
  // The turn changes evenly along the line: 3 at its start and -1 at its end put the crossing at
  // 0.75.
  along = start / (start - end);
  return true;
}

// Snap is called for what it records, not for its result: a crossing becomes a known place unless
// one is near, and SplitAtPlaces looks these places up later.
void AddCrossings(std::map<Triangle, std::vector<Line>>& lines, GapPlaces& places) {
  for (auto& [triangle, own] : lines) {
    std::sort(own.begin(), own.end(), [](const Line& a, const Line& b) { return a.GetLow() < b.GetLow(); });
    for (std::size_t i = 0; i < own.size(); ++i)
      for (std::size_t j = i + 1; j < own.size() && own[j].GetLow() <= own[i].GetHigh(); ++j)
        if (double along = 0; Cross(own[i], own[j], along))
          places.Snap(triangle, Interpolate(own[i].from, own[i].to, along));
  }
}

/// A place that only one sheet has there is no reason for a new one on the other.
void SplitAtPlaces(const GapSegment& segment, GapPlaces& places, GapChain& pieces) {
  std::vector<std::pair<double, Place>> found[2];
  // The longer of the two lines has the smaller share, so the stricter tolerance decides which
  // places of the sheets are paired.
  double sameShare = 1;
  for (const int sheet : {0, 1}) {
    const Place &from = segment.ends[0][sheet], &to = segment.ends[1][sheet];
    places.FindOnWay(segment.triangles[sheet], from, to, found[sheet]);
    std::sort(found[sheet].begin(), found[sheet].end());
    found[sheet].emplace_back(1, to);
    if (from != to) sameShare = std::min(sameShare, places.GetShare(segment.triangles[sheet], from, to));
  }
  GapSegment piece = segment;
  // Merges both lists by how far along their places lie. The sheet that is behind advances, and
  // the other one with it if it is no more than sameShare ahead; otherwise that one waits. At 0.5
  // and 0.52 with a share of 0.05 both advance in one piece, at 0.3 and 1 the first goes alone. A
  // finished list counts as 2 and stays put. At least one sheet advances in each round, so the
  // loop ends.
  for (std::size_t next[2] = {0, 0}; next[0] < found[0].size() || next[1] < found[1].size();) {
    double along[2];
    for (const int sheet : {0, 1})
      along[sheet] = next[sheet] < found[sheet].size() ? found[sheet][next[sheet]].first : 2;
    for (const int sheet : {0, 1})
      if (along[sheet] <= along[1 - sheet] + sameShare && along[sheet] <= 1)
        piece.ends[1][sheet] = found[sheet][next[sheet]++].second;
      else
        piece.ends[1][sheet] = piece.ends[0][sheet];
    // A piece that stands still on both sheets is dropped, but one that moves on a single sheet is
    // kept.
    if (piece.ends[0][0] != piece.ends[1][0] || piece.ends[0][1] != piece.ends[1][1]) pieces.push_back(piece);
    for (const int sheet : {0, 1}) piece.ends[0][sheet] = piece.ends[1][sheet];
  }
}

}  // namespace

QORMathPoint GetPosition(const QORPolyBodyOverlay& overlay, const Triangle& triangle, const Place& place) {
  QORMathPoint corners[3];
  GetTrianglePositions(overlay, triangle, corners);
  return corners[0] + ((corners[1] - corners[0]) * place[1] + (corners[2] - corners[0]) * place[2]);
}

void RoundGapChains(const QORPolyBodyOverlay& overlay, double distance, std::vector<GapChain>& chains) {
  GapPlaces places(overlay, distance);
  // The ends of all chains must be known before any segment is cut, since a later chain may bring
  // a place that an earlier one passes.
  for (GapChain& chain : chains)
    for (GapSegment& segment : chain)
      for (auto& end : segment.ends)
        for (const int sheet : {0, 1}) end[sheet] = places.Snap(segment.triangles[sheet], end[sheet]);

  std::map<Triangle, std::vector<Line>> lines;
  for (const GapChain& chain : chains)
    for (const GapSegment& segment : chain)
      for (const int sheet : {0, 1})
        if (segment.ends[0][sheet] != segment.ends[1][sheet])
          lines[segment.triangles[sheet]].push_back({segment.ends[0][sheet], segment.ends[1][sheet]});
  AddCrossings(lines, places);
  for (GapChain& chain : chains) {
    GapChain pieces;
    for (const GapSegment& segment : chain) SplitAtPlaces(segment, places, pieces);
    chain = std::move(pieces);
  }
  std::erase_if(chains, [](const GapChain& chain) { return chain.empty(); });
}

}  // namespace PolyOverlay
