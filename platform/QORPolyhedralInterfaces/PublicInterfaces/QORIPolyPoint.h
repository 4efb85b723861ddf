#pragma once

#include "QORIPolyObject.h"
#include "QORMathPoint.h"

/// Geometry of a vertex: a position in space, free or read off a surface or a curve.
class QOR_EXPORT QORIPolyPoint : public QORIPolyObject {
 public:
  QORIPolyPoint* CastToPolyPoint() override { return this; }

  virtual HRESULT GetPosition(QORMathPoint& position) const = 0;
  virtual HRESULT SetPosition(const QORMathPoint& position) = 0;
};
