// Whether the numbers agree with where the triangles lie. They are carried over whole shells from one first
// value each, so a wrong one, or a crossing that no search has found, gives a result that has lost a lump or
// holds one too many, and is closed all the same.

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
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

/// A triangle whose numbers are compared with what the vertical line through its middle meets.
struct QORPolyOverlayWNPropagator::CheckedTriangle {
  ProjectedTriangle triangle;
  QORMathPoint middle;
  double low, high;          ///< the heights of its lowest and highest corner
  std::vector<int> counted;  ///< by selected operand, the winding number right below it
};

/// Compares the numbers of some triangles with a count along the vertical lines through them. One
/// contradiction is enough where nothing else is near. Where the operands are near copies of each other or
/// hardly thicker than the tolerance, there is no such place, and most triangles must contradict the count.
bool QORPolyOverlayWNPropagator::HasWrongWindingNumber() {
  std::vector<CheckedTriangle> checked = ChooseCheckedTriangles();
  CountBelow(checked);
  std::size_t nbWrong = 0;
  for (const CheckedTriangle& sample : checked) {
    if (!ContradictsCount(sample)) continue;
    if (IsClearOfOthers(sample.triangle.face, sample.triangle.triangle)) return true;
    ++nbWrong;
  }
  return 2 * nbWrong > checked.size();
}

/// Of so many triangles in a row the largest is taken.
std::vector<QORPolyOverlayWNPropagator::CheckedTriangle> QORPolyOverlayWNPropagator::ChooseCheckedTriangles()
    const {
  constexpr int Samples = 1000;
  int nbTriangles = 0;
  for (const QORPolyOverlayOperand* operand : _overlay.GetOperands())
    for (const Face* face : operand->faces) nbTriangles += face->mesh->GetNbTriangles();
  const int stretch = 1 + nbTriangles / Samples;

  std::vector<CheckedTriangle> checked;
  int nbSeen = 0;
  double largestArea = 0;
  std::pair<Face*, int> largest;
  for (const QORPolyOverlayOperand* operand : _overlay.GetOperands())
    for (Face* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        if (!Accepts(face, triangle)) continue;
        QORMathPoint a, b, c;
        face->mesh->GetTrianglePoints(triangle, a, b, c);
        if (const double area = ((b - a) ^ (c - a)).SquareNorm(); area >= largestArea) {
          largestArea = area;
          largest = {face, triangle};
        }
        if (++nbSeen < stretch) continue;
        largest.first->mesh->GetTrianglePoints(largest.second, a, b, c);
        checked.push_back({ProjectedTriangle(largest.first, largest.second),
                           a + ((b - a) + (c - a)) * (1.0 / 3), std::min({a.z, b.z, c.z}),
                           std::max({a.z, b.z, c.z}), std::vector<int>(_selected.size())});
        nbSeen = 0;
        largestArea = 0;
      }
  return checked;
}

/// Looks at each triangle of the overlay once, which costs less than a search along each of so many lines.
/// Seen from above, the lines stand in rows along x.
void QORPolyOverlayWNPropagator::CountBelow(std::vector<CheckedTriangle>& checked) const {
  constexpr int NbRows = 32;
  std::array<std::vector<CheckedTriangle*>, NbRows> rows;
  double front = HUGE_VAL, back = -HUGE_VAL;
  for (const CheckedTriangle& sample : checked) {
    front = std::min(front, sample.middle.y);
    back = std::max(back, sample.middle.y);
  }
  const double depth = std::max((back - front) / NbRows, std::numeric_limits<double>::min());
  const auto getRow = [=](double y) {
    return static_cast<int>(std::clamp((y - front) / depth, 0.0, NbRows - 1.0));
  };
  const auto getX = [](const CheckedTriangle* sample) { return sample->middle.x; };
  for (CheckedTriangle& sample : checked) rows[getRow(sample.middle.y)].push_back(&sample);
  for (std::vector<CheckedTriangle*>& row : rows) std::ranges::sort(row, {}, getX);

  const auto count = [&](Face* face, int triangle) {
    QORMathPoint a, b, c;
    face->mesh->GetTrianglePoints(triangle, a, b, c);
    const auto [minX, maxX] = std::minmax({a.x, b.x, c.x});
    const auto [minY, maxY] = std::minmax({a.y, b.y, c.y});
    const auto [low, high] = std::minmax({a.z, b.z, c.z});
    std::optional<ProjectedTriangle> other;
    for (int i = getRow(minY); i <= getRow(maxY); ++i)
      for (auto next = std::ranges::lower_bound(rows[i], minX, {}, getX);
           next != rows[i].end() && getX(*next) <= maxX; ++next) {
        CheckedTriangle& sample = **next;
        const ProjectedTriangle& above = sample.triangle;
        if (sample.middle.y < minY || sample.middle.y > maxY || low > sample.high) continue;
        if (above.face == face && above.triangle == triangle) continue;
        if (!other && !Accepts(face, triangle)) return;
        if (!other) other.emplace(face, triangle);
        if (!other->IsMetBy({Point(sample.middle)})) continue;
        if (high >= sample.low && !IsBelowOnLine(sample.middle, *other, above)) continue;
        for (std::size_t k = 0; k < _selected.size(); ++k)
          sample.counted[k] -= other->orientation * GetTriangleFirstWN(face, triangle, _selected[k]);
      }
  };
  for (const QORPolyOverlayOperand* operand : _overlay.GetOperands())
    for (Face* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) count(face, triangle);
}

bool QORPolyOverlayWNPropagator::ContradictsCount(const CheckedTriangle& sample) {
  const ProjectedTriangle& triangle = sample.triangle;
  if (!triangle.IsMetBy({Point(sample.middle)})) return false;  // too steep or too thin
  Region found;
  ReadRegion(triangle.face, triangle.triangle, triangle.orientation > 0 ? Front : Back, found);
  for (std::size_t i = 0; i < _selected.size(); ++i)
    if (sample.counted[i] != found.Get(_selected[i])) return true;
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
