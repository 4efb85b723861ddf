// How the curves that a boolean keeps are closed after the vote on their segments.
//
// A segment with the multiplicity m carries m units from its begin to its end. Where more units arrive at a
// point than leave it, the surplus is led to a point that lacks some, along the segments whose change costs
// least.
#include <algorithm>
#include <cstdlib>
#include <queue>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyMap.h"
#include "PolyOverlayBooleanRulesClassifier.h"
#include "PolyOverlayRecords.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

class CurveCompletion {
 public:
  /// What it costs to change the multiplicity of a segment by 1.
  using Cost = Poly::FunctionRef<double(const QORPolyOverlaySegment*)>;

  CurveCompletion(QORPolyBodyOverlay& overlay, Cost cost, double mostCost)
      : _cost(cost), _mostCost(mostCost) {
    for (const QORPolyOverlaySegment* segment : overlay.Segments()) {
      Change(segment->begin, -segment->multiplicity);
      Change(segment->end, segment->multiplicity);
    }
    for (QORPolyOverlayPoint* point : overlay.Points())
      if (GetSurplus(point) > 0) _sources.push_back(point);
  }

  void Run() {
    for (QORPolyOverlayPoint* source : _sources)
      while (GetSurplus(source) > 0 && LeadAway(source)) {
      }
  }

 private:
  struct Arrival {
    double cost;
    QORPolyOverlayPoint* point;
    QORPolyOverlaySegment* along;
    bool operator<(const Arrival& other) const {
      return cost != other.cost ? cost > other.cost : point->id > other.point->id;
    }
  };

  int& Surplus(const QORPolyOverlayPoint* point) {
    if (point->id >= _surplus.size()) _surplus.resize(2 * point->id + 1);
    return _surplus[point->id];
  }
  int GetSurplus(const QORPolyOverlayPoint* point) { return Surplus(point); }
  void Change(const QORPolyOverlayPoint* point, int by) { Surplus(point) += by; }

  /// The cheapest way first. Returns false if none is cheap enough.
  bool LeadAway(QORPolyOverlayPoint* source) {
    Poly::Map<const QORPolyOverlayPoint*, QORPolyOverlaySegment*> reachedAlong;
    std::priority_queue<Arrival> open;
    open.push({0, source, nullptr});
    while (!open.empty()) {
      const Arrival arrival = open.top();
      open.pop();
      if (reachedAlong.Find(arrival.point)) continue;
      reachedAlong.Update(arrival.point, arrival.along);
      if (GetSurplus(arrival.point) < 0) {
        QORPolyOverlayPoint* point = arrival.point;
        Change(point, 1);
        while (QORPolyOverlaySegment* along = *reachedAlong.Find(point)) {
          along->SetMultiplicity(along->multiplicity + (along->end == point ? 1 : -1));
          point = along->GetOtherPoint(point);
        }
        Change(source, -1);
        return true;
      }
      for (QORPolyOverlaySegment* segment : SegmentsAround(arrival.point)) {
        const int changed = segment->multiplicity + (segment->begin == arrival.point ? 1 : -1);
        QORPolyOverlayPoint* const next = segment->GetOtherPoint(arrival.point);
        if (std::abs(changed) > 1 || reachedAlong.Find(next)) continue;
        if (const double cost = arrival.cost + _cost(segment); cost <= _mostCost)
          open.push({cost, next, segment});
      }
    }
    return false;
  }

  Cost _cost;
  double _mostCost;
  std::vector<int> _surplus;  ///< by the number of the point
  std::vector<QORPolyOverlayPoint*> _sources;
};

}  // namespace

void BooleanRulesClassifier::CompleteChains(QORPolyBodyOverlay& overlay) {
  // Even where nothing is certain, short ways are better.
  constexpr double LeastCertainty = 0.01, MostTolerances = 64;
  const auto cost = [&](const QORPolyOverlaySegment* segment) {
    return segment->begin->GetPosition().DistanceTo(segment->end->GetPosition()) *
           (1 + LeastCertainty - GetDoubt(segment));
  };
  CurveCompletion(overlay, cost, MostTolerances * _tolerance).Run();
}

}  // namespace PolyOverlay
