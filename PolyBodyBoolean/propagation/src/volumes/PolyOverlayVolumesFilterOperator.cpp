#include "PolyOverlayVolumesFilterOperator.h"

#include <cmath>
#include <numbers>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayWholeFaces.h"
#include "QORPolyBodyOverlayOptions.h"

namespace PolyOverlay {

namespace {

/// Gives a face the counts of its filiation entry from the operand volumes that contain the regions at its
/// back and in front.
void ComputeSideMultiplicities(const OperandVolumes& atBack, const OperandVolumes& inFront, int counts[2],
                               const std::array<QORPolyOverlayVolume*, 2>& sideVolumes) {
  bool back[2], front[2];
  for (const int slot : {0, 1}) {
    back[slot] = sideVolumes[slot] && atBack.Contains(sideVolumes[slot]);
    front[slot] = sideVolumes[slot] && inFront.Contains(sideVolumes[slot]);
  }
  const bool partsNothing =
      (back[0] && front[0]) || (back[1] && front[1]) || (back[0] && back[1]) || (front[0] && front[1]);
  for (const int slot : {0, 1}) counts[slot] = partsNothing ? 0 : front[slot] - back[slot];
}

}  // namespace

VolumesFilterOperator::VolumesFilterOperator(QORPolyBodyOverlay& overlay, QORMapOfIntToInt& representatives)
    : _overlay(overlay), _representatives(representatives), _volumeFilter([](const std::vector<int>& wn) {
        return std::any_of(wn.begin(), wn.end(), [](int value) { return value > 0; });
      }) {}

HRESULT VolumesFilterOperator::Run() {
  HRESULT code = Initialize();
  if (SUCCEEDED(code)) code = RunMacroVolumesTreatment();
  if (SUCCEEDED(code)) code = RunPartitionTreatment();
  if (FAILED(code) || _representatives.IsEmpty()) return code;
  return ApplyOnOverlay(_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::SplitWithCellsToDivide));
}

// ---- measuring ----

HRESULT VolumesFilterOperator::Initialize() {
  // Where a propagation has left triangles out, the volumes change in the middle of a patch.
  const PatchCPBMBuilder::FaceTriangleFilter hasVolumes = [](QORPolyOverlayFace* face, int triangle) {
    return GetTriangleBackVolume(face, triangle) != 0;
  };
  HRESULT code = CreatePatchCPBMLocal(_overlay, {}, hasVolumes, nullptr, nullptr, _patchInfo);
  if (FAILED(code)) return code;
  _patches.resize(_patchInfo->GetNbPatches());
  for (int patch = 0; patch < std::ssize(_patches); ++patch) AddPatchToVolumes(patch);

  _volumes[OuterVolume].volume = Unbounded;
  for (auto& [id, volume] : _volumes)
    if (id != OuterVolume && SUCCEEDED(code)) code = MeasureThickness(volume);
  return code;
}

std::vector<Triangle> VolumesFilterOperator::GetTriangles(int patch) const {
  std::vector<Triangle> triangles;
  for (const Triangle& member : _patchInfo->GetMembers(patch)) {
    if (member.triangle != 0) {
      triangles.push_back(member);
      continue;
    }
    for (const int triangle : QORIPolyMeshTriangleIterator(*_overlay.GetFace(member.cellId)->mesh))
      triangles.emplace_back(member.cellId, triangle);
  }
  return triangles;
}

std::pair<int, int> VolumesFilterOperator::GetSideRepresentatives(const QORPolyOverlayFace* face,
                                                                  int triangle) const {
  unsigned back, front;
  GetTriangleSideVolumes(face, triangle, back, front);
  return {FindRepresentativeId(static_cast<int>(back), _representatives),
          FindRepresentativeId(static_cast<int>(front), _representatives)};
}

/// The same two volumes lie beside all triangles of a patch, so its seed speaks for them.
void VolumesFilterOperator::AddPatchToVolumes(int patch) {
  const auto [face, seed] = _patchInfo->GetSeedTriangle(patch);
  const auto [back, front] = GetSideRepresentatives(face, seed);
  _patches[patch] = {0, {back, front}};
  if (back == front) return;

  double enclosed = 0;
  for (const Triangle& key : GetTriangles(patch)) {
    _patches[patch].area += GetTriangleArea(_overlay, key);
    enclosed += _patchInfo->Lookup(key).orientation * GetTriangleVolumeContribution(_overlay, key);
  }
  for (const bool isFront : {false, true}) {
    Volume& volume = _volumes[isFront ? front : back];
    if (volume.wn.empty()) {
      isFront ? GetTriangleTotalWNs(face, seed, volume.wn) : GetTriangleSecondWNs(face, seed, volume.wn);
      volume.accepted = _volumeFilter(volume.wn);
    }
    volume.volume += isFront ? enclosed : -enclosed;
    volume.neighbours.insert(isFront ? back : front);
    volume.patchIds.insert(patch);
  }
}

HRESULT VolumesFilterOperator::MeasureThickness(Volume& volume) const {
  // No slab that holds the volume is thinner than this, and mostly that settles it without a box.
  double area = 0;
  for (const int patch : volume.patchIds) area += _patches[patch].area;
  volume.thickness = area > 0 ? 2 * volume.volume / area : 0;
  if (_filmThickness > 0 && volume.thickness < _filmThickness) return S_OK;
  // The volume of a needle may be mere rounding. Then it is more than a ball of that surface could hold.
  const bool isReal = volume.volume <= area * std::sqrt(area / (36 * std::numbers::pi));
  if (isReal && volume.thickness >= std::max(_minThickness, _minAcceptedThickness)) return S_OK;

  KeySet<Triangle> boundary;
  for (const int patch : volume.patchIds)
    for (const Triangle& key : GetTriangles(patch)) boundary.Insert(key);
  return ComputeTrianglesTipsThickness(_overlay, boundary, volume.thickness);
}

// ---- merging ----

HRESULT VolumesFilterOperator::RunPartitionTreatment() {
  std::set<std::pair<double, int>> queue;  // the smallest first
  const auto enqueue = [&](int id) {
    const Volume& volume = _volumes.at(id);
    if (id != OuterVolume && (IsSmall(volume) || IsThinAccepted(volume))) queue.emplace(volume.volume, id);
  };
  for (const auto& entry : _volumes) enqueue(entry.first);

  HRESULT result = S_OK;
  while (!queue.empty()) {
    const int id = queue.extract(queue.begin()).value().second;
    const int target = ChooseTarget(id);
    if (target == 0) continue;
    const bool wasQueued = queue.erase({_volumes.at(target).volume, target});
    const HRESULT code = MergeVolumes(target, id);
    // After a failure only one that was waiting anyway comes back; else two could choose each other for ever.
    if (SUCCEEDED(code) || wasQueued) enqueue(target);
    result = FirstFailure(result, code);
  }
  return result;
}

/// Returns the volume into which a small one goes, or 0 when it has to stay.
int VolumesFilterOperator::ChooseTarget(int id) {
  const Volume& volume = _volumes.at(id);
  // The largest neighbour of each kind, if that is at least as large as the volume itself.
  int accepted = id, rejected = id;
  for (const int neighbour : volume.neighbours) {
    int& best = _volumes.at(neighbour).accepted ? accepted : rejected;
    if (_volumes.at(neighbour).volume >= _volumes.at(best).volume) best = neighbour;
  }
  if (!volume.accepted) return rejected != id ? rejected : accepted != id ? accepted : OuterVolume;
  if (accepted != id) return accepted;

  const bool isOnlyThin = !IsSmall(volume);
  const int target = rejected != id && !isOnlyThin ? rejected : OuterVolume;
  const bool needsAccepted = isOnlyThin || _noAcceptedRemoval;
  return needsAccepted && !_volumes.at(target).accepted ? 0 : target;
}

HRESULT VolumesFilterOperator::MergeVolumes(int target, int source) {
  if (target == source) return S_OK;
  Volume &into = _volumes.at(target), &merged = _volumes.at(source);
  std::vector<int> between;
  for (const int id : merged.patchIds) {
    Patch& patch = _patches[id];
    if (patch.ids[0] != target && patch.ids[1] != target) {
      std::replace(patch.ids, patch.ids + 2, source, target);
      if (patch.ids[0] != patch.ids[1]) into.patchIds.insert(id);
    } else if (between.empty() || _deactivateAllPatches) {
      between.push_back(id);
    } else if (patch.area > _patches[between[0]].area) {
      between[0] = id;
    }
  }
  for (const int patch : between)
    if (const HRESULT code = DesactivatePatchFromResult(patch, source, merged.patchIds.size() == 1);
        FAILED(code))
      return code;

  for (const int id : merged.neighbours) {
    Volume& neighbour = _volumes.at(id);
    neighbour.neighbours.erase(source);
    if (id == target) continue;
    neighbour.neighbours.insert(target);
    into.neighbours.insert(id);
  }
  if (target != OuterVolume) {
    into.volume += merged.volume;
    into.thickness = std::max(into.thickness, merged.thickness);
  }
  _volumes.erase(source);
  return _representatives.Update(source, target);
}

// ---- writing back ----

/// Gives the sides of the faces that lie in merged volumes the winding numbers of their representatives. With
/// the filiation only the operands that are done are written, and the whole faces learn which volumes of
/// their operand they still bound.
HRESULT VolumesFilterOperator::ApplyOnOverlay(bool withFiliation) {
  VolumeFiliation filiation;
  if (withFiliation)
    if (const HRESULT code = GetVolumeFiliation(_overlay, filiation); FAILED(code)) return code;

  return ForEachTriangleOrWhole(_overlay, [&](QORPolyOverlayFace* face, int triangle) {
    unsigned formerBack, formerFront;
    GetTriangleSideVolumes(face, triangle, formerBack, formerFront);
    const auto [back, front] = GetSideRepresentatives(face, triangle);
    const bool isBackMerged = back != static_cast<int>(formerBack);
    if ((!isBackMerged && front == static_cast<int>(formerFront)) || !IsInPlay(face, triangle)) return S_OK;

    const std::vector<int>&atBack = _volumes[back].wn, &inFront = _volumes[front].wn;
    for (int operand = 0; operand < std::min(std::ssize(atBack), std::ssize(inFront)); ++operand) {
      if (withFiliation && !_overlay.IsOperandDone(operand)) continue;
      if (isBackMerged) StoreBackWN(face, triangle, operand, atBack[operand], /*replace=*/true);
      StoreJump(face, triangle, operand, inFront[operand] - atBack[operand]);
    }
    if (!withFiliation || triangle != 0) return S_OK;
    std::array<QORPolyOverlayVolume*, 2> sideVolumes;
    const HRESULT code = GetFaceSideVolumes(face, sideVolumes);
    if (SUCCEEDED(code))
      ComputeSideMultiplicities(filiation[back], filiation[front], face->filiation, sideVolumes);
    return code;
  });
}

}  // namespace PolyOverlay
