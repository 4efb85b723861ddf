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
  const std::size_t last = cells.size() - 1;
  // The place at which the connector enters the cell; in the first one, where it leaves it.
  int entered = At(cells[0]).Begin(Opposite(start.direction)) + At(cells[1]).End(start.direction) -
                PortPlace(cells[1], region, start);
  for (std::size_t k = 0; k <= last; ++k, ++_passages) {
    Cell& cell = _cells[static_cast<long long>(cells[k][0]) * _rows + cells[k][1]];
    const auto towards = [&](GridCell other) {
      const int axis = other[0] != cells[k][0] ? 0 : 1;
      return DirectionOf(axis, other[axis] - cells[k][axis]);
    };
    Step in{0, _passages, false, 0, 0}, out{0, _passages, true, 0, 0};
    if (k > 0) in.direction = towards(cells[k - 1]);
    if (k < last) out.direction = towards(cells[k + 1]);
    if (k == 1) in.low = start.low, in.high = start.high;
    if (k + 1 == last) out.low = end.low, out.high = end.high;

    if (k == 0) {
      cell.steps.insert(cell.steps.begin() + entered, out);
    } else if (k == last) {
      cell.steps.insert(cell.steps.begin() + entered, in);
    } else {
      int left = k + 1 < last ? cell.Place(out.direction, cell.regions[entered])
                              : PortPlace(cells[k], cell.regions[entered], end);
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
    const auto leaving = std::find_if(cell.steps.begin(), cell.steps.end(), [&](const Step& step) {
      return step.passage == _passages && step.leaves;
    });
    entered = At(cells[k + 1]).Begin(Opposite(out.direction)) + cell.End(out.direction) - 1 -
              static_cast<int>(leaving - cell.steps.begin());
  }
  return firstPassage;
}

void CellTracks::Renumber(Cell& cell) {
  cell.regions.assign(1, 0);
  std::vector<std::pair<int, int>> open;  // passages entered so far, with the region outside of them
  int region = 0, count = 1;
  for (const Step& step : cell.steps) {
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
