#include "QORPolyBodyIsClosed.h"

#include "JoinedMesh.h"
#include "QORIPolyMeshTriangleIterator.h"

using namespace Poly::Bodies;

namespace {

/// Returns true if a mesh surely has a bar with an odd number of triangles. It is quick, but may miss some.
bool IsSurelyOpen(const QORIPolyMesh& mesh) {
  std::uint64_t rest = 0;
  int corners[3];
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh))
    if (SUCCEEDED(mesh.GetTriangle(triangle, corners)))
      for (int i = 0; i < 3; ++i) rest ^= JoinedMesh::GetCodeOfBar(corners[i], corners[(i + 1) % 3]);
  return rest != 0;
}

}  // namespace

HRESULT QORPolyBodyIsClosed::IsBodyClosed(const QORPolyBody& body) {
  // A single face without an edge or a vertex has only itself to be closed by.
  if (body.GetNbFaces() == 1 && body.GetNbEdges() == 0 && body.GetNbVertices() == 0) {
    const QORPolyFace& face = *body.GetFaces().front();
    if (face.GetMesh() && face.GetVolumeUses().size() < 2 && IsSurelyOpen(*face.GetMesh())) return S_FALSE;
  }
  JoinedMesh joined;
  const HRESULT result = joined.Build(body);
  return FAILED(result) ? result : joined.IsEven() ? S_OK : S_FALSE;
}
