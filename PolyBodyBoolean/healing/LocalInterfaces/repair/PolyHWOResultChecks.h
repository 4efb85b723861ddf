#pragma once

#include "PolyHWORepaired.h"

class QORPolyBodyOverlay;
class QORTolerance;

namespace Poly::HWO {

/// `LacksSheet` if healing has dropped a sheet with triangles that are wider than a fin; without
/// `keepsSheets` it has dropped all. Lids are no sheets. `Lost` if a sheet that is kept was torn off a solid:
/// it has bounded a volume, which is gone, or came from a body that was nothing but solid. Else `Sound`.
///
/// Call it before the result is built, which changes the overlay.
Outcome CheckLosses(const QORPolyBodyOverlay& overlay, bool keepsSheets, double widestFin);

/// `OpenSheet` if a sheet beside the volumes of the body is not flat, so that it may be a solid with a hole.
/// `Open` if such sheets have more area than the solids: then it is the body that has a hole. `Open` also if
/// a sheet is no wider than `gap`: then it is no sheet, but what sticks out where two sides do not quite
/// meet. Else `Sound`.
Outcome CheckSheets(const QORPolyBody& body, double gap);

/// `Sound` if `QORPolyIsQORBodyReady` accepts the body, `CloseVertices` if it finds no other fault, or
/// `Unsound`.
Outcome CheckReady(QORPolyBody& body, const QORTolerance& tolerance);

}  // namespace Poly::HWO
