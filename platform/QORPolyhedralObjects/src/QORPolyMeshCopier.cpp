/*
 * Appends the vertices and triangles of one mesh to another, moved by a transformation if there is
 * one, and carries over normals, texture coordinates and UV where both meshes have the layer.
 * Vertices come first, because the triangles find their new corners through the vertex map. The
 * same map then lets the second method copy a line that runs on the source.
 */
#include "QORPolyMeshCopier.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "TransformNormals.h"

// Stops at the first failure; what has been added to the target until then stays there.
HRESULT QORPolyMeshCopier::Copy(const QORIPolyMesh& source, const QORMathTransformation* transformation,
                                QORIPolyMesh& target, QORRawCollint* vertexMap, QORRawCollint* triangleMap) {
  // Triangles need the vertex map even when the caller does not want it.
  QORRawCollint own;
  QORRawCollint& vertices = vertexMap ? *vertexMap : own;
  if (vertices.Size() < source.GetMaxVertexIndex()) vertices.Resize(source.GetMaxVertexIndex());
  if (triangleMap && triangleMap->Size() < source.GetMaxTriangleIndex())
    triangleMap->Resize(source.GetMaxTriangleIndex());

  const auto fromNormals = source.GetVertexNormalLayer(), toNormals = target.GetVertexNormalLayer();
  const auto fromTexture = source.GetVertexTextureCoordLayer(),
             toTexture = target.GetVertexTextureCoordLayer();
  const auto fromUV = source.GetVertexUVLayer(), toUV = target.GetVertexUVLayer();
  const TransformNormals moveNormal(transformation ? *transformation : QORMathTransformation());
  const bool mirrored = transformation && transformation->IsReflection();

  // The ends are fixed here, so that a mesh can be appended to itself.
  const QORIPolySurfaceVertexIterator sourceVertices(source);
  const QORIPolyMeshTriangleIterator sourceTriangles(source);
  for (const int vertex : QORIPolySurfaceVertexIterator(sourceVertices)) {
    int& copy = vertices[vertex];
    // An entry other than 0 means that the vertex is already in the target. A caller can fill in
    // entries beforehand, and the triangles then use those vertices: with 7 at place 3, corner 3
    // becomes 7 and no vertex is added.
    if (copy) continue;
    QORMathPoint position;
    HRESULT result = source.GetVertexPosition(vertex, position);
    if (SUCCEEDED(result))
      result = target.AddVertex(transformation ? *transformation * position : position, copy);
    if (FAILED(result)) return result;
    if (fromNormals && toNormals) {
      QORMathVector normal;
      fromNormals->Get(vertex, normal);
      toNormals->Set(copy, transformation ? moveNormal(normal) : normal);
    }
    QORMathPoint2D pair;
    // A vertex without a pair in the source gets none in the target.
    if (fromTexture && toTexture && SUCCEEDED(fromTexture->Get(vertex, pair))) toTexture->Set(copy, pair);
    if (fromUV && toUV && SUCCEEDED(fromUV->Get(vertex, pair))) toUV->Set(copy, pair);
  }
  for (const int triangle : QORIPolyMeshTriangleIterator(sourceTriangles)) {
    int a, b, c, copy;
    HRESULT result = source.GetTriangle(triangle, a, b, c);
    // A reflection turns each triangle inside out, and swapping two corners turns it back: 1 2 3
    // is added as 1 3 2.
    if (mirrored) std::swap(b, c);
    if (SUCCEEDED(result)) result = target.AddTriangle(vertices[a], vertices[b], vertices[c], copy);
    if (FAILED(result)) return result;
    // Only triangles that were added get an entry, so gaps in the source numbering are not filled
    // in.
    if (triangleMap) (*triangleMap)[triangle] = copy;
  }
  return S_OK;
}

HRESULT QORPolyMeshCopier::Copy(const QORIPolySurfaceVertexLine& source, QORPolySurfaceVertexLine& target,
                                const QORRawCollint& vertexMap) {
  for (const int vertex : QORPolyCurveVertexIterator(source)) {
    const int place = source.GetSurfaceVertex(vertex);
    // The map may belong to a smaller mesh than the line does.
    if (place > vertexMap.Size()) return E_INVALIDARG;
    // Place 0 has no entry in the map and is passed on as 0, so the target keeps as many vertices
    // as the source.
    const HRESULT result = target.AppendSurfaceVertex(place ? vertexMap[place] : 0);
    if (FAILED(result)) return result;
  }
  return S_OK;
}
