#pragma once

#include <memory>

#include "QORPolyOverlayDebug.h"

class QORPolyBodyOverlayOptions;

namespace PolyOverlay {

/// Returns the debug context for an operator with these options, or null when nobody watches.
std::unique_ptr<QORPolyOverlayDebug> NewDebugContext(const QORPolyBodyOverlayOptions& options);

}  // namespace PolyOverlay
