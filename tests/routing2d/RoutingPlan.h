/*
 * Makes random orthogonal routing problems, feeds them to a router and reads the routes back.
 * RandomPlan draws boxes, ports and connectors into a Plan, Fill copies them into a router, and
 * Polylines collects the points found there for each connector. Nothing here starts the routing
 * itself; that is left to the caller between Fill and Polylines. Ids are vector positions counted
 * from 1, except that the drawing area takes position 0 of the boxes.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <map>
#include <queue>
#include <set>
#include <vector>

#include "QORPoly2DOrthogonalRouting.h"
#include "QORPoly2DRoutingConnector.h"
#include "QORSharedPtr.h"
#include "RandomCases.h"

namespace test {

using Routing = QORPoly2DRouting;
using Points = std::vector<QORMathPoint2D>;

/// A routing problem as plain data, so that it can be changed and solved in other ways.
struct Plan {
  struct Port {
    unsigned box;
    Routing::BoxSide side;
    Routing::PortBehavior behavior;
    double point;
  };
  std::vector<QORMathBox2D> boxes;              ///< the first one is the drawing area
  std::vector<Port> ports;                      ///< ids from 1
  std::vector<std::pair<int, int>> connectors;  ///< port ids; ids from 1
  double portWidth = 0, portHeight = 0;

  void Fill(QORPoly2DOrthogonalRouting& router) const {
    // Starting at 1 leaves out the drawing area and makes the id of a box equal to its position,
    // which Port::box relies on.
    for (unsigned k = 1; k < boxes.size(); ++k) router.AddBox(k, boxes[k], {});
    for (unsigned k = 0; k < ports.size(); ++k)
      router.AddPort(k + 1, ports[k].box, ports[k].side, ports[k].behavior, portWidth, portHeight,
                     ports[k].point);
    for (unsigned k = 0; k < connectors.size(); ++k)
      router.AddConnector(k + 1, connectors[k].first, connectors[k].second);
  }

  // `t` runs from 0 to 1 counterclockwise around the box. For a box from (0, 0) to (10, 4) and t =
  // 0.25, Left gives (0, 3), Right (10, 1), Top (7.5, 4) and the bottom (2.5, 0). Every other side
  // value is taken as the bottom.
  QORMathPoint2D PointOf(unsigned box, Routing::BoxSide side, double t) const {
    const QORMathBox2D& b = boxes[box];
    switch (side) {
      case Routing::Left:
        return {b.xmin, b.ymax - t * (b.ymax - b.ymin)};
      case Routing::Right:
        return {b.xmax, b.ymin + t * (b.ymax - b.ymin)};
      case Routing::Top:
        return {b.xmax - t * (b.xmax - b.xmin), b.ymax};
      default:
        return {b.xmin + t * (b.xmax - b.xmin), b.ymin};
    }
  }
};

/// Boxes scattered over the area, apart from each other by at least `gap`; connectors between random sides.
inline Plan RandomPlan(Random& random, int boxes, int connectors, double gap, bool onlyFixed) {
  Plan plan;
  plan.boxes.push_back(QORMathBox2D({0, 0}, {100, 100}));
  // Ends after 20 tries per wanted box, so a crowded area can get fewer boxes than asked for.
  // `boxes` must be at least 1, since the ports below need a box to sit on.
  for (int tries = 0; tries < 20 * boxes && static_cast<int>(plan.boxes.size()) <= boxes; ++tries) {
    const double x = Uniform(random, gap, 85), y = Uniform(random, gap, 85);
    const QORMathBox2D box({x, y},
                           {x + Uniform(random, 3, 14 - gap / 2), y + Uniform(random, 3, 14 - gap / 2)});
    // Starts behind the drawing area, which would overlap everything. Two boxes collide only if
    // they come closer than `gap` in x and in y.
    const bool isFree =
        std::none_of(plan.boxes.begin() + 1, plan.boxes.end(), [&](const QORMathBox2D& other) {
          return box.xmin < other.xmax + gap && other.xmin < box.xmax + gap && box.ymin < other.ymax + gap &&
                 other.ymin < box.ymax + gap;
        });
    if (isFree) plan.boxes.push_back(box);
  }
  const int count = static_cast<int>(plan.boxes.size());
  for (int k = 0; k < connectors; ++k) {
    // Both ends may land on the same box. The braces fix the order of the draws from left to
    // right, whatever the compiler.
    for (int end = 0; end < 2; ++end)
      plan.ports.push_back({static_cast<unsigned>(UniformInt(random, 1, count - 1)),
                            static_cast<Routing::BoxSide>(UniformInt(random, 0, onlyFixed ? 3 : 4)),
                            static_cast<Routing::PortBehavior>(onlyFixed ? 0 : UniformInt(random, 0, 2)),
                            Uniform(random, 0.1, 0.9)});
    // Connector id 2 (k = 1) joins ports 3 and 4.
    plan.connectors.push_back({2 * k + 1, 2 * k + 2});
  }
  return plan;
}

/// The polyline of each connector, empty where there is none.
inline std::vector<Points> Polylines(QORPoly2DOrthogonalRouting& router, std::size_t count) {
  std::vector<Points> lines(count);
  for (std::size_t k = 0; k < count; ++k) {
    QORPoly2DRoutingConnector* connector = nullptr;
    // A failed lookup leaves an empty line in place, so lines[k] still belongs to connector k + 1.
    if (FAILED(router.GetConnector(static_cast<unsigned>(k + 1), connector))) continue;
    for (int i = 0; i < connector->GetNbPoints(); ++i) lines[k].push_back(connector->GetPoint(i));
    connector->Release();
  }
  return lines;
}

// Gives 0 for an empty polyline or a single point.
inline double Length(const Points& points) {
  double length = 0;
  for (std::size_t k = 1; k < points.size(); ++k) length += points[k].DistanceTo(points[k - 1]);
  return length;
}

}  // namespace test
