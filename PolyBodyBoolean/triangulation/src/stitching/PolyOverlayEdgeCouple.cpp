// Joins two edges where they run along each other within the tolerance. First each segment of edge A meets
// the segments of edge B that are near, found in a binary tree of boxes, and leaves *candidates*: places of A
// and B that are close. Of the candidates at one vertex, the best stays. They are then sorted along A, and
// the couple is accepted only if, wherever they follow each other closely, they also progress along B without
// turning back. The Frechet distance of two curves asks for the same: both are walked without a step
// backwards.
//
// A `Place` is a segment of an edge and the parameter on it, from 0 to 1; `GetW` turns it into the length
// from the start of the edge. The first of two values always belongs to A.

#include "PolyOverlayEdgeCouple.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <tuple>

#include "PolyExceptionHR.h"
#include "PolyOverlayCurveRegularizer.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayStitchBarPair.h"
#include "QORGetEnv.h"
#include "QORMathBox.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayEdge.h"

namespace PolyOverlay {

namespace {

bool Traces(int level) {
  static const int debugLevel = QORGetEnvInteger("OverlayJoinDebug");
  return debugLevel >= level;
}

bool Refuse(const char* reason) {
  if (Traces(2)) std::fputs(reason, stdout);
  return false;
}

/// The boxes of a line's segments, and of each two, four and more of them that follow each other.
class SegmentBoxes {
 public:
  explicit SegmentBoxes(const std::vector<QORMathPoint>& line)
      : _nbLeaves(std::bit_ceil(line.size())), _boxes(2 * _nbLeaves) {
    for (std::size_t i = 1; i < line.size(); ++i)
      _boxes[_nbLeaves + i - 1] = QORMathBox(line[i - 1], line[i]);
    for (std::size_t i = _nbLeaves - 1; i > 0; --i) {
      _boxes[i] = _boxes[2 * i];
      _boxes[i].AddInside(_boxes[2 * i + 1]);
    }
  }

  /// Calls `action` for the segments near a box, in the order of the line.
  template <class Action>
  void ForEachNear(const QORMathBox& box, double distance, const Action& action, std::size_t node = 1) const {
    if (!box.IsIntersecting(_boxes[node], distance)) return;
    if (node >= _nbLeaves) return action(static_cast<int>(node - _nbLeaves));
    for (const std::size_t child : {2 * node, 2 * node + 1}) ForEachNear(box, distance, action, child);
  }

 private:
  std::size_t _nbLeaves;
  std::vector<QORMathBox> _boxes;  ///< those of node i are in 2i and 2i + 1
};

}  // namespace

bool EdgeCouple::Candidate::IsOnVertexCell(int side) const {
  return point.GetSupport(side)->cell->GetDimension() == 0;
}

EdgeCouple::Polyline::Polyline(QORPolyOverlayEdge* edge_) : edge(edge_) {
  for (const auto& [vertex, position] : GetEdgePoints(edge)) {
    lengths.push_back(positions.empty() ? 0 : lengths.back() + position.DistanceTo(positions.back()));
    vertices.push_back(vertex);
    positions.push_back(position);
  }
  isClosed = vertices.size() > 2 && MakeTipKey(edge, vertices.front()) == MakeTipKey(edge, vertices.back());
}

double EdgeCouple::Polyline::GetW(const Place& place) const {
  const double start = lengths[place.segment];
  return place.IsVertex() ? start : start + place.parameter * (lengths[place.segment + 1] - start);
}

std::optional<double> EdgeCouple::Polyline::GetStep(const Place& from, const Place& to, int& segment) const {
  for (const int direction : {1, -1}) {
    const Place &low = direction > 0 ? from : to, &high = direction > 0 ? to : from;
    const bool wraps = isClosed && high == Place() && low.segment == GetNbSegments() - 1;
    if (!wraps && high.segment != low.segment && high != Place{low.segment + 1, 0}) continue;
    segment = std::min(low.segment, GetNbSegments() - 1);
    return direction * ((wraps ? lengths.back() : GetW(high)) - GetW(low));
  }
  return std::nullopt;
}

Bar EdgeCouple::Polyline::GetBar(int segment) const {
  return Bar(edge, vertices[segment], vertices[segment + 1]);
}

EdgeCouple::EdgeCouple(QORPolyOverlayEdge* a, QORPolyOverlayEdge* b, const QORPolyBodyOverlayOptions& options)
    : _overlay(a->GetOverlay()),
      _tolerance(options.GetOverlayingTolerance()),
      _resolution(options.GetGMResolution()),
      _reclassifier(options),
      _lines{Polyline(a), Polyline(b)} {}

void EdgeCouple::Stitch() {
  if (Traces(1)) std::printf("\nPROCESS NEW COUPLE EDGES (%d, %d)\n", _lines[0].edge->id, _lines[1].edge->id);
  for (int side = 0; side < 2; ++side) _best[side].resize(_lines[side].positions.size());
  const std::vector<QORMathPoint>& a = _lines[0].positions;
  const SegmentBoxes boxesOfB(_lines[1].positions);
  for (int i = 0; i < _lines[0].GetNbSegments(); ++i) {
    if (Traces(2))
      std::printf("%d - point : (%f,%f,%f), %f\n", i, a[i].x, a[i].y, a[i].z, _lines[0].lengths[i]);
    boxesOfB.ForEachNear(QORMathBox(a[i], a[i + 1]), _tolerance, [&](int j) { FindCandidates(i, j); });
  }
  Order();
  Reduce();
  const bool isAccepted = IsAcceptable();
  if (Traces(1))
    std::fputs(isAccepted ? "STITCHING BETWEEN EDGES ACCEPTED !! You win! ... or not.\n"
                          : "STITCHING BETWEEN EDGES NOT ACCEPTED.\n",
               stdout);
  if (isAccepted) AddContacts();
}

void EdgeCouple::FindCandidates(int i, int j) {
  const QORMathPoint *const a = &_lines[0].positions[i], *const b = &_lines[1].positions[j];
  bool isDropped[2] = {false, false}, isFound = false;
  const auto add = [&](double onA, double onB) {
    AddCandidate(i, j, onA, onB);
    isFound = true;
  };
  double s, t;
  for (int end = 0; end < 2; ++end) {
    const double distances[2] = {a[end].DistanceTo(b[0]), a[end].DistanceTo(b[1])};
    const int nearer = distances[0] < distances[1] ? 0 : 1;
    if (distances[nearer] <= _tolerance) add(end, nearer);
    if (!ProjectPointOnBar(_tolerance, a[end], b[0], b[1], t)) continue;
    add(end, t);
    // The end of B beside it would get a place just beyond this one.
    if (distances[nearer] <= _tolerance) isDropped[nearer] = true;
  }
  for (int end = 0; end < 2; ++end)
    if (!isDropped[end] && ProjectPointOnBar(_tolerance, b[end], a[0], a[1], s)) add(s, end);
  if (!isFound && GetBarBarClosestParameters(_tolerance, a, b, s, t)) add(s, t);
}

void EdgeCouple::AddCandidate(int i, int j, double onA, double onB) {
  const int segments[2] = {i, j};
  const double along[2] = {onA, onB};
  Bar bars[2];
  double onKeys[2];
  for (int side = 0; side < 2; ++side) {
    bars[side] = _lines[side].GetBar(segments[side]);
    onKeys[side] =
        bars[side].vertex[0] == _lines[side].vertices[segments[side]] ? along[side] : 1 - along[side];
  }
  Candidate candidate;
  candidate.point = MakeBarContactPoint(_overlay, _reclassifier, bars, onKeys);

  for (int side = 0; side < 2; ++side) {
    const Polyline& line = _lines[side];
    const QORPolyOverlayElement* const support = candidate.point.GetSupport(side);
    Place& place = candidate.on[side];
    place = {segments[side], support->IsTip() ? 0 : along[side]};
    if (support->IsTip() && support != line.edge->GetTip(line.vertices[place.segment])) ++place.segment;
    if (line.isClosed && place.segment == line.GetNbSegments()) place.segment = 0;
  }
  candidate.distance = std::sqrt(candidate.point.GetCopointSquareDistance());
  if (Traces(3)) {
    static constexpr const char* Names[2][3] = {{"A1", "A2", "[A1-A2]"}, {"B1", "B2", "[B1-B2]"}};
    const auto name = [&](int side) { return Names[side][along[side] == 0 ? 0 : along[side] == 1 ? 1 : 2]; };
    std::printf("Project %s-%s, %f\n", name(0), name(1), candidate.distance);
  }
  if (Traces(2))
    std::printf("Add Overlay Point Candidate [%d,u:%f,v:%f,w:%f] [u:%f,v:%f]\n", i, candidate.on[0].parameter,
                static_cast<double>(candidate.on[0].segment), _lines[0].GetW(candidate.on[0]),
                candidate.on[1].parameter, static_cast<double>(candidate.on[1].segment));
  if (!candidate.on[0].IsVertex() && !candidate.on[1].IsVertex()) _points.push_back(candidate);
  for (int side = 0; side < 2; ++side)
    if (candidate.on[side].IsVertex()) Compete(candidate, side);
}

/// A vertex of the other edge goes before a place between its vertices, however close that is: if two
/// vertices at a sharp turn each lay beside the other, the sliver between them would run backwards. Otherwise
/// the closer wins.
void EdgeCouple::Compete(const Candidate& candidate, int side) {
  std::optional<Candidate>& best = _best[side][candidate.on[side].segment];
  const auto rank = [side](const Candidate& p) { return std::pair(!p.on[1 - side].IsVertex(), p.distance); };
  if (!best || rank(candidate) < rank(*best)) best = candidate;
}

void EdgeCouple::Order() {
  for (const auto& ofEdge : _best)
    for (const std::optional<Candidate>& best : ofEdge)
      if (best) _points.push_back(*best);
  std::sort(_points.begin(), _points.end(), [](const Candidate& p, const Candidate& q) {
    return std::tie(p.on[0], p.on[1]) < std::tie(q.on[0], q.on[1]);
  });
  const auto isSame = [](const Candidate& p, const Candidate& q) {
    return p.on[0] == q.on[0] && p.on[1] == q.on[1];
  };
  _points.erase(std::unique(_points.begin(), _points.end(), isSame), _points.end());
  for (const Candidate& p : _points)
    if (Traces(1) && (p.on[0].IsVertex() || p.on[1].IsVertex()))
      std::printf("Actually Insert Overlay Point [u:%f,v:%f,w:%f] - [u:%f,v:%f]\n", p.on[0].parameter,
                  static_cast<double>(p.on[0].segment), _lines[0].GetW(p.on[0]), p.on[1].parameter,
                  static_cast<double>(p.on[1].segment));

  // Points at one place of A are taken in the direction in which the others run along B.
  double progress = 0;
  int segments[2];
  for (std::size_t k = 1; k < _points.size(); ++k)
    if (_points[k - 1].on[0] != _points[k].on[0])
      progress += Follow(_points[k - 1], _points[k], segments).value_or(0);
  if (progress >= 0) return;
  for (auto first = _points.begin(); first != _points.end();) {
    const auto end =
        std::find_if(first, _points.end(), [&](const Candidate& p) { return p.on[0] != first->on[0]; });
    std::reverse(first, end);
    first = end;
  }
}

/// Of two points at one vertex, one that lies between the vertices of the other edge goes.
void EdgeCouple::Reduce() {
  std::vector<bool> isPaired[2] = {std::vector<bool>(_best[0].size()), std::vector<bool>(_best[1].size())};
  const auto joinsVertices = [](const Candidate& p) { return p.on[0].IsVertex() && p.on[1].IsVertex(); };
  for (const Candidate& p : _points)
    if (joinsVertices(p)) isPaired[0][p.on[0].segment] = isPaired[1][p.on[1].segment] = true;
  std::erase_if(_points, [&](const Candidate& p) {
    const int side = p.on[0].IsVertex() ? 0 : 1;
    return !joinsVertices(p) && p.on[side].IsVertex() && isPaired[side][p.on[side].segment];
  });
}

std::optional<double> EdgeCouple::Follow(const Candidate& from, const Candidate& to, int segments[2]) const {
  if (_lines[0].GetStep(from.on[0], to.on[0], segments[0]).value_or(-1) < 0) return std::nullopt;
  return _lines[1].GetStep(from.on[1], to.on[1], segments[1]);
}

bool EdgeCouple::IsAcceptable() const {
  if (_points.empty()) return Refuse("No points to stitch in queue\n");
  double progress = 0;  // along B, in the present run of points that follow each other closely
  bool hasStretch = false;
  int segments[2];
  for (std::size_t k = 1; k < _points.size(); ++k) {
    const std::optional<double> step = Follow(_points[k - 1], _points[k], segments);
    if (step && _points[k - 1].on[0] != _points[k].on[0] && *step * progress < 0)
      return Refuse("A point return back to the start of the stiching\n");
    progress = step ? progress + *step : 0;
    hasStretch = hasStretch || std::abs(progress) > _tolerance;
  }
  const Candidate &first = _points.front(), &last = _points.back();
  for (int side = 0; side < 2 && !hasStretch; ++side)
    if (first.IsOnVertexCell(side) && first.point.GetSupport(side) == last.point.GetSupport(side) &&
        !(first.IsOnVertexCell(1 - side) && last.IsOnVertexCell(1 - side)))
      return Refuse("First and last vertex cell are the same\n");
  if (_resolution > _lines[0].GetW(last.on[0]) - _lines[0].GetW(first.on[0]) && !_lines[0].isClosed)
    return Refuse("New stitched edge is shorter than tolerance\n");
  return true;
}

void EdgeCouple::AddContacts() {
  std::vector<QORPolyOverlayPoint*> stored;
  for (const Candidate& p : _points) {
    if (Traces(2))
      std::printf("Pop point (%d,%.3f)(%d,%.2f)\n", p.on[0].segment, p.on[0].parameter, p.on[1].segment,
                  p.on[1].parameter);
    Poly::ThrowIfFailed(_overlay.AddPoint(p.point, stored.emplace_back()));
  }
  for (std::size_t k = 0; k + !_lines[0].isClosed < _points.size(); ++k) {
    const std::size_t next = (k + 1) % _points.size();
    int segments[2];
    if (stored[k] == stored[next] || !Follow(_points[k], _points[next], segments)) continue;
    QORPolyOverlaySegment* segment = nullptr;
    Poly::ThrowIfFailed(_overlay.AddSegmentBetweenPoints(
        stored[k], stored[next], GetOrCreateBar(_overlay, _lines[0].GetBar(segments[0])),
        GetOrCreateBar(_overlay, _lines[1].GetBar(segments[1])), false, segment));
    if (!Traces(1)) continue;
    const Place *const from = _points[k].on, *const to = _points[next].on;
    std::printf("Add segment %d between %d-(%d,%.2f,%.3f)(%d,%.2f) and %d-(%d,%.2f,%.3f)(%d,%.2f)\n",
                segment ? static_cast<int>(segment->id) : -1, static_cast<int>(stored[k]->id),
                from[0].segment, from[0].parameter, _lines[0].GetW(from[0]), from[1].segment,
                from[1].parameter, static_cast<int>(stored[next]->id), to[0].segment, to[0].parameter,
                _lines[0].GetW(to[0]), to[1].segment, to[1].parameter);
  }
}

}  // namespace PolyOverlay
