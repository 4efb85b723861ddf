#include "PolyOverlayClusterTransitivityKiller.h"

#include <algorithm>

#include "PolyOverlayClusterTransitivityKillerByAttraction.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayMarks.h"
#include "QORPolyBodyOverlay.h"

namespace Poly::Overlay {

using namespace PolyOverlay;
using ByAttraction = ClusterTransitivityKillerByAttractionMaxValenceOperator;

IClusterTransitivityKiller::IClusterTransitivityKiller(QORPolyBodyOverlay& overlay,
                                                       std::shared_ptr<QORPolyOverlayClusterManager> manager)
    : _overlay(overlay),
      _manager(manager ? std::move(manager) : std::make_shared<QORPolyOverlayClusterManager>(overlay, true)) {
  if (!_manager->IsActive()) _manager->Activate(false);
}

HRESULT IClusterTransitivityKiller::Run(double distance) {
  _squareDistance = distance * distance;
  Changes changes;
  Marks visited;
  HRESULT code = S_OK;
  for (QORPolyOverlayTip* tip : _overlay.Tips()) {
    if (visited.Has(tip)) continue;
    const TrackedTips cluster = _manager->GetTrackedElements(tip);
    if (!cluster.IsTracked()) continue;
    code = FirstFailure(code, ProcessCluster(cluster, changes));
    for (const QORPolyOverlayTip* member : cluster) visited.Set(member);
  }
  _manager->Deactivate();
  if (FAILED(code)) return code;

  std::sort(changes.attractions.begin(), changes.attractions.end(), [](const auto& a, const auto& b) {
    return std::minmax(a.first->id, a.second->id) < std::minmax(b.first->id, b.second->id);
  });
  for (const auto& [attractor, tip] : changes.attractions) {
    QORPolyOverlayPoint* point = nullptr;
    if (FAILED(code = _overlay.AddPointOnElements(attractor, tip, point))) return code;
    if (code == S_OK) point->SetPosition(attractor->position);
  }
  for (QORPolyOverlayPoint* point : changes.killedPoints)
    if (FAILED(code = _overlay.RemovePoint(point))) return code;
  return S_OK;
}

std::shared_ptr<IClusterTransitivityKiller> ByAttraction::Clone() const {
  return std::make_shared<ByAttraction>(*this);
}

/// The tips that no other one has attracted yet. A cluster can have thousands, of which each attractor takes
/// a few. So only what an attractor changes is looked at again.
class ByAttraction::Remainder {
 public:
  Remainder(const TrackedTips& cluster, const Filter& filter, Changes& changes) : _changes(changes) {
    cluster.FillSet(_tips);
    for (QORPolyOverlayTip* tip : _tips) {
      _left.push_back(static_cast<int>(_members.size()));
      Member& member = _members.emplace_back(Member{tip->position, filter(tip)});
      for (const QORPolyCopoint* side : tip->Points())
        member.valence += side->owner->IsBetweenTips() && !changes.killedPoints.Contains(side->GetPoint());
    }
  }

  std::size_t GetSize() const { return _left.size(); }

  /// Returns the one with the most points, of equals that with the smallest id; null if none may attract.
  QORPolyOverlayTip* ChooseAttractor() const {
    int best = -1;
    for (const int place : _left) {
      if (!_members[place].canAttract) continue;
      if (best < 0 || _members[place].valence > _members[best].valence ||
          (_members[place].valence == _members[best].valence && _tips[place]->id < _tips[best]->id))
        best = place;
    }
    return best < 0 ? nullptr : _tips[best];
  }

  /// Gives the attractor all that lie within the distance, and cuts the others off from these.
  void Attract(QORPolyOverlayTip* attractor, double squareDistance) {
    std::vector<int> far, cutOff;
    for (const int place : _left) {
      Member& member = _members[place];
      member.isLeft = member.position.SquareDistanceTo(attractor->position) > squareDistance;
      if (member.isLeft)
        far.push_back(place);
      else
        _changes.attractions.emplace_back(attractor, _tips[place]);
    }
    if (_left.size() == _members.size()) {
      cutOff = far;  // they may also have points with tips outside the cluster
    } else {
      for (const int place : _left)
        if (!_members[place].isLeft)
          for (const QORPolyCopoint* side : _tips[place]->Points())
            if (const int mate = FindLeft(GetTipOfSide(side->GetMate())); mate >= 0) cutOff.push_back(mate);
      std::sort(cutOff.begin(), cutOff.end());
      cutOff.erase(std::unique(cutOff.begin(), cutOff.end()), cutOff.end());
    }
    for (const int place : cutOff)
      for (const QORPolyCopoint* side : _tips[place]->Points())
        if (const QORPolyOverlayTip* mate = GetTipOfSide(side->GetMate()); mate && FindLeft(mate) < 0)
          _members[place].valence -= _changes.killedPoints.Insert(side->GetPoint()) == S_OK;
    _left = std::move(far);
  }

 private:
  struct Member {
    QORMathPoint position;
    bool canAttract = false;
    bool isLeft = true;
    int valence = 0;  ///< the points with other tips that are to stay
  };

  /// Returns the place of a tip that is left, else -1.
  int FindLeft(const QORPolyOverlayTip* tip) const {
    QORPolyOverlayTip* const* const found = tip ? _tips.Find(const_cast<QORPolyOverlayTip*>(tip)) : nullptr;
    const int place = found ? static_cast<int>(found - &_tips[0]) : -1;
    return place >= 0 && _members[place].isLeft ? place : -1;
  }

  Changes& _changes;
  KeySet<QORPolyOverlayTip*> _tips;
  std::vector<Member> _members;  ///< by the place of the tip
  std::vector<int> _left;        ///< their places, in ascending order
};

HRESULT ByAttraction::ProcessCluster(const TrackedTips& cluster, Changes& changes) {
  constexpr std::size_t ShortestChain = 3;
  Remainder remainder(cluster, _filter, changes);
  while (remainder.GetSize() >= ShortestChain) {
    QORPolyOverlayTip* const attractor = remainder.ChooseAttractor();
    if (!attractor) break;
    remainder.Attract(attractor, _squareDistance);
  }
  return S_OK;
}

}  // namespace Poly::Overlay
