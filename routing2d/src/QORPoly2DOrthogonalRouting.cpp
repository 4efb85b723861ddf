#include "QORPoly2DOrthogonalRouting.h"

#include <algorithm>
#include <cmath>

#include "PolyForEachRange.h"
#include "QORTolerance.h"
#include "QORZULOutput.h"
#include "QORZULProgressBar.h"
#include "RoutePlacement.h"
#include "RoutedConnector.h"

namespace {

bool IsFinite(std::initializer_list<double> values) {
  return std::all_of(values.begin(), values.end(),
                     [](double value) { return std::abs(value) <= QORGetDefaultTolerance().GetInfinite(); });
}

bool IsSound(const QORMathBox2D& box) {
  return IsFinite({box.xmin, box.ymin, box.xmax, box.ymax}) && !box.IsEmpty();
}

bool IsSound(const QORPoly2DRouting::CornerLimits& corners) {
  return std::all_of(corners.begin(), corners.end(), [](double limit) { return IsFinite({limit}); });
}

template <class Table>
auto Find(const Table& table, unsigned id) {
  const auto found = table.find(id);
  return found == table.end() ? typename Table::mapped_type() : found->second;
}

}  // namespace

QORPoly2DOrthogonalRouting::QORPoly2DOrthogonalRouting(const QORMathBox2D& rootBox, int version)
    : QORPoly2DRoutingBaseImpl(version) {
  _boxes[0] = std::make_unique<QORPoly2DOrthogonalRoutingBox>(0, rootBox, CornerLimits{});
}

QORPoly2DOrthogonalRouting::~QORPoly2DOrthogonalRouting() = default;

QORPoly2DOrthogonalRoutingBox* QORPoly2DOrthogonalRouting::FindBox(unsigned id) const {
  const auto found = _boxes.find(id);
  return found == _boxes.end() ? nullptr : found->second.get();
}

QORPoly2DOrthogonalRoutingPort* QORPoly2DOrthogonalRouting::FindPort(unsigned id) const {
  const auto found = _ports.find(id);
  return found == _ports.end() ? nullptr : found->second.get();
}

int QORPoly2DOrthogonalRouting::CountConnections(unsigned portId) const { return Find(_connections, portId); }

// ---- boxes

HRESULT QORPoly2DOrthogonalRouting::AddBox(unsigned id, const QORMathBox2D& box, CornerLimits corners) {
  if (_recorder) _recorder->AddBox(id, box, corners);
  if (FindBox(id) || !IsSound(box) || !IsSound(corners)) return E_INVALIDARG;
  _boxes[id] = std::make_unique<QORPoly2DOrthogonalRoutingBox>(id, box, corners);
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::RemoveBox(unsigned id) {
  if (_recorder) _recorder->RemoveBox(id);
  if (id == 0 || !_boxes.erase(id)) return E_INVALIDARG;
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::MoveBox(unsigned id, const QORMathBox2D& box) {
  if (_recorder) _recorder->MoveBox(id, box);
  QORPoly2DOrthogonalRoutingBox* record = FindBox(id);
  if (!record || !IsSound(box)) return E_INVALIDARG;
  record->_geometry = box;
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::ChangeBoxCorners(unsigned id, const CornerLimits& corners) {
  if (_recorder) _recorder->ChangeBoxCorners(id, corners);
  QORPoly2DOrthogonalRoutingBox* record = FindBox(id);
  if (!record || !IsSound(corners)) return E_INVALIDARG;
  record->_corners = corners;
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::ActivateBox(unsigned id, unsigned char activate) {
  if (_recorder) _recorder->ActivateBox(id, activate);
  QORPoly2DOrthogonalRoutingBox* record = FindBox(id);
  if (id == 0 || !record) return E_INVALIDARG;
  record->_activated = activate;
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::ActivateAllBoxes(unsigned char activate) {
  if (_recorder) _recorder->ActivateAllBoxes(activate);
  for (auto& [id, record] : _boxes)
    if (id != 0) record->_activated = activate;
  return S_OK;
}

unsigned char QORPoly2DOrthogonalRouting::IsBoxActivated(unsigned id) {
  const QORPoly2DOrthogonalRoutingBox* record = FindBox(id);
  return record ? record->_activated : 0;
}

HRESULT QORPoly2DOrthogonalRouting::GetBox(int id, QORPoly2DOrthogonalRoutingBox*& box) {
  box = FindBox(id);
  return box ? S_OK : E_INVALIDARG;
}

HRESULT QORPoly2DOrthogonalRouting::GetBox(unsigned id, QORMathBox2D& box) {
  const QORPoly2DOrthogonalRoutingBox* record = FindBox(id);
  if (!record) return E_INVALIDARG;
  box = record->_geometry;
  return S_OK;
}

// ---- ports

HRESULT QORPoly2DOrthogonalRouting::AddPort(unsigned id, int boxId, BoxSide side, PortBehavior behavior,
                                            double width, double height, double point) {
  if (_recorder) _recorder->AddPort(id, boxId, side, behavior, width, height, point);
  QORPoly2DOrthogonalRoutingBox* box = FindBox(boxId);
  const bool isKnown = side >= Left && side <= AnySide && behavior >= Fixed && behavior <= Free;
  if (FindPort(id) || (id == 0 && side == AnySide) || !box || !isKnown || !IsFinite({width, height, point}))
    return E_INVALIDARG;
  box->_ports[id] = _ports[id] =
      std::make_shared<QORPoly2DOrthogonalRoutingPort>(id, boxId, side, behavior, width, height, point);
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::ModifyPortBehavior(unsigned id, PortBehavior behavior) {
  if (_recorder) _recorder->ModifyPortBehavior(id, behavior);
  QORPoly2DOrthogonalRoutingPort* port = FindPort(id);
  const bool isKnown = behavior >= Fixed && behavior <= Free;
  if (!port || !isKnown || (behavior != Fixed && CountConnections(id) > 1)) return E_INVALIDARG;
  port->_behavior = behavior;
  port->ForgetComputed();
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::ModifyPortPoint(unsigned id, double point) {
  if (_recorder) _recorder->ModifyPortPoint(id, point);
  QORPoly2DOrthogonalRoutingPort* port = FindPort(id);
  if (!port || !IsFinite({point})) return E_INVALIDARG;
  port->_point = point;
  port->ForgetComputed();
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::ModifyPortBoxSide(unsigned id, BoxSide side) {
  if (_recorder) _recorder->ModifyPortBoxSide(id, side);
  QORPoly2DOrthogonalRoutingPort* port = FindPort(id);
  const bool isKnown = side >= Left && side <= AnySide;
  if (!port || !isKnown || (side == AnySide && CountConnections(id) > 1)) return E_INVALIDARG;
  port->_side = side;
  port->ForgetComputed();
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::GetPortLocation(unsigned id, double& point, BoxSide& side) {
  const QORPoly2DOrthogonalRoutingPort* port = FindPort(id);
  if (!port) return E_INVALIDARG;
  point = port->_computedPoint;
  side = port->_computedSide;
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::RemovePort(unsigned id) {
  if (_recorder) _recorder->RemovePort(id);
  const QORPoly2DOrthogonalRoutingPort* port = FindPort(id);
  if (!port) return E_INVALIDARG;
  // The box may be another one by now that was added under the same id.
  if (QORPoly2DOrthogonalRoutingBox* box = FindBox(port->_boxId)) box->_ports.erase(id);
  _ports.erase(id);
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::GetPort(unsigned id, QORPoly2DOrthogonalRoutingPort*& port) {
  port = FindPort(id);
  return port ? S_OK : E_INVALIDARG;
}

QORPoly2DOrthogonalRouting::PortIterator* QORPoly2DOrthogonalRouting::GetPorts(unsigned boxId) const {
  const QORPoly2DOrthogonalRoutingBox* box = FindBox(boxId);
  return box ? new PortIterator(*box) : nullptr;
}

// ---- connectors

HRESULT QORPoly2DOrthogonalRouting::AddConnector(unsigned id, int portId1, int portId2) {
  if (_recorder) _recorder->AddConnector(id, portId1, portId2);
  if (_connectors.count(id) || portId1 == portId2) return E_INVALIDARG;
  for (unsigned portId : {portId1, portId2}) {
    const QORPoly2DOrthogonalRoutingPort* port = FindPort(portId);
    if (!port || (CountConnections(portId) > 0 && port->GetBehavior() != Fixed)) return E_INVALIDARG;
  }
  _connectors[id] = zul::SharedPtr<RoutedConnector>::Attach(new RoutedConnector(id, portId1, portId2));
  ++_connections[portId1], ++_connections[portId2];
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::RemoveConnector(unsigned id) {
  if (_recorder) _recorder->RemoveConnector(id);
  const auto connector = _connectors.find(id);
  if (connector == _connectors.end()) return E_INVALIDARG;
  for (unsigned portId : {connector->second->GetStartPortId(), connector->second->GetEndPortId()})
    if (--_connections[portId] == 0) _connections.erase(portId);
  _connectors.erase(connector);
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::GetConnector(unsigned id, QORPoly2DRoutingConnector*& connector) {
  if (_recorder) {
    QORPoly2DRoutingConnector* recorded = nullptr;
    _recorder->GetConnector(id, recorded);
    if (recorded) recorded->Release();
  }
  connector = nullptr;
  const zul::SharedPtr<RoutedConnector> found = Find(_connectors, id);
  if (!found) return E_INVALIDARG;
  if (!_computed || !found->GetNbSegments()) return E_NOTIMPL;
  connector = zul::SharedPtr(found).Detach();
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::GetOneShotConnector(unsigned id, QORPoly2DRoutingConnector*& connector,
                                                        ConnectorComputeMode mode) {
  connector = nullptr;
  if (_recorder) {
    QORPoly2DRoutingConnector* recorded = nullptr;
    _recorder->GetOneShotConnector(id, recorded, mode);
    if (recorded) recorded->Release();
  }
  return E_NOTIMPL;
}

// ---- computation

HRESULT QORPoly2DOrthogonalRouting::ResetGrid() {
  _search.reset();
  _grid.reset();
  _computed = false;
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::ComputeGrid() {
  ResetGrid();
  if (!IsSound(_boxes[0]->_geometry) || !IsFinite({_tolerance, _connectorDistance, _boxDistance}) ||
      std::min({_tolerance, _connectorDistance, _boxDistance}) < 0)
    return E_FAIL;
  std::vector<RoutingGrid::Box> boxes;
  for (const auto& [id, record] : _boxes) boxes.push_back({record.get(), IsBoxActivated(id) != 0});
  _grid = std::make_unique<RoutingGrid>(boxes, _tolerance);
  if (_grid->IsTooLarge()) return ResetGrid(), E_OUTOFMEMORY;
  _search = std::make_unique<ConnectorSearch>(*_grid);
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::UpdateRootBox(const QORMathBox2D& box) {
  QORMathBox2D inflated = box;
  inflated.Inflate(2 * _boxDistance);
  _boxes[0]->_geometry.AddInside(inflated);
  return S_OK;
}

/// One computation: finds the ways of all connectors, places their lines and hands out the result.
class QORPoly2DOrthogonalRouting::Run {
 public:
  Run(QORPoly2DOrthogonalRouting& router, ConnectorComputeMode mode)
      : _router(router),
        _mode(mode),
        _tracks(mode == GroupedConnectors
                    ? std::make_shared<CellTracks>(router._grid->Cells(0), router._grid->Cells(1))
                    : nullptr),
        _placement(*router._grid, _tracks.get(),
                   {mode, router._connectorDistance, router._boxDistance, router._groupedTogether != 0}) {}

  void FindWays() {
    const double step = 100.0 / (_router._connectors.size() + 1);
    double progress = 0;
    const auto tell = [&] {
      if (_router._progressBar) _router._progressBar->SetProgress(progress += step, 100, 0, nullptr);
    };
    tell();
    std::vector<Task> tasks;
    for (auto& [id, connector] : _router._connectors) {
      connector->Draw({}, {}, nullptr);
      QORPoly2DOrthogonalRoutingPort* start = _router.FindPort(connector->GetStartPortId());
      QORPoly2DOrthogonalRoutingPort* end = _router.FindPort(connector->GetEndPortId());
      if (start && end) tasks.push_back({connector.get(), start, end, {}});
    }

    // Each connector goes around those before it, until one has to cross them.
    std::size_t next = 0;
    for (; _tracks && next < tasks.size(); ++next) {
      tasks[next].way = Search(*_router._search, tasks[next], _tracks.get());
      if (tasks[next].way.lines.empty()) break;
      Place(tasks[next], GroupedConnectors);
      tell();
    }
    // The others do not depend on each other. The router keeps the search of the last one.
    constexpr std::size_t Block = 1024, Grain = 16;
    std::vector<std::unique_ptr<ConnectorSearch>> searches(Poly::GetNbThreadsForCPUIntensiveUsage());
    while (next < tasks.size()) {
      const std::size_t first = next, count = std::min(Block, tasks.size() - first);
      Poly::ForEachRange(count, Grain, [&](std::size_t begin, std::size_t end, unsigned id) {
        if (!searches[id]) searches[id] = std::make_unique<ConnectorSearch>(*_router._grid);
        for (std::size_t k = first + begin; k < first + end; ++k) {
          const bool isLast = k + 1 == tasks.size();
          tasks[k].way = Search(isLast ? *_router._search : *searches[id], tasks[k], nullptr);
        }
      });
      for (; next < first + count; ++next) {
        Place(tasks[next], std::min(_mode, SpacedConnectors));
        tell();
      }
    }
    RouteFreePorts();
  }

  void Draw() {
    _placement.Run();
    const auto drawing = std::make_shared<RoutedDrawing>(_router._grid->Lines(), _tracks);
    for (Task& drawn : _placed) {
      const std::vector<double> positions = _placement.Positions(drawn.route);
      Attach(*drawn.start, drawn.way.start, positions.front());
      if (!drawn.connector) continue;
      Attach(*drawn.end, drawn.way.end, positions.back());
      std::vector<QORMathPoint2D> points = Polyline(drawn.way, positions);
      drawing->Add(drawn.connector->GetId(), points);
      drawn.connector->Draw(std::move(drawn.way), std::move(points), drawing);
    }
    drawing->Close();
  }

 private:
  struct Task {
    RoutedConnector* connector;  ///< null where only a port keeps its room
    QORPoly2DOrthogonalRoutingPort *start, *end;
    CellRoute way;
    int route = -1;  ///< in the placement
  };

  std::vector<PortGate> Gates(const QORPoly2DOrthogonalRoutingPort& port, bool evenBlocked) const {
    const QORPoly2DOrthogonalRoutingBox* box = _router.FindBox(port.GetBoxId());
    if (!box) return {};
    const int connections = std::max(1, _router.CountConnections(port.GetId()));
    const double near = _router._connectorDistance * connections / 2 + _router._tolerance;
    return _router._grid->Gates(port, *box, near, evenBlocked);
  }

  CellRoute Search(ConnectorSearch& search, const Task& task, CellTracks* tracks) const {
    const bool throughBoxes = _mode == CrossBoxes;
    return search.Run(Gates(*task.start, false), Gates(*task.end, throughBoxes), throughBoxes, tracks);
  }

  /// Ports without connector keep their place among the others.
  void RouteFreePorts() {
    for (const auto& [id, port] : _router._ports) {
      if (_router.CountConnections(id)) continue;
      const std::vector<PortGate> gates = Gates(*port, false);
      if (gates.empty()) continue;
      const PortGate& gate = gates.front();
      Place({nullptr, port.get(), port.get(), {{{gate.out, (gate.first + gate.last) / 2}}, gate, gate}},
            _mode);
    }
  }

  /// Connectors without a way are left out.
  void Place(Task task, ConnectorComputeMode mode) {
    if (task.way.lines.empty()) return;
    if (task.connector) task.connector->SetMode(mode);
    task.route = _placement.Add({task.way, task.start->GetWidth(), task.start->GetHeight(),
                                 task.end->GetWidth(), task.end->GetHeight()});
    _placed.push_back(std::move(task));
  }

  /// Tells a port that may move where its connector ends.
  void Attach(QORPoly2DOrthogonalRoutingPort& port, const PortGate& gate, double position) const {
    if (port.GetBehavior() == Fixed) return;
    constexpr BoxSide Sides[] = {Right, Top, BoxSide::Left, Bottom};
    port._computedSide = Sides[port._boxId == 0 ? Opposite(gate.out) : gate.out];
    const QORMathBox2D& box = _router.FindBox(port._boxId)->GetGeometry();
    const bool isVertical = AxisOf(gate.out) == 0;
    const double low = isVertical ? box.ymin : box.xmin, high = isVertical ? box.ymax : box.xmax;
    const double point = (position - low) / (high - low);
    port._computedPoint = port._computedSide == Left || port._computedSide == Top ? 1 - point : point;
  }

  static std::vector<QORMathPoint2D> Polyline(const CellRoute& cells, const std::vector<double>& positions) {
    std::vector<QORMathPoint2D> points;
    for (std::size_t k = 0; k <= positions.size(); ++k) {
      const bool isStart = k == 0, isEnd = k == positions.size();
      const int axis = AxisOf(cells.lines[isStart ? 0 : k - 1].direction);
      QORMathPoint2D point;
      point[axis] = isStart ? cells.start.side : isEnd ? cells.end.side : positions[k];
      point[1 - axis] = positions[isStart ? 0 : k - 1];
      points.push_back(point);
    }
    // A line without length lets its neighbours become one.
    for (std::size_t k = 1; k < points.size() && points.size() > 2;) {
      if (points[k] != points[k - 1]) {
        ++k;
        continue;
      }
      const bool atEnd = k == 1 || k + 1 == points.size();
      points.erase(points.begin() + (k - 1), points.begin() + (atEnd ? k : k + 1));
      k = std::max<std::size_t>(1, k - 1);
    }
    return points;
  }

  QORPoly2DOrthogonalRouting& _router;
  ConnectorComputeMode _mode;
  std::shared_ptr<CellTracks> _tracks;
  RoutePlacement _placement;
  std::vector<Task> _placed;
};

HRESULT QORPoly2DOrthogonalRouting::Compute(ConnectorComputeMode mode) {
  if (_recorder) _recorder->Compute(mode);
  if (mode < CrossBoxes || mode > GroupedConnectors) return E_INVALIDARG;
  if (mode != _lastMode) ResetAll();
  if (_computed) return S_FALSE;
  _lastMode = mode;
  const HRESULT result = ComputeGrid();
  if (FAILED(result)) return result;

  for (const auto& [id, port] : _ports) port->ForgetComputed();
  Run run(*this, mode);
  run.FindWays();
  run.Draw();
  _computed = true;
  return result;
}

double QORPoly2DOrthogonalRouting::GetNodeValue(int column, int row, int track) const {
  return _search ? _search->CostAt({column, row}, track) : -1.0;
}

// ---- text and iterators

void QORPoly2DOrthogonalRouting::Dump(const char* fileName, ConnectorComputeMode mode) {
  QORZULOutput out(fileName);
  out << "// Tolerances:\n\nTolerance = " << _tolerance
      << "\nDistanceBetweenConnectors = " << _connectorDistance
      << "\nDistanceBetweenConnectorsAndBoxes = " << _boxDistance
      << "\nGroupTogetherParallelConnections = " << (_groupedTogether ? 1 : 0) << "\n\n// Boxes:\n\n";
  for (BoxIterator box(*this); !box.End(); ++box) {
    const CornerLimits corners = box.GetCornerLimits();
    const bool isUniform =
        std::all_of(corners.begin(), corners.end(), [&](double c) { return c == corners[0]; });
    const QORMathBox2D geometry = box.GetGeometry();
    out << "Activated = " << (box.IsActivated() ? "1" : "0") << "\nId = " << box.GetId() << "\nBoxCorners = ";
    out << corners[0];
    for (std::size_t k = 1; k < corners.size() && !isUniform; ++k) out << ' ' << corners[k];
    out << "\nBox = " << geometry.xmin << ' ' << geometry.xmax << ' ' << geometry.ymin << ' ' << geometry.ymax
        << "\n\n";
  }
  out << "\n// Ports:\n\n";
  for (PortIterator port(*this); !port.End(); ++port)
    out << "BoxSide = " << static_cast<int>(port.GetBoxSide())
        << "\nPortBehavior = " << static_cast<int>(port.GetBehavior()) << "\nWidth = " << port.GetWidth()
        << "\nHeight = " << port.GetHeight() << "\nPoint = " << port.GetPoint() << "\nId = " << port.GetId()
        << "\nBoxId = " << port.GetBoxId() << "\n\n";
  out << "\n// Connectors:\n\n";
  for (ConnectorIterator connector(*this); !connector.End(); ++connector)
    out << "Id = " << connector.GetId() << "\nPortId1 = " << connector.GetStartPortId()
        << "\nPortId2 = " << connector.GetEndPortId() << "\n\n";
  out << "\n\n// Computation mode:\n\nMode = " << static_cast<int>(mode) << '\n';
}

namespace {
constexpr unsigned NoId = 0xFFFFFFFF;
}

const QORPoly2DOrthogonalRoutingBox* QORPoly2DOrthogonalRouting::BoxIterator::Box() const {
  const auto* record = _position.Get();
  return record ? record->get() : nullptr;
}
unsigned QORPoly2DOrthogonalRouting::BoxIterator::GetId() const { return Box() ? Box()->GetId() : NoId; }
QORMathBox2D QORPoly2DOrthogonalRouting::BoxIterator::GetGeometry() const {
  return Box() ? Box()->GetGeometry() : QORMathBox2D();
}
QORPoly2DRouting::CornerLimits QORPoly2DOrthogonalRouting::BoxIterator::GetCornerLimits() const {
  return Box() ? Box()->GetCornerLimits() : CornerLimits{};
}
unsigned char QORPoly2DOrthogonalRouting::BoxIterator::IsActivated() const {
  return Box() ? Box()->IsActivated() : 0;
}

const QORPoly2DOrthogonalRoutingPort* QORPoly2DOrthogonalRouting::PortIterator::Port() const {
  const auto* record = _position.Get();
  return record ? record->get() : nullptr;
}
unsigned QORPoly2DOrthogonalRouting::PortIterator::GetId() const { return Port() ? Port()->GetId() : NoId; }
unsigned QORPoly2DOrthogonalRouting::PortIterator::GetBoxId() const {
  return Port() ? Port()->GetBoxId() : NoId;
}
QORPoly2DRouting::BoxSide QORPoly2DOrthogonalRouting::PortIterator::GetBoxSide() const {
  return Port() ? Port()->GetComputedSide() : Left;
}
QORPoly2DRouting::PortBehavior QORPoly2DOrthogonalRouting::PortIterator::GetBehavior() const {
  return Port() ? Port()->GetBehavior() : Fixed;
}
double QORPoly2DOrthogonalRouting::PortIterator::GetPoint() const {
  return Port() ? Port()->GetPoint() : 0.5;
}
double QORPoly2DOrthogonalRouting::PortIterator::GetWidth() const {
  return Port() ? Port()->GetWidth() : 0.5;
}
double QORPoly2DOrthogonalRouting::PortIterator::GetHeight() const {
  return Port() ? Port()->GetHeight() : 0.5;
}
double QORPoly2DOrthogonalRouting::PortIterator::GetComputedPoint() const {
  return Port() ? Port()->GetComputedPoint() : 0.5;
}

unsigned QORPoly2DOrthogonalRouting::ConnectorIterator::GetId() const {
  return _position.Get() ? (*_position.Get())->GetId() : NoId;
}
unsigned QORPoly2DOrthogonalRouting::ConnectorIterator::GetStartPortId() const {
  return _position.Get() ? (*_position.Get())->GetStartPortId() : NoId;
}
unsigned QORPoly2DOrthogonalRouting::ConnectorIterator::GetEndPortId() const {
  return _position.Get() ? (*_position.Get())->GetEndPortId() : NoId;
}

QORPoly2DOrthogonalRouting::GridXIterator::GridXIterator(const QORPoly2DOrthogonalRouting& router)
    : GridXIterator(router._grid ? router._grid->Lines()->at[0] : std::vector<double>()) {}
QORPoly2DOrthogonalRouting::GridYIterator::GridYIterator(const QORPoly2DOrthogonalRouting& router)
    : GridXIterator(router._grid ? router._grid->Lines()->at[1] : std::vector<double>()) {}
