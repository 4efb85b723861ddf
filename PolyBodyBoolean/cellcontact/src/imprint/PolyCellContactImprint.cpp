/*
 * Cuts the overlay along the contacts on its faces and builds one body from the result. The stages
 * run in turn and stop at the first failure: the imprinter cuts, the winding numbers are set, and
 * the builder joins faces except across the border bars that the imprinter collected.
 */
#include "ContactImprinter.h"
#include "QORIPolyCellContactJsonReplay.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayNaryOperatorBodyBuilder.h"

using namespace PolyOverlay::CellContact;

namespace {

/// Joins the bodies as they are. Faces end at the borders of contacts.
class ImprintBodyBuilder final : public QORPolyOverlayNaryOperatorBodyBuilder {
 public:
  ImprintBodyBuilder(QORPolyOverlayDebug* debug, const PolyOverlay::KeySet<PolyOverlay::Bar>& borders)
      : QORPolyOverlayNaryOperatorBodyBuilder(debug, /*keepOuterShells=*/true), _borders(borders) {}

 protected:
  bool CanMergeAcrossBar(bool, const PolyOverlay::OrientedTriangle& current, OrientedTriangles,
                         OrientedTriangles) const override {
    return !_borders.Contains({current.face, current.vertex[0], current.vertex[1]});
  }

 private:
  // Not a copy: the set belongs to the imprinter, which must outlive the builder.
  const PolyOverlay::KeySet<PolyOverlay::Bar>& _borders;
};

}  // namespace

HRESULT QORPolyBodyCellContactOperator::Impl::ComputeImprint(zul::SharedPtr<QORPolyBody>& result,
                                                             QORPolyBodyNaryObserver* observer) {
  if (!_overlay) return E_FAIL;
  constexpr double DefaultResolution = 1e-3;
  // Scales the merging of tips: with the default 1e-3, tips merge within 100 * 1e-3 = 0.1 in
  // triangles.
  const double resolution =
      _overlayOptions->GetGMTolerance() ? _overlayOptions->GetGMResolution() : DefaultResolution;
  ContactImprinter imprinter(*_overlay, _contacts, resolution);
  HRESULT code = imprinter.Run();
  if (SUCCEEDED(code)) code = SetWNInfoFromInput(*_overlay);
  if (SUCCEEDED(code)) {
    QORPolyBody* made = nullptr;
    code = ImprintBodyBuilder(_debug.get(), imprinter.GetBorders()).Run(*_overlay, _frame, observer, made);
    // Takes ownership before the code is checked, so a body made by a failed run is released too.
    const auto body = zul::SharedPtr<QORPolyBody>::Attach(made);
    if (SUCCEEDED(code) && body) result = body;
  }
  if (_recorder && SUCCEEDED(code) && result) _recorder->RecordImprint(result.get());
  return code;
}
