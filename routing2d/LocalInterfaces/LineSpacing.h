#pragma once

#include <functional>
#include <vector>

namespace Poly::Routing {

/// A line that may be moved across its direction.
struct SpacedLine {
  double low, high;        ///< between which it may lie; equal for a line that cannot move
  double gapLow, gapHigh;  ///< least distance from these ends where there is room
  double from, to;         ///< what it covers along its direction
  double thickness;
  double position;  ///< where it lies; always within low and high
  int push;         ///< -1: as low as possible, +1: as high as possible, 0: the middle
};

/// Places parallel lines side by side. Each line stands where the tightest row of lines between two walls
/// that it belongs to puts it: rows are spread evenly over their channel, or packed in its middle when they
/// are grouped. Neighbours keep the least distance wherever there is room for it; where there is none, all
/// shrink alike.
class LineSpacing {
 public:
  /// Whether a line has to lie below (-1) or above (+1) another one, 0 when they may share a place; twice as
  /// much where that is firm, so that others give way when the wishes of several lines contradict each other.
  /// The line that starts later comes first.
  using Order = std::function<int(int, int)>;

  LineSpacing(std::vector<SpacedLine>& lines, double distance, bool grouped, Order order);
  /// Puts each line where it likes to lie.
  void Place();
  /// Moves only lines that are too near to something, and those that make room for them.
  void Settle();

 private:
  struct Pair {
    int below, above;
    bool isFirm, isTurned = false;
  };
  /// One row of lines that holds this line away from a wall: it is at least `gaps` gaps from `base`.
  struct Bound {
    double base, gaps;
  };
  using Bounds = std::vector<Bound>;

  void FindPairs();
  void SortLines();
  void Sort();
  bool TurnBlockedPairs();
  void KeepNeighbours();
  int Other(int pair, int line) const { return _pairs[pair].below + _pairs[pair].above - line; }
  double Gap(int below, int above) const;
  void ShareRoom();
  void Spread(bool hasRoom);
  bool IsSqueezed(int line) const;
  bool FixSqueezedRows();
  std::vector<double> FindGoals(int sign) const;
  void Push(const std::vector<double>& goals);

  std::vector<SpacedLine>& _lines;
  double _distance;
  bool _grouped;
  Order _order;
  std::vector<Pair> _pairs;                      ///< lines that lie side by side
  std::vector<int> _sorted;                      ///< every line after all that lie below it
  std::vector<std::vector<int>> _below, _above;  ///< by line, the pairs with its neighbours
  std::vector<double> _result, _gaps;  ///< by line: where its tightest row puts it, and the gap in that row
};

}  // namespace Poly::Routing
