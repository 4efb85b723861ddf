#pragma once

#include <array>
#include <vector>

#include "PolyOverlayTipInsertion.h"
#include "QORPolyOverlayTriangulatorN.h"

class QORPolyVertex2D;

/// Triangulates the polygon that an overlay triangle carries, and writes the pieces into the face's mesh. All
/// functions throw `ExceptionHR`.
namespace PolyOverlay {

/// The corners of a piece, in the order in which its triangle turns.
using Piece = std::array<const QORPolyOverlayTip*, 3>;

/// What is left of the drawing of a triangle that nobody will look at again.
struct Subdivision {
  QORPolyOverlayTriangle* triangle;
  std::vector<Piece> pieces;  ///< none when the triangle is not cut
};

/// Cuts the faces of the polygon into triangles. They are Delaunay in the chart or, with `tipPosition`, in
/// space. That matters: the tips of one straight cut are not quite in line in the chart, and a sliver between
/// three of them would be flat or folded in space. Without a polygon it does nothing.
void TriangulateTrianglePolygon(const QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                                const QORPolyOverlayTriangulatorN::TipPosition* tipPosition);
/// The same for a drawing that the triangle does not hold.
void TriangulatePolygon(const QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                        QORPolyPolygon2D& polygon,
                        const QORPolyOverlayTriangulatorN::TipPosition* tipPosition);

/// Gives the tips of each face of a triangulated drawing, or nothing when it has only one face.
std::vector<Piece> CollectPieces(const QORPolyPolygon2D& polygon);

/// Adds the triangles of the polygon, whose tips must be vertices by now, to the mesh as children of the
/// triangle, and drops the polygon. A polygon of one face adds nothing.
void WriteTrianglePolygon(QORPolyOverlayTriangle* triangle, const ChildCallback& callback);

/// Judges the flip of the bar from a to b into the one from c to d, for `QORPolyRegularizeOper2D`. A bar
/// along a side of the triangle that passes over a tip is to go, and none is to come.
int SidePieceFlipRule(const QORPolyOverlayTriangle* triangle, const QORPolyVertex2D* a,
                      const QORPolyVertex2D* b, const QORPolyVertex2D* c, const QORPolyVertex2D* d);

}  // namespace PolyOverlay
