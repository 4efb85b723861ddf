// Whether the numbers agree with where the triangles lie. They are carried over whole shells from one first
// value each, so a wrong one, or a crossing that no search has found, gives a result that has lost a lump or
// holds one too many, and is closed all the same.

#include <algorithm>
#include <numeric>
#include <optional>

#include "PolyOverlaySeeding.h"
#include "PolyOverlayTriangleState.h"
#include "PolySmallVector.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangleKDTree.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

namespace {

/// Vertical lines, sorted into the cells of a grid as seen from above.
class LineGrid {
 public:
  /// The lines are numbered as they come.
  void Add(const QORMathPoint& point) {
    _lines.push_back({point.x, point.y, static_cast<int>(_lines.size())});
    _box.AddInside(point);
  }

  void Build() {
    const QORMathVector size = _box.GetDiagonal();
    for (const int axis : {0, 1}) _cellsPerLength[axis] = size[axis] > 0 ? NbCells / size[axis] : 0;
    _starts.assign(NbCells * NbCells + 1, 0);
    for (const Line& line : _lines) ++_starts[GetCell(line) + 1];
    std::partial_sum(_starts.begin(), _starts.end(), _starts.begin());
    std::ranges::sort(_lines, {}, [this](const Line& line) { return std::pair(GetCell(line), line.number); });
  }

  /// Calls `visit` with the number of each line that meets the box around the triangle.
  template <class Visit>
  void ForEachNear(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                   const Visit& visit) const {
    const auto [minX, maxX] = std::minmax({a.x, b.x, c.x});
    const auto [minY, maxY] = std::minmax({a.y, b.y, c.y});
    const int left = GetPlace(minX, 0), right = GetPlace(maxX, 0), last = GetPlace(maxY, 1);
    for (int row = GetPlace(minY, 1); row <= last; ++row)
      for (int i = _starts[row * NbCells + left]; i < _starts[row * NbCells + right + 1]; ++i) {
        const Line& line = _lines[i];
        if (line.x >= minX && line.x <= maxX && line.y >= minY && line.y <= maxY) visit(line.number);
      }
  }

 private:
  static constexpr int NbCells = 32;  ///< along each axis

  struct Line {
    double x, y;
    int number;
  };

  /// Returns the column of an x, or the row of a y. What lies outside belongs to the cells at the border.
  int GetPlace(double coordinate, int axis) const {
    const double place = (coordinate - _box.GetLow()[axis]) * _cellsPerLength[axis];
    return static_cast<int>(std::min(std::max(0.0, place), NbCells - 1.0));
  }
  int GetCell(const Line& line) const { return GetPlace(line.y, 1) * NbCells + GetPlace(line.x, 0); }

  QORMathBox _box;
  double _cellsPerLength[2] = {0, 0};
  std::vector<Line> _lines;  ///< once built, row by row
  std::vector<int> _starts;  ///< by cell, where its lines begin
};

}  // namespace

/// A triangle whose numbers are compared with what the vertical line through its middle meets.
struct QORPolyOverlayWNPropagator::CheckedTriangle {
  Face* face;
  int triangle;
  QORMathPoint middle;
  double low, high;                   ///< the heights of its lowest and highest corner
  Poly::SmallVector<int, 2> counted;  ///< by selected operand, the winding number right below it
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
    if (IsClearOfOthers(sample.face, sample.triangle)) return true;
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
  checked.reserve(Samples);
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
        checked.push_back({largest.first,
                           largest.second,
                           a + ((b - a) + (c - a)) * (1.0 / 3),
                           std::min({a.z, b.z, c.z}),
                           std::max({a.z, b.z, c.z}),
                           {}});
        for (std::size_t i = 0; i < _selected.size(); ++i) checked.back().counted.push_back(0);
        nbSeen = 0;
        largestArea = 0;
      }
  return checked;
}

/// Looks at each triangle of the overlay once, which costs less than a search along each of so many lines.
void QORPolyOverlayWNPropagator::CountBelow(std::vector<CheckedTriangle>& checked) const {
  LineGrid lines;
  for (const CheckedTriangle& sample : checked) lines.Add(sample.middle);
  lines.Build();
  std::optional<ProjectedTriangle> other;
  const auto count = [&](Face* face, int triangle) {
    QORMathPoint a, b, c;
    face->mesh->GetTrianglePoints(triangle, a, b, c);
    const double low = std::min({a.z, b.z, c.z}), high = std::max({a.z, b.z, c.z});
    other.reset();
    lines.ForEachNear(a, b, c, [&](int line) {
      CheckedTriangle& sample = checked[line];
      if (low > sample.high || (sample.face == face && sample.triangle == triangle)) return;
      if (!Accepts(face, triangle)) return;
      if (!other) other.emplace(face, triangle);
      if (!other->IsMetBy({Point(sample.middle)})) return;
      if (high >= sample.low &&
          !IsBelowOnLine(sample.middle, *other, ProjectedTriangle(sample.face, sample.triangle)))
        return;
      for (std::size_t k = 0; k < _selected.size(); ++k)
        sample.counted[k] -= other->orientation * GetTriangleFirstWN(face, triangle, _selected[k]);
    });
  };
  for (const QORPolyOverlayOperand* operand : _overlay.GetOperands())
    for (Face* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) count(face, triangle);
}

bool QORPolyOverlayWNPropagator::ContradictsCount(const CheckedTriangle& sample) {
  const ProjectedTriangle triangle(sample.face, sample.triangle);
  if (!triangle.IsMetBy({Point(sample.middle)})) return false;  // too steep or too thin
  Region found;
  ReadRegion(sample.face, sample.triangle, triangle.orientation > 0 ? Front : Back, found);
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
