#include "FindBestPair.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <tuple>

namespace {

using Place = MeasuredTree::Place;
using Group = MeasuredTree::Group;
using Element = MeasuredTree::Element;

/// Sharp bounds take time: they are worked out for pairs whose turn has come, and only when the first ones
/// have not settled the matter, as they do where bodies cross.
class Search {
  static constexpr int Patience = 200;

 public:
  Search(MeasuredTree& first, MeasuredTree& second, const MeasureGoal& goal, BestPair& best)
      : _first(first), _second(second), _goal(goal), _best(best) {}

  HRESULT Run() {
    for (const Place& a : _first.GetTop())
      for (const Place& b : _second.GetTop()) Push(a, _first.GetBox(a), b, _second.GetBox(b));
    for (int nbTurns = 0; !_turns.empty(); ++nbTurns) {
      std::pop_heap(_turns.begin(), _turns.end());
      Turn turn = _turns.back();
      _turns.pop_back();
      if (!IsPromising(turn.bound)) break;
      Pair& waiting = _pairs[turn.pair];
      if (!waiting.isSharp && nbTurns >= Patience) {
        waiting.isSharp = true;
        turn.bound = std::max(turn.bound, GetSharpBound(waiting.first, waiting.second));
        if (IsPromising(turn.bound) && !_turns.empty() && turn < _turns.front()) {
          Push(turn);
          continue;
        }
      }
      const Pair pair = waiting;
      _free.push_back(turn.pair);
      if (!IsPromising(turn.bound)) continue;
      if (pair.first.IsAtBottom() && pair.second.IsAtBottom())
        Measure(*pair.first.group, *pair.second.group);
      else if (const HRESULT result = Split(pair); FAILED(result))
        return result;
    }
    return S_OK;
  }

 private:
  struct Pair {
    Place first, second;
    bool isSharp = false;
  };
  /// When a pair's turn comes.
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

  bool IsPromising(double bound) const { return bound < _best.cost; }

  void Push(const Place& a, const QORMathBox& boxA, const Place& b, const QORMathBox& boxB) {
    const double bound = GetBound(a.group, boxA, b.group, boxB);
    if (!IsPromising(bound)) return;
    if (_free.empty()) {
      _free.push_back(static_cast<int>(_pairs.size()));
      _pairs.emplace_back();
    }
    _pairs[_free.back()] = {a, b};
    Push({bound, static_cast<float>(boxA.GetBoxCenter().DistanceTo(boxB.GetBoxCenter())), _free.back()});
    _free.pop_back();
  }
  void Push(const Turn& turn) {
    _turns.push_back(turn);
    std::push_heap(_turns.begin(), _turns.end());
  }

  double GetBound(const Group* a, const QORMathBox& boxA, const Group* b, const QORMathBox& boxB) const {
    const bool isEndlessA = a && a->IsEndless(), isEndlessB = b && b->IsEndless();
    if (!isEndlessA && !isEndlessB) return _goal.GetBound(boxA, boxB);
    if (isEndlessA && isEndlessB) return -std::numeric_limits<double>::max();
    return isEndlessA ? _goal.GetBound(a->Get(a->elements[0]), boxB)
                      : _goal.GetBound(b->Get(b->elements[0]), boxA);
  }

  /// Between two boxes, without the smallest measure along their direction.
  MeasureGoal::Ways GetWays(const QORMathBox& a, const QORMathVector& normalOfA, const QORMathBox& b,
                            const QORMathVector& normalOfB, bool useBest) const {
    const QORMathVector way = b.GetBoxCenter() - a.GetBoxCenter();
    const double radii = (a.GetDiagonal().Norm() + b.GetDiagonal().Norm()) / 2;
    const QORMathVector direction =
        _goal.GetDirection(useBest ? _best.at.second - _best.at.first : way, normalOfA, normalOfB);
    return {direction, 0, way * direction + radii, (way ^ direction).Norm() + radii};
  }
  MeasureGoal::Ways GetWays(const Place& a, const Place& b, bool useBest) const {
    return GetWays(_first.GetBox(a), _first.GetNormal(a), _second.GetBox(b), _second.GetNormal(b), useBest);
  }
  bool HasBestWay() const { return _best.isFound && _best.at.first != _best.at.second; }

  double GetSharpBound(const Place& a, const Place& b) const {
    if ((a.group && a.group->IsEndless()) || (b.group && b.group->IsEndless())) return -HUGE_VAL;
    double bound = -HUGE_VAL;
    for (const bool useBest : {false, true}) {
      if (useBest && (!HasBestWay() || !IsPromising(bound))) break;
      MeasureGoal::Ways ways = GetWays(a, b, useBest);
      ways.least = -_first.GetReach(a, ways.direction) - _second.GetReach(b, -ways.direction);
      bound = std::max(bound, _goal.GetBound(ways));
    }
    return bound;
  }

  /// Both places when they are of about the same size, else the larger one.
  HRESULT Split(const Pair& pair) {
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
      for (const Place& b : _belowSecond) Push(a, _first.GetBox(a), b, _second.GetBox(b));
    return result;
  }
  static double GetSize(const QORMathBox& box) {
    const QORMathVector diagonal = box.GetDiagonal();
    return diagonal.x + diagonal.y + diagonal.z;
  }

  /// For two lists of triangles, of which one holds a single one: seen along its normal, all that lies before
  /// it lies at least as far away as from its plane.
  double GetBound(std::span<const Element> first, const QORMathBox& boxOfFirst,
                  std::span<const Element> second, const QORMathBox& boxOfSecond) const {
    const QORMathPoint(&p)[3] = (first.size() == 1 ? first : second)[0].corners;
    const QORMathVector normal = ((p[1] - p[0]) ^ (p[2] - p[0])).Normalized();
    MeasureGoal::Ways ways = GetWays(boxOfFirst, normal, boxOfSecond, normal, false);
    const auto getReach = [](std::span<const Element> elements, const QORMathVector& v) {
      double reach = -HUGE_VAL;
      for (const Element& element : elements) reach = std::max(reach, MeasuredTree::GetReach(element, v));
      return reach;
    };
    ways.least = -getReach(first, ways.direction) - getReach(second, -ways.direction);
    return _goal.GetBound(ways);
  }

  void Measure(const Group& a, const Group& b) {
    // Most elements drop out against the other group as a whole.
    MeasureGoal::Ways ways = GetWays({nullptr, &a}, {nullptr, &b}, HasBestWay());
    const bool hasEnds = !a.IsEndless() && !b.IsEndless();
    _near.clear();
    const bool haveNormals = a.kind == MeasureGoal::Element::IsTriangle && b.kind == a.kind;
    for (const Element& element : b.elements)
      if (IsPromising(GetBound(&a, a.box, &b, element.box)) &&
          !(haveNormals && !IsPromising(GetBound(a.elements, a.box, {&element, 1}, element.box))))
        _near.push_back({&element, MeasuredTree::GetReach(element, -ways.direction)});
    _candidates.clear();
    for (const Element& first : a.elements) {
      if (!IsPromising(GetBound(&a, first.box, &b, b.box)) ||
          (haveNormals && !IsPromising(GetBound({&first, 1}, first.box, b.elements, b.box))))
        continue;
      const double reach = MeasuredTree::GetReach(first, ways.direction);
      for (const auto& [second, otherReach] : _near) {
        double bound = GetBound(&a, first.box, &b, second->box);
        if (hasEnds && IsPromising(bound))
          ways.least = -reach - otherReach, bound = std::max(bound, _goal.GetBound(ways));
        if (IsPromising(bound)) _candidates.push_back({bound, &first, second});
      }
    }
    std::sort(_candidates.begin(), _candidates.end());
    for (const Candidate& candidate : _candidates) {
      if (!IsPromising(candidate.bound)) break;
      MeasureGoal::Util::Points at;
      const double cost = _goal.GetCost(a.Get(*candidate.first), b.Get(*candidate.second), at);
      if (IsPromising(cost))
        _best = {cost,
                 at,
                 {a.attribute, a.kind, *candidate.first},
                 {b.attribute, b.kind, *candidate.second},
                 true};
    }
  }

  MeasuredTree &_first, &_second;
  const MeasureGoal& _goal;
  BestPair& _best;
  std::vector<Pair> _pairs;
  std::vector<int> _free;    ///< places in this list whose pairs are done
  std::vector<Turn> _turns;  ///< a heap
  std::vector<Place> _belowFirst, _belowSecond;
  std::vector<std::pair<const Element*, double>> _near;
  std::vector<Candidate> _candidates;
};

}  // namespace

HRESULT FindBestPair(MeasuredTree& first, MeasuredTree& second, const MeasureGoal& goal, double ceiling,
                     BestPair& best) {
  best = {};
  best.cost = std::nextafter(ceiling, std::numeric_limits<double>::infinity());
  return Search(first, second, goal, best).Run();
}
