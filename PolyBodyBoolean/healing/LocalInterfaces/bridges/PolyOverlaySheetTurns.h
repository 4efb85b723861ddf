#pragma once

#include <span>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

namespace PolyOverlay {

/// A triangle of a sheet. Triangles are in one sheet if they hang together along bars that belong to no third
/// one.
///
/// These are the sheets of an overlay, for healing. Stitching has its own in a body bar graph, for
/// `BalanceSheets`.
struct SheetMember {
  Triangle triangle;
  int sheet;                ///< from 0
  bool isTurned;            ///< otherwise than most of the sheet
  bool isInClosed = false;  ///< the sheet has no border
};

/// Gives all triangles of the overlay, sheet by sheet.
std::vector<SheetMember> FindSheets(const QORPolyBodyOverlay& overlay);

/// Turns triangles over, as few as possible, so that each sheet turns one way, and their jumps with them.
/// Making a body manifold would part the sheets there.
HRESULT UnifyTurns(const QORPolyBodyOverlay& overlay, std::span<const SheetMember> sheets);

/// Turns over the triangles of closed shells that are inside out, so that none of their triangles cancels one
/// of another solid that lies on it. What the triangles bound stays on its side.
HRESULT TurnTrianglesOutwards(const QORPolyBodyOverlay& overlay);

/// Where several triangles have the same corners, leaves one of them. They say no more together, even if half
/// of them are turned over, as in files that show both sides of each triangle. Only a wall within a body,
/// which ends at sheets without copies, keeps its two sides. S_FALSE if there are none.
HRESULT RemoveCopies(const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
