#include "FindClosestTriangles.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>
#include <vector>

#include "PolyFitBodies.h"
#include "QORIPolyMesh.h"

using namespace Poly::Clashes;

namespace {

using Record = BVHMeasureBetweenLocal_DistanceRecord;
using Node = QORBVHNodeConst;

/// Takes the pairs of nodes in the order of their bounds, until none is left that could beat the record.
class ClosestSearch {
 public:
  ClosestSearch(const PolyPlacedBody& first, const PolyPlacedBody& second, const PolyFittedPair& pair,
                Record& record)
      : _placements{first.placement, second.placement},
        _pair(pair),
        _record(record),
        _squareCeiling(record.GetCost()) {
    first.placement.ComputeInverse(_toFirst);
  }

  void Run(const Node& first, const Node& second) {
    // The first dive goes down to a pair of leaves whatever waits: its triangles keep the heap small.
    bool dives = true;
    for (std::optional<Waiting> next = Waiting{&first, &second, 0.0};
         next && next->squareBound < _squareCeiling;) {
      if (next->first->IsLeaf() && next->second->IsLeaf()) {
        MeasureLeaves(*next->first, *next->second);
        dives = false;
        next.reset();
      } else {
        next = Split(*next->first, *next->second);
      }
      if (next && (dives || _waiting.empty() || next->squareBound <= _waiting.front().squareBound)) continue;
      if (next) Push(*next);
      next = Pop();
    }
  }

 private:
  struct Waiting {
    const Node *first, *second;
    double squareBound;
    std::size_t serial = 0;

    /// For a heap with the best pair on top. Of equal ones, as where boxes overlap, that is the latest.
    bool operator<(const Waiting& other) const {
      return squareBound == other.squareBound ? serial < other.serial : squareBound > other.squareBound;
    }
  };

  void Push(Waiting pair) {
    pair.serial = ++_nbPushed;
    _waiting.push_back(pair);
    std::push_heap(_waiting.begin(), _waiting.end());
  }
  std::optional<Waiting> Pop() {
    if (_waiting.empty()) return {};
    std::pop_heap(_waiting.begin(), _waiting.end());
    const Waiting best = _waiting.back();
    _waiting.pop_back();
    return best;
  }

  /// Returns the nearest pair below these two, and lets the others wait.
  std::optional<Waiting> Split(const Node& first, const Node& second) {
    const auto getWay = [this](const Waiting& each) { return _pair.GetSquareWay(*each.first, *each.second); };
    const bool splitsFirst = _pair.SplitsFirst(first, second);
    std::optional<Waiting> best;
    for (const Node& child : (splitsFirst ? first : second).GetChildren()) {
      Waiting below{splitsFirst ? &child : &first, splitsFirst ? &second : &child, 0.0};
      below.squareBound = _pair.GetSquareGap(*below.first, *below.second, _squareCeiling);
      if (!(below.squareBound < _squareCeiling)) continue;
      if (!best) {
        best = below;
        continue;
      }
      if (below.squareBound == best->squareBound ? getWay(below) < getWay(*best)
                                                 : below.squareBound < best->squareBound)
        std::swap(below, *best);
      Push(below);
    }
    return best;
  }

  Record::Side GetTriangle(int side, const Node& leaf, int index) const {
    Record::Side found;
    found.attribute = QORPolyBVHAttribute::Get(leaf);
    found.kind = Record::Content::Kind::IsTriangle;
    found.element.number = leaf.GetTree().GetItems(leaf)[index].number;
    QORMathPoint(&corners)[3] = found.element.corners;
    found.attribute->GetOwnerFace()->GetMesh()->GetTrianglePoints(found.element.number, corners[0],
                                                                  corners[1], corners[2]);
    const QORMathTransformation* const own = found.attribute->GetParentPolyBodyAttribute()->GetPosition();
    const QORMathTransformation placement = own ? _placements[side] * *own : _placements[side];
    for (QORMathPoint& corner : corners) corner = placement * corner;
    return found;
  }

  void MeasureLeaves(const Node& first, const Node& second) {
    _pair.FindCandidates(first, second, std::sqrt(_squareCeiling), _candidates);
    std::sort(_candidates.begin(), _candidates.end(), [](const auto& a, const auto& b) {
      return std::tie(a.bound, a.first, a.second) < std::tie(b.bound, b.first, b.second);
    });
    for (const PolyFittedPair::Candidate& candidate : _candidates) {
      const double bound = std::max(candidate.bound, 0.0f);
      if (!(bound * bound < _squareCeiling)) break;
      Record::Side a = GetTriangle(0, first, candidate.first), b = GetTriangle(1, second, candidate.second);
      QORPolyMathGeoDistanceUtil::Points at;
      const double square = QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(
          a.element.corners, b.element.corners, &at);
      if (!(square < _record.GetCost())) continue;
      a.point = at.first;
      b.point = at.second;
      _record.Record(square, a, b);
      LowerCeiling();
      _pair.SetWay(_toFirst * (b.point - a.point));
    }
  }

  /// Lowers the ceiling to what would improve the record by more than rounding, since flat faces side by side
  /// are equally far apart everywhere but for that. Where the distance itself is hardly more than rounding,
  /// every improvement counts: bodies that meet have the distance 0.
  void LowerCeiling() {
    constexpr double ClearOfRounding = 1000;
    const double distance = std::sqrt(_record.GetCost()), lower = distance - 2 * _pair.GetMargin();
    _squareCeiling = distance > ClearOfRounding * _pair.GetMargin() ? lower * lower : _record.GetCost();
  }

  const QORMathTransformation _placements[2];
  QORMathTransformation _toFirst;  ///< from the frame of the record
  PolyFittedPair _pair;
  Record& _record;
  double _squareCeiling;          ///< pairs whose squared bound reaches it are dropped
  std::vector<Waiting> _waiting;  ///< a heap
  std::size_t _nbPushed = 0;
  std::vector<PolyFittedPair::Candidate> _candidates;
};

}  // namespace

bool FindClosestTriangles(const PolyPlacedBody& first, const PolyPlacedBody& second, Record& record) {
  const std::optional<PolyFittedPair> pair = FitBodies(first, second);
  if (pair) ClosestSearch(first, second, *pair, record).Run(first.root, second.root);
  return pair.has_value();
}
