#pragma once

#include <set>

#include "PolyOverlayKeys.h"
#include "PolyOverlayRecords.h"

class QORPolyOverlayDebug;

namespace PolyOverlay {

/// Splits a bar in the middle in all its faces and writes the tip of the new vertex. The bar's record goes.
HRESULT SplitBarAtMidpoint(QORPolyOverlayBar* bar, QORPolyOverlayTip*& tip);

/// Bisects the triangles that touch much smaller ones of the other operand, before the overlay is cut, so
/// that no large triangle has to take a long curve as a fan of slivers. The contacts are handed on to the
/// halves.
///
/// A triangle is split at its longest edge, after the neighbours there whose longest edge is another one.
class ContactTriangleRefiner {
 public:
  /// Only bars of more than twice this length are split.
  explicit ContactTriangleRefiner(double length) : _length(length) {}

  /// S_FALSE when nothing was split. The debug context may be null.
  HRESULT Run(QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug);

 private:
  /// The squared length of the longest edge; 0 for a triangle that is gone.
  double GetSquareLength(const Triangle& triangle, Bar* longest = nullptr) const;
  void Watch(const QORPolyOverlayPoint* point);
  /// The smallest of the triangles at least twice as long that one point of this triangle touches, or the
  /// null key.
  Triangle FindCandidate(const Triangle& current, double squareLength) const;
  /// Splits one bar on the way to the triangle's longest edge. Returns false when that may not be split.
  bool Bisect(Triangle triangle);

  double _length;
  QORPolyBodyOverlay* _overlay = nullptr;
  /// By squared length. Entries of triangles that have changed are passed over.
  std::set<std::pair<double, Triangle>> _queue;
};

}  // namespace PolyOverlay
