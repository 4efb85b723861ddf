#include "PolyOverlayPatchRegionBody.h"

#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayMarks.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

/// Makes a face of the triangles with patches that hang together with `seed` in its face.
HRESULT BuildRegion(QORPolyOverlayTriangle* seed, Marks& taken, QORPolyOverlayBodyBuilder& builder) {
  QORPolyOverlayFace* const face = seed->GetFace();
  for (std::vector<const QORPolyOverlayTriangle*> open = {seed}; !open.empty();) {
    const QORPolyOverlayTriangle* const triangle = open.back();
    open.pop_back();
    builder.AddTriangle(triangle->index, triangle->vertex, 1);
    for (int i = 0; i < 3; ++i) {
      for (const OrientedTriangle& around : EdgeTriangles(face, triangle->vertex[i], triangle->vertex[(i + 1) % 3])) {
        const QORPolyOverlayTriangle* const neighbor = around.GetTriangle();
        if (neighbor && neighbor->patches && taken.Set(neighbor)) open.push_back(neighbor);
      }
    }
  }
  return builder.BuildFaces(face, /*sameOrientation=*/false);
}

}  // namespace

HRESULT PatchRegionBody::Build(const QORPolyBodyOverlay& overlay, int operand,
                               const std::function<void(QORPolyBody&)>& show) {
  if (!overlay.GetOperand(operand)) return S_FALSE;
  QORPolyOverlayBodyBuilder builder(overlay, nullptr, nullptr, /*removeSmallCells=*/false, nullptr);
  QORSetOfInt kept;
  kept.Insert(operand);
  constexpr bool skin[4] = {false, false, true, false};
  HRESULT code = builder.BeginBody(kept, skin, /*rebuildOperand=*/true, /*native=*/false, /*solid=*/false);

  Marks taken;
  for (QORPolyOverlayTriangle* triangle : overlay.Triangles())
    if (SUCCEEDED(code) && triangle->patches && triangle->GetOperand()->index == operand && taken.Set(triangle))
      code = BuildRegion(triangle, taken, builder);
  if (FAILED(code)) return builder.AbandonBody(code);

  QORPolyBody* made = nullptr;
  code = builder.EndBody(made);
  if (const auto body = zul::SharedPtr<QORPolyBody>::Attach(made)) show(*body);
  return code;
}

}  // namespace PolyOverlay
