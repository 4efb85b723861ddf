#pragma once

#include <map>

#include "PolyOverlayHoleCycles.h"
#include "QORMathPoint.h"
#include "QORMathPoint2D.h"

class QORIPolyHoleBoundary;
class QORIPolyMesh;
class QORMathPlane;
class QORPolyExactArithmetic;
class QORPolyPolygon2D;
class QORPolyVertex2D;
class QORProgressCallback;

// The triangles of one hole, which turn as its cycle runs. `vertices` gives the vertex of the mesh for each
// node. All answer S_FALSE, with nothing added, for a hole that they cannot or may not fill.
namespace PolyOverlay {

/// Tries the methods of the options in their order.
HRESULT FillOneHole(const QORPolyBodyOverlay& overlay, const HoleCycle& cycle, QORIPolyMesh& mesh,
                    const QORPolyOverlayFillHoleOptions& options, const std::vector<int>& vertices,
                    QORProgressCallback* progress);
/// Needs a boundary whose projection into the plane is a simple polygon.
HRESULT FillHolePlanarInPlane(const QORPolyExactArithmetic& exact, const QORIPolyHoleBoundary& boundary,
                              QORIPolyMesh& mesh, const std::vector<int>& vertices,
                              const QORMathPlane& plane);
/// Fills what cycles in one plane wind around. Those that turn the other way leave it open.
HRESULT FillFlatCycles(const QORPolyBodyOverlay& overlay, const std::vector<HoleCycle>& cycles,
                       QORIPolyMesh& mesh, const std::vector<int>& vertices);
HRESULT FillHoleRobust(const QORIPolyHoleBoundary& boundary, QORIPolyMesh& mesh,
                       const std::vector<int>& vertices, bool useNormals, int maxBorderBars,
                       QORProgressCallback* progress);

/// The node of each vertex of a polygon.
using PolygonNodes = std::map<const QORPolyVertex2D*, int>;
/// Makes the faces around which the outlines wind. Answers S_FALSE if they cross or touch themselves or each
/// other. The nodes are counted through all outlines.
HRESULT BuildPolygon2D(const QORPolyExactArithmetic& exact,
                       const std::vector<std::vector<QORMathPoint2D>>& outlines, QORPolyPolygon2D& polygon,
                       PolygonNodes& nodes);
HRESULT TriangulatePolygon2DIntoMesh(const QORPolyExactArithmetic& exact, QORPolyPolygon2D& polygon,
                                     const PolygonNodes& nodes, QORIPolyMesh& mesh,
                                     const std::vector<int>& vertices);

}  // namespace PolyOverlay
