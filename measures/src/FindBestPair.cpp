#include "FindBestPair.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <span>
#include <tuple>
#include <utility>

using namespace Poly::Measures;

namespace {

using Place = MeasuredTree::Place;
using Content = BVHMeasureBetweenLocal_BVHContent;
using Element = Content::Element;
using Record = BVHMeasureBetweenLocal_DistanceRecord;

/// Two places, one of each tree, that wait for their turn.
struct BVHMeasureBetweenLocal_NodePair {
  Place first, second;
  bool isSharp = false;  ///< its bound has been worked out as well as it can be
};

/// Sharp bounds take time: they are worked out for pairs whose turn has come, and only when the first ones
/// have not settled the matter, as they do where bodies cross.
class Search {
  static constexpr std::size_t Patience = 200;
  /// Flat faces side by side are equally far apart everywhere, but for rounding. Places that could improve
  /// the cost by less than this part of it are not searched.
  static constexpr double Rounding = 1e-11;

 public:
  Search(MeasuredTree& first, MeasuredTree& second, const MeasureGoal& goal, Record& record,
         bool convergesOnCells)
      : _first(first), _second(second), _goal(goal), _record(record), _convergesOnCells(convergesOnCells) {}

  HRESULT Run() {
    for (const Place& a : _first.GetTop())
      for (const Place& b : _second.GetTop()) Push({a, b});
    HRESULT result = S_OK;
    for (std::size_t nbTurns = 0, nextDive = Patience; SUCCEEDED(result) && !_turns.empty(); ++nbTurns) {
      std::pop_heap(_turns.begin(), _turns.end());
      Turn turn = _turns.back();
      _turns.pop_back();
      if (!IsPromising(turn.bound)) break;
      Pair& waiting = _pairs[turn.pair];
      if (!waiting.isSharp && nbTurns >= Patience) {
        waiting.isSharp = true;
        turn.bound = std::max(turn.bound, GetSharpBound(waiting));
        if (IsPromising(turn.bound) && !_turns.empty() && turn < _turns.front()) {
          Push(turn);
          continue;
        }
      }
      const Pair pair = waiting;
      _free.push_back(turn.pair);
      if (!IsPromising(turn.bound)) continue;
      if (nbTurns >= nextDive) nextDive += nextDive / 2, result = Dive(pair);
      if (SUCCEEDED(result)) result = Expand(pair);
      for (const Pair& below : _below) Push(below);
    }
    return result;
  }

 private:
  using Pair = BVHMeasureBetweenLocal_NodePair;
  /// Decides when a pair that waits is taken up: the smaller the bound, the sooner.
  struct Turn {
    double bound;
    float apart;  ///< the centres: decides where boxes overlap and all bounds are equal
    int pair;

    /// For a heap with the best pair on top.
    bool operator<(const Turn& other) const {
      return std::tie(other.bound, other.apart, other.pair) < std::tie(bound, apart, pair);
    }
  };
  struct Candidate {
    double bound;
    const Element *first, *second;

    bool operator<(const Candidate& other) const {
      return std::tie(bound, first, second) < std::tie(other.bound, other.first, other.second);
    }
  };

  bool IsPromising(double bound) const {
    if (_convergesOnCells || !_record.HasDistance())
      return bound < _record.GetCeiling(Record::DistanceType::NoDistance);
    return bound < _record.GetCost() - Rounding * std::abs(_record.GetCost());
  }

  /// Returns the turn of a pair by the bound of its boxes alone. The pair has no place in the list yet.
  Turn GetTurn(const Pair& pair) const {
    const QORMathBox a = _first.GetBox(pair.first), b = _second.GetBox(pair.second);
    return {GetBound(pair.first.content, a, pair.second.content, b), static_cast<float>(GetWay(a, b).Norm()),
            0};
  }
  void Push(const Pair& pair) {
    Turn turn = GetTurn(pair);
    if (!IsPromising(turn.bound)) return;
    if (_free.empty()) {
      _free.push_back(static_cast<int>(_pairs.size()));
      _pairs.emplace_back();
    }
    turn.pair = _free.back();
    _free.pop_back();
    _pairs[turn.pair] = pair;
    Push(turn);
  }
  void Push(const Turn& turn) {
    _turns.push_back(turn);
    std::push_heap(_turns.begin(), _turns.end());
  }

  double GetBound(const Content* a, const QORMathBox& boxA, const Content* b, const QORMathBox& boxB) const {
    const bool isEndlessA = a && a->IsEndless(), isEndlessB = b && b->IsEndless();
    if (!isEndlessA && !isEndlessB) return _goal.BoundingVolumeToBoundingVolumeMeasure(boxA, boxB);
    if (isEndlessA && isEndlessB) return -std::numeric_limits<double>::max();
    return isEndlessA ? _goal.GetBound(a->Get(a->elements[0]), boxB)
                      : _goal.GetBound(b->Get(b->elements[0]), boxA);
  }

  /// Describes the ways between two boxes. `least`, the smallest measure along the direction, is left to the
  /// caller.
  static MeasureGoal::Ways GetWays(const QORMathBox& a, const QORMathBox& b, const QORMathVector& direction) {
    const QORMathVector way = GetWay(a, b);
    const double radii = (a.GetDiagonal().Norm() + b.GetDiagonal().Norm()) / 2;
    return {.direction = direction,
            .least = 0,
            .most = way * direction + radii,
            .aside = (way ^ direction).Norm() + radii};
  }
  static QORMathVector GetWay(const QORMathBox& a, const QORMathBox& b) {
    return b.GetBoxCenter() - a.GetBoxCenter();
  }
  QORMathVector GetBestWay() const { return _record.GetSecond().point - _record.GetFirst().point; }

  /// No one direction serves everywhere: surfaces that are close lie apart along their normals, those that
  /// are far apart along the way between them, and those beside the best pair along its way.
  double GetSharpBound(const Pair& pair) const {
    const Place &a = pair.first, &b = pair.second;
    double bound = -HUGE_VAL;
    if (a.IsEndless() || b.IsEndless()) return bound;
    const QORMathBox boxA = _first.GetBox(a), boxB = _second.GetBox(b);
    const QORMathVector way = GetWay(boxA, boxB);
    QORMathVector last;
    for (const QORMathVector& direction : {_goal.GetDirection(way, _first.GetNormal(a), _second.GetNormal(b)),
                                           _goal.GetDirection(way), _goal.GetDirection(GetBestWay())}) {
      if (direction == QORMathVector() || direction == std::exchange(last, direction)) continue;
      MeasureGoal::Ways ways = GetWays(boxA, boxB, direction);
      ways.least = -_first.GetReach(a, direction) - _second.GetReach(b, -direction);
      bound = std::max(bound, _goal.GetBound(ways));
      if (!IsPromising(bound)) break;
    }
    return bound;
  }

  /// Descends straight down along the best pairs. Where many places look alike the search spreads over all of
  /// them before it reaches any element, and only a measured pair lets it drop them.
  HRESULT Dive(Pair pair) {
    for (std::optional<Turn> best;; best.reset()) {
      if (const HRESULT result = Expand(pair); FAILED(result)) return result;
      for (const Pair& below : _below) {
        Turn turn = GetTurn(below);
        if (IsPromising(turn.bound)) turn.bound = std::max(turn.bound, GetSharpBound(below));
        if (!IsPromising(turn.bound)) continue;
        // The centres decide between bounds that differ by rounding.
        turn.bound = static_cast<float>(turn.bound);
        if (!best || *best < turn) best = turn, pair = below;
      }
      if (!best) return S_OK;
    }
  }

  /// Lists the pairs below one, or measures it when there are none. Both places are opened when they are of
  /// about the same size, else the larger one.
  HRESULT Expand(const Pair& pair) {
    _below.clear();
    if (pair.first.IsAtBottom() && pair.second.IsAtBottom()) {
      ElementToElementMeasure(*pair.first.content, *pair.second.content);
      return S_OK;
    }
    const double sizeA = GetSize(_first.GetBox(pair.first)), sizeB = GetSize(_second.GetBox(pair.second));
    const bool isDoneA = pair.first.IsAtBottom(), isDoneB = pair.second.IsAtBottom();
    _belowFirst.clear(), _belowSecond.clear();
    HRESULT result = S_OK;
    if (isDoneA || (!isDoneB && 2 * sizeA < sizeB))
      _belowFirst.push_back(pair.first);
    else
      result = _first.GetBelow(pair.first, _belowFirst);
    if (isDoneB || (!isDoneA && 2 * sizeB < sizeA))
      _belowSecond.push_back(pair.second);
    else
      result = FirstFailure(result, _second.GetBelow(pair.second, _belowSecond));
    for (const Place& a : _belowFirst)
      for (const Place& b : _belowSecond) _below.push_back({a, b});
    return result;
  }
  static double GetSize(const QORMathBox& box) {
    const QORMathVector diagonal = box.GetDiagonal();
    return diagonal.x + diagonal.y + diagonal.z;
  }

  /// Returns a lower bound for two lists of triangles, of which one holds a single triangle: all that lies
  /// before that one, seen along its normal, is at least as far from it as from its plane.
  double GetBound(std::span<const Element> first, const QORMathBox& boxOfFirst,
                  std::span<const Element> second, const QORMathBox& boxOfSecond) const {
    const QORMathPoint(&p)[3] = (first.size() == 1 ? first : second)[0].corners;
    const QORMathVector normal = ((p[1] - p[0]) ^ (p[2] - p[0])).Normalized();
    MeasureGoal::Ways ways =
        GetWays(boxOfFirst, boxOfSecond, _goal.GetDirection(GetWay(boxOfFirst, boxOfSecond), normal, normal));
    const auto getReach = [](std::span<const Element> elements, const QORMathVector& v) {
      double reach = -HUGE_VAL;
      for (const Element& element : elements) reach = std::max(reach, element.GetReach(v));
      return reach;
    };
    ways.least = -getReach(first, ways.direction) - getReach(second, -ways.direction);
    return _goal.GetBound(ways);
  }

  /// Lists the pairs of elements that may cost less than the ceiling. Most elements drop out against the
  /// other content as a whole.
  void FindCandidates(const Content& a, const Content& b, double ceiling) {
    const QORMathVector way = GetBestWay() != QORMathVector() ? GetBestWay() : GetWay(a.box, b.box);
    MeasureGoal::Ways ways =
        GetWays(a.box, b.box, _goal.GetDirection(way, a.normal.Normalized(), b.normal.Normalized()));
    const bool haveEnds = !a.IsEndless() && !b.IsEndless();
    const bool haveNormals = a.kind == Content::Kind::IsTriangle && b.kind == a.kind;
    _near.clear();
    for (const Element& second : b.elements)
      if (GetBound(&a, a.box, &b, second.box) < ceiling &&
          (!haveNormals || GetBound(a.elements, a.box, {&second, 1}, second.box) < ceiling))
        _near.push_back({&second, second.GetReach(-ways.direction)});
    _candidates.clear();
    if (_near.empty()) return;
    for (const Element& first : a.elements) {
      if (GetBound(&a, first.box, &b, b.box) >= ceiling ||
          (haveNormals && GetBound({&first, 1}, first.box, b.elements, b.box) >= ceiling))
        continue;
      const double reach = first.GetReach(ways.direction);
      for (const auto& [second, otherReach] : _near) {
        double bound = GetBound(&a, first.box, &b, second->box);
        if (haveEnds && bound < ceiling)
          ways.least = -reach - otherReach, bound = std::max(bound, _goal.GetBound(ways));
        if (bound < ceiling) _candidates.push_back({bound, &first, second});
      }
    }
  }

  void ElementToElementMeasure(const Content& a, const Content& b) {
    const Record::DistanceType type = Record::GetType(a.kind, b.kind);
    FindCandidates(a, b, _record.GetCeiling(type));
    std::sort(_candidates.begin(), _candidates.end());
    for (const auto& [bound, first, second] : _candidates) {
      const double ceiling = _record.GetCeiling(type);
      if (bound >= ceiling) break;
      MeasureGoal::Util::Points at;
      if (const double cost = _goal.GetCost(a.Get(*first), b.Get(*second), at); cost < ceiling)
        _record.Record(cost, {a.attribute, a.kind, *first, at.first},
                       {b.attribute, b.kind, *second, at.second});
    }
  }

  MeasuredTree &_first, &_second;
  const MeasureGoal& _goal;
  Record& _record;
  const bool _convergesOnCells;
  std::vector<Pair> _pairs;
  std::vector<int> _free;    ///< places in this list whose pairs are done
  std::vector<Turn> _turns;  ///< a heap
  std::vector<Pair> _below;
  std::vector<Place> _belowFirst, _belowSecond;
  std::vector<std::pair<const Element*, double>> _near;
  std::vector<Candidate> _candidates;
};

}  // namespace

HRESULT FindBestPair(MeasuredTree& first, MeasuredTree& second, const MeasureGoal& goal, Record& record,
                     bool convergesOnCells) {
  return Search(first, second, goal, record, convergesOnCells).Run();
}
