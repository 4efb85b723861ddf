#pragma once

#include <algorithm>
#include <limits>
#include <unordered_map>

#include "CellRoute.h"

namespace Poly::Routing {

/// Keeps the connectors that share a grid cell side by side in one order, so that none crosses another.
///
/// Around each cell the steps of the connectors to its neighbours are listed counter-clockwise. The
/// connectors divide the cell into regions; two places between steps belong to one region, and have its
/// number, when no connector separates them. Region 0 holds the place before the first and after the last
/// step.
///
/// An order must also be possible in coordinates. Ports hold their lines, these hold the lines beside them,
/// and so on: each line has a range that tells where all this lets it lie.
class CellTracks {
 public:
  /// Between which coordinates a line can lie; a single one where a fixed port holds it.
  struct Range {
    double low = -std::numeric_limits<double>::infinity(), high = std::numeric_limits<double>::infinity();
    bool IsPoint() const { return low >= high; }
    bool IsEmpty() const { return low > high; }
    bool Contains(Range other) const { return low <= other.low && other.high <= high; }
    Range Common(Range other) const { return {std::max(low, other.low), std::min(high, other.high)}; }
    /// Only lines that are held at the same point may lie on each other.
    bool CanLieBelow(Range other) const {
      return low < other.high || (low == other.high && IsPoint() && other.IsPoint());
    }
  };
  struct RouteStep {
    int direction;  ///< in which the neighbour lies
    int passage;    ///< one number for the two steps by which a connector enters and leaves the cell
    bool leaves;    ///< the connector runs in this direction, and not back
    int track;      ///< one number for all steps of a straight line
  };
  struct RoutingCell {
    std::vector<RouteStep> steps;
    std::vector<int> regions{0};     ///< of the place before each step, and after the last one
    bool hasEnd = false;             ///< a connector starts or ends here
    int Begin(int direction) const;  ///< position of the first step in this direction, or where it would be
    int End(int direction) const;
  };

  explicit CellTracks(GridLines lines) : _lines(std::move(lines)), _used(_lines.Cells(0), _lines.Cells(1)) {}

  const RoutingCell& At(GridCell cell) const;
  Range RangeOf(const RouteStep& step) const { return _tracks[step.track].range; }

  /// A line that leaves a cell; at the ends of a connector, in the direction of the box.
  struct Exit {
    int direction;
    Range range;
  };
  /// Whether a line can use this place without crossing those that are there. If so, its range is narrowed to
  /// what they leave of it; `FindPlace` and `Follow` do the same.
  bool Fits(GridCell cell, int place, Exit& exit) const;
  /// The place by which a line leaves this region of the cell, -1 when there is none.
  int FindPlace(GridCell cell, int region, Exit& exit) const;
  /// Moves a way straight on to the cell with this index, and to the region in which it arrives there. False
  /// when it would have to cross a connector.
  bool Follow(GridCell& cell, int& region, Exit& exit, int to) const;

  /// Adds a connector that starts in this region of the cell in front of its port. Tells it the first of its
  /// passages, which have consecutive numbers, and which way round it goes if it returns to the side from
  /// which it came. False for one that is in its own way: it is left out, but ranges stay narrowed by it.
  bool Add(CellRoute& route, int region, Exit start, Exit end);

 private:
  struct Track {
    Range range;
    std::vector<int> below, above;  ///< the tracks next to it
  };

  long long KeyOf(GridCell cell) const { return static_cast<long long>(cell[0]) * _lines.Cells(1) + cell[1]; }
  static void Renumber(RoutingCell& cell);
  bool Pass(GridCell cell, int entered, RouteStep in, RouteStep out);
  void Link(const RoutingCell& cell, int position);
  void PassOnRange(int track);
  void Remove(const std::vector<GridCell>& cells, int firstPassage);

  GridLines _lines;
  std::vector<Track> _tracks;
  int _passages = 0;
  CellSet _used;  ///< through which connectors run
  std::unordered_map<long long, RoutingCell> _cells;
};

}  // namespace Poly::Routing
