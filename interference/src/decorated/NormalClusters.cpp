#include "NormalClusters.h"

#include <algorithm>

#include "QORMathBox.h"
#include "QORTolerance.h"

namespace Poly::Interferences {

namespace {

constexpr double Epsilon = QORGetDefaultTolerance().GetNumericEpsilon();

/// A way that leaves a face at a flatter angle hardly takes the corner off it.
constexpr double LeastCosine = 0.1;

const QORMathVector& GetFarthest(const std::vector<QORMathVector>& normals, const QORMathVector& from) {
  return *std::ranges::min_element(normals, {}, [&](const QORMathVector& normal) { return normal * from; });
}

/// The middle of the box around the normals serves a body that is aligned with the axes, but depends on how
/// it is turned. So it has to beat two guesses that do not: the one that is nearest to its farthest normal
/// wins.
QORMathVector GetMiddle(const std::vector<QORMathVector>& normals) {
  QORMathBox box;
  QORMathVector sum;
  for (const QORMathVector& normal : normals) {
    box.AddInside(QORMathPoint() + normal);
    sum += normal;
  }
  const QORMathVector& outermost = GetFarthest(normals, sum);
  const auto getLeastCosine = [&](const QORMathVector& unit) { return GetFarthest(normals, unit) * unit; };
  QORMathVector best = box.GetBoxCenter().ToVector().Normalized();
  for (const QORMathVector& guess : {sum, outermost + GetFarthest(normals, outermost)})
    if (getLeastCosine(guess.Normalized()) > getLeastCosine(best) + Epsilon) best = guess.Normalized();
  return best;
}

}  // namespace

void AddToCluster(const QORMathVector& normal, std::vector<QORMathVector>& cluster) {
  const auto isSame = [&](const QORMathVector& known) { return known * normal > 1 - Epsilon; };
  if (normal != QORMathVector() && std::ranges::none_of(cluster, isSame)) cluster.push_back(normal);
}

QORMathVector Bisect(const std::vector<QORMathVector>& normals) {
  if (normals.size() < 2) return normals.empty() ? QORMathVector() : normals[0];
  const QORMathVector middle =
      normals.size() == 2 ? (normals[0] + normals[1]).Normalized() : GetMiddle(normals);
  if (GetFarthest(normals, middle) * middle < LeastCosine) return {};
  double cosines = 0.0;
  for (const QORMathVector& normal : normals) cosines += middle * normal;
  return middle * (static_cast<double>(normals.size()) / cosines);
}

}  // namespace Poly::Interferences
