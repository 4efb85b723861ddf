// A triangle lies on the surface of the result if the result is on just one side of it. On which sides it is
// follows from the winding numbers of both operands there, by the rule of the operation. A face whose numbers
// are the same all over is decided as a whole; any other one is flooded from triangle to triangle, as long as
// the numbers agree.

#include "PolyOverlayBooleanFaceClassifier.h"

#include <algorithm>
#include <vector>

#include "PolyOverlayCleanUps.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySideSelection.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBoolean.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

// Accepts two solids, or one surface and one solid, and builds the body from the faces that
// ClassifyFaces selects. Both outputs are set first, so that an early return leaves them defined.
HRESULT BooleanFaceClassifier::Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                                   QORPolyBodyNaryObserver* observer, QORPolyBody*& result, bool& hasSeam) {
  result = nullptr;
  hasSeam = false;
  if (overlay.GetNbOperands() < 2) return E_FAIL;
  const bool isSurface[2] = {GetHighestDimension(overlay.GetOperand(0)) == 2,
                             GetHighestDimension(overlay.GetOperand(1)) == 2};
  _surface = isSurface[0] ? 0 : isSurface[1] ? 1 : NoSurface;
  // With a surface, only an intersection or a subtraction from the surface is accepted; a union,
  // or a solid minus a surface, ends in E_FAIL, as do two surfaces.
  const bool isAccepted = _surface == NoSurface || _operation == QORPolyBoolean::eBooleanIntersection ||
                          (_operation == QORPolyBoolean::eBooleanSubtraction && _surface == 0);
  if (!isAccepted || (isSurface[0] && isSurface[1])) return E_FAIL;

  QORSetOfInt operands;
  // The result of a surface and a solid is a piece of the surface, so only that operand is named
  // and the dimension is 2 instead of 3.
  for (const int index : {0, 1})
    if (_surface == NoSurface || _surface == index) operands.Insert(index);
  const bool dimensions[4] = {false, false, _surface != NoSurface, _surface == NoSurface};
  QORPolyOverlayBodyBuilder builder(overlay, transformation, observer, /*removeSmallCells=*/false, _debug);
  HRESULT code = builder.BeginBody(operands, dimensions, false, true, false);
  if (FAILED(code)) return code;
  code = ClassifyFaces(overlay, builder);
  if (SUCCEEDED(code) && overlay.GetOptions().DoTolerant()) {
    code = AddImplicitSegments(overlay, FromTipPoints, /*allPoints=*/true);
    RemoveUselessElements(overlay);
  }
  code = FAILED(code) ? builder.AbandonBody(code) : builder.EndBody(result);
  // The seam is asked for only after EndBody has succeeded; otherwise hasSeam stays false.
  hasSeam = SUCCEEDED(code) && builder.HasSeam();
  // Runs after a failed classification as well, so the marks on the faces do not outlast this
  // call.
  ResetFaceMarks(overlay);
  return code;
}

// The second numbers belong to the back of the triangle and the totals to the front.
HRESULT BooleanFaceClassifier::GetStanding(QORPolyOverlayFace* face, int triangle, Standing& standing) {
  if (FAILED(GetSecondWNPair(face, triangle, standing.back)) ||
      FAILED(GetTotalWNPair(face, triangle, standing.front)))
    return E_FAIL;
  return GetOperandFacePair(face, triangle, standing.faces);
}

int BooleanFaceClassifier::GetOrientation(const Standing& standing) const {
  const auto isInside = [this](const int numbers[2], bool isInFront) {
    // A surface counts as the skin of something that lies in front of it.
    const bool inFirst = _surface == 0 ? isInFront : numbers[0] > 0,
               inSecond = _surface == 1 ? isInFront : numbers[1] > 0;
    if (_operation == QORPolyBoolean::eBooleanUnion) return inFirst || inSecond;
    if (_operation == QORPolyBoolean::eBooleanIntersection) return inFirst && inSecond;
    return _operation == QORPolyBoolean::eBooleanSubtraction && inFirst && !inSecond;
  };
  // The difference of two truth values is 1 if the result is only in front, -1 if only behind, and
  // 0 if it is on both sides or neither. For a subtraction with {1, 1} behind and {1, 0} in front,
  // it is 1 - 0 = 1.
  return isInside(standing.front, true) - isInside(standing.back, false);
}

HRESULT BooleanFaceClassifier::ClassifyFaces(QORPolyBodyOverlay& overlay,
                                             QORPolyOverlayBodyBuilder& builder) const {
  const FloodScope scope(overlay);
  for (const int index : {0, 1})
    for (QORPolyOverlayFace* face : overlay.GetOperand(index)->faces) {
      // Beside a surface, the faces of the solid only cut and do not appear in the result.
      if (_surface == 1 - index) break;
      Standing standing;
      // The whole face can be decided at once if the numbers of both operands are fixed. A surface
      // needs none, since GetOrientation does not read its numbers.
      if ((_surface == 0 || face->side[0].fixed) && (_surface == 1 || face->side[1].fixed)) {
        for (const int k : {0, 1}) {
          standing.back[k] = face->side[k].back;
          // A back number of 0 with a jump of 1 gives 1 in front. standing.faces stays unset on
          // this path, as GetOrientation does not use it.
          standing.front[k] = standing.back[k] + face->jump[k];
        }
        const int orientation = GetOrientation(standing);
        if (orientation != 0 && FAILED(builder.AddFaceFromMesh(face, orientation, false))) return E_FAIL;
        continue;
      }
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        // Visited triangles already belong to a region grown from an earlier seed.
        if (!IsInPlay(face, triangle) || face->IsTriangleVisited(triangle)) continue;
        HRESULT code = GetStanding(face, triangle, standing);
        if (SUCCEEDED(code) && GetOrientation(standing) != 0)
          code = AddRegion(builder, face, triangle, standing);
        if (FAILED(code)) return code;
      }
    }
  return S_OK;
}

// Grows a region from the seed over shared edges with a stack, then has the builder make faces of
// it. The orientation comes from the seed's standing for all triangles; only the sign varies.
HRESULT BooleanFaceClassifier::AddRegion(QORPolyOverlayBodyBuilder& builder, QORPolyOverlayFace* face,
                                         int seed, const Standing& standing) const {
  // Triangles are marked when they are put on the stack, not when taken off, so none can be added
  // twice through different edges.
  face->MarkTriangleVisited(seed);
  // Each triangle waits with the sign that turns it as the seed is turned.
  for (std::vector<std::pair<int, int>> pending{{seed, 1}}; !pending.empty();) {
    const auto [triangle, sign] = pending.back();
    pending.pop_back();
    int corners[3];
    if (FAILED(GetTriangleVertices(face, triangle, corners))) return E_FAIL;
    builder.AddTriangle(triangle, corners, sign * GetOrientation(standing));
    for (int k = 0; k < 3; ++k)
      for (const OrientedTriangle& next : EdgeTriangles(face, corners[k], corners[(k + 1) % 3])) {
        if (face->IsTriangleVisited(next.triangle) || !IsInPlay(face, next.triangle)) continue;
        // Neighbours that are turned alike run along their shared edge in opposite directions. So
        // a reversed neighbour keeps the sign, and one running the same way gets the opposite.
        const int nextSign = next.IsReversed() ? sign : -sign;
        Standing neighbour;
        if (FAILED(GetStanding(face, next.triangle, neighbour))) return E_FAIL;
        // A triangle refused here stays unvisited and can still be reached over another edge or
        // become a seed itself.
        if (!IsSameRegion(face, neighbour, nextSign > 0, standing)) continue;
        face->MarkTriangleVisited(next.triangle);
        pending.emplace_back(next.triangle, nextSign);
      }
  }
  return builder.BuildFaces(face, false);
}

// Without iterative construction, the neighbour must be turned like the seed and agree in all
// numbers and faces. Otherwise it is enough that the face's own operand is present on the same
// sides and the orientation is equal, so back numbers 1 and 2 count as the same.
bool BooleanFaceClassifier::IsSameRegion(const QORPolyOverlayFace* face, Standing neighbour, bool consistent,
                                         const Standing& seed) const {
  if (!face->GetOverlay().GetOptions().DoIterativeConstruction())
    return consistent && std::equal(seed.back, seed.back + 2, neighbour.back) &&
           std::equal(seed.front, seed.front + 2, neighbour.front) &&
           std::equal(seed.faces, seed.faces + 2, neighbour.faces);
  // A neighbour turned the other way has its back where the seed has its front: {0} behind and {1}
  // in front are compared as 1 and 0. The standing is a copy, so the caller's stays as it was.
  if (!consistent) std::swap(neighbour.back, neighbour.front);
  const int own = face->operand->index;
  return (neighbour.back[own] > 0) == (seed.back[own] > 0) &&
         (neighbour.front[own] > 0) == (seed.front[own] > 0) &&
         GetOrientation(neighbour) == GetOrientation(seed);
}

}  // namespace PolyOverlay
