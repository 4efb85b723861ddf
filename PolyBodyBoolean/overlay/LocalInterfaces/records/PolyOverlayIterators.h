#pragma once

#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

// Lists of all cells, vertices, bars or triangles of the operands, whether or not they have records. Each is
// taken when it is asked for, so the overlay may change while it is walked, and it can be passed as a span.
// Operands come in their order, and the cells of one operand by id.

namespace PolyOverlay {

using CellFilter = Poly::FunctionRef<bool(const QORPolyOverlayCell*)>;
inline constexpr auto AnyCell = [](const QORPolyOverlayCell*) { return true; };

std::vector<QORPolyOverlayFace*> CollectFaceCells(const QORPolyBodyOverlay& overlay);
std::vector<QORPolyOverlayEdge*> CollectEdgeCells(const QORPolyBodyOverlay& overlay);

/// The triangles of one face, of the faces of one operand, or of all faces.
std::vector<Triangle> BodyCellCursor(const QORPolyOverlayFace* face);
std::vector<Triangle> OperandFaceCellIterator(const QORPolyOverlayOperand* operand);
std::vector<Triangle> OverlayFaceIterator(const QORPolyBodyOverlay& overlay, CellFilter accept = AnyCell);

/// The bars of one edge, or of all that are accepted, each edge along its curve.
std::vector<Bar> BodyCellCursor(const QORPolyOverlayEdge* edge);
std::vector<Bar> OverlayEdgeBarIterator(const QORPolyBodyOverlay& overlay, CellFilter accept = AnyCell);

/// Every vertex once, with the cell that owns it, by cell id.
std::vector<Tip> OverlayTipIterator(const QORPolyBodyOverlay& overlay, CellFilter accept = AnyCell);
/// Those of one operand: the vertices inside its faces, then inside its edges, then its vertex cells.
std::vector<Tip> OperandTipIterator(const QORPolyOverlayOperand* operand, CellFilter accept = AnyCell);

/// What a flood has to look at: a vertex, or a cell that it takes as a whole.
struct TipOrWholeCell {
  const QORPolyOverlayCell* cell;
  int vertex;  ///< 0 for a whole cell, and for the vertex of a vertex cell
  bool isWhole;
};
/// Untouched faces come as a whole, and so do the edges and vertices around which all faces are untouched. Of
/// all other cells each vertex comes that they own. By cell id.
std::vector<TipOrWholeCell> OverlayTipIteratorCellWholeProp(const QORPolyBodyOverlay& overlay,
                                                            CellFilter accept = AnyCell);

/// Gives every triangle of the faces that no contact has touched the jumps of its whole face.
HRESULT UseMultiplicityLayer(QORPolyBodyOverlay& overlay);
/// Gives the bar its secondary direction if a triangle around it has its main direction along the bar's.
void RefreshBarDirectionStep(QORPolyOverlayBar* bar);

}  // namespace PolyOverlay
