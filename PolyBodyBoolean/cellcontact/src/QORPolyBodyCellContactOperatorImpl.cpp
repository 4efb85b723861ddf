/*
 * Runs the whole computation of cell contacts and keeps the results. ComputeContacts builds an
 * overlay from the operands, lets the detection feed intersections through the IntersectionReader
 * into the overlap collector, and then takes ratios, flags and geometry into `_contacts`.
 * GetCellContact later converts these entries for the visitor. The entries and the collector point
 * into the overlay, so it has to stay until Clear.
 */
#include "QORPolyBodyCellContactOperatorImpl.h"

#include <cmath>

#include "IntersectionReader.h"
#include "PolyHWOOffsetFirstContactDetection.h"
#include "PolyHWOPatchInfo.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayRelativeTransformation.h"
#include "QORIPolyCellContactJsonReplay.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyCellContactTriangleOverlap.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshCopier.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayMakeVertexCompatible.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayRemoveInvalidTopology.h"

using namespace PolyOverlay;
using namespace PolyOverlay::CellContact;

namespace {

/// Carries the mesh of a region into the caller's frame. It stays where it is when that fails.
void PlaceMesh(const QORMathTransformation& frame, zul::SharedPtr<QORIPolyMesh>& mesh) {
  // The mesh may be shared with the collector, which the entry was copied from, so a new one is
  // made instead of moving the vertices in place.
  const auto placed = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  placed->Reserve(mesh->GetNbVertices(), mesh->GetNbTriangles());
  if (FAILED(QORPolyMeshCopier::Copy(*mesh, &frame, *placed)) || FAILED(placed->Freeze())) return;
  mesh = placed;
}

QORPolyBodyCellContact::ContactGeo MakeContactGeo(const OverlapContactGeo& side,
                                                  const std::vector<QORPolyCellPoint>& places) {
  // Borders and curves refer to points by index, so the list must keep the order of `side.Points`.
  // Places that are already known take precedence; otherwise each point is converted.
  QORPolyBodyCellContact::ContactGeo geo;
  geo.Points = places;
  if (places.empty())
    for (const ContactPoint& point : side.Points) geo.Points.push_back(point.GetCellPoint());
  for (const OverlapRegion& region : side.Overlaps) geo.Overlaps.push_back({region.Mesh, region.Borders});
  geo.Curves = side.Curves;
  return geo;
}

}  // namespace

const char* QORIPolyCellContactJsonReplay::GetName() { return "QORPolyBodyCellContact"; }

QORPolyBodyCellContactOperator::Impl::Impl(const QORPolyBodyCellContactOptions& options)
    : _options(options),
      _inFrame(options),
      _recorder(PolyJSON::Replay::NewRecorder<QORIPolyCellContactJsonReplay>()) {}

// Members would otherwise go in the reverse order of their declaration; Clear sets the order
// itself.
QORPolyBodyCellContactOperator::Impl::~Impl() { Clear(); }

/// What points into the overlay goes before it.
void QORPolyBodyCellContactOperator::Impl::Clear() {
  _contacts.clear();
  _overlaps.reset();
  _overlay.reset();
  _overlayOptions.reset();
  _debug.reset();
  _frame = nullptr;
}

HRESULT QORPolyBodyCellContactOperator::Impl::ComputeContacts(
    std::span<const QORPolyBodyOperandInfo> operands) {
  // Done before the checks, so a failed call leaves no results of an earlier one.
  Clear();
  if (_recorder) _recorder->RecordInputs(operands, _options);
  const double tolerance = _options.GetContactTolerance();
  // The negated comparison also catches NaN, which a plain test for less than 0 would let pass.
  // Zero is allowed.
  if (!(tolerance >= 0) || !std::isfinite(tolerance)) return E_INVALIDARG;
  // The overlay stands in the frame of the first operand.
  const QORMathTransformation* const frame = operands.empty() ? nullptr : operands[0].transformation;
  _inFrame.SetContactTolerance(0);  // which leaves the resolution
  // The tolerance is given in the caller's frame and divided by the stretch to fit the overlay.
  // The getter includes the resolution, so that is subtracted first: 0.1 with a stretch of 2 and a
  // resolution of 0.001 passes 0.05 - 0.001 = 0.049, and the getter then returns 0.05.
  _inFrame.SetContactTolerance(tolerance / (frame ? frame->GetLargestStretch() : 1.0) -
                               _inFrame.GetContactTolerance());
  HRESULT code = CreateOverlay(operands);
  if (SUCCEEDED(code)) code = DetectContacts();
  return FAILED(code) ? code : ComputeOverlapInfo();
}

// Prepares the overlay on which the detection works. The multiplicities are set first, then
// vertices are made compatible, and the removal of invalid topology comes last.
HRESULT QORPolyBodyCellContactOperator::Impl::CreateOverlay(
    std::span<const QORPolyBodyOperandInfo> operands) {
  // The overlay is created with a plain pointer to this object, which is why Clear drops `_debug`
  // after the overlay.
  if (QORPolyBodyOverlayDebug::Level() != 0) _debug = std::make_unique<QORPolyOverlayDebug>(nullptr);
  _overlayOptions = std::make_shared<QORPolyBodyOverlayOptions>();
  _overlayOptions->SetSoftwareConfiguration(_inFrame.GetSoftwareConfiguration().get());
  _overlayOptions->SetGMTolerance(_inFrame.GetGMTolerance());
  _overlayOptions->SetOverlayingTolerance(_inFrame.GetContactTolerance());
  _overlayOptions->SetAcceptNonManifoldElement(true);
  _overlayOptions->SetRemoveNonManifoldInnerFaceBar(false);
  const HRESULT code = ComputeOverlayRange(
      _overlayOptions, operands, std::make_shared<QORPolyExactArithmetic>(QORPolyExactArithmetic::Floating),
      _overlay, _frame, _debug.get());
  if (FAILED(code)) return code;
  // Success without an overlay counts as a failure, since the next steps dereference it.
  if (!_overlay) return E_FAIL;
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/true);
  if (const HRESULT made = QORPolyOverlayMakeVertexCompatible(*_overlay).Run(); FAILED(made)) return made;
  QORPolyOverlayRemoveInvalidTopology remover(*_overlay);
  remover.SetStitchMode(true);
  return remover.Run();
}

HRESULT QORPolyBodyCellContactOperator::Impl::DetectContacts() {
  const double tolerance = _inFrame.GetContactTolerance();
  const auto patches = std::make_shared<Poly::HWO::OverlayPatchInfo>();
  if (const HRESULT code = Poly::HWO::BuildOverlayPatchInfo(
          *_overlay, tolerance / 2, _inFrame.GetOffsetSign(), *_inFrame.GetGMTolerance(), *patches);
      FAILED(code))
    return code;

  // Kept as a member, because ComputeOverlapInfo evaluates what is collected here. The reader just
  // refers to it and lives no longer than the detection.
  _overlaps = std::make_unique<QORPolyCellContactTriangleOverlap>(*_overlay, _inFrame);
  IntersectionReader reader(*_overlay, _inFrame, *_overlaps);
  Poly::HWO::OffsetFirstContactDetection detection(*_overlay, patches);
  detection.skipsVertexProximity = true;
  detection.excludesSameCell = true;
  detection.SetOffsetSign(_inFrame.GetOffsetSign());
  // An error in reading goes back to the detection as the result of the callback.
  detection.SetContactCallback([&](ContactRecord& intersection) { return reader.Read(intersection); });
  return detection.Run(tolerance);
}

HRESULT QORPolyBodyCellContactOperator::Impl::ComputeOverlapInfo() {
  if (const HRESULT code = _overlaps->ComputeOverlapContactInfo(false); FAILED(code)) return code;
  // Extents come squared, so the tolerance is squared too and no root is needed. With 0.1 the
  // limit is 0.01: a square extent of 0.0064 is below it, one equal to the limit is not.
  const double squareTolerance = _inFrame.GetContactTolerance() * _inFrame.GetContactTolerance();
  _overlaps->IterateOnContactInfo(
      [&](const CellPair& pair, const QORPolyCellContactTriangleOverlap::ContactSideMeasure* measures) {
        // Creates the entry on first use. The walk over the geometry below finds it again by the
        // same pair and adds the sides.
        ContactEntry& entry = _contacts[pair];
        for (const int side : {0, 1}) {
          entry.Ratio[side] = measures[side].ratio;
          entry.BelowTolerance[side] = squareTolerance > measures[side].squareExtent;
          entry.Flag[side] = measures[side].flag;
        }
      });
  // Without a frame, or with one that changes nothing, the meshes already stand where the caller
  // expects them, and the copies are spared.
  const bool isPlaced = _frame && TransformationsDiffer(_frame, nullptr);
  _overlaps->IterateOnContactGeo([&](const CellPair& pair, const OverlapContactGeo* geometries) {
    ContactEntry& entry = _contacts[pair];
    for (const int side : {0, 1}) {
      entry.Sides[side] = geometries[side];
      if (isPlaced)
        for (OverlapRegion& region : entry.Sides[side].Overlaps) PlaceMesh(*_frame, region.Mesh);
    }
  });
  return S_OK;
}

// Builds the contacts anew on each call and in the order of the pairs. Before a successful
// computation there are no entries, and the visitor is not called.
void QORPolyBodyCellContactOperator::Impl::GetCellContact(const ContactVisitor& visitor) const {
  std::vector<QORPolyBodyCellContact::CellContact> recorded;
  for (const auto& [pair, entry] : _contacts) {
    const QORPolyOverlayCell *const first = pair.Cells[0], *const second = pair.Cells[1];
    QORPolyBodyCellContact::CellContact contact(first->origin, first->operand->tag, second->origin,
                                                second->operand->tag);
    for (const int side : {0, 1}) {
      contact.Infos[side] = {entry.Ratio[side], entry.BelowTolerance[side], entry.Flag[side]};
      contact.Geos[side] = MakeContactGeo(entry.Sides[side], entry.Places[side]);
    }
    visitor(contact);
    // Moved after the visit, as the visitor would otherwise get an emptied contact.
    if (_recorder) recorded.push_back(std::move(contact));
  }
  if (_recorder) _recorder->RecordContacts(recorded);
}
