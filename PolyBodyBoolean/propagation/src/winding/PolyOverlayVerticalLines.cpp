/*
 * Finds the triangles that vertical lines meet and orders them by height. Lines are collected with
 * Add; Follow then sorts them into a square grid over x and y and goes once through the triangles
 * of the overlay, looking up for each just the lines in the cells under its box. IsBelowOnLine and
 * GetGapOnLine compare two triangles met by the same line, and ClimbToTriangle uses that order to
 * list what lies below a given triangle.
 */
#include "PolyOverlayVerticalLines.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "PolyOverlayIterators.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

void VerticalLines::Add(const QORMathPoint& point, double top) {
  // The number is the place in the order of adding. It stays with the line when Sort moves it, and
  // it is what Follow hands to its visitor.
  _lines.push_back({point, top, static_cast<int>(_lines.size())});
  _box.AddInside(point);
}

// At the high end of the box the product is NbCells itself, one too many, so the clamp turns it
// into NbCells - 1. Coordinates outside the box go to the nearest cell.
int VerticalLines::GetPlace(double coordinate, int axis) const {
  const double place = (coordinate - _box.GetLow()[axis]) * _cellsPerLength[axis];
  return static_cast<int>(std::min(std::max(0.0, place), NbCells - 1.0));
}

void VerticalLines::Sort() {
  const QORMathVector size = _box.GetDiagonal();
  // A box without extent along an axis gets the factor 0, which avoids a division by zero and puts
  // every line at place 0 there. GetPlace needs these factors, so they come before any cell is
  // asked for.
  for (const int axis : {0, 1}) _cellsPerLength[axis] = size[axis] > 0 ? NbCells / size[axis] : 0;
  // Counts are entered one cell too high, so that their running sum gives the start of each cell:
  // 2, 0 and 3 lines lead to 0, 2, 2, 5. The extra entry is the end of the last cell.
  _starts.assign(NbCells * NbCells + 1, 0);
  for (const Line& line : _lines) ++_starts[GetCell(line) + 1];
  std::partial_sum(_starts.begin(), _starts.end(), _starts.begin());
  std::ranges::sort(_lines, {}, [this](const Line& line) { return std::pair(GetCell(line), line.number); });
}

void VerticalLines::Follow(const QORPolyBodyOverlay& overlay,
                           Poly::FunctionRef<bool(QORPolyOverlayFace*, int)> accepts,
                           Poly::FunctionRef<void(int line, const ProjectedTriangle&)> visit) {
  if (_lines.empty()) return;
  Sort();
  std::optional<ProjectedTriangle> projected;
  const auto follow = [&](QORPolyOverlayFace* face, int triangle) {
    QORMathPoint a, b, c;
    face->mesh->GetTrianglePoints(triangle, a, b, c);
    const auto [minX, maxX] = std::minmax({a.x, b.x, c.x});
    const auto [minY, maxY] = std::minmax({a.y, b.y, c.y});
    const double low = std::min({a.z, b.z, c.z});
    if (maxX < _box.GetLow().x || minX > _box.GetHigh().x || maxY < _box.GetLow().y ||
        minY > _box.GetHigh().y)
      return;
    const int left = GetPlace(minX, 0), right = GetPlace(maxX, 0), last = GetPlace(maxY, 1);
    projected.reset();
    // The cells of a row follow each other in _lines, so one run from the leftmost to just past
    // the rightmost covers them.
    for (int row = GetPlace(minY, 1); row <= last; ++row)
      for (int i = _starts[row * NbCells + left]; i < _starts[row * NbCells + right + 1]; ++i) {
        const auto& [point, top, number] = _lines[i];
        if (low > top || point.x < minX || point.x > maxX || point.y < minY || point.y > maxY) continue;
        // The caller's test and the exact corners may be costly, so both wait for the first line
        // within the box of the triangle, and are then done once.
        if (!projected && !accepts(face, triangle)) return;
        if (!projected) projected.emplace(face, triangle);
        if (projected->IsMetBy({QORPolyOverlayExactPoint(point)})) visit(number, *projected);
      }
  };
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) follow(face, triangle);
}

// On rounded points the exact order at the line also holds for two triangles that cross elsewhere, as the
// neighbours of a folded sliver do.
bool IsBelowOnLine(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b) {
  QORMathPoint p[3], q[3];
  a.face->mesh->GetTrianglePoints(a.triangle, p[0], p[1], p[2]);
  b.face->mesh->GetTrianglePoints(b.triangle, q[0], q[1], q[2]);
  // Separate ranges of z settle the order without any exact number. Ranges that just touch go on
  // to the full comparison.
  if (std::max({p[0].z, p[1].z, p[2].z}) < std::min({q[0].z, q[1].z, q[2].z})) return true;
  if (std::max({q[0].z, q[1].z, q[2].z}) < std::min({p[0].z, p[1].z, p[2].z})) return false;
  int height = 0;
  if (!a.face->GetOverlay().IsExactArithmetic())
    height = -QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)
                  .CompareTrianglesAlongVerticalRay(point, p, q);
  if (height == 0) height = CompareHeights(a, b);
  if (height != 0) return height < 0;
  // Triangles at the same height still need a fixed order. The larger product of orientation and
  // jump comes first, so +1 lies below -1, and the triangle itself breaks the remaining ties.
  const auto rank = [](const ProjectedTriangle& t) {
    const int jump = GetTriangleFirstWNOrSign(t.face, t.triangle, t.face->operand->index);
    return std::pair(-t.orientation * jump, Triangle(t.face, t.triangle));
  };
  return rank(a) < rank(b);
}

// The vertical gap times the cosine of the flatter triangle's slope, which is the distance from
// its plane. A gap of 2 between planes inclined by 60 degrees gives 1. Neither triangle may be
// upright, as normal.z is a divisor.
double GetGapOnLine(const QORMathPoint& point, const ProjectedTriangle& a, const ProjectedTriangle& b) {
  double height[2], flatness = 0;
  for (const int i : {0, 1}) {
    const ProjectedTriangle& triangle = i == 0 ? a : b;
    QORMathPoint p, q, r;
    triangle.face->mesh->GetTrianglePoints(triangle.triangle, p, q, r);
    const QORMathVector normal = (q - p) ^ (r - p);
    height[i] = p.z - ((point.x - p.x) * normal.x + (point.y - p.y) * normal.y) / normal.z;
    flatness = std::max(flatness, std::abs(normal.z) / normal.Norm());
  }
  return std::abs(height[0] - height[1]) * flatness;
}

// Fills met with the triangles below the middle of the target, from the bottom up, and the target
// last. Returns S_FALSE with met unchanged if the vertical line does not meet the target, so a
// caller has to tell that from S_OK.
HRESULT ClimbToTriangle(QORPolyOverlayFace* face, int triangle, VerticalSearch search,
                        std::vector<ProjectedTriangle>& met) {
  QORMathPoint a, b, c;
  face->mesh->GetTrianglePoints(triangle, a, b, c);
  QORMathPoint top = a + ((b - a) + (c - a)) * (1.0 / 3);
  top.z = std::max({a.z, b.z, c.z});
  const VerticalLine line = {QORPolyOverlayExactPoint(top)};
  const ProjectedTriangle target(face, triangle);
  if (!target.IsMetBy(line)) return S_FALSE;

  met.clear();
  if (const HRESULT code = search(top, met); FAILED(code)) return code;
  // The search may return too much. The target is dropped here as well, since it is appended after
  // the sort.
  std::erase_if(met, [&](const ProjectedTriangle& other) {
    const bool isTarget = other.face == face && other.triangle == triangle;
    return isTarget || !other.IsMetBy(line) || !IsBelowOnLine(top, other, target);
  });
  // This sort stays within its bounds also where crossing triangles have no true order.
  std::stable_sort(met.begin(), met.end(), [&](const ProjectedTriangle& p, const ProjectedTriangle& q) {
    return IsBelowOnLine(top, p, q);
  });
  met.push_back(target);
  return S_OK;
}

}  // namespace PolyOverlay
