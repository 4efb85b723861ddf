/*
 * Keeps one box's outline, corner clearances, activation flag and ports as data that other code
 * can only read, while the router changes them as a friend.
 */
#pragma once

#include <map>
#include <memory>

#include "QORPoly2DOrthogonalRoutingPort.h"

/// A box that connectors go around.
class QOR_EXPORT QORPoly2DOrthogonalRoutingBox {
 public:
  QORPoly2DOrthogonalRoutingBox(unsigned id, const QORMathBox2D& geometry,
                                const QORPoly2DRouting::CornerLimits& corners)
      : _id(id), _geometry(geometry), _corners(corners) {}
  virtual ~QORPoly2DOrthogonalRoutingBox() = default;

  unsigned GetId() const { return _id; }
  const QORMathBox2D& GetGeometry() const { return _geometry; }
  const QORPoly2DRouting::CornerLimits& GetCornerLimits() const { return _corners; }
  unsigned char IsActivated() const { return _activated; }

 private:
  friend class QORPoly2DOrthogonalRouting;

  unsigned _id;
  QORMathBox2D _geometry;
  QORPoly2DRouting::CornerLimits _corners;
  unsigned char _activated = 1;
  // Keyed by port id, so a walk goes by increasing id; ownership is shared, so erasing an entry
  // destroys the port only if nobody else holds it.
  std::map<unsigned, std::shared_ptr<QORPoly2DOrthogonalRoutingPort>> _ports;
};
