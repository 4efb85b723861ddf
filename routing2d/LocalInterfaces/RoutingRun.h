#pragma once

#include <map>

#include "ConnectorSearch.h"
#include "QORPoly2DOrthogonalRouting.h"

namespace Poly::Routing {

class RoutePlacement;

/// One computation of a router that has its grid: finds the ways of all connectors, places their lines, and
/// tells connectors and ports.
class RoutingRun {
 public:
  using Mode = QORPoly2DRouting::ConnectorComputeMode;

  explicit RoutingRun(QORPoly2DOrthogonalRouting& router);
  void Compute(Mode mode);

  /// What the search of the last connector found for this cell; see `ConnectorSearch::LengthAt`.
  double LengthAt(GridCell cell, int track) { return _search.LengthAt(cell, track); }

 private:
  using Port = QORPoly2DOrthogonalRoutingPort;
  struct Task {
    RoutedConnector* connector;  ///< null where only a port keeps its room
    Port *start, *end;
    CellRoute way;
    int route = -1;  ///< in the placement
  };

  /// The points of one side at or near which connectors end, and at how many ports.
  using Points = std::map<double, int>;

  std::pair<Points::const_iterator, Points::const_iterator> FindPoint(const Points& points,
                                                                      const Port& port) const;
  RoutingGrid::Reach ReachOf(const Port& port, int nbLines) const;
  std::vector<PortGate> Gates(const Port& port, bool evenBlocked, int nbLines = 1) const;
  PortGate WithSharedRoom(const PortGate& gate, const Port& port) const;
  void ShareRoom(CellRoute& way, const Task& task) const;
  CellRoute Search(ConnectorSearch& search, const Task& task, CellTracks* tracks) const;
  void TellProgress(std::size_t nbDone) const;

  std::vector<Task> ListConnectors() const;
  std::size_t RouteInOrder(std::vector<Task>& tasks, CellTracks& tracks);
  void RouteIndependently(std::vector<Task>& tasks, std::size_t first);
  std::vector<Task> RouteFreePorts() const;

  void UpdatePort(Port& port, const PortGate& gate, double position) const;
  static void CheckOrder(std::vector<Task>& tasks, const std::vector<std::vector<QORMathPoint2D>>& lines);
  void UpdateConnectors(std::vector<Task>& tasks, const RoutePlacement& placement,
                        std::unique_ptr<const CellTracks> tracks) const;
  void UpdateFreePorts(const std::vector<Task>& stubs, const RoutePlacement& placement) const;

  QORPoly2DOrthogonalRouting& _router;
  Mode _mode = QORPoly2DRouting::GroupedConnectors;
  RoutingGrid& _grid;
  ConnectorSearch _search;
  std::map<std::pair<unsigned, int>, Points> _points;  ///< by box and side
};

}  // namespace Poly::Routing
