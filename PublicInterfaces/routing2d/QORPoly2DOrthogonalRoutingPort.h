/*
 * Holds what was declared for a port next to the point and side where its connector was attached.
 * The second pair starts as a copy of the first, and the two friend classes can write both.
 */
#pragma once

#include "QORPoly2DRouting.h"

namespace Poly::Routing {
class RoutingRun;
}

/// A place on the side of a box where connectors end.
class QOR_EXPORT QORPoly2DOrthogonalRoutingPort {
 public:
  QORPoly2DOrthogonalRoutingPort(unsigned id, unsigned boxId, QORPoly2DRouting::BoxSide side,
                                 QORPoly2DRouting::PortBehavior behavior, double width, double height,
                                 double point)
      : _id(id),
        _boxId(boxId),
        _side(side),
        _behavior(behavior),
        _point(point),
        _width(width),
        _height(height),
        _computedPoint(point),
        _computedSide(side) {}
  virtual ~QORPoly2DOrthogonalRoutingPort() = default;

  virtual unsigned GetId() const { return _id; }
  virtual unsigned GetBoxId() const { return _boxId; }
  virtual QORPoly2DRouting::BoxSide GetBoxSide() const { return _side; }
  virtual QORPoly2DRouting::PortBehavior GetBehavior() const {
    // The stored behavior is masked here, not overwritten: a port declared Fixed on AnySide
    // answers Free, and Fixed again once its side is Left.
    return _side == QORPoly2DRouting::AnySide ? QORPoly2DRouting::Free : _behavior;
  }
  virtual double GetPoint() const { return _point; }
  virtual double GetWidth() const { return _width; }
  virtual double GetHeight() const { return _height; }

  /// Where the last computation attached the connector; until then as declared.
  double GetComputedPoint() const { return _computedPoint; }
  QORPoly2DRouting::BoxSide GetComputedSide() const { return _computedSide; }

 private:
  friend class QORPoly2DOrthogonalRouting;
  friend class Poly::Routing::RoutingRun;
  // Takes both values back together, since a point only has a meaning along its own side. For a
  // port on AnySide the computed side becomes AnySide again, not one of the four real sides.
  void ForgetComputed() { _computedPoint = _point, _computedSide = _side; }

  unsigned _id, _boxId;
  QORPoly2DRouting::BoxSide _side;
  QORPoly2DRouting::PortBehavior _behavior;
  double _point, _width, _height;
  double _computedPoint;
  QORPoly2DRouting::BoxSide _computedSide;
};
