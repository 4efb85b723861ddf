#pragma once

#include "QORResult.h"

class QORPolyBody;
class QORPolyBodyOverlay;

namespace Poly::HWO {

/// S_FALSE if healing has dropped a sheet with triangles that are wider than a fin; without `keepsSheets` it
/// has dropped all. Lids are no sheets. E_FAIL if a sheet that is kept was torn off a solid: it has bounded a
/// volume, which is gone, or came from a body that was nothing but solid.
///
/// Call it before the result is built, which changes the overlay.
HRESULT CheckLosses(const QORPolyBodyOverlay& overlay, bool keepsSheets, double widestFin);

/// S_FALSE if a sheet beside the volumes of the body is not flat, so that it may be a solid with a hole.
/// E_FAIL if such sheets have more area than the solids: then it is the body that has a hole. E_FAIL also if a
/// sheet is no wider than `gap`: then it is no sheet, but what sticks out where two sides do not quite meet.
HRESULT CheckSheets(const QORPolyBody& body, double gap);

}  // namespace Poly::HWO
