/*
 * Decides whether an overlay run gets a debug context, and equips that context with functions that
 * turn contacts into bodies to look at. It also writes the software level to a stream.
 */
#include "PolyOverlayDebugContext.h"

#include "PolyOverlayIntersectionCurveBuilder.h"
#include "PolyOverlayPatchRegionBody.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyOverlayOptions.h"

namespace PolyOverlay {

// Returns null unless the options hold a debug overlay or the global level is not 0, so callers
// must cope with a null context.
std::unique_ptr<QORPolyOverlayDebug> NewDebugContext(const QORPolyBodyOverlayOptions& options) {
  if (!options.GetDebugOverlay() && QORPolyBodyOverlayDebug::Level() == 0) return nullptr;
  auto debug = std::make_unique<QORPolyOverlayDebug>(options.GetDebugOverlay());
  const auto showSegments = [](QORPolyBodyOverlay& overlay, int side,
                               const std::function<void(QORPolyBody&)>& show) {
    IntersectionCurveBuilder builder(nullptr, side);
    const HRESULT code = builder.Build(overlay, nullptr);
    // A body may exist even if the build has failed, so it is shown whatever the code says, but
    // not when it has no edges.
    if (builder.GetBody() && builder.GetBody()->GetNbEdges() > 0) show(*builder.GetBody());
    return code;
  };
  debug->SetContactBodyBuilders(showSegments, PatchRegionBody::Build);
  return debug;
}

void DescribeLevel(std::ostream& text, const QORSoftwareConfiguration* configuration) {
  if (configuration)
    text << "GMLevel : " << GetZULLevel(configuration, "") << '\n';
  else
    text << " !!! NO SOFTWARE CONFIGURATION DETECTED !!! \n";
}

}  // namespace PolyOverlay
