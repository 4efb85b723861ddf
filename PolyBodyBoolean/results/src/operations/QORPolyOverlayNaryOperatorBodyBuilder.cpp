/*
 * Decides which triangles enter a result that counts a place as inside when at least one operand's
 * winding number there is positive. ClassifyTriangle asks IsInside for the back and the front of a
 * triangle, then turns both answers into a side (1, -1, or 0 for left out) and a position.
 * GetResultDimension runs this classification over the overlay to learn which dimensions come out.
 * Uniform faces are answered from the face's own records, others from the table of triangle
 * states.
 */
#include "QORPolyOverlayNaryOperatorBodyBuilder.h"

#include <algorithm>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayWholeFaces.h"

using namespace PolyOverlay;

bool QORPolyOverlayNaryOperatorBodyBuilder::IsInsideResult(const std::vector<int>& windingNumbers) const {
  return std::any_of(windingNumbers.begin(), windingNumbers.end(), [](int number) { return number > 0; });
}

bool QORPolyOverlayNaryOperatorBodyBuilder::IsInside(const QORPolyOverlayFace* face, int triangle,
                                                     bool inFront) const {
  if (!IsUniformFace(face)) {
    const TriangleStateTable* const table = face->states.get();
    bool isInside = false;
    const auto ask = [&](int operand) {
      isInside |=
          table->GetSideFlag(triangle, operand) &&
          (inFront ? table->GetTotalWN(triangle, operand) : table->GetSecondWN(triangle, operand)) > 0;
    };
    // A face without a table counts as outside on both sides.
    if (table) table->ForEachStoredOperand(triangle, ask);
    return isInside;
  }
  for (std::size_t operand = 0; operand < face->side.size(); ++operand)
    if (face->side[operand].fixed && face->side[operand].back + (inFront ? face->jump[operand] : 0) > 0)
      return true;
  return false;
}

HRESULT QORPolyOverlayNaryOperatorBodyBuilder::ClassifyTriangle(QORPolyOverlayFace* face, int triangle,
                                                                int& side, int& position) const {
  // S_FALSE passes SUCCEEDED and leaves side and position as the caller set them, so callers must
  // start from 0 and Exterior.
  if (IsUniformFace(face) ? face->kept : !IsInPlay(face, triangle)) return S_FALSE;
  side = 0;
  position = Exterior;
  if (!IsEnabled(face, triangle)) return S_OK;

  const bool isAtBack = IsInside(face, triangle, false), isInFront = IsInside(face, triangle, true);
  position = ClassifyWNPair(isAtBack, isInFront);
  const auto [back, front] = GetSideVolumes(face, triangle);
  // A wall inside the result stays if full faces are kept, or if dividing faces are kept and its
  // two volume ids differ, such as 3 and 5.
  const bool isWallKept = KeepsFullFaces() || (KeepsDividingFaces() && back != front);
  if (position == Boundary)
    side = isInFront ? 1 : -1;
  else if (position == Interior ? isWallKept : _keepOuterShells)
    side = GetOrientation(face, triangle);
  return S_OK;
}

bool QORPolyOverlayNaryOperatorBodyBuilder::IsSolidResult(const QORPolyBodyOverlay& overlay) const {
  return HasOperandWithVolumeList(overlay);
}

HRESULT QORPolyOverlayNaryOperatorBodyBuilder::GetResultDimension(const QORPolyBodyOverlay& overlay,
                                                                  QORSetOfInt& operands, bool dimensions[4]) {
  std::fill_n(dimensions, 4, false);
  ForEachTriangleOrWhole(overlay, [&](QORPolyOverlayFace* face, int triangle) {
    int side = 0, position = Exterior;
    ClassifyTriangle(face, triangle, side, position);
    if (side != 0) dimensions[position == Exterior ? 2 : 3] = true;
    // Without outer shells an exterior triangle gets side 0, so dimension 2 cannot turn up and one
    // triangle of dimension 3 settles the answer. E_ABORT stays in here, as the result of the walk
    // is not read.
    const bool isSettled = dimensions[3] && (dimensions[2] || !_keepOuterShells);
    return isSettled ? E_ABORT : S_OK;
  });
  CollectOperandIds(overlay, operands);
  return dimensions[3] ? 1 : 0;
}
