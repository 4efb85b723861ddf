/*
 * Closes holes with new triangles, either by projecting the boundary into a plane and
 * triangulating the polygon there or, for boundaries that no plane suits, by a non-planar filler.
 * S_FALSE means that a way does not fit and the next may be tried, while S_OK and failures end the
 * search. Nodes are numbered in the order of the boundary throughout, and the caller's list of
 * vertices translates these numbers into those of the mesh, so it must have an entry for each node
 * in the same order.
 */
#include "PolyOverlayFillOneHole.h"

#include <algorithm>
#include <array>
#include <span>

#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTipHoleBoundary.h"
#include "QORIPolyMesh.h"
#include "QORMathOBB.h"
#include "QORMathPlane.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFillNonPlanarHole.h"
#include "QORPolyFitPlaneToPointsOper.h"
#include "QORPolyOverlayFillHoleOptions.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolyRegularizeOper2D.h"
#include "QORPolyTriangulateOper2D.h"

namespace PolyOverlay {

namespace {

/// Tries the plane across which the boundary is thinnest, the one closest to its nodes, and then the two that
/// stand upright on the first.
HRESULT FillHolePlanar(const QORPolyExactArithmetic& exact, const QORIPolyHoleBoundary& boundary,
                       QORIPolyMesh& mesh, const std::vector<int>& vertices) {
  const std::span nodes(boundary.GetPositions(), static_cast<std::size_t>(boundary.GetNbNodes()));
  const QORMathOBB box(nodes);
  const QORMathVector& extents = box.GetHalfExtents();
  const int thinnest = extents.y < extents.z ? 1 : 2;
  std::vector<QORMathPlane> planes;
  // Each plane is spanned by two axes of the box, and the first leaves out the thinnest. If that
  // is 2, the planes are spanned by the axes 0 and 1, then 1 and 2, then 2 and 0.
  for (int i = 1; i <= 3; ++i)
    planes.emplace_back(box.GetCenter(), box.GetDirection((thinnest + i) % 3),
                        box.GetDirection((thinnest + i + 1) % 3));
  // Around an edge or a corner of a cube, each side of the box sees some nodes behind others.
  QORMathPlane fitted;
  // If no plane can be fitted, the three planes of the box remain.
  if (SUCCEEDED(QORPolyFitPlaneToPointsOper::Fit(nodes.data(), boundary.GetNbNodes(), fitted)))
    planes.insert(planes.begin() + 1, fitted);

  HRESULT code = S_FALSE;
  // Once a plane gives S_OK or fails, the others are skipped, so the mesh is not filled twice.
  for (const QORMathPlane& plane : planes)
    if (code == S_FALSE) code = FillHolePlanarInPlane(exact, boundary, mesh, vertices, plane);
  return code;
}

// Sums up twice the signed areas of a fan round the first point; parts outside a concave outline
// cancel out. The points (0,0), (0,1), (1,1) give -1 and so run clockwise. Fewer than three points
// give 0, which does not count as clockwise.
bool RunsClockwise(const std::vector<QORMathPoint2D>& points) {
  double area = 0;
  for (std::size_t i = 2; i < points.size(); ++i) {
    const QORMathPoint2D &o = points[0], &p = points[i - 1], &q = points[i];
    area += (p.x - o.x) * (q.y - o.y) - (p.y - o.y) * (q.x - o.x);
  }
  return area < 0;
}

}  // namespace

TipHoleBoundary::TipHoleBoundary(const QORPolyBodyOverlay& overlay, const HoleCycle& tips, bool withNormals,
                                 const QORMathVector& defaultNormal)
    : QORIPolyHoleBoundary(static_cast<int>(tips.size())), _withNormals(withNormals) {
  for (std::size_t i = 0; i < tips.size(); ++i) {
    _positions[i] = GetTipHandlePosition(overlay, tips[i]);
    if (withNormals) ComputeTipNormal(_normals[i], overlay, tips[i]);
    // Also covers tips at which the computed normal vanishes, so that no node is left without a
    // direction.
    if (_normals[i].SquareNorm() == 0) _normals[i] = defaultNormal;
  }
}

HRESULT FillOneHole(const QORPolyBodyOverlay& overlay, const HoleCycle& cycle, QORIPolyMesh& mesh,
                    const QORPolyOverlayFillHoleOptions& options, const std::vector<int>& vertices,
                    QORProgressCallback* progress) {
  if (cycle.size() < 3) return S_FALSE;
  const TipHoleBoundary boundary(overlay, cycle, /*withNormals=*/false, {0, 0, 1});
  // A negative maximum means no limit. A boundary exactly as long as the maximum is already
  // refused.
  if (options.GetMaxLength() >= 0 && boundary.Length() >= options.GetMaxLength()) return S_FALSE;

  HRESULT code = S_FALSE;
  for (const QORPolyOverlayFillHoleOptions::Method method : options.GetMethodOrder()) {
    if (method == QORPolyOverlayFillHoleOptions::Planar)
      code = FillHolePlanar(*overlay.GetArithmetic(), boundary, mesh, vertices);
    if (method == QORPolyOverlayFillHoleOptions::Robust)
      code = FillHoleRobust(boundary, mesh, vertices, options.RobustUseNormal(),
                            options.GetRobustMaxNumberOfBorderBars(), progress);
    // The order of the methods matters: the first that answers anything but S_FALSE decides, even
    // by failing.
    if (code != S_FALSE) break;
  }
  // S_FALSE counts as success here, so progress is completed for an unfilled hole, too, and a
  // cancellation at this point still turns into E_ABORT.
  return SUCCEEDED(code) && progress && !progress->SetProgress(100, 100) ? E_ABORT : code;
}

HRESULT FillHolePlanarInPlane(const QORPolyExactArithmetic& exact, const QORIPolyHoleBoundary& boundary,
                              QORIPolyMesh& mesh, const std::vector<int>& vertices,
                              const QORMathPlane& plane) {
  std::vector<QORMathPoint2D> points;
  for (int node = 0; node < boundary.GetNbNodes(); ++node)
    points.push_back(GetPlaneParameters(plane, boundary.GetPosition(node)));
  // Exchanging the coordinates mirrors the outline and makes it run counterclockwise. Reversing
  // the points would do so as well, but then their positions would no longer match the node
  // numbers.
  if (RunsClockwise(points))
    for (QORMathPoint2D& point : points) std::swap(point.x, point.y);

  QORPolyPolygon2D polygon;
  PolygonNodes nodes;
  const HRESULT code = BuildPolygon2D(exact, {points}, polygon, nodes);
  // The mesh is touched only after the polygon has proved usable, so a refused plane leaves
  // nothing behind for the next one.
  return code == S_OK ? TriangulatePolygon2DIntoMesh(exact, polygon, nodes, mesh, vertices) : code;
}

HRESULT FillFlatCycles(const QORPolyBodyOverlay& overlay, const std::vector<HoleCycle>& cycles,
                       QORIPolyMesh& mesh, const std::vector<int>& vertices) {
  std::vector<QORMathPoint> nodes;
  std::vector<std::size_t> ends;
  QORMathVector largest;
  for (const HoleCycle& cycle : cycles) {
    const std::size_t first = nodes.size();
    QORMathVector area;
    for (const Tip& tip : cycle) {
      nodes.push_back(GetTipHandlePosition(overlay, tip));
      // Adds the cross product for the triangle of the cycle's first node, the previous node and
      // this one. The term in the index keeps it at 0 for the very first node. At the start of a
      // later cycle the previous node belongs to another cycle, but does no harm, since the second
      // factor is zero.
      area = area +
             ((nodes[nodes.size() - 2 + (nodes.size() < 2)] - nodes[first]) ^ (nodes.back() - nodes[first]));
    }
    ends.push_back(nodes.size());
    if (area.SquareNorm() > largest.SquareNorm()) largest = area;
  }
  // The largest cycle sets the normal, so the direction of the others is seen relative to it, and
  // an opening within it that runs the other way stays opposite. At least one cycle with a node is
  // required.
  const QORMathPlane plane(nodes[0], largest);
  std::vector<std::vector<QORMathPoint2D>> outlines(cycles.size());
  for (std::size_t node = 0, outline = 0; node < nodes.size(); ++node) {
    // Cycles of 4 and 3 nodes have the ends 4 and 7, so node 4 starts the second outline. This
    // advances by one outline at a time and therefore needs cycles that are not empty.
    if (node == ends[outline]) ++outline;
    outlines[outline].push_back(GetPlaneParameters(plane, nodes[node]));
  }
  QORPolyPolygon2D polygon;
  PolygonNodes numbers;
  const QORPolyExactArithmetic& exact = *overlay.GetArithmetic();
  const HRESULT code = BuildPolygon2D(exact, outlines, polygon, numbers);
  return code == S_OK ? TriangulatePolygon2DIntoMesh(exact, polygon, numbers, mesh, vertices) : code;
}

// Accepts only outlines that the builder leaves exactly as they were given. Its failures are
// reported as S_FALSE, so that callers can go on to another plane.
HRESULT BuildPolygon2D(const QORPolyExactArithmetic& exact,
                       const std::vector<std::vector<QORMathPoint2D>>& outlines, QORPolyPolygon2D& polygon,
                       PolygonNodes& nodes) {
  polygon.Clear();
  nodes.clear();
  QORPolyPolygonWNBuilder2D builder(exact, polygon);
  int count = 0;
  for (const std::vector<QORMathPoint2D>& outline : outlines) {
    std::vector<QORPolyVertex2D*> corners(outline.size());
    for (std::size_t i = 0; i < outline.size(); ++i) {
      if (builder.AddVertex(outline[i], corners[i]) != S_OK) return S_FALSE;
      // Numbers run on through all outlines, which is why the vertices of several cycles have to
      // be listed one cycle after another.
      nodes[corners[i]] = count++;
    }
    for (std::size_t i = 0; i < outline.size(); ++i)
      if (QORPolyBar2D* bar = nullptr;
          FAILED(builder.AddBar(corners[i], corners[(i + 1) % outline.size()], 1, bar)))
        return S_FALSE;
  }
  if (builder.Run(QORPolyPolygonWNBuilder2D::WindingRule()) != S_OK) return S_FALSE;

  // Wherever the outline has met itself, the builder has added, merged or split something.
  const bool isUnchanged = polygon.GetNbVertices() == count && polygon.GetMaxVertexIndex() == count &&
                           polygon.GetNbBars() == count && polygon.GetMaxBarIndex() == count;
  // An outline may be unchanged and still enclose no face, which would give a fill without
  // triangles.
  return isUnchanged && !QORPolyFaceIter2D(polygon, true).End() ? S_OK : S_FALSE;
}

HRESULT TriangulatePolygon2DIntoMesh(const QORPolyExactArithmetic& exact, QORPolyPolygon2D& polygon,
                                     const PolygonNodes& nodes, QORIPolyMesh& mesh,
                                     const std::vector<int>& vertices) {
  const QORPolyRegularizeOper2D regularizer(exact);
  QORPolyTriangulateOper2D triangulator(exact);
  triangulator.SetRegularizeOperator(&regularizer);
  HRESULT code = triangulator.Run(polygon);
  for (QORPolyFaceIter2D face(polygon, true); !face.End() && code == S_OK; ++face) {
    std::array<QORPolyVertex2D*, 3> corners;
    // A face that is not a triangle ends the run with an error; triangles added before it stay in
    // the mesh.
    if (!QORPolyPolygonTools2D::GetTriangularFace(*face, corners)) return E_FAIL;
    int triangle = 0;
    // Leads from the corner to its node number and from there to the mesh vertex. The lookup
    // throws for unknown corners, so the triangulation must get by with the vertices of the
    // outlines.
    code = mesh.AddTriangle(vertices[nodes.at(corners[0])], vertices[nodes.at(corners[1])],
                            vertices[nodes.at(corners[2])], triangle);
  }
  return code;
}

HRESULT FillHoleRobust(const QORIPolyHoleBoundary& boundary, QORIPolyMesh& mesh,
                       const std::vector<int>& vertices, bool useNormals, int maxBorderBars,
                       QORProgressCallback* progress) {
  // A maximum below 1 means no limit. With a maximum of 100, a boundary of 99 nodes is filled and
  // one of 100 is not.
  if (maxBorderBars >= 1 && boundary.GetNbNodes() >= maxBorderBars) return S_FALSE;
  QORPolyFillNonPlanarHole filler;
  filler.SetMeasure(useNormals && boundary.GetNormals() ? QORPolyFillNonPlanarHole::AreaAndNormals
                                                        : QORPolyFillNonPlanarHole::Area);
  filler.SetProgressCallback(progress);
  filler.SetBoundaryData(boundary.GetNbNodes(), boundary.GetPositions(), boundary.GetNormals());
  QORRawCollint numbers;
  for (const int vertex : vertices) numbers.Append(vertex);
  const HRESULT code = filler.Run();
  return code == S_OK ? filler.GetResult(mesh, &numbers) : code;
}

}  // namespace PolyOverlay
