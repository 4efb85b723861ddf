/*
 * Checks that the edges and triangles of a body fit together and logs each finding with its cell
 * in the body's diagnosis. Faces are tested first, then edges. The result is S_FALSE as soon as
 * something was logged.
 */
#include "QORPolyBodyChecker.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBodyBoundingEdgesChecker.h"
#include "QORPolyBodyDiagnosis.h"

namespace {

bool HasVerticesWithoutTriangle(const QORIPolyMesh& mesh) {
  std::vector<bool> used(mesh.GetMaxVertexIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    if (SUCCEEDED(mesh.GetTriangle(triangle, corners)))
      for (const int corner : corners) used[corner] = true;
  }
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    if (!used[vertex]) return true;
  return false;
}

/// Returns true if the line jumps between two vertices of the mesh that no triangle joins.
bool LeavesTriangles(const QORIPolySurfaceVertexLine& line, const QORIPolyMesh& mesh) {
  if (mesh.GetNbTriangles() == 0) return false;
  QORRawCollint onBar;
  // A closed line starts from its last vertex, so that the closing segment is tested too.
  // Otherwise 0 means that there is no segment yet.
  int previous = line.IsClosed() ? line.GetSurfaceVertex(line.GetLastVertex()) : 0;
  for (const int row : QORPolyCurveVertexIterator(line)) {
    const int vertex = line.GetSurfaceVertex(row);
    if (previous != 0 && previous != vertex &&
        (FAILED(mesh.GetTriangleNeighborsOfBar(previous, vertex, onBar)) || onBar.IsEmpty()))
      return true;
    previous = vertex;
  }
  return false;
}

}  // namespace

HRESULT QORPolyBodyChecker::FullCheck(QORPolyBody& body) {
  HRESULT result = S_OK;
  const auto log = [&](int code, const QORPolyCell* cell) {
    Poly::GetDiagnosis(body)->LogError(code, cell);
    result = S_FALSE;
  };
  Poly::GetDiagnosis(body)->Clear();
  for (const QORPolyFace* const face : body.GetFaces()) {
    const QORIPolyMesh* const mesh = face->GetMesh();
    // Ends the check early but keeps what was logged so far. The edge loop relies on this when it
    // dereferences the meshes.
    if (!mesh) return E_FAIL;
    // A failure of the border check is logged like an open border.
    if (QORPolyBodyBoundingEdgesChecker::Check(*face) != S_OK) log(BorderWithoutEdge, face);
    if (HasVerticesWithoutTriangle(*mesh)) log(VerticesWithoutTriangle, face);
  }
  for (const QORPolyEdge* const edge : body.GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses())
      if (const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
          line && use.face && LeavesTriangles(*line, *use.face->GetMesh())) {
        log(EdgeBesideTriangles, edge);
        // One entry for an edge is enough, however many of its uses leave the triangles.
        break;
      }
  return result;
}
