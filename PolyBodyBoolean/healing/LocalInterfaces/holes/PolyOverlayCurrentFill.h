#pragma once

#include "PolyOverlayHoleCycles.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlaySearchIndexes.h"
#include "PolyOverlayTriangleProvider.h"
#include "QORPolyTriangleKDTree.h"

class QORIPolyMesh;

// The border of a lone sheet looks like that of a hole. These tell whether a fill would only double the
// sheet.
namespace PolyOverlay {

/// Finds the triangles that the cycle encloses on the surface, and their area. The set is empty unless they
/// reach all its tips and have less than `maxArea`.
HRESULT GetCurrentManifoldFill(const QORPolyBodyOverlay& overlay, const HoleCycle& cycle,
                               KeySet<Triangle>& triangles, double& area, double maxArea);

/// Offers the triangles of a fill to `FindUncoveredTriangle`, with a patch of the overlay as their cover.
class MeshPatchOverlapQuery final : public TriangleProvider, private ITriangleIndex {
 public:
  /// Nothing is copied. The fill must have no gaps in its numbers.
  MeshPatchOverlapQuery(const QORPolyBodyOverlay& overlay, const QORIPolyMesh& fill,
                        const KeySet<Triangle>& patch);

  const ITriangleIndex* GetTree() const override { return _tree.IsUpToDate() ? this : nullptr; }
  bool Accept(const Triangle& triangle) const override { return _patch.Contains(triangle); }
  bool IsDone() const override;
  HRESULT Next(QORMathPoint corners[3]) override;

 private:
  HRESULT Update(unsigned) override { return S_FALSE; }
  HRESULT GetElementsInRange(const QORMathPoint triangle[3], double range,
                             KeySet<Triangle>& found) const override;

  const QORIPolyMesh& _fill;
  const KeySet<Triangle>& _patch;
  QORPolyTriangleKDTree<Triangle> _tree;
  int _nbOffered = 0;
};

}  // namespace PolyOverlay
