// Once the corners of triangles have been tied to clusters, it follows which bars and triangles coincide:
// those whose corners lie in the same clusters. This file finds all such groups and adds the permanent
// contacts that they lack. It goes from cluster to cluster, each named by one of its tips, the *reference*,
// and looks at what lies around its members. Several threads do that and only read the overlay; what they
// note is applied afterwards in a fixed order. Of the two or three clusters of a bar or triangle, that with
// the smallest reference does the work, so that each group is found once.
//
// The cost is that of sorting the triangles around the given tips. Each member of a group is tied to every
// other one, but a group rarely has more members than there are operands.

#include "PolyOverlayImplicitElements.h"

#include "PolyExceptionHR.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementPass.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTransitivity.h"
#include "PolyOverlayTriangleState.h"
#include "QORAssert.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

using TipSet = KeySet<QORPolyOverlayTip*>;

/// What the groups of coinciding bars, or of coinciding triangles, imply.
template <class Key>
struct ImplicitQuery {
  std::vector<std::pair<Key, Key>> pairs;        ///< not tied yet; the smaller key first
  std::vector<QORPolyOverlayContact*> contacts;  ///< tie two members, but are not permanent yet
  std::vector<QORPolyOverlayElement*> needless;  ///< collapsed, or another record stands for them

  void Append(const ImplicitQuery& other) {
    AppendAll(pairs, other.pairs);
    AppendAll(contacts, other.contacts);
    AppendAll(needless, other.needless);
  }
};

QORPolyOverlayBar* FindRecord(const QORPolyBodyOverlay& overlay, const Bar& key) {
  return FindBar(overlay, key);
}

QORPolyOverlayTriangle* FindRecord(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return FindTriangle(overlay, key);
}

HRESULT Tie(QORPolyBodyOverlay& overlay, const Bar& a, const Bar& b) {
  QORPolyOverlayBar* const first = GetOrCreateBar(overlay, a);
  QORPolyOverlaySegment* segment = nullptr;
  return AddPermanentSegment(overlay, first, GetOrCreateBar(overlay, b), segment);
}

HRESULT Tie(QORPolyBodyOverlay& overlay, const Triangle& a, const Triangle& b) {
  QORPolyOverlayTriangle* const first = GetOrCreateTriangle(overlay, a);
  return MergePermanentTriangles(first, GetOrCreateTriangle(overlay, b));
}

template <class Key>
void NoteCollapsed(const QORPolyBodyOverlay& overlay, const KeySet<Key>& group, ImplicitQuery<Key>& query) {
  for (const Key& key : group)
    if (QORPolyOverlayElement* const record = FindRecord(overlay, key)) query.needless.push_back(record);
}

/// Returns true if a bar outside the group of `member` joins the same two places. A merge of vertices has
/// laid it onto an edge of the body, whose own record now stands for both.
bool IsNeedless(const QORPolyOverlayBar* bar, const QORPolyOverlayBar* member) {
  const auto getEnds = [](const QORPolyOverlayBar* either) {
    return std::minmax(
        {GetPermanentRefElement(either->GetTip(0)), GetPermanentRefElement(either->GetTip(1))});
  };
  return getEnds(bar) == getEnds(member);
}

bool IsNeedless(const QORPolyOverlayTriangle*, const QORPolyOverlayTriangle*) { return false; }

/// Notes the contacts that a group of coinciding elements lacks. Throws when a contact leads out of the
/// group.
template <class Key>
void NoteTies(const QORPolyBodyOverlay& overlay, const KeySet<Key>& group, ImplicitQuery<Key>& query) {
  for (unsigned i = 0; i < group.Size(); ++i) {
    auto* const record = FindRecord(overlay, group[i]);
    Poly::SmallVector<Key, 8> tied;
    for (const QORPolyOverlayCoelement* side = record ? GetContactList(record) : nullptr; side;
         side = side->next) {
      QORPolyOverlayElement* const mate = side->GetMate()->support;
      if (!mate || mate->GetKind() != record->GetKind()) continue;
      auto* const other = static_cast<decltype(record)>(mate);
      if (!group.Contains(Key(other))) {
        if (!IsNeedless(other, record)) ThrowExceptionHR(E_FAIL);
        query.needless.push_back(other);
        continue;
      }
      tied.push_back(Key(other));
      if (!side->IsPermanent()) query.contacts.push_back(side->owner);
    }
    for (unsigned j = i + 1; j < group.Size(); ++j)
      if (!tied.Contains(group[j])) query.pairs.push_back(std::minmax(group[i], group[j]));
  }
}

/// Contacts are upgraded and records removed even after a failure.
template <class Key>
HRESULT Apply(QORPolyBodyOverlay& overlay, ImplicitQuery<Key>& query) {
  const auto hasSmallerId = [](const auto* a, const auto* b) { return a->id < b->id; };
  SortUnique(query.pairs);
  SortUnique(query.contacts, hasSmallerId);
  SortUnique(query.needless, hasSmallerId);
  QOR_ASSERT(std::ranges::all_of(query.pairs, [](const auto& pair) { return pair.first < pair.second; }));

  const HRESULT result = VisitUntilFailure(
      query.pairs, [&](const std::pair<Key, Key>& pair) { return Tie(overlay, pair.first, pair.second); });
  for (QORPolyOverlayContact* const contact : query.contacts) contact->SetPermanent();
  for (QORPolyOverlayElement* const element : query.needless) overlay.RemoveElement(element);
  return result;
}

/// A vertex as the reference of its cluster.
struct Reference {
  Tip key;
  QORPolyOverlayTip* tip;  ///< null when it has no record

  Reference(const QORPolyBodyOverlay& overlay, const Tip& vertex) {
    std::tie(key, tip) = GetPermanentRefKeyAndTip(overlay, vertex);
  }
};

/// Returns true if what lies between two clusters is seen to from `other`, not from `tip`.
bool IsLeftTo(const Reference& other, const QORPolyOverlayTip* tip, const TipSet& references) {
  return other.tip && other.tip->id < tip->id && references.Contains(other.tip);
}

void RegisterImplicitPermanentSegment(const QORPolyBodyOverlay& overlay, const TipSet& references,
                                      const QORPolyOverlayTip* tip, ImplicitQuery<Bar>& query) {
  const Tip key(tip);
  const auto visit = [&](const Tip& neighbourKey) {
    const Reference neighbour(overlay, neighbourKey);
    // Bars within the cluster itself have no segments to get.
    if (neighbour.tip == tip || IsLeftTo(neighbour, tip, references)) return S_OK;
    KeySet<Bar> group;
    IterateThroughAllMinBarPermCluster(overlay, key, neighbourKey,
                                       [&](const Bar& bar) { return group.Insert(bar); });
    if (AreVerticesAtOnePlace(overlay, key, neighbourKey))
      NoteCollapsed(overlay, group, query);
    else
      NoteTies(overlay, group, query);
    return S_OK;
  };
  ThrowIfFailed(IterateThroughRefPermanentTip(overlay, key, visit));
}

/// A triangle around a cluster, with the clusters of its two other corners, the smaller first.
struct Wing {
  std::pair<Tip, Tip> GetCorners() const { return {second, third}; }

  Tip second, third;
  Triangle key;
  bool isFlat;
};
using Wings = Poly::SmallVector<Wing, 32>;

/// Lists the triangles around the tip's cluster that are not left to another tip, those that coincide side
/// by side.
Wings ListWings(const QORPolyBodyOverlay& overlay, const TipSet& references, QORPolyOverlayTip* tip) {
  Wings wings;
  for (const QORPolyOverlayTip* const member : GetPermanentCluster(tip))
    for (const OrientedTriangle& around : TipTriangleIterator(member)) {
      const Reference second(overlay, Tip(around.face, around.vertex[1]));
      if (IsLeftTo(second, tip, references)) continue;
      const Reference third(overlay, Tip(around.face, around.vertex[2]));
      if (IsLeftTo(third, tip, references)) continue;
      wings.push_back({std::min(second.key, third.key), std::max(second.key, third.key), around.GetKey(),
                       IsTriangleOneSided(around.face, around.triangle)});
    }
  std::sort(wings.begin(), wings.end(), [](const Wing& a, const Wing& b) {
    return std::tie(a.second, a.third, a.key) < std::tie(b.second, b.third, b.key);
  });
  return wings;
}

void RegisterImplicitPermanentPatch(const QORPolyBodyOverlay& overlay, const TipSet& references,
                                    QORPolyOverlayTip* tip, ImplicitQuery<Triangle>& query) {
  const Tip key(tip);
  const Wings wings = ListWings(overlay, references, tip);
  for (const Wing *first = wings.begin(), *next = first; first != wings.end(); first = next) {
    KeySet<Triangle> group;
    bool allAreFlat = true;
    for (; next != wings.end() && next->GetCorners() == first->GetCorners(); ++next) {
      group.Insert(next->key);
      allAreFlat = allAreFlat && next->isFlat;
    }
    if (allAreFlat) continue;

    if (AreVerticesAtOnePlace(overlay, key, first->second) ||
        AreVerticesAtOnePlace(overlay, key, first->third) ||
        AreVerticesAtOnePlace(overlay, first->second, first->third))
      NoteCollapsed(overlay, group, query);
    else
      NoteTies(overlay, group, query);
  }
}

/// Returns the reference of each cluster that has a member among the tips.
TipSet GetRefTips(std::span<QORPolyOverlayTip* const> tips) {
  TipSet references;
  for (QORPolyOverlayTip* const tip : tips)
    if (tip) references.Insert(GetPermanentRefElement(tip));
  return references;
}

template <class Key, class Step>
HRESULT AddImplicitContacts(QORPolyBodyOverlay& overlay, const TipSet& references, const Step& step) {
  return Poly::CodeOf([&] {
    auto query = RunElementPass<ImplicitQuery<Key>, QORPolyOverlayTip>(
        overlay, references,
        [&](QORPolyOverlayTip* tip, ImplicitQuery<Key>& part) { step(overlay, references, tip, part); });
    ThrowIfFailed(Apply(overlay, query));
  });
}

}  // namespace

HRESULT AddImplicitSegmentsOnTips(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayTip* const> tips) {
  return AddImplicitContacts<Bar>(overlay, GetRefTips(tips), RegisterImplicitPermanentSegment);
}

HRESULT AddImplicitPatchesOnTips(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayTip* const> tips) {
  return AddImplicitContacts<Triangle>(overlay, GetRefTips(tips), RegisterImplicitPermanentPatch);
}

HRESULT AddImplicitPermanentPatchAndUpgrade(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* tip) {
  return tip ? AddImplicitPatchesOnTips(overlay, {&tip, 1}) : E_FAIL;
}

HRESULT AddImplicitElementsOnTips(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayTip* const> tips) {
  HRESULT result = AddTransitivityContactsOnTips(overlay, tips);
  if (SUCCEEDED(result)) result = AddImplicitSegmentsOnTips(overlay, tips);
  if (SUCCEEDED(result)) result = AddImplicitPatchesOnTips(overlay, tips);
  return result;
}

HRESULT AddImplicitElements(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayPoint* const> points) {
  TipSet tips;
  CollectTipsOfPoints(points, tips);
  return AddImplicitElementsOnTips(overlay, tips);
}

}  // namespace PolyOverlay
