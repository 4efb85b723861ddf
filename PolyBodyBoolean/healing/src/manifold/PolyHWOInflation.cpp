#include "PolyHWOInflation.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <optional>
#include <set>

#include "PolyHWOConformity.h"
#include "PolyHWOContacts.h"
#include "PolyHWOEngineOptions.h"
#include "PolyHWOExternalHulls.h"
#include "PolyHWOPatches.h"
#include "PolyHWOSpacePartition.h"
#include "PolyHWOTrianglePatchLayerLocal.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementPass.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTrianglePairOperators.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleVoxelGrid.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayVoxels.h"
#include "QORBVHTree.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORProgressCallback.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

constexpr int MostPasses = 50;

/// Returns the bars at which the surface may branch.
std::vector<Bar> CollectBranchingBars(const QORPolyBodyOverlay& overlay) {
  std::vector<Bar> bars = OverlayEdgeBarIterator(
      overlay, [](const QORPolyOverlayCell* edge) { return edge->AsEdge()->IsNonManifold(); });
  for (const QORPolyOverlayBar* bar : overlay.Bars()) bars.emplace_back(bar);
  return bars;
}

std::vector<OrientedTriangle> GetSkinAround(const QORPolyBodyOverlay& overlay, const Bar& bar) {
  std::vector<OrientedTriangle> skin;
  for (const OrientedTriangle& around : EdgeOrbit(overlay, bar))
    if (IsInPlay(around.face, around.triangle) && GetTriangleFirstWN(around.face, around.triangle, 0) != 0)
      skin.push_back(around);
  return skin;
}

/// The valid bars at which the surface branches. For each tip it holds the tips at their other ends, and the
/// bars that lead there.
using BarGraph = std::map<Tip, std::map<Tip, Bar>>;

BarGraph FindValidNonManifoldBars(const QORPolyBodyOverlay& overlay) {
  BarGraph graph;
  std::vector<OrientedTriangle> triangles;
  for (const Bar& key : CollectBranchingBars(overlay)) {
    Tip a, b;
    if (FAILED(GetBarTipHandles(overlay, key, a, b)) || !IsValidNonManifoldBar(overlay, key, triangles))
      continue;
    a = GetPermanentRefKey(overlay, a);
    b = GetPermanentRefKey(overlay, b);
    if (a != b) graph[a][b] = graph[b][a] = key;
  }
  return graph;
}

/// Returns the tips of the longest chain of bars through the one from a to b that does not branch. A ring is
/// left open at one bar.
std::vector<Tip> BuildNMCurve(const BarGraph& graph, const Tip& a, const Tip& b) {
  std::vector<Tip> curve{a, b};
  for (int direction = 0; direction < 2; ++direction) {
    for (;;) {
      const std::map<Tip, Bar>& bars = graph.at(curve.back());
      if (bars.size() != 2) break;
      const Tip& next =
          bars.begin()->first != curve[curve.size() - 2] ? bars.begin()->first : bars.rbegin()->first;
      if (next == curve.front()) break;
      curve.push_back(next);
    }
    std::reverse(curve.begin(), curve.end());
  }
  return curve;
}

/// Inflates one wedge, the space between two neighbouring sheets, at each curve. Curves that touch one that
/// has just been inflated are left out.
HRESULT InflateCurves(QORPolyBodyOverlay& overlay, const BarGraph& graph, double distance,
                      KeySet<Triangle>& added) {
  std::set<Tip> disturbed;
  const auto isDisturbed = [&](const Tip& tip) { return disturbed.contains(tip); };
  std::vector<OrientedTriangle> triangles;
  for (const auto& [a, bars] : graph)
    for (const auto& [b, bar] : bars) {
      if (isDisturbed(a) || isDisturbed(b)) continue;
      const std::vector<Tip> curve = BuildNMCurve(graph, a, b);
      if (std::any_of(curve.begin(), curve.end(), isDisturbed) ||
          !IsValidNonManifoldBar(overlay, graph.at(curve[0]).at(curve[1]), triangles))
        continue;
      NMCurveMFan fan(overlay);
      for (std::size_t wedge = 0; wedge < triangles.size(); wedge += 2) {
        if (FAILED(fan.BuildFan(curve, triangles[wedge].GetKey(), triangles[wedge + 1].GetKey()))) continue;
        for (const Tip& tip : fan.GetCorners()) disturbed.insert(tip);
        if (const HRESULT code = fan.InflateFan(distance, added); FAILED(code)) return code;
        break;
      }
    }
  return S_OK;
}

/// Where inflated wedges have crossed, takes away the parts of the skin that do not have the outer space on
/// their outer side and the solid on the other. S_FALSE if there are none.
HRESULT RemoveWrongSkin(QORPolyBodyOverlay& overlay) {
  const auto isBranch = [&](const Bar& bar) { return GetSkinAround(overlay, bar).size() > 2; };
  std::vector<Bar> branches = CollectBranchingBars(overlay);
  std::erase_if(branches, std::not_fn(isBranch));
  if (branches.empty()) return S_FALSE;

  TrianglePatchLayerLocal layer(overlay);
  HRESULT code = Compute3DPartition(overlay);
  if (SUCCEEDED(code))
    code =
        CreatePatches(overlay, CellPredicate(), FacePredicate(), /*useWinding=*/true, layer, /*merge=*/false);
  if (FAILED(code)) return code;
  std::set<int> wrong;  // patches
  for (const Bar& bar : branches)
    for (const OrientedTriangle& triangle : GetSkinAround(overlay, bar)) {
      unsigned back = 0, front = 0;
      GetTriangleSideVolumes(triangle.face, triangle.triangle, back, front);
      if (GetTriangleFirstWN(triangle.face, triangle.triangle, 0) < 0) std::swap(back, front);
      const int patch = layer.GetPatchOf(triangle.GetKey());
      if (patch >= 0 && (back != OuterVolume || front == OuterVolume)) wrong.insert(patch);
    }
  if (wrong.empty()) return S_FALSE;
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      if (wrong.contains(layer.GetPatchOf(Triangle(face, triangle))))
        SetTriangleFirstWN(face, triangle, 0, 0);
  return S_OK;
}

/// Collects the pairs of triangles that a grid finds, without triangles that are out of play.
class PairCollector final : public TrianglePairOperator {
 public:
  HRESULT Process(const FaceTrianglePair& pair) override {
    const auto isKept = [&](int side) { return !IsInPlay(pair.faces[side], pair.triangles[side]); };
    if (!isKept(0) && !isKept(1))
      pairs.push_back(std::minmax(Triangle(pair.faces[0], pair.triangles[0]),
                                  Triangle(pair.faces[1], pair.triangles[1])));
    return S_OK;
  }
  bool IsTolerant() const override { return false; }
  bool HandlesCoplanarPairs() const override { return true; }

  std::vector<std::pair<Triangle, Triangle>> pairs;
};

/// Cuts the new triangles and what they cross along each other.
HRESULT CutCrossings(QORPolyBodyOverlay& overlay, Poly::Overlay::ElementsList& elements) {
  if (IsHealingChangeActive(overlay, HWOLevel::NMInflateImplicit))
    return MakeBasicConformal(overlay, elements, nullptr, nullptr);
  HRESULT code = MakeHWOOverlayConformal(overlay, /*completeFromBars=*/true, nullptr, nullptr);
  if (SUCCEEDED(code)) code = CheckAllOperandMeshes(overlay, /*verbose=*/false);
  if (SUCCEEDED(code)) code = AddNonManifoldElements(overlay);
  return FAILED(code) ? code : CompleteImplicitElementsDefault(overlay);
}

/// Keeps the triangles of an overlay in a grid of voxels, which follows the edits.
class FollowingGrid {
 public:
  explicit FollowingGrid(QORPolyBodyOverlay& overlay)
      : _overlay(overlay),
        _grid(overlay, {overlay.GetBox(), GetVoxelSize(overlay)}, TriangleVoxelGrid::BySurface),
        _updater(_grid) {
    FillVoxelGrid(overlay, _grid);
    overlay.AddCellObserver(&_updater);
  }
  ~FollowingGrid() { _overlay.RemoveCellObserver(&_updater); }

  /// Enters the contacts of new triangles with each other and with all others into the overlay.
  HRESULT AddContacts(const KeySet<Triangle>& triangles) const {
    PairCollector collector;
    // The grid holds the new triangles as well, so this finds their contacts with each other too.
    const HRESULT code = _grid.IntersectTriangles(triangles, collector, /*pairwise=*/false);
    if (FAILED(code)) return code;
    SortUnique(collector.pairs);
    return AddTriangleContacts(_overlay, collector.pairs);
  }

 private:
  /// Returns half the size of a leaf in the tree of the body's triangles, or more where a large triangle
  /// would pass through more than some thousand voxels.
  static double GetVoxelSize(const QORPolyBodyOverlay& overlay) {
    constexpr double MostVoxelsInLine = 100;
    const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(overlay, /*dimension=*/2, /*operand=*/0);
    const double leaf = tree && tree->GetRoot() ? GetMeanLeafBoxSize(*tree->GetRoot()) : 0;
    const double whole = overlay.GetBox().GetDiagonal().Norm();
    return std::max({leaf / 2, whole / MostVoxelsInLine, std::numeric_limits<double>::min()});
  }

  QORPolyBodyOverlay& _overlay;
  TriangleVoxelGrid _grid;
  VoxelGridUpdater _updater;
};

}  // namespace

bool IsValidNonManifoldBar(const QORPolyBodyOverlay& overlay, const Bar& bar,
                           std::vector<OrientedTriangle>& triangles) {
  const std::vector<OrientedTriangle> skin = GetSkinAround(overlay, bar);
  if (skin.size() < 4 || skin.size() % 2 != 0) return false;

  const TrianglesAroundBarOrder order(skin);
  const auto facesForwards = [](const OrientedTriangle& triangle) {
    return triangle.GetOrientation() * GetTriangleFirstWN(triangle.face, triangle.triangle, 0) > 0;
  };
  const int count = order.GetCount(), first = facesForwards(order[0]) ? 0 : 1;
  triangles.clear();
  for (int i = 0; i < count; ++i)
    if (facesForwards(triangles.emplace_back(order[(first + i) % count])) != (i % 2 == 0)) return false;
  return true;
}

HRESULT HealValidNonManifoldBarWithInflation(QORPolyBodyOverlay& overlay, const HullOptions& options,
                                             double distance, QORProgressCallback* progress) {
  if (!(distance > 0)) distance = GetBoxScale(overlay);
  std::optional<FollowingGrid> grid;
  bool hasLostSolid = false;
  for (int pass = 0; pass < MostPasses; ++pass) {
    BarGraph graph = FindValidNonManifoldBars(overlay);
    if (graph.empty() && grid) {
      const HRESULT code = RemoveWrongSkin(overlay);
      if (FAILED(code)) return code;
      if (code == S_OK) graph = FindValidNonManifoldBars(overlay);
    }
    if (graph.empty()) return ReportDone(progress, hasLostSolid ? S_FALSE : S_OK);
    if (overlay.IsExactArithmetic()) return E_NOTIMPL;  // Such an overlay cannot be cut again.
    if (progress && !progress->SetProgress(pass, MostPasses)) return E_ABORT;
    if (!grid) grid.emplace(overlay);

    Poly::Overlay::ElementsList elements(overlay);
    elements.recordsPoints = true;
    KeySet<Triangle> added;
    HRESULT code = InflateCurves(overlay, graph, distance, added);
    if (SUCCEEDED(code)) code = added.IsEmpty() ? E_FAIL : grid->AddContacts(added);
    if (SUCCEEDED(code)) code = CutCrossings(overlay, elements);
    if (SUCCEEDED(code)) code = FilterInvalidMultiplicity(overlay, options, nullptr, nullptr, nullptr);
    if (FAILED(code)) return code;
    hasLostSolid |= code == S_FALSE;
  }
  return E_FAIL;
}

}  // namespace Poly::HWO
