/*
 * Checks a surface after some of its triangles have changed. The constructor copies the triangles
 * that have an area into a mesh with a box tree and marks the changed ones. `FindFaulty` then
 * searches this mesh for contacts and reports the changed triangles among them, while `IsNear`
 * measures how close a given triangle is to the surface. `_numbers` leads from the triangles of
 * the mesh back to those of the boundary.
 */
#include "PolyBoolean3DChangedSurface.h"

#include <algorithm>
#include <array>
#include <utility>

#include "PolyIndexLoops.h"
#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace Poly::Boolean3D {

using MeshArrangement::MeshAccess;

ChangedSurface::ChangedSurface(const Boundary& boundary, const std::vector<int>& changed, ThreadMode mode)
    : _mode(mode) {
  MeshAccess all;
  all.points = boundary.points;
  all.corners = LargeArray<std::array<int, 3>>(boundary.triangles.size(), mode);
  ForEachIndex(all.Size(), mode, [&](int t) { all.corners[t] = boundary.triangles[t].corners; });
  // A triangle has no area exactly if its turn is zero in all three projections; one alone may be
  // zero because the triangle is seen edge-on.
  const auto hasArea = [&](int t) {
    return !boundary.triangles[t].IsGone() &&
           (all.GetTurn(t, {0, 1}) != 0 || all.GetTurn(t, {0, 2}) != 0 || all.GetTurn(t, {1, 2}) != 0);
  };
  _numbers = Select(all.Size(), GeometryGrain, mode, hasArea);
  std::vector<char> origins(all.Size(), MeshAccess::FirstMesh);
  for (int t : changed) {
    origins[t] |= MeshAccess::Unproven;
    // Flat triangles are not in the mesh, so no search would find them. The changed ones are noted
    // here and reported as faulty without a test.
    if (!boundary.triangles[t].IsGone() && !hasArea(t)) _flat.push_back(t);
  }

  _mesh.corners = LargeArray<std::array<int, 3>>(_numbers.size(), mode);
  _mesh.origins.resize(_numbers.size());
  ForEachIndex(_numbers.size(), mode, [&](int i) {
    _mesh.corners[i] = all.corners[_numbers[i]];
    _mesh.origins[i] = origins[_numbers[i]];
  });
  // Only now, since `hasArea` reads these points. They keep their numbers, so corners of the
  // boundary stay valid here.
  _mesh.points = std::move(all.points);
  _tree.emplace(_mesh, mode);
}

std::vector<int> ChangedSurface::FindFaulty() const {
  // A triangle with several contacts is listed once for each of them.
  std::vector<int> faulty = _flat;
  for (const auto& contact : MeshArrangement::IntersectionSearch(_mesh, *_tree, _mode).Run())
    for (int triangle : {contact.first, contact.second})
      if (_mesh.origins[triangle] & MeshAccess::Unproven) faulty.push_back(_numbers[triangle]);
  return faulty;
}

bool ChangedSurface::IsNear(const std::array<int, 3>& corners, double distance) const {
  const auto isNear = [&](const QORMathPoint& point) {
    const QORMathVector reach(distance, distance, distance);
    bool found = false;
    MeshArrangement::VisitItems(
        _tree->GetRoot()->GetTree(), _tree->ToFrame(point - reach, point + reach), [&](int number) {
          const auto [a, b, c] = _mesh.corners[number - 1];
          const auto& p = _mesh.points;
          // Each visited triangle overwrites `found`, so the visit has to end at the first true.
          return found = QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(point, {p[a], p[b], p[c]}) <=
                         distance * distance;
        });
    return found;
  };
  const auto [a, b, c] = corners;
  const auto between = [&](int first, int second) {
    return _mesh.points[first] * 0.5 + _mesh.points[second] * 0.5;
  };
  const QORMathPoint sides[] = {between(a, b), between(b, c), between(c, a)};
  // The centroid, as the mean of the middles of the sides. For (0,0), (3,0), (0,3) these are
  // (1.5,0), (1.5,1.5), (0,1.5), and (1.5,0) + (-1.5,3) / 3 = (1,1).
  const QORMathPoint middle = sides[0] + ((sides[1] - sides[0]) + (sides[2] - sides[0])) * (1.0 / 3);
  // The root is asked first because `isNear` needs it; nothing is near an empty surface. The four
  // points are samples, not a bound for the whole triangle.
  return _tree->GetRoot() && std::ranges::all_of(sides, isNear) && isNear(middle);
}

}  // namespace Poly::Boolean3D
