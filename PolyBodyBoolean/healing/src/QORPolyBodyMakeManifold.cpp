/*
 * Makes a body manifold by sending it alone through an overlay, running the manifold operator on
 * that, and building a new body from all triangles. The steps depend on their order: the operator
 * works on the overlay's cells, and the builder reads what the operator leaves. The builder
 * overrides each choice of an ordinary Boolean operation so that nothing is classified away.
 */
#include "QORPolyBodyMakeManifold.h"

#include "PolyOverlayCreation.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayMakeManifold.h"
#include "QORPolyOverlayOperatorBodyBuilder.h"

namespace {

/// Takes every triangle as it is.
class SkinBuilder final : public QORPolyOverlayOperatorBodyBuilder {
 public:
  SkinBuilder() : QORPolyOverlayOperatorBodyBuilder(nullptr, /*removeSmallCells=*/false) {}

 private:
  // No cell counts as inside and the result is never solid, so what comes out is a skin even for a
  // closed body.
  bool IsInsideResult(const std::vector<int>&) const override { return false; }
  bool IsSolidResult(const QORPolyBodyOverlay&) const override { return false; }
  /// A face may have fallen into pieces.
  bool IsUniformFace(const QORPolyOverlayFace*) const override { return false; }

  // Each triangle gets the same answer, side 1 and exterior, whatever its surroundings.
  HRESULT ClassifyTriangle(QORPolyOverlayFace*, int, int& side, int& position) const override {
    side = 1;
    position = PolyOverlay::Exterior;
    return S_OK;
  }

  HRESULT GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                             bool dimensions[4]) override {
    PolyOverlay::CollectOperandIds(overlay, operands);
    // Only faces are asked for; the other entries stay as the caller set them.
    dimensions[2] = true;
    return S_OK;
  }
};

}  // namespace

HRESULT QORPolyBodyMakeManifold::Run(const QORPolyBody& body, QORPolyBody*& result,
                                     QORPolyBodyNaryObserver*) {
  const auto options = std::make_shared<QORPolyBodyOverlayOptions>();
  options->SetSoftwareConfiguration(_configuration.get());
  // The input may be non-manifold, and is mended only after the overlay has been computed.
  options->SetAcceptNonManifoldElement(true);

  // The overlay edits a copy of its own.
  const QORPolyBodyOperandInfo operand{const_cast<QORPolyBody*>(&body), nullptr, 0};
  std::shared_ptr<QORPolyBodyOverlay> overlay;
  const QORMathTransformation* frame = nullptr;
  HRESULT code = PolyOverlay::ComputeOverlayRange(options, {&operand, 1}, overlay, frame, nullptr);
  if (FAILED(code)) return code;
  // Marks each face, even one that the overlay left alone, before the operator runs.
  for (QORPolyOverlayFace* face : PolyOverlay::CollectFaceCells(*overlay)) face->MarkTouched();
  code = QORPolyOverlayMakeManifold(*overlay).Run();
  // The builder needs the frame that the overlay was computed in. After a failure `result` is not
  // touched here.
  return SUCCEEDED(code) ? SkinBuilder().Run(*overlay, frame, nullptr, result) : code;
}
