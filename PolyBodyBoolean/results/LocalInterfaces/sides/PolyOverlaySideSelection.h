#pragma once

#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayRecords.h"

class QORPolyOverlayBodyBuilder;

// Finds the triangles of one of two operands that lie on a given side of the other, the *tool*, without
// winding numbers: the side is decided at the contact segments, and flooded from there up to the next ones.
//
// The exact forms ask how the triangles stand around a bar of the tool. The tolerant forms read the
// multiplicity that `ApplyRules` has given the segment, so the tool need not be cut. Selected triangles go to
// the builder, which may be null, with `value` as their orientation; it is also stored as their winding
// number for the tool.
namespace PolyOverlay {

enum SelectedSide : int {
  BehindTool = 1,  ///< inside a solid
  BeforeTool = -1,
  OnTool = 2,
  BothSidesOfTool = 3,
};

/// The highest dimension of the operand's cells, -1 when it has none.
int GetHighestDimension(const QORPolyOverlayOperand* operand);

/// These two select a side with all that belongs to it: the pieces of a surface that close the cut through a
/// solid, and what no segment reaches. With `keepsWholeLumps` each side of a solid also has the lumps that a
/// surface leaves whole while it cuts others. S_FALSE when operands of these dimensions cannot be split.
HRESULT SelectOperandSide(QORPolyBodyOverlay& overlay, unsigned operand, int side, int value,
                          QORPolyOverlayBodyBuilder* builder, bool keepsWholeLumps);
HRESULT SelectOperandSideTol(QORPolyBodyOverlay& overlay, unsigned operand, int side, int value,
                             QORPolyOverlayBodyBuilder* builder, bool keepsWholeLumps);

// The rest needs an open `FloodScope`. Faces that are entered get the flag `Reached`.

HRESULT PropagateFromSegments(QORPolyBodyOverlay& overlay, unsigned operand, int side, int value,
                              QORPolyOverlayBodyBuilder* builder);

/// The side is the multiplicity, seen from the triangle on the segment's left: for the second operand of a
/// boolean +1 is outside. With `bothSides` the opposite side is marked as reached.
HRESULT PropagateFromSegmentsTol(QORPolyOverlayOperand* operand, int side, int value,
                                 QORPolyOverlayBodyBuilder* builder, bool bothSides);

HRESULT PropagateFromCosegment(QORPolyCosegment* cosegment, QORPolyOverlayBodyBuilder* builder, int side,
                               int value);
/// Fails when the flood arrives at a segment from its other side, unless that is tolerated.
HRESULT PropagateFromCosegmentTol(QORPolyCosegment* cosegment, QORPolyOverlayBodyBuilder* builder, int side,
                                  int value, bool tolerateOpposite);

/// The side of a triangle along the segment, whose third corner is `probe`. E_FAIL where the tool has a
/// border.
HRESULT GetSideAroundBar(const QORPolyCosegment* toolCosegment, QORPolyOverlayFace* face, int triangle,
                         const QORMathPoint& probe, int& side);
/// For a tool that is a wire: +1 on its left.
HRESULT GetSideAlongEdge(const QORPolyCosegment* toolCosegment, QORPolyOverlayFace* face, int triangle,
                         int& side);
/// S_FALSE when the segment has no orientation, or is no edge of the triangle.
HRESULT GetSideFromSegment(const QORPolyCosegment* cosegment, QORPolyOverlayFace* face, int triangle,
                           int& side);

}  // namespace PolyOverlay
