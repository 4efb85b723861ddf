/*
 * Builds a body for inspection in which each tolerant patch becomes a face of its own. It overlays
 * the body with itself alone to get triangle keys that fit the patch ids, sorts the triangles into
 * one mesh per patch, and then makes a face of each mesh.
 */
#include <map>

#include "PolyHWOIPatchInfo.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMeshImpl.h"

namespace Poly::HWO::Debug {

// Both exits return S_FALSE, so a null result is what tells that the overlay failed. Otherwise the
// caller owns the result. The optional face pointer is written just if there are self-intersection
// triangles outside the patches.
HRESULT BuildTolerantPatch(const QORPolyBody& body, const IPatchInfo& patches, QORPolyBody*& result,
                           QORPolyFace** selfIntersectionFace) {
  result = nullptr;
  // An overlay of the same body gives its faces the same ids.
  const auto options = std::make_shared<QORPolyBodyOverlayOptions>();
  options->SetAcceptNonManifoldElement(true);
  const QORPolyBodyOperandInfo operand{const_cast<QORPolyBody*>(&body), nullptr, 0};
  std::shared_ptr<QORPolyBodyOverlay> overlay;
  const QORMathTransformation* frame = nullptr;
  if (FAILED(PolyOverlay::ComputeOverlayRange(options, {&operand, 1}, overlay, frame, nullptr)))
    return S_FALSE;

  struct PatchMesh {
    zul::SharedPtr<QORPolyMeshImpl> mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    std::map<PolyOverlay::Tip, int> vertices;
  };
  std::map<int, PatchMesh> meshes;
  for (const PolyOverlay::Triangle& key : PolyOverlay::OverlayFaceIterator(*overlay)) {
    const int id = patches.GetPatchId({key.cellId, key.triangle});
    // Self-intersection triangles without a patch are gathered under NoPatch. One that has a patch
    // stays with it.
    if (id == IPatchInfo::NoPatch && !patches.IsSelfIntersectionTriangle({key.cellId, key.triangle}))
      continue;
    PatchMesh& patch = meshes[id];
    PolyOverlay::Tip tips[3];
    PolyOverlay::GetTriangleTipHandles(*overlay, key, tips);
    // A new map entry holds 0, which stands for a vertex not yet added. Tips are shared within a
    // patch, while neighbouring patches get their own copies.
    for (const PolyOverlay::Tip& tip : tips)
      if (int& vertex = patch.vertices[tip]; vertex == 0)
        patch.mesh->AddVertex(PolyOverlay::GetTipHandlePosition(*overlay, tip), vertex);
    int triangle = 0;
    patch.mesh->AddTriangle(patch.vertices[tips[0]], patch.vertices[tips[1]], patch.vertices[tips[2]],
                            triangle);
  }

  zul::SharedPtr<QORPolyBody> made = QORPolyBody::NewNative();
  for (const auto& [id, patch] : meshes) {
    QORPolyFace* const face = made->MakeFace(patch.mesh.get());
    if (id == IPatchInfo::NoPatch && selfIntersectionFace) *selfIntersectionFace = face;
  }
  result = made.Detach();
  return S_FALSE;
}

}  // namespace Poly::HWO::Debug
