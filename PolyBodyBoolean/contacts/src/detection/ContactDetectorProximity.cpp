// How the contact detector finds what lies within its tolerance.
//
// Whether two features count as close, and where, is decided on exact numbers. Those are dear, so each test
// is preceded by one in doubles, which looks along one direction for a gap that is clearly too wide.
//
// Most pairs are neighbours: one or two corners of each are known to be at the same places, and nothing else
// is close. Gaps along a few axes prove that for the whole pair.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <span>

#include "QORPolyOverlayContactDetector.h"
#include "QORPolySqDistanceMinIn.h"

namespace {

using Place = QORPolyIntersectionPoint;
using Points = std::span<const QORMathPoint>;
namespace Within = Poly::SqDistanceMin::In;

constexpr int OnCorner(int k) { return 1 << k | 1 << (k + 2) % 3; }
constexpr int OnEdge(int k) { return 1 << k; }
constexpr int Inside = 0;

/// The place with the edge bits `own` on side s and `other` on the other side.
Place MakePlace(int s, int own, int other) {
  return {static_cast<std::uint8_t>(s == 0 ? own | other << 3 : other | own << 3)};
}

bool Precedes(const QORMathPoint& a, const QORMathPoint& b) {
  return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z);
}

/// Returns true if the shadows of the two sets on the axis are more than `reach` apart. The axis may have any
/// length, and need not be accurate: every direction gives a lower bound of the distance.
bool AreApartAlong(const QORMathVector& axis, Points first, Points second, double reach) {
  constexpr double Far = std::numeric_limits<double>::max();
  double low[2] = {0, Far}, high[2] = {0, -Far};
  for (const int s : {0, 1})
    for (const QORMathPoint& point : s == 0 ? first.subspan(1) : second) {
      const double shadow = (point - first[0]) * axis;
      low[s] = std::min(low[s], shadow);
      high[s] = std::max(high[s], shadow);
    }
  const double gap = std::max(low[1] - high[0], low[0] - high[1]);
  return gap > 0 && gap * gap > reach * reach * axis.SquareNorm();
}

/// The corners of two elements, seen along an axis of any length.
class AxisView {
 public:
  AxisView() = default;
  AxisView(const QORMathVector& axis, const Points corners[2], double reach)
      : _squareReach(reach * reach * axis.SquareNorm()) {
    for (const int s : {0, 1})
      for (std::size_t k = 0; k < corners[s].size(); ++k)
        _shadows[s][k] = (corners[s][k] - corners[0][0]) * axis;
  }

  /// Returns true if the corners of the first element whose bits are set, and all between them, are further
  /// than the reach from those of the second one.
  bool AreApart(int first, int second) const {
    constexpr double Far = std::numeric_limits<double>::max();
    double low[2] = {Far, Far}, high[2] = {-Far, -Far};
    for (const int s : {0, 1})
      for (int k = 0; k < 3; ++k) {
        if (!((s == 0 ? first : second) >> k & 1)) continue;
        low[s] = std::min(low[s], _shadows[s][k]);
        high[s] = std::max(high[s], _shadows[s][k]);
      }
    const double gap = std::max(low[1] - high[0], low[0] - high[1]);
    return gap > 0 && gap * gap > _squareReach;
  }

 private:
  double _shadows[2][3] = {}, _squareReach = 0;
};

/// Returns true if two elements are clearly out of reach of each other but for features that meet in common
/// corners. Of each common corner, any other two features lack the copy of the first or of the second
/// element: for each such choice, one view must tell what is left apart. `all` has a bit for each corner.
bool AreApartBesides(std::span<const PolyOverlay::ContactPointRecord> commonCorners, const int (&all)[2],
                     std::span<const AxisView> views) {
  const unsigned nbChoices = 1u << commonCorners.size();
  for (unsigned choice = 0; choice < nbChoices; ++choice) {
    int left[2] = {all[0], all[1]};
    for (std::size_t i = 0; i < commonCorners.size(); ++i) {
      const int s = choice >> i & 1;
      left[s] &= ~(1 << commonCorners[i].place.GetNumber(s));
    }
    const auto separates = [&](const AxisView& view) { return view.AreApart(left[0], left[1]); };
    if (left[0] && left[1] && std::none_of(views.begin(), views.end(), separates)) return false;
  }
  return true;
}

}  // namespace

/// An edge from its greater end to its smaller one, so that both triangles beside it compute the same
/// numbers.
struct QORPolyOverlayContactDetector::Edge {
  QORMathPoint ends[2];
  bool isReversed;  ///< against the element's own order

  QORMathVector GetDirection() const { return ends[1] - ends[0]; }
  QORMathPoint At(double t) const { return ends[0] + GetDirection() * t; }
  void WriteWeights(double t, double weights[3]) const {
    weights[isReversed] = 1 - t;
    weights[!isReversed] = t;
  }
};

QORPolyOverlayContactDetector::Edge QORPolyOverlayContactDetector::GetEdge(int s, int k) const {
  const QORMathPoint &from = _sides[s].positions[k], &to = _sides[s].positions[(k + 1) % 3];
  return Precedes(from, to) ? Edge{{to, from}, true} : Edge{{from, to}, false};
}

void QORPolyOverlayContactDetector::FindNearFeatures() {
  const Points corners[2] = {Points(_sides[0].positions, _sides[0].nbVertices),
                             Points(_sides[1].positions, _sides[1].nbVertices)};
  constexpr double RoundingShare = 1e-14;
  double squareExtent = 0;
  for (const Points& side : corners)
    for (const QORMathPoint& corner : side)
      squareExtent = std::max(squareExtent, corner.SquareDistanceTo(corners[0][0]));
  _reach = _tolerance + RoundingShare * (_tolerance + std::sqrt(squareExtent));

  const int all[2] = {(1 << corners[0].size()) - 1, (1 << corners[1].size()) - 1};
  std::array<AxisView, 8> views;
  std::size_t nbViews = 0;
  const auto areApartAlong = [&](const QORMathVector& axis) {
    return (views[nbViews++] = {axis, corners, _reach}).AreApart(all[0], all[1]);
  };
  for (const int s : {1, 0}) {
    if (corners[s].size() < 3) continue;
    _normals[s] = (corners[s][1] - corners[s][0]) ^ (corners[s][2] - corners[s][0]);
    if (areApartAlong(_normals[s])) return;
    for (int k = 0; k < 3; ++k)
      if (areApartAlong(_normals[s] ^ (corners[s][(k + 1) % 3] - corners[s][k]))) return;
  }

  const auto nbCorners = [this](int s) { return _sides[s].nbVertices; };
  const auto nbEdges = [&](int s) { return nbCorners(s) * (nbCorners(s) - 1) / 2; };
  for (int i = 0; i < nbCorners(0); ++i)
    for (int j = 0; j < nbCorners(1); ++j) TestCorners(i, j);
  constexpr std::size_t MostCommonCorners = 3;
  if (!_points.empty() && _points.size() <= MostCommonCorners &&
      AreApartBesides(_points, all, {views.data(), nbViews}))
    return;
  for (const int s : {0, 1})
    for (int corner = 0; corner < nbCorners(s); ++corner)
      for (int edge = 0; edge < nbEdges(1 - s); ++edge) TestCornerAndEdge(s, corner, edge);
  for (const int s : {0, 1})
    for (int corner = 0; corner < nbCorners(s) && nbCorners(1 - s) == 3; ++corner)
      TestCornerAndTriangle(s, corner);
  for (int i = 0; i < nbEdges(0); ++i)
    for (int j = 0; j < nbEdges(1); ++j) TestEdges(i, j);
  for (const int s : {0, 1})
    for (int edge = 0; edge < nbEdges(s) && nbCorners(1 - s) == 3; ++edge) TestEdgeAndTriangle(s, edge);
}

/// Returns true if two features need no test: a point on them or on their borders has been found, or the
/// overlay has one for them, which is then taken.
bool QORPolyOverlayContactDetector::IsSettled(Place place) {
  for (const PolyOverlay::ContactPointRecord& point : _points)
    if ((point.place.code & place.code) == place.code) return true;
  return AddKnownPoint(place);
}

void QORPolyOverlayContactDetector::TestCorners(int first, int second) {
  const Place place = MakePlace(0, OnCorner(first), OnCorner(second));
  if (AddKnownPoint(place) || SkipVertexProximity) return;
  const QORMathPoint &a = _sides[0].positions[first], &b = _sides[1].positions[second];
  const double weights[2][3] = {};
  if (a.SquareDistanceTo(b) <= _tolerance * _tolerance)
    _points.emplace_back(place, weights, Precedes(a, b) ? a : b);
}

void QORPolyOverlayContactDetector::TestCornerAndEdge(int s, int corner, int k) {
  const Place place = MakePlace(s, OnCorner(corner), OnEdge(k));
  if (IsSettled(place)) return;
  const QORMathPoint& point = _sides[s].positions[corner];
  const Edge edge = GetEdge(1 - s, k);
  const QORMathVector along = edge.GetDirection();
  if (AreApartAlong(along ^ (along ^ (point - edge.ends[0])), edge.ends, {&point, 1}, _reach)) return;

  double square = 0, t = 0, weights[2][3] = {};
  if (!Within::PointSegment(_arithmetic, point, edge.ends[0], edge.ends[1], square, t)) return;
  edge.WriteWeights(t, weights[1 - s]);
  if (square <= _tolerance * _tolerance) _points.emplace_back(place, weights, point);
}

void QORPolyOverlayContactDetector::TestCornerAndTriangle(int s, int corner) {
  const Place place = MakePlace(s, OnCorner(corner), Inside);
  if (IsSettled(place)) return;
  const QORMathPoint& point = _sides[s].positions[corner];
  const auto& triangle = _sides[1 - s].positions;
  if (AreApartAlong(_normals[1 - s], triangle, {&point, 1}, _reach)) return;

  double square = 0, weights[2][3] = {};
  double* const w = weights[1 - s];
  if (Within::PointTriangle(_arithmetic, point, triangle[0], triangle[1], triangle[2], square, w[0], w[1],
                            w[2], _tolerance * _tolerance))
    _points.emplace_back(place, weights, point);
}

void QORPolyOverlayContactDetector::TestEdges(int first, int second) {
  const Place place = MakePlace(0, OnEdge(first), OnEdge(second));
  if (IsSettled(place)) return;
  const Edge a = GetEdge(0, first), b = GetEdge(1, second);
  const QORMathVector along = a.GetDirection();
  if (AreApartAlong(along ^ b.GetDirection(), a.ends, b.ends, _reach) ||
      AreApartAlong(along ^ (along ^ (b.ends[0] - a.ends[0])), a.ends, b.ends, _reach))
    return;

  double square = 0, onA = 0, onB = 0, weights[2][3] = {};
  if (!Within::SegmentSegment(_arithmetic, a.ends[0], a.ends[1], b.ends[0], b.ends[1], square, onA, onB) ||
      square > _tolerance * _tolerance)
    return;
  a.WriteWeights(onA, weights[0]);
  b.WriteWeights(onB, weights[1]);
  const QORMathPoint p = a.At(onA), q = b.At(onB);
  _points.emplace_back(place, weights, QORMathPoint((p.x + q.x) / 2, (p.y + q.y) / 2, (p.z + q.z) / 2));
}

void QORPolyOverlayContactDetector::TestEdgeAndTriangle(int s, int k) {
  const Place place = MakePlace(s, OnEdge(k), Inside);
  if (IsSettled(place)) return;
  const Edge edge = GetEdge(s, k);
  const auto& triangle = _sides[1 - s].positions;
  const auto heightOf = [&](const QORMathPoint& end) {
    return _arithmetic.Orientation3D(triangle[0], triangle[1], triangle[2], end);
  };
  const int heights[2] = {heightOf(edge.ends[0]), heightOf(edge.ends[1])};
  if (heights[0] == heights[1] || (_crossesStrictly && heights[0] * heights[1] == 0)) return;
  const int rise = heights[1] > heights[0] ? 1 : -1;
  for (int i = 0; i < 3; ++i) {
    const int turn =
        rise * _arithmetic.Orientation3D(edge.ends[0], triangle[i], triangle[(i + 1) % 3], edge.ends[1]);
    if (turn < 0 || (turn == 0 && _crossesStrictly)) return;
  }

  double t = 0, weights[2][3] = {};
  double* const w = weights[1 - s];
  if (!Within::SegmentTriangle(_arithmetic, edge.ends[0], edge.ends[1], triangle[0], triangle[1], triangle[2],
                               t, w[0], w[1], w[2]))
    return;
  edge.WriteWeights(t, weights[s]);
  _points.emplace_back(place, weights, GetNearestPosition(place));
}
