// Two rules. The *combine rule* asks of each triangle where it lies with respect to the other operand. The
// *split rule* asks of each of its two sides whether that lies in the wanted region, and keeps the boundary
// of that region; it needs the numbers of a surface only inside the solid that is split.
//
// A *place* is +1 outside an operand, -1 inside, and 0 on its boundary or where that is not known. A
// *crossing* is the direction in which the triangle bounds the operand, or 0.

#include "PolyOverlayCombineBodyBuilder.h"

#include <algorithm>

#include "PolyOverlayRecords.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

int SignOf(int value) { return (value > 0) - (value < 0); }
int GetPlace(int windingNumber) { return windingNumber > 0 ? -1 : 1; }

}  // namespace

/// Returns true if the result is the boundary of one region, or one operand's part within a region. A union
/// with a solid and "everything" are not.
bool CombineBodyBuilder::SelectsRegions() const {
  if (_sides[0] == Side::Nothing || _sides[1] == Side::Nothing) return true;
  if (!IsVolume(0) && !IsVolume(1)) return _sides[0] != Side::Everywhere && _sides[1] != Side::Everywhere;
  return (IsVolume(0) && _sides[0] == Side::Inside) || (IsVolume(1) && _sides[1] == Side::Inside);
}

HRESULT CombineBodyBuilder::GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                                               bool dimensions[4]) {
  if (FAILED(SetOperandDimensions(overlay)) || GetOperandDimension(0) == Wire ||
      GetOperandDimension(1) == Wire)
    return E_FAIL;
  _splitsVolumes =
      overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::SplitVolumeKeepRemove) && SelectsRegions();

  bool isSolid = false;
  if (GetWantedPartOf(1) == Side::Nothing || GetWantedPartOf(0) == Side::Nothing)
    isSolid = IsVolume(GetWantedPartOf(1) == Side::Nothing ? 0 : 1);
  else if (IsVolume(0) == IsVolume(1))
    isSolid = IsVolume(0);
  else
    isSolid = GetWantedPartOf(IsVolume(0) ? 1 : 0) == Side::Inside;
  for (int d = 0; d < 4; ++d) dimensions[d] = d == (isSolid ? Volume : Surface);
  const bool selectsSide =
      _splitsVolumes || (_usesDefaultSide && _sides[0] != Side::Everywhere && _sides[1] != Side::Everywhere);
  _hasResult = !(IsVolume(0) != IsVolume(1) && isSolid && selectsSide);

  for (const int operand : {0, 1})
    if (GetWantedPartOf(operand) != Side::Nothing || KeepsDividingFaces()) operands.Insert(operand);
  return S_OK;
}

HRESULT CombineBodyBuilder::ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side,
                                             int& position) const {
  if (IsUniformFace(face) ? face->kept : !IsInPlay(face, triangle)) return S_FALSE;
  side = 0;
  position = Boundary;
  const auto [back, front] = GetSideVolumes(face, triangle);
  const bool isDividing = back != front;
  if (isDividing && FindRepresentativeId(back, _merged) == FindRepresentativeId(front, _merged)) return S_OK;
  if (!IsEnabled(face, triangle)) return S_OK;

  const Windings windings[2] = {GetWindings(face, triangle, 0), GetWindings(face, triangle, 1)};
  const bool isWall = isDividing && KeepsDividingFaces();
  if (!_splitsVolumes) {
    side = ApplyCombineRule(windings, isWall, position);
    return S_OK;
  }
  for (const int operand : {0, 1})
    if (GetWantedPartOf(1 - operand) == Side::Nothing && !HasOperandInFiliation(face, triangle, operand))
      return S_OK;
  side = ApplySplitRule(windings, isWall, position);
  return S_OK;
}

// ---- the combine rule ----

int CombineBodyBuilder::ApplyCombineRule(const Windings windings[2], bool isWall, int& position) const {
  int places[2], crossings[2];
  for (const int i : {0, 1}) {
    const int atBack = GetPlace(windings[i].back), inFront = GetPlace(windings[i].GetFront());
    places[i] = windings[i].isKnown && atBack == inFront ? atBack : 0;
    // Where the sheets of a surface branch, its numbers may exceed 1 or contradict each other. All of it
    // stays all the same.
    const bool isWholeSurface = GetWantedPartOf(i) == Side::Everywhere && !IsVolume(i);
    const bool usesNumbers = windings[i].isKnown && !isWholeSurface;
    crossings[i] = SignOf(usesNumbers ? atBack - inFront : windings[i].jump);
  }
  for (const int surface : {0, 1}) {
    if (!IsSurfaceAgainstVolume(surface) || crossings[1 - surface] == 0) continue;
    if (windings[surface].isKnown)
      _hasResult = true;
    else if (_usesDefaultSide && crossings[surface] == 0)
      places[surface] = _sides[surface] == Side::Inside ? -1 : 1;
  }
  if (const int side = ClassifyCrossing(places, crossings); side != 0 || !isWall) return side;

  // A wall inside a solid stays where the part of that solid is wanted.
  for (const int solid : {0, 1}) {
    if (!IsVolume(solid) || places[solid] >= 0) continue;
    const int other = 1 - solid;
    const Side wanted = GetWantedPartOf(solid);
    const int side = places[other] != 0           ? wanted == Side::Everywhere || wanted == places[other]
                     : wanted == Side::Everywhere ? crossings[other]
                                                  : 0;
    if (side == 0) continue;
    position = Interior;
    return side;
  }
  return 0;
}

int CombineBodyBuilder::ClassifyCrossing(const int places[2], const int crossings[2]) const {
  // Of two operands that share the triangle the first decides, if anything of it is wanted.
  const int own = crossings[0] == 0 || (crossings[1] != 0 && GetWantedPartOf(0) == Side::Nothing) ? 1 : 0;
  const int other = 1 - own;
  const Side wanted = GetWantedPartOf(own), wantedOfOther = GetWantedPartOf(other);
  if (crossings[own] == 0 || wanted == Side::Nothing) return 0;
  const int agreement = crossings[0] * crossings[1];
  const bool wantsOneSideOfOther = wantedOfOther == Side::Inside || wantedOfOther == Side::Outside;
  if (wanted == Side::Everywhere) return agreement < 0 && wantsOneSideOfOther ? 0 : crossings[own];

  // In a difference one operand is turned over: the second, unless it is a solid from which the first is
  // taken.
  const bool isDifference = wantsOneSideOfOther && wanted != wantedOfOther;
  const int turned = GetWantedPartOf(0) == Side::Inside && IsVolume(1) ? 0 : 1;
  const int sign = isDifference && own == turned ? -1 : 1;
  if (places[other] != 0) return places[other] == wanted ? sign * crossings[own] : 0;
  const bool isKept = !wantsOneSideOfOther ? agreement != 0 : isDifference ? agreement < 0 : agreement > 0;
  return isKept ? sign * crossings[own] : 0;
}

// ---- the split rule ----

int CombineBodyBuilder::ApplySplitRule(const Windings windings[2], bool isWall, int& position) const {
  int atBack[2], inFront[2];
  for (const int i : {0, 1}) {
    const Windings& w = windings[i];
    atBack[i] = w.isBackIncluded ? GetPlace(w.back) : 0;
    inFront[i] = !w.isKnown ? SignOf(w.jump) : w.isFrontIncluded ? GetPlace(w.GetFront()) : 0;
    if (!IsSurfaceAgainstVolume(i)) continue;
    _hasResult |= w.isBackIncluded || w.isFrontIncluded;
    for (int* place : {&atBack[i], &inFront[i]})
      if (*place == 0 && _usesDefaultSide) *place = _sides[i] == Side::Inside ? -1 : 1;
  }

  for (const int tool : {0, 1}) {
    if (_sides[1 - tool] != Side::Nothing) continue;
    if (atBack[tool] != inFront[tool]) return inFront[1 - tool];
    return _sides[tool] == Side::Everywhere || _sides[tool] * atBack[tool] > 0;
  }

  // From here on +1 says that the side lies in the wanted region with respect to that operand.
  for (const int i : {0, 1})
    for (int* place : {&atBack[i], &inFront[i]})
      *place = _sides[i] == Side::Everywhere ? *place != 0 : *place * _sides[i];
  const int enters[2] = {SignOf(inFront[0] - atBack[0]), SignOf(inFront[1] - atBack[1])};
  int side = 0;
  if (enters[0] != 0)
    side = enters[0] == enters[1] || (enters[1] == 0 && atBack[1] > 0) ? enters[0] : 0;
  else if (atBack[0] > 0)
    side = enters[1];
  // Between two surfaces the result turns as the first does, whichever of its sides is wanted.
  if (!IsVolume(0) && !IsVolume(1)) return -_sides[0] * side;

  if (std::max(atBack[0], inFront[0]) <= 0 || std::max(atBack[1], inFront[1]) <= 0) return 0;
  if (enters[0] != 0 || enters[1] != 0 || !isWall) return side;
  position = Interior;
  return 1;
}

bool CombineBodyBuilder::CanMergeAcrossBar(bool barHasSegment, const OrientedTriangle& current,
                                           OrientedTriangles kept, OrientedTriangles) const {
  if (!barHasSegment || (_sides[0] != Side::Everywhere && _sides[1] != Side::Everywhere)) return true;
  const auto isShared = [](const OrientedTriangle& triangle) {
    const QORPolyOverlayTriangle* const record = triangle.GetTriangle();
    return (record && record->patches) || HasForeignFiliation(triangle.face, triangle.triangle);
  };
  return isShared(current) && std::all_of(kept.begin(), kept.end(), isShared);
}

}  // namespace PolyOverlay
