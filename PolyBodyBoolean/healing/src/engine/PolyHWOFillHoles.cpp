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
#include "PolyOverlayElementLookups.h"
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

/// A bar at which a lid ends.
struct RimBar {
  QORMathPoint start, end;
  int lid = 0;

  double GetLowX() const { return std::min(start.x, end.x); }
  double GetHighX() const { return std::max(start.x, end.x); }
  QORMathPoint GetMiddle() const { return start + (end - start) / 2; }
  double GetLength() const { return start.DistanceTo(end); }
  double GetDistance(const QORMathPoint& point) const {
    const QORMathVector way = end - start;
    const double square = way.SquareNorm();
    const double share = square > 0 ? std::clamp((point - start) * way / square, 0.0, 1.0) : 0;
    return point.DistanceTo(start + way * share);
  }
};

/// Triangles that share a bar belong to one lid.
std::vector<RimBar> GetRims(const QORIPolyMesh& lids) {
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
  std::vector<RimBar> rims;
  for (const auto& [ends, triangles] : bars) {
    if (triangles.second != 1) continue;
    RimBar& bar = rims.emplace_back();
    lids.GetVertexPosition(ends.first, bar.start);
    lids.GetVertexPosition(ends.second, bar.end);
    bar.lid = numbers.Find(triangles.first);
  }
  return rims;
}

}  // namespace

bool HasLidsInCrack(const QORIPolyMesh& lids, double distance) {
  std::vector<RimBar> rims = GetRims(lids);
  std::ranges::sort(rims, {}, &RimBar::GetLowX);
  std::vector<const RimBar*> byMiddle;
  for (const RimBar& bar : rims) byMiddle.push_back(&bar);
  std::ranges::stable_sort(byMiddle, {}, [](const RimBar* bar) { return bar->GetMiddle().x; });

  std::map<int, std::pair<double, double>> lengths;  // by lid: of the part near others, and of all
  std::vector<const RimBar*> around;                 // those that reach the place along x
  auto next = rims.cbegin();
  for (const RimBar* const bar : byMiddle) {
    const QORMathPoint middle = bar->GetMiddle();
    for (; next != rims.cend() && next->GetLowX() <= middle.x + distance; ++next) around.push_back(&*next);
    std::erase_if(around, [&](const RimBar* other) { return other->GetHighX() < middle.x - distance; });
    auto& [near, all] = lengths[bar->lid];
    all += bar->GetLength();
    if (std::ranges::any_of(around, [&](const RimBar* other) {
          return other->lid != bar->lid && other->GetDistance(middle) <= distance;
        }))
      near += bar->GetLength();
  }
  return std::ranges::any_of(lengths,
                             [](const auto& lid) { return 2 * lid.second.first > lid.second.second; });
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
  const HRESULT filled = filler.FillAllHoles(mesh);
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
