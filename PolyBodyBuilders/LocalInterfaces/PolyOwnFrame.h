#pragma once

#include <span>

#include "PolyForm.h"

namespace Poly::Builders {

/// A frame that moves, turns and grows with the model: what is decided in it does not hang on where the model
/// lies, nor on its unit. The points' middle is the origin, their main directions are the axes, and all of
/// them lie within 1/2 of the origin.
class PolyOwnFrame {
 public:
  PolyOwnFrame() = default;
  explicit PolyOwnFrame(std::span<const QORMathPoint> points);

  QORMathPoint ToOwn(const QORMathPoint& point) const {
    const QORMathVector away = ToOwn((point - _middle) / _size);
    return {away.x, away.y, away.z};
  }
  /// Only turns the vector.
  QORMathVector ToOwn(const QORMathVector& v) const { return {v * _axes[0], v * _axes[1], v * _axes[2]}; }
  double GetSize() const { return _size; }
  PolyForm ToModel(PolyForm form) const {
    form.origin = _middle + Turn(form.origin.ToVector()) * _size;
    form.direction = Turn(form.direction);
    form.radius *= _size;
    return form;
  }

 private:
  QORMathVector Turn(const QORMathVector& v) const {
    return _axes[0] * v.x + _axes[1] * v.y + _axes[2] * v.z;
  }

  QORMathPoint _middle;
  QORMathVector _axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  double _size = 1;
};

}  // namespace Poly::Builders
