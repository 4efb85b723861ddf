/*
 * Tells whether some triangles have contacts that the overlay does not record yet, by a search
 * whose callbacks only judge what is found and add nothing. Any failure, even of the preparation,
 * counts as an issue.
 */
#include "PolyOverlayConformityIssue.h"

#include <algorithm>

#include "PolyOverlayContactOperator.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"

using namespace PolyOverlay;

bool Poly::Overlay::HasConformityIssue(QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles) {
  const HRESULT prepared = GetTriangleKDTree(overlay)
                               ? overlay.UpdateKDTrees(ApplyChanges)
                               : BuildTriangleKDTree(overlay, GetFlooredTolerance(overlay, false));
  if (FAILED(prepared)) return true;

  // The first issue ends the search as a failure.
  TriangleContactOperator search(overlay);
  search.SetContactCallback([](ContactRecord& contact) {
    const auto isKnown = [](const ContactPointRecord& point) {
      return point.isSharedVertex || point.registered;
    };
    // One point that is neither a shared vertex nor registered is enough for an issue; a contact
    // without points passes.
    return std::all_of(contact.points.begin(), contact.points.end(), isKnown) ? S_OK : E_FAIL;
  });
  search.SetDegenerateCallback([](QORPolyBodyOverlay& owner, const Triangle& flat) {
    return IsTriangleOneSided(owner, flat) ? S_OK : E_FAIL;
  });
  // The tree's tolerance only widens the choice of candidates; the detector itself judges them
  // with none.
  const auto askForExactContacts = [](QORPolyOverlayContactDetector& detector) {
    detector.SetTolerance(0);
    return S_OK;
  };
  return FAILED(search.GetContacts(triangles, *GetTriangleKDTree(overlay), askForExactContacts, 0));
}
