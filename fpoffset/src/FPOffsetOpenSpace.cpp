// Space is divided like an octree. A cube is covered, and of no interest, if the winding numbers at one place
// in it are so high that something is left of them even behind all triangles in the cube that take something
// away. Other cubes are cut into eighths, until few triangles are left in each or it is small enough. For
// each of these *open* cubes one place is kept with its pair of winding numbers: from there it is a short way
// to any other place in the cube.

#include "FPOffsetOpenSpace.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <limits>
#include <numeric>
#include <optional>

#include "PolyForEachRange.h"
#include "QORMathBox.h"
#include "QORPolyTriangleIntersector.h"

namespace Poly::FPOffset {

namespace {

using Triangle = OpenSpace::Triangle;

/// On which sides of the line from `from` along `way` the sides of a triangle pass. They agree if the line
/// runs through it.
std::array<double, 3> GetTurns(const Triangle& corners, const QORMathPoint& from, const QORMathVector& way) {
  const QORMathVector a = corners[0] - from, b = corners[1] - from, c = corners[2] - from;
  return {(a ^ b) * way, (b ^ c) * way, (c ^ a) * way};
}

enum class Passage { Through, Beside, Unclear };

/// Returns how a line runs past a triangle. `noise` is the rounding of the coordinates times the length of
/// the way.
Passage GetPassage(const Triangle& corners, const QORMathPoint& from, const QORMathVector& way,
                   double noise) {
  const auto [least, most] = std::ranges::minmax(GetTurns(corners, from, way));
  double reach = 0;
  for (const QORMathPoint& corner : corners) reach += from.DistanceTo(corner);
  noise *= reach;
  if (least < -noise && most > noise) return Passage::Beside;
  return least > noise || most < -noise ? Passage::Through : Passage::Unclear;
}

bool IsNear(const Triangle& triangle, const QORMathBox& box) {
  for (int k = 0; k < 3; ++k) {
    const auto [low, high] = std::minmax({triangle[0][k], triangle[1][k], triangle[2][k]});
    if (high < box.GetLow()[k] || low > box.GetHigh()[k]) return false;
  }
  return true;
}

// Uneven shares of a cube's sides, as regular bodies have triangles at the others.
const QORMathVector Shares[] = {{0.513, 0.487, 0.529}, {0.271, 0.661, 0.383}, {0.719, 0.317, 0.613}};

}  // namespace

/// Returns the pair at a place in the same cube, unless rounding might decide about it. The triangles are all
/// that come near the cube.
std::optional<OpenSpace::Known> OpenSpace::Walk(const Known& from, const QORMathPoint& to,
                                                std::span<const int> triangles, int excluded) const {
  Known next{to, from.pair};
  const QORMathVector way = to - from.place;
  const double length = way.Norm();
  for (const int number : triangles) {
    const Sheet& sheet = _sheets[number];
    const double before = (from.place - sheet.corners[0]) * sheet.normal,
                 after = (to - sheet.corners[0]) * sheet.normal;
    if (std::min(before, after) > sheet.noise || std::max(before, after) < -sheet.noise || number == excluded)
      continue;
    const Passage passage = GetPassage(sheet.corners, from.place, way, _noise * length);
    if (passage == Passage::Beside) continue;
    if (passage == Passage::Unclear || std::min(std::abs(before), std::abs(after)) <= sheet.noise) return {};
    next.pair = next.pair + sheet.label * (before > 0 ? 1 : -1);
  }
  return next;
}

/// Judges one cube with all its parts.
class OpenSpace::Search {
 public:
  /// A cube with the triangles that come near it.
  struct Task {
    Cube cube;
    Known known;
    std::vector<int> triangles;
  };
  explicit Search(const OpenSpace& owner) : _owner(owner) {}

  /// If `tasks` is given, it gets the parts of the cube that are still to be judged.
  void Run(Task task, double smallest, std::vector<Task>* tasks) {
    _listed = std::move(task.triangles);
    _smallest = smallest;
    _tasks = tasks;
    Judge(task.cube, task.known, 0, 0);
    _listed = {};
  }

  std::vector<OpenCube> open;
  std::vector<int> near;  ///< the triangles near each of them

 private:
  /// Judges a cube near which the triangles come that are listed from `first` on.
  void Judge(const Cube& cube, const Known& known, std::size_t first, int depth) {
    // With none, the cubes along the surface of a hollowed part that grows take more than 4 GB.
    constexpr std::size_t Few = 8;
    constexpr int TaskDepth = 3;  // at most 512 parts, for any number of threads
    const std::size_t end = _listed.size();
    if (StaysCovered(known, first)) return;
    if (end - first <= Few || cube.size < 2 * _smallest) return Open(cube, known, first);
    if (_tasks && depth == TaskDepth) {
      _tasks->push_back({cube, known, {_listed.begin() + first, _listed.end()}});
      return;
    }
    for (int i = 0; i < 8; ++i) {
      const Cube eighth = cube.GetEighth(i);
      const std::optional<Known> next = WalkInto(eighth, known, first);
      for (std::size_t k = first; k < end; ++k)
        if (ComesNear(_owner._sheets[_listed[k]], eighth)) _listed.push_back(_listed[k]);
      next ? Judge(eighth, *next, end, depth + 1) : Open(eighth, next, end);
      _listed.resize(end);
    }
  }

  void Open(const Cube& cube, const std::optional<Known>& known, std::size_t first) {
    const int begin = static_cast<int>(near.size());
    near.insert(near.end(), _listed.begin() + first, _listed.end());
    open.push_back({cube, known, begin, static_cast<int>(near.size())});
  }

  /// Returns true if no way from the known place over these triangles gets to free space.
  bool StaysCovered(const Known& known, std::size_t first) const {
    WindingPair losses;
    for (std::size_t i = first; i < _listed.size(); ++i) {
      const Sheet& sheet = _owner._sheets[_listed[i]];
      const double height = (known.place - sheet.corners[0]) * sheet.normal;
      if (height >= -sheet.noise) losses = losses + GetLosses(sheet.label);
      if (height <= sheet.noise) losses = losses + GetLosses(sheet.label * -1);
    }
    return !HoldsNothing(known.pair + losses);
  }

  std::optional<Known> WalkInto(const Cube& part, const Known& known, std::size_t first) const {
    for (const QORMathVector& shares : Shares)
      if (const auto next = _owner.Walk(known, part.At(shares), std::span(_listed).subspan(first)))
        return next;
    return {};
  }

  /// Returns false if a plane along a side of the cube or of the triangle parts them, or the triangle's own.
  bool ComesNear(const Sheet& sheet, const Cube& cube) const {
    const QORMathPoint middle = cube.At({0.5, 0.5, 0.5});
    const double half = cube.size / 2 + _owner._noise;
    const QORMathVector p[3] = {sheet.corners[0] - middle, sheet.corners[1] - middle,
                                sheet.corners[2] - middle};
    for (int k = 0; k < 3; ++k)
      if (std::min({p[0][k], p[1][k], p[2][k]}) > half || std::max({p[0][k], p[1][k], p[2][k]}) < -half)
        return false;
    const QORMathVector& n = sheet.normal;
    if (std::abs(p[0] * n) > half * (std::abs(n.x) + std::abs(n.y) + std::abs(n.z)) + sheet.noise)
      return false;
    for (int i = 0; i < 3; ++i) {
      const QORMathVector side = p[(i + 1) % 3] - p[i], &opposite = p[(i + 2) % 3];
      for (int k = 0; k < 3; ++k) {
        const int u = (k + 1) % 3, v = (k + 2) % 3;
        const double ofSide = side[u] * p[i][v] - side[v] * p[i][u],
                     ofOpposite = side[u] * opposite[v] - side[v] * opposite[u],
                     reach = half * (std::abs(side[u]) + std::abs(side[v]));
        if (std::min(ofSide, ofOpposite) > reach || std::max(ofSide, ofOpposite) < -reach) return false;
      }
    }
    return true;
  }

  const OpenSpace& _owner;
  double _smallest = 0;
  std::vector<int> _listed;  ///< the triangles near a cube, behind those near the cubes around it
  std::vector<Task>* _tasks = nullptr;
};

OpenSpace::OpenSpace(const BlockMesh& mesh, WindingPair outside, double smallest, ThreadMode mode)
    : _noise(mesh.GetNoise()), _sheets(mesh.triangles.size()), _first(mesh.triangles.size() + 1) {
  QORMathBox box;
  Search::Task all;
  for (int t = 1; t < std::ssize(mesh.triangles); ++t) {
    if (mesh.triangles[t][0] == 0) continue;
    all.triangles.push_back(t);
    _sheets[t].corners = mesh.GetPoints(t);
    for (const QORMathPoint& corner : _sheets[t].corners) box.AddInside(corner);
  }
  if (all.triangles.empty()) return;
  const QORMathVector diagonal = box.GetDiagonal();
  const double size = std::max({diagonal.x, diagonal.y, diagonal.z});
  for (const int t : all.triangles) {
    const auto& [a, b, c] = _sheets[t].corners;
    _sheets[t].normal = (b - a) ^ (c - a);
    _sheets[t].noise = _noise * _sheets[t].normal.Norm() +
                       8 * std::numeric_limits<double>::epsilon() * size * a.DistanceTo(b) * a.DistanceTo(c);
    _sheets[t].label = mesh.labels.Get(t);
  }

  all.cube = {box.GetLow(), size};
  all.known = {box.GetLow() - diagonal, outside};
  smallest = std::max(smallest, _noise);  // where nothing moves, it may be 0

  std::vector<Search::Task> tasks;
  std::deque<Search> searches;
  searches.emplace_back(*this).Run(std::move(all), smallest, &tasks);
  for (std::size_t i = 0; i < tasks.size(); ++i) searches.emplace_back(*this);
  const auto run = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i) searches[1 + i].Run(std::move(tasks[i]), smallest, nullptr);
  };
  ForEachRange(tasks.size(), 1, run, mode);

  for (Search& search : searches) {
    const int shift = static_cast<int>(_near.size());
    for (OpenCube& open : search.open) {
      open.begin += shift, open.end += shift;
      _cubes.push_back(open);
    }
    _near.insert(_near.end(), search.near.begin(), search.near.end());
    search.open = {};
    search.near = {};
  }
  for (const int triangle : _near) ++_first[triangle + 1];
  std::partial_sum(_first.begin(), _first.end(), _first.begin());
  _cubesOf.resize(_near.size());
  std::vector<int> next(_first.begin(), _first.end() - 1);
  for (int i = 0; i < std::ssize(_cubes); ++i)
    for (const int triangle : GetTriangles(i)) _cubesOf[next[triangle]++] = i;
}

std::optional<WindingPair> OpenSpace::GetPairInFront(int cube, int triangle,
                                                     const QORMathPoint& place) const {
  const std::optional<Known>& known = _cubes[cube].known;
  const Sheet& sheet = _sheets[triangle];
  if (!known) return {};
  const double height = (known->place - sheet.corners[0]) * sheet.normal;
  const std::optional<Known> reached = Walk(*known, place, GetTriangles(cube), triangle);
  if (std::abs(height) <= sheet.noise || !reached) return {};
  return height > 0 ? reached->pair : reached->pair + sheet.label * -1;
}

CrossingEstimate EstimateCrossings(const BlockMesh& mesh, ThreadMode mode) {
  constexpr std::size_t NbSamples = 128;
  const std::size_t step = mesh.triangles.size() / NbSamples + 1;
  struct Counts {
    double crossing = 0, touching = 0;
  };
  std::vector<Counts> counts((mesh.triangles.size() + step - 1) / step);
  const auto run = [&](std::size_t begin, std::size_t, unsigned) {
    const Corners& sample = mesh.triangles[begin * step];
    if (sample[0] == 0) return;
    const Triangle corners = mesh.GetPoints(static_cast<int>(begin * step));
    QORMathBox box;
    for (const QORMathPoint& corner : corners) box.AddInside(corner);
    QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    for (const Corners& v : mesh.triangles) {
      if (v[0] == 0) continue;
      const Triangle other{mesh.points[v[0]], mesh.points[v[1]], mesh.points[v[2]]};
      const auto isCorner = [&sample](int vertex) { return std::ranges::count(sample, vertex) > 0; };
      if (!IsNear(other, box) || std::ranges::any_of(v, isCorner)) continue;
      if (intersector.Intersect(corners.data(), other.data()) <= 0) continue;
      int nbPoints;
      const QORPolyIntersectionPoint* const points = intersector.GetIntersectionPoints(nbPoints);
      const bool isCrossing = nbPoints == 2 && (points[0].code & points[1].code) == 0;  // along no side
      ++(isCrossing ? counts[begin].crossing : counts[begin].touching);
    }
  };
  ForEachRange(counts.size(), 1, run, mode);
  const auto getDensity = [&](double Counts::*kind) {
    double sum = 0, squares = 0;
    for (const Counts& one : counts) sum += one.*kind, squares += one.*kind * one.*kind;
    return std::pair(sum, sum == 0 ? 0 : squares / sum);
  };
  const auto [sum, density] = getDensity(&Counts::crossing);
  return {sum * static_cast<double>(step) / 2, density, getDensity(&Counts::touching).second};
}

}  // namespace Poly::FPOffset
