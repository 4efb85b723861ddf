#pragma once

#include "QORPoly2DRouteIterator.h"
#include "QORPoly2DRouting.h"
#include "QORPolyRefCounted.h"

class QORPoly2DRoutingConnectorIntersections;

/// A connector as it was drawn by the last computation: a polyline of alternating horizontal and vertical
/// segments. It stays as it is when its router goes.
class QOR_EXPORT QORPoly2DRoutingConnector : public QORPolyRefCounted {
 public:
  virtual unsigned GetId() = 0;
  virtual unsigned GetStartPortId() = 0;
  virtual unsigned GetEndPortId() = 0;
  virtual int GetNbPoints() = 0;
  virtual QORMathPoint2D GetPoint(int index) = 0;  ///< from 0; (0, 0) when there is no such point
  virtual int GetNbSegments() = 0;
  /// The crossings on a segment, counted from 0, with a reference for the caller; null when there are none.
  virtual QORPoly2DRoutingConnectorIntersections* GetIntersections(int segment) = 0;
  virtual QORPoly2DRouting::ConnectorComputeMode GetComputeMode() = 0;
  virtual QORPoly2DRouteIterator* GetRouteIterator() = 0;  ///< owned by the connector

 protected:
  QORPoly2DRoutingConnector() = default;
};
