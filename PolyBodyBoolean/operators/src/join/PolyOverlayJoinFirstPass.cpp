/*
 * Finds the contacts of recently made tips and bars and makes the overlay conformal around them. A
 * tracker notes contacts as they come and go, and its Finish turns those left into sets of new
 * elements. JoinFirstPass starts from these sets and keeps them up to date while the overlay
 * changes. AddContacts then alternates between searching and triangulating, and where new and old
 * tips meet, the new ones decide the position.
 */
#include "PolyOverlayJoinFirstPass.h"

#include "PolyOverlayClusterTransitivityKillerByAttraction.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlaySearchTrees.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayBarStitcher.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayTriangleKDTree.h"
#include "QORPolyOverlayTriangulatorPostProcess.h"

namespace PolyOverlay {

using Triangulator = QORPolyOverlayTriangulatorN;

void JoinElementTracker::AddPoint(QORPolyOverlayPoint* point) {
  if (!_isFinished) _contacts.Insert(point);
}
void JoinElementTracker::AddSegment(QORPolyOverlaySegment* segment) {
  if (!_isFinished) _contacts.Insert(segment);
}
void JoinElementTracker::RemovePoint(QORPolyOverlayPoint* point) { _contacts.Remove(point); }
void JoinElementTracker::RemoveSegment(QORPolyOverlaySegment* segment) { _contacts.Remove(segment); }

// Supports are read only now, so contacts removed in the meantime leave no trace. Additions are
// ignored from here on, while removals go on and find the set empty.
void JoinElementTracker::Finish() {
  _isFinished = true;
  for (const QORPolyOverlayContact* contact : _contacts)
    for (int side = 0; side < 2; ++side) {
      const QORPolyOverlayElement* const support = contact->GetSupport(side);
      // A point counts only on a side where it sits on a tip, and a segment only where it lies on
      // a bar. A point on a tip and a triangle yields just the tip.
      if (contact->IsPoint() && support->IsTip()) tips.Insert(Tip(support->AsTip()));
      if (contact->IsSegment() && support->IsBar()) bars.Insert(Bar(support->AsBar()));
    }
  _contacts.RemoveAll();
}

JoinFirstPass::JoinFirstPass(QORPolyBodyOverlay& overlay, const JoinElementTracker& tracker)
    : ScopedObserver(overlay),
      _newBars(tracker.bars),
      _newTips(tracker.tips),
      _isolatedNewTips(tracker.tips) {
  // The ends of new bars are taken out of the isolated tips, as FindContacts searches for bars as
  // a whole and for tips only when they stand alone.
  for (const Bar& bar : _newBars) {
    Tip first, second;
    GetBarTipHandles(overlay, bar, first, second);
    _isolatedNewTips.Remove(first);
    _isolatedNewTips.Remove(second);
  }
}

// A removed tip must leave the sets, or the next search would start from it. Implicit tips are
// never entered.
void JoinFirstPass::RemoveTip(QORPolyOverlayTip* tip) {
  if (tip->IsImplicit()) return;
  _newTips.Remove(Tip(tip));
  _isolatedNewTips.Remove(Tip(tip));
}

// A tip that splits a new bar is new itself. It is not isolated, since it lies on a bar.
void JoinFirstPass::TipMadeExplicit(QORPolyOverlayTip* tip, QORPolyOverlayElement* formerCounterpart) {
  if (formerCounterpart->IsBar() && IsNewElement(formerCounterpart)) _newTips.Insert(Tip(tip));
}

// Notes the serial of an implicit piece linked to a new element. BarMadeExplicit is given the bar
// without its former host, so by then the serial is the only way to know it.
void JoinFirstPass::AddSegment(QORPolyOverlaySegment* segment) {
  for (const QORPolyCosegment& side : segment->side)
    if (segment->IsExplicitLink() && side.support->IsImplicit() && IsNewElement(side.GetMate()->support))
      _newPieces.Insert(side.support->serial);
}

void JoinFirstPass::RemoveBar(QORPolyOverlayBar* bar) {
  if (!bar->IsImplicit()) _newBars.Remove(Bar(bar));
}

void JoinFirstPass::BarMadeExplicit(QORPolyOverlayBar* bar, bool) {
  // Remove both asks and clears: S_OK means that the piece was noted, and its serial is then no
  // longer needed.
  if (_newPieces.Remove(bar->serial) == S_OK) _newBars.Insert(Bar(bar));
}

// An implicit element is judged by the explicit one that carries it. Triangles are never new, nor
// is an element without such a carrier.
bool JoinFirstPass::IsNewElement(const QORPolyOverlayElement* element) const {
  const QORPolyOverlayElement* const host = GetExplicitElement(element);
  if (!host || host->IsTriangle()) return false;
  return host->IsBar() ? _newBars.Contains(Bar(host->AsBar())) : _newTips.Contains(Tip(host->AsTip()));
}

HRESULT JoinFirstPass::AddContacts(const ContactCondition& pass) {
  // Triangulating can bring forth new pieces with contacts of their own, so the search is
  // repeated. The limit ends this in any case, and reaching it is not reported as a failure.
  constexpr int MostIterations = 5;
  HRESULT code = S_OK;
  for (int iteration = 0; iteration < MostIterations && SUCCEEDED(code); ++iteration) {
    Poly::Overlay::ElementsList changes(_overlay);
    code = FindContacts(pass);
    if (FAILED(code) || (_overlay.AreAllPointsConformal() && _overlay.GetNbImplicitTips() == 0)) break;
    code = MakeConformal(pass);
    if (SUCCEEDED(code)) code = SettleChangedTriangles(_overlay, changes);
  }
  return code;
}

HRESULT JoinFirstPass::FindContacts(const ContactCondition& pass) {
  // The first round builds the tree; later ones bring the existing tree up to date with the
  // changes made since.
  HRESULT code = GetTriangleKDTree(_overlay) ? GetTriangleKDTree(_overlay)->Build(ApplyChangesAndRebuild)
                                             : BuildTriangleKDTree(_overlay, 0);
  const auto setUp = [&](QORPolyOverlayContactDetector& detector) {
    detector.SetTolerance(pass.overlayingTolerance);
    detector.SetFlags(true, false);
    return S_OK;
  };
  // Both searches share code, so after a failed tree or bar search the next one does nothing.
  const auto search = [&](auto&& contacts, const auto& keys) {
    contacts.PermanentMode = true;
    if (SUCCEEDED(code) && !keys.IsEmpty())
      code = contacts.GetContacts(std::vector(keys.begin(), keys.end()), *GetTriangleKDTree(_overlay), setUp,
                                  pass.overlayingTolerance);
  };
  search(Poly::Overlay::BarContactOperator(_overlay), _newBars);
  search(Poly::Overlay::TipContactOperator(_overlay), _isolatedNewTips);
  return code;
}

// The steps build on each other: processing turns contacts into pairs of tips, filtering relies on
// that, and triangulation uses what the filter leaves.
HRESULT JoinFirstPass::MakeConformal(const ContactCondition& pass) {
  const auto clusters = pass.clusterManager ? pass.clusterManager
                                            : std::make_shared<QORPolyOverlayClusterManager>(_overlay, true);
  Triangulator triangulator(_overlay, nullptr);
  triangulator.options.SetFlagA(true);
  triangulator.options.SetFlagB(true);
  triangulator.Initialize(clusters);
  const Triangulator::ClusterPosition clusterPosition = [this](auto tips) {
    return GetClusterPosition(tips);
  };
  // An old tip in contact with an isolated new one goes to the place of the new tip. Permanent
  // contacts are passed over, and a new tip stays where it is.
  const Triangulator::TipPosition tipPosition = [this](const QORPolyOverlayTip& tip) {
    for (const QORPolyCopoint* side : tip.Points()) {
      const QORPolyOverlayTip* const mate = GetTipOfSide(side->GetMate());
      if (!IsNewElement(&tip) && !side->IsPermanent() && mate && _isolatedNewTips.Contains(Tip(mate)))
        return mate->position;
    }
    return tip.position;
  };
  HRESULT code = triangulator.ProcessContacts(nullptr, pass.debug, true);
  if (SUCCEEDED(code)) code = FilterContacts(pass, clusters);
  if (SUCCEEDED(code)) code = triangulator.Triangulate(&tipPosition, nullptr, pass.debug);
  if (SUCCEEDED(code))
    code = Triangulator::PostProcess::Run(_overlay, nullptr, clusters, &clusterPosition, pass.debug, false);
  // Done after a failure too, because the manager may belong to the caller and live on.
  clusters->Deactivate();
  // Contacts become permanent only after full success. FilterContacts passes over permanent ones,
  // so a later round leaves them alone.
  return FAILED(code) ? code : _overlay.UpgradeContactsAsPermanent({});
}

// Only new tips count. With new tips at x = 10 and 10.2 and an old one at 50, the offsets 0 and
// 0.2 give 10 + 0.2 / 2 = 10.1. Without a new tip the reference position is used.
QORMathPoint JoinFirstPass::GetClusterPosition(std::span<QORPolyOverlayTip* const> tips) const {
  // The mean is taken from the first tip, so that tips at one position give just that position.
  const QORPolyOverlayTip* first = nullptr;
  QORMathVector sum;
  int count = 0;
  for (const QORPolyOverlayTip* tip : tips) {
    if (!IsNewElement(tip)) continue;
    if (!first) first = tip;
    sum += tip->position - first->position;
    ++count;
  }
  return first ? first->position + sum / count : GetReferenceTipPosition(tips);
}

/// Leaves each old tip only its closest contact.
HRESULT JoinFirstPass::FilterContacts(const ContactCondition& pass,
                                      const std::shared_ptr<QORPolyOverlayClusterManager>& clusters) {
  clusters->Deactivate();
  std::vector<QORPolyOverlayPoint*> points;
  for (const QORPolyOverlayTip* tip : _overlay.Tips()) {
    points.clear();
    for (const QORPolyCopoint* side : tip->Points()) {
      QORPolyOverlayPoint* const point = side->GetPoint();
      if (point->IsPermanent() || point->IsExplicitLink() || point->IsSingleSided()) continue;
      // Runs before the test for new tips, so a contact left unprocessed on any tip stops the
      // pass.
      if (!point->IsBetweenTips()) return E_FAIL;
      points.push_back(point);
    }
    if (IsNewElement(tip)) continue;
    // The id settles ties, so the choice does not depend on the order of the points. Of square
    // distances 4, 1 and 1 with ids 5, 9 and 3, the point with id 3 stays.
    std::sort(points.begin(), points.end(), [](const QORPolyOverlayPoint* a, const QORPolyOverlayPoint* b) {
      return std::pair(a->GetCopointSquareDistance(), a->id) <
             std::pair(b->GetCopointSquareDistance(), b->id);
    });
    // Starts at 1 to spare the closest. Working on the copied list allows removal, as the walk
    // over the tip's own points has ended.
    for (std::size_t i = 1; i < points.size(); ++i)
      if (const HRESULT code = _overlay.RemovePoint(points[i]); FAILED(code)) return code;
  }
  Poly::Overlay::ClusterTransitivityKillerByAttractionMaxValenceOperator killer(_overlay, clusters);
  killer.SetFilter([this](QORPolyOverlayTip* tip) { return IsNewElement(tip); });
  return killer.Run(pass.overlayingTolerance);
}

}  // namespace PolyOverlay
