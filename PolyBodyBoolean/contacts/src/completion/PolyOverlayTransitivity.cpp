/*
 * Makes contacts transitive: where A touches B and B touches C, A and C get a permanent contact
 * too, a point for tips or a segment for bars. CloseContactComponents first gathers the contacts
 * of all components that are not yet permanent and upgrades them in one call. A pass over one
 * representative per larger component then notes the missing pairs, which are sorted and added one
 * by one. If the upgrade fails, no pair is added.
 */
#include "PolyOverlayTransitivity.h"

#include "PolyOverlayElementPass.h"
#include "PolyOverlayElementSetWithIterator.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentMerge.h"

namespace PolyOverlay {

namespace {

template <class Element>
struct TransitivityQuery {
  using Pair = std::pair<Element*, Element*>;  ///< the smaller id first
  std::vector<Pair> pairs;

  // Partial results may be joined in any order, since the pairs are sorted before use.
  void Append(const TransitivityQuery& other) { AppendAll(pairs, other.pairs); }
};

/// Inserts the elements of its own kind that a contact joins to the element.
template <class Element>
void InsertContactMates(const Element* element, KeySet<Element*>& mates) {
  for (const QORPolyOverlayCoelement* side = GetContactList(element); side; side = side->next) {
    QORPolyOverlayElement* const mate = side->GetMate()->support;
    // The test of the kind is what makes the cast valid; contacts with elements of another kind do
    // not spread a component.
    if (mate && mate->GetKind() == element->GetKind()) mates.Insert(static_cast<Element*>(mate));
  }
}

template <class Element>
KeySet<Element*> GetContactComponent(Element* element) {
  KeySet<Element*> component;
  component.Insert(element);
  // The set is also the queue: it grows while the loop runs, so its size is read anew each time.
  // For a chain A-B-C it goes from {A} to {A, B} to {A, B, C}, and ends when no mate is new.
  for (unsigned i = 0; i < component.Size(); ++i) InsertContactMates<Element>(component[i], component);
  return component;
}

/// Returns the only element of its own kind that a contact joins to the element; the element itself when
/// there is none, and null when there are several.
const QORPolyOverlayElement* GetOnlyMate(const QORPolyOverlayElement* element) {
  const QORPolyOverlayElement* only = element;
  for (const QORPolyOverlayCoelement* side = GetContactList(element); side; side = side->next) {
    const QORPolyOverlayElement* const mate = side->GetMate()->support;
    // Several contacts with the same mate count once.
    if (!mate || mate == element || mate == only || mate->GetKind() != element->GetKind()) continue;
    if (only != element) return nullptr;
    only = mate;
  }
  return only;
}

// A contact can be appended more than once, as it is reached from the element on either side.
void CollectNotPermanent(const QORPolyOverlayElement* element,
                         std::vector<QORPolyOverlayContact*>& contacts) {
  for (const QORPolyOverlayCoelement* side = GetContactList(element); side; side = side->next)
    if (!side->IsPermanent()) contacts.push_back(side->owner);
}

/// Notes every two members of the element's component that no contact joins.
template <class Element>
void CollectTransitivityPairs(Element* element, TransitivityQuery<Element>& query) {
  // In a chain of ids 1-2-3, element 1 has only 2 as a mate, so (1, 3) is noted. Comparing ids
  // gives each pair once and leaves out an element with itself.
  const KeySet<Element*> component = GetContactComponent(element);
  for (Element* const first : component) {
    KeySet<Element*> mates;
    InsertContactMates<Element>(first, mates);
    for (Element* const second : component)
      if (first->id < second->id && !mates.Contains(second)) query.pairs.emplace_back(first, second);
  }
}

// The two overloads let the template below add a point for tips and a segment for bars.
HRESULT Tie(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
  QORPolyOverlayPoint* point = nullptr;
  return AddPermanentPoint(overlay, a, b, point);
}

HRESULT Tie(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b) {
  QORPolyOverlaySegment* segment = nullptr;
  return AddPermanentSegment(overlay, a, b, segment);
}

template <class Element>
HRESULT AddTransitivityContact(QORPolyBodyOverlay& overlay, std::span<Element* const> representatives) {
  using Pair = typename TransitivityQuery<Element>::Pair;
  auto query =
      RunElementPass<TransitivityQuery<Element>>(overlay, representatives, CollectTransitivityPairs<Element>);
  // Sorting by ids rather than addresses keeps the order in which contacts are added the same from
  // run to run.
  SortUnique(query.pairs, [](const Pair& a, const Pair& b) {
    return std::pair(a.first->id, a.second->id) < std::pair(b.first->id, b.second->id);
  });
  return VisitUntilFailure(query.pairs,
                           [&](const Pair& pair) { return Tie(overlay, pair.first, pair.second); });
}

template <class Element>
HRESULT CloseContactComponents(QORPolyBodyOverlay& overlay, std::span<Element* const> elements) {
  Marks visited;
  std::vector<Element*> representatives;
  std::vector<QORPolyOverlayContact*> notPermanent;
  for (Element* const element : elements) {
    if (!element) continue;
    // Nearly all components are pairs, which lack no contact and need no marks.
    if (const QORPolyOverlayElement* const mate = GetOnlyMate(element); mate && GetOnlyMate(mate)) {
      // Both elements have at most one mate here, so the component is complete. An element without
      // mates is its own `mate` and comes here too. If A has only B but B also has C,
      // GetOnlyMate(B) is null and the other branch applies.
      CollectNotPermanent(element, notPermanent);
      CollectNotPermanent(mate, notPermanent);
    } else if (!visited.Has(element)) {
      // All members are marked below, so a component gets one representative however many of its
      // members are in `elements`.
      representatives.push_back(element);
      for (const Element* const member : GetContactComponent(element)) {
        visited.Set(member);
        CollectNotPermanent(member, notPermanent);
      }
    }
  }

  // An upgrade looks at all contacts of the overlay, so there is one for all components.
  const HRESULT result = notPermanent.empty() ? S_OK : overlay.UpgradeContactsAsPermanent(notPermanent);
  return FAILED(result) ? result : AddTransitivityContact<Element>(overlay, representatives);
}

}  // namespace

HRESULT AddTransitivityContactsOnTips(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayTip* const> tips) {
  return CloseContactComponents(overlay, tips);
}

HRESULT AddTransitivityContactsOnBars(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayBar* const> bars) {
  return CloseContactComponents(overlay, bars);
}

HRESULT AddTransitivityContactsOnBarsOfTips(QORPolyBodyOverlay& overlay,
                                            std::span<QORPolyOverlayTip* const> tips) {
  // A set, because a bar can be reached from both of its tips.
  KeySet<QORPolyOverlayBar*> bars;
  for (const QORPolyOverlayTip* const tip : tips)
    for (QORPolyOverlayBar* const bar : ElementSetWithIterator(tip, true)) bars.Insert(bar);
  return AddTransitivityContactsOnBars(overlay, bars);
}

}  // namespace PolyOverlay
