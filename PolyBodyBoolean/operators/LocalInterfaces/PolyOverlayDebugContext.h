#pragma once

#include <memory>
#include <ostream>

#include "QORPolyOverlayDebug.h"

class QORPolyBodyOverlayOptions;
class QORSoftwareConfiguration;

namespace PolyOverlay {

/// Returns the debug context for an operator with these options, or null when nobody watches.
std::unique_ptr<QORPolyOverlayDebug> NewDebugContext(const QORPolyBodyOverlayOptions& options);

/// Writes the line about the behaviour level with which the description of a run begins.
void DescribeLevel(std::ostream& text, const QORSoftwareConfiguration* configuration);

}  // namespace PolyOverlay
