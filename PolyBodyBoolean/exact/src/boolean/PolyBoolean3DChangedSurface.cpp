#include "PolyBoolean3DChangedSurface.h"

#include <algorithm>

#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace Poly::Boolean3D {

using MeshArrangement::MeshAccess;

ChangedSurface::ChangedSurface(const Boundary& boundary, const std::vector<int>& changed, ThreadMode mode)
    : _mode(mode) {
  std::vector<char> origins(boundary.triangles.size(), MeshAccess::FirstMesh);
  for (int triangle : changed) origins[triangle] |= MeshAccess::Unproven;
  _mesh.points = boundary.points;
  for (int t = 0; t < static_cast<int>(origins.size()); ++t) {
    if (boundary.triangles[t].IsGone()) continue;
    _mesh.corners.push_back(boundary.triangles[t].corners);
    const int last = _mesh.Size() - 1;
    if (_mesh.GetTurn(last, {0, 1}) == 0 && _mesh.GetTurn(last, {0, 2}) == 0 &&
        _mesh.GetTurn(last, {1, 2}) == 0) {
      _mesh.corners.pop_back();
      if (origins[t] & MeshAccess::Unproven) _flat.push_back(t);
      continue;
    }
    _mesh.origins.push_back(origins[t]);
    _numbers.push_back(t);
  }
  _tree.emplace(_mesh, mode);
}

std::vector<int> ChangedSurface::FindFaulty() const {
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
  const QORMathPoint middle = sides[0] + ((sides[1] - sides[0]) + (sides[2] - sides[0])) * (1.0 / 3);
  return _tree->GetRoot() && std::ranges::all_of(sides, isNear) && isNear(middle);
}

}  // namespace Poly::Boolean3D
