#pragma once

#include <functional>
#include <vector>

namespace Poly::Routing {

/// A line that may be moved across its direction.
struct SpacedLine {
  int row = 0;                 ///< cell across its direction in which its way was found
  int first, last;             ///< cells that it crosses along its direction, without those of boxes
  double low, high;            ///< between which it may lie; equal for a line that cannot move
  double lowLimit, highLimit;  ///< between which ports want it, where there is room
  double from = 0, to = 0;     ///< what it covers along its direction
  double thickness = 0;
  int push = 0;  ///< towards the lower (-) or higher (+) end of its interval; twice as much if both its ends
                 ///< ask for it
  double position = 0;
  double lowGap = 0, highGap = 0;  ///< how far it stays off the ends of its interval, where there is room

  bool IsMovable() const { return low < high; }
};

/// On which side of another line a line has to lie.
struct LineSide {
  int side = 0;         ///< -1 below, +1 above, 0 when they may share a place
  bool isFirm = false;  ///< others give way when the wishes of several lines contradict each other
};

/// Which of the lines along one axis lie side by side, and in which order.
class LineOrder {
 public:
  /// Tells the side of the first line, which is the one that starts later.
  using Compare = std::function<LineSide(int, int)>;
  struct Neighbour {
    int line;
    bool isFirm;
  };

  /// `distance` is what lines want between them; more than 0.
  LineOrder(const std::vector<SpacedLine>& lines, double distance, const Compare& compare);

  /// The distance that two lines want between their middles.
  double Gap(int a, int b) const;
  /// By line, the first line of its set: lines that share cells or lie side by side, and so on.
  const std::vector<int>& Sets() const { return _sets; }
  /// Every line after all that lie below it.
  const std::vector<int>& Sorted() const { return _sorted; }
  /// By line, those that lie side by side with it, below or above.
  const std::vector<std::vector<Neighbour>>& Below() const { return _below; }
  const std::vector<std::vector<Neighbour>>& Above() const { return _above; }

 private:
  struct Pair {
    int below, above;
    bool isFirm;
  };
  LineSide FindSide(int a, int b, const Compare& compare) const;
  std::vector<Pair> FindPairs(const Compare& compare);
  void Sort(const std::vector<Pair>& pairs);

  const std::vector<SpacedLine>& _lines;
  double _distance;
  std::vector<int> _sets, _sorted;
  std::vector<std::vector<Neighbour>> _below, _above;
};

}  // namespace Poly::Routing
