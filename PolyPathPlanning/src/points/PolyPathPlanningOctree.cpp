// Ways through tight openings. A search takes the shortest way that may exist, through cubes that are free
// and those that are not yet clear. What is not clear on it is divided, until a way leads through free cubes
// only. So small cubes arise only where such a way passes close to a wall.

#include "PolyPathPlanningOctree.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <queue>

#include "QORPolyPathPlanningPortal.h"

namespace Poly::Planning {

namespace {

/// The width of the smallest cubes, in distances. Half their diagonal is half of what an opening is wider
/// than what passes, so those in its middle are free.
constexpr double Smallest = (Octree::Wide - 1) / std::numbers::sqrt3;
/// How many times as long a way counts where it is not clear. So a way through free cubes may be longer by
/// that much; with less, the search would divide all along the walls to spare a few steps.
constexpr double Doubt = 1.25;
/// How often a search may look at a triangle or at a neighbor of a cell: that takes a second or two. Each
/// triangle is looked at a few times before the cells are small enough to leave out most others.
constexpr std::int64_t MostLooks = 12'000'000, LooksPerTriangle = 32;

double GetLongestSide(const QORMathBox& box) {
  const QORMathVector extent = box.GetDiagonal();
  return std::max({extent.x, extent.y, extent.z});
}

}  // namespace

bool Octree::CanDivide(const QORMathBox& space, double distance) {
  constexpr int Most = std::numeric_limits<int>::max() / 2;  // the next power of two is an int, too
  return GetLongestSide(space) <= Most * Smallest * distance;
}

Octree::Octree(std::vector<Triangle> walls, double distance, const QORMathBox& space)
    : _walls(std::move(walls)), _distance(distance), _unit(Smallest * distance) {
  int size = 1;
  while (size * _unit < GetLongestSide(space)) size *= 2;
  const QORMathVector half = QORMathVector(1, 1, 1) * (size * _unit / 2);
  _space = QORMathBox(space.GetBoxCenter() - half, space.GetBoxCenter() + half);
  _nearby.resize(_walls.size());
  std::iota(_nearby.begin(), _nearby.end(), 0);
  _cells.push_back({.low = {0, 0, 0}, .size = size, .nearby = {0, GetNbNearby()}});
}

std::int64_t Octree::GetMostLooks() const {
  return MostLooks + LooksPerTriangle * static_cast<std::int64_t>(_walls.size());
}

bool Octree::IsLarge() const {
  return static_cast<std::int64_t>(_cells.size() + _nearby.size()) > GetMostLooks();
}

/// Returns what two cells have in common that touch: the portal between them, or the box of a single one.
QORMathBox Octree::GetCommon(const Cell& a, const Cell& b) const {
  QORMathPoint low, high;
  for (int axis = 0; axis < 3; ++axis) {
    low[axis] = _space.GetLow()[axis] + std::max(a.low[axis], b.low[axis]) * _unit;
    high[axis] = _space.GetLow()[axis] + std::min(a.low[axis] + a.size, b.low[axis] + b.size) * _unit;
  }
  return {low, high};
}

/// Finds out what a cell is, from the triangles that matter to the one that it was cut from.
void Octree::Judge(Cell& cell) {
  const QORMathBox box = GetCommon(cell, cell);
  const QORMathPoint center = box.GetBoxCenter();
  const double radius = box.GetDiagonal().Norm() / 2;
  const unsigned first = GetNbNearby();
  double least = _distance + radius;
  int nearest = 0;
  constexpr std::array Corners{0, 1, 2, 3, 4, 5, 6, 7};
  _nbLooksLeft -= Corners.size() + cell.nearby.second - cell.nearby.first;
  for (unsigned i = cell.nearby.first; i < cell.nearby.second; ++i) {
    const int triangle = _nearby[i];
    const double distance = DistanceTo(triangle, center);
    if (distance >= _distance + radius) continue;
    _nearby.push_back(triangle);
    if (distance < least) least = distance, nearest = triangle;
  }
  cell.nearby = {first, GetNbNearby()};
  if (cell.nearby.first == cell.nearby.second) {
    cell.state = Free;
    return;
  }
  // All that is within a distance of a triangle is convex, so the corners speak for the whole cube.
  const auto isTight = [&](int corner) {
    QORMathPoint point;
    for (int axis = 0; axis < 3; ++axis)
      point[axis] = (corner >> axis & 1 ? box.GetHigh() : box.GetLow())[axis];
    return DistanceTo(nearest, point) < Wide * _distance;
  };
  cell.state = cell.size == 1 || std::ranges::all_of(Corners, isTight) ? Shut
               : least < radius                                        ? Crossed
                                                                       : Unclear;
}

void Octree::Divide(int cell) {
  const auto [x, y, z] = _cells[cell].low;
  const int half = _cells[cell].size / 2;
  _cells[cell].children = static_cast<int>(_cells.size());
  for (int k = 0; k < 8; ++k)
    _cells.push_back({.low = {x + (k & 1 ? half : 0), y + (k & 2 ? half : 0), z + (k & 4 ? half : 0)},
                      .size = half,
                      .nearby = _cells[cell].nearby});
}

/// Returns false for a leaf. One in which there may be a wall is divided before.
bool Octree::IsDivided(int cell) {
  if (_cells[cell].state == Unknown) Judge(_cells[cell]);
  if (_cells[cell].state == Crossed && !_cells[cell].children) Divide(cell);
  return _cells[cell].children != 0;
}

int Octree::GetChildAt(const Cell& cell, const std::array<int, 3>& place) const {
  int child = cell.children;
  for (int axis = 0; axis < 3; ++axis)
    if (place[axis] >= cell.low[axis] + cell.size / 2) child += 1 << axis;
  return child;
}

/// Returns the leaf that holds the point. It is free or shut.
int Octree::Locate(const QORMathPoint& point) {
  std::array<int, 3> place;
  for (int axis = 0; axis < 3; ++axis)
    place[axis] = static_cast<int>((point[axis] - _space.GetLow()[axis]) / _unit);
  for (int cell = 0;; cell = GetChildAt(_cells[cell], place)) {
    if (IsDivided(cell)) continue;
    if (_cells[cell].state == Free || _cells[cell].state == Shut) return cell;
    Divide(cell);
  }
}

/// Calls `visit` with the leaves that share a piece of a side with a cell and may let a way through.
template <class Visit>
void Octree::ForEachNeighbor(int cell, const Visit& visit) {
  const std::array<int, 3> low = _cells[cell].low;
  const int size = _cells[cell].size;
  for (int axis = 0; axis < 3; ++axis)
    for (const bool isAbove : {false, true}) {
      std::array<int, 3> place = low;
      place[axis] += isAbove ? size : -1;
      if (place[axis] < 0 || place[axis] >= _cells[0].size) continue;
      int beside = 0;
      while (_cells[beside].size > size && IsDivided(beside)) beside = GetChildAt(_cells[beside], place);
      ForEachLeafBeside(beside, axis, isAbove, visit);
    }
}

template <class Visit>
void Octree::ForEachLeafBeside(int cell, int axis, bool isAbove, const Visit& visit) {
  if (!IsDivided(cell)) {
    if (_cells[cell].state != Shut) visit(cell);
    return;
  }
  for (int k = 0; k < 8; ++k)
    if (bool(k >> axis & 1) != isAbove) ForEachLeafBeside(_cells[cell].children + k, axis, isAbove, visit);
}

/// Returns the records from the first cell to the last, or none.
std::vector<Octree::Record> Octree::Search(int first, int last, const QORMathPoint& start,
                                           const QORMathPoint& target) {
  std::vector<Record> records{{first, 0, false, start, 0, 0}};
  _cells[first].record = 0;
  std::priority_queue<std::pair<double, unsigned>> open;  // the estimates are negative
  open.push({0, 0});
  while (!open.empty() && _nbLooksLeft > 0) {
    const unsigned from = open.top().second;
    open.pop();
    if (std::exchange(records[from].isReached, true)) continue;
    if (records[from].cell == last) {
      std::vector<Record> way;
      for (unsigned record = from; record != 0; record = records[record].predecessor)
        way.push_back(records[record]);
      way.push_back(records[0]);
      std::reverse(way.begin(), way.end());
      return way;
    }
    const Record before = records[from];
    const double weight = _cells[before.cell].state == Unclear ? Doubt : 1;
    ForEachNeighbor(before.cell, [&](int cell) {
      --_nbLooksLeft;
      const unsigned known = _cells[cell].record;
      const bool isKnown = known < records.size() && records[known].cell == cell;
      if (isKnown && records[known].isReached) return;
      const QORMathPoint entry =
          CrossPortal(before.entry, target, GetCommon(_cells[before.cell], _cells[cell]));
      const double length = before.length + weight * before.entry.DistanceTo(entry);
      const Record way{cell, from, false, entry, length, length + entry.DistanceTo(target)};
      if (isKnown && records[known].estimate <= way.estimate) return;
      if (!isKnown) _cells[cell].record = static_cast<unsigned>(records.size()), records.push_back(way);
      records[_cells[cell].record] = way;
      open.push({-way.estimate, _cells[cell].record});
    });
  }
  return {};
}

bool Octree::HasRoomAt(const QORMathPoint& point) { return _cells[Locate(point)].state == Free; }

HRESULT Octree::FindWay(const QORMathPoint& start, const QORMathPoint& target,
                        QORPolyPathPlanningPath& path) {
  _nbLooksLeft = GetMostLooks();
  const int first = Locate(start), last = Locate(target);
  for (;;) {
    const std::vector<Record> way = Search(first, last, start, target);
    if (way.empty()) return _nbLooksLeft > 0 ? S_FALSE : E_OUTOFMEMORY;
    bool isFree = true;
    for (const Record& record : way)
      if (_cells[record.cell].state == Unclear) Divide(record.cell), isFree = false;
    if (!isFree) continue;
    for (std::size_t i = 0; i < way.size(); ++i) {
      const Cell& cell = _cells[way[i].cell];
      if (i > 0) path.Append({GetCommon(_cells[way[i - 1].cell], cell), way[i].entry});
      if (i == 0 || i + 1 < way.size()) path.Append({GetCommon(cell, cell), way[i].entry});
    }
    path.Append({GetCommon(_cells[last], _cells[last]), target});
    return S_OK;
  }
}

}  // namespace Poly::Planning
