/*
 * Gives each face of a decorated mesh its own vertices where several faces meet. Open walks the
 * vertices that several faces use, adds one copy for each further face and moves the corners of
 * that face's triangles to it. UpdateVertexInfo carries the position and the layer values over to
 * the copy.
 */
#include "QORPolyDecoMeshBarsUnZipper.h"

#include "PolyMeshArrays.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace {

template <class Value>
void CopyValue(QORIPolyVertexLayer<Value>* layer, int from, int to) {
  Value value;
  // A missing layer, or one without a value at the vertex, leaves the copy as it is.
  if (layer && SUCCEEDED(layer->Get(from, value))) layer->Set(to, value);
}

}  // namespace

HRESULT QORPolyDecoMeshBarsUnZipper::Open() {
  if (!Poly::IsInitialised(_decorated)) return E_FAIL;
  QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  const QORPolySupportLayer& faces = *_decorated->GetFacetSupportLayer();
  const std::vector<int> vertexFaces = Poly::FindVertexFaces(*_decorated);
  QORRawCollint triangles;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    if (vertexFaces[vertex] != Poly::SeveralFaces) continue;
    mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
    QORMapOfIntToInt copies;  // by face
    for (const int triangle : triangles) {
      const int face = faces.Get(triangle);
      // The face of the first triangle, number 1, keeps the vertex. With faces 4, 4 and 7 around
      // it, only the triangle of 7 changes, to the single copy made for 7.
      if (face == faces.Get(triangles[1])) continue;
      int copy = 0;
      if (!copies.Locate(face, copy)) {
        if (const HRESULT result = mesh.AddVertex({}, copy); FAILED(result)) return result;
        UpdateVertexInfo(vertex, copy);
        copies.Insert(face, copy);
      }
      int corners[3];
      mesh.GetTriangle(triangle, corners);
      std::ranges::replace(corners, vertex, copy);
      if (const HRESULT result = mesh.UpdateTriangle(triangle, corners); FAILED(result)) return result;
    }
  }
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsUnZipper::UpdateVertexInfo(int from, int to) {
  if (!Poly::IsInitialised(_decorated)) return E_FAIL;
  QORIPolyMesh& mesh = *_decorated->GetPolyMesh();
  QORMathPoint position;
  if (FAILED(mesh.GetVertexPosition(from, position)) || FAILED(mesh.SetVertexPosition(to, position)))
    return E_FAIL;
  CopyValue(_decorated->GetNormalLayer(), from, to);
  CopyValue(_decorated->GetTexCoordLayer(), from, to);
  CopyValue(_decorated->GetUVLayer(), from, to);
  return S_OK;
}
