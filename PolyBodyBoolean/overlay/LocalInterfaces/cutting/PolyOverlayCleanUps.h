#pragma once

#include <span>

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "QORMathBox.h"
#include "QORResult.h"

/// What the stages do to a whole overlay between their main steps. Each walk stops at its first failure.
namespace PolyOverlay {

/// The length below which the overlay takes two tips for one: the resolution of its options, or else
/// `GetBoxScale`.
double GetTolerance(const QORPolyBodyOverlay& overlay);
/// What counts as rounding for bodies in this box: its mean extent, over the axes on which it has one, times
/// the default relative factor.
double GetBoxScale(const QORMathBox& box);
/// The same for the operands of an overlay. It never exceeds the tolerance of a tolerant run, since one
/// operand may be far smaller than the box.
double GetBoxScale(const QORPolyBodyOverlay& overlay);
/// At such an angle, planes that meet on one side of a body are no further apart than rounding on the other.
double GetAngleOfRounding();

/// Removes the segments on bars without length and the patches on triangles without area.
HRESULT RemoveContactsOnDegeneratedElements(QORPolyBodyOverlay& overlay);
/// The same for one element; nothing happens to one that is not degenerate.
HRESULT RemoveSegmentsOnDegenerateBar(QORPolyOverlayBar* bar);
HRESULT RemovePatchesOnDegenerateTriangle(QORPolyOverlayTriangle* triangle);

/// Visits the vertices of a face that no triangle uses, each with the cell that owns it and its number there.
HRESULT IterateOnIsolatedFaceVertices(
    QORPolyOverlayFace* face,
    Poly::FunctionRef<HRESULT(int vertex, QORPolyOverlayCell* owner, int number)> visit);
/// Removes these vertices, and the edges and vertices of the body that own one.
HRESULT RemoveIsolatedVertex(QORPolyOverlayFace* face);
HRESULT RemoveIsolatedVertex(QORPolyBodyOverlay& overlay);

/// Merges each triangle into the first one that has the same three vertices, and puts triangles without area
/// out of play.
HRESULT CheckFaceMesh(QORPolyOverlayFace* face, bool verbose);
HRESULT CheckOperandFaceMeshes(QORPolyBodyOverlay& overlay, int operandIndex, bool verbose);
/// Leaves one triangle of those that have the same three vertices, with the sum of their jumps.
HRESULT RemoveDuplicateTriangles(QORPolyOverlayFace* face);
/// Adds the jumps of all triangles that have the same vertices as one of the given ones to that one, and
/// removes them.
HRESULT RemoveDuplicateTriangles(QORPolyOverlayFace* face, std::span<const int> triangles,
                                 KeySet<int>& removed);

/// Merges the two points of each segment that lies on the same two elements as one of these points.
HRESULT CollapseRedundantSegments(QORPolyBodyOverlay& overlay);

/// Clears the flag `Reached` of all faces.
void ClearProcessedFlag(QORPolyBodyOverlay& overlay);
/// Clears the flood marks of the faces, and forgets the result faces of their triangles.
void ResetFaceMarks(QORPolyBodyOverlay& overlay);
void ResetFaceMarks(QORPolyOverlayOperand* operand);

}  // namespace PolyOverlay
