#include "PolyMeshArrangementSimpleFans.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "PolyIndexLoops.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "QORExpShewchuk.h"

// Seen along some direction, each triangle at a point covers a sector. If all sectors turn counter-clockwise
// and each begins where another one ends, they cover every ray from the point equally often; so it is enough
// to count for one ray. The direction is a guess, all signs are exact.

namespace Poly::MeshArrangement {

namespace {

/// The triangles at a point: number i runs from the point over `begins[i]` to `ends[i]`.
struct Fan {
  std::vector<int> begins, ends;
};

bool IsClosed(Fan& fan) {
  if (fan.begins.size() > 16) {
    std::ranges::sort(fan.begins), std::ranges::sort(fan.ends);
    return fan.begins == fan.ends;
  }
  int unmatched = 0;
  for (int point : fan.begins) {
    int balance = 0;
    for (std::size_t i = 0; i < fan.ends.size(); ++i)
      balance += (fan.begins[i] == point) - (fan.ends[i] == point);
    unmatched |= balance;
  }
  return unmatched == 0;
}

/// Whether all sectors turn counter-clockwise, and one of them holds the ray.
bool TurnsOnce(const MeshAccess& mesh, const QORMathPoint& middle, const Fan& fan) {
  QORMathVector direction;
  for (std::size_t i = 0; i < fan.begins.size(); ++i)
    direction += (mesh.points[fan.begins[i]] - middle) ^ (mesh.points[fan.ends[i]] - middle);
  const double along[] = {direction.x, direction.y, direction.z}, zero[] = {0, 0, 0};
  if (!std::isfinite(along[0] + along[1] + along[2])) return false;

  // The ray lies in the plane of the direction and of an axis that is not parallel to it.
  const int x = std::fabs(along[0]) < std::fabs(along[1]) ? 1 : 0, y = 2;
  const auto isLeft = [&](const QORMathPoint& p) {
    const double to[] = {p[x], p[y]}, from[] = {middle[x], middle[y]}, flat[] = {along[x], along[y]};
    return QORExpShewchuk::orient2d(to, flat, from, zero) > 0;
  };
  int nbCrossings = 0;
  for (std::size_t i = 0; i < fan.begins.size(); ++i) {
    const QORMathPoint &begin = mesh.points[fan.begins[i]], &end = mesh.points[fan.ends[i]];
    if (QORExpShewchuk::orient3d(begin.data(), end.data(), along, middle.data(), middle.data(), zero) <= 0)
      return false;
    nbCrossings += isLeft(begin) != isLeft(end);
  }
  return nbCrossings == 2;  // the ray and its opposite
}

}  // namespace

std::vector<char> FindSimpleFans(const MeshAccess& mesh, ThreadMode mode) {
  // The corners at each point as a list; corner k of triangle t is 3 t + k.
  std::vector<int> first = LargeArray(mesh.points.size(), mode, -1),
                   next = LargeArray<int>(3 * mesh.corners.size(), mode);
  ForEachIndex(mesh.Size(), mode, [&](int t) {
    for (int k = 0; k < 3; ++k)
      next[3 * t + k] =
          std::atomic_ref(first[mesh.corners[t][k]]).exchange(3 * t + k, std::memory_order_relaxed);
  });

  std::vector<char> isSimple(mesh.points.size());
  const auto examine = [&](std::size_t begin, std::size_t end, unsigned) {
    Fan fan;
    for (std::size_t point = begin; point < end; ++point) {
      fan.begins.clear(), fan.ends.clear();
      for (int corner = first[point]; corner >= 0; corner = next[corner]) {
        fan.begins.push_back(mesh.corners[corner / 3][(corner + 1) % 3]);
        fan.ends.push_back(mesh.corners[corner / 3][(corner + 2) % 3]);
      }
      isSimple[point] = TurnsOnce(mesh, mesh.points[point], fan) && IsClosed(fan);
    }
  };
  ForEachRange(isSimple.size(), 1024, examine, mode);
  return isSimple;
}

}  // namespace Poly::MeshArrangement
