#pragma once

#include <vector>

#include "QORMathPoint.h"

class QORPolyBodyOverlay;

namespace PolyOverlay {

/// Places of a surface on both sides of each line along which a solid passes through it. They tell whether a
/// cut surface has lost or kept a part that lies on the wrong side of the solid, also where a curve is
/// missing, so that parts on both sides of it hang together.
class PlacesBesideCuts {
 public:
  /// To be made before any segment of the overlay is dropped. The operand `surface` is cut by the other one.
  PlacesBesideCuts(const QORPolyBodyOverlay& overlay, int surface);

  /// Asked after the cut, when the parts inside or outside of the solid have been selected. Returns true if a
  /// place was dropped that had to stay, or the other way round. Those close to the solid do not count.
  bool HasMisplaced(const QORPolyBodyOverlay& overlay, bool keepsInside) const;

 private:
  struct Place {
    QORMathPoint point;
    bool isInside;  ///< as far as the triangle of the solid tells that passes through the surface beside it
  };

  int _surface;
  double _tolerance;
  std::vector<Place> _places;
};

}  // namespace PolyOverlay
