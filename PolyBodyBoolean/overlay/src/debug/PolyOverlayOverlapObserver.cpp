/*
 * Connects an observer kept in the debug registry to the reporting of overlay patches. An adapter
 * is made when the registry holds such an observer, and it hands on a patch between two triangles
 * as its id and six corner points.
 */
#include "PolyOverlayOverlapObserver.h"

#include "PolyOverlayElementQueries.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

OverlapObserver* FindOverlapObserver(const QORPolyBodyOverlayDebug::Registry& registry) {
  const auto found = registry.find(OverlapObserver::GetName());
  // The cast is unchecked, so whatever is registered under this name must be an OverlapObserver.
  return found == registry.end() ? nullptr : static_cast<OverlapObserver*>(found->second);
}

std::unique_ptr<OverlapObserverAdapter> OverlapObserverAdapter::Create(
    const QORPolyBodyOverlayDebug::Registry& registry) {
  OverlapObserver* const client = FindOverlapObserver(registry);
  return client ? std::make_unique<OverlapObserverAdapter>(*client) : nullptr;
}

HRESULT OverlapObserverAdapter::ReportElement(const QORPolyOverlayPatch& patch) {
  QORMathPoint corners[6];
  for (const int side : {0, 1}) {
    const QORPolyOverlayElement* const support = patch.GetSupport(side);
    if (!support || !support->IsTriangle()) return S_FALSE;
    // Side 0 fills corners 0 to 2 and side 1 fills 3 to 5; side 1 with i = 2 lands at 5.
    for (int i = 0; i < 3; ++i) corners[3 * side + i] = GetVertexPosition(support, i);
  }
  return _client.ReportPair(patch.id, corners);
}

void OverlapObserverAdapter::ReactToElement(const QORPolyOverlayPatch& patch) {
  _client.ReactToPair(patch.id);
}

}  // namespace PolyOverlay
