#pragma once

#include <functional>
#include <span>

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORResult.h"

/// Puts single new vertices into the meshes of a conformal overlay, and into all elements that coincide
/// there.
///
/// A new tip is implicit at first. It becomes adult when it and the implicit bars around it are written into
/// their cells; then the parent triangles are replaced by their children. After a failure, what was written
/// stays. Functions without a code throw `ExceptionHR`.
namespace PolyOverlay {

/// Is told the key of each triangle that is added to a face.
using ChildCallback = std::function<void(const Triangle& child)>;

/// Adds an implicit tip at the place that the weights give on the element. Returns the point that links the
/// tip, on its first side, to the element.
QORPolyOverlayPoint* InsertImplicitTip(QORPolyBodyOverlay& overlay, QORPolyOverlayElement* element,
                                       const double* weights);

/// Splits the bar and the triangles around it. Returns the reference of the new cluster, which is moved to
/// `target` when that is given.
QORPolyOverlayTip* InsertTipOnBar(QORPolyBodyOverlay& overlay, const Bar& bar, const double weights[2],
                                  const QORMathPoint* target = nullptr);
/// Splits the triangle into three. Returns the reference of the new cluster.
QORPolyOverlayTip* InsertTipInTriangle(QORPolyBodyOverlay& overlay, const Triangle& triangle,
                                       const double weights[3]);

/// Ties each triangle of the set that is not flat to all triangles that have the same three clusters of tips.
/// Empties the set.
HRESULT MergeTipsOfDegeneratedTriangles(QORPolyBodyOverlay& overlay, KeySet<Triangle>& triangles);

/// Adds the two children of a triangle whose side `bar` carries a new vertex; the parent stays.
void SplitTriangleAtSideTip(QORPolyOverlayFace* face, int triangle, QORPolyOverlayBar* bar,
                            const ChildCallback& callback);
/// Adds the three children of a triangle that carries a new vertex; the parent stays.
void SplitTriangleAtInnerTip(QORPolyOverlayFace* face, int triangle, const ChildCallback& callback);

/// Writes the implicit tips and bars that lie on a bar or in a triangle into the cell of that element. The
/// element itself stays, and so do the triangles of the mesh.
void MakeAdult(QORPolyOverlayElement* element);
/// Gives implicit bars, whose tips must be vertices by now, their numbers in their cells.
void MakeBarsExplicit(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayBar* const> bars);

}  // namespace PolyOverlay
