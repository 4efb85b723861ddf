#pragma once

#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

namespace PolyOverlay {

/// A triangle of a sheet. Triangles are in one sheet if they hang together along bars that belong to no third
/// one.
struct SheetMember {
  Triangle triangle;
  int sheet;      ///< from 0
  bool isTurned;  ///< otherwise than most of the sheet
};

/// Gives all triangles of the overlay, sheet by sheet.
std::vector<SheetMember> FindSheets(const QORPolyBodyOverlay& overlay);

/// Turns triangles over, as few as possible, so that each sheet turns one way, and their jumps with them.
/// Making a body manifold would part the sheets there.
HRESULT UnifyTurns(const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
