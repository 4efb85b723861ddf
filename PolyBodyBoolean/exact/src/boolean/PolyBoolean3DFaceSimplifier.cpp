#include <algorithm>
#include <numeric>
#include <utility>

#include "PolyBoolean3DSimplifier.h"
#include "PolyBoolean3DSurfaceSimplifier.h"

namespace Poly::Boolean3D {

namespace {

/// Keeps all faces and edges of a body, and notes where its points have gone.
class FaceSimplifier final : public SurfaceSimplifier {
 public:
  FaceSimplifier(std::vector<Boundary::Triangle>& triangles, const CutSurface& surface, ThreadMode mode)
      : SurfaceSimplifier(RoundedPoints(surface.points), triangles, surface.directions, surface.faces, mode),
        _innerEdges(surface.innerEdges),
        _targets(surface.points.size()) {
    std::iota(_targets.begin(), _targets.end(), 0);
  }

  /// Returns for each point the one onto which it has gone, or itself.
  std::vector<int> GetTargets() && {
    for (int& target : _targets)
      while (_targets[target] != target) target = _targets[target];
    return std::move(_targets);
  }

 private:
  void Collapse(int point, int target) override {
    _targets[point] = target;
    SurfaceSimplifier::Collapse(point, target);
  }

  bool MayLoseSide(int a, int b, int triangle, int neighbour) const override {
    return _faces[triangle] == _faces[neighbour] && _corners.CountEdges(a, b) == 2 &&
           !std::ranges::binary_search(_innerEdges, std::pair(std::min(a, b), std::max(a, b)));
  }

  /// Returns true if no two borders between faces become one when the point moves, and three faces do not
  /// meet at it.
  bool KeepsEdges(const Ring& ring, int i) const override {
    const int before = i == 0 ? ring.size - 1 : i - 1, after = i + 1 == ring.size ? 0 : i + 1;
    const auto faceBehind = [&](int k) { return _faces[ring[k].triangle]; };
    const auto isBorder = [&](int k) { return faceBehind(k) != faceBehind(k == 0 ? ring.size - 1 : k - 1); };
    int count = 0;
    for (int k = 0; k < ring.size; ++k) count += isBorder(k);
    if (count > 2) return false;
    // The triangles on both sides of the edge to the neighbour go. One of their other edges has to lie inside
    // a face.
    const auto isBorderBeyond = [&](int k, int face) {
      const int end = ring[k].end, target = ring[i].end;
      const auto isOther = [&](int corner) { return _faces[corner / 3] != face; };
      return _corners.FindEdge(end, target, isOther) >= 0 || _corners.FindEdge(target, end, isOther) >= 0;
    };
    return !(isBorder(after) && isBorderBeyond(after, faceBehind(i))) &&
           !(isBorder(before) && isBorderBeyond(before, faceBehind(before)));
  }

  const std::vector<std::pair<int, int>>& _innerEdges;
  std::vector<int> _targets;
};

}  // namespace

std::vector<int> SimplifyWithinFaces(CutSurface& surface, ThreadMode mode) {
  std::vector<Boundary::Triangle> triangles;
  for (const Corners& corners : surface.corners) triangles.push_back({corners, 0, 0, false});
  FaceSimplifier simplifier(triangles, surface, mode);
  simplifier.Run();
  for (std::size_t t = 0; t < triangles.size(); ++t) surface.corners[t] = triangles[t].corners;
  return std::move(simplifier).GetTargets();
}

}  // namespace Poly::Boolean3D
