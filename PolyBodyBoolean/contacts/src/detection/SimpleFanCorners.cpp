/*
 * Merges the meshes of all faces of an overlay into one, so that the triangles around a vertex on
 * a border can be judged together and not face by face. The constructor numbers the points, asks
 * `FindSimpleFans` which of them have a simple fan, and overwrites the numbers of the others with
 * -1. `Get` then only looks numbers up, so equal non-negative numbers on two triangles mean one
 * proven vertex.
 */
#include "SimpleFanCorners.h"

#include "PolyLargeArray.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementSimpleFans.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {

namespace {

/// Adds a face to one mesh of all, in which the faces around an edge or a vertex share its points. Returns
/// the point of each vertex.
std::vector<int> AppendFace(const QORPolyOverlayFace& face, Poly::Map<Tip, int>& borderPoints,
                            Poly::MeshArrangement::MeshAccess& all) {
  std::vector<int> points(face.mesh->GetMaxVertexIndex() + 1, -1);
  // Mesh vertices count from 1, so entry 0 stays -1, as does a vertex without a position.
  for (int vertex = 1; vertex < std::ssize(points); ++vertex) {
    QORMathPoint position;
    if (FAILED(face.mesh->GetVertexPosition(vertex, position))) continue;
    const Tip key = MakeTipKey(&face, vertex);
    // A key of another cell means that the vertex lies on a border. If face 4 has stored it as
    // point 12, face 7 finds 12 here and adds no second point.
    if (key.cellId != face.id && borderPoints.Locate(key, points[vertex])) continue;
    points[vertex] = static_cast<int>(all.points.size());
    all.points.push_back(position);
    if (key.cellId != face.id) borderPoints.Insert(key, points[vertex]);
  }
  for (int triangle = 1, a, b, c; triangle <= face.mesh->GetMaxTriangleIndex(); ++triangle)
    if (SUCCEEDED(face.mesh->GetTriangle(triangle, a, b, c)))
      all.corners.push_back({points[a], points[b], points[c]});
  return points;
}

}  // namespace

SimpleFanCorners::SimpleFanCorners(const QORPolyBodyOverlay& overlay) : _numbers(overlay.GetMaxCellId() + 1) {
  Poly::MeshArrangement::MeshAccess all;
  Poly::Map<Tip, int> borderPoints;
  const std::vector<QORPolyOverlayFace*> faces = CollectFaceCells(overlay);
  // Border vertices count once for each face here, so the sums may exceed what is appended.
  std::size_t nbPoints = 0, nbTriangles = 0;
  for (const QORPolyOverlayFace* face : faces) {
    nbPoints += face->mesh->GetNbVertices();
    nbTriangles += face->mesh->GetNbTriangles();
  }
  Poly::ReserveLarge(all.points, nbPoints, overlay.GetThreadMode());
  Poly::ReserveLarge(all.corners, nbTriangles, overlay.GetThreadMode());
  // Runs in sequence, since each face reads and extends the same map and arrays.
  for (const QORPolyOverlayFace* face : faces) _numbers[face->id] = AppendFace(*face, borderPoints, all);
  std::vector<char> isSimple = FindSimpleFans(all, overlay.GetThreadMode());

  // Two edges between the same vertices may lie on each other, which is a contact.
  for (const QORPolyOverlayEdge* edge : CollectEdgeCells(overlay)) {
    const QORPolyOverlayVertex *start = edge->GetStartVertexCell(), *end = edge->GetEndVertexCell();
    if (!start || !end || edge->GetNbCurveBars() != 1 || CountCommonEdgeCells(start, end) < 2) continue;
    for (const QORPolyOverlayVertex* vertex : {start, end})
      if (const int* point = borderPoints.Find(Tip(vertex, 0))) isSimple[*point] = false;
  }
  for (std::vector<int>& ofFace : _numbers)
    for (int& point : ofFace)
      if (point >= 0 && !isSimple[point]) point = -1;
}

SimpleFanCorners::Corners SimpleFanCorners::Get(const TriangleGeometryRecord& triangle) const {
  if (_numbers.empty()) return {-1, -1, -1};
  // The face must have been in the overlay at construction, as its id is not checked.
  const std::vector<int>& points = _numbers[triangle.cell->id];
  return {points[triangle.vertices[0]], points[triangle.vertices[1]], points[triangle.vertices[2]]};
}

}  // namespace PolyOverlay
