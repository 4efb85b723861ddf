/*
 * Grows a surface of triangles point by point: the faces that see a new point go, and the horizon
 * they leave is joined to it. AddPoint does this for a single point, AddPoints for a chain of
 * points along an open border edge. Both work through Insert, which appends to the caller's
 * vector, so vertex numbers are indices into that. Faces stay sorted by identifier, on which the
 * searches rely.
 */
#include "OpenQuickHull3D.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "QORPolyComputeTriangleNormal.h"

namespace PolyOverlay {

namespace {

std::pair<int, int> Undirected(int a, int b) { return {std::min(a, b), std::max(a, b)}; }

}  // namespace

OpenQuickHull3D::OpenQuickHull3D(std::vector<QORMathPoint>& points, const std::vector<Triangle>& triangles)
    : _points(points) {
  for (const Triangle& triangle : triangles) AddFace(triangle);
}

void OpenQuickHull3D::AddFace(const Triangle& v) {
  _faces.push_back(
      {_nextIdentifier++, v, QORPolyComputeTriangleNormal(_points[v[0]], _points[v[1]], _points[v[2]])});
  if (_observer) _observer->FaceAdded(_faces.back().identifier);
}

const OpenQuickHull3D::Face& OpenQuickHull3D::GetFace(int identifier) const {
  const auto found = std::partition_point(
      _faces.begin(), _faces.end(), [identifier](const Face& face) { return face.identifier < identifier; });
  if (found == _faces.end() || found->identifier != identifier) Poly::ThrowExceptionHR(E_FAIL);
  return *found;
}

bool OpenQuickHull3D::Insert(const QORMathPoint& point, Edge border) {
  const int apex = static_cast<int>(_points.size());
  _points.push_back(point);
  std::vector<int> removed;
  std::vector<Edge> horizon;
  for (const Face& face : _faces) {
    const Triangle& v = face.vertices;
    const bool hasBorder =
        std::count(v.begin(), v.end(), border.first) && std::count(v.begin(), v.end(), border.second);
    if (!hasBorder && _exact.Orientation3D(_points[v[0]], _points[v[1]], _points[v[2]], point) <= 0) continue;
    removed.push_back(face.identifier);
    for (int k = 0; k < 3; ++k) {
      // Removed neighbours run through their common edge in opposite directions, so it cancels: 1,
      // 2, 3 and 2, 1, 4 leave 2-3, 3-1, 1-4 and 4-2.
      const auto opposite = std::find(horizon.begin(), horizon.end(), Edge(v[(k + 1) % 3], v[k]));
      if (opposite != horizon.end())
        horizon.erase(opposite);
      else
        horizon.emplace_back(v[k], v[(k + 1) % 3]);
    }
  }
  if (_observer)
    for (const int identifier : removed) _observer->FaceRemoved(identifier);
  std::erase_if(_faces, [&](const Face& face) {
    return std::binary_search(removed.begin(), removed.end(), face.identifier);
  });
  std::sort(horizon.begin(), horizon.end(),
            [](Edge a, Edge b) { return Undirected(a.first, a.second) < Undirected(b.first, b.second); });
  // The border edge gets no face and so stays open. AddPoint passes -1 for both ends, which
  // matches no vertex.
  for (const auto& [from, to] : horizon)
    if (Undirected(from, to) != border) AddFace({from, to, apex});
  return !removed.empty();
}

HRESULT OpenQuickHull3D::AddPoint(const QORMathPoint& point) {
  return Insert(point, {-1, -1}) ? S_OK : S_FALSE;
}

void OpenQuickHull3D::AddPoints(const std::vector<QORMathPoint>& points, int a, int b) {
  for (const QORMathPoint& point : points) {
    if (!Insert(point, Undirected(a, b))) Poly::ThrowExceptionHR(E_FAIL);
    // The open edge moves on: after 0-1, a new vertex 5 makes it 5-1 for the next point.
    a = static_cast<int>(_points.size()) - 1;
  }
}

}  // namespace PolyOverlay
