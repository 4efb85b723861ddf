#pragma once

#include "PolyOverlayContactRecord.h"

namespace PolyOverlay {

/// Walks the points of a contact record, and tells where the current one lies on side 0 or 1. For callers
/// that take the records themselves instead of having them registered.
class TriangleIntersectionIterator {
 public:
  explicit TriangleIntersectionIterator(const ContactRecord& record) : _record(&record) {}

  bool IsEnd() const { return _position >= _record->points.size(); }
  TriangleIntersectionIterator& operator++() {
    ++_position;
    return *this;
  }

  /// Null unless the point is registered.
  QORPolyOverlayPoint* GetOverlayPoint() const { return Get().GetOverlayPoint(); }
  /// Writes the place and the weights of the element's vertices. Fails for a registered point that is no
  /// vertex.
  HRESULT GetLocation(int side, int& place, double weights[3]) const;
  /// Writes the smallest element that holds the point, which is created when it has no record, and the
  /// weights of that element's own vertices.
  HRESULT GetSupportCoordinates(const QORPolyBodyOverlay& overlay, int side, double weights[3],
                                QORPolyOverlayElement*& element) const;
  /// Returns the side of a registered point that lies on this element, else null.
  QORPolyCopoint* GetCopointOnSide(int side) const;  // spare
  /// Returns the key of the vertex at which the point lies, else the null key.
  Tip GetTipKey(const QORPolyBodyOverlay& overlay, int side) const;
  /// Returns true if the point is one and the same vertex of both elements.
  bool IsSameTip(const QORPolyBodyOverlay& overlay) const;  // spare

 private:
  const ContactPointRecord& Get() const { return _record->points[_position]; }

  const ContactRecord* _record;
  unsigned _position = 0;
};

}  // namespace PolyOverlay
