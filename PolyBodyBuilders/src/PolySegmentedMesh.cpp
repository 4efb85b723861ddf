#include "PolySegmentedMesh.h"

#include <algorithm>
#include <cmath>

#include "PolyBarTriangles.h"

using namespace Poly::Builders;

namespace {

constexpr double LeastWidth = 1e-6;   ///< the normal of a narrower triangle means nothing
constexpr double CosOnForm = 0.9048;  ///< between a facet and the form at its corners, 25 degrees at most

/// So much of the surface of a part with flat sides lies beside facets in its own plane.
constexpr double LeastFlat = 1 / 3.0;
/// Rounding moves no point farther than three times what three quarters of such facets are off each other.
constexpr double RoundingToHeight = 3;

}  // namespace

PolySegmentedMesh::PolySegmentedMesh(const QORIPolyMesh& mesh, std::span<const int> points)
    : PolySortedMesh(mesh, points), normals(Size()), areas(Size()), neighbours(Size()), regionOf(Size()) {
  MeasureTriangles();
  FindNeighbours();
  FindRounding();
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

/// The flat sides tell how far points are off, wherever the model lies and whatever its unit. Files have
/// floats or a few decimals, and one that was turned or scaled afterwards does not show that in its numbers.
void PolySegmentedMesh::FindRounding() {
  std::vector<double> heights;  // of the flattest neighbour of each triangle
  double surface = 0, flat = 0;
  for (int t = 0; t < Size(); ++t) {
    surface += areas[t];
    double least = 1;
    for (int side = 0; side < 3 && !IsNeedle(t); ++side) {
      const auto [next, isSmooth] = neighbours[t][side];
      if (!isSmooth || IsNeedle(next) || std::abs(normals[t] * normals[next]) < CosSame) continue;
      double height = 0;
      for (const int point : corners[next])
        height = std::max(height, std::abs((positions[point] - Corner(t, side)) * normals[t]));
      least = std::min(least, height);
    }
    if (least == 1) continue;
    flat += areas[t];
    heights.push_back(least);
  }
  if (!(flat > LeastFlat * surface)) return;
  const auto most = heights.begin() + std::ssize(heights) * 3 / 4;
  std::ranges::nth_element(heights, most);
  if (const double found = RoundingToHeight * *most; found < MostRounding)
    rounding = std::max(rounding, found);
}

bool PolySegmentedMesh::IsOn(int t, const PolyForm& form, double wider) const {
  const double distances[] = {form.DistanceTo(Corner(t, 0)), form.DistanceTo(Corner(t, 1)),
                              form.DistanceTo(Corner(t, 2))};
  const double farthest =
      std::max({std::abs(distances[0]), std::abs(distances[1]), std::abs(distances[2])}) / wider;
  if (farthest > GetTolerance() &&
      (farthest > MostRounding || wider < 1 || farthest > GetLeeway(t, form, distances, wider)))
    return false;
  for (int i = 0; i < 3 && !IsNeedle(t); ++i)
    if (std::abs(form.GetNormalAt(Corner(t, i)) * normals[t]) < CosOnForm && !IsApex(t, i, form))
      return false;
  return true;
}

double PolySegmentedMesh::GetLeeway(int t, const PolyForm& form, const double (&distances)[3],
                                    double wider) const {
  if (form.kind == QORPolyGeometricForm::Plane) {
    const bool isTilted = 1 - std::abs(normals[t] * form.direction) > wider * wider * (1 - CosSame);
    return isTilted ? 0 : MostRounding;
  }
  double bulge = 0;
  for (int i = 0; i < 3; ++i) {
    const int next = (i + 1) % 3;
    const QORMathPoint middle = Corner(t, i) + (Corner(t, next) - Corner(t, i)) / 2;
    bulge = std::max(bulge, std::abs(form.DistanceTo(middle) - (distances[i] + distances[next]) / 2));
  }
  return bulge / 2;
}
