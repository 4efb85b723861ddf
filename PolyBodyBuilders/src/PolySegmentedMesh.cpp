#include "PolySegmentedMesh.h"

#include <algorithm>
#include <cmath>

#include "PolyBarTriangles.h"

using namespace Poly::Builders;

namespace {

constexpr double LeastWidth = 1e-6;   ///< the normal of a narrower triangle means nothing
constexpr double CosOnForm = 0.9048;  ///< between a facet and the form at its corners, 25 degrees at most

}  // namespace

PolySegmentedMesh::PolySegmentedMesh(const QORIPolyMesh& mesh, std::span<const int> points)
    : PolySortedMesh(mesh, points), normals(Size()), areas(Size()), neighbours(Size()), regionOf(Size()) {
  MeasureTriangles();
  FindNeighbours();
}

void PolySegmentedMesh::MeasureTriangles() {
  for (int t = 0; t < Size(); ++t) {
    const QORMathVector a = Corner(t, 1) - Corner(t, 0);
    const QORMathVector b = Corner(t, 2) - Corner(t, 1);
    const QORMathVector c = Corner(t, 0) - Corner(t, 2);
    const QORMathVector normal = a ^ b;
    const double twiceArea = normal.Norm();
    areas[t] = twiceArea / 2;
    const double longest = std::sqrt(std::max({a.SquareNorm(), b.SquareNorm(), c.SquareNorm()}));
    if (twiceArea > LeastWidth * longest) normals[t] = normal / twiceArea;
  }
}

void PolySegmentedMesh::FindNeighbours() {
  PolyBarTriangles(corners, static_cast<int>(positions.size()))
      .ForEachPair([&](const auto& a, const auto& b) {
        // Two that run the same way along the bar have opposite normals for the same surface.
        const double turn = normals[a.triangle] * normals[b.triangle] * (a.isForward == b.isForward ? -1 : 1);
        const bool isSmooth =
            turn >= PolyBarTriangles::CosSharp || IsNeedle(a.triangle) || IsNeedle(b.triangle);
        neighbours[a.triangle][a.corner] = {b.triangle, isSmooth};
        neighbours[b.triangle][b.corner] = {a.triangle, isSmooth};
      });
}

bool PolySegmentedMesh::IsOn(int t, const PolyForm& form) const {
  const auto isApex = [&](int i) {  // where a cone has no normal
    return form.kind == QORPolyGeometricForm::Cone &&
           100 * Corner(t, i).SquareDistanceTo(form.origin) <
               Corner(t, (i + 1) % 3).SquareDistanceTo(form.origin);
  };
  for (int i = 0; i < 3; ++i)
    if (std::abs(form.DistanceTo(Corner(t, i))) > tolerance) return false;
  for (int i = 0; i < 3 && !IsNeedle(t); ++i)
    if (std::abs(form.GetNormalAt(Corner(t, i)) * normals[t]) < CosOnForm && !isApex(i)) return false;
  return true;
}
