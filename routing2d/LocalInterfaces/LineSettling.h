#pragma once

#include "LineOrder.h"

namespace Poly::Routing {

/// Moves lines that are too near to something, and those that make room for them.
///
/// Each line can lie as low as the lines and walls below it let it, with all distances between them, and as
/// high as those above. Where the first of these bounds lies above the second one, there is no room for all
/// distances; then those in the tightest place shrink by the same factor until the bounds meet. The lines in
/// that place are held there, and the others look again at what is left to them.
class LineSettling {
 public:
  LineSettling(std::vector<SpacedLine>& lines, const LineOrder& order);
  void Run();

 private:
  /// A bound for a line: a wall or a line that is held, and the sum of the distances from there.
  struct Bound {
    double start, distances;
    double At(double share) const { return start + share * distances; }
  };
  /// Lines without room that depend on each other.
  struct TightPlace {
    double share = 1;  ///< of all distances
    int worst = -1;    ///< the line whose bounds miss each other by most
    double excess = 0;
  };

  void FindBounds(const std::vector<int>& lines);
  double Excess(int line) const;
  std::vector<int> FindTightPlaces();
  void ShareRoom(const std::vector<int>& lines);
  void HeedPorts();

  std::vector<SpacedLine>& _lines;
  const LineOrder& _order;
  std::vector<bool> _isHeld;
  std::vector<Bound> _lowest, _highest;
  std::vector<TightPlace> _places;
  std::vector<int> _place;  ///< by line, -1 for those that do not count now
};

}  // namespace Poly::Routing
