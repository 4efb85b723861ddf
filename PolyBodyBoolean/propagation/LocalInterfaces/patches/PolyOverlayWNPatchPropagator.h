#pragma once

#include <memory>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayPatchCPBMBuilder.h"
#include "PolyOverlaySeeding.h"
#include "QORSharedPtr.h"

namespace PolyOverlay {

/// Gives the triangles of a conformal overlay the winding numbers of all operands and the numbers of the
/// volumes beside them, as `QORPolyOverlayWNPropagator` does, but patch by patch: of all the bars at which
/// the same patches meet, only one is ever walked around. One object serves one run.
class WNPatchPropagator {
 public:
  explicit WNPatchPropagator(QORPolyBodyOverlay& overlay);
  ~WNPatchPropagator();

  /// The jumps must be in place; those of a surface must be 0. The volumes are numbered without gaps, from 1
  /// for the unbounded one. E_FAIL, with nothing written, when the numbers contradict each other or the
  /// surface of a solid ends.
  HRESULT ComputeSolidWN();

 private:
  using Face = QORPolyOverlayFace;
  using Point = QORPolyOverlayExactPoint;

  /// What holds in the space on one side of a patch.
  struct Region {
    std::vector<int> windings;  ///< by operand
    int volume = 1;
  };
  /// All of it is said of the seed. A triangle that is turned against the seed has the sides exchanged.
  struct PatchRecord {
    std::vector<int> jumps, backs;
    bool isProcessed = false;
    int volumes[2] = {0, 0};  ///< at the back and in front
  };
  struct BarTriangle {
    Triangle key;
    bool isReversed;  ///< the turn around the bar meets its back first
  };

  bool SameMultiplicity(const Triangle& a, const Triangle& b) const;
  void ReduceBar(const std::vector<Bar>& bars);
  std::vector<OrientedTriangle> CollectBarTriangles(const Bar& bar) const;
  int GetPatchOfKey(const Triangle& key) const;
  bool IsProcessed(const Face* face, int triangle) const;
  Region GetPatchSide(const Triangle& key, bool back) const;
  bool SetPatchSide(const Triangle& key, const Region& region, bool back);
  void Resolve(const Triangle& key, const Region& region, bool back);
  void PropagateFromPatch(int patch);
  void PropagatePatches();
  void ApplyOnOverlay();

  // First values
  void ProcessPatches(const Triangle& start);
  void SeedFromBelow(Face* face, int triangle, int seedVertex, const Region& below);
  void SeedAroundVertex(Face* face, int seedVertex);
  void SeedAlongRay(Face* face, int triangle);
  std::vector<OrientedTriangle> CollectFan(Face* face, int seedVertex) const;
  BarTriangle GetFirstTriangleAroundBar(const SeedEdgeRecord& bar, const Point& seed,
                                        const Point& reference) const;

  QORPolyBodyOverlay& _overlay;
  Poly::DisjointSets _volumes{2};  ///< 0 is none, and 1 the unbounded one
  std::shared_ptr<CPBMLayer> _patches;
  std::vector<PatchRecord> _records;
  std::size_t _nbProcessed = 0;
  std::vector<std::vector<int>> _patchBars;             ///< by patch: its places in `_barTriangles`
  std::vector<std::vector<BarTriangle>> _barTriangles;  ///< of each bar that is left, in their turning order
  zul::SharedPtr<QORBVHTree> _faceTree;
  FindTriangleBelow _finder;
};

}  // namespace PolyOverlay
