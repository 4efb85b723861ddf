#include "RoutingRun.h"

#include <algorithm>

#include "DrawnSegments.h"
#include "PolyForEachRange.h"
#include "PortJogs.h"
#include "QORAssert.h"
#include "QORZULProgressBar.h"
#include "RoutePlacement.h"
#include "RoutedConnector.h"

using namespace Poly::Routing;

RoutingRun::RoutingRun(QORPoly2DOrthogonalRouting& router)
    : _router(router), _grid(*router._grid), _search(_grid) {
  _grid.FindBends();
  for (const auto& [id, port] : _router._ports) {
    if (port->GetBehavior() == QORPoly2DRouting::Free || !_router.CountConnections(id)) continue;
    Points& points = _points[{port->GetBoxId(), port->GetBoxSide()}];
    const auto [here, after] = FindPoint(points, *port);
    ++(here == after ? points[port->GetPoint()] : points.at(here->first));
  }
}

void RoutingRun::Compute(Mode mode) {
  _mode = mode;
  for (const auto& [id, port] : _router._ports) port->ForgetComputed();
  for (const auto& [id, connector] : _router._connectors) connector->Draw({}, {}, nullptr);
  auto tracks =
      mode == QORPoly2DRouting::GroupedConnectors ? std::make_unique<CellTracks>(*_grid.Lines()) : nullptr;

  TellProgress(0);
  std::vector<Task> tasks = ListConnectors();
  RouteIndependently(tasks, tracks ? RouteInOrder(tasks, *tracks) : 0);
  std::erase_if(tasks, [](const Task& task) { return task.way.lines.empty(); });
  std::vector<Task> stubs = RouteFreePorts();

  RoutePlacement placement(
      _grid, tracks.get(),
      {mode, _router._connectorDistance, _router._boxDistance, _router._groupedTogether != 0});
  for (std::vector<Task>* list : {&tasks, &stubs})
    for (Task& task : *list)
      task.route = placement.Add({task.way, task.start->GetWidth(), task.start->GetHeight(),
                                  task.end->GetWidth(), task.end->GetHeight()});
  placement.Run();

  UpdateConnectors(tasks, placement, std::move(tracks));
  UpdateFreePorts(stubs, placement);
}

void RoutingRun::TellProgress(std::size_t nbDone) const {
  if (_router._progressBar)
    _router._progressBar->SetProgress(100.0 * (nbDone + 1) / (_router._connectors.size() + 1), 100, 0,
                                      nullptr);
}

// ---- ways

/// Returns the entry that equals the point of a port but for the tolerance, and the next one; twice the next
/// one if there is none.
std::pair<RoutingRun::Points::const_iterator, RoutingRun::Points::const_iterator> RoutingRun::FindPoint(
    const Points& points, const Port& port) const {
  const QORPoly2DOrthogonalRoutingBox* box = _router.FindBox(port.GetBoxId());
  const QORMathBox2D geometry = box ? box->GetGeometry() : QORMathBox2D();
  const bool isUpright =
      port.GetBoxSide() == QORPoly2DRouting::Left || port.GetBoxSide() == QORPoly2DRouting::Right;
  const double length = isUpright ? geometry.ymax - geometry.ymin : geometry.xmax - geometry.xmin;
  const double slack = _router._tolerance < length ? _router._tolerance / length : 1;
  return {points.lower_bound(port.GetPoint() - slack), points.upper_bound(port.GetPoint() + slack)};
}

/// How far from its point a port reaches that has room for so many lines there. Preferred ports that are near
/// to each other keep their order: each reaches halfway to the next one.
RoutingGrid::Reach RoutingRun::ReachOf(const Port& port, int nbLines) const {
  RoutingGrid::Reach reach{_router._connectorDistance * nbLines / 2 + _router._tolerance};
  const auto side = _points.find({port.GetBoxId(), port.GetBoxSide()});
  if (side == _points.end()) return reach;
  const Points& points = side->second;
  const double point = port.GetPoint();
  const auto [here, after] = FindPoint(points, port);
  if (here != points.begin()) reach.first = (std::prev(here)->first + point) / 2;
  if (after != points.end()) reach.last = (point + after->first) / 2;
  return reach;
}

std::vector<PortGate> RoutingRun::Gates(const Port& port, bool evenBlocked, int nbLines) const {
  const QORPoly2DOrthogonalRoutingBox* box = _router.FindBox(port.GetBoxId());
  if (!box) return {};
  return _grid.Gates(port, RoutingGrid::Box::Of(*box), ReachOf(port, nbLines), evenBlocked);
}

PortGate RoutingRun::WithSharedRoom(const PortGate& gate, const Port& port) const {
  if (!gate.preferred) return gate;
  const int nbLines = FindPoint(_points.at({port.GetBoxId(), port.GetBoxSide()}), port).first->second;
  for (const PortGate& wide : Gates(port, false, nbLines))
    if (wide.out == gate.out && wide.first <= gate.first && gate.last <= wide.last) return wide;
  return gate;
}

/// Preferred ports at one point share the room around it. The search does not know of that: it would take all
/// of it for a straight line, which the other connectors then have to cross.
void RoutingRun::ShareRoom(CellRoute& way, const Task& task) const {
  const auto [low, high] =
      way.start.low < way.end.low ? std::pair(&way.start, &way.end) : std::pair(&way.end, &way.start);
  const double lowEnd = low->high, highEnd = high->low;
  way.start = WithSharedRoom(way.start, *task.start);
  way.end = WithSharedRoom(way.end, *task.end);
  // A step from one port to the other keeps its direction.
  if (way.lines.size() != 3 || lowEnd > highEnd) return;
  const double middle = (lowEnd + highEnd) / 2;
  low->high = std::min(low->high, middle);
  high->low = std::max(high->low, middle);
}

CellRoute RoutingRun::Search(ConnectorSearch& search, const Task& task, CellTracks* tracks) const {
  const bool throughBoxes = _mode == QORPoly2DRouting::CrossBoxes;
  const bool keepsDistance = _mode >= QORPoly2DRouting::SpacedConnectors;
  CellRoute way = search.Run(Gates(*task.start, false), Gates(*task.end, throughBoxes), throughBoxes,
                             keepsDistance ? _router._boxDistance : 0,
                             keepsDistance ? LeastShare * _router._connectorDistance : 0, tracks);
  if (keepsDistance && !way.lines.empty()) ShareRoom(way, task);
  return way;
}

/// Lists the connectors that have both their ports.
std::vector<RoutingRun::Task> RoutingRun::ListConnectors() const {
  std::vector<Task> tasks;
  for (const auto& [id, connector] : _router._connectors) {
    Port *start = _router.FindPort(connector->GetStartPortId()),
         *end = _router.FindPort(connector->GetEndPortId());
    if (start && end) tasks.push_back({connector.get(), start, end, {}});
  }
  return tasks;
}

/// Each connector goes around those before it, until one has to cross them. Answers the index of that one.
std::size_t RoutingRun::RouteInOrder(std::vector<Task>& tasks, CellTracks& tracks) {
  for (std::size_t k = 0; k < tasks.size(); ++k) {
    tasks[k].way = Search(_search, tasks[k], &tracks);
    if (tasks[k].way.lines.empty()) return k;
    TellProgress(k + 1);
  }
  return tasks.size();
}

/// Connectors that may cross do not depend on each other. They go in blocks, between which the caller's
/// thread tells the progress.
void RoutingRun::RouteIndependently(std::vector<Task>& tasks, std::size_t first) {
  constexpr std::size_t Block = 1024, Grain = 16;
  std::vector<std::unique_ptr<ConnectorSearch>> searches(Poly::GetNbThreadsForCPUIntensiveUsage());
  while (first < tasks.size()) {
    const std::size_t count = std::min(Block, tasks.size() - first);
    Poly::ForEachRange(count, Grain, [&](std::size_t begin, std::size_t end, unsigned id) {
      if (!searches[id]) searches[id] = std::make_unique<ConnectorSearch>(_grid);
      for (std::size_t k = first + begin; k < first + end; ++k)
        tasks[k].way = Search(k + 1 == tasks.size() ? _search : *searches[id], tasks[k], nullptr);
    });
    for (std::size_t k = 0; k < count; ++k) TellProgress(++first);
  }
}

/// A port without connector keeps its place among the others with a stub: one line that ends where it starts.
std::vector<RoutingRun::Task> RoutingRun::RouteFreePorts() const {
  std::vector<Task> stubs;
  for (const auto& [id, port] : _router._ports) {
    if (_router.CountConnections(id)) continue;
    const std::vector<PortGate> gates = Gates(*port, false);
    if (gates.empty()) continue;
    const auto left = std::find_if(gates.begin(), gates.end(), [&](const PortGate& gate) {
      return gate.out == OutOfSide(QORPoly2DRouting::Left);
    });
    const PortGate& gate = left != gates.end() ? *left : gates.front();
    stubs.push_back(
        {nullptr, port.get(), port.get(), {{{gate.out, (gate.first + gate.last) / 2}}, gate, gate}});
  }
  return stubs;
}

// ---- results

/// Tells a port that may move where its connector ends.
void RoutingRun::UpdatePort(Port& port, const PortGate& gate, double position) const {
  using Routing = QORPoly2DRouting;
  if (port.GetBehavior() == Routing::Fixed) return;
  constexpr Routing::BoxSide Sides[] = {Routing::Right, Routing::Top, Routing::Left, Routing::Bottom};
  const Routing::BoxSide side = Sides[port.GetBoxId() == 0 ? Opposite(gate.out) : gate.out];
  const QORMathBox2D& box = _router.FindBox(port.GetBoxId())->GetGeometry();
  const bool isVertical = AxisOf(gate.out) == 0;
  const double low = isVertical ? box.ymin : box.xmin, high = isVertical ? box.ymax : box.xmax;
  port._computedSide = side;
  port._computedPoint =
      (side == Routing::Left || side == Routing::Top ? high - position : position - low) / (high - low);
}

/// Lines without room may have left the order of the tracks. Of two connectors that cross, the later one no
/// longer counts as ordered.
void RoutingRun::CheckOrder(std::vector<Task>& tasks, const std::vector<std::vector<QORMathPoint2D>>& lines) {
  DrawnSegments ordered;
  for (std::size_t k = 0; k < tasks.size(); ++k) {
    if (tasks[k].way.passage < 0) continue;
    const std::vector<DrawnSegment> segments = SegmentsOf(lines[k], static_cast<int>(k));
    bool crosses = false;
    for (const DrawnSegment& segment : segments)
      ordered.VisitCrossing(segment, [&](const DrawnSegment& other) {
        // Those that share a port may touch.
        crosses |= other.from < segment.position && segment.position < other.to &&
                   segment.from < other.position && other.position < segment.to;
      });
    if (crosses)
      tasks[k].way.passage = -1;
    else
      for (const DrawnSegment& segment : segments) ordered.Insert(segment);
  }
}

void RoutingRun::UpdateConnectors(std::vector<Task>& tasks, const RoutePlacement& placement,
                                  std::unique_ptr<const CellTracks> tracks) const {
  const auto drawing = std::make_shared<RoutedDrawing>(_grid.Lines(), std::move(tracks));
  std::vector<std::vector<QORMathPoint2D>> lines;
  for (const Task& task : tasks) lines.push_back(task.way.Polyline(placement.Positions(task.route)));
  if (_mode >= QORPoly2DRouting::SpacedConnectors)
    PortJogs(
        _grid, lines, [&](std::size_t k) -> const CellRoute& { return tasks[k].way; },
        _router._connectorDistance, _router._boxDistance)
        .Run();
  CheckOrder(tasks, lines);
  for (std::size_t k = 0; k < tasks.size(); ++k) {
    const Task& task = tasks[k];
    QOR_ASSERT(lines[k].size() >= 2);
    UpdatePort(*task.start, task.way.start, lines[k].front()[1 - AxisOf(task.way.start.out)]);
    UpdatePort(*task.end, task.way.end, lines[k].back()[1 - AxisOf(task.way.end.out)]);
    drawing->Add(task.connector->GetId(), lines[k]);
    task.connector->SetMode(task.way.passage >= 0 ? _mode
                                                  : std::min(_mode, QORPoly2DRouting::SpacedConnectors));
    task.connector->Draw(task.way, std::move(lines[k]), drawing);
  }
  drawing->Close();
}

void RoutingRun::UpdateFreePorts(const std::vector<Task>& stubs, const RoutePlacement& placement) const {
  for (const Task& stub : stubs)
    UpdatePort(*stub.start, stub.way.start, placement.Positions(stub.route).front());
}
