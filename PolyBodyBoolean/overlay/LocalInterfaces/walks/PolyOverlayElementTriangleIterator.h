#pragma once

#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTipTriangleIterator.h"

namespace PolyOverlay {

/// The triangles around a tip, those of the orbit of a bar, or a triangle itself. A null element has none.
class ElementTriangleIterator : public Walk<OrientedTriangle, 16> {
 public:
  explicit ElementTriangleIterator(QORPolyOverlayElement* element) {
    if (!element) return;
    if (const QORPolyOverlayTriangle* triangle = element->AsTriangle()) {
      _items.push_back({triangle->GetFace(), triangle->index, 0});
    } else if (element->IsBar()) {
      for (const OrientedTriangle& around : EdgeOrbit(element->AsBar())) _items.push_back(around);
    } else {
      for (const OrientedTriangle& around : TipTriangleIterator(element->AsTip())) _items.push_back(around);
    }
  }
};

}  // namespace PolyOverlay
