#pragma once

#include <cstddef>

#include "PolyOverlayForward.h"

// Orders, equalities and hashes of cells and records. None depends on an address.

namespace PolyOverlay {

/// By id. False when either is null.
bool CellLess(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b);  // spare
bool ElementLess(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b);

/// True if both contacts lie on the same two elements, in either order.
bool HaveSameSupports(const QORPolyOverlayContact* a, const QORPolyOverlayContact* b);
/// The same for a point and a segment; false when the point lacks a support.
bool HaveSameSupportsAsSegment(const QORPolyOverlayPoint* point, const QORPolyOverlaySegment* segment);
/// Returns -1, 0 or 1, by the larger id of the two supports and then by the smaller.
int CompareBySupports(const QORPolyOverlayContact* a, const QORPolyOverlayContact* b);

/// True if both segments have the same supports and the same ends, in either order. Supports count only when
/// all four are set.
bool IsSameContact(const QORPolyOverlaySegment* a, const QORPolyOverlaySegment* b);
/// Returns -1, 0 or 1, by the supports and then by those of the lower and of the higher end.
int CompareContacts(const QORPolyOverlaySegment* a, const QORPolyOverlaySegment* b);
/// Equal for segments that IsSameContact takes for the same.
unsigned HashContact(const QORPolyOverlaySegment* segment);

/// Equal for equal positions, also where one has 0.0 and the other -0.0.
unsigned PositionHash(const QORMathPoint& position);

/// For Poly::Set and Poly::Map: sides of points are one key when they lie at the same position on one
/// element.
struct CopointComparator {  // spare
  static bool Equal(const QORPolyCopoint* a, const QORPolyCopoint* b);
  static std::size_t Hash(const QORPolyCopoint* side);
};

/// Sides of segments are one key when they join the same two places on one element, in either direction.
struct CosegmentComparator {
  static bool Equal(const QORPolyCosegment* a, const QORPolyCosegment* b);
  static std::size_t Hash(const QORPolyCosegment* side);
};

}  // namespace PolyOverlay
