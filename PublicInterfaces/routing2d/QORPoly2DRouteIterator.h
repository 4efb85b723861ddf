#pragma once

#include "QORMathPoint2D.h"

/// Walks over the grid cells that a connector crosses, from the cell of its start port to that of its end
/// port.
class QOR_EXPORT QORPoly2DRouteIterator {
 public:
  virtual void Begin() = 0;
  virtual unsigned char End() = 0;
  virtual void Next() = 0;
  virtual int GetCellColumn() = 0;  ///< -1 past the end, as the other numbers
  virtual int GetCellRow() = 0;
  /// Moved apart where connectors share a cell; (0, 0) past the end.
  virtual QORMathPoint2D GetCellCenter() = 0;
  virtual QORMathPoint2D GetRightPoint() = 0;  ///< 0.002 to the right of the centre, seen in travel direction
  virtual QORMathPoint2D GetLeftPoint() = 0;
  /// Numbers of the regions on both sides of the connector in this cell; -1 when the cell keeps no order.
  virtual int GetFirstTrack() = 0;
  virtual int GetSecondTrack() = 0;
  virtual ~QORPoly2DRouteIterator() = default;
};
