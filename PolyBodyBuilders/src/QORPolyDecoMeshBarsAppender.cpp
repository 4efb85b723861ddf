/*
 * Adds meshes, lines along their vertices, and free wires to one decorated mesh. A mesh goes in
 * before its lines, because AppendLine needs the vertex map that AppendMesh fills. Wires are only
 * stored and get no bars here.
 */
#include "QORPolyDecoMeshBarsAppender.h"

#include "PolyMeshArrays.h"
#include "QORMathTransformation.h"
#include "QORPolyLine.h"
#include "QORPolyMeshCopier.h"

QORPolyDecoMeshBarsAppender::QORPolyDecoMeshBarsAppender(QORPolyDecoMeshBars* decorated)
    : _decorated(decorated) {
  // Starts with an empty mesh, so whatever was decorated before is dropped.
  if (decorated) decorated->Init();
}

HRESULT QORPolyDecoMeshBarsAppender::AppendMesh(const QORIPolyMesh& mesh,
                                                const QORMathTransformation* transformation, int face,
                                                QORRawCollint* vertexMap, QORRawCollint* triangleMap) {
  if (!Poly::IsInitialised(_decorated) || face < 0) return E_FAIL;
  QORIPolyMesh& target = *_decorated->GetPolyMesh();
  const int last = target.GetMaxTriangleIndex();
  for (QORRawCollint* const map : {vertexMap, triangleMap})
    if (map) map->RemoveAll();
  const HRESULT result = QORPolyMeshCopier::Copy(mesh, transformation, target, vertexMap, triangleMap);
  // The new triangles are known by their numbers above the old maximum. They get their face even
  // if the copy failed partway.
  for (int triangle = last + 1; triangle <= target.GetMaxTriangleIndex(); ++triangle)
    _decorated->GetFacetSupportLayer()->Set(triangle, face);
  return result;
}

HRESULT QORPolyDecoMeshBarsAppender::AppendLine(const QORIPolySurfaceVertexLine& line, int support,
                                                const QORRawCollint& vertexMap) {
  if (!Poly::IsInitialised(_decorated)) return E_FAIL;
  int first = 0, last = 0, bar;
  for (const int vertex : QORPolyCurveVertexIterator(line)) {
    const int source = line.GetSurfaceVertex(vertex);
    const int copy = source >= 1 && source <= vertexMap.Size() ? vertexMap[source] : 0;
    // A vertex without a copy ends the line without an error, and bars laid so far stay.
    if (!copy) return S_OK;
    if (!first) first = copy;
    // Neighbours that became the same copy would give a bar without length.
    if (last && last != copy) _decorated->AddBar(last, copy, bar, support);
    last = copy;
  }
  // Copies 4, 5, 6 of a closed line give the bars 4-5, 5-6 and finally 6-4.
  if (line.IsClosed() && last != first) _decorated->AddBar(last, first, bar, support);
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsAppender::AppendWire(const QORIPolyCurve& curve,
                                                const QORMathTransformation* transformation) {
  if (!Poly::IsInitialised(_decorated)) return E_FAIL;
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const QORMathPoint& point : Poly::ReadPoints(curve)) {
    const QORMathPoint moved = transformation ? *transformation * point : point;
    // The line joins the wires only when complete, so a refused point leaves none behind.
    if (!moved.IsFinite()) return E_INVALIDARG;
    line->AppendVertex(moved);
  }
  _decorated->GetWires().Append(line);
  return S_OK;
}
