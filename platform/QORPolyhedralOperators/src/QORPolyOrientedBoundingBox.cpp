#include "QORPolyOrientedBoundingBox.h"

#include <algorithm>
#include <cmath>

#include "PolySortUnique.h"

namespace {

using Points = std::vector<QORMathPoint>;

/// The points that lie farthest in many directions, spread evenly: they stand for the shape of a large body.
Points FindOuterPoints(const Points& points) {
  constexpr int NbDirections = 200;
  if (points.size() <= NbDirections) return points;
  Points outer;
  for (int i = 0; i < NbDirections; ++i) {
    const double z = 1 - (2 * i + 1.0) / NbDirections, r = std::sqrt(1 - z * z), angle = 2.39996323 * i;
    const QORMathVector direction(r * std::cos(angle), r * std::sin(angle), z);
    double farthest = 0;
    const QORMathPoint* found = &points[0];
    for (const QORMathPoint& point : points)
      if (const double distance = (point - points[0]) * direction; distance > farthest)
        farthest = distance, found = &point;
    outer.push_back(*found);
  }
  return outer;
}

/// Directions of the sides of the points' outline, seen along an axis.
std::vector<QORMathVector> FindOutline(const Points& points, const QORMathVector& x, const QORMathVector& y) {
  std::vector<std::pair<double, double>> flat;
  for (const QORMathPoint& point : points)
    flat.emplace_back((point - points[0]) * x, (point - points[0]) * y);
  Poly::SortUnique(flat);
  std::vector<QORMathVector> sides;
  for (int half = 0; half < 2; ++half) {  // first the lower, then the upper half of the outline
    std::vector<std::pair<double, double>> chain;
    for (const auto& point : flat) {
      const auto turnsRight = [&](const auto& a, const auto& b) {
        return (b.first - a.first) * (point.second - a.second) <=
               (b.second - a.second) * (point.first - a.first);
      };
      while (chain.size() > 1 && turnsRight(chain.end()[-2], chain.back())) chain.pop_back();
      chain.push_back(point);
    }
    for (std::size_t i = 1; i < chain.size(); ++i)
      sides.push_back(
          (x * (chain[i].first - chain[i - 1].first) + y * (chain[i].second - chain[i - 1].second))
              .Normalized());
    std::reverse(flat.begin(), flat.end());
  }
  return sides;
}

double GetArea(const QORMathOBB& box) {
  const QORMathVector& half = box.GetHalfExtents();
  return half.x * half.y + half.y * half.z + half.z * half.x;
}

/// Turns the box about its own axes, each time to the best side of the outline, as long as it gets smaller.
QORMathOBB Tighten(const Points& points, QORMathOBB best) {
  // A dozen rounds are usual. Along sides as short as the rounding of a file it would creep on for millions.
  constexpr int MostRounds = 100;
  double area = HUGE_VAL;
  for (int round = 0; round < MostRounds && GetArea(best) < area * (1 - 1e-9); ++round) {
    area = GetArea(best);
    const QORMathOBB start = best;
    for (int axis = 0; axis < 3; ++axis)
      for (const QORMathVector& side :
           FindOutline(points, start.GetDirection((axis + 1) % 3), start.GetDirection((axis + 2) % 3)))
        if (const QORMathOBB turned(points, start.GetDirection(axis), side); GetArea(turned) < GetArea(best))
          best = turned;
  }
  return best;
}

}  // namespace

QORMathOBB QORPolyOrientedBoundingBox::Run(const Points& points) {
  if (points.empty()) return {};
  const Points outer = FindOuterPoints(points);
  QORMathOBB best = Tighten(outer, QORMathOBB(outer));
  // From other directions the way may lead to a smaller box.
  const double third = 1.0 / 3;
  for (const QORMathVector& first :
       {QORMathVector(third, 2 * third, 2 * third), QORMathVector(0.6, 0.8, 0)}) {
    const QORMathVector second = (first ^ QORMathVector(0, 0, 1)).Normalized();
    const QORMathOBB other = Tighten(outer, QORMathOBB(outer, first, second));
    if (GetArea(other) < GetArea(best)) best = other;
  }
  return QORMathOBB(points, best.GetDirection(0), best.GetDirection(1));
}
