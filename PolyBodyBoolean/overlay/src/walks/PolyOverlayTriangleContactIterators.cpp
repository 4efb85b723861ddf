/*
 * Collects the bars and tips that touch a triangle on its three sides or in its inside. Both
 * iterators go through the contact lists of these four elements and take the mate of each contact
 * whose owner is an explicit link.
 */
#include "PolyOverlayTriangleContactIterators.h"

#include <array>

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTriangleQueries.h"

namespace PolyOverlay {

namespace {

// Side bars may be created here, so even building an iterator can add records.
std::array<QORPolyOverlayElement*, 4> GetSidesAndInside(QORPolyOverlayTriangle* triangle) {
  return {GetOrCreateTriangleBar(triangle, 0), GetOrCreateTriangleBar(triangle, 1),
          GetOrCreateTriangleBar(triangle, 2), triangle};
}

}  // namespace

TriangleContactBarIterator::TriangleContactBarIterator(QORPolyOverlayTriangle* triangle) {
  // Nothing removes repeats: a bar with several contacts here is listed several times.
  for (const QORPolyOverlayElement* const element : GetSidesAndInside(triangle))
    for (const QORPolyCosegment* side = element ? element->segments : nullptr; side; side = side->GetNext())
      if (side->owner->IsExplicitLink()) _items.push_back(GetBarOfSide(side->GetMate()));
}

TriangleContactTipIterator::TriangleContactTipIterator(QORPolyOverlayTriangle* triangle) {
  // Contacts recorded only at the triangle's corner tips are not looked at.
  for (const QORPolyOverlayElement* const element : GetSidesAndInside(triangle))
    for (const QORPolyCopoint* side = element ? element->points : nullptr; side; side = side->GetNext())
      if (side->owner->IsExplicitLink()) _items.push_back(GetTipOfSide(side->GetMate()));
}

}  // namespace PolyOverlay
