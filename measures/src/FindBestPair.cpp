#include "FindBestPair.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

namespace {

using Place = MeasuredTree::Place;
using Group = MeasuredTree::Group;
using Element = MeasuredTree::Element;

class Search {
 public:
  Search(MeasuredTree& first, MeasuredTree& second, const MeasureGoal& goal, BestPair& best)
      : _first(first), _second(second), _goal(goal), _best(best) {}

  HRESULT Run() {
    for (const Place& a : _first.GetTop())
      for (const Place& b : _second.GetTop()) Push(a, _first.GetBox(a), b, _second.GetBox(b));
    while (!_pairs.empty()) {
      std::pop_heap(_pairs.begin(), _pairs.end());
      Pair pair = _pairs.back();
      _pairs.pop_back();
      if (!IsPromising(pair.bound)) break;
      if (!pair.isSharp) {
        // The sharper bound is worked out only for pairs that are in turn.
        pair.isSharp = true;
        pair.bound = std::max(pair.bound, GetSharpBound(pair.first, pair.second));
        if (!IsPromising(pair.bound)) continue;
        if (!_pairs.empty() && pair < _pairs.front()) {
          _pairs.push_back(pair);
          std::push_heap(_pairs.begin(), _pairs.end());
          continue;
        }
      }
      if (pair.first.IsAtBottom() && pair.second.IsAtBottom())
        Measure(*pair.first.group, *pair.second.group);
      else if (const HRESULT result = Split(pair); FAILED(result))
        return result;
    }
    return S_OK;
  }

 private:
  struct Pair {
    double bound;
    double apart;  ///< squared, between the centres: decides where boxes overlap and all bounds are equal
    int order;
    Place first, second;
    bool isSharp = false;

    /// For a heap with the best pair on top.
    bool operator<(const Pair& other) const {
      return std::tie(other.bound, other.apart, other.order) < std::tie(bound, apart, order);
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
    _pairs.push_back({bound, boxA.GetBoxCenter().SquareDistanceTo(boxB.GetBoxCenter()), _order++, a, b});
    std::push_heap(_pairs.begin(), _pairs.end());
  }

  double GetBound(const Group* a, const QORMathBox& boxA, const Group* b, const QORMathBox& boxB) const {
    const bool isEndlessA = a && a->IsEndless(), isEndlessB = b && b->IsEndless();
    if (!isEndlessA && !isEndlessB) return _goal.GetBound(boxA, boxB);
    if (isEndlessA && isEndlessB) return -std::numeric_limits<double>::max();
    return isEndlessA ? _goal.GetBound(a->Get(a->elements[0]), boxB)
                      : _goal.GetBound(b->Get(b->elements[0]), boxA);
  }

  /// What two places, or their elements, are compared along: a direction, and how far anything in them can be
  /// apart across it.
  struct Sight {
    QORMathVector direction;
    double aside;
  };
  Sight GetSight(const Place& a, const Place& b, bool useBest) const {
    const QORMathBox boxA = _first.GetBox(a), boxB = _second.GetBox(b);
    const QORMathVector way = boxB.GetBoxCenter() - boxA.GetBoxCenter();
    const QORMathVector direction = _goal.GetDirection(useBest ? _best.at.second - _best.at.first : way,
                                                       _first.GetNormal(a), _second.GetNormal(b));
    return {direction,
            (boxA.GetDiagonal().Norm() + boxB.GetDiagonal().Norm()) / 2 + (way ^ direction).Norm()};
  }
  bool HasBestWay() const { return _best.isFound && _best.at.first != _best.at.second; }

  double GetSharpBound(const Place& a, const Place& b) const {
    if ((a.group && a.group->IsEndless()) || (b.group && b.group->IsEndless())) return -HUGE_VAL;
    double bound = -HUGE_VAL;
    for (const bool useBest : {false, true}) {
      if (useBest && (!HasBestWay() || !IsPromising(bound))) break;
      const Sight sight = GetSight(a, b, useBest);
      const double least = -_first.GetReach(a, sight.direction) - _second.GetReach(b, -sight.direction);
      bound = std::max(bound, _goal.GetBound(sight.direction, least, sight.aside));
    }
    return bound;
  }

  HRESULT Split(const Pair& pair) {
    const QORMathBox boxA = _first.GetBox(pair.first), boxB = _second.GetBox(pair.second);
    const bool splitsFirst =
        pair.second.IsAtBottom() || (!pair.first.IsAtBottom() && GetSize(boxA) >= GetSize(boxB));
    _below.clear();
    if (const HRESULT result =
            splitsFirst ? _first.GetBelow(pair.first, _below) : _second.GetBelow(pair.second, _below);
        FAILED(result))
      return result;
    for (const Place& place : _below)
      if (splitsFirst)
        Push(place, _first.GetBox(place), pair.second, boxB);
      else
        Push(pair.first, boxA, place, _second.GetBox(place));
    return S_OK;
  }
  static double GetSize(const QORMathBox& box) {
    const QORMathVector diagonal = box.GetDiagonal();
    return diagonal.x + diagonal.y + diagonal.z;
  }

  void Measure(const Group& a, const Group& b) {
    // Most elements drop out against the other group as a whole.
    const Sight sight = GetSight({nullptr, &a}, {nullptr, &b}, HasBestWay());
    const bool hasSight = !a.IsEndless() && !b.IsEndless();
    _near.clear();
    for (const Element& element : b.elements)
      if (IsPromising(GetBound(&a, a.box, &b, element.box)))
        _near.push_back({&element, MeasuredTree::GetReach(element, -sight.direction)});
    _candidates.clear();
    for (const Element& first : a.elements) {
      if (!IsPromising(GetBound(&a, first.box, &b, b.box))) continue;
      const double reach = MeasuredTree::GetReach(first, sight.direction);
      for (const auto& [second, otherReach] : _near) {
        double bound = GetBound(&a, first.box, &b, second->box);
        if (hasSight && IsPromising(bound))
          bound = std::max(bound, _goal.GetBound(sight.direction, -reach - otherReach, sight.aside));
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
  int _order = 0;
  std::vector<Place> _below;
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
