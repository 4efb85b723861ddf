#pragma once

#include <memory>

#include "PolyMap.h"
#include "PolyOverlayForward.h"

class QORPolyBar2D;
class QORPolyPolygonWNBuilder2D;
class QORPolyVertex2D;

/// Draws a triangle, with the implicit tips and bars that lie on it, as a planar graph.
///
/// The plane is the triangle's barycentric chart: a place with the weights (b0, b1, b2) is drawn at (b1, b2),
/// so the corners are (0, 0), (1, 0) and (0, 1). No position in space is read, and the tips on a side are
/// exactly in line. Each vertex carries its tip as attribute, and each bar its overlay bar, if it has one.
namespace PolyOverlay {

using TipVertexMap = Poly::Map<const QORPolyOverlayTip*, QORPolyVertex2D*>;
/// For a bar on a side: +1 when it runs as the triangle turns, else -1. For a bar inside: 0.
using BarOrientationMap = Poly::Map<const QORPolyBar2D*, int>;

/// Adds the drawing to a `QORPolyPolygon2D` or to a `QORPolyPolygonWNBuilder2D`; in the second the outline
/// winds once around the inside. With `consecutivePiecesOnly`, an implicit bar on a side is left out when it
/// passes over a tip. Both maps may be null. Returns false unless all contacts on the triangle and its sides
/// lead to implicit tips and bars; what was added by then stays. Only reads the overlay.
template <class Target>
bool BuildTriangleSimplePolygon(const QORPolyOverlayTriangle* triangle, Target& target,
                                bool consecutivePiecesOnly, BarOrientationMap* orientations,
                                TipVertexMap* vertices);

/// Makes a new polygon of the drawing and finds its faces. Returns false unless the drawing is a subdivision
/// of the triangle as it stands: no two bars cross, no two vertices coincide, no vertex lies on a bar.
bool BuildCheckedTrianglePolygon(const QORPolyBodyOverlay& overlay, const QORPolyOverlayTriangle* triangle,
                                 std::unique_ptr<QORPolyPolygon2D>& polygon);

/// Returns the bar of the side on which both tips lie, as corners or implicit tips; null when there is none.
QORPolyOverlayBar* FindCommonSide(const QORPolyOverlayTriangle* triangle, const QORPolyOverlayTip* a,
                                  const QORPolyOverlayTip* b);

}  // namespace PolyOverlay
