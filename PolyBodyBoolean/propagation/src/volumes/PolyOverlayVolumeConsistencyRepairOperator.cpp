/*
 * Brings the winding jumps across triangles, and the counts that tie triangles to operand volumes,
 * back into agreement with the regions they bound. Run rewrites the jumps from the volumes that
 * contain the regions on either side; DetectAndRepair looks for volumes whose walls do not
 * alternate around a bar and rewrites their counts. Both number regions first, with a chosen set
 * of triangles as walls, and then read the region ids at the back and front of each triangle. That
 * numbering is shared state on the overlay, so ClearVolume has to come between one numbering and
 * the next.
 */
#include "PolyOverlayVolumeConsistencyRepairOperator.h"

#include <algorithm>

#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayEnclosedVolumes.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayWNSnapshots.h"
#include "PolyOverlayWholeFaces.h"
#include "PolyOverlayWindingState.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVolume.h"
#include "QORPolyOverlayWNPropagator.h"

namespace PolyOverlay {

namespace {

using Face = QORPolyOverlayFace;

// Of triangles that coincide, just the permanent reference passes, so that the group is treated
// once. Triangle 0 stands for the whole face and needs no such test.
bool IsReferenceInPlay(Face* face, int triangle) {
  return IsInPlay(face, triangle) && (triangle == 0 || IsPermanentRef(face, triangle));
}

/// Returns the side of the face that the volume alone lies on, 0 at the back and 1 in front, or -1.
int GetSlot(const Face* face, const QORPolyOverlayVolume* volume) {
  // Equal sides mean a wall inside one volume or no volume at all, so neither slot is meant. A
  // failed lookup also ends as -1.
  std::array<QORPolyOverlayVolume*, 2> sides;
  if (FAILED(GetFaceSideVolumes(face, sides)) || sides[0] == sides[1]) return -1;
  return sides[0] == volume ? 0 : sides[1] == volume ? 1 : -1;
}

/// Calls `visit(count, sign)` for each count that a triangle, or one that coincides with it and turns as the
/// sign says, holds for the volume. Counts that the visitor changes are stored.
template <class Visitor>
HRESULT ForEachCount(const QORPolyOverlayVolume* volume, Face* face, int triangle, const Visitor& visit) {
  // A whole face keeps its two counts in the face itself, so a visitor that takes the count by
  // reference writes straight into it.
  if (triangle == 0) {
    if (const int slot = GetSlot(face, volume); slot >= 0) visit(face->filiation[slot], 1);
    return S_OK;
  }
  const QORPolyBodyOverlay& overlay = face->GetOverlay();
  const auto visitTriangle = [&](const Triangle& key, int sign) {
    FiliationList list;
    if (!IsInPlay(overlay, key)) return S_OK;
    if (const HRESULT code = GetTriangleOwnFiliation(overlay, key, list); FAILED(code)) return code;
    // The visitor works on a copy of the list. Comparing it with this one spares the table a write
    // when the visitor has only read.
    const FiliationList former = list;
    for (FiliationEntry& entry : list)
      if (const int slot = GetSlot(entry.face, volume); slot >= 0)
        visit(slot ? entry.second : entry.first, sign);
    return list == former ? S_OK
                          : overlay.GetFace(key.cellId)->GetTriangleListTable()->SetList(key.triangle, list);
  };
  return IterateThroughPermanentMateTriangles(overlay, Triangle(face, triangle), visitTriangle);
}

/// Numbers the regions that the accepted triangles bound. The filter is asked once for each triangle.
HRESULT NumberRegions(QORPolyBodyOverlay& overlay, Poly::FunctionRef<bool(Face*, int)> accepts) {
  // Indexed by face id. A face that was not visited keeps an empty vector, a whole face gets one
  // flag, and a split face gets one for each triangle index.
  std::vector<std::vector<bool>> isAccepted(overlay.GetMaxCellId() + 1);
  ForEachTriangleOrWhole(overlay, [&](Face* face, int triangle) {
    std::vector<bool>& ofFace = isAccepted[face->id];
    if (ofFace.empty()) ofFace.resize(triangle == 0 ? 1 : face->mesh->GetMaxTriangleIndex() + 1);
    ofFace[triangle] = accepts(face, triangle);
    return S_OK;
  });
  QORPolyOverlayWNPropagator propagator(overlay, nullptr);
  // The filter holds a reference to the flags, so they must outlive the computation. For a whole
  // face the single flag answers for whichever triangle is asked.
  propagator.SetFaceFilter([&](Face* face, int triangle) {
    const std::vector<bool>& ofFace = isAccepted[face->id];
    return !ofFace.empty() && ofFace[ofFace.size() == 1 ? 0 : triangle];
  });
  return propagator.ComputeAllOperands();
}

}  // namespace

std::vector<QORPolyOverlayVolume*> OperandVolumeIterator(const QORPolyBodyOverlay& overlay) {
  std::vector<QORPolyOverlayVolume*> volumes;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    volumes.insert(volumes.end(), operand->volumes.begin(), operand->volumes.end());
  return volumes;
}

// ---- the jumps ----

HRESULT VolumeConsistencyRepairOperator::Run() {
  // The winding data and the enclosed volumes are taken before anything changes: the first to undo
  // a failure, as jumps are stored one by one, the second to compare with the result.
  std::map<Face*, FaceMultInfo> saved;
  RetrieveMultInfo(_overlay, saved);
  const std::vector<double> volumes = GetEnclosedVolumes(_overlay);
  ClearVolume(_overlay);
  HRESULT code = CorrectGlobalMult();
  ClearVolume(_overlay);
  // Rounding can open the walls between shells that touch. Their insides then count as one with the outside.
  if (SUCCEEDED(code) && IsSolidCrushed(volumes, GetEnclosedVolumes(_overlay))) code = E_FAIL;
  if (FAILED(code)) RestoreWNInfo(_overlay, saved);
  return code;
}

// The jump for an operand is 1 or 0 for the front region minus 1 or 0 for the back region. If one
// of its volumes contains the front but none the back, that is 1 - 0 = 1; if both are contained,
// 0.
HRESULT VolumeConsistencyRepairOperator::CorrectGlobalMult() {
  QORSetOfInt operands;
  // Operands without an accepted volume are left out, so their jumps stay as they are.
  for (const QORPolyOverlayVolume* volume : OperandVolumeIterator(_overlay))
    if (_volumeFilter(*volume)) operands.Insert(volume->operand->index);
  if (operands.IsEmpty()) return S_OK;

  VolumeFiliation filiation;
  // The numbering has to come first, because ComputeVolumeFiliation reads the region ids that it
  // leaves beside the triangles.
  HRESULT code = NumberRegions(_overlay, [&](Face* face, int triangle) {
    return HasFilteredVolumeInFiliation(face, triangle, _volumeFilter);
  });
  if (SUCCEEDED(code)) code = ComputeVolumeFiliation(_overlay, -1, _volumeFilter, filiation);
  if (FAILED(code)) return code;

  const auto liesIn = [&](unsigned region, int operand) {
    const OperandVolumes& volumes = filiation[static_cast<int>(region)];
    // Several volumes of one operand around the same region still count as one, which keeps the
    // jump between -1 and 1.
    return std::any_of(volumes.begin(), volumes.end(),
                       [&](const QORPolyOverlayVolume* volume) { return volume->operand->index == operand; });
  };
  return ForEachTriangleOrWhole(_overlay, [&](Face* face, int triangle) {
    unsigned back, front;
    GetTriangleSideVolumes(face, triangle, back, front);
    if (back == 0) return S_OK;  // it bounds none of the accepted volumes
    // A whole face gets a jump for its own operand alone, while a split triangle gets one for each
    // collected operand.
    for (const int operand : operands)
      if (triangle != 0 || operand == face->operand->index)
        StoreJump(face, triangle, operand, liesIn(front, operand) - liesIn(back, operand));
    return S_OK;
  });
}

// ---- the volumes ----

HRESULT VolumeConsistencyRepairOperator::DetectAndRepair() {
  OperandVolumes inconsistent;
  HRESULT code = DetectInconsistentVolume(inconsistent);
  if (FAILED(code)) return code;
  ClearVolume(_overlay);
  // Each volume has its own walls and so its own numbering, which is cleared before the next turn.
  // A failure with one volume does not keep the others from being treated.
  for (QORPolyOverlayVolume* volume : inconsistent) {
    code = FirstFailure(code, Repair(volume));
    ClearVolume(_overlay);
  }
  return code;
}

HRESULT VolumeConsistencyRepairOperator::DetectInconsistentVolume(OperandVolumes& inconsistent) const {
  if (OperandVolumeIterator(_overlay).empty()) return S_OK;
  // Bars that coincide share one reference, so their common surroundings are checked once.
  return ForEachBar(_overlay, {}, [&](QORPolyOverlayBar* bar) {
    return GetPermanentRefElement(bar) == bar ? CheckBar(bar, inconsistent) : S_OK;
  });
}

/// On the way around the bar, each volume must be entered and left in turn, and as often the one as the
/// other.
HRESULT VolumeConsistencyRepairOperator::CheckBar(QORPolyOverlayBar* bar,
                                                  OperandVolumes& inconsistent) const {
  std::vector<OrientedTriangle> around;
  HRESULT code = CollectTrianglesAroundBar(bar, IsReferenceInPlay, around);
  if (FAILED(code) || around.empty()) return code;

  struct Steps {
    int first, last;  ///< +1 into the volume, -1 out of it
  };
  // Steps +1, -1, +1, -1 are consistent. With +1, +1 the second step equals the stored last one,
  // and the volume is reported at once.
  Poly::Map<QORPolyOverlayVolume*, Steps> steps;
  const auto step = [&](const OperandVolumes& volumes, int direction) {
    for (QORPolyOverlayVolume* volume : volumes) {
      if (Steps* const former = steps.Find(volume); !former)
        steps.Insert(volume, {direction, direction});
      else if (std::exchange(former->last, direction) == direction)
        inconsistent.Insert(volume);
    }
  };
  const TrianglesAroundBarOrder order(around);
  for (int i = 0; i < order.GetCount() && SUCCEEDED(code); ++i) {
    OperandVolumes atBack, inFront;
    // A volume whose counts add up to something other than -1, 0 or 1 goes straight into the
    // inconsistent set.
    code = GetVolumesFromFiliation(order[i].face, order[i].triangle, atBack, inFront, inconsistent,
                                   _volumeFilter);
    // Orientation +1 means passing from front to back: the way enters a volume at the back and
    // leaves one in front.
    step(atBack, order[i].GetOrientation());
    step(inFront, -order[i].GetOrientation());
  }
  // The way is closed, so the last step is followed by the first. Steps +1, -1, +1 alternate but
  // would enter twice in a row there; a volume with a single step is caught as well.
  for (unsigned i = 0; i < steps.Size(); ++i)
    if (steps.GetValue(i).first == steps.GetValue(i).last) inconsistent.Insert(steps.GetKey(i));
  return code;
}

HRESULT VolumeConsistencyRepairOperator::Repair(QORPolyOverlayVolume* volume) {
  // A triangle is a wall as soon as it holds a count for the volume, even 0, since that count may
  // be the wrong one.
  HRESULT code = NumberRegions(_overlay, [&](Face* face, int triangle) {
    bool bounds = false;
    if (IsReferenceInPlay(face, triangle))
      ForEachCount(volume, face, triangle, [&](int, int) { bounds = true; });
    return bounds;
  });
  Votes votes;
  const auto count = [&](Face* face, int triangle) {
    return GetIdPartitionMult(volume, face, triangle, votes);
  };
  const auto correct = [&](Face* face, int triangle) {
    return CorrectIdPartitionMult(volume, face, triangle, votes);
  };
  // The votes must be complete before the first correction, because corrections overwrite the
  // counts from which the votes are taken.
  if (SUCCEEDED(code)) code = ForEachTriangleOrWhole(_overlay, count);
  return FAILED(code) ? code : ForEachTriangleOrWhole(_overlay, correct);
}

HRESULT VolumeConsistencyRepairOperator::GetIdPartitionMult(QORPolyOverlayVolume* volume, Face* face,
                                                            int triangle, Votes& votes) const {
  unsigned back, front;
  GetTriangleSideVolumes(face, triangle, back, front);
  if (back == 0 && front == 0) return S_OK;
  int sum = 0;
  const HRESULT code =
      ForEachCount(volume, face, triangle, [&](int count, int sign) { sum += count * sign; });
  // Sums other than 1 and -1 do not tell on which side the volume lies and cast no vote.
  if (FAILED(code) || std::abs(sum) != 1) return code;
  // A whole face weighs as much as its triangles would one by one. With 12 triangles and a sum of
  // 1, the front region gains 12 and the back region loses 12.
  const int weight = triangle == 0 ? face->mesh->GetNbTriangles() : 1;
  votes[front] += sum * weight;
  votes[back] -= sum * weight;
  return S_OK;
}

/// One of the counts at the triangle gets the right value, if possible one that has it already; the others 0.
HRESULT VolumeConsistencyRepairOperator::CorrectIdPartitionMult(QORPolyOverlayVolume* volume, Face* face,
                                                                int triangle, Votes& votes) {
  unsigned back, front;
  GetTriangleSideVolumes(face, triangle, back, front);
  if (back == 0 && front == 0) return S_OK;
  // A region counts as inside from one vote upwards, so a tie at 0 is outside. Votes of 5 in front
  // and -3 at the back give 1 - 0 = 1.
  const int wanted = (votes[front] >= 1) - (votes[back] >= 1);
  int sum = 0;
  bool isAnyRight = false;
  const HRESULT code = ForEachCount(volume, face, triangle, [&](int count, int sign) {
    sum += count * sign;
    isAnyRight |= count * sign == wanted;
  });
  // A right sum is left alone, even when it is spread over several counts.
  if (FAILED(code) || sum == wanted) return code;
  bool isWritten = false;
  return ForEachCount(volume, face, triangle, [&](int& count, int sign) {
    // Counts 1 and 1 with equal signs and 1 wanted: the first stays 1, the second becomes 0. If no
    // count is right, the first one visited takes the value.
    const bool carries = !isWritten && (!isAnyRight || count * sign == wanted);
    // The sign turns the value into the triangle's own sense: with 1 wanted and sign -1, -1 is
    // stored and adds 1 to the sum.
    count = carries ? wanted * sign : 0;
    isWritten |= carries;
  });
}

}  // namespace PolyOverlay
