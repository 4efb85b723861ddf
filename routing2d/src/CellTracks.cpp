#include "CellTracks.h"

#include <algorithm>

using namespace Poly::Routing;

namespace {

/// Whether counter-clockwise is towards higher coordinates on this side of a cell.
bool IsRising(int direction) { return direction == 0 || direction == 3; }

}  // namespace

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

bool CellTracks::Fits(GridCell cell, int place, Exit& exit) const {
  const int across = 1 - AxisOf(exit.direction);
  const double low = _lines.at[across][cell[across]], high = _lines.at[across][cell[across] + 1];
  Range range = exit.range;
  if (!range.IsPoint()) range = {std::clamp(range.low, low, high), std::clamp(range.high, low, high)};
  // The two next to the place know of those beyond them.
  const RoutingCell& here = At(cell);
  for (int k : {place - 1, place}) {
    if (k < 0 || k == static_cast<int>(here.steps.size()) || here.steps[k].direction != exit.direction)
      continue;
    const Range other = RangeOf(here.steps[k]);
    if ((k < place) == IsRising(exit.direction)) {
      if (!other.CanLieBelow(range)) return false;
      range.low = std::max(range.low, other.low);
    } else {
      if (!range.CanLieBelow(other)) return false;
      range.high = std::min(range.high, other.high);
    }
  }
  exit.range = range;
  return true;
}

int CellTracks::FindPlace(GridCell cell, int region, Exit& exit) const {
  const RoutingCell& here = At(cell);
  for (int place = here.Begin(exit.direction), end = here.End(exit.direction); place <= end; ++place)
    if (here.regions[place] == region && Fits(cell, place, exit)) return place;
  return -1;
}

bool CellTracks::Follow(GridCell& cell, int& region, Exit& exit, int to) const {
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

bool CellTracks::Add(CellRoute& route, int region, Exit start, Exit end) {
  const std::vector<GridCell> cells = route.Cells();
  const int firstPassage = _passages;
  const std::size_t last = cells.size() - 1;
  const auto direction = [&](std::size_t from, std::size_t to) {
    const int axis = cells[from][0] != cells[to][0] ? 0 : 1;
    return DirectionOf(axis, cells[to][axis] - cells[from][axis]);
  };
  // A port holds the whole line that leads to it.
  std::size_t endLine = last;
  while (endLine > 1 && direction(endLine - 2, endLine - 1) == direction(last - 1, last) &&
         !route.StepsAsideIn(cells[endLine - 1]))
    --endLine;
  // The place at which the connector enters the cell; in the first one, where it leaves it.
  int entered = At(cells[0]).Begin(Opposite(start.direction)) + At(cells[1]).End(start.direction) -
                FindPlace(cells[1], region, start);
  int track = static_cast<int>(_tracks.size());
  _tracks.push_back({start.range, {}, {}});
  for (std::size_t k = 0; k <= last; ++k, ++_passages) {
    RoutingCell& cell = _cells[KeyOf(cells[k])];
    RouteStep in{0, _passages, false, track}, out{0, _passages, true, track};
    if (k > 0) in.direction = direction(k, k - 1);
    if (k < last) out.direction = direction(k, k + 1);

    if (k == 0 || k == last) {
      cell.steps.insert(cell.steps.begin() + entered, k == 0 ? out : in);
    } else {
      if (out.direction != Opposite(in.direction) || route.StepsAsideIn(cells[k])) {
        out.track = ++track;
        _tracks.push_back({k + 1 == endLine ? end.range : Range(), {}, {}});
      }
      if (!Pass(cells[k], entered, in, out)) {
        Remove(cells, firstPassage);
        return false;
      }
    }
    Renumber(cell);
    _used.Set(cells[k]);
    if (k == last) continue;

    const auto leaving = std::find_if(cell.steps.begin(), cell.steps.end(), [&](const RouteStep& step) {
      return step.passage == _passages && step.leaves;
    });
    const int position = static_cast<int>(leaving - cell.steps.begin());
    Link(cell, position);
    if (k > 0 && in.direction == out.direction) {
      const bool isAbove = (position > entered) == IsRising(out.direction);
      route.lines[1].direction = DirectionOf(1 - AxisOf(out.direction), isAbove ? 1 : -1);
    }
    // The next cell lists the same steps, seen from the other side, but for the one to come.
    entered = At(cells[k + 1]).Begin(Opposite(out.direction)) + cell.End(out.direction) - 1 - position;
  }
  route.passage = firstPassage;
  return true;
}

/// Lists the two steps of a connector that enters the cell at this place. False when it cannot leave.
bool CellTracks::Pass(GridCell cell, int entered, RouteStep in, RouteStep out) {
  RoutingCell& here = _cells[KeyOf(cell)];
  Exit exit{out.direction, RangeOf(out)};
  const int left = FindPlace(cell, here.regions[entered], exit);
  if (left < 0) return false;
  _tracks[out.track].range = exit.range;
  // Where both steps go to one place, the list stays sorted by direction, and else as their ranges lie.
  const bool isAbove = exit.range.low + exit.range.high >= RangeOf(in).low + RangeOf(in).high;
  const bool outFirst = left != entered                 ? left < entered
                        : out.direction != in.direction ? out.direction < in.direction
                                                        : isAbove != IsRising(out.direction);
  here.steps.insert(here.steps.begin() + std::max(entered, left), outFirst ? in : out);
  here.steps.insert(here.steps.begin() + std::min(entered, left), outFirst ? out : in);
  return true;
}

/// Ties the track of a new step to those next to it.
void CellTracks::Link(const RoutingCell& cell, int position) {
  const RouteStep& step = cell.steps[position];
  for (int k : {position - 1, position + 1}) {
    if (k < cell.Begin(step.direction) || k >= cell.End(step.direction)) continue;
    int below = cell.steps[k].track, above = step.track;
    if ((k < position) != IsRising(step.direction)) std::swap(below, above);
    if (std::ranges::count(_tracks[below].above, above)) continue;
    _tracks[below].above.push_back(above);
    _tracks[above].below.push_back(below);
    PassOnRange(cell.steps[k].track);
  }
  PassOnRange(step.track);
}

/// Narrows the ranges of all tracks beside one whose range has changed, and so on from there: none can lie
/// lower than one below it can, nor higher than one above it.
void CellTracks::PassOnRange(int track) {
  for (std::vector<int> changed{track}; !changed.empty();) {
    const Track& from = _tracks[changed.back()];
    changed.pop_back();
    for (int other : from.above)
      if (double& low = _tracks[other].range.low; low < from.range.low)
        low = from.range.low, changed.push_back(other);
    for (int other : from.below)
      if (double& high = _tracks[other].range.high; high > from.range.high)
        high = from.range.high, changed.push_back(other);
  }
}

void CellTracks::Remove(const std::vector<GridCell>& cells, int firstPassage) {
  for (GridCell place : cells) {
    RoutingCell& cell = _cells[KeyOf(place)];
    std::erase_if(cell.steps, [&](const RouteStep& step) { return step.passage >= firstPassage; });
    Renumber(cell);
  }
}

void CellTracks::Renumber(RoutingCell& cell) {
  cell.regions.assign(1, 0);
  cell.hasEnd = false;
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
    } else {
      cell.hasEnd = true;  // this connector does not divide the cell
    }
    cell.regions.push_back(region);
  }
}
