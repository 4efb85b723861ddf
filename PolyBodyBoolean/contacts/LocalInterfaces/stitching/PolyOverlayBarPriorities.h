#pragma once

#include <functional>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"

namespace PolyOverlay {

/// Ranks the bars that are stitched together: the one with the SMALLER number stays where it is.
using BarPriority = std::function<int(const Bar&)>;

/// Returns the smallest priority of a bar and its permanent mates, and writes which of them has it.
int GetPriorityIdFromBar(const QORPolyBodyOverlay& overlay, const BarPriority& priority, const Bar& key,
                         Bar& best);
/// The same for a bar; for a tip the smallest of the bars at it or under it; -1 for anything else.
int GetPriorityIdOfElement(const BarPriority& priority, const QORPolyOverlayElement* element);

/// In each permanent cluster of tips, or of bars, copies the contacts that are not permanent from the member
/// with the smallest priority to all others. Throws `Poly::ExceptionHR`.
template <class Element>
void PropagateNewContactsToElementCluster(const BarPriority& priority, QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
