// The line of builders that ends in the rule of the boolean.
#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>

#include "PolyOverlayBooleanOperationBodyBuilder.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayFilms.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayMeshUtilities.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBoolean.h"
#include "QORPolyFace.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

// Solids win over everything else. An operand is a wire only if it has free edges and no free
// faces, so a sheet with loose edges counts as a surface.
HRESULT OperandsBodyBuilder::SetOperandDimensions(const QORPolyBodyOverlay& overlay) {
  if (overlay.GetNbOperands() != 2) return E_FAIL;
  for (const int index : {0, 1}) {
    const unsigned kinds = overlay.GetOperand(index)->dimensions;
    const bool isWire =
        (kinds & QORPolyOverlayOperand::FreeEdges) && !(kinds & QORPolyOverlayOperand::FreeFaces);
    _dimensions[index] = kinds & QORPolyOverlayOperand::Solids ? Volume : isWire ? Wire : Surface;
  }
  return S_OK;
}

bool OperandsBodyBuilder::IsSolidResult(const QORPolyBodyOverlay& overlay) const {
  return HasOperandWithVolumeList(overlay);
}

// Returns S_FALSE for a triangle that is not in play; the number 0 skips that test. A winding
// number that is not known is an error for a solid but not for a surface.
HRESULT BooleanBodyBuilder::ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side,
                                             int& position) const {
  if (triangle != 0 && !IsInPlay(face, triangle)) return S_FALSE;
  bool dividing = true;
  if (const HRESULT code = IsDividingTriangle(face, triangle, dividing); FAILED(code)) return code;

  const bool isUniform = IsUniformFace(face);
  int first[2], second[2];
  for (const int operand : {0, 1}) {
    const bool isKnown = isUniform ? face->side[operand].fixed : GetTriangleSideFlag(face, triangle, operand);
    if (!isKnown && GetOperandDimension(operand) == Volume) return E_FAIL;
    if (isUniform) {
      // On a uniform face the numbers are stored once for all triangles. The front is the back
      // plus the jump: a back of 0 and a jump of 1 give 0 and 1.
      first[operand] = face->side[operand].back;
      second[operand] = first[operand] + face->jump[operand];
    } else if (FAILED(
                   GetTriangleSecondAndTotalWN(face, triangle, operand, first[operand], second[operand]))) {
      return E_FAIL;
    }
  }
  side = ClassifyByWindingNumbers(GetTriangleOrientation(face, triangle), first, second, dividing, position);
  return S_OK;
}

// Any positive number is inside, so regions covered twice count as well. For a subtraction, (1, 0)
// is inside and (1, 1) is not. An unknown type has no inside, which leaves an empty region.
bool BooleanOperationBodyBuilder::IsInside(const int windingNumbers[2]) const {
  const bool inFirst = windingNumbers[0] > 0, inSecond = windingNumbers[1] > 0;
  switch (_type) {
    case QORPolyBoolean::eBooleanUnion:
      return inFirst || inSecond;
    case QORPolyBoolean::eBooleanIntersection:
      return inFirst && inSecond;
    case QORPolyBoolean::eBooleanSubtraction:
      return inFirst && !inSecond;
    default:
      return false;
  }
}

bool BooleanOperationBodyBuilder::IsInsideResult(const std::vector<int>& windingNumbers) const {
  // The size is tested first because IsInside reads two numbers.
  return windingNumbers.size() == 2 && IsInside(windingNumbers.data());
}

// Returns +1 if the result lies in front of the triangle, -1 if at its back, and 0 if the triangle
// is dropped. In a subtraction, a triangle with (1, 0) at its back and (1, 1) in front gives 0 - 1
// = -1. Triangles inside the result stay only if the builder keeps dividing or full faces.
int BooleanOperationBodyBuilder::ClassifyByWindingNumbers(int orientation, const int first[2],
                                                          const int second[2], bool dividing,
                                                          int& position) const {
  const bool isAtBack = IsInside(first), isInFront = IsInside(second);
  position = ClassifyWNPair(isAtBack, isInFront);
  if (position != Interior) return isInFront - isAtBack;
  if (!dividing) return KeepsFullFaces() ? orientation : 0;
  if (!KeepsDividingFaces()) return 0;
  // A wall that is kept turns as the first operand that it bounds.
  for (const int operand : {0, 1})
    if (second[operand] != first[operand]) return second[operand] > first[operand] ? 1 : -1;
  return orientation;
}

// Old films must go first, since ClassifyTriangle would still apply them. Films are sought only in
// a tolerant overlay whose first operand is a solid. A least thickness of 0 switches the last test
// off; otherwise a result that is too thin counts as a failure.
HRESULT BooleanOperationBodyBuilder::Prepare(const QORPolyBodyOverlay& overlay) {
  _films.clear();
  if (const HRESULT code = BooleanBodyBuilder::Prepare(overlay); FAILED(code)) return code;
  if (!overlay.GetOptions().DoTolerant() || GetOperandDimension(0) != Volume) return S_OK;
  const HRESULT code = FindFilms(overlay);
  return SUCCEEDED(code) && _leastThickness > 0 && IsThinnerThan(_leastThickness, overlay) ? E_FAIL : code;
}

// Compares the mean thickness, twice the volume over the area. A plate of 10 x 10 x 0.1 has the
// volume 10 and the area 204, which gives about 0.098. Films are already left out here, because
// ClassifyTriangle takes them into account. An empty result is not thin, as 0 < 0 is false.
bool BooleanOperationBodyBuilder::IsThinnerThan(double thickness, const QORPolyBodyOverlay& overlay) const {
  double volume = 0, area = 0;
  std::optional<QORMathPoint> origin;
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      int side = 0, position = Exterior;
      if (ClassifyTriangle(face, triangle, side, position) != S_OK || position != Boundary) continue;
      QORMathPoint a, b, c;
      face->mesh->GetTrianglePoints(triangle, a, b, c);
      // The volume is a sum of signed tetrahedra from one fixed point. A corner of the result
      // keeps the terms small even far from the origin of the space.
      if (!origin) origin = a;
      const QORMathVector normal = (b - a) ^ (c - a);
      area += normal.Norm() / 2;
      volume += side * (normal * (a - *origin)) / 6;
    }
  return 2 * std::fabs(volume) < thickness * area;
}

// Walks the triangles twice, first to measure the volumes and then, if that leaves something to
// look at, to collect the corners. Both walks must see the same triangles, hence the shared loop.
HRESULT BooleanOperationBodyBuilder::FindFilms(const QORPolyBodyOverlay& overlay) {
  FilmFinder finder(MostFilmThickness * overlay.GetOptions().GetOverlayingTolerance());
  const auto forEachTriangle = [&](auto take) {
    for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        int side = 0, position = Exterior;
        // The version of the base class is called on purpose: the one of this class depends on the
        // films that are still being sought.
        const HRESULT code = BooleanBodyBuilder::ClassifyTriangle(face, triangle, side, position);
        if (FAILED(code)) return code;
        if (code == S_FALSE) continue;
        FilmFinder::Sides sides;
        std::tie(sides.back, sides.front) = GetSideVolumes(face, triangle);
        // An untouched face has nothing near it, so no film ends there, and one triangle tells as much.
        const bool isUntouched = face->IsUntouched();
        sides.isBoundary = position == Boundary;
        sides.isFar = isUntouched;
        for (const int operand : {0, 1}) sides.isOf[operand] = GetWindings(face, triangle, operand).jump != 0;
        QORMathPoint corners[3];
        face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
        take(sides, corners);
        if (isUntouched) break;
      }
    return S_OK;
  };
  HRESULT code =
      forEachTriangle([&](const auto& sides, const auto& corners) { finder.Measure(sides, corners); });
  if (FAILED(code) || !finder.EndMeasuring()) return code;
  code = forEachTriangle([&](const auto& sides, const auto& corners) { finder.Collect(sides, corners); });
  // ClassifyTriangle looks these up by bisection, so they have to be in ascending order.
  _films = finder.GetFilms();
  return code;
}

HRESULT BooleanOperationBodyBuilder::ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side,
                                                      int& position) const {
  const HRESULT code = BooleanBodyBuilder::ClassifyTriangle(face, triangle, side, position);
  if (code != S_OK) return code;
  // Where a surface is cut by a solid, a triangle that now runs along the solid's wall is no
  // longer part of the surface.
  if (position == Boundary && GetOperandDimension(0) == Surface && HasBecomeWall(face, triangle)) {
    position = Exterior;
    side = 0;
  }
  if (_films.empty()) return S_OK;
  const auto [back, front] = GetSideVolumes(face, triangle);
  // A triangle beside a film gets the side 0 below, so it bounds nothing any more. If the film is
  // at the back and `side` is 1, the film lay outside and its surroundings inside; `isInResult` is
  // false and the triangle becomes Interior, which fills the film.
  const bool isAtBack = std::ranges::binary_search(_films, back);
  if (!isAtBack && !std::ranges::binary_search(_films, front)) return S_OK;
  // The film goes over to the side of what lies around it. The result is at the back where `side` is below 0.
  const bool isInResult = position == Boundary ? isAtBack == (side < 0) : position == Interior;
  position = isInResult ? Exterior : Interior;
  side = 0;
  return S_OK;
}

// Compares the normal of the triangle with that of the one it came from. A turn of more than about
// 45 degrees, on a triangle that also bounds the second operand, makes it a wall. If either normal
// cannot be computed, the triangle stays what it was.
bool BooleanOperationBodyBuilder::HasBecomeWall(const QORPolyOverlayFace* face, int triangle) const {
  const QORPolyFace* const origin = static_cast<const QORPolyFace*>(face->origin);
  if (triangle == 0 || !origin || GetWindings(face, triangle, 1).jump == 0) return false;
  QORMathVector before, now;
  if (FAILED(ComputeTriangleNormal(*origin->GetMesh(), face->GetOriginTriangle(triangle), before)) ||
      FAILED(ComputeTriangleNormal(*face->mesh, triangle, now)))
    return false;
  constexpr double LeastCosine = 0.7;  // of half a right angle
  return before * now < LeastCosine;
}

// Only solids need a fixed number on the face. For a surface the number may remain unknown, and
// ClassifyTriangle accepts that.
bool BooleanOperationBodyBuilder::IsUniformFace(const QORPolyOverlayFace* face) const {
  return (GetOperandDimension(0) != Volume || face->side[0].fixed) &&
         (GetOperandDimension(1) != Volume || face->side[1].fixed);
}

// The result has the dimension of the first operand, and the second must be a solid. A wire is
// refused, and so is the union of a surface with a solid. The second operand contributes faces
// only if both are solids; a cut surface takes none from it. The dimensions set here are read by
// the other methods.
HRESULT BooleanOperationBodyBuilder::GetResultDimension(const QORPolyBodyOverlay& overlay,
                                                        QORSetOfInt& operands, bool dimensions[4]) {
  if (FAILED(SetOperandDimensions(overlay)) || GetOperandDimension(1) != Volume) return E_FAIL;
  const OperandDimension dimension = GetOperandDimension(0);
  if (dimension == Wire || (dimension == Surface && _type == QORPolyBoolean::eBooleanUnion)) return E_FAIL;
  for (int d = 0; d < 4; ++d) dimensions[d] = d == dimension;
  operands.Insert(0);
  if (dimension == Volume) operands.Insert(1);
  return S_OK;
}

}  // namespace PolyOverlay
