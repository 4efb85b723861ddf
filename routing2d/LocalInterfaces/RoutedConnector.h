/*
 * Keeps one connector's computed way together with the ids of its ports, and answers the routing
 * interface's queries from it. The ids are fixed at construction, while `Draw` supplies route,
 * points and drawing together, so what the getters tell depends on the last drawing. Holding the
 * drawing by shared pointer keeps it alive as long as a connector needs it.
 */
#pragma once

#include <map>
#include <memory>

#include "CellRoute.h"
#include "QORPoly2DRoutingConnector.h"
#include "QORPoly2DRoutingConnectorIntersections.h"
#include "QORSharedPtr.h"
#include "RoutedDrawing.h"

namespace Poly::Routing {

/// The router's connector.
class RoutedConnector : public QORPoly2DRoutingConnector {
 public:
  RoutedConnector(unsigned id, unsigned startPort, unsigned endPort)
      : _id(id), _startPort(startPort), _endPort(endPort) {}

  /// Takes over what was computed; without points the connector has no way.
  void Draw(CellRoute route, std::vector<QORMathPoint2D> points,
            std::shared_ptr<const RoutedDrawing> drawing);
  void SetMode(QORPoly2DRouting::ConnectorComputeMode mode) { _mode = mode; }

  unsigned GetId() override { return _id; }
  unsigned GetStartPortId() override { return _startPort; }
  unsigned GetEndPortId() override { return _endPort; }
  int GetNbPoints() override { return static_cast<int>(_points.size()); }
  QORMathPoint2D GetPoint(int index) override;
  // Without points the difference would be -1, so a connector that has no way reports 0 segments.
  int GetNbSegments() override { return std::max(0, GetNbPoints() - 1); }
  QORPoly2DRoutingConnectorIntersections* GetIntersections(int segment) override;
  QORPoly2DRouting::ConnectorComputeMode GetComputeMode() override { return _mode; }
  QORPoly2DRouteIterator* GetRouteIterator() override;

 private:
  friend class RouteWalk;

  unsigned _id, _startPort, _endPort;
  QORPoly2DRouting::ConnectorComputeMode _mode = QORPoly2DRouting::GroupedConnectors;
  CellRoute _route;
  std::vector<QORMathPoint2D> _points;
  std::shared_ptr<const RoutedDrawing> _drawing;
  std::map<int, zul::SharedPtr<QORPoly2DRoutingConnectorIntersections>> _crossings;  ///< those asked for
  // Owned here, so a pointer to it dies with the connector or when another iterator replaces it.
  std::unique_ptr<QORPoly2DRouteIterator> _walk;
};

}  // namespace Poly::Routing
