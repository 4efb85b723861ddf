/*
 * Fills holes of an overlay with a new face and fits that face into the rest. The filler produces
 * a mesh, which joins operand 0 as a face and is then connected to the bars around the holes.
 * Depending on the contact mode, the fill is cut against the other triangles in passes, in one
 * exact step, or not at all. The search trees have to learn of the new triangles and vertices
 * before that cut, or it would miss them. A separate test tells whether a triangle stems from
 * nothing but given faces.
 */
#include "PolyHWOFillHoles.h"

#include <algorithm>
#include <map>
#include <vector>

#include "PolyHWOConformity.h"
#include "PolyHWOContacts.h"
#include "PolyHWOEngineOptions.h"
#include "PolyHWOSpacePartition.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayHoleCycles.h"
#include "PolyOverlayHoleFiller.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWindingState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayFirstPassProcessor.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too
using Options = QORPolyBodyHealingWithOverlayOptions;

namespace {

HRESULT CutExactly(QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, QORPolyOverlayDebug* debug) {
  Poly::Overlay::ElementsList elements(overlay);
  // Recording has to be on before the contacts are added, since MakeBasicConformal completes the
  // overlay around the points gathered in this list.
  elements.recordsPoints = true;
  KeySet<Triangle> triangles;
  for (const Triangle& triangle : BodyCellCursor(face)) triangles.Insert(triangle);
  const HRESULT code = AddContactsIntersection(overlay, triangles, nullptr);
  return FAILED(code) ? code : MakeBasicConformal(overlay, elements, nullptr, debug);
}

HRESULT CutInPasses(QORPolyBodyOverlay& overlay, const QORPolyOverlayFace* face,
                    QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  using Processor = QORPolyBodyOverlayIterativeBuilder::FirstPassProcessor;
  const auto processor = std::make_shared<Processor>(/*findsSelfContacts=*/true);
  // Only the triangles of the fill get a turn.
  processor->usesOperandSubset = true;
  for (const Triangle& triangle : BodyCellCursor(face)) processor->extraTriangles.Insert(triangle);
  // A pair counts if at least one of its triangles belongs to the fill, so contacts among the old
  // triangles are not looked for again.
  const auto involvesFill = [id = face->id](const auto& a, const auto& b) {
    return a.cellId == id || b.cellId == id;
  };
  processor->SetContactCondition(Processor::TriangleCondition(involvesFill));

  QORPolyBodyOverlayIterativeBuilder passes(overlay);
  passes.SetPassProcessor(processor);
  passes.SetProgressCallback(progress);
  passes.doFreezePatches = false;
  HRESULT code = passes.Run(debug);
  if (SUCCEEDED(code)) code = AddNonManifoldElements(overlay);
  // The passes and the non-manifold elements come first, because the number of triangles around
  // each side decides which forced triangles return.
  if (SUCCEEDED(code)) RestoreFlatTriangles(overlay);
  return FAILED(code) ? code : overlay.UpgradeContactsAsPermanent({});
}

/// Fills only the holes at which a declared volume is open.
HRESULT FillVolumes(const QORPolyBodyOverlay& overlay, const Options& options, HoleFiller& filler,
                    HoleFiller::Mesh& mesh) {
  // A bar qualifies only if it has a unique triangle, whose face has an origin and a volume use on
  // one side only. A face with the volume on both sides does not make the hole an opening of it.
  const auto isAtVolume = [&overlay](const Tip& a, const Tip& b) {
    Triangle triangle;
    if (!GetUniqueTriangle(overlay, a, b, triangle)) return false;
    const QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
    return face && face->origin &&
           std::ranges::any_of(face->GetPolyFace()->GetVolumeUses(),
                               [](const auto& use) { return use.qualifier != Poly::BothSidesOrbit; });
  };
  std::vector<HoleCycle> cycles;
  const HRESULT code = FindHoleCycles(overlay, options.GetFillHoleOptions(), cycles);
  // One bar at a volume is enough to keep a cycle. The index wraps around, so a cycle of three
  // tips is tested at 0-1, 1-2 and 2-0.
  std::erase_if(cycles, [&](const HoleCycle& cycle) {
    for (std::size_t i = 0; i < cycle.size(); ++i)
      if (isAtVolume(cycle[i], cycle[(i + 1) % cycle.size()])) return false;
    return true;
  });
  return FAILED(code) ? code : filler.FillCycles(cycles, mesh);
}

}  // namespace

// Needs operand 0 and returns E_FAIL without it. On success the caller gets the new face, which
// the operand then holds.
HRESULT AddFillingFace(QORPolyBodyOverlay& overlay, QORPolyMeshImpl& mesh, QORPolyOverlayFace*& face) {
  QORPolyOverlayOperand* const operand = overlay.GetOperand(0);
  if (!operand) return E_FAIL;
  // The fill gets vertex normals only if the first face of the operand has them, and before the
  // mesh is added.
  if (!operand->faces.empty() && operand->faces[0]->normals && SUCCEEDED(mesh.AddVertexNormalLayer()))
    QORPolyMeshNormalComputer::ComputeVertexNormals(mesh);
  if (const HRESULT code = QORPolyOverlayOperandEditor::AddFace(operand, &mesh, face); FAILED(code))
    return code;
  face->jump[operand->index] = 0;
  face->MarkTouched();

  // No edit has announced the new triangles and vertices to the trees.
  if (QORPolyOverlayTriangleKDTree* const tree = GetTriangleKDTree(overlay))
    for (const Triangle& triangle : BodyCellCursor(face))
      if (const HRESULT code = tree->AddTriangle(triangle); FAILED(code)) return code;
  // Vertex numbers start at 1, so the greatest index is included.
  if (QORPolyOverlayTipKDTree* const tree = GetTipKDTree(overlay))
    for (int vertex = 1; vertex <= mesh.GetMaxVertexIndex(); ++vertex) tree->AddTip(Tip(face, vertex));
  return CheckFaceMesh(face, /*verbose=*/false);
}

HRESULT NewFillHole(QORPolyBodyOverlay& overlay, QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  constexpr double ShareOfFilling = 50;
  const Options* const options = GetHealingOptions(overlay);
  if (!options) return E_FAIL;
  HoleFiller filler(overlay);
  filler.SetOptions(options->GetFillHoleOptions());
  filler.SetProgressCallback(zul::MakeShared<QORProgressCallback>(progress, 0, ShareOfFilling).get());
  HoleFiller::Mesh mesh;
  // An overlay that is still to be cut has no volumes yet.
  const bool needsVolumes =
      options->GetFillHoleOptions().DoFillOutsideBorderOnly() && overlay.AreAllPointsConformal();
  // The partition serves only the filling limited to outside borders; other fillings skip its
  // cost.
  if (const HRESULT code = needsVolumes ? Compute3DPartition(overlay) : S_OK; FAILED(code)) return code;
  const HRESULT filled =
      options->DoFillTheHoles() ? filler.FillAllHoles(mesh) : FillVolumes(overlay, *options, filler, mesh);
  // This comes before the check of the result, so the volumes are also cleared when the filling
  // failed.
  if (needsVolumes) ClearVolume(overlay);
  // No mesh means that there was nothing to fill, which leaves the overlay without a new face and
  // is no failure in itself.
  if (FAILED(filled) || !mesh) return filled;

  QORPolyOverlayFace* face = nullptr;
  HRESULT code = AddFillingFace(overlay, *mesh, face);
  if (SUCCEEDED(code)) {
    // The map leads from the tips of the overlay to the vertices of the fill, which is how the new
    // face finds the bars it has to join.
    std::map<Tip, int> vertices;
    filler.CopyTipVertexMap(vertices);
    code = ConnectFillToBars(overlay, vertices, face);
  }
  if (FAILED(code)) return code;
  switch (options->GetContactMode()) {
    case Options::ContactIterativeConvergence:
    case Options::ContactIterativeOffsetFilter:
      // The passes report into the second half of the progress range, from 50 to 100, since the
      // filling had the first half.
      code = CutInPasses(overlay, face,
                         zul::MakeShared<QORProgressCallback>(progress, ShareOfFilling, 100).get(), debug);
      break;
    // In this mode the fill is connected to its bars but not cut here.
    case Options::ContactExactConformity:
      break;
    default:
      code = CutExactly(overlay, face, debug);
  }
  return FirstFailure(code, filled);
}

bool IsOnlyLid(QORPolyOverlayFace* face, int triangle, std::span<const unsigned> lids) {
  // Without this line, a triangle with no filiation would pass for a lid even if no lids are
  // given, since all_of is true for an empty list. With lids 7 and 9, a triangle from faces 7 and
  // 9 qualifies, but one from 7 and 3 does not.
  if (lids.empty()) return false;
  FiliationList faces;
  GetTriangleFiliation(face, triangle, faces);
  return std::ranges::all_of(faces, [lids](const FiliationEntry& entry) {
    return std::ranges::find(lids, entry.face->id) != lids.end();
  });
}

}  // namespace Poly::HWO
