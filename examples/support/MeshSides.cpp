#include "MeshSides.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <map>
#include <numeric>
#include <set>
#include <span>
#include <utility>

#include "PolyComparePoints.h"
#include "PolyDisjointSets.h"
#include "QORMathBox.h"
#include "QORMathConstants.h"

namespace {

using Triangles = std::vector<std::array<int, 3>>;
using Corners = std::array<std::array<double, 3>, 3>;

struct Part {
  /// Decides whether the part has to be turned over. The parts around it come first. `isOrderly` says that
  /// most triangles of the mesh faced as their neighbours.
  void ChooseSide(bool facesInwards, bool isOrderly) {
    const bool wasTurned = nbTurned > nbKept;
    int depth = 0;  // in material
    for (const Part* part : around) depth += part->hasMaterialInside ? 1 : -1;
    if (!isClosed) {
      isWrong = wasTurned;
    } else if (depth <= 0) {
      isWrong = facesInwards;
    } else if (!isOrderly || nbKept == nbTurned) {
      isWrong = !facesInwards;
    } else {
      // It may be a solid of its own, too. So its triangles are believed, unless those around it were wrong.
      const auto getDepth = [](const Part* part) { return part->around.size(); };
      isWrong = wasTurned != std::ranges::max(around, {}, getDepth)->wasInsideOut;
    }
    wasInsideOut = isWrong != wasTurned;
    hasMaterialInside = facesInwards == isWrong;
  }

  Triangles triangles;
  QORMathBox box;
  bool isClosed = false;
  int nbKept = 0, nbTurned = 0;     ///< triangles that face as they came, and the other way
  std::vector<const Part*> around;  ///< those in which a closed part lies
  bool isWrong = false, wasInsideOut = false, hasMaterialInside = false;
};

using Side = std::pair<int, int>;  // from its first point to its second

/// The sides of all triangles, as they run or all the other way round, in as many sorted heaps as there are
/// triangles. Those that start at one point share a heap: this is quicker than sorting all of them.
class SideHeaps {
 public:
  SideHeaps(const Triangles& triangles, bool reversed) : _starts(triangles.size() + 1) {
    const auto forEachSide = [&](const auto& act) {
      for (const auto& triangle : triangles)
        for (int i = 0; i < 3; ++i) {
          const Side side(triangle[(i + reversed) % 3], triangle[(i + !reversed) % 3]);
          act(side, side.first % triangles.size());
        }
    };
    forEachSide([&](Side, std::size_t heap) { ++_starts[heap]; });
    std::partial_sum(_starts.begin(), _starts.end(), _starts.begin());
    _sides.resize(_starts.back());
    forEachSide([&](Side side, std::size_t heap) { _sides[--_starts[heap]] = side; });
    for (std::size_t heap = 0; heap < triangles.size(); ++heap)
      std::sort(_sides.begin() + _starts[heap], _sides.begin() + _starts[heap + 1]);
  }
  std::span<const Side> operator[](std::size_t heap) const {
    return {_sides.data() + _starts[heap], _sides.data() + _starts[heap + 1]};
  }

 private:
  std::vector<int> _starts;
  std::vector<Side> _sides;
};

std::vector<Side> GetFreeSides(const Triangles& triangles) {
  const SideHeaps forwards(triangles, false), backwards(triangles, true);
  std::vector<Side> free;
  for (std::size_t heap = 0; heap < triangles.size(); ++heap)
    std::ranges::set_difference(forwards[heap], backwards[heap], std::back_inserter(free));
  std::sort(free.begin(), free.end());
  return free;
}

/// Adds fans over the borders of a piece of surface. Holes that touch at a point get one each, since a fan
/// over both would cut through what lies between them. The free sides have to be sorted.
void AddLids(const std::vector<Side>& free, Triangles& triangles) {
  std::map<int, std::size_t> next;  // by point, the first side from there that no fan has used
  for (std::size_t i = free.size(); i-- > 0;) next[free[i].first] = i;
  for (const Side& side : free) {
    std::vector<int> way{side.first};
    std::set<int> isOnWay{side.first};
    for (;;) {
      std::size_t& i = next[way.back()];
      if (i == free.size() || free[i].first != way.back()) break;
      const int point = free[i++].second;
      if (isOnWay.insert(point).second) {
        way.push_back(point);
        continue;
      }
      while (way.back() != point) {
        const int last = way.back();
        way.pop_back();
        isOnWay.erase(last);
        if (way.back() != point) triangles.push_back({last, way.back(), point});
      }
    }
  }
}

/// The points that one can reach from each other are in one set.
Poly::DisjointSets GetConnectedPoints(const Mesh& mesh) {
  Poly::DisjointSets sets(static_cast<int>(mesh.points.size()));
  for (const auto& [a, b, c] : mesh.triangles) {
    sets.Unite(a, b);
    sets.Unite(a, c);
  }
  return sets;
}

/// The triangles of each piece of surface are in one set. Solids that touch at a point or along a line are
/// pieces of their own.
Poly::DisjointSets GetPieces(const Triangles& triangles) {
  struct Side {
    std::pair<int, int> points;
    int triangle, direction;
  };
  std::vector<Side> sides;
  for (int t = 0; t < static_cast<int>(triangles.size()); ++t)
    for (int i = 0; i < 3; ++i) {
      const int from = triangles[t][i], to = triangles[t][(i + 1) % 3];
      sides.push_back({std::minmax(from, to), t, from < to ? 1 : -1});
    }
  std::ranges::stable_sort(sides, {}, &Side::points);

  Poly::DisjointSets sets(static_cast<int>(triangles.size()));
  std::vector<std::span<const Side>> crowded;  // with more than two triangles
  for (auto first = sides.begin(), last = first; first != sides.end(); first = last) {
    last = std::find_if(first, sides.end(), [&](const Side& side) { return side.points != first->points; });
    if (last - first == 2)
      sets.Unite(first->triangle, first[1].triangle);
    else if (last - first > 2)
      crowded.emplace_back(first, last);
  }

  // What is open by itself goes on beyond such sides: with the next triangle of the file that answers it, as
  // files hold one solid after the other.
  std::set<int> open;
  for (const auto& around : crowded) {
    std::map<int, int> balance;
    for (const Side& side : around) balance[sets.Find(side.triangle)] += side.direction;
    for (const auto& [piece, sum] : balance)
      if (sum != 0) open.insert(piece);
  }
  std::vector<std::pair<int, int>> joined;
  for (const auto& around : crowded) {
    std::vector<const Side*> left;
    for (const Side& side : around) {
      if (!open.contains(sets.Find(side.triangle))) continue;
      if (left.empty() || left.back()->direction == side.direction) {
        left.push_back(&side);
        continue;
      }
      joined.emplace_back(left.back()->triangle, side.triangle);
      left.pop_back();
    }
    for (const Side* side : left) joined.emplace_back(left.front()->triangle, side->triangle);
  }
  for (const auto& [a, b] : joined) sets.Unite(a, b);
  return sets;
}

/// The positions of three points in the same sense, the least one first.
Corners GetCorners(const Mesh& mesh, int a, int b, int c) {
  const auto at = [&](int i) { return std::array{mesh.points[i].x, mesh.points[i].y, mesh.points[i].z}; };
  Corners corners{at(a), at(b), at(c)};
  std::rotate(corners.begin(), std::min_element(corners.begin(), corners.end()), corners.end());
  return corners;
}

bool FacesInwards(const Mesh& mesh, const Part& part) {
  double volume = 0;
  for (const auto& [a, b, c] : part.triangles) {
    const QORMathPoint& p = mesh.points[a];
    volume += ((mesh.points[b] - p) ^ (mesh.points[c] - p)) * (p - part.box.GetLow());
  }
  return volume < 0;
}

/// Half the solid angle of a closed part seen from a point: 2 pi inside, pi on a flat face, and 0 outside.
double GetHalfAngle(const Mesh& mesh, const Part& part, const QORMathPoint& point) {
  double halfAngles = 0;
  for (const auto& [a, b, c] : part.triangles) {
    const QORMathVector u = mesh.points[a] - point, v = mesh.points[b] - point, w = mesh.points[c] - point;
    const double lu = u.Norm(), lv = v.Norm(), lw = w.Norm();
    halfAngles += std::atan2((u ^ v) * w, lu * lv * lw + (u * v) * lw + (v * w) * lu + (w * u) * lv);
  }
  return std::abs(halfAngles);
}

bool LiesIn(const Mesh& mesh, const Part& inner, const Part& outer) {
  for (int axis = 0; axis < 3; ++axis)
    if (inner.box.GetLow()[axis] <= outer.box.GetLow()[axis] ||
        inner.box.GetHigh()[axis] >= outer.box.GetHigh()[axis])
      return false;
  // Triangles in the surface of the other part tell nothing, and one beyond it that this is no cavity.
  constexpr std::size_t NbSamples = 16;
  bool isInside = false;
  for (std::size_t i = 0; i < NbSamples; ++i) {
    const auto& [a, b, c] = inner.triangles[i * inner.triangles.size() / NbSamples];
    const QORMathPoint& p = mesh.points[a];
    const QORMathPoint center = p + ((mesh.points[b] - p) + (mesh.points[c] - p)) * (1.0 / 3);
    const double angle = GetHalfAngle(mesh, outer, center);
    if (angle < 0.75 * QORPI) return false;
    if (angle > 1.25 * QORPI) isInside = true;
  }
  return isInside;
}

struct Areas {
  double surface = 0, holes = 0;
  bool IsFarFromClosed() const { return holes > 0.1 * surface; }
};

/// For each part that hangs together by points, by the first of these, the area of its triangles and that
/// which its borders enclose.
std::map<int, Areas> MeasureParts(const Mesh& mesh) {
  const Poly::DisjointSets sets = GetConnectedPoints(mesh);
  std::map<int, Areas> parts;
  for (const auto& [a, b, c] : mesh.triangles) {
    const QORMathPoint& p = mesh.points[a];
    parts[sets.Find(a)].surface += ((mesh.points[b] - p) ^ (mesh.points[c] - p)).Norm() / 2;
  }

  // The sum of these products over a border is twice the area that it encloses, as a vector.
  const auto free = GetFreeSides(mesh);
  Poly::DisjointSets borders(static_cast<int>(mesh.points.size()));
  for (const auto& [a, b] : free) borders.Unite(a, b);
  std::map<int, QORMathVector> products;
  for (const auto& [a, b] : free)
    products.try_emplace(borders.Find(a), 0, 0, 0).first->second +=
        (mesh.points[a] - mesh.points[0]) ^ (mesh.points[b] - mesh.points[0]);
  for (const auto& [point, product] : products) parts[sets.Find(point)].holes += product.Norm() / 2;
  return parts;
}

}  // namespace

std::vector<std::array<int, 3>> JoinEqualPoints(Mesh& mesh) {
  std::vector<int> order(mesh.points.size()), joined(order.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](int a, int b) { return Poly::CompareLeftRight(mesh.points[a], mesh.points[b]) < 0; });
  for (std::size_t i = 0; i < order.size(); ++i)
    joined[order[i]] =
        i > 0 && mesh.points[order[i]] == mesh.points[order[i - 1]] ? joined[order[i - 1]] : order[i];
  std::vector<std::array<int, 3>> collapsed;
  for (const auto& corners : std::exchange(mesh.triangles, {})) {
    const int a = joined[corners[0]], b = joined[corners[1]], c = joined[corners[2]];
    (a == b || b == c || c == a ? collapsed : mesh.triangles).push_back({a, b, c});
  }
  return collapsed;
}

std::vector<std::pair<int, int>> GetFreeSides(const Mesh& mesh) { return GetFreeSides(mesh.triangles); }

std::size_t CountFreeSides(const Mesh& mesh) { return GetFreeSides(mesh).size(); }

bool IsClosed(const Mesh& mesh) {
  // A side and its answer cancel each other. Mixed numbers of 64 bits make sure that others do not.
  std::uint64_t sum = 0;
  for (const auto& corners : mesh.triangles)
    for (int i = 0; i < 3; ++i) {
      const int from = corners[i], to = corners[(i + 1) % 3];
      std::uint64_t mixed = static_cast<std::uint64_t>(std::min(from, to)) << 32 | std::max(from, to);
      mixed *= 0x9e3779b97f4a7c15;
      mixed = (mixed ^ mixed >> 32) * 0xd6e8feb86659fd93;
      mixed ^= mixed >> 32;
      sum += from < to ? mixed : to < from ? -mixed : 0;
    }
  return sum == 0;
}

std::vector<Mesh> SplitIntoParts(Mesh mesh) {
  if (!IsClosed(mesh)) JoinEqualPoints(mesh);
  return SplitByPoints(mesh);
}

std::vector<Mesh> SplitByPoints(const Mesh& mesh) {
  const Poly::DisjointSets sets = GetConnectedPoints(mesh);
  std::vector<Mesh> parts;
  std::vector<int> partOf(mesh.points.size(), -1), numbers(mesh.points.size(), -1);
  for (std::array<int, 3> corners : mesh.triangles) {
    int& part = partOf[sets.Find(corners[0])];
    if (part < 0) {
      part = static_cast<int>(parts.size());
      parts.emplace_back().fileName = mesh.fileName;
    }
    std::vector<QORMathPoint>& points = parts[part].points;
    for (int& corner : corners) {
      int& own = numbers[corner];
      if (own < 0) {
        own = static_cast<int>(points.size());
        points.push_back(mesh.points[corner]);
      }
      corner = own;
    }
    parts[part].triangles.push_back(corners);
  }
  return parts;
}

bool IsNearlyClosed(Mesh mesh) {
  if (IsClosed(mesh)) return true;
  JoinEqualPoints(mesh);
  Areas all;
  for (const auto& [point, areas] : MeasureParts(mesh)) {
    all.surface += areas.surface;
    all.holes += areas.holes;
  }
  return !all.IsFarFromClosed();
}

void ChooseSides(Mesh& mesh, const Mesh& before) {
  Poly::DisjointSets pieces = GetPieces(mesh.triangles);
  std::map<int, Part> parts;  // by the first triangle of their sets
  for (int t = 0; t < static_cast<int>(mesh.triangles.size()); ++t) {
    Part& part = parts[pieces.Find(t)];
    part.triangles.push_back(mesh.triangles[t]);
    for (const int point : mesh.triangles[t]) part.box.AddInside(mesh.points[point]);
  }
  // With lids over its holes, an open part tells what lies within, too.
  for (auto& entry : parts) {
    Part& part = entry.second;
    const std::vector<Side> free = GetFreeSides(part.triangles);
    part.isClosed = free.empty();
    AddLids(free, part.triangles);
  }

  std::vector<Corners> given;
  const bool isSingleShell = parts.size() == 1 && parts.begin()->second.isClosed;
  if (!isSingleShell)  // That faces outwards however it came.
    for (const auto& [a, b, c] : before.triangles) given.push_back(GetCorners(before, a, b, c));
  std::sort(given.begin(), given.end());
  const auto wasGiven = [&](int a, int b, int c) {
    return std::binary_search(given.begin(), given.end(), GetCorners(mesh, a, b, c));
  };
  std::vector<Part*> outermostFirst;
  // Triangles that were given, and those that faced otherwise than most around them.
  int nbAll = 0, nbOdd = 0;
  for (auto& entry : parts) {
    Part& part = entry.second;
    for (const auto& [a, b, c] : part.triangles) {
      part.nbKept += wasGiven(a, b, c);
      part.nbTurned += wasGiven(a, c, b);
    }
    nbAll += part.nbKept + part.nbTurned;
    nbOdd += std::min(part.nbKept, part.nbTurned);
    for (const auto& [first, shell] : parts)
      if (part.isClosed && LiesIn(mesh, part, shell)) part.around.push_back(&shell);
    outermostFirst.push_back(&part);
  }
  std::ranges::stable_sort(outermostFirst, {}, [](const Part* part) { return part->around.size(); });
  constexpr double MostOdd = 0.25;  // Midway between all triangles alike and as many of either turn.
  for (Part* const part : outermostFirst)
    part->ChooseSide(FacesInwards(mesh, *part), nbOdd <= MostOdd * nbAll);
  for (int t = 0; t < static_cast<int>(mesh.triangles.size()); ++t)
    if (parts[pieces.Find(t)].isWrong) std::swap(mesh.triangles[t][1], mesh.triangles[t][2]);
}
