#pragma once

#include <array>
#include <optional>
#include <vector>

#include "PolyEditableBoxTree.h"
#include "PolyLineDepths.h"
#include "PolyOverlayForward.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// Tells where points lie in a surface, and what of it is near them. Must not be asked by two threads at
/// once.
class SurfaceProbe {
 public:
  void Add(const QORPolyOverlayFace* face, int triangle, bool isReversed = false);
  void Add(const QORPolyOverlayOperand* operand);

  /// Returns how often the surface goes around the point, which is 0 outside a solid, or nothing if it comes
  /// as near as `clearance`.
  std::optional<int> GetDepth(const QORMathPoint& point, double clearance) const;
  /// Looks for a triangle within the distance that is nearly square to the normal. Returns +1 if it turns the
  /// same way, -1 if it turns the opposite way, 0 if there is none.
  int FindParallel(const QORMathPoint& point, const QORMathVector& normal, double distance) const;

 private:
  using Corners = std::array<QORMathPoint, 3>;

  /// Calls `visit` with each triangle within the distance, until it answers false.
  template <class Visit>
  void ForEachNear(const QORMathPoint& point, double distance, const Visit& visit) const;

  std::vector<Corners> _triangles;
  mutable std::optional<Poly::EditableBoxTree> _tree;    ///< made when it is first needed
  mutable std::optional<Poly::LineDepths<int>> _depths;  ///< likewise
};

}  // namespace PolyOverlay
