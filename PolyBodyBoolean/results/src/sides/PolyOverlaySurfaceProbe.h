#pragma once

#include <optional>
#include <vector>

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// A plain list of triangles that tells where points lie, for the few questions that no contact answers. Each
/// costs a pass over the list.
class SurfaceProbe {
 public:
  void Add(const QORPolyOverlayFace* face, int triangle, bool isReversed = false);
  void Add(const QORPolyOverlayOperand* operand);
  std::size_t GetNbTriangles() const { return _facets.size(); }

  /// Returns how often the surface goes around the point, which is 0 outside a solid, or nothing if it comes
  /// as near as `clearance`.
  std::optional<int> GetDepth(const QORMathPoint& point, double clearance) const;
  /// Looks for a triangle within the distance that is nearly square to the normal. Returns +1 if it turns the
  /// same way, -1 if it turns the opposite way, 0 if there is none.
  int FindParallel(const QORMathPoint& point, const QORMathVector& normal, double distance) const;

 private:
  /// The axes are such that no model is aligned with them, so that a vertical line hardly ever passes through
  /// the side of a triangle.
  struct Facet {
    QORMathPoint corners[3], low, high;
    bool IsNear(const QORMathPoint& point, double distance) const;
  };

  std::vector<Facet> _facets;
};

}  // namespace PolyOverlay
