#pragma once

#include "QORIPolyPoint.h"

/// A free point in space.
class QOR_EXPORT QORPolyPoint final : public QORIPolyPoint {
 public:
  /// With one reference for the caller.
  static QORPolyPoint* New(const QORMathPoint& position = {});

  HRESULT GetPosition(QORMathPoint& position) const override;
  HRESULT SetPosition(const QORMathPoint& position) override;

 private:
  QORMathPoint _position;
};
