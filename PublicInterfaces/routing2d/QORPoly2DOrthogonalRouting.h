#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "QORPoly2DOrthogonalRoutingBox.h"
#include "QORPoly2DRoutingBaseImpl.h"

namespace Poly::Routing {

class RoutedConnector;

}  // namespace Poly::Routing
class RoutingGrid;
namespace Poly::Routing {

class RoutingRun;

}  // namespace Poly::Routing

/// Routes connectors along horizontal and vertical lines around boxes. Box 0 is the drawing area, in which
/// all connectors stay. Connectors are routed by increasing id; a later one gives way to the earlier ones.
/// One thread at a time.
class QOR_EXPORT QORPoly2DOrthogonalRouting : public QORPoly2DRoutingBaseImpl {
 public:
  /// The version is only kept for `GetVersion`: take 1.
  QORPoly2DOrthogonalRouting(const QORMathBox2D& rootBox, int version);
  QORPoly2DOrthogonalRouting(const QORPoly2DOrthogonalRouting&) = delete;
  QORPoly2DOrthogonalRouting& operator=(const QORPoly2DOrthogonalRouting&) = delete;
  ~QORPoly2DOrthogonalRouting() override;

  HRESULT AddBox(unsigned id, const QORMathBox2D& box, CornerLimits corners) override;
  HRESULT RemoveBox(unsigned id) override;
  HRESULT MoveBox(unsigned id, const QORMathBox2D& box) override;
  HRESULT ChangeBoxCorners(unsigned id, const CornerLimits& corners) override;
  /// The last drawing stays until the next `Compute`, also after `ActivateAllBoxes`, `AddPort` and a change
  /// of settings. All other changes forget it.
  HRESULT ActivateBox(unsigned id, unsigned char activate) override;
  HRESULT ActivateAllBoxes(unsigned char activate) override;
  unsigned char IsBoxActivated(unsigned id) override;
  HRESULT AddPort(unsigned id, int boxId, BoxSide side, PortBehavior behavior, double width, double height,
                  double point) override;
  HRESULT ModifyPortBehavior(unsigned id, PortBehavior behavior) override;
  HRESULT ModifyPortPoint(unsigned id, double point) override;
  HRESULT ModifyPortBoxSide(unsigned id, BoxSide side) override;
  HRESULT GetPortLocation(unsigned id, double& point, BoxSide& side) override;
  HRESULT RemovePort(unsigned id) override;
  HRESULT AddConnector(unsigned id, int portId1, int portId2) override;
  HRESULT RemoveConnector(unsigned id) override;
  /// S_FALSE when neither the mode nor anything else has changed since the last computation. A connector
  /// without any way has no polyline; the others are drawn all the same.
  HRESULT Compute(ConnectorComputeMode mode) override;
  /// E_NOTIMPL when the connector was not drawn.
  HRESULT GetConnector(unsigned id, QORPoly2DRoutingConnector*& connector) override;
  HRESULT GetOneShotConnector(unsigned id, QORPoly2DRoutingConnector*& connector,
                              ConnectorComputeMode mode) override;
  virtual HRESULT GetPort(unsigned id, QORPoly2DOrthogonalRoutingPort*& port);

  HRESULT GetBox(int id, QORPoly2DOrthogonalRoutingBox*& box);
  HRESULT GetBox(unsigned id, QORMathBox2D& box);

  /// What the way costs by which the search of the last connector came into this grid cell: the sizes of the
  /// cells that it crossed, from the middle of the one behind the start port. -1 when the search did not come
  /// here; it only looks where a short way may lead.
  double GetNodeValue(int column, int row, int track) const;
  /// Writes the whole problem as text.
  void Dump(const char* fileName, ConnectorComputeMode mode);

 private:
  template <class Record>
  using Table = std::map<unsigned, Record>;
  /// A position in a table that stays sound when records come and go.
  template <class Record>
  class TableIterator {
   public:
    explicit TableIterator(const Table<Record>& table) : _table(&table) { Begin(); }
    void Begin() { Take(_table->begin()); }
    bool End() const { return _end; }
    void Next() { Take(_table->upper_bound(_id)); }
    const Record* Get() const {
      const auto found = _end ? _table->end() : _table->find(_id);
      return found == _table->end() ? nullptr : &found->second;
    }

   private:
    void Take(typename Table<Record>::const_iterator entry) {
      _end = entry == _table->end();
      if (!_end) _id = entry->first;
    }
    const Table<Record>* _table;
    unsigned _id = 0;
    bool _end = true;
  };

 public:
  /// All iterators walk by increasing id. Past the end they answer the defaults noted here.
  class QOR_EXPORT BoxIterator {
   public:
    explicit BoxIterator(const QORPoly2DOrthogonalRouting& router) : _position(router._boxes) {}
    void Begin() { _position.Begin(); }
    bool End() const { return _position.End(); }
    BoxIterator& operator++() { return _position.Next(), *this; }
    unsigned GetId() const;                ///< 0xFFFFFFFF
    QORMathBox2D GetGeometry() const;      ///< an empty box
    CornerLimits GetCornerLimits() const;  ///< all 0
    unsigned char IsActivated() const;     ///< 0

   private:
    const QORPoly2DOrthogonalRoutingBox* Box() const;
    TableIterator<std::unique_ptr<QORPoly2DOrthogonalRoutingBox>> _position;
  };

  class QOR_EXPORT PortIterator {
   public:
    explicit PortIterator(const QORPoly2DOrthogonalRouting& router) : _position(router._ports) {}
    explicit PortIterator(const QORPoly2DOrthogonalRoutingBox& box) : _position(box._ports) {}
    void Begin() { _position.Begin(); }
    bool End() const { return _position.End(); }
    PortIterator& operator++() { return _position.Next(), *this; }
    unsigned GetId() const;            ///< 0xFFFFFFFF
    unsigned GetBoxId() const;         ///< 0xFFFFFFFF
    BoxSide GetBoxSide() const;        ///< the computed side; `Left`
    PortBehavior GetBehavior() const;  ///< `Fixed`
    double GetPoint() const;           ///< 0.5, as the next three
    double GetWidth() const;
    double GetHeight() const;
    double GetComputedPoint() const;

   private:
    const QORPoly2DOrthogonalRoutingPort* Port() const;
    TableIterator<std::shared_ptr<QORPoly2DOrthogonalRoutingPort>> _position;
  };

  class QOR_EXPORT ConnectorIterator {
   public:
    explicit ConnectorIterator(const QORPoly2DOrthogonalRouting& router) : _position(router._connectors) {}
    void Begin() { _position.Begin(); }
    bool End() const { return _position.End(); }
    ConnectorIterator& operator++() { return _position.Next(), *this; }
    unsigned GetId() const;  ///< 0xFFFFFFFF, as the next two
    unsigned GetStartPortId() const;
    unsigned GetEndPortId() const;

   private:
    TableIterator<zul::SharedPtr<Poly::Routing::RoutedConnector>> _position;
  };

  /// Walks over the coordinates of the vertical lines of the routing grid, by increasing x.
  class QOR_EXPORT GridXIterator {
   public:
    explicit GridXIterator(const QORPoly2DOrthogonalRouting& router) : GridXIterator(router, 0) {}
    void Begin() { _position = 0; }
    bool End() const;  ///< at once while nothing is computed
    GridXIterator& operator++() { return ++_position, *this; }
    double Get() const;  ///< 0 past the end

   protected:
    GridXIterator(const QORPoly2DOrthogonalRouting& router, int axis) : _router(&router), _axis(axis) {}

   private:
    const QORPoly2DOrthogonalRouting* _router;
    int _axis;
    std::size_t _position = 0;
  };
  /// The same for the horizontal lines, by increasing y.
  class QOR_EXPORT GridYIterator : public GridXIterator {
   public:
    explicit GridYIterator(const QORPoly2DOrthogonalRouting& router) : GridXIterator(router, 1) {}
  };

  /// The ports of one box, for the caller to delete; null when there is no such box.
  PortIterator* GetPorts(unsigned boxId) const;

 protected:
  HRESULT ComputeGrid();
  HRESULT ResetGrid();
  HRESULT ResetAll() { return ResetGrid(); }
  /// Widens the drawing area so that connectors can pass around the given box.
  HRESULT UpdateRootBox(const QORMathBox2D& box);

 private:
  friend class Poly::Routing::RoutingRun;

  /// All that decides on a drawing and can change without forgetting it.
  struct Conditions {
    ConnectorComputeMode mode;
    double tolerance, connectorDistance, boxDistance;
    bool isGroupedTogether;
    std::vector<bool> activatedBoxes;  ///< by increasing id
    std::size_t nbPorts;               ///< also those without connector take room

    bool operator==(const Conditions&) const = default;
  };
  Conditions FindConditions(ConnectorComputeMode mode);

  QORPoly2DOrthogonalRoutingPort* FindPort(unsigned id) const;
  QORPoly2DOrthogonalRoutingBox* FindBox(unsigned id) const;
  /// How many connectors name this port.
  int CountConnections(unsigned portId) const;

  Table<std::unique_ptr<QORPoly2DOrthogonalRoutingBox>> _boxes;
  Table<zul::SharedPtr<Poly::Routing::RoutedConnector>> _connectors;
  Table<std::shared_ptr<QORPoly2DOrthogonalRoutingPort>> _ports;
  Table<int> _connections;           ///< by port id, whether or not the port is there
  std::optional<Conditions> _drawn;  ///< for which the present drawing was made; none without a drawing
  std::unique_ptr<RoutingGrid> _grid;
  std::unique_ptr<Poly::Routing::RoutingRun> _run;  ///< on this grid; keeps the state of its last search
};
