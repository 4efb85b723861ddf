/*
 * Finds the outer hulls of the bodies in an overlay and writes them as jumps, the signed numbers
 * stored per triangle. Triangles are first gathered into patches, and patches that meet at bars
 * into groups. For each group a seed is found at its lowest point, and a walk from there carries
 * the jump from patch to patch along the outer side. FilterInvalidMultiplicity then builds the
 * patches anew from these jumps and, where patches touch in a contact, keeps the largest and
 * clears the rest. The jumps must therefore be written before the filter runs.
 */
#include "PolyHWOExternalHulls.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>

#include "PolyComparePoints.h"
#include "PolyDisjointSets.h"
#include "PolyHWOPatches.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPropagatorAroundBars.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORProgressCallback.h"
#include "QORTolerance.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

using Crossing = PropagatorAroundBars::PropagationParameters;

HRESULT Finish(HRESULT code, QORProgressCallback* progress) {
  return progress && !progress->SetProgress(100, 100) ? FirstFailure(code, E_ABORT) : code;
}

HRESULT CreateHullPatches(QORPolyBodyOverlay& overlay, const HullOptions& options, bool useWinding,
                          TrianglePatchLayerLocal& layer) {
  const HRESULT code = CreatePatches(overlay, CellPredicate(), FacePredicate(), useWinding, layer, true);
  // Patches with a border stay only when the volume filter is on and the contact mode is basic.
  // GetVolumes can measure them as well, since it closes them from the middle of their box.
  if (FAILED(code) || (options.volumesRatio != 0 && options.isBasicContactMode)) return code;
  return RemovePatchesWithBorder(overlay, layer);
}

HRESULT GetPatchIdWithBorder(QORPolyBodyOverlay& overlay, const TrianglePatchLayerLocal& layer,
                             KeySet<int>& patches) {
  const PropagatorAroundBars::SideFilter isActive = [&](QORPolyOverlayFace* face, int triangle) {
    return layer.GetActivePatchOf(Triangle(face, triangle)) >= 0;
  };
  const PropagatorAroundBars::Process process = [&](const Crossing& bar, PropagationFront& front) {
    // Only active triangles are crossed, so an empty list means that no other active triangle lies
    // at this bar and the patch is open there. Switching off a patch can therefore open its
    // neighbours.
    if (bar.crossed.empty()) patches.Insert(layer.GetPatchOf(bar.triangle.GetKey()));
    return PushEachCrossedTriangle(bar, front);
  };
  return Propagate(overlay, nullptr, &isActive, &process, nullptr, nullptr, nullptr, false);
}

/// Unites the patches that end at a bar.
void ProcessBar(const EdgeOrbit& orbit, const TrianglePatchLayerLocal& layer, DisjointSets& sets) {
  SmallVector<int, 8> patches;
  for (const OrientedTriangle& around : orbit)
    if (const int patch = layer.GetActivePatchOf(around.GetKey()); patch >= 0) patches.push_back(patch);
  int anchor = -1;
  for (const int patch : patches) {
    // A patch with two or more triangles here runs through the bar and does not end at it. With
    // patches 3, 3, 5 and 7 around the bar, 3 is passed over and 5 and 7 are united.
    if (std::count(patches.begin(), patches.end(), patch) != 1) continue;
    if (anchor < 0) anchor = patch;
    sets.Unite(anchor, patch);
  }
}

/// Finds a triangle of the hull at its lowest point; `sign` becomes +1 if its normal points outwards. The
/// flattest bar at that point is seen from below, and so is the first triangle that a turn around it meets
/// from there.
HRESULT FindExternalHullSeed(FaceTriangleFilter accepts, const PatchConnexePerBarManifold& lowest,
                             OrientedTriangle& seed, int& sign) {
  const QORMathPoint& origin = lowest.lowestPoint;
  FaceVertex from{nullptr, 0};
  int to = 0;
  double leastSlope = std::numeric_limits<double>::infinity();
  for (const OrientedTriangle& around : CoTipIterator(lowest.lowestCell, lowest.lowestVertex)) {
    if (!accepts(around.face, around.triangle)) continue;
    for (const int corner : {1, 2}) {
      const QORMathVector direction = around.GetPosition(corner) - origin;
      // The slope is the rise per unit of length, so (3, 0, 4) gives 0.8 and (4, 0, 3) gives 0.6,
      // and the second is flatter. No direction within the hull goes down from its lowest point.
      const double slope = direction.z / direction.Norm();
      // The negated test also turns away a bar of zero length, whose slope is not a number.
      if (!(slope < leastSlope)) continue;
      leastSlope = slope;
      from = {around.face, around.vertex[0]};
      to = around.vertex[corner];
    }
  }
  std::vector<OrientedTriangle> onBar;
  if (from.face) CollectTrianglesAroundFaceBar(from.face, from.vertex, to, accepts, onBar);
  if (onBar.empty()) return E_FAIL;
  const QORMathPoint start = onBar[0].GetPosition(0);
  // The distance grows with the height, so that rounding can't swallow it at large coordinates. A
  // z of 0.5 gives -0.5, and a z of -2000 gives -4000.
  const QORMathPoint below(start.x, start.y, start.z - std::max(1.0, std::abs(start.z)));
  seed = TrianglesAroundBarOrder(onBar, onBar[0].GetExactPosition(0), onBar[0].GetExactPosition(1),
                                 QORPolyOverlayExactPoint(below))[0];
  sign = seed.IsReversed() ? 1 : -1;
  return S_OK;
}

/// Walks over the outer side of a hull, patch after patch, and writes its jumps.
class PatchPropagatorExternalHull {
 public:
  explicit PatchPropagatorExternalHull(const TrianglePatchLayerLocal& layer) : _layer(layer) {}

  HRESULT PropagateExternalHull(const PropagatorAroundBars::SideFilter& accepts,
                                const OrientedTriangle& seed) {
    // The propagator gets the address of this function, so it has to outlive the flood below.
    const PropagatorAroundBars::Process process = [this](const Crossing& bar, PropagationFront& front) {
      return CrossBar(bar, front);
    };
    TrianglePropagator flood(
        zul::MakeShared<PropagatorAroundBars>(accepts, &process, nullptr, nullptr).get());
    _pending[_layer.GetPatchOf(seed.GetKey())].push_back(seed);
    while (!_pending.empty()) {
      // The entry is taken out of the map before its starts are walked. A start that CrossBar adds
      // for the same patch meanwhile goes into a new entry and leaves the list being read alone.
      const auto next = _pending.extract(_pending.begin());
      for (const OrientedTriangle& start : next.mapped())
        if (const HRESULT code = flood.RunFromTriangle(start.face, start.triangle); FAILED(code)) return code;
    }
    return S_OK;
  }

 private:
  // Decides where the walk goes on from a triangle at one of its bars, and gives the triangle it
  // reaches its jump. If the current patch goes on across the bar, the walk stays in it; otherwise
  // it turns to the neighbour on the outer side.
  HRESULT CrossBar(const Crossing& bar, PropagationFront& front) {
    if (bar.crossed.empty()) return S_OK;
    const int current = _layer.GetPatchOf(bar.triangle.GetKey());
    SmallVector<int, 8> patches;
    for (const OrientedTriangle& other : bar.crossed) patches.push_back(_layer.GetPatchOf(other.GetKey()));
    const auto isFolded = [&](int patch) {
      // A patch is folded when it has three or more triangles at the bar, counting the current
      // one. With current patch 4, the crossed patches 4 and 4 make three, while 4 and 5 make two
      // and one. At a folded bar the triangles are marked but the walk does not cross.
      return std::count(patches.begin(), patches.end(), patch) + (patch == current) > 2;
    };
    if (std::any_of(patches.begin(), patches.end(), isFolded)) {
      for (const OrientedTriangle& other : bar.crossed) MarkBar(other);
      return S_OK;
    }

    const int outwards = GetTriangleFirstWNOrSign(bar.triangle.face, bar.triangle.triangle, 0);
    const auto own = std::find(patches.begin(), patches.end(), current);
    const OrientedTriangle next =
        own != patches.end() ? bar.crossed[own - patches.begin()] : TurnOutwards(bar, outwards);
    // Two triangles face the same way when they run along their bar in opposite directions. With a
    // jump of 1 here, a neighbour of orientation -1 gets 1 and one of orientation 1 gets -1. The
    // jump is written now because CrossBar reads it when the walk goes on from that triangle.
    SetTriangleFirstWN(next.face, next.triangle, -next.GetOrientation() * outwards, 0);
    MarkBar(next);
    // The same patch is walked on in the current flood, while another patch waits in the pending
    // list until this one is done.
    if (own != patches.end())
      front.Insert(next.GetKey());
    else
      _pending[_layer.GetPatchOf(next.GetKey())].push_back(next);
    return S_OK;
  }

  /// Returns the first triangle that a turn around the bar meets when it leaves the hull on its outer side.
  static OrientedTriangle TurnOutwards(const Crossing& bar, int outwards) {
    const OrientedTriangle& from = bar.triangle;
    // Swapping the ends of the bar reverses the sense of the turn, so a negative jump makes it
    // leave from the other side of the triangle.
    const int first = outwards > 0 ? 0 : 1;
    return TrianglesAroundBarOrder(bar.crossed, from.GetExactPosition(first),
                                   from.GetExactPosition(1 - first), from.GetExactPosition(2))[0];
  }

  static void MarkBar(const OrientedTriangle& triangle) {
    triangle.face->SetTriangleBarMark(triangle.triangle,
                                      static_cast<int>(triangle.code & OrientedTriangle::RotationMask));
  }

  const TrianglePatchLayerLocal& _layer;
  std::map<int, std::vector<OrientedTriangle>> _pending;  ///< by patch: where the walk has entered it
};

HRESULT ExtractBestExternalHull(const TrianglePatchLayerLocal& layer, const GroupOfPatches& group) {
  // The patch with the lowest point of the whole group must lie on its outer hull, which makes it
  // the place to look for a seed. The group must not be empty.
  const int lowest = *std::min_element(group.patches.begin(), group.patches.end(), [&](int a, int b) {
    return CompareBelowAbove(layer.patches[a].lowestPoint, layer.patches[b].lowestPoint) < 0;
  });
  const PropagatorAroundBars::SideFilter isInGroup = [&](QORPolyOverlayFace* face, int triangle) {
    // The binary search needs the patch numbers of the group in ascending order.
    return std::binary_search(group.patches.begin(), group.patches.end(),
                              layer.GetPatchOf(Triangle(face, triangle)));
  };
  OrientedTriangle seed;
  int sign = 0;
  if (const HRESULT code = FindExternalHullSeed(isInGroup, layer.patches[lowest], seed, sign); FAILED(code))
    return code;
  // The seed needs its jump before the walk starts, as CrossBar derives all others from it.
  SetTriangleFirstWN(seed.face, seed.triangle, sign, 0);
  return PatchPropagatorExternalHull(layer).PropagateExternalHull(isInGroup, seed);
}

HRESULT ExtractGroupsExternalHull(QORPolyBodyOverlay& overlay, const TrianglePatchLayerLocal& layer,
                                  const std::vector<GroupOfPatches>& groups) {
  // One set of marks serves all groups, because a patch belongs to one group and each walk stays
  // within its own.
  const FreshFloodMarks marks(overlay);
  for (const GroupOfPatches& group : groups)
    if (const HRESULT code = ExtractBestExternalHull(layer, group); FAILED(code)) return code;
  return S_OK;
}

/// Unites the patches that meet in a contact. Each contact segment ends in points, so these tell all.
DisjointSets DetectGroupInContact(const QORPolyBodyOverlay& overlay, const TrianglePatchLayerLocal& layer) {
  DisjointSets touching(static_cast<int>(layer.patches.size()));
  for (const QORPolyOverlayPoint* point : overlay.Points()) {
    int anchor = -1;
    for (const QORPolyCopoint& side : point->side) {
      if (!side.support || !side.support->IsTip()) continue;
      for (const OrientedTriangle& around : TipTriangleIterator(side.support->AsTip())) {
        const int patch = layer.GetActivePatchOf(around.GetKey());
        if (patch < 0) continue;
        // The anchor lasts for all sides of the point, so patches at different tips of the same
        // contact end up in one set.
        if (anchor < 0) anchor = patch;
        touching.Unite(anchor, patch);
      }
    }
  }
  return touching;
}

/// Returns what each patch encloses by its jumps. An open patch counts as if it were closed from the middle
/// of its box, which makes a flat one 0.
std::vector<double> GetVolumes(const QORPolyBodyOverlay& overlay, const TrianglePatchLayerLocal& layer) {
  const double rounding = QORGetDefaultTolerance().GetNumericEpsilon();
  std::vector<double> volumes(layer.patches.size());
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      const int patch = layer.GetActivePatchOf(Triangle(face, triangle));
      if (patch < 0) continue;
      const QORMathPoint middle = layer.patches[patch].box.GetBoxCenter();
      const OrientedTriangle corners(face, triangle, 0);
      const QORMathVector a = corners.GetPosition(0) - middle;
      const QORMathVector b = corners.GetPosition(1) - middle;
      const QORMathVector c = corners.GetPosition(2) - middle;
      // Adds the signed volume of the tetrahedron between the triangle and the middle of the box.
      // Corners at one unit along x, y and z from the middle give 1/6, and a jump of -1 makes that
      // -1/6. Triangles with jump 0 add nothing.
      volumes[patch] += GetTriangleFirstWN(face, triangle, 0) * (a * (b ^ c)) / 6;
    }
  for (std::size_t patch = 0; patch < volumes.size(); ++patch) {
    const double size = layer.patches[patch].box.GetDiagonal().Norm();
    volumes[patch] = std::abs(volumes[patch]);
    // What is left below the rounding error for a patch of this size becomes exactly 0, so that
    // flat patches tie and their box diagonals decide in SelectGroupsInContact.
    if (volumes[patch] <= rounding * size * size * size) volumes[patch] = 0;
  }
  return volumes;
}

/// Removes all but the largest patch of each set, and gets them.
void SelectGroupsInContact(const QORPolyBodyOverlay& overlay, const DisjointSets& touching,
                           TrianglePatchLayerLocal& layer, std::vector<int>& removed) {
  std::vector<double> volumes;
  const auto sizeOf = [&](int patch) {
    return std::pair(volumes[patch], layer.patches[patch].box.GetDiagonal().SquareNorm());
  };
  std::map<int, int> largest;
  for (int patch = 0; patch < touching.Size(); ++patch) {
    const int root = touching.Find(patch);
    if (root == patch) continue;
    // The volumes are worked out only once some set has two patches, and before the first one is
    // switched off, since GetVolumes leaves out inactive patches.
    if (volumes.empty()) volumes = GetVolumes(overlay, layer);
    // The root starts as the largest of its set and is compared when the other members come up.
    // With volumes 2 for root 0, 5 for patch 3 and 1 for patch 6, patch 3 replaces 0, then 6
    // loses, and 0 and 6 are removed.
    int& best = largest.try_emplace(root, root).first->second;
    const bool wins = sizeOf(patch) > sizeOf(best);
    removed.push_back(wins ? best : patch);
    layer.patches[removed.back()].active = false;
    if (wins) best = patch;
  }
}

/// Returns S_FALSE if one of the removed patches was closed and larger than the detail.
HRESULT CheckRemovedPatches(QORPolyBodyOverlay& overlay, const std::vector<int>& removed, double leastDetail,
                            TrianglePatchLayerLocal& layer) {
  const auto isLarge = [&](int patch) { return layer.patches[patch].box.GetDiagonal().Norm() > leastDetail; };
  if (std::none_of(removed.begin(), removed.end(), isLarge)) return S_OK;
  KeySet<int> open;
  // The border search sees only active patches, so the removed ones are switched on for it and off
  // again before the result is looked at, even if the search fails.
  for (const int patch : removed) layer.patches[patch].active = true;
  const HRESULT code = GetPatchIdWithBorder(overlay, layer, open);
  for (const int patch : removed) layer.patches[patch].active = false;
  const auto isClosed = [&](int patch) { return isLarge(patch) && !open.Contains(patch); };
  return FAILED(code) ? code : std::any_of(removed.begin(), removed.end(), isClosed) ? S_FALSE : S_OK;
}

void ClearInvalidGroupTriangleMultiplicity(
    const QORPolyBodyOverlay& overlay, const TrianglePatchLayerLocal& layer,
    const std::function<HRESULT(QORPolyOverlayFace&, int)>* clearCallback) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      // This asks for the patch whether it is active or not, because the inactive ones are those
      // to clear.
      const int patch = layer.GetPatchOf(Triangle(face, triangle));
      if (patch < 0 || layer.patches[patch].active) continue;
      // The callback runs before the jump is reset, so it can still read the old value. Its result
      // is not used.
      if (clearCallback) (*clearCallback)(*face, triangle);
      SetTriangleFirstWN(face, triangle, 0, 0);
    }
}

}  // namespace

// Switches off open patches in rounds, because removing one can leave a bar of its neighbour with
// no other triangle and so open that one too. Each further round has switched off at least one
// patch, so the loop ends.
HRESULT RemovePatchesWithBorder(QORPolyBodyOverlay& overlay, TrianglePatchLayerLocal& layer) {
  for (;;) {
    KeySet<int> open;
    const HRESULT code = GetPatchIdWithBorder(overlay, layer, open);
    if (FAILED(code)) return code;
    if (open.IsEmpty()) return S_OK;
    for (const int patch : open) layer.patches[patch].active = false;
  }
}

HRESULT NewCreatePatchesGroup(QORPolyBodyOverlay& overlay, const TrianglePatchLayerLocal& layer,
                              std::vector<GroupOfPatches>& groups) {
  DisjointSets sets(static_cast<int>(layer.patches.size()));
  for (QORPolyOverlayBar* bar : overlay.Bars()) ProcessBar(EdgeOrbit(bar), layer, sets);
  const auto isNonManifold = [](const QORPolyOverlayCell* cell) { return cell->AsEdge()->IsNonManifold(); };
  for (const Bar& bar : OverlayEdgeBarIterator(overlay, isNonManifold))
    if (!FindBar(overlay, bar)) ProcessBar(EdgeOrbit(overlay, bar), layer, sets);

  std::vector<int> groupOfRoot(layer.patches.size());
  return layer.VisitPatches([&](int patch) {
    // A group is made when its root is visited, so the root has to come before the other members
    // of its set. A member visited earlier would read the initial 0 and land in the first group.
    if (sets.Find(patch) == patch) {
      groupOfRoot[patch] = static_cast<int>(groups.size());
      groups.push_back({groupOfRoot[patch], {}});
    }
    groups[groupOfRoot[sets.Find(patch)]].patches.push_back(patch);
    return S_OK;
  });
}

HRESULT ExtractExternalHulls(QORPolyBodyOverlay& overlay, const HullOptions& options,
                             QORProgressCallback* progress, QORPolyOverlayDebug*) {
  TrianglePatchLayerLocal layer(overlay);
  std::vector<GroupOfPatches> groups;
  HRESULT code = CreateHullPatches(overlay, options, false, layer);
  if (SUCCEEDED(code)) code = NewCreatePatchesGroup(overlay, layer, groups);
  if (SUCCEEDED(code)) code = ExtractGroupsExternalHull(overlay, layer, groups);
  // No progress callback is passed on, so that completion is reported just once, by the call to
  // Finish below.
  if (SUCCEEDED(code)) code = FilterInvalidMultiplicity(overlay, options, nullptr, nullptr, nullptr);
  return Finish(code, progress);
}

HRESULT FilterInvalidMultiplicity(QORPolyBodyOverlay& overlay, const HullOptions& options,
                                  const std::function<HRESULT(QORPolyOverlayFace&, int)>* clearCallback,
                                  QORProgressCallback* progress, QORPolyOverlayDebug*) {
  TrianglePatchLayerLocal layer(overlay);
  HRESULT code = CreateHullPatches(overlay, options, true, layer);
  // With a ratio of 0 the patches are built but no jump is changed.
  if (SUCCEEDED(code) && options.volumesRatio != 0) {
    std::vector<int> removed;
    SelectGroupsInContact(overlay, DetectGroupInContact(overlay, layer), layer, removed);
    code = CheckRemovedPatches(overlay, removed, options.leastDetail, layer);
    // The jumps are cleared whatever the check has returned. An S_FALSE from it counts as success
    // and goes on to the caller as a sign that a large closed patch was dropped.
    ClearInvalidGroupTriangleMultiplicity(overlay, layer, clearCallback);
  }
  return Finish(code, progress);
}

}  // namespace Poly::HWO
