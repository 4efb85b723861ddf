#include "PolyOverlayOperandSegmentJumpRule.h"

#include <algorithm>
#include <cmath>

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayFaintCrossings.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

int Sign(int value) { return (value > 0) - (value < 0); }

const QORPolyOverlayPatch* FindPatch(const OrientedTriangle& around, const QORPolyOverlayTriangle* triangle) {
  return FindLinkingPatch(around.GetTriangle(), triangle);
}

bool AreNormalsOpposite(const QORPolyOverlayPatch* patch) {
  return patch->flags & QORPolyOverlayPatch::Opposite;
}

/// +1 when the triangle, seen with its normal towards the eye, lies on the left of `direction`, which runs
/// along the bar.
int GetLeft(const OrientedTriangle& around, const QORPolyOverlayBar* bar, const QORMathVector& direction) {
  return around.GetOrientation() * SignOfBarDirectionDot(bar, direction);
}

/// For a triangle around a bar that lies in `triangle`: +1 when it is on the left of `direction` and behind
/// `triangle`, or on the right and before it.
int GetSignOfFold(const OrientedTriangle& around, const QORPolyOverlayTriangle* triangle,
                  const QORMathVector& direction) {
  QORMathVector ownNormal, normal;
  ComputeFaceTriangleNormal(around.face, around.triangle, ownNormal);
  triangle->ComputeNormal(normal);
  return SignOfTripleProduct(ownNormal, normal, direction);
}

/// For a bar of the operand in a triangle of the tool.
int GetJumpOfBar(const QORPolyOverlayBar* bar, const QORPolyOverlayTriangle* tool,
                 const QORMathVector& direction, bool marksFaces) {
  const int material = marksFaces ? tool->GetFace()->jump[tool->GetOperand()->index] : 0;
  int sum = 0;
  for (const OrientedTriangle& around : EdgeTriangles(bar)) {
    const QORPolyOverlayPatch* const patch = FindPatch(around, tool);
    const int left = GetLeft(around, bar, direction);
    int share = left;
    if (!patch)
      share = GetSignOfFold(around, tool, direction);
    else if (AreNormalsOpposite(patch))
      share = -left;
    sum += share;
    const bool isBehind = share * left >= 0;
    if (material != 0)
      around.face->flags |=
          isBehind == (material > 0) ? QORPolyOverlayFace::Inside : QORPolyOverlayFace::Outside;
  }
  return Sign(sum);
}

/// For a bar of the tool in a triangle of the operand.
int GetJumpOfToolBar(const QORPolyOverlayTriangle* triangle, const QORPolyOverlayBar* tool,
                     const QORMathVector& direction, bool marksFaces) {
  int sum = 0;
  for (const OrientedTriangle& around : EdgeTriangles(tool)) {
    // Where the normals are opposite, left and right change places, and so do behind and before.
    sum += FindPatch(around, triangle) ? GetLeft(around, tool, direction)
                                       : -GetSignOfFold(around, triangle, direction);
  }
  if (marksFaces && sum != 0)
    triangle->GetFace()->flags |= QORPolyOverlayFace::Inside | QORPolyOverlayFace::Outside;
  return Sign(sum);
}

/// Returns true if the surface that ends at this bar is still within the tolerance of the tool's triangle
/// where it leaves that, so that the triangle does not tell on which side of the tool the surface lies. It is
/// followed from a place on the bar. Surfaces that rest on a solid need this to stay whole.
bool LeavesAlong(const QORPolyOverlayBar* bar, const QORMathPoint& place, const QORPolyOverlayTriangle* tool,
                 double tolerance) {
  QORMathVector normal;
  tool->ComputeNormal(normal);
  normal = normal.Normalized();
  const QORMathVector along = (bar->end[1] - bar->end[0]).Normalized();
  for (const OrientedTriangle& around : EdgeTriangles(bar)) {
    const QORMathVector toApex = around.GetPosition(2) - place;
    const QORMathVector away = (toApex - along * (toApex * along)).Normalized();
    double reach = toApex.Norm();
    for (int k = 0; k < 3; ++k) {
      const QORMathVector inwards = (normal ^ (tool->corner[(k + 1) % 3] - tool->corner[k])).Normalized();
      if (const double speed = -(away * inwards); speed > 0)
        reach = std::min(reach, std::max(0.0, (place - tool->corner[k]) * inwards) / speed);
    }
    const double height = (place + away * reach - tool->corner[0]) * normal;
    if (std::fabs(height) > 2 * tolerance) return false;
  }
  return true;
}

}  // namespace

bool OperandSegmentJumpRule::OrientSegment(QORPolyOverlaySegment* segment, int& jump) {
  jump = 0;
  const int toolSide = segment->GetSupport(1)->GetOperand() == &_tool;
  const QORPolyOverlayElement *const tool = segment->GetSupport(toolSide), *const own = segment->GetSupport(
                                                                               1 - toolSide);
  if (tool->IsTip() || own->IsTip()) return false;
  const QORMathVector direction = segment->end->GetPosition() - segment->begin->GetPosition();

  const double tolerance = tool->GetOverlay()->GetOptions().GetOverlayingTolerance();
  const bool marksFaces = IsTelling(*segment, tolerance);
  // On a border any segment would speak for whole faces, as nothing goes on beyond it.
  if (own->IsBar() && IsOnOperandBoundary(own) &&
      (!marksFaces ||
       (tool->IsTriangle() && LeavesAlong(own->AsBar(), segment->begin->GetPosition() + direction * 0.5,
                                          tool->AsTriangle(), tolerance))))
    return false;

  if (tool->IsTriangle()) {
    if (own->IsTriangle())
      return SignOfBarDihedral(segment, own->AsTriangle(), tool->AsTriangle(), marksFaces, jump);
    jump = GetJumpOfBar(own->AsBar(), tool->AsTriangle(), direction, marksFaces);
  } else if (tool->cell->AsEdge() && tool->cell->AsEdge()->IsWire()) {
    jump = SignOfBarDirectionDot(tool->AsBar(), direction);
  } else if (own->IsTriangle()) {
    jump = GetJumpOfToolBar(own->AsTriangle(), tool->AsBar(), direction, marksFaces);
  } else {
    // The planes of single triangles do not tell inside from outside at an edge of the tool, so nothing is
    // marked.
    for (const OrientedTriangle& around : EdgeTriangles(tool->AsBar()))
      jump += GetJumpOfBar(own->AsBar(), around.GetOrAddTriangle(), direction, /*marksFaces=*/false);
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
