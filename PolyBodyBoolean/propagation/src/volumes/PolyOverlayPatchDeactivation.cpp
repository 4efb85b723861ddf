// How the volume filter takes a patch out of the result.

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPropagatorAroundBars.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTipGraph.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayVolumesFilterOperator.h"
#include "PolyOverlayWholeFaces.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOBB.h"

namespace PolyOverlay {

namespace {

/// Cuts a flat closed shell along a cycle of bars near the middle plane of its box, and disables one half.
class DesactivatePatchWithSplit {
 public:
  // The keys are held by reference and must outlive the object.
  DesactivatePatchWithSplit(QORPolyBodyOverlay& overlay, const KeySet<Triangle>& patchKeys)
      : _overlay(overlay), _patchKeys(patchKeys) {}

  /// E_FAIL, with nothing disabled, when no triangle crosses the plane.
  HRESULT Run() {
    QORPolyOBB box;
    if (const HRESULT code = ComputeTrianglesTipsOBB(_overlay, _patchKeys, box); FAILED(code)) return code;
    const QORMathVector& half = box.GetHalfExtents();
    const double extents[] = {half.x, half.y, half.z};
    _origin = box.GetCenter();
    // The shortest half extent shows across which direction the shell is flat: with 5, 3 and 0.1
    // it is the third.
    _direction = box.GetDirection(static_cast<int>(std::min_element(extents, extents + 3) - extents));
    HRESULT code = BuildCut();
    if (SUCCEEDED(code) && _cut.empty()) {
      // Seen from the other side, triangles with two corners above the plane become those with
      // one, unless a corner lies on it. They offer other bars, which may close to a cycle where
      // the first ones did not.
      _direction = -_direction;
      code = BuildCut();
    }
    // A seed without a cycle is enough, since the flood can then tell the two layers apart by
    // their normals.
    return FAILED(code) ? code : _seed.IsNull() ? E_FAIL : Flood();
  }

 private:
  class DeactivationObserver final : public TrianglePropagator::Observer {
    // Triangles are disabled as the flood reaches them, so what it reaches is exactly the half
    // that goes.
    HRESULT TriangleVisited(QORPolyOverlayFace* face, int triangle) override {
      StoreDisabled(face, triangle);
      return S_OK;
    }
  };

  HRESULT BuildCut() {
    TipGraph graph(_overlay);
    const HRESULT code = CollectCutEdges(graph);
    return FAILED(code) ? code : SelectCutCycle(graph);
  }

  /// Of each triangle with just one corner above the plane, the bar opposite to that corner.
  HRESULT CollectCutEdges(TipGraph& graph) {
    const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
    for (const Triangle& key : _patchKeys) {
      QORMathPoint corners[3];
      Tip tips[3];
      if (FAILED(GetTrianglePositions(_overlay, key, corners)) ||
          FAILED(GetTriangleReferenceTipHandles(_overlay, key, tips)))
        return E_FAIL;
      const auto isAbove = [&](const QORMathPoint& p) {
        // A corner on the plane does not count as above.
        return arithmetic.DotSign(_origin, p, _direction) > 0;
      };
      // If only corner 0 is above, the bar runs between corners 1 and 2. It is an existing bar on
      // or below the plane, so the cut follows the mesh and no triangle has to be divided.
      if (std::count_if(corners, corners + 3, isAbove) != 1) continue;
      const auto above = std::find_if(corners, corners + 3, isAbove) - corners;
      if (const HRESULT code = graph.AddBar(tips[(above + 1) % 3], tips[(above + 2) % 3], true); FAILED(code))
        return code;
      // The first such triangle starts the flood. It is kept when the direction is turned.
      if (_seed.IsNull()) _seed = key;
    }
    return S_OK;
  }

  HRESULT SelectCutCycle(TipGraph& graph) {
    std::vector<std::vector<Tip>> cycles;
    HRESULT code = graph.AdvancedBarLinker();
    if (SUCCEEDED(code)) code = graph.GetCycles(cycles);
    // Finding no cycle is not a failure: the cut stays empty, and Run can try the other direction.
    if (FAILED(code) || cycles.empty()) return code;
    // The bars may close to several cycles, of which the one with the greatest perimeter is taken
    // as the way around the shell.
    const std::vector<Tip>& longest = *std::max_element(cycles.begin(), cycles.end(), [&](auto& a, auto& b) {
      return GetCyclePerimeter(_overlay, a) < GetCyclePerimeter(_overlay, b);
    });
    for (std::size_t i = 0; i < longest.size(); ++i) _cut[longest[i]] = longest[(i + 1) % longest.size()];
    return S_OK;
  }

  // Only bars of the cycle itself stop the flood, in whichever direction they are given. With the
  // cycle 1, 2, 3, 4, the bar from 4 to 1 is closed, but one from 1 to 3 can be crossed although
  // both tips are on the cut. The tips are looked up by their permanent references, as the cut
  // holds those.
  bool CanCrossBar(QORPolyOverlayFace* face, int a, int b) const {
    const auto first = _cut.find(GetPermanentRefKey(_overlay, MakeTipKey(face, a)));
    const auto second = _cut.find(GetPermanentRefKey(_overlay, MakeTipKey(face, b)));
    return first == _cut.end() || second == _cut.end() ||
           (first->second != second->first && second->second != first->first);
  }

  /// Without a cut, the layer that looks against the direction goes.
  HRESULT ProcessCrossing(const PropagatorAroundBars::PropagationParameters& parameters,
                          PropagationFront& front) const {
    for (const OrientedTriangle& next : parameters.crossed) {
      QORMathVector normal;
      ComputeFaceTriangleNormal(next.face, next.triangle, normal);
      // With a cut, the closed bars alone limit the flood, and the normal does not matter.
      if (!_cut.empty() || normal * _direction <= 0) PushTriangle(next, front);
    }
    return S_OK;
  }

  HRESULT Flood() {
    for (const Triangle& key : _patchKeys) SpreadOverTriangles(_overlay.GetFace(key.cellId));
    const FloodScope marks(_overlay);
    const auto isInPatch = [&](QORPolyOverlayFace* face, int triangle) {
      return _patchKeys.Contains(Triangle(face, triangle));
    };
    // Both functions are handed over by address, so they are named variables that last until the
    // flood has run.
    const PropagatorAroundBars::Process process =
        std::bind_front(&DesactivatePatchWithSplit::ProcessCrossing, this);
    const PropagatorAroundBars::BarFilter canCross =
        std::bind_front(&DesactivatePatchWithSplit::CanCrossBar, this);
    TrianglePropagator flood(
        zul::MakeShared<PropagatorAroundBars>(isInPatch, &process, &canCross, nullptr).get());
    flood.AddObserver(zul::MakeShared<DeactivationObserver>().get());
    return flood.RunFromTriangle(_overlay.GetFace(_seed.cellId), _seed.triangle);
  }

  QORPolyBodyOverlay& _overlay;
  const KeySet<Triangle>& _patchKeys;
  QORMathPoint _origin;
  QORMathVector _direction;
  std::map<Tip, Tip> _cut;  ///< the next tip along the cycle
  Triangle _seed;           ///< the first triangle that crosses the plane
};

}  // namespace

/// `volume` is the one that is merged, and `single` says that it has no other patch.
HRESULT VolumesFilterOperator::DesactivatePatchFromResult(int patch, int volume, bool single) {
  // A shell that is the only patch of its volume can lose one half and keep the other as a single
  // layer. If the split fails, the whole patch is disabled below, with 0 in place of the merged
  // volume to compare with.
  if (single && _splitIsolatedVolumeShell) {
    KeySet<Triangle> keys;
    for (const Triangle& key : GetTriangles(patch)) keys.Insert(key);
    if (SUCCEEDED(DesactivatePatchWithSplit(_overlay, keys).Run())) return S_OK;
    volume = 0;
  }
  return _patchInfo->Visit(patch, [&](const Triangle& key) {
    QORPolyOverlayFace* const face = _overlay.GetFace(key.cellId);
    // The sign tells on which side the merged volume lies: -1 if it is behind the triangle, 1
    // otherwise.
    StoreDisabled(face, key.triangle, GetSideRepresentatives(face, key.triangle).first == volume ? -1 : 1);
    return S_OK;
  });
}

}  // namespace PolyOverlay
