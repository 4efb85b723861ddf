#include "PolyOverlayOperandSegmentJumpRule.h"

#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

int Sign(int value) { return (value > 0) - (value < 0); }

/// What one triangle around a bar adds to the jump where the bar lies in `triangle`: +1 when it lies on the
/// left of `direction` and behind the triangle, or on the right and before it. `isPatch` becomes true if it
/// lies on it.
int GetShare(const OrientedTriangle& around, const QORPolyOverlayBar* bar,
             const QORPolyOverlayTriangle* triangle, const QORMathVector& direction, bool& isPatch) {
  const QORPolyOverlayTriangle* const own = around.GetTriangle();
  const QORPolyOverlayPatch* const patch = own ? FindContactWithTriangle(own, triangle) : nullptr;
  isPatch = patch != nullptr;
  if (patch) {
    const int left = around.GetOrientation() * SignOfBarDirectionDot(bar, direction);
    return patch->flags & QORPolyOverlayPatch::Opposite ? -left : left;
  }
  QORMathVector ownNormal, normal;
  ComputeFaceTriangleNormal(around.face, around.triangle, ownNormal);
  triangle->ComputeNormal(normal);
  return SignOfTripleProduct(ownNormal, normal, direction);
}

/// For a bar of the operand in a triangle of the tool.
int GetJumpOfBar(const QORPolyOverlayBar* bar, const QORPolyOverlayTriangle* tool,
                 const QORMathVector& direction, bool marks) {
  const int material = marks ? tool->GetFace()->jump[tool->GetOperand()->index] : 0;
  int sum = 0;
  for (const OrientedTriangle& around : EdgeTriangles(bar)) {
    bool isPatch = false;
    const int share = GetShare(around, bar, tool, direction, isPatch);
    sum += share;
    const bool isBehind = share * around.GetOrientation() * SignOfBarDirectionDot(bar, direction) >= 0;
    if (material != 0)
      around.face->flags |=
          isBehind == (material > 0) ? QORPolyOverlayFace::Inside : QORPolyOverlayFace::Outside;
  }
  return Sign(sum);
}

/// For a bar of the tool in a triangle of the operand.
int GetJumpOfToolBar(const QORPolyOverlayTriangle* triangle, const QORPolyOverlayBar* tool,
                     const QORMathVector& direction) {
  int sum = 0;
  for (const OrientedTriangle& around : EdgeTriangles(tool)) {
    bool isPatch = false;
    const int share = GetShare(around, tool, triangle, direction, isPatch);
    sum += isPatch ? share : -share;
  }
  if (sum != 0) triangle->GetFace()->flags |= QORPolyOverlayFace::Inside | QORPolyOverlayFace::Outside;
  return Sign(sum);
}

}  // namespace

bool OperandSegmentJumpRule::OrientSegment(QORPolyOverlaySegment* segment, int& jump) {
  jump = 0;
  const int toolSide = segment->GetSupport(1)->GetOperand() == &_tool;
  const QORPolyOverlayElement *const tool = segment->GetSupport(toolSide), *const own = segment->GetSupport(
                                                                               1 - toolSide);
  if (tool->IsTip() || own->IsTip()) return false;
  const QORMathVector direction = segment->end->GetPosition() - segment->begin->GetPosition();

  if (tool->IsTriangle()) {
    if (own->IsTriangle()) return SignOfBarDihedral(segment, own->AsTriangle(), tool->AsTriangle(), jump);
    jump = GetJumpOfBar(own->AsBar(), tool->AsTriangle(), direction, /*marks=*/true);
  } else if (tool->cell->AsEdge() && tool->cell->AsEdge()->IsWire()) {
    jump = SignOfBarDirectionDot(tool->AsBar(), direction);
  } else if (own->IsTriangle()) {
    jump = GetJumpOfToolBar(own->AsTriangle(), tool->AsBar(), direction);
  } else {
    // The planes of single triangles do not tell inside from outside at an edge of the tool, so nothing is
    // marked.
    for (const OrientedTriangle& around : EdgeTriangles(tool->AsBar()))
      jump += GetJumpOfBar(own->AsBar(), around.GetOrAddTriangle(), direction, /*marks=*/false);
    jump = Sign(jump);
    return true;
  }
  return jump != 0;
}

bool OperandSegmentJumpRule::CanDropDanglingChain(QORPolyOverlayPoint* point) {
  return !_keepsChains && !IsOnOperandBoundary(point->GetSupport(0)) &&
         !IsOnOperandBoundary(point->GetSupport(1));
}

}  // namespace PolyOverlay
