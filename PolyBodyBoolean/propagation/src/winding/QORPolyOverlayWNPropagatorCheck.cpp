// Whether the numbers agree with where the triangles lie. They are carried over whole shells from one first
// value each, so a wrong one, or a crossing that no search has found, gives a result that has lost a lump or
// holds one too many, and is closed all the same.

#include <algorithm>
#include <optional>

#include "PolyOverlaySeeding.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangleKDTree.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

/// Compares the numbers of some triangles with a count along the vertical lines through them. Of so many
/// triangles in a row the largest is taken. One contradiction is enough where nothing else is near. Where
/// the operands are near copies of each other or hardly thicker than the tolerance, there is no such place,
/// and most triangles must contradict the count.
bool QORPolyOverlayWNPropagator::HasWrongWindingNumber() {
  constexpr int Samples = 1000;
  int nbTriangles = 0;
  for (const QORPolyOverlayOperand* operand : _overlay.GetOperands())
    for (const Face* face : operand->faces) nbTriangles += face->mesh->GetNbTriangles();
  const int stretch = 1 + nbTriangles / Samples;

  int nbSeen = 0, nbCompared = 0, nbWrong = 0;
  double largestArea = 0;
  std::pair<Face*, int> largest;
  for (const QORPolyOverlayOperand* operand : _overlay.GetOperands())
    for (Face* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        if (!Accepts(face, triangle)) continue;
        QORMathPoint a, b, c;
        face->mesh->GetTrianglePoints(triangle, a, b, c);
        if (const double area = ((b - a) ^ (c - a)).Norm(); area >= largestArea) {
          largestArea = area;
          largest = {face, triangle};
        }
        if (++nbSeen < stretch) continue;
        ++nbCompared;
        if (HasWrongNumberAt(largest.first, largest.second)) {
          if (IsClearOfOthers(largest.first, largest.second)) return true;
          ++nbWrong;
        }
        nbSeen = 0;
        largestArea = 0;
      }
  return 2 * nbWrong > nbCompared;
}

bool QORPolyOverlayWNPropagator::HasWrongNumberAt(Face* face, int triangle) {
  std::vector<ProjectedTriangle> met;
  const auto search = [&](const QORMathPoint& top, std::vector<ProjectedTriangle>& candidates) {
    return _finder.FindCandidates(*_triangleTree, top, FindTriangleBelow::NoFloor, candidates);
  };
  if (ClimbToTriangle(face, triangle, search, met) != S_OK) return false;
  const Side underside = met.back().orientation > 0 ? Front : Back;
  met.pop_back();
  Region found;
  ReadRegion(face, triangle, underside, found);
  for (const int operand : _selected) {
    int counted = 0;
    for (const ProjectedTriangle& crossed : met)
      counted -= crossed.orientation * GetTriangleFirstWN(crossed.face, crossed.triangle, operand);
    if (counted != found.Get(operand)) return true;
  }
  return false;
}

/// Returns false if another triangle comes so near to the middle of this one that they may have changed
/// places.
bool QORPolyOverlayWNPropagator::IsClearOfOthers(Face* face, int triangle) const {
  constexpr double Tolerances = 4;
  const double step = _overlay.GetArithmetic() ? _overlay.GetArithmetic()->GetStep() : 0;
  const double distance = Tolerances * std::max(_shellTolerance, step);
  QORMathPoint corners[3];
  face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
  const QORMathPoint middle =
      corners[0] + ((corners[1] - corners[0]) + (corners[2] - corners[0])) * (1.0 / 3);
  const QORMathPoint point[3] = {middle, middle, middle};
  QORPolyOverlayTriangleKDTree::Candidates near;
  if (FAILED(_triangleTree->FindCandidates(point, distance, -1, near))) return false;
  return std::ranges::none_of(near.keys, [&](const Triangle& key) {
    const Face* const other = _overlay.GetFace(key.cellId);
    if (other == face && key.triangle == triangle) return false;
    QORMathPoint p[3];
    return !other || FAILED(other->mesh->GetTrianglePoints(key.triangle, p[0], p[1], p[2])) ||
           QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(middle, p) <= distance * distance;
  });
}
