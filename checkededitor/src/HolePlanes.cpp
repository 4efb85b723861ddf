/*
 * Fits a plane either to points or to triangles. The point route takes the centroid and tries the
 * three axes of an oriented box as normals. The triangle route groups the normals into clusters,
 * splitting off the one that fits worst until all are near, so that a side cut into many triangles
 * weighs no more than one cut into few. On failure both leave the plane untouched.
 */
#include "HolePlanes.h"

#include "CheckedEditorImpl.h"
#include "QORMathConstants.h"
#include "QORMathOBB.h"
#include "QORPolyUniformRandomGenerator.h"

namespace Poly::CheckedEditor {
namespace {

struct Cluster {
  QORMathVector direction;
  int count = 0;
};

/// Gives each normal to the nearest cluster, and each cluster the mean of its normals. Returns the normal
/// that lay farthest from its cluster, or null when all lay near.
const QORMathVector* AssignToClusters(const std::vector<QORMathVector>& normals,
                                      std::vector<Cluster>& clusters) {
  constexpr double NearEnough = 0.034;  // 1 - cos(15 degrees)
  // Distances are measured against the directions of the last pass while the new sums gather here,
  // so the targets do not shift midway.
  std::vector<Cluster> next(clusters.size());
  const QORMathVector* farthest = nullptr;
  double largest = NearEnough;
  for (const QORMathVector& normal : normals) {
    const auto distanceTo = [&](const Cluster& cluster) { return 1.0 - cluster.direction * normal; };
    const auto nearest =
        std::min_element(clusters.begin(), clusters.end(),
                         [&](const Cluster& a, const Cluster& b) { return distanceTo(a) < distanceTo(b); });
    Cluster& sum = next[nearest - clusters.begin()];
    sum.direction += normal;
    ++sum.count;
    if (!(distanceTo(*nearest) > largest)) continue;
    largest = distanceTo(*nearest);
    farthest = &normal;
  }
  for (Cluster& cluster : next) cluster.direction.Normalize();
  clusters = std::move(next);
  return farthest;
}

// Needs at least one normal, as the starting pick is taken modulo their number. The fixed seed
// makes the same input give the same result. That result need not have unit length: two
// perpendicular clusters give about 0.707, and two exactly opposite ones of several normals each
// cancel out.
QORMathVector GetMeanDirection(const std::vector<QORMathVector>& normals) {
  constexpr std::uint32_t Seed = 17;
  constexpr int GeneratorType = 4;
  constexpr double Opposite = -0.866;  // cos(150 degrees)
  std::vector<Cluster> clusters{
      {normals[QORPolyUniformRandomGenerator(Seed, GeneratorType).Rand() % normals.size()]}};
  for (std::size_t pass = 0;; ++pass) {
    const QORMathVector* const farthest = AssignToClusters(normals, clusters);
    // The bound on pass ends the loop even if some normal never gets near: 4 normals lead to at
    // most 5 clusters.
    if (!farthest || pass >= normals.size()) break;
    clusters.push_back({*farthest});
  }

  QORMathVector sum;
  for (const Cluster& cluster : clusters) {
    // One triangle that faces away from others is a fold, not a side of the hole.
    const auto isOpposite = [&](const Cluster& other) {
      return cluster.direction * other.direction < Opposite;
    };
    if (cluster.count != 1 || std::none_of(clusters.begin(), clusters.end(), isOpposite))
      sum += cluster.direction;
  }
  return sum / static_cast<double>(clusters.size());
}

}  // namespace

HRESULT FitPlaneThroughPoints(const Editor& editor, const std::vector<Point>& points, QORMathPlane& plane) {
  std::vector<QORMathPoint> positions(points.size());
  QORMathPoint center;
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (const HRESULT result = editor.GetPointPosition(points[i], positions[i]); FAILED(result))
      return result;
    center += positions[i].ToVector() / static_cast<double>(points.size());
  }
  const QORMathOBB box(positions);
  double least = QORdoubleMax;
  for (int axis = 0; axis < 3; ++axis) {
    const QORMathPlane candidate(center, box.GetDirection(axis));
    double sum = 0.0;
    for (const QORMathPoint& position : positions) sum += candidate.DistanceTo(position);
    // The negated test also passes over a NaN sum; if no axis gives a usable sum, least keeps its
    // start value and the call fails.
    if (!(sum < least)) continue;
    least = sum;
    plane = candidate;
  }
  return least < QORdoubleMax ? S_OK : E_FAIL;
}

HRESULT FitPlaneFromTriangles(const Editor& editor, const std::vector<Triangle>& triangles,
                              QORMathPlane& plane) {
  std::vector<QORMathVector> normals(triangles.size());
  QORMathPoint center;
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    Positions p;
    if (FAILED(editor.GetTrianglePositions(triangles[i], p)) ||
        FAILED(editor.GetTriangleNormal(triangles[i], normals[i])))
      return E_FAIL;
    center += (p[0] + p[1] + p[2]).ToVector() / (3.0 * static_cast<double>(triangles.size()));
  }
  // The empty case must be caught before GetMeanDirection. It ends in the zero vector, as do
  // normals that cancel out, and that vector defines no plane.
  const QORMathVector normal = normals.empty() ? QORMathVector() : GetMeanDirection(normals);
  if (normal == QORMathVector()) return E_FAIL;
  plane = QORMathPlane(center, normal);
  return S_OK;
}

}  // namespace Poly::CheckedEditor
