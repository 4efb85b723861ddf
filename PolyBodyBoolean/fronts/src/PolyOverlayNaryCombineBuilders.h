#pragma once

#include <algorithm>

#include "PolyOverlayBooleanBodyBuilder.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWNQueries.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayNaryOperatorBodyBuilder.h"
#include "QORPolyOverlayOperand.h"

// The two rules of the n-ary combine. With both, whatever the result encloses gets volumes.
namespace PolyOverlay {

/// Returns true if a face of a surface lies there. Solids, too, can have triangles with no material on either
/// side: walls that were merged with the opposite ones. These enclose nothing, and would stick out of the
/// result.
inline bool IsOnSurface(QORPolyOverlayFace* face, int triangle) {
  const auto visit = [](const QORPolyOverlayFace* origin, int, int) {
    return origin->operand->dimensions & QORPolyOverlayOperand::FreeFaces ? E_ABORT : S_OK;
  };
  return FAILED(triangle == 0 ? visit(face, 0, 0) : IterateOnTriangleFiliation(face, triangle, visit));
}

/// For all operands at once.
class NaryBuilder final : public QORPolyOverlayNaryOperatorBodyBuilder {
 public:
  using QORPolyOverlayNaryOperatorBodyBuilder::QORPolyOverlayNaryOperatorBodyBuilder;

 private:
  HRESULT ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side, int& position) const override {
    const HRESULT code =
        QORPolyOverlayNaryOperatorBodyBuilder::ClassifyTriangle(face, triangle, side, position);
    if (position == Exterior && side != 0 && !IsOnSurface(face, triangle)) side = 0;
    return code;
  }

  bool IsSolidResult(const QORPolyBodyOverlay&) const override { return true; }
};

/// For the result so far and one more operand.
class BinaryBuilder final : public BooleanBodyBuilder {
 public:
  BinaryBuilder(QORPolyOverlayDebug* debug, bool keepExternalSurfaces)
      : BooleanBodyBuilder(debug), _keepExternalSurfaces(keepExternalSurfaces) {}

 private:
  bool IsInsideResult(const std::vector<int>& windingNumbers) const override {
    return std::any_of(windingNumbers.begin(), windingNumbers.end(), [](int number) { return number > 0; });
  }

  bool IsSolidResult(const QORPolyBodyOverlay&) const override { return true; }

  HRESULT GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                             bool dimensions[4]) override {
    if (FAILED(SetOperandDimensions(overlay))) return E_FAIL;
    const auto isInResult = [this](QORPolyOverlayFace* face, int triangle) {
      return IsTriangleInResult(face, triangle);
    };
    const auto isInside = [this](const std::vector<int>& numbers) { return IsInsideResult(numbers); };
    const auto isSkin = [&](const std::vector<int>& back, const std::vector<int>& front) {
      return !isInside(back) && !isInside(front);
    };
    for (int d = 0; d < 4; ++d) dimensions[d] = d == GetOperandDimension(0) || d == GetOperandDimension(1);
    dimensions[Surface] = _keepExternalSurfaces && HasWNConfig(overlay, isInResult, isSkin);
    dimensions[Volume] = dimensions[Volume] || HasWNConfig(overlay, isInResult, isInside);
    for (const int operand : {0, 1}) operands.Insert(operand);
    return S_OK;
  }

  /// Numbers that are not known count as 0: a partition of space gives only the first operand any.
  HRESULT ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side, int& position) const override {
    if (!IsUniformFace(face) && !IsInPlay(face, triangle)) return S_FALSE;
    int back[2], front[2];
    for (const int operand : {0, 1}) {
      const Windings windings = GetWindings(face, triangle, operand);
      back[operand] = windings.back;
      front[operand] = windings.isKnown ? windings.GetFront() : 0;
    }
    const auto [first, second] = GetSideVolumes(face, triangle);
    side = ClassifyByWindingNumbers(GetOrientation(face, triangle), back, front, first != second, position);
    if (position == Exterior && side != 0 && !IsOnSurface(face, triangle)) side = 0;
    return S_OK;
  }

  int ClassifyByWindingNumbers(int orientation, const int first[2], const int second[2], bool dividing,
                               int& position) const override {
    const bool isAtBack = first[0] > 0 || first[1] > 0, isInFront = second[0] > 0 || second[1] > 0;
    position = ClassifyWNPair(isAtBack, isInFront);
    if (position == Boundary) return isInFront ? 1 : -1;
    if (position == Exterior) return _keepExternalSurfaces ? orientation : 0;
    if (!KeepsFullFaces() && !(dividing && KeepsDividingFaces())) return 0;
    for (const int operand : {0, 1})
      if (dividing && second[operand] != first[operand]) return second[operand] > first[operand] ? 1 : -1;
    return orientation;
  }

  bool _keepExternalSurfaces;
};

}  // namespace PolyOverlay
