// The part of PolyOverlayTriangleState.h that looks across patches and bars.

#include <algorithm>

#include "PolyOverlayCleanUps.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayMateCorrespondence.h"
#include "PolyOverlayTriangleJumps.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

using Face = QORPolyOverlayFace;

/// Returns true as soon as `test(mate, patch)` does for a triangle across one of the patches.
template <class Test>
bool AnyMate(const Face* face, int triangle, Test test) {
  const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
  if (!record) return false;
  for (const QORPolyCopatch* const side : record->Patches()) {
    const QORPolyOverlayTriangle* const mate = side->GetMate()->support->AsTriangle();
    // A triangle can lie in contact with itself, and without the comparison it would count as its
    // own mate.
    if (mate && mate != record && test(*mate, *side->GetPatch())) return true;
  }
  return false;
}

bool HasList(const Face* face, int triangle) { return face->lists && face->lists->HasList(triangle); }

// Runs `test` on the faces of the merged filiation. With no list on the triangle or its mates,
// only `face` is tested and the faces of the mates are left out.
template <class Test>
bool AnyFaceOfFiliation(Face* face, int triangle, Test test) {
  if (!HasTriangleFiliation(face, triangle)) return test(*face);
  FiliationList list;
  GetTriangleFiliation(face, triangle, list);
  return std::ranges::any_of(list, [&](const FiliationEntry& entry) { return test(*entry.face); });
}

}  // namespace

// Leaves the mates out. An untouched face answers with its face-wide pair, and a touched face
// without a list table with (-1, 1), the same entry that TriangleListTable implies. Otherwise the
// table answers, and refuses a triangle it does not contain.
HRESULT GetTriangleOwnFiliation(Face* face, int triangle, FiliationList& list) {
  list.clear();
  if (!face) return E_FAIL;
  if (face->IsUntouched())
    list.push_back({face, face->filiation[0], face->filiation[1]});
  else if (face->lists)
    return face->lists->GetList(triangle, list);
  else
    list.push_back({face, -1, 1});
  return S_OK;
}

HRESULT GetTriangleOwnFiliation(const QORPolyBodyOverlay& overlay, const Triangle& key, FiliationList& list) {
  return GetTriangleOwnFiliation(overlay.GetFace(key.cellId), key.triangle, list);
}

// Adds the own lists of the mates, each multiplied by the orientation of the patch between. If a
// mate lists the same face with (-1, 1) across a patch of sign -1, it adds (1, -1): the sum is (0,
// 0), and the entry stays in the list. For an untouched face the mates are not visited.
HRESULT GetTriangleFiliation(Face* face, int triangle, FiliationList& list) {
  HRESULT result = GetTriangleOwnFiliation(face, triangle, list);
  if (FAILED(result) || face->IsUntouched()) return result;
  FiliationList other;
  AnyMate(face, triangle, [&](const QORPolyOverlayTriangle& mate, const QORPolyOverlayPatch& patch) {
    result = GetTriangleOwnFiliation(mate.GetFace(), mate.index, other);
    if (const int sign = GetPatchOrientation(&patch)) TriangleListTable::Accumulate(list, other, sign);
    // A failure ends the walk and becomes the result. The failed call has emptied `other`, so that
    // mate adds nothing.
    return FAILED(result);
  });
  return result;
}

HRESULT GetTriangleFiliation(const QORPolyBodyOverlay& overlay, const Triangle& key, FiliationList& list) {
  return GetTriangleFiliation(overlay.GetFace(key.cellId), key.triangle, list);
}

HRESULT GetTriangleFiliationSet(Face* face, int triangle, FiliationList& set) {
  const HRESULT result = GetTriangleFiliation(face, triangle, set);
  // Sorting by face id makes the result independent of the order in which the patches were
  // visited.
  std::ranges::sort(set, {}, [](const FiliationEntry& entry) { return entry.face->id; });
  return result;
}

bool HasTriangleFiliation(const Face* face, int triangle) {
  return HasList(face, triangle) ||
         AnyMate(face, triangle, [](const QORPolyOverlayTriangle& mate, const auto&) {
           return HasList(mate.GetFace(), mate.index);
         });
}

bool HasForeignFiliation(Face* face, int triangle) {
  return HasList(face, triangle) &&
         AnyFaceOfFiliation(face, triangle, [face](const Face& other) { return &other != face; });
}

bool HasOperandInFiliation(Face* face, int triangle, int operand) {
  const auto isOfOperand = [operand](const Face& other) { return other.operand->index == operand; };
  if (operand < 0 || isOfOperand(*face)) return true;
  if (triangle == 0) return false;
  // The merged list skips mates whose patch has orientation 0, and without lists it covers `face`
  // alone, so each mate is asked as well.
  return AnyFaceOfFiliation(face, triangle, isOfOperand) ||
         AnyMate(face, triangle, [&](const QORPolyOverlayTriangle& mate, const auto&) {
           return AnyFaceOfFiliation(mate.GetFace(), mate.index, isOfOperand);
         });
}

bool HasVolumeInFiliation(Face* face, int triangle) {
  return AnyFaceOfFiliation(face, triangle,
                            [](const Face& other) { return !other.GetPolyFace()->GetVolumeUses().empty(); });
}

// Folds the data of `source` into `target` with one sign for jumps and filiation, so that the two
// stay in step. With a jump of 1 on both and sign -1, the target ends with 0. The target stays
// active only if both were.
HRESULT MergeTriangleData(Face* face, int target, int source, int sign) {
  if (!face) return E_FAIL;
  TriangleStateTable& states = *face->GetTriangleStateTable();
  for (const OperandJump& added : GetJumps(states, source))
    states.SetFirstWN(target, added.operand, states.GetFirstWN(target, added.operand) + sign * added.jump);
  states.SetActive(target, states.GetActiveFlag(target) && states.GetActiveFlag(source));
  return face->GetTriangleListTable()->MergeList(target, source, sign);
}

// Picks the triangle with the smallest key among itself and its mates, so a stack of coincident
// triangles can be handled once. A triangle without a record has no mates and is its own
// reference.
bool IsTriangleOwnReference(const Face* face, int triangle) {
  const Triangle key(face, triangle);
  return !AnyMate(face, triangle,
                  [&key](const QORPolyOverlayTriangle& mate, const auto&) { return Triangle(&mate) < key; });
}

HRESULT GetTriangleAlongBar(QORPolyOverlayTip* a, QORPolyOverlayTip* b, QORPolyOverlayTriangle*& triangle) {
  triangle = nullptr;
  QORPolyOverlayBar* const bar = FindBarBetweenTips(a, b);
  if (!bar) return E_FAIL;
  // The bar may be stored from b to a. The wanted triangle is then one that the orbit reports as
  // reversed, since the direction asked for is a to b.
  const bool runsAgainstBar = bar->GetTip(0) != a;
  for (const OrientedTriangle& around : EdgeOrbit(bar))
    if (around.IsReversed() == runsAgainstBar) {
      triangle = around.GetOrAddTriangle();
      break;
    }
  return triangle ? S_OK : E_FAIL;
}

HRESULT CheckAllOperandMeshes(QORPolyBodyOverlay& overlay, bool verbose) {
  for (int operand = 0; operand < overlay.GetNbOperands(); ++operand)
    if (const HRESULT result = CheckOperandFaceMeshes(overlay, operand, verbose); FAILED(result))
      return result;
  return S_OK;
}

}  // namespace PolyOverlay
