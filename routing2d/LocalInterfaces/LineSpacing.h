#pragma once

#include "LineOrder.h"

namespace Poly::Routing {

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

  /// The rows of the lines lie between consecutive coordinates of `rows`.
  LineSpacing(std::vector<SpacedLine>& lines, Settings settings, const LineOrder& order,
              const std::vector<double>& rows)
      : _lines(lines), _settings(settings), _order(order), _rows(rows), _below(order.Below()) {}
  void Place();

 private:
  using Neighbour = LineOrder::Neighbour;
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

  bool CanPrecede(int below, int above) const;
  void HeedPairs();
  void LeaveRows();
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

  std::vector<SpacedLine>& _lines;
  Settings _settings;
  const LineOrder& _order;
  const std::vector<double>& _rows;
  std::vector<std::vector<Neighbour>> _below;  ///< by line, those that lie side by side with it and below
  std::vector<std::vector<int>> _layers;       ///< of the set that is being placed
};

}  // namespace Poly::Routing
