#pragma once

#include <functional>
#include <vector>

namespace Poly::Routing {

/// A line that may be moved across its direction.
struct SpacedLine {
  int row;                     ///< cell across its direction in which its way was found
  int first, last;             ///< cells that it crosses along its direction, without those of boxes
  double low, high;            ///< between which it may lie; equal for a line that cannot move
  double lowLimit, highLimit;  ///< between which it should lie, where there is room
  double from, to;             ///< what it covers along its direction
  double thickness;
  int push;  ///< towards the lower (-) or higher (+) end of its interval; twice as much if both its ends ask
             ///< for it
  double position;
};

/// Places parallel lines side by side.
///
/// Lines that share cells form a set. It is cut into layers, one above the other; the lines of one layer have
/// nothing to do with each other. Layers that lie between the same walls form a run: they are spread evenly
/// over their channel, packed in its middle when lines are grouped, and compressed where there is no room.
/// Then lines that ask for it go to an end of their interval, as far as the layers beside theirs let them.
class LineSpacing {
 public:
  struct Settings {
    double lineDistance;  ///< more than 0
    double boxDistance;
    bool grouped;
  };
  /// Whether a line has to lie below (-1) or above (+1) another one, 0 when they may share a place; twice as
  /// much where that is firm, so that others give way when the wishes of several lines contradict each other.
  /// The line that starts later comes first.
  using Order = std::function<int(int, int)>;

  LineSpacing(std::vector<SpacedLine>& lines, Settings settings, Order order)
      : _lines(lines), _settings(settings), _order(std::move(order)) {}
  void Place();
  /// Moves only lines that are too near to something, and those that make room for them.
  void Settle();

 private:
  struct Pair {
    int below, above;
    bool isFirm;
  };
  struct Neighbour {
    int line;
    bool isFirm;
  };
  /// Consecutive layers of a set, between two coordinates.
  struct Run {
    std::size_t first, count;
    double low, high;
    double start, pitch;   ///< place of the first layer, and distance from each layer to the next one
    double share;          ///< of what thick lines and ports need, as far as there is room for it
    bool hasRoom = false;  ///< for the thickness of its lines
  };
  /// What ports leave of the room between two coordinates, and what thick lines need of it.
  struct Room {
    double low, high, excess;
    double Width() const { return high - low; }
  };

  int FindSide(int a, int b) const;
  double Gap(int below, int above) const;
  bool CanPrecede(int below, int above) const;
  void FindPairs();
  void Sort();

  void HeedPairs();
  void PlaceSet(std::vector<int> set);
  void AddToLayers(std::size_t firstOfRow, int line);
  void HeedLayers();

  double Excess(std::size_t layer, double gap) const;
  Room FindRoom(const Run& run, double gap) const;
  double EvenPitch(const Room& room, std::size_t count) const;
  Run Begin(std::size_t layer, double floor) const;
  Run Spread(std::size_t first, std::size_t count, double low, double high) const;
  bool Close(Run run, double high);
  void Put(const Run& run);
  std::size_t PlaceRun(std::size_t first, double floor);

  void HoldApart(const std::vector<bool>& isHeld);

  std::vector<SpacedLine>& _lines;
  Settings _settings;
  Order _order;
  std::vector<Pair> _pairs;                    ///< lines that lie side by side
  std::vector<int> _sets;                      ///< by line, the first line of its set
  std::vector<int> _sorted;                    ///< every line after all that lie below it
  std::vector<std::vector<Neighbour>> _below;  ///< by line, those that lie side by side with it and below
  std::vector<std::vector<int>> _layers;       ///< of the set that is being placed
};

}  // namespace Poly::Routing
