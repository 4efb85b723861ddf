/*
 * Gives the triangles of one operand winding numbers that say solid or empty for the volumes on
 * both sides. The builder treats each patch of triangles as a link between two volumes, walks from
 * the outer volume across the jumps of these links to give the volumes values, and finally reduces
 * the values to solid or not. Writing resets the operand's numbers first, so the old jumps have to
 * be read into the patches before that. Volumes must be assigned to the triangle sides beforehand;
 * the healing entry point clears them and has them computed anew.
 */
#include "PolyHWOWindingNumbers.h"

#include <algorithm>
#include <deque>
#include <utility>
#include <vector>

#include "PolyHWOPatches.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayWNPropagator.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

/// Replaces the operand's numbers on all triangles in play by those of the volumes on their sides.
template <class IsSolid>
void WriteWindingNumbers(QORPolyBodyOverlay& overlay, int operand, const IsSolid& isSolid) {
  ResetWindingNumbers(overlay, operand);
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    if (face->IsUntouched()) {
      // Both terms are 0 or 1. Solid in front and space behind gives a jump of 1, the reverse
      // gives -1, and a face between two solids gets 0 with 1 at its back.
      face->jump[operand] = isSolid(face->front) - isSolid(face->back);
      face->SetBackWN(isSolid(face->back), operand);
      continue;
    }
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      // Triangles out of play are left as the reset above put them.
      if (!IsInPlay(face, triangle)) continue;
      unsigned back = 0, front = 0;
      GetTriangleSideVolumes(face, triangle, back, front);
      SetTriangleFirstWN(face, triangle, isSolid(front) - isSolid(back), operand);
      UpdateTriangleWN(face, triangle, isSolid(back), operand);
    }
  }
  overlay.SetOperandDone(operand, true);
}

}  // namespace

HRESULT SetWNForAllSpacePartition(QORPolyBodyOverlay& overlay) {
  if (overlay.GetNbOperands() == 0) return E_FAIL;
  // Here no jump is consulted: what is not the outer volume is solid, so a wall between two inner
  // volumes gets jump 0.
  WriteWindingNumbers(overlay, 0, [](unsigned volume) { return volume > OuterVolume; });
  return S_OK;
}

HRESULT ComputeSolidWN(QORPolyBodyOverlay& overlay) { return WNBuilder::Run(overlay, 0); }

HRESULT HealSolidMultAndComputeWN(QORPolyBodyOverlay& overlay, int operand) {
  if (!overlay.GetOperand(operand)) return E_FAIL;
  ResetWindingNumbers(overlay, operand);
  ClearVolume(overlay);
  overlay.SetState(QORPolyBodyOverlay::VolumesKnown, false);

  WNBuilder builder(overlay, operand);
  // The filter is kept in the builder because Initialize must collect its patches from the same
  // triangles on which the volumes are computed here.
  builder._filter = [operand](const QORPolyOverlayFace& face, int triangle) {
    return IsInPlay(&face, triangle) &&
           HasOperandInFiliation(const_cast<QORPolyOverlayFace*>(&face), triangle, operand);
  };
  QORPolyOverlayWNPropagator propagator(overlay, nullptr);
  propagator.SetFaceFilter(
      [&](QORPolyOverlayFace* face, int triangle) { return builder._filter(*face, triangle); });
  HRESULT code = propagator.ComputeAllOperands();
  // The triangles may hold jumps of another operand, too, which has to stay as it is.
  const std::function<bool(int)> isOwn = [operand](int other) { return other == operand; };
  // Orientation is reconciled before Initialize, since that reads the jump of a single triangle
  // for a whole patch.
  if (SUCCEEDED(code)) code = ReconcileOrientation(overlay, builder._filter, isOwn, nullptr, nullptr);
  return FAILED(code) ? code : builder.Initialize();
}

HRESULT WNBuilder::Run(QORPolyBodyOverlay& overlay, int operand) {
  return overlay.GetOperand(operand) ? WNBuilder(overlay, operand).Initialize() : E_FAIL;
}

HRESULT WNBuilder::Initialize() {
  std::shared_ptr<ITrianglesPatches> layer;
  HRESULT code = GetPatchCPMB(_overlay, _filter, layer, /*noMerge=*/true);
  if (FAILED(code)) return code;

  // The outer volume needs an entry even if no patch touches it, because the propagation starts
  // there.
  _volumes.resize(OuterVolume + 1);
  code = layer->VisitPatches([&](int number) {
    const auto [face, triangle] = layer->GetSeedTriangle(number);
    if (!face) return E_FAIL;
    Patch patch{0, 0, GetTriangleFirstWN(face, triangle, _operand)};
    GetTriangleSideVolumes(face, triangle, patch.back, patch.front);
    // With the same volume on both sides, a patch leads nowhere and would only link a volume to
    // itself.
    if (patch.back == patch.front) return S_OK;
    _volumes.resize(std::max<std::size_t>(_volumes.size(), std::max(patch.back, patch.front) + 1));
    // The patch is appended after this loop, so the present size is already its index.
    for (const unsigned volume : {patch.back, patch.front})
      _volumes[volume].patches.push_back(_patches.size());
    _patches.push_back(patch);
    return S_OK;
  });
  if (FAILED(code)) return code;
  PropagateVolumeValues();
  Apply();
  return S_OK;
}

void WNBuilder::PropagateVolumeValues() {
  // Values only fall, and stay positive, so the queue runs empty. Then the cavities of the solids that were
  // reached get their turn, each once, since more solids may lie in them.
  std::vector<unsigned> cavities;
  std::vector<bool> wasCavity(_volumes.size());
  for (std::deque<unsigned> queue{OuterVolume}; !queue.empty();) {
    const unsigned number = queue.front();
    queue.pop_front();
    for (const std::size_t index : _volumes[number].patches) {
      Patch& patch = _patches[index];
      const bool comesFromBack = patch.back == number;
      const unsigned other = comesFromBack ? patch.front : patch.back;
      // A jump is front minus back, so it is added on the way to the front and subtracted on the
      // way to the back. From a volume of value 1, a jump of 1 leads forwards to 2 and backwards
      // to 0.
      const int candidate = _volumes[number].value + (comesFromBack ? patch.jump : -patch.jump);
      if (candidate < 1) {
        if (_volumes[number].value > 0 && other != OuterVolume) cavities.push_back(other);
        continue;
      }
      if (int& value = _volumes[other].value; other != OuterVolume && (value == 0 || value > candidate)) {
        value = candidate;
        queue.push_back(other);
      } else {
        // This way did not lower the other side, so the patch takes the difference of the values
        // now held. If the back has 0, the front 1 and the jump was 2, the candidate 2 loses and
        // the jump becomes 1.
        patch.jump = _volumes[patch.front].value - _volumes[patch.back].value;
      }
    }
    if (!queue.empty()) continue;
    // A candidate noted as a cavity may have become solid by another way since, hence the test for
    // 0. The flag is needed because a cavity keeps the value 0 and would otherwise be queued again
    // and again.
    for (const unsigned cavity : std::exchange(cavities, {}))
      if (_volumes[cavity].value == 0 && !wasCavity[cavity]) {
        wasCavity[cavity] = true;
        queue.push_back(cavity);
      }
  }
}

void WNBuilder::Apply() {
  // Values above 1, as where solids are nested or overlap, count as plain solid. The size is
  // checked because volumes that no collected patch touches may have higher numbers than the
  // builder knows; they are empty.
  WriteWindingNumbers(_overlay, _operand, [this](unsigned volume) {
    return volume < _volumes.size() && _volumes[volume].value > 0;
  });
}

}  // namespace Poly::HWO
