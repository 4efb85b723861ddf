/*
 * Remembers which bars and triangles form a permanent cluster after their contacts have gone, and
 * repeats tips put on one member on the others. As an observer of the overlay it records a cluster
 * when one of its segments or patches is removed. Questions are answered from that record if the
 * element is in it, and from the present contacts if not. A point added on a member sets off the
 * repeating, and failures there are kept in _result because the observer call returns nothing.
 */
#include "PolyOverlayPermanentClusterManager.h"

#include <algorithm>

#include "PolyOverlayCoincidentTips.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMateCorrespondence.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"

namespace Poly::Overlay {

using namespace PolyOverlay;
using Member = PermanentClusterManager::Member;
using Mapping = PermanentClusterManager::Mapping;

namespace {

// Entry i of a mapping is the vertex of the reference element that lies at vertex i of the member.
// Bars use the first two entries and leave the third at 2.
constexpr Mapping Identity = {0, 1, 2}, ReversedBar = {1, 0, 2};

/// The mates that the permanent contacts of an element name. One whose correspondence cannot be told is left
/// out.
std::vector<Member> ReadMates(QORPolyOverlayElement* element) {
  std::vector<Member> mates;
  ForEachPermanentMate(element, [&](QORPolyOverlayElement* mate, QORPolyOverlayCoelement* side) {
    Mapping mapping = Identity;
    // Stays 1 for triangles, so that their mapping is taken as filled in and just a bar can end up
    // reversed.
    int sign = 1;
    const HRESULT code = element->IsBar()
                             ? GetBarMateOrientation(static_cast<QORPolyCosegment*>(side), sign)
                             : GetPatchVertexMapping(static_cast<QORPolyCopatch*>(side), mapping.data());
    if (SUCCEEDED(code)) mates.push_back({mate, sign < 0 ? ReversedBar : mapping});
  });
  return mates;
}

}  // namespace

// A mapping that keeps the cyclic order, such as {2, 0, 1}, gives 1, since 0 follows 2. {1, 0, 2}
// gives -1.
int Member::GetOrientation() const { return mapping[1] == (mapping[0] + 1) % 3 ? 1 : -1; }

// The overlay refers to this object from here until StopObserving, so it has to live that long.
// The address of the shared pointer is kept, not a copy of it: that pointer must stay in place,
// and a manager put into it later is the one used.
PermanentClusterManager::PermanentClusterManager(
    QORPolyBodyOverlay& overlay, const std::shared_ptr<QORPolyOverlayClusterManager>* tipClusters)
    : _overlay(overlay), _tipClusters(tipClusters) {
  _overlay.AddObserver(this);
}

void PermanentClusterManager::StopObserving() { _overlay.RemoveObserver(this); }

// ---- Questions

std::vector<Member> PermanentClusterManager::GetOtherMembers(QORPolyOverlayElement* element) const {
  // The record goes first, because the contacts of a recorded cluster may be partly or wholly
  // gone.
  const std::size_t* number = _clusterOf.Find(element->serial);
  if (!number) return ReadMates(element);
  // This is a copy, so the changes below leave the recorded mappings alone.
  std::vector<Member> members = _clusters[*number];
  const auto own = std::find_if(members.begin(), members.end(),
                                [&](const Member& member) { return member.element == element; });
  const Mapping toOrigin = own->mapping;
  members.erase(own);
  // Recorded mappings refer to the origin of the cluster and are turned here to refer to the
  // element asked about. With toOrigin {1, 2, 0} and a member at {2, 0, 1}, the 2 is found at
  // index 1, the 0 at 2 and the 1 at 0, which gives {1, 2, 0}.
  for (Member& member : members)
    for (int& vertex : member.mapping)
      vertex = static_cast<int>(std::find(toOrigin.begin(), toOrigin.end(), vertex) - toOrigin.begin());
  return members;
}

bool PermanentClusterManager::IsInPermanentCluster(QORPolyOverlayElement* element) const {
  return _clusterOf.Contains(element->serial) || HasPermanentMate(element);
}

HRESULT PermanentClusterManager::IterateOnCluster(
    QORPolyOverlayElement* element, FunctionRef<HRESULT(QORPolyOverlayElement*, const int*)> visitor) const {
  // S_FALSE is a success code: nothing was visited, but nothing failed either.
  if (element->IsTip()) return S_FALSE;
  return VisitUntilFailure(GetOtherMembers(element), [&](const Member& member) {
    return visitor(member.element, member.mapping.data());
  });
}

std::vector<Member> PermanentClusterManager::GetTriangleCluster(QORPolyOverlayTriangle* triangle) const {
  std::vector<Member> members = GetOtherMembers(triangle);
  // The triangle asked about comes first and is its own reference.
  members.insert(members.begin(), {triangle, Identity});
  return members;
}

HRESULT PermanentClusterManager::GetMapping(QORPolyOverlayElement* a, QORPolyOverlayElement* b,
                                            int mapping[3]) const {
  // Here mapping is left as it was, so the caller has to fill it beforehand. Two elements of one
  // kind that share no cluster give E_FAIL instead.
  if (a->IsTip() || a->GetKind() != b->GetKind()) return S_OK;
  std::vector<Member> members = GetOtherMembers(a);
  members.push_back({a, Identity});
  for (const Member& member : members)
    if (member.element == b) {
      std::copy_n(member.mapping.begin(), 3, mapping);
      return S_OK;
    }
  return E_FAIL;
}

// Finds the tip on one element that corresponds to a tip on its mate. A tip with the group flag is
// looked up through its permanent points first; if that finds nothing, or the flag is missing, the
// coinciding tips are searched for one at the mapped place.
QORPolyOverlayTip* PermanentClusterManager::FindMappedTip(QORPolyOverlayTip* tip, QORPolyOverlayElement* from,
                                                          QORPolyOverlayElement* to) const {
  if (tip->flags & QORPolyOverlayElement::PermanentGroupOrder)
    if (QORPolyOverlayTip* mate = GetPermanentMateTip(tip, to)) return mate;

  // Parameters and mapping are both taken on the explicit elements, so that they speak of the same
  // vertices.
  QORPolyOverlayElement *source = GetExplicitElement(from), *target = GetExplicitElement(to);
  Mapping mapping = Identity;
  double place[3], found[3];
  if (!source || !target || FAILED(GetTipParametersOnElement(tip, source, place)) ||
      FAILED(GetMapping(source, target, mapping.data())))
    return nullptr;
  // The comparison is exact, with no tolerance. For a reversed bar a tip at (0.25, 0.75, 0) needs
  // a candidate at (0.75, 0.25, 0).
  for (QORPolyOverlayTip* candidate : (*_tipClusters)->GetCoincidingTips(tip))
    if (candidate->position == tip->position &&
        SUCCEEDED(GetTipParametersOnElement(candidate, target, found)) && found[0] == place[mapping[0]] &&
        found[1] == place[mapping[1]] && found[2] == place[mapping[2]])
      return candidate;
  return nullptr;
}

// ---- Recording

void PermanentClusterManager::RemoveSegment(QORPolyOverlaySegment* segment) { Record(segment); }
void PermanentClusterManager::RemovePatch(QORPolyOverlayPatch* patch) { Record(patch); }

// Stores the cluster of the element under a leaving contact. The mates are read from the contacts,
// so the leaving one still has to be attached when this is called. The first removal in a cluster
// records all its members, and later ones find the origin already known and do nothing.
void PermanentClusterManager::Record(const QORPolyOverlayContact* leaving) {
  // The kinds have to agree, so a segment counts if it lies on a bar and a patch if it lies on a
  // triangle.
  QORPolyOverlayElement* origin = leaving->GetSupport(0);
  // Implicit bars go for good, and their mates with them.
  if (!leaving->IsPermanent() || leaving->IsSingleSided() || origin->GetKind() != leaving->GetKind() ||
      origin->IsImplicit() || _clusterOf.Contains(origin->serial))
    return;
  std::vector<Member> members = ReadMates(origin);
  if (members.empty()) return;
  members.push_back({origin, Identity});
  // Sorting by id makes the order of members independent of which contact left first.
  std::sort(members.begin(), members.end(),
            [](const Member& a, const Member& b) { return a.element->id < b.element->id; });
  // The size before the push is the index the new cluster will get, so this has to stay ahead of
  // push_back, which also empties the vector.
  for (const Member& member : members) _clusterOf.Insert(member.element->serial, _clusters.size());
  _clusters.push_back(std::move(members));
}

// ---- Repeating tips

void PermanentClusterManager::AddPoint(QORPolyOverlayPoint* point) {
  QORPolyOverlayTip* tip = GetTipOfSide(&point->side[0]);
  QORPolyOverlayElement* host = point->side[1].support;
  // Repeat adds points to the overlay itself. Without the busy flag those would come back here and
  // be repeated in turn.
  if (_isBusy || !tip || !host || host->IsTip() || !IsInPermanentCluster(host)) return;
  _isBusy = true;
  _result = FirstFailure(_result, Repeat(tip, &point->side[1]));
  _isBusy = false;
}

HRESULT PermanentClusterManager::Repeat(QORPolyOverlayTip* tip, QORPolyCopoint* place) {
  QORPolyOverlayElement* host = place->support;
  KeySet<QORPolyOverlayTip*> copies;
  copies.Insert(tip);
  for (const Member& member : GetOtherMembers(host)) {
    // An implicit bar gets no tip of its own, so nothing from it joins the set of copies.
    if (member.element->IsImplicit()) {
      if (const HRESULT code = RepeatOnImplicitBar(tip, place, member); FAILED(code)) return code;
      continue;
    }
    // For a bar one sign says how it lies on its mate, while a triangle needs the whole vertex
    // mapping.
    QORPolyOverlayTip* copy =
        host->IsBar()
            ? GetOrCreateMateTipOnBar(_overlay, host->AsBar(), place, member.element->AsBar(),
                                      member.GetOrientation())
            : GetOrCreateMateTipOnMappedTriangle(_overlay, host->AsTriangle(), place,
                                                 member.element->AsTriangle(), member.mapping.data());
    if (!copy) return E_FAIL;
    copies.Insert(copy);
  }
  // Points for all pairs keep the new tips a full cluster, in which each one leads directly to the
  // others.
  for (unsigned i = 0; i < copies.Size(); ++i)
    for (unsigned j = 0; j < i; ++j) {
      QORPolyOverlayPoint* point = nullptr;
      if (const HRESULT code = AddPermanentPoint(_overlay, copies[j], copies[i], point); FAILED(code))
        return code;
    }
  return S_OK;
}

/// The copy of the tip is there already, on the element under the bar. It only has to be put on the bar too.
HRESULT PermanentClusterManager::RepeatOnImplicitBar(QORPolyOverlayTip* tip, QORPolyCopoint* place,
                                                     const Member& member) {
  QORPolyOverlayTip* copy = FindMappedTip(tip, place->support, member.element);
  if (!copy) return E_FAIL;
  // A copy that is an end of the bar is on it already.
  if (copy == FindTip(member.element, 0) || copy == FindTip(member.element, 1)) return S_OK;
  // The weights are put in the vertex order of the member, and a bar has no third one.
  const double weights[3] = {place->weight[member.mapping[0]], place->weight[member.mapping[1]], 0};
  KeySet<QORPolyOverlayTip*> present;
  CollectCoincidentMateTips(member.element, weights, present, 0);
  // Some tip is at this place on the bar already. That is fine if it is the copy; another tip
  // there is an error, and no second one is added.
  if (!present.IsEmpty()) return present.Contains(copy) ? S_OK : E_FAIL;
  QORPolyOverlayPoint* point = nullptr;
  return AddPointOnElement(_overlay, copy, member.element, false, weights, point);
}

}  // namespace Poly::Overlay
