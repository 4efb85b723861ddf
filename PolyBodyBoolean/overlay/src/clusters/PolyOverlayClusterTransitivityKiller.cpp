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

QORPolyOverlayTip* ByAttraction::ChooseAttractor(const KeySet<QORPolyOverlayTip*>& tips,
                                                 const Changes& changes) const {
  QORPolyOverlayTip* best = nullptr;
  int bestValence = -1;
  for (QORPolyOverlayTip* tip : tips) {
    if (!_filter(tip)) continue;
    int valence = 0;
    for (const QORPolyCopoint* side : tip->Points())
      valence += side->owner->IsBetweenTips() && !changes.killedPoints.Contains(side->GetPoint());
    if (valence < bestValence || (valence == bestValence && best->id < tip->id)) continue;
    best = tip;
    bestValence = valence;
  }
  return best;
}

HRESULT ByAttraction::ProcessCluster(const TrackedTips& cluster, Changes& changes) {
  constexpr unsigned ShortestChain = 3;
  KeySet<QORPolyOverlayTip*> tips;
  cluster.FillSet(tips);
  while (tips.Size() >= ShortestChain) {
    QORPolyOverlayTip* attractor = ChooseAttractor(tips, changes);
    if (!attractor) break;
    KeySet<QORPolyOverlayTip*> far;
    for (QORPolyOverlayTip* tip : tips)
      if (tip->position.SquareDistanceTo(attractor->position) > _squareDistance)
        far.Insert(tip);
      else
        changes.attractions.emplace_back(attractor, tip);
    for (const QORPolyOverlayTip* tip : far)
      for (const QORPolyCopoint* side : tip->Points())
        if (QORPolyOverlayTip* mate = GetTipOfSide(side->GetMate()); mate && !far.Contains(mate))
          changes.killedPoints.Insert(side->GetPoint());
    tips = far;
  }
  return S_OK;
}

}  // namespace Poly::Overlay
