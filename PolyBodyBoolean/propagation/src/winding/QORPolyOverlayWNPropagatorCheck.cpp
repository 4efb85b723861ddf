// Whether the numbers agree with where the triangles lie. They are carried over whole shells from one first
// value each, so a crossing that no search has found gives a result that has lost a lump or holds one too
// many, and is closed all the same.

#include <algorithm>

#include "PolyOverlayIterators.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVerticalLines.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

/// Compares the numbers of some triangles with a count along the vertical lines through them.
bool QORPolyOverlayWNPropagator::HasWrongWindingNumber(const SpaceGraph& graph) const {
  const std::vector<LineTarget> checked = ChooseCheckedTriangles();
  std::vector<Windings> below(checked.size());
  VerticalLines lines;
  for (const LineTarget& target : checked) {
    QORMathPoint a, b, c;
    target.face->mesh->GetTrianglePoints(target.triangle, a, b, c);
    lines.Add(GetMiddle(target), std::max({a.z, b.z, c.z}));
  }
  lines.Follow(
      _overlay, [this](Face* face, int triangle) { return _sheets.Find(face, triangle) >= 0; },
      [&](int line, const ProjectedTriangle& met) {
        const LineTarget& target = checked[line];
        if (met.face == target.face && met.triangle == target.triangle) return;
        if (!IsBelowOnLine(GetMiddle(target), met, ProjectedTriangle(target.face, target.triangle))) return;
        for (const int operand : _selected)
          below[line].Add(operand, -met.orientation * GetTriangleFirstWN(met.face, met.triangle, operand));
      });

  for (std::size_t i = 0; i < checked.size(); ++i) {
    const ProjectedTriangle triangle(checked[i].face, checked[i].triangle);
    if (!triangle.IsMetBy({QORPolyOverlayExactPoint(GetMiddle(checked[i]))}))
      continue;  // too steep or too thin
    below[i].Add(
        graph.GetNumbers(2 * _sheets.Find(triangle.face, triangle.triangle) + (triangle.orientation > 0)),
        -1);
    if (!below[i].IsZero()) return true;
  }
  return false;
}

/// Of so many triangles in a row the largest is taken.
std::vector<QORPolyOverlayWNPropagator::LineTarget> QORPolyOverlayWNPropagator::ChooseCheckedTriangles()
    const {
  constexpr int Samples = 1000;
  int nbTriangles = 0;
  const std::vector<Face*> faces = CollectFaceCells(_overlay);
  for (const Face* face : faces) nbTriangles += face->mesh->GetNbTriangles();
  const int stretch = 1 + nbTriangles / Samples;

  std::vector<LineTarget> checked;
  LineTarget largest;
  int nbSeen = 0;
  for (Face* face : faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (_sheets.Find(face, triangle) < 0) continue;
      QORMathPoint a, b, c;
      face->mesh->GetTrianglePoints(triangle, a, b, c);
      if (const double area = ((b - a) ^ (c - a)).SquareNorm(); area >= largest.area)
        largest = {face, triangle, area};
      if (++nbSeen < stretch) continue;
      checked.push_back(std::exchange(largest, {}));
      nbSeen = 0;
    }
  return checked;
}
