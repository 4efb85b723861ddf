/*
 * Compares a solid with the mesh that it was made from and looks for places where a surface comes
 * too close to itself. Triangles are matched by the positions of their corners, since the two
 * meshes may number their points differently. The search for thin films looks only at triangles
 * that the solid has gained, and the check for gaps sews the mesh more widely, heals it again and
 * compares volumes.
 */
#include "SolidChecks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iomanip>
#include <set>
#include <sstream>
#include <stdexcept>
#include <vector>

#include "MeshBody.h"
#include "MeshSides.h"
#include "Program.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "Sewing.h"

namespace {

using Position = std::array<double, 3>;

/// The positions of the corners in ascending order.
std::array<Position, 3> GetCorners(const Mesh& mesh, const std::array<int, 3>& triangle) {
  std::array<Position, 3> corners;
  std::ranges::transform(triangle, corners.begin(), [&](int corner) {
    const QORMathPoint& point = mesh.points[corner];
    return Position{point.x, point.y, point.z};
  });
  // Sorting makes the result independent of where a triangle starts and which way it faces, so a
  // triangle that was only turned over still counts as known.
  std::ranges::sort(corners);
  return corners;
}

/// The triangles of the solid that are not in the mesh.
Mesh GetNewTriangles(const Mesh& solid, const Mesh& mesh) {
  std::set<std::array<Position, 3>> known;
  for (const auto& triangle : mesh.triangles) known.insert(GetCorners(mesh, triangle));
  Mesh result{solid.points, solid.triangles};
  // The comparison is exact: a triangle with a corner moved by the last digit counts as new. All
  // points stay, so the corner numbers remain valid.
  std::erase_if(result.triangles,
                [&](const auto& triangle) { return known.contains(GetCorners(solid, triangle)); });
  return result;
}

/// The area of the triangles that lie within the distance of a larger one that faces the other way.
double GetAreaOfFilms(const Mesh& mesh, double distance) {
  if (mesh.triangles.empty()) return 0;
  const auto body = QORPolyBody::New();
  body->MakeFace(ToPolyMesh(mesh).get());
  QORPolyBodySelfClearance check(*body);
  check.ComputeCurvesAndTriangles();
  unsigned char findings = 0;
  Check(check.Check(distance, findings), "the check of the lids");
  if (!check.GetTriangles()) return 0;

  const Mesh pairs = GetMesh(*check.GetTriangles());
  const auto getPoints = [&](std::size_t triangle) {
    const auto& [a, b, c] = pairs.triangles[triangle];
    return std::array{pairs.points[a], pairs.points[b], pairs.points[c]};
  };
  const auto getNormal = [](const std::array<QORMathPoint, 3>& points) {
    return (points[1] - points[0]) ^ (points[2] - points[0]);
  };
  std::set<std::array<Position, 3>> counted;
  double area = 0;
  // Two triangles in a row form a pair. At equal size the first is taken as the smaller, so the
  // two indices always differ.
  for (std::size_t i = 0; i + 1 < pairs.triangles.size(); i += 2) {
    const bool isSecondSmaller = getNormal(getPoints(i + 1)).Norm() < getNormal(getPoints(i)).Norm();
    const std::size_t smaller = i + isSecondSmaller, larger = i + !isSecondSmaller;
    const auto points = getPoints(smaller), others = getPoints(larger);
    const QORMathVector normal = getNormal(points), other = getNormal(others);
    // Surfaces that meet in a sharp edge are close to each other there, but not parallel.
    constexpr double Parallel = 1 - 1e-5;
    // Normals must be opposite to within about a quarter of a degree.
    if (normal * other > -Parallel * normal.Norm() * other.Norm()) continue;
    const QORMathPoint middle = points[0] + ((points[1] - points[0]) + (points[2] - points[0])) / 3;
    // The middle must be near too, as a pair may touch at one end only. Recording comes last, so
    // that a triangle that fails with one partner can still count with another, but its area is
    // added once.
    if (QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(middle, {others[0], others[1], others[2]}) <=
            distance * distance &&
        counted.insert(GetCorners(pairs, pairs.triangles[smaller])).second)
      area += normal.Norm() / 2;
  }
  return area;
}

}  // namespace

bool MeetsItself(const Mesh& mesh, double clearance) {
  const auto body = QORPolyBody::New();
  body->MakeFace(ToPolyMesh(mesh).get());
  QORPolyBodySelfClearance check(*body);
  if (clearance > 0) check.ComputeCurvesAndTriangles();
  unsigned char findings = 0;
  Check(check.Check(clearance, findings), "the check of the surface");
  return findings != 0;
}

bool HasSameVolume(const Mesh& solid, const Mesh& other, double tolerance) {
  constexpr double MostTolerances = 10;
  // The allowance is a layer of ten tolerances over the whole surface: for a cube of side 10 and a
  // tolerance of 0.001 it is 6 of 1000.
  return std::abs(GetVolume(solid) - GetVolume(other)) <= MostTolerances * tolerance * GetArea(other);
}

bool MayHaveFilms(const Mesh& solid, const Mesh& mesh, double distance) {
  constexpr double LeastShare = 1e-4;  // of the area
  // A closed mesh is answered first, which saves the search.
  return !IsClosed(mesh) &&
         GetAreaOfFilms(GetNewTriangles(solid, mesh), distance) > LeastShare * GetArea(solid);
}

void CheckGaps(const Mesh& mesh, double tolerance, const Mesh& solid,
               const std::function<Mesh(const Mesh&)>& heal) {
  double needed = 0;
  const Mesh sewn = SewWiderGaps(mesh, tolerance, needed);
  // Without a wider tolerance there is nothing to compare.
  if (needed == 0) return;
  const double volume = GetVolume(solid), expected = GetVolume(heal(sewn));
  // Thin solids beside each other lack nothing but the space between their lids.
  const double betweenLids = std::max(0.0, GetArea(solid) - GetArea(mesh)) / 2 * needed;
  constexpr double ClearlyMore = 1.1;
  // With 20 more area than the mesh and a needed tolerance of 0.1, the lids explain 1. A volume of
  // 100 then allows up to 110, but a volume of 5 allows 6, not 5.5.
  const bool hasTooLittle = expected > std::max(ClearlyMore * volume, volume + betweenLids);
  constexpr double MoreThanSewing = 1.02;  // Sewing hardly changes the volume, and bores may be small.
  const bool hasTooMuch = IsClosed(sewn) && expected > 0 && volume > MoreThanSewing * expected;
  if (!hasTooLittle && !hasTooMuch) return;
  constexpr double RoundingOfText = 1.05;
  std::ostringstream text;
  // Two digits may round down: 0.104 would read 0.1 and be too small, while 0.1092 reads 0.11.
  text << "gaps are wider than the tolerance: " << std::setprecision(2) << RoundingOfText * needed
       << " would close them";
  throw std::runtime_error(text.str());
}
