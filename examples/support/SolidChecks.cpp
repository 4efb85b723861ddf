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
  std::ranges::sort(corners);
  return corners;
}

/// The triangles of the solid that are at the border of a hole of the mesh, but not in the mesh.
Mesh GetBordersOfLids(const Mesh& solid, const Mesh& mesh) {
  std::set<std::array<Position, 3>> known;
  for (const auto& triangle : mesh.triangles) known.insert(GetCorners(mesh, triangle));
  std::set<Position> atHoles;
  for (const auto& [start, end] : GetFreeSides(mesh))
    for (const Position& corner : GetCorners(mesh, {start, end, end})) atHoles.insert(corner);
  Mesh lids{solid.points, solid.triangles};
  std::erase_if(lids.triangles, [&](const auto& triangle) {
    const auto corners = GetCorners(solid, triangle);
    return known.contains(corners) ||
           std::ranges::none_of(corners, [&](const Position& corner) { return atHoles.contains(corner); });
  });
  return lids;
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
  return std::abs(GetVolume(solid) - GetVolume(other)) <= MostTolerances * tolerance * GetArea(other);
}

bool MayHaveFilms(const Mesh& solid, const Mesh& mesh, double distance) {
  return !IsClosed(mesh) && MeetsItself(GetBordersOfLids(solid, mesh), distance);
}

void CheckGaps(const Mesh& mesh, double tolerance, const Mesh& solid,
               const std::function<Mesh(const Mesh&)>& heal) {
  double needed = 0;
  const Mesh sewn = SewWiderGaps(mesh, tolerance, needed);
  if (needed == 0) return;
  const double volume = GetVolume(solid), expected = GetVolume(heal(sewn));
  // Thin solids beside each other lack nothing but the space between their lids.
  const double betweenLids = std::max(0.0, GetArea(solid) - GetArea(mesh)) / 2 * needed;
  constexpr double ClearlyMore = 1.1;
  const bool hasTooLittle = expected > std::max(ClearlyMore * volume, volume + betweenLids);
  constexpr double MoreThanSewing = 1.02;  // Sewing hardly changes the volume, and bores may be small.
  const bool hasTooMuch = IsClosed(sewn) && expected > 0 && volume > MoreThanSewing * expected;
  if (!hasTooLittle && !hasTooMuch) return;
  constexpr double RoundingOfText = 1.05;
  std::ostringstream text;
  text << "gaps are wider than the tolerance: " << std::setprecision(2) << RoundingOfText * needed
       << " would close them";
  throw std::runtime_error(text.str());
}
