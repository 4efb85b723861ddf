#include "FindBestPair.h"

#include <algorithm>
#include <cmath>
#include <limits>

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
      const Pair pair = _pairs.back();
      _pairs.pop_back();
      if (!IsPromising(pair.bound)) break;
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
    int order;  ///< of equal bounds the newest pair comes first: it lies deepest
    Place first, second;

    /// For a heap with the best pair on top.
    bool operator<(const Pair& other) const {
      return bound != other.bound ? bound > other.bound : order < other.order;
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
    _pairs.push_back({bound, _order++, a, b});
    std::push_heap(_pairs.begin(), _pairs.end());
  }

  double GetBound(const Group* a, const QORMathBox& boxA, const Group* b, const QORMathBox& boxB) const {
    const bool isEndlessA = a && a->IsEndless(), isEndlessB = b && b->IsEndless();
    if (!isEndlessA && !isEndlessB) return _goal.GetBound(boxA, boxB);
    if (isEndlessA && isEndlessB) return -std::numeric_limits<double>::max();
    return isEndlessA ? _goal.GetBound(a->Get(a->elements[0]), boxB)
                      : _goal.GetBound(b->Get(b->elements[0]), boxA);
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
    _near.clear();
    for (const Element& element : b.elements)
      if (IsPromising(GetBound(&a, a.box, &b, element.box))) _near.push_back(&element);
    _candidates.clear();
    for (const Element& first : a.elements) {
      if (!IsPromising(GetBound(&a, first.box, &b, b.box))) continue;
      for (const Element* const second : _near)
        if (const double bound = GetBound(&a, first.box, &b, second->box); IsPromising(bound))
          _candidates.push_back({bound, &first, second});
    }
    std::sort(_candidates.begin(), _candidates.end());
    for (const Candidate& candidate : _candidates) {
      if (!IsPromising(candidate.bound)) break;
      MeasureGoal::Util::Points at;
      const double cost = _goal.GetCost(a.Get(*candidate.first), b.Get(*candidate.second), at);
      if (IsPromising(cost))
        _best = {cost, at, {a.attribute, a.kind, *candidate.first}, {b.attribute, b.kind, *candidate.second}};
    }
  }

  MeasuredTree &_first, &_second;
  const MeasureGoal& _goal;
  BestPair& _best;
  std::vector<Pair> _pairs;
  int _order = 0;
  std::vector<Place> _below;
  std::vector<const Element*> _near;
  std::vector<Candidate> _candidates;
};

}  // namespace

HRESULT FindBestPair(MeasuredTree& first, MeasuredTree& second, const MeasureGoal& goal, double ceiling,
                     BestPair& best) {
  best = {};
  best.cost = std::nextafter(ceiling, std::numeric_limits<double>::infinity());
  return Search(first, second, goal, best).Run();
}
