#include "CellTracks.h"

#include <algorithm>

#include "PlanMirror.h"

int CellTracks::RoutingCell::Begin(int direction) const {
  int position = 0;
  while (position < static_cast<int>(steps.size()) && steps[position].direction < direction) ++position;
  return position;
}

int CellTracks::RoutingCell::End(int direction) const { return Begin(direction + 1); }

const CellTracks::RoutingCell& CellTracks::At(GridCell cell) const {
  static const RoutingCell Empty;
  const auto found = _cells.find(KeyOf(cell));
  return found == _cells.end() ? Empty : found->second;
}

CellTracks CellTracks::Mirrored(const PlanMirror& mirror) const {
  CellTracks tracks(_columns, _rows);
  tracks._passages = _passages;
  for (const auto& [key, source] : _cells) {
    const GridCell place = mirror.Of(GridCell{static_cast<int>(key / _rows), static_cast<int>(key % _rows)});
    RoutingCell& cell = tracks._cells[KeyOf(place)] = source;
    for (RouteStep& step : cell.steps) {
      step.direction = mirror.Direction(step.direction);
      if (mirror.Flips(1 - AxisOf(step.direction))) step.range = {-step.range.high, -step.range.low};
    }
    if (mirror.Flips(0) != mirror.Flips(1)) std::reverse(cell.steps.begin(), cell.steps.end());
    std::stable_sort(cell.steps.begin(), cell.steps.end(),
                     [](const RouteStep& a, const RouteStep& b) { return a.direction < b.direction; });
    Renumber(cell);
    tracks._used.Set(place);
  }
  return tracks;
}

bool CellTracks::Fits(GridCell cell, int place, Exit exit) const {
  const RoutingCell& here = At(cell);
  const bool rising =
      exit.direction == 0 || exit.direction == 3;  // counter-clockwise is towards higher coordinates
  for (int k = here.Begin(exit.direction), end = here.End(exit.direction); k < end; ++k) {
    const Range& other = here.steps[k].range;
    const bool otherIsLower = (k < place) == rising;
    if (otherIsLower ? other.low > exit.range.high : other.high < exit.range.low) return false;
  }
  return true;
}

int CellTracks::FindPlace(GridCell cell, int region, Exit exit) const {
  const RoutingCell& here = At(cell);
  for (int place = here.Begin(exit.direction), end = here.End(exit.direction); place <= end; ++place)
    if (here.regions[place] == region && Fits(cell, place, exit)) return place;
  return -1;
}

bool CellTracks::Follow(GridCell& cell, int& region, Exit exit, int to) const {
  const int axis = AxisOf(exit.direction), sign = SignOf(exit.direction);
  int& at = cell[axis];
  while (at != to) {
    const int used = _used.Along(axis).Ahead(cell[1 - axis], at, sign);
    if (used != at && used != at + sign) {
      at = (used - to) * sign > 0 ? to : used - sign;
      continue;
    }
    const int place = FindPlace(cell, region, exit);
    if (place < 0) return false;
    const int offset = At(cell).End(exit.direction) - place;
    at += sign;
    // The neighbour lists the same steps, seen from the other side.
    const RoutingCell& there = At(cell);
    region = there.regions[there.Begin(Opposite(exit.direction)) + offset];
  }
  return true;
}

int CellTracks::Add(const std::vector<GridCell>& cells, int region, Exit start, Exit end, bool endIsAbove) {
  const int firstPassage = _passages;
  const std::size_t last = cells.size() - 1;
  const auto direction = [&](std::size_t from, std::size_t to) {
    const int axis = cells[from][0] != cells[to][0] ? 0 : 1;
    return DirectionOf(axis, cells[to][axis] - cells[from][axis]);
  };
  // A port holds the whole line that leads to it. Between two ports out of line, that is the start's.
  std::size_t startLine = 1, endLine = last;
  while (startLine < last && direction(startLine, startLine + 1) == direction(0, 1)) ++startLine;
  while (startLine < last && direction(endLine - 2, endLine - 1) == direction(last - 1, last)) --endLine;
  const auto rangeBefore = [&](std::size_t k) {
    return k >= endLine ? end.range : k <= startLine ? start.range : Range();
  };
  // The place at which the connector enters the cell; in the first one, where it leaves it.
  int entered = At(cells[0]).Begin(Opposite(start.direction)) + At(cells[1]).End(start.direction) -
                FindPlace(cells[1], region, start);
  for (std::size_t k = 0; k <= last; ++k, ++_passages) {
    RoutingCell& cell = _cells[KeyOf(cells[k])];
    RouteStep in{0, _passages, false, rangeBefore(k)}, out{0, _passages, true, rangeBefore(k + 1)};
    if (k > 0) in.direction = direction(k, k - 1);
    if (k < last) out.direction = direction(k, k + 1);

    if (k == 0) {
      cell.steps.insert(cell.steps.begin() + entered, out);
    } else if (k == last) {
      cell.steps.insert(cell.steps.begin() + entered, in);
    } else {
      int left = FindPlace(cells[k], cell.regions[entered], {out.direction, out.range});
      if (left < 0) left = cell.Begin(out.direction);
      // Where both steps go to one place, the list stays sorted by direction.
      const bool rising = out.direction == 0 || out.direction == 3;
      const bool outFirst = left != entered                 ? left < entered
                            : out.direction != in.direction ? out.direction < in.direction
                                                            : endIsAbove != rising;
      cell.steps.insert(cell.steps.begin() + std::max(entered, left), outFirst ? in : out);
      cell.steps.insert(cell.steps.begin() + std::min(entered, left), outFirst ? out : in);
    }
    Renumber(cell);
    _used.Set(cells[k]);
    if (k == last) continue;

    // The next cell lists the same steps, seen from the other side, but for the one to come.
    const auto leaving = std::find_if(cell.steps.begin(), cell.steps.end(), [&](const RouteStep& step) {
      return step.passage == _passages && step.leaves;
    });
    entered = At(cells[k + 1]).Begin(Opposite(out.direction)) + cell.End(out.direction) - 1 -
              static_cast<int>(leaving - cell.steps.begin());
  }
  return firstPassage;
}

void CellTracks::Renumber(RoutingCell& cell) {
  cell.regions.assign(1, 0);
  std::vector<std::pair<int, int>> open;  // passages entered so far, with the region outside of them
  int region = 0, count = 1;
  for (const RouteStep& step : cell.steps) {
    const auto isSame = [&](const auto& other) { return other.passage == step.passage; };
    const auto opened =
        std::find_if(open.begin(), open.end(), [&](auto& o) { return o.first == step.passage; });
    if (opened != open.end()) {
      region = opened->second;
      open.erase(opened);
    } else if (std::count_if(cell.steps.begin(), cell.steps.end(), isSame) == 2) {
      open.emplace_back(step.passage, region);
      region = count++;
    }  // a connector that ends in the cell does not divide it
    cell.regions.push_back(region);
  }
}
