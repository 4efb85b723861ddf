#pragma once

#include <map>
#include <span>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlaySheetTurns.h"
#include "QORResult.h"

namespace Poly::HWO {

/// Decides which of the volumes behind the outer skin are solid, and which are recesses or cavities. The
/// surface that came in says so by its turn: an outward triangle has the solid behind it. Each sheet of the
/// outer skin turns outwards, and one within turns over if most of the skin around it does. Lids say nothing,
/// since nobody knows which of them were meant. This class reads the triangles; `FindSolids` decides.
class SolidVolumes {
 public:
  /// Remembers the sheets. To be made before anything is cut.
  SolidVolumes(const QORPolyBodyOverlay& overlay, std::span<const PolyOverlay::SheetMember> sheets);

  /// Where a recess has lost the face in which it ended, the outline of that face gets a lid that covers the
  /// recess, too. So lids between volumes that are not solid are taken out of play, as are places where the
  /// skin and a cavity cancel, and the volumes are numbered anew. Then the triangles between volumes get the
  /// jumps of operand 0 that make the solid ones solid. Those that bound a declared volume keep theirs.
  /// `lids` has the ids of the faces that fill holes. `buried` becomes the area of what has solid on both
  /// sides now, and may have been around a cavity.
  HRESULT Compute(QORPolyBodyOverlay& overlay, std::span<const unsigned> lids, double& buried) const;

 private:
  class Survey;

  struct Origin {
    int sheet = -1;
    bool wasTurned = false;   ///< otherwise than most of the sheet
    bool isInClosed = false;  ///< the sheet has no border
  };

  std::map<unsigned, std::vector<Origin>> _origins;  ///< by face and by triangle as it came
  int _nbSheets = 0;
};

}  // namespace Poly::HWO
