#include "CellTracks.h"

#include <algorithm>

int CellTracks::Cell::Begin(int direction) const {
  int position = 0;
  while (position < static_cast<int>(steps.size()) && steps[position].direction < direction) ++position;
  return position;
}

int CellTracks::Cell::End(int direction) const { return Begin(direction + 1); }

int CellTracks::Cell::Place(int direction, int region) const {
  for (int place = Begin(direction), end = End(direction); place <= end; ++place)
    if (regions[place] == region) return place;
  return -1;
}

const CellTracks::Cell& CellTracks::At(GridCell cell) const {
  static const Cell Empty;
  const auto found = _cells.find(static_cast<long long>(cell[0]) * _rows + cell[1]);
  return found == _cells.end() ? Empty : found->second;
}

int CellTracks::Follow(GridCell cell, int region, int direction) const {
  const Cell& here = At(cell);
  const int place = here.Place(direction, region);
  if (place < 0) return -1;
  cell[AxisOf(direction)] += SignOf(direction);
  // The neighbour lists the same steps, seen from the other side.
  const Cell& there = At(cell);
  return there.regions[there.Begin(Opposite(direction)) + here.End(direction) - place];
}

bool CellTracks::FitsPort(GridCell cell, int place, Port port) const {
  const Cell& here = At(cell);
  const bool rising =
      port.direction == 0 || port.direction == 3;  // counter-clockwise is towards higher coordinates
  for (int k = here.Begin(port.direction), end = here.End(port.direction); k < end; ++k) {
    const Step& other = here.steps[k];
    const bool otherIsLower = (k < place) == rising;
    if (otherIsLower ? other.low > port.high : other.high < port.low) return false;
  }
  return true;
}

int CellTracks::PortPlace(GridCell cell, int region, Port port) const {
  const Cell& here = At(cell);
  for (int place = here.Begin(port.direction), end = here.End(port.direction); place <= end; ++place)
    if (here.regions[place] == region && FitsPort(cell, place, port)) return place;
  return -1;
}

int CellTracks::Add(const std::vector<GridCell>& cells, int region, Port start, Port end, bool endIsAbove) {
  const int firstPassage = _passages;
  int entered = PortPlace(cells.front(), region, start);
  for (std::size_t k = 0; k < cells.size(); ++k) {
    Cell& cell = _cells[static_cast<long long>(cells[k][0]) * _rows + cells[k][1]];
    Step in{0, _passages, false, 0, 0}, out{0, _passages, true, 0, 0};
    const auto towards = [&](GridCell other) {
      const int axis = other[0] != cells[k][0] ? 0 : 1;
      return DirectionOf(axis, other[axis] - cells[k][axis]);
    };
    if (k == 0)
      in = {start.direction, _passages, false, start.low, start.high};
    else
      in.direction = towards(cells[k - 1]);
    if (k + 1 == cells.size())
      out = {end.direction, _passages, true, end.low, end.high};
    else
      out.direction = towards(cells[k + 1]);

    int left = k + 1 < cells.size() ? cell.Place(out.direction, cell.regions[entered])
                                    : PortPlace(cells[k], cell.regions[entered], end);
    if (left < 0) left = cell.Begin(out.direction);
    const int next = cell.End(out.direction) - left;

    // Where both steps go to one place, the list stays sorted by direction.
    const bool rising = out.direction == 0 || out.direction == 3;
    const bool outFirst = left != entered                 ? left < entered
                          : out.direction != in.direction ? out.direction < in.direction
                                                          : endIsAbove != rising;
    cell.steps.insert(cell.steps.begin() + std::max(entered, left), outFirst ? in : out);
    cell.steps.insert(cell.steps.begin() + std::min(entered, left), outFirst ? out : in);
    Renumber(cell);
    _used.Set(cells[k]);
    ++_passages;

    if (k + 1 < cells.size()) entered = At(cells[k + 1]).Begin(Opposite(out.direction)) + next;
  }
  return firstPassage;
}

void CellTracks::Renumber(Cell& cell) {
  cell.regions.assign(1, 0);
  std::vector<std::pair<int, int>> open;  // passages entered so far, with the region outside of them
  int region = 0, count = 1;
  for (const Step& step : cell.steps) {
    const auto opened =
        std::find_if(open.begin(), open.end(), [&](auto& o) { return o.first == step.passage; });
    if (opened == open.end()) {
      open.emplace_back(step.passage, region);
      region = count++;
    } else {
      region = opened->second;
      open.erase(opened);
    }
    cell.regions.push_back(region);
  }
}
