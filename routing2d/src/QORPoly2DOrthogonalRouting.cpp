/*
 * Keeps the boxes, ports and connectors of an orthogonal routing problem and hands them to a
 * RoutingGrid and a RoutingRun, which find the ways. Boxes come first, then ports on them, then
 * connectors between ports; Compute then builds the grid, lets the run work on it, and
 * GetConnector gives out the results. Edits check their arguments before they change anything, and
 * most end in ResetAll. Those that do not are noticed through Conditions, a snapshot of settings
 * that Compute compares with that of the last result. Box 0 is the root box and exists from
 * construction on. Where a recorder is set, the editing calls go to it first.
 */
#include "QORPoly2DOrthogonalRouting.h"

#include <algorithm>
#include <cmath>

#include "QORTolerance.h"
#include "QORZULOutput.h"
#include "RoutedConnector.h"
#include "RoutingRun.h"

using namespace Poly::Routing;

namespace {

// The comparison also turns down NaN, since no comparison with NaN holds. So the range checks that
// follow a call of this function need not think of it.
bool IsFinite(std::initializer_list<double> values) {
  return std::all_of(values.begin(), values.end(),
                     [](double value) { return std::abs(value) <= QORGetDefaultTolerance().GetInfinite(); });
}

/// Whether a port can have this point. Where its connector may end anywhere, any number will do.
bool IsPointOf(QORPoly2DRouting::BoxSide side, QORPoly2DRouting::PortBehavior behavior, double point) {
  const bool isAnywhere = side == QORPoly2DRouting::AnySide || behavior == QORPoly2DRouting::Free;
  return isAnywhere ? IsFinite({point}) : point >= 0 && point <= 1;
}

/// Moves a point to the end of its side if it lies beyond that by no more than the tolerance.
double PutOnSide(double point, QORPoly2DRouting::BoxSide side, const QORMathBox2D& box, double tolerance) {
  const bool isUpright = side == QORPoly2DRouting::Left || side == QORPoly2DRouting::Right;
  const double length = isUpright ? box.ymax - box.ymin : box.xmax - box.xmin;
  // With a side of length 100 and a tolerance of 0.1, a point of 1.0005 lies 0.05 beyond the end
  // and becomes 1. A point of 1.01 lies 1 beyond it and is returned as it is, for IsPointOf to
  // turn down unless the port may end anywhere.
  const double end = std::clamp(point, 0.0, 1.0);
  return std::abs(point - end) * length <= tolerance ? end : point;
}

// Used for new geometry as well as for the root box in ComputeGrid. An empty box is refused even
// if its numbers are finite.
bool IsSound(const QORMathBox2D& box) {
  return IsFinite({box.xmin, box.ymin, box.xmax, box.ymax}) && !box.IsEmpty();
}

bool IsSound(const QORPoly2DRouting::CornerLimits& corners) {
  return std::all_of(corners.begin(), corners.end(), [](double limit) { return IsFinite({limit}); });
}

// Returns a copy of the value, or a default one for an unknown id: 0 for a count, an empty pointer
// for a connector. Unlike operator[] it inserts nothing, so const methods can use it. It does not
// suit _boxes, whose unique_ptr values cannot be copied.
template <class Table>
auto Find(const Table& table, unsigned id) {
  const auto found = table.find(id);
  return found == table.end() ? typename Table::mapped_type() : found->second;
}

}  // namespace

// The root box is taken without a check here; ComputeGrid answers E_FAIL if it is empty or not
// finite. Since it is stored under id 0, AddBox refuses that id as already in use.
QORPoly2DOrthogonalRouting::QORPoly2DOrthogonalRouting(const QORMathBox2D& rootBox, int version)
    : QORPoly2DRoutingBaseImpl(version) {
  _boxes[0] = std::make_unique<QORPoly2DOrthogonalRoutingBox>(0, rootBox, CornerLimits{});
}

// The unique_ptr members need the complete types of what they delete, and these are known here.
QORPoly2DOrthogonalRouting::~QORPoly2DOrthogonalRouting() = default;

// The pointer stays owned by _boxes and is valid until the box is removed.
QORPoly2DOrthogonalRoutingBox* QORPoly2DOrthogonalRouting::FindBox(unsigned id) const {
  const auto found = _boxes.find(id);
  return found == _boxes.end() ? nullptr : found->second.get();
}

QORPoly2DOrthogonalRoutingPort* QORPoly2DOrthogonalRouting::FindPort(unsigned id) const {
  const auto found = _ports.find(id);
  return found == _ports.end() ? nullptr : found->second.get();
}

// Ports without connectors have no entry in _connections and count as 0.
int QORPoly2DOrthogonalRouting::CountConnections(unsigned portId) const { return Find(_connections, portId); }

// ---- boxes

HRESULT QORPoly2DOrthogonalRouting::AddBox(unsigned id, const QORMathBox2D& box, CornerLimits corners) {
  // The recorder gets the call before the checks, so a record also holds the calls that were
  // refused.
  if (_recorder) _recorder->AddBox(id, box, corners);
  if (FindBox(id) || !IsSound(box) || !IsSound(corners)) return E_INVALIDARG;
  _boxes[id] = std::make_unique<QORPoly2DOrthogonalRoutingBox>(id, box, corners);
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::RemoveBox(unsigned id) {
  if (_recorder) _recorder->RemoveBox(id);
  // The root box has to stay, as ComputeGrid and UpdateRootBox use _boxes[0] without looking
  // whether it is there. Ports of a removed box remain in _ports and keep its id.
  if (id == 0 || !_boxes.erase(id)) return E_INVALIDARG;
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::MoveBox(unsigned id, const QORMathBox2D& box) {
  if (_recorder) _recorder->MoveBox(id, box);
  QORPoly2DOrthogonalRoutingBox* record = FindBox(id);
  if (!record || !IsSound(box)) return E_INVALIDARG;
  // The record is changed in place, so pointers given out by GetBox stay valid and the ports stay
  // with the box. Points of ports are fractions of a side and move along with it.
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
  // No reset is needed: the flags of all boxes are part of Conditions, so the next Compute sees
  // the change. Until then GetConnector still gives out the previous result.
  record->_activated = activate;
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::ActivateAllBoxes(unsigned char activate) {
  if (_recorder) _recorder->ActivateAllBoxes(activate);
  for (auto& [id, record] : _boxes)
    if (id != 0) record->_activated = activate;
  return S_OK;
}

// Answers 0 for an unknown id, just as for a box that is switched off.
unsigned char QORPoly2DOrthogonalRouting::IsBoxActivated(unsigned id) {
  const QORPoly2DOrthogonalRoutingBox* record = FindBox(id);
  return record ? record->_activated : 0;
}

HRESULT QORPoly2DOrthogonalRouting::GetBox(int id, QORPoly2DOrthogonalRoutingBox*& box) {
  // On failure this overload sets the pointer to null, while the one below leaves the caller's box
  // untouched.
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
  if (FindPort(id) || (id == 0 && side == AnySide) || !box || !isKnown || !IsFinite({width, height}))
    return E_INVALIDARG;
  // This has to come before IsPointOf, which would otherwise refuse a point that misses the end of
  // its side only by rounding.
  point = PutOnSide(point, side, box->_geometry, _tolerance);
  if (!IsPointOf(side, behavior, point)) return E_INVALIDARG;
  // The port is shared by the table of its box and that of the router, so a change through either
  // shows in both. A new port has no connector yet; that it was added shows in the number of ports
  // in Conditions.
  box->_ports[id] = _ports[id] =
      std::make_shared<QORPoly2DOrthogonalRoutingPort>(id, boxId, side, behavior, width, height, point);
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::ModifyPortBehavior(unsigned id, PortBehavior behavior) {
  if (_recorder) _recorder->ModifyPortBehavior(id, behavior);
  QORPoly2DOrthogonalRoutingPort* port = FindPort(id);
  const bool isKnown = behavior >= Fixed && behavior <= Free;
  // Several connectors can share a port only while it is Fixed. The present point must also suit
  // the new behavior: a port on the left side that is Free with a point of 3 cannot become Fixed
  // until its point lies between 0 and 1.
  if (!port || !isKnown || (behavior != Fixed && CountConnections(id) > 1) ||
      !IsPointOf(port->_side, behavior, port->_point))
    return E_INVALIDARG;
  port->_behavior = behavior;
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::ModifyPortPoint(unsigned id, double point) {
  if (_recorder) _recorder->ModifyPortPoint(id, point);
  QORPoly2DOrthogonalRoutingPort* port = FindPort(id);
  if (!port) return E_INVALIDARG;
  // The box may have been removed since; then the point is checked as it was given.
  if (const QORPoly2DOrthogonalRoutingBox* box = FindBox(port->_boxId))
    point = PutOnSide(point, port->_side, box->_geometry, _tolerance);
  if (!IsPointOf(port->_side, port->_behavior, point)) return E_INVALIDARG;
  // The computed point is set as well, so GetPortLocation answers the new one even before the next
  // Compute.
  port->_point = port->_computedPoint = point;
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::ModifyPortBoxSide(unsigned id, BoxSide side) {
  if (_recorder) _recorder->ModifyPortBoxSide(id, side);
  QORPoly2DOrthogonalRoutingPort* port = FindPort(id);
  const bool isKnown = side >= Left && side <= AnySide;
  // A port on any side has no place of its own, so it cannot be shared by several connectors.
  if (!port || !isKnown || (side == AnySide && CountConnections(id) > 1) ||
      !IsPointOf(side, port->_behavior, port->_point))
    return E_INVALIDARG;
  port->_side = port->_computedSide = side;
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
  // This comes last, as the lines above still read the box id from the port.
  _ports.erase(id);
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::GetPort(unsigned id, QORPoly2DOrthogonalRoutingPort*& port) {
  port = FindPort(id);
  return port ? S_OK : E_INVALIDARG;
}

// The caller owns the iterator and has to delete it. An unknown box gives null, a box without
// ports an iterator.
QORPoly2DOrthogonalRouting::PortIterator* QORPoly2DOrthogonalRouting::GetPorts(unsigned boxId) const {
  const QORPoly2DOrthogonalRoutingBox* box = FindBox(boxId);
  return box ? new PortIterator(*box) : nullptr;
}

// ---- connectors

HRESULT QORPoly2DOrthogonalRouting::AddConnector(unsigned id, int portId1, int portId2) {
  if (_recorder) _recorder->AddConnector(id, portId1, portId2);
  if (_connectors.count(id) || portId1 == portId2) return E_INVALIDARG;
  // Both ports are checked before anything is stored, so a refused call leaves the counts as they
  // were. A port that already has a connector takes another one only if it is Fixed.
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
  // The ids are read from the connector, so the counts have to go down before it is erased.
  // Entries that reach 0 are dropped, which CountConnections reads as 0 too.
  for (unsigned portId : {connector->second->GetStartPortId(), connector->second->GetEndPortId()})
    if (--_connections[portId] == 0) _connections.erase(portId);
  _connectors.erase(connector);
  return ResetAll();
}

HRESULT QORPoly2DOrthogonalRouting::GetConnector(unsigned id, QORPoly2DRoutingConnector*& connector) {
  if (_recorder) {
    QORPoly2DRoutingConnector* recorded = nullptr;
    _recorder->GetConnector(id, recorded);
    // The recorder hands out a reference of its own, which nobody else would give back.
    if (recorded) recorded->Release();
  }
  connector = nullptr;
  const zul::SharedPtr<RoutedConnector> found = Find(_connectors, id);
  if (!found) return E_INVALIDARG;
  // E_INVALIDARG means that the id is unknown, E_NOTIMPL that the connector exists but has no
  // computed line at present.
  if (!_drawn || !found->GetNbSegments()) return E_NOTIMPL;
  // The copy adds a reference and Detach passes it to the caller, who has to release it. The
  // router keeps its own.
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
  // The run goes before the grid, in the reverse order of their creation. Without _drawn,
  // GetConnector gives out nothing and the next Compute cannot take the shortcut.
  _run.reset();
  _grid.reset();
  _drawn.reset();
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::ComputeGrid() {
  ResetGrid();
  // The setters store any number, so negative or infinite settings are only found here. The old
  // grid is gone by then, and a failure leaves no outdated result behind.
  if (!IsSound(_boxes[0]->_geometry) || !IsFinite({_tolerance, _connectorDistance, _boxDistance}) ||
      std::min({_tolerance, _connectorDistance, _boxDistance}) < 0)
    return E_FAIL;
  std::vector<RoutingGrid::Box> boxes;
  for (const auto& [id, record] : _boxes) {
    boxes.push_back(RoutingGrid::Box::Of(*record));
    boxes.back().isActive = IsBoxActivated(id);
  }
  _grid = std::make_unique<RoutingGrid>(boxes, _tolerance);
  // The grid is dropped again, so that GetNodeValue and the grid iterators find none instead of
  // one that cannot be used.
  if (_grid->IsTooLarge()) return ResetGrid(), E_OUTOFMEMORY;
  _run = std::make_unique<RoutingRun>(*this);
  return S_OK;
}

HRESULT QORPoly2DOrthogonalRouting::UpdateRootBox(const QORMathBox2D& box) {
  QORMathBox2D inflated = box;
  // This takes the distance as it is now. Setting another one later does not change what has been
  // added to the root box, so the distance should be set first.
  inflated.Inflate(2 * _boxDistance);
  _boxes[0]->_geometry.AddInside(inflated);
  return ResetAll();
}

// Whatever affects the result without a call of ResetAll has to be listed here, or Compute would
// answer S_FALSE and keep an outdated result. That holds for the settings, which are merely
// stored, for the activation of boxes and for added ports.
QORPoly2DOrthogonalRouting::Conditions QORPoly2DOrthogonalRouting::FindConditions(ConnectorComputeMode mode) {
  Conditions conditions{mode, _tolerance,   _connectorDistance, _boxDistance, _groupedTogether != 0,
                        {},   _ports.size()};
  for (const auto& [id, record] : _boxes) conditions.activatedBoxes.push_back(IsBoxActivated(id) != 0);
  return conditions;
}

HRESULT QORPoly2DOrthogonalRouting::Compute(ConnectorComputeMode mode) {
  if (_recorder) _recorder->Compute(mode);
  if (mode < CrossBoxes || mode > GroupedConnectors) return E_INVALIDARG;
  Conditions conditions = FindConditions(mode);
  // S_FALSE tells that the present result still holds. After a reset _drawn is empty and equals no
  // conditions, so everything is computed anew.
  if (_drawn == conditions) return S_FALSE;
  const HRESULT result = ComputeGrid();
  if (FAILED(result)) return result;

  _run->Compute(mode);
  // Stored only once the run is through. After a failed ComputeGrid it stays empty, and the same
  // call tries again.
  _drawn = std::move(conditions);
  return result;
}

double QORPoly2DOrthogonalRouting::GetNodeValue(int column, int row, int track) const {
  // No length is negative, so -1 tells that there is no grid.
  return _run ? _run->LengthAt({column, row}, track) : -1.0;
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
    // Equal limits are written as a single number: four times 2 gives "BoxCorners = 2". Otherwise
    // all of them follow, separated by spaces.
    const bool isUniform =
        std::all_of(corners.begin(), corners.end(), [&](double c) { return c == corners[0]; });
    const QORMathBox2D geometry = box.GetGeometry();
    out << "Activated = " << (box.IsActivated() ? "1" : "0") << "\nId = " << box.GetId() << "\nBoxCorners = ";
    out << corners[0];
    for (std::size_t k = 1; k < corners.size() && !isUniform; ++k) out << ' ' << corners[k];
    // Both x values come before both y values; whoever reads the text has to keep to that order.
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
// What iterators answer for an id beyond the end. AddBox and AddPort do not refuse this number, so
// End is the proper test.
constexpr unsigned NoId = 0xFFFFFFFF;
}

// The position points to the smart pointer in the table, or is null at the end. The getters below
// then answer defaults, so reading beyond the end does no harm.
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
// Answers the computed side, and so Dump writes that one as BoxSide.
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

// Asks the router for its grid each time. After a reset the iterator is therefore at its end, and
// Get answers 0.
bool QORPoly2DOrthogonalRouting::GridXIterator::End() const {
  return !_router->_grid || _position >= _router->_grid->Lines()->at[_axis].size();
}
double QORPoly2DOrthogonalRouting::GridXIterator::Get() const {
  return End() ? 0.0 : _router->_grid->Lines()->at[_axis][_position];
}
