#include "LineSpacing.h"

#include <algorithm>
#include <limits>

#include "QORAssert.h"

using namespace Poly::Routing;

namespace {

constexpr double Nowhere = std::numeric_limits<double>::infinity();

}  // namespace

void LineSpacing::Place() {
  for (const SpacedLine& line : _lines) QOR_ASSERT(line.low <= line.high);
  HeedPairs();
  LeaveRows();
  std::vector<std::vector<int>> sets(_lines.size());
  for (int line : _order.Sorted()) sets[_order.Sets()[line]].push_back(line);
  for (std::vector<int>& set : sets)
    if (!set.empty()) PlaceSet(std::move(set));
}

/// Returns true if the intervals of two lines let one of them lie below the other. Only lines that cannot
/// move may lie on each other.
bool LineSpacing::CanPrecede(int below, int above) const {
  const SpacedLine &a = _lines[below], &b = _lines[above];
  return a.low < b.high || (a.low == b.high && !a.IsMovable() && !b.IsMovable());
}

// ---- layers

/// No line can lie lower than one below it, nor higher than one above it. Forgets pairs for which the others
/// leave no place, firm ones last.
void LineSpacing::HeedPairs() {
  for (const bool onlyFirm : {true, false}) {
    const auto counts = [&](const Neighbour& below) { return below.isFirm || !onlyFirm; };
    for (int line : _order.Sorted()) {
      std::erase_if(_below[line],
                    [&](const Neighbour& below) { return counts(below) && !CanPrecede(below.line, line); });
      for (const Neighbour& below : _below[line])
        if (counts(below)) _lines[line].low = std::max(_lines[line].low, _lines[below.line].low);
    }
    for (auto line = _order.Sorted().rbegin(); line != _order.Sorted().rend(); ++line)
      for (const Neighbour& below : _below[*line])
        if (counts(below)) _lines[below.line].high = std::min(_lines[below.line].high, _lines[*line].high);
  }
}

/// Layers follow the rows in which the ways were found. A line that others keep out of its row goes to the
/// next one that is left to it: in its own it would leave no place to all lines between. There it stays as
/// near to its own as it can, unless it is pushed away.
void LineSpacing::LeaveRows() {
  for (SpacedLine& line : _lines) {
    if (line.high < _rows[line.row]) {
      line.row =
          static_cast<int>(std::lower_bound(_rows.begin(), _rows.end(), line.high) - _rows.begin()) - 1;
      ++line.push;
    } else if (line.low > _rows[line.row + 1]) {
      line.row = static_cast<int>(std::upper_bound(_rows.begin(), _rows.end(), line.low) - _rows.begin()) - 1;
      --line.push;
    }
  }
}

void LineSpacing::PlaceSet(std::vector<int> set) {
  std::stable_sort(set.begin(), set.end(), [&](int a, int b) { return _lines[a].row < _lines[b].row; });
  _layers.clear();
  std::size_t firstOfRow = 0;
  for (std::size_t k = 0; k < set.size(); ++k) {
    if (k > 0 && _lines[set[k]].row != _lines[set[k - 1]].row) firstOfRow = _layers.size();
    AddToLayers(firstOfRow, set[k]);
  }
  HeedLayers();
  double floor = -Nowhere;  // no run reaches below those before it
  for (std::size_t first = 0; first < _layers.size();) {
    const std::size_t next = PlaceRun(first, floor);
    for (; first < next; ++first)
      for (int line : _layers[first]) {
        SpacedLine& l = _lines[line];
        // Rarely, layers leave nothing to a line between them. `LineSettling` finds its place then.
        l.position = std::min(std::max(l.position, l.low), l.high);
        floor = std::max(floor, l.position);
      }
  }
}

/// Finds the place of a line among the layers of its row, after all lines that lie below it.
void LineSpacing::AddToLayers(std::size_t firstOfRow, int line) {
  const auto isBelow = [&](int other) {
    return std::any_of(_below[line].begin(), _below[line].end(),
                       [&](const Neighbour& below) { return below.line == other; });
  };
  // The layers from `first` to before `last` may lie on either side of the line.
  std::size_t last = firstOfRow;
  while (last < _layers.size() && std::all_of(_layers[last].begin(), _layers[last].end(),
                                              [&](int other) { return CanPrecede(other, line); }))
    ++last;
  std::size_t first = last;
  while (first > firstOfRow &&
         std::all_of(_layers[first - 1].begin(), _layers[first - 1].end(),
                     [&](int other) { return CanPrecede(line, other) && !isBelow(other); }))
    --first;
  // Where nothing else decides, lines that are pushed down lie below the others, and those pushed up above.
  const auto pushOf = [&](std::size_t layer) { return _lines[_layers[layer].front()].push; };
  while (first < last && pushOf(first) < _lines[line].push) ++first;
  if (first < last && pushOf(first) == _lines[line].push)
    _layers[first].push_back(line);
  else
    _layers.insert(_layers.begin() + first, {line});
}

/// No line can lie lower than those of the layers below it, nor higher than those above.
void LineSpacing::HeedLayers() {
  double low = -Nowhere, high = Nowhere;
  for (const auto& layer : _layers)
    for (int line : layer) low = _lines[line].low = std::max(_lines[line].low, low);
  for (auto layer = _layers.rbegin(); layer != _layers.rend(); ++layer)
    for (auto line = layer->rbegin(); line != layer->rend(); ++line)
      high = _lines[*line].high = std::min(_lines[*line].high, high);
}

// ---- runs

/// What the thickest line of a layer needs beyond this gap.
double LineSpacing::Excess(std::size_t layer, double gap) const {
  double excess = 0;
  for (int line : _layers[layer]) excess = std::max(excess, _lines[line].thickness - gap);
  return excess;
}

LineSpacing::Room LineSpacing::FindRoom(const Run& run, double gap) const {
  Room room{run.low, run.high, 0};
  for (std::size_t k = 0; k < run.count; ++k) {
    room.excess += Excess(run.first + k, gap);
    for (int line : _layers[run.first + k]) {
      const SpacedLine& l = _lines[line];
      if (l.lowLimit - l.low > gap) room.low = std::max(room.low, l.lowLimit - (k + 1) * gap);
      if (l.high - l.highLimit > gap) room.high = std::min(room.high, l.highLimit + (run.count - k) * gap);
    }
  }
  // Ports that leave nothing share the place in proportion.
  if (room.low > room.high)
    room.low = room.high =
        room.low + room.Width() * (room.low - run.low) / ((run.high - run.low) - room.Width());
  return room;
}

double LineSpacing::EvenPitch(const Room& room, std::size_t count) const {
  return _settings.grouped ? _settings.lineDistance : (room.Width() - room.excess) / (count + 1);
}

/// Returns a run of one layer, above all that has been placed already.
LineSpacing::Run LineSpacing::Begin(std::size_t layer, double floor) const {
  // The last line of a layer has the highest lower end, and the first one the lowest upper end.
  const SpacedLine &first = _lines[_layers[layer].front()], &last = _lines[_layers[layer].back()];
  const double start = std::max(last.low, floor);
  Run run{layer, 1, start, std::max(start, first.high), 0, 0, 0};
  const double low = std::max(run.low, first.lowLimit), high = std::min(run.high, first.highLimit);
  const double width = run.high - run.low, d = _settings.lineDistance;
  run.pitch = width / 2;
  if (d < width / 2) {
    run.pitch = (high - low) / 2;
    run.share = d <= run.pitch ? 1 : (width - 2 * d) / (width - (high - low));
  }
  run.start = ((run.low + run.high) * (1 - run.share) + (low + high) * run.share) / 2;
  return run;
}

/// Returns a run of these layers at equal distances.
LineSpacing::Run LineSpacing::Spread(std::size_t first, std::size_t count, double low, double high) const {
  const double d = _settings.lineDistance, width = high - low;
  Run run{.first = first,
          .count = count,
          .low = low,
          .high = high,
          .start = 0,
          .pitch = width / (count + 1),
          .share = 0};
  Room room = FindRoom(run, d);
  if (run.pitch > d) {
    const double needed = (count + 1) * d;
    const bool isWide = needed + room.excess <= room.Width();
    run.share = isWide ? 1 : (width - needed) / (width + room.excess - room.Width());
    run.pitch = isWide ? EvenPitch(room, count) : d;
  }
  if (run.share < 1) room = FindRoom(run, run.pitch);

  // From the middle of the first layer to that of each other one, and how far lines reach beyond the ends.
  const double gap = run.share < 1 ? run.pitch : d;
  std::vector<double> middles(count);
  for (std::size_t k = 1; k < count; ++k)
    middles[k] =
        middles[k - 1] + run.pitch + run.share * (Excess(first + k - 1, gap) + Excess(first + k, gap)) / 2;
  const double spread = middles.back();
  double below = 0, above = 0;
  for (std::size_t k = 0; k < count; ++k)
    for (int line : _layers[first + k]) {
      below = std::max(below, _lines[line].thickness / 2 - middles[k]);
      above = std::max(above, _lines[line].thickness / 2 - (spread - middles[k]));
    }
  run.hasRoom = below + spread + above <= room.Width() * run.share + width * (1 - run.share);
  const double center = ((room.low + room.high) * run.share + (low + high) * (1 - run.share)) / 2;
  run.start = center + (below - above - spread - run.share * Excess(first, gap)) / 2;
  if (run.start < low || run.start + spread > high) run.start = (low + high - spread) / 2;
  return run;
}

/// Ends a run below this coordinate if its layers fit there with all that they need.
bool LineSpacing::Close(Run run, double high) {
  const double d = _settings.lineDistance, needed = (run.count + 1) * d;
  run.high = high;
  if (needed >= high - run.low) return false;
  const Room room = FindRoom(run, d);
  if (needed + room.excess > room.Width()) return false;
  run.pitch = EvenPitch(room, run.count);
  run.share = 1;
  run.start = (room.low + room.high - ((run.count - 1) * run.pitch + room.excess)) / 2;
  Put(run);
  for (std::size_t k = run.first; k < run.first + run.count; ++k)
    for (int line : _layers[k]) {
      const SpacedLine& l = _lines[line];
      if (l.push > 0 || l.position - l.thickness / 2 < std::max(l.low, l.lowLimit) ||
          l.position + l.thickness / 2 > std::min(l.high, l.highLimit))
        return false;
    }
  return true;
}

/// Gives the lines of a run their places. Those that are pushed go down one after the other from below, and
/// up from above.
void LineSpacing::Put(const Run& run) {
  const double d = _settings.lineDistance, step = std::min(run.pitch, d);
  const auto half = [&](const SpacedLine& line) { return std::max(0.0, line.thickness - d) / 2; };
  double floor = run.low + step, before = 0;
  for (std::size_t k = 0; k < run.count; ++k) {
    double reached = -Nowhere;
    for (int line : _layers[run.first + k]) {
      SpacedLine& l = _lines[line];
      l.position = run.start + k * run.pitch + run.share * (half(l) + before);
      const double lowest = std::max({floor, l.low + _settings.boxDistance, l.lowLimit}) + half(l);
      if (l.push < 0) l.position = std::min(l.position, lowest);
      reached = std::max(reached, l.position + half(l));
    }
    before += Excess(run.first + k, d);
    floor = reached + step;
  }
  double ceiling = run.high - step;
  for (std::size_t k = run.count; k-- > 0;) {
    double reached = Nowhere;
    for (int line : _layers[run.first + k]) {
      SpacedLine& l = _lines[line];
      const double highest = std::min({ceiling, l.high - _settings.boxDistance, l.highLimit}) - half(l);
      if (l.push > 0) l.position = std::max(l.position, highest);
      reached = std::min(reached, l.position - half(l));
    }
    ceiling = reached - step;
  }
}

/// Places as many layers together as their intervals allow. Returns the first layer after them.
std::size_t LineSpacing::PlaceRun(std::size_t first, double floor) {
  Run run = Begin(first, floor);
  std::size_t next = first + 1;
  for (; next < _layers.size(); ++next) {
    const double low = _lines[_layers[next].back()].low, high = _lines[_layers[next].front()].high;
    if (low > run.high) break;
    if (Close(run, low)) return next;
    const Run longer = Spread(first, run.count + 1, run.low, std::max(run.low, high));
    Put(longer);
    // A line above its interval does not let the layer join. One below its interval begins another run.
    std::size_t cut = next + 1;
    bool isTooHigh = false;
    for (std::size_t k = first; k <= next && cut > next && !isTooHigh; ++k)
      for (int line : _layers[k]) {
        const SpacedLine& l = _lines[line];
        const double half = longer.hasRoom ? l.thickness / 2 : 0;
        isTooHigh = l.position + half > l.high;
        if (!isTooHigh && l.position - half < l.low) cut = k;
        if (isTooHigh || cut == k) break;
      }
    if (isTooHigh || cut == first) break;
    if (cut <= next) {
      run = Spread(first, cut - first, run.low, std::max(run.low, _lines[_layers[cut].back()].low));
      next = cut;
      break;
    }
    run = longer;
  }
  Put(run);
  return next;
}
