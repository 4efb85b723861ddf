#pragma once

#include <optional>

#include "PolyBodyInternals.h"
#include "QORIPolyPoint.h"

/// A point that lies on a surface or a curve. Its position is read off there unless one was set: setting it
/// never moves the surface or the curve.
class QOR_EXPORT QORPolyAttachedPoint : public QORIPolyPoint {
 public:
  HRESULT GetPosition(QORMathPoint& position) const final {
    if (!_own) return ReadPosition(position);
    position = *_own;
    return S_OK;
  }
  HRESULT SetPosition(const QORMathPoint& position) final {
    if (!position.IsFinite()) return E_INVALIDARG;
    _own = position;
    return S_OK;
  }

 protected:
  virtual HRESULT ReadPosition(QORMathPoint& position) const = 0;

 private:
  friend class Poly::Bodies::BodySurgery;

  std::optional<QORMathPoint> _own;
};
