/*
 * Drops small patches that have a free border from a set of overlay triangles. Cut bars where
 * patches meet become junctions, and patches linked through junctions form a group whose largest
 * area is the yardstick for the others. Candidates go from the smallest up; a removal can dissolve
 * junctions, which merges the two patches left or gives one a free border and so makes new
 * candidates. The triangles themselves are not touched until these decisions are final, when the
 * deactivation action runs over the patches that lost.
 */
#include "PolyOverlayScalesFilterOperator.h"

#include "PolyDisjointSets.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWholeFaces.h"

namespace PolyOverlay {

namespace {

// The counts map a patch to its number of triangles on one bar. {3:1, 5:1} is a plain seam and no
// junction, {3:2, 5:1} is one, and a single patch never is, whatever its count.
bool IsJunction(const std::map<int, int>& counts) {
  return counts.size() > 2 || (counts.size() == 2 && counts.begin()->second + counts.rbegin()->second > 2);
}

/// Calls `action(face, triangle)` for every triangle of a patch, those of its whole faces included.
template <class Action>
HRESULT ForEachTriangle(const QORPolyBodyOverlay& overlay, const CPBMLayer& layer, int patch,
                        const Action& action) {
  HRESULT code = S_OK;
  for (const Triangle& member : layer.GetMembers(patch)) {
    QORPolyOverlayFace* const face = overlay.GetFace(member.cellId);
    // Triangle number 0 stands for the whole face.
    if (member.triangle != 0)
      code = action(face, member.triangle);
    else
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        if (SUCCEEDED(code)) code = action(face, triangle);
    if (FAILED(code)) return code;
  }
  return S_OK;
}

}  // namespace

// Without another action set, a triangle is stored as disabled.
ScalesFilterOperator::ScalesFilterOperator(QORPolyBodyOverlay& overlay)
    : _overlay(overlay), _deactivate([](QORPolyOverlayFace* face, int triangle) {
        StoreDisabled(face, triangle);
        return S_OK;
      }) {}

HRESULT ScalesFilterOperator::Run() {
  PatchCPBMBuilder builder(_overlay);
  builder.faceTriangleFilter = [this](QORPolyOverlayFace* face, int triangle) {
    return IsTriangleEnabled(face, triangle) && (!_filter || _filter(face, triangle));
  };
  builder.collectCutBars = true;
  HRESULT code = builder.Run();
  _layer = builder.GetLayer();
  if (SUCCEEDED(code)) code = InitializeBarsAndPatchesArea(builder.GetCutBars());
  if (FAILED(code)) return code;
  BuildGroups();

  // The groups must be complete here, because the test compares a patch with the largest of its
  // group. All patches are tested before the first removal, so that the smallest candidate goes
  // first.
  for (int patch = 0; patch < std::ssize(_patches); ++patch) ConsiderAsCandidate(patch);
  while (!_candidates.empty()) Deactivate(_candidates.extract(_candidates.begin()).value().second);
  return DesactivatePatches();
}

HRESULT ScalesFilterOperator::InitializeBarsAndPatchesArea(const std::vector<Bar>& cutBars) {
  _patches.resize(_layer->GetNbPatches());
  for (int id = 0; id < std::ssize(_patches); ++id) {
    Patch& patch = _patches[id];
    patch.parent = id;
    patch.hasFreeBorder = _layer->GetRecord(id).hasBorder;
    // The action cannot fail, so the returned code needs no check.
    ForEachTriangle(_overlay, *_layer, id, [&](const QORPolyOverlayFace* face, int triangle) {
      patch.area += GetTriangleArea(face, triangle);
      return S_OK;
    });
  }

  // Bars with equal counts share one junction: three bars with {1:1, 2:1, 4:1} give a single
  // entry.
  std::set<Junction> distinct;
  for (const Bar& bar : cutBars) {
    Junction counts;
    const HRESULT code =
        IterateThroughRefPermanentTriangles(_overlay, bar, [&](const OrientedTriangle& around) {
          if (const int patch = _layer->GetPatchOf(around.GetKey()); patch != CPBMLayer::NoPatch)
            ++counts[patch];
          return S_OK;
        });
    if (FAILED(code)) return code;
    if (!IsJunction(counts) || !distinct.insert(counts).second) continue;
    for (const auto& entry : counts)
      _patches[entry.first].junctions.insert(static_cast<int>(_junctions.size()));
    _junctions.push_back(counts);
  }
  return S_OK;
}

// Groups are fixed from here on: a dissolved junction does not split its group. The ranks hold the
// areas, so those must be summed before.
void ScalesFilterOperator::BuildGroups() {
  Poly::DisjointSets groups(static_cast<int>(_patches.size()));
  for (const Junction& junction : _junctions)
    for (const auto& entry : junction) groups.Unite(junction.begin()->first, entry.first);
  _groups.resize(_patches.size());
  for (int patch = 0; patch < std::ssize(_patches); ++patch) {
    _patches[patch].group = groups.Find(patch);
    _groups[_patches[patch].group].insert(GetRank(patch));
  }
}

// Both comparisons are strict. With a ratio of 1.0 and areas 2 and 10 in a group, 2 is a candidate
// and 10 is not, as 10 < 10 fails. The patch must still be in its group, or the group could be
// empty.
void ScalesFilterOperator::ConsiderAsCandidate(int id) {
  const Patch& patch = _patches[id];
  const double largest = _groups[patch.group].rbegin()->first;
  if (patch.hasFreeBorder && (patch.area < _areaThreshold || patch.area < _areaRatio * largest))
    _candidates.insert(GetRank(id));
}

void ScalesFilterOperator::Deactivate(int id) {
  Patch& patch = _patches[id];
  patch.isDeactivated = true;
  _groups[patch.group].erase(GetRank(id));
  const std::set<int> junctions = std::exchange(patch.junctions, {});
  // The patch leaves all its junctions before the first is settled, so that a merge meets counts
  // of live patches alone.
  for (const int junction : junctions) _junctions[junction].erase(id);
  for (const int junction : junctions) Settle(junction);
}

/// Dissolves a junction that has lost a patch, unless it still is one.
void ScalesFilterOperator::Settle(int junction) {
  // A merge can leave a junction with one patch, such as {3:3}, and that junction is empty once
  // patch 3 goes.
  if (_junctions[junction].empty() || IsJunction(_junctions[junction])) return;
  const Junction left = std::exchange(_junctions[junction], {});
  for (const auto& entry : left) _patches[entry.first].junctions.erase(junction);
  const auto [first, count] = *left.begin();
  if (left.size() == 2) return Merge(first, left.rbegin()->first);
  // A single triangle left on the bar means that the patch now ends there. With two, as in {3:2},
  // the patch runs on across the bar.
  _patches[first].hasFreeBorder |= count == 1;
  ConsiderAsCandidate(first);
}

// The caller passes the smaller number as the kept one, and DesactivatePatches relies on that
// order.
void ScalesFilterOperator::Merge(int kept, int removed) {
  Patch &into = _patches[kept], &merged = _patches[removed];
  std::set<AreaAndId>& group = _groups[into.group];
  const double formerLargest = group.rbegin()->first;
  for (const int patch : {kept, removed}) {
    // A rank contains the area, so both ranks must go before the area changes, or they would no
    // longer be found.
    _candidates.erase(GetRank(patch));
    group.erase(GetRank(patch));
  }
  into.area += merged.area;
  into.hasFreeBorder |= merged.hasFreeBorder;
  merged.parent = kept;
  group.insert(GetRank(kept));

  // The number of triangles on a bar stays as it is, so no junction becomes a border or a seam here.
  for (const int junction : std::exchange(merged.junctions, {})) {
    Junction& counts = _junctions[junction];
    counts[kept] += counts.extract(removed).mapped();
    into.junctions.insert(junction);
  }
  ConsiderAsCandidate(kept);
  // A larger yardstick can catch patches that passed before. With a ratio of 0.5, a largest area
  // that grows from 6 to 9 moves the limit from 3 to 4.5, so a bordered patch of area 4 becomes a
  // candidate.
  if (_areaRatio > 0 && into.area > formerLargest)
    for (const AreaAndId& member : group) ConsiderAsCandidate(member.second);
}

HRESULT ScalesFilterOperator::DesactivatePatches() {
  // A parent has the smaller number, so it knows its fate before its children ask.
  for (int id = 0; id < std::ssize(_patches); ++id) {
    // Merges can chain. If 7 went into 4 and 4 into 2, patch 4 takes the state of 2 first and 7
    // then takes that of 4.
    _patches[id].isDeactivated = _patches[_patches[id].parent].isDeactivated;
    if (!_patches[id].isDeactivated) continue;
    const HRESULT code = ForEachTriangle(_overlay, *_layer, id, [&](QORPolyOverlayFace* face, int triangle) {
      SpreadOverTriangles(face);
      return _deactivate(face, triangle);
    });
    if (FAILED(code)) return code;
  }
  return S_OK;
}

}  // namespace PolyOverlay
