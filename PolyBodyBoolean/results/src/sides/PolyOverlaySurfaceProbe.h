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

 private:
  using Corners = std::array<QORMathPoint, 3>;

  bool IsNear(const QORMathPoint& point, double distance) const;

  std::vector<Corners> _triangles;
  mutable std::optional<Poly::EditableBoxTree> _tree;    ///< made when it is first needed
  mutable std::optional<Poly::LineDepths<int>> _depths;  ///< likewise
};

}  // namespace PolyOverlay
