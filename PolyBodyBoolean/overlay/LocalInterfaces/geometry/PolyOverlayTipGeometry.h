#pragma once

#include <span>

#include "PolyOverlayKeys.h"
#include "QORIPolyVertexLayer.h"
#include "QORPolyOverlayExactPoint.h"

class QORIPolyMesh;

// Positions, normals and tolerances at a tip, for which all faces around it have a say.

namespace PolyOverlay {

/// Returns the handle of a tip in an overlay whose faces carry exact points. Without them, and for a tip that
/// lies in no face, `status` becomes E_FAIL and the handle means nothing.
QORPolyOverlayExactPoint GetExactPosition(const QORPolyBodyOverlay& overlay, const Tip& tip,
                                          HRESULT* status = nullptr);
QORPolyOverlayExactPoint GetExactPosition(const QORPolyOverlayTip* tip, HRESULT* status = nullptr);

/// Returns one position for tips that are to be merged: that of the point between two tips, among those that
/// have their own position, which is nearest to their mean; without such a point, that of the tip nearest to
/// the mean of the tips. Without a tip it is the largest double in each coordinate.
QORMathPoint GetPositionFromTipsCluster(std::span<QORPolyOverlayTip* const> tips);

/// Returns a better place than the usual one for tips that a tolerance brings together: if there is one near
/// them that lies in the planes of all triangles around them, it is that. So a large triangle does not tilt
/// because a small one beside it is cut or merged within the tolerance. In an overlay of a single body, whose
/// gaps are to be closed, it is always the usual one.
QORMathPoint MoveIntoPlanesOfTips(std::span<QORPolyOverlayTip* const> tips, const QORMathPoint& usual);
/// Does that with the position of `GetPositionFromTipsCluster`.
QORMathPoint GetPositionInPlanesOfTips(std::span<QORPolyOverlayTip* const> tips);

/// Writes the unit normal at a tip, in which each face around it weighs as much as its angle there.
void ComputeTipNormal(QORMathVector& normal, const QORPolyBodyOverlay& overlay, const Tip& tip);
/// Computes the normal at a tip anew in each face around it that has normals. These faces become editable.
HRESULT UpdateTipNormals(QORPolyBodyOverlay& overlay, const Tip& tip);
/// Does that for every vertex of the face whose normal points far away from one of its triangles.
HRESULT RepairFaceNormals(QORPolyOverlayFace* face);  // spare
/// Writes the sum of the normals around one vertex of a mesh, weighted by their angles, into a layer.
HRESULT ComputeMeshVertexNormal(int vertex, const QORIPolyMesh& mesh,
                                QORIPolySurfaceVertexNormalLayer& normals);

/// Returns a little more than the step of the grid, or 0 without one.
double GetGridTolerance(const QORPolyExactArithmetic& arithmetic);
/// Returns the overlaying tolerance of a tolerant run, unless `forReclassification` is set, and else the
/// reclassification tolerance; but never less than GetGridTolerance.
double GetFlooredTolerance(const QORPolyBodyOverlay& overlay, bool forReclassification);

/// Returns the largest difference of a coordinate between a vertex and the corners of a triangle; 0 when one
/// of the two does not exist.
double GetTriangleVertexSpread(const QORPolyOverlayFace* face, int triangle, int vertex);

}  // namespace PolyOverlay
