#pragma once

#include "QORPolyPolygon2D.h"

namespace Poly::Rays {

/// An observer of a polygon, registered for as long as this object lives.
template <class Observer>
class QORPolyPolygonObserverScope {
 public:
  template <class Layer>
  QORPolyPolygonObserverScope(QORPolyPolygon2D& polygon, Layer& layer) : _polygon(polygon), _observer(layer) {
    polygon.RegisterObserver(&_observer);
  }
  ~QORPolyPolygonObserverScope() { _polygon.UnregisterObserver(&_observer); }
  QORPolyPolygonObserverScope(const QORPolyPolygonObserverScope&) = delete;
  QORPolyPolygonObserverScope& operator=(const QORPolyPolygonObserverScope&) = delete;

 private:
  QORPolyPolygon2D& _polygon;
  Observer _observer;
};

}  // namespace Poly::Rays
