// The first pass of the volume filter: lumps of accepted volumes that are small beside a lump which they
// touch along a bar or at a tip go as a whole.

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayVolumesFilterOperator.h"

namespace PolyOverlay {

// S_FALSE says that a ratio of 0 switches this pass off; S_OK also covers the case that nothing
// had to go. Each lump is measured against the largest of its own contact group, not against the
// largest of all.
HRESULT VolumesFilterOperator::RunMacroVolumesTreatment() {
  if (_volumesRatio == 0) return S_FALSE;
  ComputeMacroVolumes();
  // With a largest size of 100 and a ratio of 0.01, the search for contacts is only worth its cost
  // if some accepted lump is below 1.
  double largest = 0;
  for (const MacroVolume& macro : _macroVolumes)
    if (macro.accepted) largest = std::max(largest, macro.size);
  // Mostly all are large enough, whatever they touch.
  if (std::ranges::none_of(_macroVolumes, [&](const MacroVolume& macro) {
        return macro.accepted && macro.size < largest * _volumesRatio;
      }))
    return S_OK;
  for (std::vector<int>& cluster : GetMacroVolumesContactCluster()) {
    // Ascending order puts the largest lump at the back, where the loop below looks for it.
    std::stable_sort(cluster.begin(), cluster.end(),
                     [&](int a, int b) { return _macroVolumes[a].size < _macroVolumes[b].size; });
    for (const int member : cluster) {
      // The largest lump stays, and so does each one that reaches the ratio or is too thick on
      // average.
      if (member == cluster.back() ||
          _macroVolumes[cluster.back()].size * _volumesRatio <= _macroVolumes[member].size ||
          GetMeanThickness(_macroVolumes[member]) > _thickestLump)
        continue;
      // The target is found once, before the first merge, and takes in all volumes of the lump. An
      // id of 0 means that there is none.
      const int target = FindMergeTarget(member);
      if (target == 0) return E_FAIL;
      for (const int id : _macroVolumes[member].volumeIds) {
        if (const Volume& volume = _volumes.at(id); !IsSmall(volume))
          _largestRemoved = std::max(_largestRemoved, volume.volume);
        if (const HRESULT code = MergeVolumes(target, id); FAILED(code)) return code;
      }
    }
  }
  return S_OK;
}

// Gathers neighbouring volumes that are alike in being accepted or not. The list of ids is also
// the queue of the search: it grows while the loop runs over it, which is why the loop goes by
// index.
void VolumesFilterOperator::ComputeMacroVolumes() {
  for (const auto& [seed, seedVolume] : _volumes) {
    const int index = static_cast<int>(_macroVolumes.size());
    if (_macroVolumeOfVolume.Contains(seed)) continue;
    _macroVolumeOfVolume.Insert(seed, index);
    MacroVolume& macro = _macroVolumes.emplace_back();
    macro.accepted = seedVolume.accepted;
    macro.volumeIds = {seed};
    for (std::size_t i = 0; i < macro.volumeIds.size(); ++i) {
      const Volume& volume = _volumes.at(macro.volumeIds[i]);
      // The cap keeps a lump with an unbounded volume at exactly Unbounded, whatever is added.
      macro.size = std::min(Unbounded, macro.size + volume.volume);
      for (const int id : volume.neighbours) {
        if (_volumes.at(id).accepted != macro.accepted || _macroVolumeOfVolume.Contains(id)) continue;
        _macroVolumeOfVolume.Insert(id, index);
        macro.volumeIds.push_back(id);
      }
    }
  }
  // This needs a second pass, because a neighbour's macro volume is known for certain only once
  // all volumes have been assigned.
  for (const auto& [id, volume] : _volumes)
    for (const int neighbour : volume.neighbours)
      if (_volumes.at(neighbour).accepted != volume.accepted)
        _macroVolumes[*_macroVolumeOfVolume.Find(id)].neighbourMacroVolumes.insert(
            *_macroVolumeOfVolume.Find(neighbour));
}

// A plate of 10 by 10 by 0.1 has a volume of 10 and, without its rim, an area of 200, which gives
// 2 * 10 / 200 = 0.1. Without any area the result is 0.
double VolumesFilterOperator::GetMeanThickness(const MacroVolume& macro) const {
  double area = 0;
  for (const int id : macro.volumeIds)
    for (const int patch : _volumes.at(id).patchIds) area += _patches[patch].area;
  return area > 0 ? 2 * macro.size / area : 0;
}

/// Returns the accepted macro volumes, in the groups that touch each other, each group in ascending order.
std::vector<std::vector<int>> VolumesFilterOperator::GetMacroVolumesContactCluster() const {
  // All macro volumes have a place here, so that their indices can be used directly, though only
  // accepted ones are united.
  Poly::DisjointSets contacts(static_cast<int>(_macroVolumes.size()));
  const auto unite = [&](const auto& around) {
    const std::set<int> touching = DetectVolumeInContactAtElement({around.begin(), around.end()});
    for (const int macro : touching) contacts.Unite(*touching.begin(), macro);
    return S_OK;
  };
  // Those that touch along a bar also do at its tips, but these need not have records.
  if (!_singleCluster) {
    ForEachBar(_overlay, {}, [&](QORPolyOverlayBar* bar) { return unite(EdgeOrbit(bar)); });
    ForEachTip(_overlay, {}, [&](QORPolyOverlayTip* tip) { return unite(CoTipIterator(tip)); });
  }
  // Many of the groups stay empty, and the caller's loop passes over them.
  std::vector<std::vector<int>> clusters(_macroVolumes.size());
  for (int macro = 0; macro < std::ssize(_macroVolumes); ++macro)
    if (_macroVolumes[macro].accepted) clusters[_singleCluster ? 0 : contacts.Find(macro)].push_back(macro);
  return clusters;
}

/// Returns the accepted macro volumes that these triangles bound.
std::set<int> VolumesFilterOperator::DetectVolumeInContactAtElement(
    std::span<const OrientedTriangle> around) const {
  std::set<int> touching;
  for (const OrientedTriangle& triangle : around) {
    if (!IsInPlay(triangle.face, triangle.triangle)) continue;
    // A triangle with the same macro volume on both sides lies within it and bounds nothing; one
    // with an unknown volume on a side is passed over too.
    const auto [back, front] = GetSideRepresentatives(triangle.face, triangle.triangle);
    const int *const first = _macroVolumeOfVolume.Find(back), *const second =
                                                                  _macroVolumeOfVolume.Find(front);
    if (first && second && *first != *second)
      touching.insert(_macroVolumes[*first].accepted ? *first : *second);
  }
  return touching;
}

/// Returns the largest volume beside the macro volume within its smallest neighbour, or 0.
int VolumesFilterOperator::FindMergeTarget(int macroVolume) const {
  // Of equally small neighbours the one with the highest index is taken.
  int smallest = -1;
  for (const int neighbour : _macroVolumes[macroVolume].neighbourMacroVolumes)
    if (smallest < 0 || _macroVolumes[neighbour].size <= _macroVolumes[smallest].size) smallest = neighbour;
  // The pairs compare by volume first and then by id, so of equal volumes the higher id wins.
  // Without a neighbour nothing replaces the initial 0.
  std::pair<double, int> best(0, 0);
  for (const int id : _macroVolumes[macroVolume].volumeIds)
    for (const int neighbour : _volumes.at(id).neighbours)
      if (*_macroVolumeOfVolume.Find(neighbour) == smallest)
        best = std::max(best, std::pair(_volumes.at(neighbour).volume, neighbour));
  return best.second;
}

}  // namespace PolyOverlay
