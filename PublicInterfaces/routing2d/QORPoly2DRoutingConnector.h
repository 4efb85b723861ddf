#pragma once

#include "QORMathPoint2D.h"
#include "QORPoly2DRouting.h"
#include "QORPolyRefCounted.h"

class QORPoly2DRoutingConnectorIntersections;

/// Walks over the grid cells that a connector crosses, from the cell of its start port to that of its end
/// port.
class QOR_EXPORT QORPoly2DRouteIterator {
 public:
  virtual void Begin() = 0;
  virtual unsigned char End() = 0;
  virtual void Next() = 0;
  virtual int GetCellColumn() = 0;  ///< -1 past the end, as the other numbers
  virtual int GetCellRow() = 0;
  virtual QORMathPoint2D
  GetCellCenter() = 0;  ///< moved apart where connectors share a cell; (0, 0) past the end
  virtual QORMathPoint2D GetRightPoint() = 0;  ///< 0.002 to the right of the centre, seen in travel direction
  virtual QORMathPoint2D GetLeftPoint() = 0;
  /// Numbers of the regions on both sides of the connector in this cell; -1 when the cell keeps no order.
  virtual int GetFirstTrack() = 0;
  virtual int GetSecondTrack() = 0;
  virtual ~QORPoly2DRouteIterator() = default;
};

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
