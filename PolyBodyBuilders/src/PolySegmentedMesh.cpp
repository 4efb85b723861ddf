#include "PolySegmentedMesh.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <numeric>
#include <utility>

#include "PolyBarTriangles.h"

using namespace Poly::Builders;

namespace {

constexpr double LeastWidth = 1e-6;   ///< the normal of a narrower triangle means nothing
constexpr double CosOnForm = 0.9048;  ///< between a facet and the form at its corners, 25 degrees at most

/// Numbers that are multiples of more than that, as hundredths in a part of 10 mm, were not rounded but
/// chosen.
constexpr double MostStep = 1e-3;
constexpr double TurnedNoise = 1e-9;  ///< of what was turned and scaled with all its digits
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
  Poly::BarTriangles(corners, static_cast<int>(positions.size()))
      .ForEachPair([&](const auto& a, const auto& b) {
        // Two that run the same way along the bar have opposite normals for the same surface.
        const double turn = normals[a.triangle] * normals[b.triangle] * (a.isForward == b.isForward ? -1 : 1);
        const bool isSmooth = turn >= Poly::CosSharp || IsNeedle(a.triangle) || IsNeedle(b.triangle);
        neighbours[a.triangle][a.corner] = {b.triangle, isSmooth};
        neighbours[b.triangle][b.corner] = {a.triangle, isSmooth};
      });
}

/// Euclid's algorithm: the remainders of two lengths end with the greatest one that divides both.
double PolySegmentedMesh::FindStep(std::span<const QORMathVector> directions) const {
  double step = 0;
  for (std::size_t point = 2; point < positions.size(); ++point)
    for (const QORMathVector& direction : directions) {
      const double length = std::abs((positions[point] - positions[1]) * direction);
      if (length <= TurnedNoise) continue;
      for (double rest = length; rest > TurnedNoise;)
        step = std::exchange(rest, std::abs(std::remainder(step, rest)));
      if (step < 2 * rounding) return 0;
      step = length / std::round(length / step);  // without the noise that the remainders have gathered
    }
  return step;
}

double PolySegmentedMesh::FindStepOfFile() const {
  const std::array axes{frame.ToOwn(QORMathVector(1, 0, 0)), frame.ToOwn(QORMathVector(0, 1, 0)),
                        frame.ToOwn(QORMathVector(0, 0, 1))};
  if (const double step = FindStep(axes); step > 0) return step;

  // If the part was turned since, some of its largest sides still have the directions of the file's axes.
  constexpr int MostSides = 50;
  std::vector<int> sides(Size());
  std::iota(sides.begin(), sides.end(), 0);
  const auto end = sides.begin() + std::min(MostSides, Size());
  std::ranges::partial_sort(sides, end, std::ranges::greater(), [&](int t) { return areas[t]; });
  std::vector<QORMathVector> found;
  for (const int t : std::span(sides.begin(), end)) {
    const QORMathVector& normal = normals[t];
    if (IsNeedle(t) || FindStep({&normal, 1}) == 0) continue;
    for (const QORMathVector& other : found) {
      if (std::abs(normal * other) > TurnedNoise) continue;
      if (const double step = FindStep(std::array{normal, other, normal ^ other}); step > 0) return step;
    }
    found.push_back(normal);
  }
  return 0;
}

void PolySegmentedMesh::FindRounding() {
  if (const double step = FindStepOfFile(); step > 0 && step < MostStep) {
    rounding = std::min(step / 2, MostRounding);
    mostOffPlane = std::numbers::sqrt3 / 2 * step;
  } else {
    FindRoundingOfSides();
  }
}

void PolySegmentedMesh::FindRoundingOfSides() {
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
  const bool isPlane = form.kind == QORPolyGeometricForm::Plane;
  if (farthest > (isPlane ? std::min(mostOffPlane, GetTolerance()) : GetTolerance()) &&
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
