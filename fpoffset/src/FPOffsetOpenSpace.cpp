// A cube is covered if the winding numbers at one place in it are so high that they hold something even
// behind all triangles there that take something away. Other cubes are cut into eighths, until few triangles
// are left in each or it is small enough. For each open cube one place with its pair is kept: from there it
// is a short way to any other place in the cube.
#include "FPOffsetOpenSpace.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <limits>
#include <numeric>
#include <optional>

#include "PolyForEachRange.h"
#include "QORMathBox.h"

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

/// Returns true if a side of the first triangle runs through the second one.
bool Pierces(const Triangle& one, const Triangle& other) {
  const QORMathVector normal = (other[1] - other[0]) ^ (other[2] - other[0]);
  for (int k = 0; k < 3; ++k) {
    const QORMathPoint &from = one[k], &to = one[(k + 1) % 3];
    if (((from - other[0]) * normal > 0) == ((to - other[0]) * normal > 0)) continue;
    const auto [least, most] = std::ranges::minmax(GetTurns(other, from, to - from));
    if (least > 0 || most < 0) return true;
  }
  return false;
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

/// Calls `visit` with the change at each triangle that a way meets, and whether its end may lie in that
/// triangle. Returns false as soon as `visit` does, or when the way might pass on either side of something.
template <class Visitor>
bool OpenSpace::ForEachCrossing(const QORMathPoint& from, const QORMathPoint& to,
                                std::span<const int> triangles, const Visitor& visit,
                                std::pair<int, int> excluded) const {
  const QORMathVector way = to - from;
  const double length = way.Norm();
  for (const int number : triangles) {
    const Sheet& sheet = _sheets[number];
    const double before = (from - sheet.corners[0]) * sheet.normal,
                 after = (to - sheet.corners[0]) * sheet.normal;
    if (std::min(before, after) > sheet.noise || std::max(before, after) < -sheet.noise ||
        number == excluded.first || number == excluded.second)
      continue;
    const Passage passage = GetPassage(sheet.corners, from, way, _noise * length);
    if (passage == Passage::Beside) continue;
    if (passage == Passage::Unclear || std::abs(before) <= sheet.noise ||
        !visit(sheet.label * (before > 0 ? 1 : -1), std::abs(after) <= sheet.noise))
      return false;
  }
  return true;
}

/// Returns the pair at a place in the same cube, unless rounding might decide about it. The triangles are all
/// that come near the cube.
std::optional<OpenSpace::Known> OpenSpace::Walk(const Known& from, const QORMathPoint& to,
                                                std::span<const int> triangles) const {
  Known next{to, from.pair};
  const bool isClear = ForEachCrossing(from.place, to, triangles, [&](WindingPair change, bool isAtEnd) {
    next.pair = next.pair + change;
    return !isAtEnd;
  });
  return isClear ? std::optional(next) : std::nullopt;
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
    constexpr std::size_t Few = 8;
    constexpr int TaskDepth = 3;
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
    const double half = cube.size / 2 + 4 * _owner._noise;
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
    : _sheets(mesh.triangles.size()), _first(mesh.triangles.size() + 1) {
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
  for (const QORMathPoint& end : {box.GetLow(), box.GetHigh()})
    for (int k = 0; k < 3; ++k) _noise = std::max(_noise, 1e-12 * std::abs(end[k]));
  for (const int t : all.triangles) {
    const auto& [a, b, c] = _sheets[t].corners;
    _sheets[t].normal = (b - a) ^ (c - a);
    _sheets[t].noise = _noise * _sheets[t].normal.Norm() +
                       8 * std::numeric_limits<double>::epsilon() * size * a.DistanceTo(b) * a.DistanceTo(c);
    _sheets[t].label = mesh.labels.Get(t);
  }

  // A little larger, so that the cubes do not end where regular bodies have their sides.
  all.cube = {box.GetLow() - size * QORMathVector(0.0173, 0.0119, 0.0147), 1.0371 * size};
  all.known = {all.cube.low, outside};
  constexpr double Deepest = 1e-6;  // of the whole
  smallest = std::max(smallest, Deepest * size);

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
    for (const int triangle : GetTriangles(_cubes[i])) _cubesOf[next[triangle]++] = i;
}

/// Calls `judge` with known places in the cube, until it returns true.
template <class Judge>
bool OpenSpace::TryPlaces(const OpenCube& open, const Judge& judge) const {
  if (!open.known) return false;
  if (judge(*open.known)) return true;
  return std::ranges::any_of(Shares, [&](const QORMathVector& shares) {
    const std::optional<Known> other = Walk(*open.known, open.cube.At(shares), GetTriangles(open));
    return other && judge(*other);
  });
}

bool OpenSpace::Crossings::Holds(int other) {
  std::optional<Segment> crossing;
  const std::vector<int>& cubes = _space._cubesOf;
  auto own = cubes.begin() + _space._first[_triangle], its = cubes.begin() + _space._first[other];
  const auto endOfOwn = cubes.begin() + _space._first[_triangle + 1],
             endOfIts = cubes.begin() + _space._first[other + 1];
  while (own != endOfOwn && its != endOfIts) {
    if (*own == *its) {
      if (!crossing) crossing = _space.GetCrossing(_space._sheets[_triangle], _space._sheets[other]);
      if (!crossing || !IsCovered(*crossing, other, *own)) return true;
      ++own, ++its;
    } else {
      ++(*own < *its ? own : its);
    }
  }
  return false;
}

/// Returns where the insides of two triangles cross, or nothing if one of them has a corner in the other's
/// plane.
std::optional<OpenSpace::Segment> OpenSpace::GetCrossing(const Sheet& a, const Sheet& b) const {
  const QORMathVector direction = a.normal ^ b.normal;
  // Where the border of the one meets the plane of the other, in that direction.
  const auto getEnds = [&](const Sheet& sheet, const Sheet& plane) -> std::optional<Segment> {
    double heights[3];
    for (int k = 0; k < 3; ++k) {
      heights[k] = (sheet.corners[k] - plane.corners[0]) * plane.normal;
      if (std::abs(heights[k]) <= plane.noise) heights[k] = 0;
    }
    QORMathPoint ends[3];
    int nbEnds = 0, nbCorners = 0;
    for (int k = 0; k < 3; ++k) {
      const int next = (k + 1) % 3;
      const QORMathPoint &from = sheet.corners[k], &to = sheet.corners[next];
      if (heights[k] == 0)
        ends[nbEnds++] = from, ++nbCorners;
      else if (heights[k] * heights[next] < 0)
        ends[nbEnds++] = from + heights[k] / (heights[k] - heights[next]) * (to - from);
    }
    if (nbEnds != 2 || nbCorners == 2) return {};
    return (ends[1] - ends[0]) * direction > 0 ? Segment{ends[0], ends[1]} : Segment{ends[1], ends[0]};
  };
  const std::optional<Segment> ofA = getEnds(a, b), ofB = getEnds(b, a);
  if (!ofA || !ofB) return {};
  const Segment crossing{(ofB->start - ofA->start) * direction > 0 ? ofB->start : ofA->start,
                         (ofB->end - ofA->end) * direction > 0 ? ofA->end : ofB->end};
  return (crossing.end - crossing.start) * direction > 0 ? std::optional(crossing) : std::nullopt;
}

/// Returns where a triangle crosses the plane just in front of another one, unless it only goes on from a
/// side of that. Neighbours get the same points. The front of the triangle lies on the right of the way from
/// start to end.
std::optional<OpenSpace::Segment> OpenSpace::CutInFrontOf(const Sheet& plane, const Sheet& sheet) const {
  double heights[3];
  int nbShared = 0;
  for (int k = 0; k < 3; ++k) {
    heights[k] = (sheet.corners[k] - plane.corners[0]) * plane.normal;
    if (std::abs(heights[k]) <= plane.noise) heights[k] = 0;
    nbShared += std::ranges::count(plane.corners, sheet.corners[k]) > 0;
  }
  if (nbShared > 1) return {};
  Segment cut;
  int nbEnds = 0;
  for (int k = 0; k < 3; ++k) {
    const int next = (k + 1) % 3;
    if ((heights[k] > 0) == (heights[next] > 0)) continue;
    const int front = heights[k] > 0 ? k : next, back = heights[k] > 0 ? next : k;
    const QORMathPoint &from = sheet.corners[front], &to = sheet.corners[back];
    (front == k ? cut.start : cut.end) =
        heights[back] == 0 ? to : from + heights[front] / (heights[front] - heights[back]) * (to - from);
    ++nbEnds;
  }
  return nbEnds == 2 ? std::optional(cut) : std::nullopt;
}

/// Returns where the triangles near a cube cross the plane.
const std::vector<OpenSpace::Crossings::Cut>& OpenSpace::Crossings::GetCuts(int cube) {
  const auto [found, isNew] = _cuts.try_emplace(cube);
  if (isNew)
    for (const int number : _space.GetTriangles(_space._cubes[cube]))
      if (number != _triangle)
        if (const auto segment = _space.CutInFrontOf(_space._sheets[_triangle], _space._sheets[number]))
          found->second.push_back({*segment, number});
  return found->second;
}

/// Returns true if the solid or a block holds all beside a crossing, as far as that lies in an open cube.
/// From a known place a way leads to the crossing, and along it to both ends.
bool OpenSpace::Crossings::IsCovered(const Segment& crossing, int other, int cube) {
  const OpenCube& open = _space._cubes[cube];
  const QORMathVector along = crossing.end - crossing.start;
  const double length = along.Norm(), margin = 4 * _space._noise, noise = _space._noise / length;
  double low = 0, high = 1;
  for (int k = 0; k < 3; ++k) {
    const double from = open.cube.low[k] - margin - crossing.start[k],
                 to = from + open.cube.size + 2 * margin;
    if (along[k] == 0) continue;
    low = std::max(low, (along[k] > 0 ? from : to) / along[k]);
    high = std::min(high, (along[k] > 0 ? to : from) / along[k]);
  }
  if (length <= margin) return false;
  if ((high - low) * length <= margin) return true;  // what only cuts a corner off is judged beside it

  const double share = low + 0.47 * (high - low);  // not in the middle, where others cross regular bodies
  const QORMathPoint place = crossing.start + share * along;
  const Sheet &a = _space._sheets[_triangle], &b = _space._sheets[other];
  std::array<WindingPair, 4> around;  // the pairs beside the place
  const bool isKnown = _space.TryPlaces(open, [&](const Known& start) {
    const double ofA = (start.place - a.corners[0]) * a.normal, ofB = (start.place - b.corners[0]) * b.normal;
    if (std::abs(ofA) <= a.noise || std::abs(ofB) <= b.noise) return false;
    WindingPair pair = start.pair;
    const auto add = [&](WindingPair change, bool isAtEnd) {
      pair = pair + (isAtEnd ? GetLosses(change) : change);
      return true;
    };
    if (!_space.ForEachCrossing(start.place, place, _space.GetTriangles(open), add, {_triangle, other}))
      return false;
    const WindingPair behindA = a.label * (ofA > 0 ? 1 : -1), behindB = b.label * (ofB > 0 ? 1 : -1);
    around = {pair, pair + behindA, pair + behindB, pair + behindA + behindB};
    return true;
  });
  const auto isFree = [&](WindingPair change) {
    return std::ranges::any_of(around, [&](WindingPair pair) { return HoldsNothing(pair + change); });
  };
  if (!isKnown || isFree({})) return false;

  for (std::vector<Event>& ofWay : _events) ofWay.clear();
  WindingPair losses, allLosses;
  const QORMathVector left = a.normal ^ along;
  const double square = length * length, flat = _space._noise * left.Norm();
  for (const auto& [cut, number] : GetCuts(cube)) {
    const QORMathVector toStart = cut.start - crossing.start, toEnd = cut.end - crossing.start;
    const double ofStart = toStart * left, ofEnd = toEnd * left;
    if (std::max(std::abs(ofStart), std::abs(ofEnd)) <= flat && number != other) {
      // On the same line, it may lie on either side all the way.
      const WindingPair label = _space._sheets[number].label;
      if (std::max(toStart * along, toEnd * along) > low * square &&
          std::min(toStart * along, toEnd * along) < high * square)
        losses = losses + GetLosses(label) + GetLosses(label * -1);
      continue;
    }
    if ((ofStart >= 0) == (ofEnd >= 0) || number == other) continue;
    const double t = (toStart + ofStart / (ofStart - ofEnd) * (toEnd - toStart)) * along / square;
    if (t < low - noise || t > high + noise) continue;
    const bool isAhead = t > share;
    const WindingPair change = _space._sheets[number].label * ((ofStart >= 0) == isAhead ? 1 : -1);
    const WindingPair lost = GetLosses(change);
    // What it takes away goes a little early, and what it adds comes a little late.
    _events[isAhead].push_back({std::abs(t - share) - noise, lost});
    _events[isAhead].push_back({std::abs(t - share) + noise, change + lost * -1});
    allLosses = allLosses + lost;
  }
  if (isFree(losses)) return false;
  if (!isFree(losses + allLosses)) return true;
  return std::ranges::none_of(_events, [&](std::vector<Event>& ofWay) {
    std::ranges::sort(ofWay, {}, &Event::way);
    WindingPair sum = losses;
    return std::ranges::any_of(ofWay, [&](const Event& event) { return isFree(sum = sum + event.change); });
  });
}

CrossingEstimate EstimateCrossings(const BlockMesh& mesh, ThreadMode mode) {
  constexpr std::size_t NbSamples = 128;
  const std::size_t step = mesh.triangles.size() / NbSamples + 1;
  std::vector<double> counts((mesh.triangles.size() + step - 1) / step);
  const auto run = [&](std::size_t begin, std::size_t, unsigned) {
    const Corners& sample = mesh.triangles[begin * step];
    if (sample[0] == 0) return;
    const Triangle corners = mesh.GetPoints(static_cast<int>(begin * step));
    QORMathBox box;
    for (const QORMathPoint& corner : corners) box.AddInside(corner);
    for (const Corners& v : mesh.triangles) {
      if (v[0] == 0) continue;
      const Triangle other{mesh.points[v[0]], mesh.points[v[1]], mesh.points[v[2]]};
      counts[begin] += IsNear(other, box) && (Pierces(corners, other) || Pierces(other, corners));
    }
  };
  ForEachRange(counts.size(), 1, run, mode);
  double sum = 0, squares = 0;
  for (const double count : counts) sum += count, squares += count * count;
  if (sum == 0) return {};
  return {sum * static_cast<double>(step) / 2, squares / sum};
}

}  // namespace Poly::FPOffset
