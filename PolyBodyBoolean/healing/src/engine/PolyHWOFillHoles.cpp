#include "PolyHWOFillHoles.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyHWOConformity.h"
#include "PolyHWOContacts.h"
#include "PolyHWOEngineOptions.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCracks.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayHoleCycles.h"
#include "PolyOverlayHoleFiller.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlaySearchTrees.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayFirstPassProcessor.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too
using Options = QORPolyBodyHealingWithOverlayOptions;

namespace {

/// A search would find these contacts too, but not those of a fill triangle without area.
HRESULT TieToBorders(QORPolyBodyOverlay& overlay, const HoleFiller& filler, QORPolyOverlayFace* face) {
  std::map<Tip, int> vertices;
  filler.CopyTipVertexMap(vertices);
  std::vector<QORPolyOverlayTip*> tips;
  for (const auto& [key, vertex] : vertices) {
    tips.push_back(face->GetOrAddTip(vertex));
    if (const HRESULT code = MergePermanentCluster(overlay, GetOrCreateTip(overlay, key), tips.back());
        FAILED(code))
      return code;
  }
  return AddImplicitElementsOnTips(overlay, tips);
}

HRESULT CutExactly(QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, int& healState,
                   QORPolyOverlayDebug* debug) {
  Poly::Overlay::ElementsList elements(overlay);
  elements.recordsPoints = true;
  KeySet<Triangle> triangles;
  for (const Triangle& triangle : BodyCellCursor(face)) triangles.Insert(triangle);
  const HRESULT code = AddContactsIntersection(overlay, triangles, nullptr);
  return FAILED(code) ? code : MakeBasicConformal(overlay, elements, healState, nullptr, debug);
}

HRESULT CutInPasses(QORPolyBodyOverlay& overlay, const QORPolyOverlayFace* face,
                    QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  using Processor = QORPolyBodyOverlayIterativeBuilder::FirstPassProcessor;
  const auto processor = std::make_shared<Processor>(/*findsSelfContacts=*/true);
  // Only the triangles of the fill get a turn.
  processor->usesOperandSubset = true;
  for (const Triangle& triangle : BodyCellCursor(face)) processor->extraTriangles.Insert(triangle);
  const auto involvesFill = [id = face->id](const auto& a, const auto& b) {
    return a.cellId == id || b.cellId == id;
  };
  processor->SetContactCondition(Processor::TriangleCondition(involvesFill));

  QORPolyBodyOverlayIterativeBuilder passes(overlay);
  passes.SetPassProcessor(processor);
  passes.SetProgressCallback(progress);
  passes.doFreezePatches = false;
  passes.doGiveUpEarly = true;
  HRESULT code = passes.Run(debug);
  if (SUCCEEDED(code)) code = AddNonManifoldElements(overlay);
  if (SUCCEEDED(code)) RestoreFlatTriangles(overlay);
  return FAILED(code) ? code : overlay.UpgradeContactsAsPermanent({});
}

/// Fills only the holes at which a declared volume is open.
HRESULT FillVolumes(const QORPolyBodyOverlay& overlay, const Options& options, HoleFiller& filler,
                    HoleFiller::Mesh& mesh) {
  const auto isAtVolume = [&overlay](const Tip& a, const Tip& b) {
    Triangle triangle;
    if (!GetUniqueTriangle(overlay, a, b, triangle)) return false;
    const QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
    return face && face->origin &&
           std::ranges::any_of(face->GetPolyFace()->GetVolumeUses(),
                               [](const auto& use) { return use.qualifier != Poly::BothSidesOrbit; });
  };
  std::vector<HoleCycle> cycles;
  const HRESULT code = FindHoleCycles(overlay, options.GetFillHoleOptions(), cycles);
  std::erase_if(cycles, [&](const HoleCycle& cycle) {
    for (std::size_t i = 0; i < cycle.size(); ++i)
      if (isAtVolume(cycle[i], cycle[(i + 1) % cycle.size()])) return false;
    return true;
  });
  return FAILED(code) ? code : filler.FillCycles(cycles, mesh);
}

/// What lies at a border bar.
struct Rim {
  int lid = -1;      ///< -1 for none
  double width = 0;  ///< that of the lid's triangle there
};

/// Adds the bars at which lids end, and a rim for each. Triangles that share a bar belong to one lid.
void AddRims(const QORIPolyMesh& lids, BorderBars& border, std::vector<Rim>& rims) {
  std::map<std::pair<int, int>, std::pair<int, int>> bars;  // one of the triangles, and how many there are
  Poly::DisjointSets numbers(lids.GetMaxTriangleIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(lids)) {
    int corners[3];
    lids.GetTriangle(triangle, corners);
    for (int side = 0; side < 3; ++side) {
      auto& [any, count] = bars[std::minmax(corners[side], corners[(side + 1) % 3])];
      if (count++ > 0) numbers.Unite(any, triangle);
      any = triangle;
    }
  }
  const int nbBefore = rims.empty() ? 0 : std::ranges::max(rims, {}, &Rim::lid).lid + 1;
  for (const auto& [ends, triangles] : bars) {
    if (triangles.second != 1) continue;
    QORMathPoint start, end, a, b, c;
    lids.GetVertexPosition(ends.first, start);
    lids.GetVertexPosition(ends.second, end);
    lids.GetTrianglePoints(triangles.first, a, b, c);
    border.Add(start, end);
    rims.push_back(
        {nbBefore + numbers.Find(triangles.first), ((b - a) ^ (c - a)).Norm() / start.DistanceTo(end)});
  }
}

}  // namespace

bool HasLidsInCrack(const QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayFace* const> lids,
                    double distance) {
  if (lids.empty() || distance <= 0) return false;
  BorderBars border;
  std::vector<Rim> rims;
  for (const QORPolyOverlayFace* face : lids) AddRims(*face->mesh, border, rims);
  AddBorderBars(overlay, border);
  rims.resize(border.bars.size());

  const std::vector<int> across = FindBarsAcross(border, distance);
  std::map<int, std::pair<double, double>> lengths;  // by lid: of the part near other borders, and of all
  for (std::size_t bar = 0; bar < across.size(); ++bar) {
    const auto [lid, width] = rims[bar];
    if (lid < 0) continue;
    const auto& [a, b] = border.bars[bar];
    const double length = border.points[a].DistanceTo(border.points[b]);
    auto& [near, all] = lengths[lid];
    all += length;
    // A lid from one side of the crack to the other is hardly wider than that.
    if (across[bar] >= 0 && width > 2 * distance) near += length;
  }
  // Borders that only cross or end near each other are close for a few distances at most.
  constexpr double MostByChance = 10, LeastShare = 0.25;
  return std::ranges::any_of(lengths, [&](const auto& lid) {
    const auto& [near, all] = lid.second;
    return near > std::min(MostByChance * distance, LeastShare * all);
  });
}

HRESULT AddFillingFace(QORPolyBodyOverlay& overlay, QORPolyMeshImpl& mesh, QORPolyOverlayFace*& face) {
  QORPolyOverlayOperand* const operand = overlay.GetOperand(0);
  if (!operand) return E_FAIL;
  if (!operand->faces.empty() && operand->faces[0]->normals && SUCCEEDED(mesh.AddVertexNormalLayer()))
    QORPolyMeshNormalComputer::ComputeVertexNormals(mesh);
  if (const HRESULT code = QORPolyOverlayOperandEditor::AddFace(operand, &mesh, face); FAILED(code))
    return code;
  face->jump[operand->index] = 0;
  face->MarkTouched();

  // No edit has announced the new triangles and vertices to the trees.
  if (QORPolyOverlayTriangleKDTree* const tree = GetTriangleKDTree(overlay))
    for (const Triangle& triangle : BodyCellCursor(face))
      if (const HRESULT code = tree->AddTriangle(triangle); FAILED(code)) return code;
  if (QORPolyOverlayTipKDTree* const tree = GetTipKDTree(overlay))
    for (int vertex = 1; vertex <= mesh.GetMaxVertexIndex(); ++vertex) tree->AddTip(Tip(face, vertex));
  return CheckFaceMesh(face, /*verbose=*/false);
}

HRESULT NewFillHole(QORPolyBodyOverlay& overlay, int& healState, QORProgressCallback* progress,
                    QORPolyOverlayDebug* debug) {
  constexpr double ShareOfFilling = 50;
  const Options* const options = GetHealingOptions(overlay);
  if (!options) return E_FAIL;
  HoleFiller filler(overlay);
  filler.SetOptions(options->GetFillHoleOptions());
  filler.SetProgressCallback(zul::MakeShared<QORProgressCallback>(progress, 0, ShareOfFilling).get());
  HoleFiller::Mesh mesh;
  const HRESULT filled =
      options->DoFillTheHoles() ? filler.FillAllHoles(mesh) : FillVolumes(overlay, *options, filler, mesh);
  if (FAILED(filled) || !mesh) return filled;

  QORPolyOverlayFace* face = nullptr;
  HRESULT code = AddFillingFace(overlay, *mesh, face);
  if (SUCCEEDED(code)) code = TieToBorders(overlay, filler, face);
  if (FAILED(code)) return code;
  switch (options->GetContactMode()) {
    case Options::ContactIterativeConvergence:
    case Options::ContactIterativeOffsetFilter:
      code = CutInPasses(overlay, face,
                         zul::MakeShared<QORProgressCallback>(progress, ShareOfFilling, 100).get(), debug);
      break;
    case Options::ContactExactConformity:
      break;
    default:
      code = CutExactly(overlay, face, healState, debug);
  }
  return FirstFailure(code, filled);
}

}  // namespace Poly::HWO
