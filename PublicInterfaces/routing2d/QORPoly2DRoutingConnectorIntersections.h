#pragma once

#include "QORMathPoint2D.h"
#include "QORPolyRefCounted.h"

/// Where other connectors cross one segment of a connector, in the segment's direction of travel. A cursor
/// walks over the crossings. Without `Begin`, it is put on the first one when it is moved or asked about one.
class QOR_EXPORT QORPoly2DRoutingConnectorIntersections : public QORPolyRefCounted {
 public:
  virtual int GetConnectorId() = 0;  ///< the connector that the segment belongs to
  virtual int GetNbIntersections() = 0;
  virtual void Begin() = 0;
  virtual unsigned char End() = 0;
  virtual void Next() = 0;
  virtual QORMathPoint2D GetPoint() = 0;  ///< (0, 0) when the cursor is past the end
  virtual int GetOtherConnectorId() = 0;  ///< -1 when the cursor is past the end
  virtual unsigned char IsVertical() = 0;

 protected:
  QORPoly2DRoutingConnectorIntersections() = default;
};
