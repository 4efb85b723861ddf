/*
 * Works out which operand volumes contain which numbered regions of the overlay, from the region
 * ids beside the faces and the signed counts that their triangles hold. RegionGraph takes in the
 * faces, links regions that share a wall, notes what the walls say, and then spreads containment
 * to regions whose walls say nothing about a volume. The regions must be numbered beforehand.
 * Other functions answer the same question for a single triangle by adding up its counts, and a
 * small table of ids records which volumes have been united.
 */
#include "PolyOverlayVolumeFiliation.h"

#include <algorithm>

#include "PolyOverlayIterators.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVolume.h"

namespace PolyOverlay {

namespace {

/// The sum of the multiplicities of each operand volume at one triangle.
using VolumeSums = Poly::Map<QORPolyOverlayVolume*, int>;

/// Adds the counts of one entry of a filiation to the volumes beside its face. A wall inside a volume adds
/// nothing.
HRESULT Accumulate(const FiliationEntry& entry, int sign, VolumeFilter filter, VolumeSums& sums) {
  if (!entry.face || entry.face->HasTwinVolumeOrbit()) return S_OK;
  std::array<QORPolyOverlayVolume*, 2> volumes;
  if (const HRESULT code = GetFaceSideVolumes(entry.face, volumes); FAILED(code)) return code;
  // Slot 0 is the back of the face and goes with the first count, slot 1 the front with the
  // second.
  for (const int slot : {0, 1}) {
    if (!volumes[slot] || !filter(*volumes[slot])) continue;
    // The code relies on Insert leaving a sum that is already there. The key stays even if the sum
    // is 0, and HasFilteredVolumeInFiliation depends on that.
    sums.Insert(volumes[slot], 0);
    *sums.Find(volumes[slot]) += sign * (slot == 0 ? entry.first : entry.second);
  }
  return S_OK;
}

// Puts the two counts of an undivided face into the form of a list entry, so that faces and
// triangles share the same summing.
FiliationEntry GetWholeFaceEntry(QORPolyOverlayFace* face) {
  return {face, face->filiation[0], face->filiation[1]};
}

/// Learns from the faces which volumes border each region, and hands that on to the regions that they do not
/// border.
class RegionGraph {
 public:
  RegionGraph(int operand, VolumeFilter filter) : _operand(operand), _filter(filter) {}

  HRESULT AddFace(QORPolyOverlayFace* face) {
    // Without volume pairs the whole face lies between one back and one front region, so one entry
    // speaks for it.
    if (!face->volumePairs) {
      if (!IsSelected(face)) return S_OK;
      const int back = static_cast<int>(face->back), front = static_cast<int>(face->front);
      Connect(back, front);
      return AddSides(back, front, {GetWholeFaceEntry(face)});
    }

    // Triangles that stand for nothing but their own face and lie between the same regions all say the same.
    std::pair<unsigned, unsigned> lastPlain(0, 0);
    FiliationList list;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      std::pair<unsigned, unsigned> sides;
      GetTriangleSideVolumes(face, triangle, sides.first, sides.second);
      // With the same region on both sides the triangle parts nothing. As such pairs stop here,
      // the initial (0, 0) of lastPlain can match none that follows.
      if (sides.first == sides.second) continue;
      const bool isPlain = !HasTriangleFiliation(face, triangle) && IsInPlay(face, triangle);
      // If 50 plain triangles in a row lie between regions 3 and 4, the first is evaluated and the
      // other 49 are skipped. A pair that returns later is evaluated again, which adds nothing new
      // to the sets.
      if (isPlain && std::exchange(lastPlain, sides) == sides) continue;
      if (!HasVolumeInFiliation(face, triangle) || !HasOperandInFiliation(face, triangle, _operand)) continue;

      const int back = static_cast<int>(sides.first), front = static_cast<int>(sides.second);
      // The link is made before the filter is asked, because containment must also pass through
      // walls that bear no accepted volume.
      Connect(back, front);
      if (!HasFilteredVolumeInFiliation(face, triangle, _filter)) continue;
      HRESULT code = GetTriangleOwnFiliation(face, triangle, list);
      if (SUCCEEDED(code)) code = AddSides(back, front, list);
      if (FAILED(code)) return code;
    }
    return S_OK;
  }

  /// A volume that contains a region also contains a neighbour of it, unless its boundary touches that
  /// neighbour.
  void Propagate() {
    // Each region starts on the list once and returns when it gains a volume. A volume is decided
    // at most once for a region, so the loop ends.
    std::vector<int> changed;
    for (const auto& entry : _regions) changed.push_back(entry.first);
    while (!changed.empty()) {
      const Region& region = _regions.at(changed.back());
      changed.pop_back();
      for (const int id : region.neighbours) {
        Region& neighbour = _regions.at(id);
        const unsigned nbBefore = neighbour.containing.Size();
        // Insert yields S_OK just for a volume that was not yet decided here. If V contains region
        // 2 and a wall of V parts 2 from 1, V is already decided for 1 and does not spread there;
        // a neighbour 3 without such a wall receives it.
        for (QORPolyOverlayVolume* volume : region.containing)
          if (neighbour.decided.Insert(volume) == S_OK) neighbour.containing.Insert(volume);
        if (neighbour.containing.Size() > nbBefore) changed.push_back(id);
      }
    }
  }

  void GetResult(VolumeFiliation& result) const {
    for (const auto& [id, region] : _regions) {
      // A region that no volume contains still gets an entry, with an empty set.
      OperandVolumes& volumes = result[id];
      for (QORPolyOverlayVolume* volume : region.containing) volumes.Insert(volume);
    }
  }

 private:
  struct Region {
    OperandVolumes containing;
    OperandVolumes decided;  ///< those of which it is known whether they contain the region
    QORSetOfInt neighbours;
  };

  bool IsSelected(const QORPolyOverlayFace* face) const {
    return _operand < 0 || face->operand->index == _operand;
  }

  void Connect(int a, int b) {
    // Both regions are created even when they are the same, so that later lookups find them. A
    // region never becomes its own neighbour, else Propagate would change the set it is walking
    // through.
    Region &first = _regions[a], &second = _regions[b];
    if (a == b) return;
    first.neighbours.Insert(b);
    second.neighbours.Insert(a);
  }

  HRESULT AddSides(int back, int front, const FiliationList& list) {
    VolumeSums sums;
    for (const FiliationEntry& entry : list)
      if (entry.face && IsSelected(entry.face))
        if (const HRESULT code = Accumulate(entry, 1, _filter, sums); FAILED(code)) return code;
    for (unsigned i = 0; i < sums.Size(); ++i) {
      // Counts that cancel tell nothing about the sides, so the volume stays undecided and may
      // still arrive from a neighbour.
      if (sums.GetValue(i) == 0) continue;
      // A negative sum puts the volume at the back, a positive one in front. It then counts as
      // decided for both regions: one contained, the other not.
      _regions[sums.GetValue(i) < 0 ? back : front].containing.Insert(sums.GetKey(i));
      for (const int id : {back, front}) _regions[id].decided.Insert(sums.GetKey(i));
    }
    return S_OK;
  }

  int _operand;
  VolumeFilter _filter;
  std::map<int, Region> _regions;
};

}  // namespace

int FindRepresentativeId(int id, const QORMapOfIntToInt& table) {
  // With 7 -> 5 and 5 -> 2 in the table, 7 leads to 2. An id without an entry, or with itself as
  // entry, stands for itself; a longer cycle would never end.
  for (const int* next = table.Find(id); next && *next != id; next = table.Find(id)) id = *next;
  return id;
}

HRESULT UniteIds(int a, int b, QORMapOfIntToInt& table) {
  const int first = FindRepresentativeId(a, table), second = FindRepresentativeId(b, table);
  // The larger representative points to the smaller, so links made here run downwards and form no
  // cycle. Uniting 7, which stands under 5, with 3 stores 5 -> 3.
  return first == second ? S_OK : table.Update(std::max(first, second), std::min(first, second));
}

void CollectVolumeIdsBySide(int multiplicity, int position, int first, int second, QORSetOfInt& ids) {
  // Inside the intersection of both sides matter, so both ids go in, the outer volume included; on
  // a boundary the outer volume is left out.
  if (position == Interior) {
    ids.Insert(first);
    ids.Insert(second);
  } else if (position != Exterior && multiplicity != 0) {
    // The sign of the multiplicity selects the side: second if positive, first if negative. A
    // multiplicity of 0 adds no id.
    const int inside = multiplicity > 0 ? second : first;
    if (inside != OuterVolume) ids.Insert(inside);
  }
}

HRESULT GetVolumeFiliation(const QORPolyBodyOverlay& overlay, VolumeFiliation& result) {
  // A negative operand selects the faces of all operands.
  return GetVolumeFiliation(overlay, -1, result);
}

HRESULT GetVolumeFiliation(const QORPolyBodyOverlay& overlay, int operand, VolumeFiliation& result) {
  return ComputeVolumeFiliation(
      overlay, operand, [](const QORPolyOverlayVolume&) { return true; }, result);
}

HRESULT ComputeVolumeFiliation(const QORPolyBodyOverlay& overlay, int operand, VolumeFilter filter,
                               VolumeFiliation& result) {
  RegionGraph regions(operand, filter);
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    if (const HRESULT code = regions.AddFace(face); FAILED(code)) return code;
  // Spreading has to wait until the last face is in, as a wall added later could no longer stop a
  // volume. The result is filled only if no face failed.
  regions.Propagate();
  regions.GetResult(result);
  return S_OK;
}

// Adds up the counts of the triangle and those that coincide with it, then sorts the volumes by
// their sums. The sets are added to and not emptied first, so a caller can collect over several
// calls, as CheckBar does with its inconsistent volumes.
HRESULT GetVolumesFromFiliation(QORPolyOverlayFace* face, int triangle, OperandVolumes& minusOne,
                                OperandVolumes& plusOne, OperandVolumes& other, VolumeFilter filter) {
  if (!face) return S_OK;
  const QORPolyBodyOverlay& overlay = face->GetOverlay();
  VolumeSums sums;
  const auto addTriangle = [&](const Triangle& key, int sign) {
    FiliationList list;
    HRESULT code = !IsInPlay(overlay, key) ? S_OK : GetTriangleOwnFiliation(overlay, key, list);
    for (const FiliationEntry& entry : list) code = FirstFailure(code, Accumulate(entry, sign, filter, sums));
    return code;
  };
  // An untouched face is answered from its own two counts, whatever triangle is asked for.
  const HRESULT code = face->IsUntouched() ? Accumulate(GetWholeFaceEntry(face), 1, filter, sums)
                                           : IterateThroughPermanentMateTriangles(
                                                 overlay, Triangle(face, triangle), addTriangle);
  // Coincident walls with 1 and -1 cancel and their volume is dropped, while 1 and 1 make 2 and
  // send it to the other set. After a failure the sums gathered so far are still handed out along
  // with the code.
  for (unsigned i = 0; i < sums.Size(); ++i)
    if (const int sum = sums.GetValue(i))
      (sum == -1 ? minusOne : sum == 1 ? plusOne : other).Insert(sums.GetKey(i));
  return code;
}

HRESULT GetVolumesFromFiliationOfKey(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                                     OperandVolumes& minusOne, OperandVolumes& plusOne, OperandVolumes& other,
                                     VolumeFilter filter) {
  return GetVolumesFromFiliation(overlay.GetFace(triangle.cellId), triangle.triangle, minusOne, plusOne,
                                 other, filter);
}

bool HasFilteredVolumeInFiliation(QORPolyOverlayFace* face, int triangle, VolumeFilter filter) {
  // Triangle 0 is accepted for an untouched face alone; another triangle must be in play and be
  // the reference of its group, so that coincident ones do not answer twice.
  if (triangle == 0 ? !face->IsUntouched() : !IsInPlay(face, triangle) || !IsPermanentRef(face, triangle))
    return false;
  VolumeSums sums;
  IterateOnTriangleFiliation(face, triangle, [&](QORPolyOverlayFace* member, int first, int second) {
    return Accumulate({member, first, second}, 1, filter, sums);
  });
  // Presence is what counts here: a volume whose counts add up to 0 still gives true.
  return !sums.IsEmpty();
}

HRESULT GetFaceSideVolumes(const QORPolyOverlayFace* face, std::array<QORPolyOverlayVolume*, 2>& volumes) {
  volumes = {nullptr, nullptr};
  if (!face) return S_OK;
  for (const QORPolyFace::VolumeUse& use : face->GetPolyFace()->GetVolumeUses()) {
    QORPolyOverlayCell* const cell = face->operand->FindCell(use.volume);
    QORPolyOverlayVolume* const volume = cell ? cell->AsVolume() : nullptr;
    // A volume on both sides fills both slots. Otherwise a positive orientation means the front,
    // slot 1, and a negative one the back, slot 0; an orientation of 0 names no side and fails.
    if (use.qualifier == Poly::BothSidesOrbit)
      volumes = {volume, volume};
    else if (use.orientation == 0)
      return E_FAIL;
    else
      volumes[use.orientation > 0] = volume;
  }
  return S_OK;
}

}  // namespace PolyOverlay
