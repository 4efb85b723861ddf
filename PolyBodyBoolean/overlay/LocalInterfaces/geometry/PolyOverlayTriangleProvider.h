#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Hands out triangles of which somebody asks whether the triangles of an overlay cover them.
class TriangleProvider {
 public:
  virtual ~TriangleProvider() = default;
  /// Where the overlay's triangles are looked up.
  virtual const ITriangleIndex* GetTree() const = 0;
  /// Returns true for a triangle of the overlay that may serve as a cover.
  virtual bool Accept(const Triangle& triangle) const = 0;
  virtual bool IsDone() const = 0;
  virtual HRESULT Next(QORMathPoint corners[3]) = 0;

  double distance = 0;  ///< how far away a cover may be
};

/// Returns true as soon as one of the provider's triangles is not covered: no accepted triangle comes within
/// the distance of it, or none within the distance of its centroid. After a failure, which `status` tells, it
/// is false.
bool FindUncoveredTriangle(TriangleProvider& provider, const QORPolyBodyOverlay& overlay,
                           HRESULT* status = nullptr);

}  // namespace PolyOverlay
