#pragma once

#include <vector>

#include "QORIPolyMesh.h"
#include "QORIPolyTriangleCache.h"

/// Improves the triangles of a mesh by flipping bars, the worst triangle first. A bar is flipped when the
/// worse of its two triangles gains, the two do not fold, and all filters agree. So the run always ends.
/// Borders, bars with more than two triangles and bars on the edges of a body stay.
class QOR_EXPORT QORPolyBarFlip {
 public:
  using TriangleDataManager = QORIPolyTriangleCache<0>::TriangleDataManager;
  using Triangle_Data = QORIPolyTriangleCache<0>::Triangle_Data;

  /// Says which flips are allowed. Factories hand one reference to the caller.
  class QOR_EXPORT Filter : public virtual QORPolyRefCounted {
   public:
    /// Whether the triangle may take part in a flip.
    virtual bool IsTriangleEligible(const Triangle_Data&) { return true; }
    /// The arrays hold the vertices 0 to 3, their positions, and how many triangles each has. The triangles
    /// (0, 1, 2) and (1, 0, 3) would become (0, 3, 2) and (1, 2, 3).
    virtual bool IsFlipValid(const int vertices[], const QORMathPoint points[], const int valences[]) = 0;
    /// Whether a flip is looked for on behalf of this triangle.
    virtual bool IsAFuturCandidate(const Triangle_Data&) { return true; }

    /// The old bar and the new one pass each other at that distance at most.
    static Filter* CreateDistanceFilter(double distance);
    /// No new normal differs from an old one by more than the angle, in radians.
    static Filter* CreateNormalAngleFilter(double angle);
    /// The worse of the two triangles has a shape factor below this one. With `valence`, the flip must not
    /// take the four vertices farther from six triangles each.
    static Filter* CreateShapeFactorValenceFilter(double shapeFactor, bool valence);
  };

  /// The operator holds a reference on all that it is given.
  explicit QORPolyBarFlip(TriangleDataManager* manager) : _manager(manager) {}

  void AddFilter(Filter* filter);
  void SetMesh(QORIPolyMesh* mesh) { _mesh = mesh; }
  /// E_FAIL without a manager or an editable mesh.
  HRESULT Run();

 private:
  class Pass;

  zul::SharedPtr<TriangleDataManager> _manager;
  zul::SharedPtr<QORIPolyMesh> _mesh;
  std::vector<zul::SharedPtr<Filter>> _filters;
};
