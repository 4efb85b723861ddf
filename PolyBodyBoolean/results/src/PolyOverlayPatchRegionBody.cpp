// QORPolyOverlayBodyBuilder would clean up the contacts first. These bodies are made between two stages, and
// must not change what the next one finds, so they get bare faces, without edges and vertices.

#include "PolyOverlayPatchRegionBody.h"

#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayMarks.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

/// `numbers` leads from the vertices of the face to those of the mesh.
HRESULT CopyTriangle(const QORPolyOverlayTriangle* triangle, QORMapOfIntToInt& numbers,
                     QORPolyMeshImpl& mesh) {
  int corners[3] = {}, copy = 0;
  for (int i = 0; i < 3; ++i)
    if (!numbers.Locate(triangle->vertex[i], corners[i]) &&
        SUCCEEDED(mesh.AddVertex(triangle->corner[i], corners[i])))
      numbers.Insert(triangle->vertex[i], corners[i]);
  return mesh.AddTriangle(corners[0], corners[1], corners[2], copy);
}

/// Makes a face of the triangles with patches that hang together with `seed` in its face.
HRESULT BuildRegion(const QORPolyOverlayTriangle* seed, Marks& taken, QORPolyBody& body) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  QORMapOfIntToInt numbers;
  for (std::vector<const QORPolyOverlayTriangle*> open = {seed}; !open.empty();) {
    const QORPolyOverlayTriangle* const triangle = open.back();
    open.pop_back();
    if (const HRESULT code = CopyTriangle(triangle, numbers, *mesh); FAILED(code)) return code;
    for (int i = 0; i < 3; ++i) {
      for (const OrientedTriangle& around :
           EdgeTriangles(seed->cell, triangle->vertex[i], triangle->vertex[(i + 1) % 3])) {
        const QORPolyOverlayTriangle* const neighbor = around.GetTriangle();
        if (neighbor && neighbor->patches && taken.Set(neighbor)) open.push_back(neighbor);
      }
    }
  }
  return body.MakeFace(mesh.get()) ? S_OK : E_FAIL;
}

}  // namespace

HRESULT PatchRegionBody::Build(const QORPolyBodyOverlay& overlay, int operand,
                               const std::function<void(QORPolyBody&)>& show) {
  if (!overlay.GetOperand(operand)) return S_FALSE;
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::New();
  Marks taken;
  for (const QORPolyOverlayTriangle* triangle : overlay.Triangles()) {
    if (!triangle->patches || triangle->GetOperand()->index != operand || !taken.Set(triangle)) continue;
    if (const HRESULT code = BuildRegion(triangle, taken, *body); FAILED(code)) return code;
  }
  if (body->GetNbFaces() > 0) show(*body);
  return S_OK;
}

}  // namespace PolyOverlay
