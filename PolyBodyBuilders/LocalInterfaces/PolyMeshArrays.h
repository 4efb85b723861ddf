#pragma once

#include <array>
#include <span>
#include <vector>

#include "PolyBarTriangles.h"
#include "QORMathBox.h"
#include "QORPolyDecoMeshBars.h"
#include "QORPolyMeshImpl.h"

class QORMathTransformation;

/// A mesh in flat arrays, for passes over all of it. They go by the mesh's numbers, so entry 0 is not used.
namespace Poly {

/// The numbers of the triangles, ascending by their first, second and third corner and then by number.
std::vector<int> SortTriangles(const TriangleList& corners, int maxVertex);
/// Every vertex stands for itself.
std::vector<int> GetIdentityMap(const QORIPolyMesh& mesh);
/// Also of those without triangles.
QORMathBox GetBoxOfVertices(const QORIPolyMesh& mesh);
/// From its first vertex on, which a closed one has at the end again. What cannot be read is not a number.
std::vector<QORMathPoint> ReadPoints(const QORIPolyCurve& curve);
/// Whether each vertex lies on a side with an odd number of triangles; with `faces`, of triangles of one
/// face.
std::vector<bool> FindBorderVertices(const QORIPolyMesh& mesh, const QORPolySupportLayer* faces);
/// Those on the border of the whole mesh, ascending.
QORRawCollint FindHoleVertices(const QORIPolyMesh& mesh);

/// Cosine of the angle by which a surface turns at a sharp edge at least, 35 degrees.
inline constexpr double CosSharp = 0.819152;

inline constexpr int NoTriangle = -1, SeveralFaces = -2;
/// The only face around each vertex, or one of the two above.
std::vector<int> FindVertexFaces(const QORPolyDecoMeshBars& decorated);
/// For each triangle the first one of its piece: of what hangs together within its face by sides without a
/// bar.
std::vector<int> FindPieces(const QORPolyDecoMeshBars& decorated);

/// An editable copy without gaps in its numbers, moved if told so; null when a position is not finite.
zul::SharedPtr<QORPolyMeshImpl> CopyMesh(const QORIPolyMesh& mesh,
                                         const QORMathTransformation* transformation);

inline QORMathPoint PositionOf(const QORIPolyMesh& mesh, int vertex) {
  QORMathPoint position;
  mesh.GetVertexPosition(vertex, position);
  return position;
}
inline bool IsInitialised(const QORPolyDecoMeshBars* decorated) {
  return decorated && decorated->GetPolyMesh();
}

}  // namespace Poly
