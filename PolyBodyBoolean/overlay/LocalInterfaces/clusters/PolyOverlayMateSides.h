#pragma once

#include "PolyOverlayElementQueries.h"
#include "PolyOverlayRecords.h"
#include "PolySmallVector.h"

namespace PolyOverlay {

/// Calls `visit(mate, side)` for each permanent mate of a tip, a bar or a triangle, with the element's own
/// side of the contact. The visitor must not change the element's contacts.
template <class Element, class Visitor>
void ForEachPermanentMate(const Element* element, const Visitor& visit) {
  for (QORPolyOverlayCoelement* side = GetPermanentContacts(element); side; side = side->next) {
    if (!side->IsPermanent()) continue;
    QORPolyOverlayElement* const mate = side->GetMate()->support;
    if (mate && mate != element && mate->GetKind() == element->GetKind())
      visit(static_cast<Element*>(mate), side);
  }
}

/// Returns the permanent mates of an element and then the element itself; nothing for null.
template <class Element>
Poly::SmallVector<Element*, 8> GetPermanentCluster(Element* element) {
  Poly::SmallVector<Element*, 8> members;
  if (!element) return members;
  ForEachPermanentMate(element, [&](Element* mate, QORPolyOverlayCoelement*) { members.push_back(mate); });
  members.push_back(element);
  return members;
}

/// Calls the visitor for each item up to its first failure, and returns its last code.
template <class Items, class Visitor>
HRESULT VisitUntilFailure(const Items& items, const Visitor& visit) {
  HRESULT result = S_OK;
  for (const auto& item : items)
    if (FAILED(result = visit(item))) break;
  return result;
}

}  // namespace PolyOverlay
