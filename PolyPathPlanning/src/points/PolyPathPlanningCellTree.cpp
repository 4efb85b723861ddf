// Ways through tight openings. A search takes the shortest way that may exist, through cells that are free
// and those that are not yet clear. What is not clear on it is divided, until a way leads through free cells
// only. So small cells arise only where such a way passes close to a wall.
//
// Cells with a wall in them are always divided until they are shut. So a room whose walls leave no gap is
// closed from the beginning, and where a search has come to its end, there is no way.

#include "PolyPathPlanningCellTree.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <queue>

#include "QORPolyPathPlanningPortal.h"

namespace Poly::Planning {

namespace {

/// Openings that are less than this many times as wide as what passes count as shut. Those of 1.2 are
/// promised, and rounding must not lose them.
constexpr double Wide = 1.15;
/// The width of the smallest cubes, in distances. Half their diagonal is half of what an opening is wider
/// than what passes, so those in its middle are free.
constexpr double Smallest = (Wide - 1) / std::numbers::sqrt3;
/// How many times as long a way counts where it is not clear. So no way through free cells is longer than the
/// shortest by more than that, and most are by a hundredth. With 1, the search would try all cells along the
/// walls for a shorter one, which takes several times as long.
constexpr double Doubt = 1.25;
/// How often a search may look at a triangle or at a neighbor of a cell before it gives up: so often that
/// the answer takes about half a minute at most, and the cells less than a gigabyte.
constexpr std::int64_t MostLooks = 100'000'000;
/// A search may look at each triangle so many times in addition. In a fine mesh that closes a room, it takes
/// nearly two hundred until the cells along the walls are shut, and half a kilobyte of memory.
constexpr std::int64_t LooksPerTriangle = 256;

double GetLongestSide(const QORMathBox& box) {
  const QORMathVector extent = box.GetDiagonal();
  return std::max({extent.x, extent.y, extent.z});
}

}  // namespace

bool CellTree::CanDivide(const QORMathBox& space, double distance) {
  constexpr int Most = std::numeric_limits<int>::max() / 2;  // the next power of two is an int, too
  return GetLongestSide(space) <= Most * Smallest * distance;
}

CellTree::CellTree(std::vector<Triangle> walls, double distance, const QORMathBox& space)
    : _walls(std::move(walls)), _distance(distance), _unit(Smallest * distance) {
  int size = 1;
  while (size * _unit < GetLongestSide(space)) size *= 2;
  const QORMathVector half = QORMathVector(1, 1, 1) * (size * _unit / 2);
  _space = QORMathBox(space.GetBoxCenter() - half, space.GetBoxCenter() + half);
  _nearby.resize(_walls.size());
  std::iota(_nearby.begin(), _nearby.end(), 0);
  _cells.push_back({.low = {0, 0, 0}, .size = {size, size, size}, .nearby = {0, GetNbNearby()}});
}

/// Returns what two cells have in common that touch: the portal between them, or the box of a single one.
QORMathBox CellTree::GetCommon(const Cell& a, const Cell& b) const {
  QORMathPoint low, high;
  for (int axis = 0; axis < 3; ++axis) {
    low[axis] = _space.GetLow()[axis] + std::max(a.low[axis], b.low[axis]) * _unit;
    high[axis] =
        _space.GetLow()[axis] + std::min(a.low[axis] + a.size[axis], b.low[axis] + b.size[axis]) * _unit;
  }
  return {low, high};
}

/// Finds out what a cell is, from the triangles that matter to the one that it was cut from.
void CellTree::Judge(Cell& cell) {
  const QORMathBox box = GetCommon(cell, cell);
  const QORMathPoint center = box.GetBoxCenter();
  const QORMathVector half = box.GetDiagonal() * 0.5;
  const unsigned first = GetNbNearby();
  double least = std::numeric_limits<double>::infinity();
  int nearest = 0;
  bool isCrossed = false;
  _nbLooksLeft -= cell.nearby.second - cell.nearby.first;
  for (unsigned i = cell.nearby.first; i < cell.nearby.second; ++i) {
    const int triangle = _nearby[i];
    const QORMathVector away = AwayFrom(triangle, center);
    const double distance = away.Norm();
    // All of the triangle lies behind the plane through its nearest point, across the way to it. So this is
    // how far the cell keeps from the triangle at least, times the distance.
    const double gap = distance * distance - half.x * std::abs(away.x) - half.y * std::abs(away.y) -
                       half.z * std::abs(away.z);
    if (gap > 0 && gap >= _distance * distance) continue;
    isCrossed |= gap <= 0;
    _nearby.push_back(triangle);
    if (distance < least) least = distance, nearest = triangle;
  }
  cell.nearby = {first, GetNbNearby()};
  cell.state = cell.nearby.first == cell.nearby.second ? Free : isCrossed ? Crossed : Unclear;
  if (cell.state != Free) JudgeBeside(nearest, cell);
}

/// Finds out whether a cell is shut, or else how to halve it, from the triangle that is nearest to it.
void CellTree::JudgeBeside(int nearest, Cell& cell) const {
  const QORMathBox box = GetCommon(cell, cell);
  const QORMathVector extent = box.GetDiagonal();
  bool isTight = true;
  QORMathVector change;  // of the distance, about, along each side of the cell
  for (int corner = 0; corner < 8; ++corner) {
    QORMathPoint point;
    for (int axis = 0; axis < 3; ++axis)
      point[axis] = (corner >> axis & 1 ? box.GetHigh() : box.GetLow())[axis];
    const QORMathVector away = AwayFrom(nearest, point);
    const double distance = away.Norm();
    // All that is within a distance of a triangle is convex, so the corners speak for the whole cell.
    isTight &= distance < Wide * _distance;
    if (distance > 0)
      for (int axis = 0; axis < 3; ++axis)
        change[axis] = std::max(change[axis], extent[axis] * std::abs(away[axis]) / distance);
  }
  int steepest = -1;
  for (int axis = 0; axis < 3; ++axis)
    if (cell.size[axis] > 1 && (steepest < 0 || change[axis] > change[steepest])) steepest = axis;
  if (isTight || steepest < 0)
    cell.state = Shut;
  else
    cell.axis = static_cast<signed char>(steepest);
}

void CellTree::Divide(int cell) {
  Cell half{.low = _cells[cell].low, .size = _cells[cell].size, .nearby = _cells[cell].nearby};
  const int axis = _cells[cell].axis;
  half.size[axis] /= 2;
  _cells[cell].children = static_cast<int>(_cells.size());
  _cells.push_back(half);
  half.low[axis] += half.size[axis];
  _cells.push_back(half);
}

/// Returns false for a leaf. One in which there may be a wall is divided before.
bool CellTree::IsDivided(int cell) {
  if (_cells[cell].state == Unknown) Judge(_cells[cell]);
  if (_cells[cell].state == Crossed && !_cells[cell].children) Divide(cell);
  return _cells[cell].children != 0;
}

/// Returns the leaf that holds the point. It is free or shut.
int CellTree::Locate(const QORMathPoint& point) {
  int cell = 0;
  for (;;) {
    if (!IsDivided(cell)) {
      if (_cells[cell].state != Unclear) return cell;
      Divide(cell);
    }
    const int axis = _cells[cell].axis;
    const int place = static_cast<int>((point[axis] - _space.GetLow()[axis]) / _unit);
    cell = _cells[cell].children + (place >= _cells[cell].GetMiddle());
  }
}

/// Calls `visit` with the leaves within another cell that share a piece of a side with this one and may let a
/// way through. `isBeside` tells that the other cell has only a piece of a side in common with this one.
template <class Visit>
void CellTree::ForEachNeighbor(const Cell& cell, int within, bool isBeside, const Visit& visit) {
  if (!IsDivided(within)) {
    if (isBeside && _cells[within].state != Shut) visit(within);
    return;
  }
  const int axis = _cells[within].axis, upper = _cells[within].children + 1;
  const int middle = _cells[upper].low[axis];
  for (const auto& [half, reach] :
       {std::pair(upper - 1, middle - cell.low[axis]), {upper, cell.low[axis] + cell.size[axis] - middle}})
    if (reach > 0 || (reach == 0 && !isBeside)) ForEachNeighbor(cell, half, isBeside || reach == 0, visit);
}

/// The cells that a way might reach from one of them, found one by one, those near a goal first.
class CellTree::Surroundings {
 public:
  Surroundings(CellTree& tree, int cell, const QORMathPoint& goal) : _tree(tree), _goal(goal) { Add(cell); }

  /// Returns the next cell, or -1 after the last.
  int GetNext() {
    if (_open.empty()) return -1;
    const int cell = _open.top().second;
    _open.pop();
    _tree.ForEachNeighbor(Cell(_tree._cells[cell]), 0, false, [&](int neighbor) {
      --_tree._nbLooksLeft;
      Add(neighbor);
    });
    return cell;
  }

 private:
  void Add(int cell) {
    if (_isKnown.size() <= static_cast<std::size_t>(cell)) _isKnown.resize(2 * _tree._cells.size());
    if (_isKnown[cell]) return;
    _isKnown[cell] = true;
    const QORMathBox box = _tree.GetCommon(_tree._cells[cell], _tree._cells[cell]);
    _open.push({-box.GetBoxCenter().DistanceTo(_goal), cell});
  }

  CellTree& _tree;
  QORMathPoint _goal;
  std::vector<bool> _isKnown;                         ///< by cell
  std::priority_queue<std::pair<double, int>> _open;  ///< the distances to the goal are negative
};

/// Returns the records from the first cell to the last, or none.
std::vector<CellTree::Record> CellTree::Search(int first, int last, const QORMathPoint& start,
                                               const QORMathPoint& target) {
  std::vector<Record> records{{first, 0, false, start, 0, 0}};
  _cells[first].record = 0;
  const auto isKnown = [&](int cell) {
    const unsigned record = _cells[cell].record;
    return record < records.size() && records[record].cell == cell;
  };
  std::priority_queue<std::pair<double, unsigned>> open;  // the estimates are negative
  open.push({0, 0});
  // Of two rooms without a way between them, the smaller one is soon explored. So a second search starts from
  // the target, and takes turns with this one until they meet.
  Surroundings behind(*this, last, start);
  bool haveMet = false;
  while (!open.empty() && _nbLooksLeft > 0) {
    if (!haveMet) {
      const int cell = behind.GetNext();
      if (cell < 0) break;
      haveMet = isKnown(cell);
    }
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
    const Cell cellBefore = _cells[before.cell];
    const double weight = cellBefore.state == Unclear ? Doubt : 1;
    ForEachNeighbor(cellBefore, 0, false, [&](int cell) {
      --_nbLooksLeft;
      const bool wasKnown = isKnown(cell);
      const unsigned known = _cells[cell].record;
      if (wasKnown && records[known].isReached) return;
      const QORMathPoint entry = CrossPortal(before.entry, target, GetCommon(cellBefore, _cells[cell]));
      const double length = before.length + weight * before.entry.DistanceTo(entry);
      const Record way{cell, from, false, entry, length, length + entry.DistanceTo(target)};
      if (wasKnown && records[known].estimate <= way.estimate) return;
      if (!wasKnown) _cells[cell].record = static_cast<unsigned>(records.size()), records.push_back(way);
      records[_cells[cell].record] = way;
      open.push({-way.estimate, _cells[cell].record});
    });
  }
  return {};
}

bool CellTree::HasRoomAt(const QORMathPoint& point) { return _cells[Locate(point)].state == Free; }

HRESULT CellTree::FindWay(const QORMathPoint& start, const QORMathPoint& target,
                          QORPolyPathPlanningPath& path) {
  _nbLooksLeft = MostLooks + LooksPerTriangle * static_cast<std::int64_t>(_walls.size());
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
