#include "QORPolyBodyOverlayBuilder.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayCutOperands.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayEnclosedVolumes.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayPassSteps.h"
#include "PolyOverlaySelfContacts.h"
#include "PolyOverlaySolidWalls.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayFirstPassProcessor.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"
#include "QORTolerance.h"

using namespace PolyOverlay;

namespace {

/// Returns true if an attempt that moves points so far would change the shape of an operand. What counts as
/// rounding goes with the largest coordinate, and one operand may be far larger than the other. An operand
/// that is itself no larger than what counts as rounding bears no attempt at all.
bool IsTooCoarse(const QORPolyBodyOverlay& overlay, double rounding) {
  constexpr double MostOfSize = 1e-4;
  const double leastSize = std::max(rounding / MostOfSize, QORGetDefaultTolerance().GetRelativeFactor() *
                                                               overlay.GetBox().GetDiagonal().Norm());
  return std::ranges::any_of(overlay.GetOperands(), [&](const QORPolyOverlayOperand* operand) {
    const bool isPoint = operand->faces.empty() && operand->edges.empty();
    QORMathBox box;
    return !isPoint && SUCCEEDED(QORPolyGetBoundingBox(*operand->editable, nullptr, box)) &&
           box.GetDiagonal().Norm() < leastSize;
  });
}

/// Returns true unless a look at the shells of an operand shows that it encloses no place twice.
bool MaySolidsOverlap(const QORPolyOverlayOperand& operand) {
  return operand.dimensions == QORPolyOverlayOperand::Solids &&
         !AreShellsPlainSolids(operand, operand.overlay->GetThreadMode());
}

/// Ties the triangles of one operand that have the same three corners: the two sides of a fin without
/// thickness, or of a wall between two solids. The passes look for contacts between the operands only, and
/// without the tie nothing says in which order the two sides are crossed.
HRESULT TieTrianglesBackToBack(QORPolyBodyOverlay& overlay) {
  std::vector<std::array<Tip, 3>> corners;
  corners.reserve(CountFaceTriangles(overlay));
  for (const QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      std::array<Tip, 3>& tips = corners.emplace_back();
      if (FAILED(GetTriangleTipHandles(face, triangle, tips.data()))) return E_FAIL;
      std::sort(tips.begin(), tips.end());
    }
  std::sort(corners.begin(), corners.end());

  KeySet<QORPolyOverlayTip*> tips;
  for (auto next = corners.begin(); (next = std::adjacent_find(next, corners.end())) != corners.end(); ++next)
    for (const Tip& tip : *next) tips.Insert(GetOrCreateTip(overlay, tip));
  return tips.IsEmpty() ? S_FALSE : AddImplicitElementsOnTips(overlay, {tips.begin(), tips.end()});
}

/// Returns true if two triangles beside a common bar lie on each other within the tolerance. Each begins with
/// the bar.
bool LieOnEachOther(const OrientedTriangle& a, const OrientedTriangle& b, double tolerance) {
  const QORMathPoint start = a.GetPosition(0);
  const QORMathVector bar = (a.GetPosition(1) - start).Normalized();
  const auto getHeight = [&](const OrientedTriangle& triangle) {
    const QORMathVector side = triangle.GetPosition(2) - start;
    return side - bar * (side * bar);
  };
  const QORMathVector first = getHeight(a), second = getHeight(b);
  return first * second > 0 && (first ^ second).Norm() <= tolerance * std::max(first.Norm(), second.Norm());
}

/// Returns the triangles of faces of one operand that lie on each other beside a common bar, those of one
/// face of each pair. The two sides of a wall between solids whose points are rounded do so only nearly.
KeySet<Triangle> FindFacesOnEachOther(const QORPolyBodyOverlay& overlay) {
  const double tolerance = overlay.GetOptions().GetOverlayingTolerance();
  KeySet<QORPolyOverlayFace*> faces;
  std::vector<OrientedTriangle> around;
  for (const Bar& bar : OverlayEdgeBarIterator(overlay)) {
    around.clear();
    for (const OrientedTriangle& triangle : EdgeOrbit(overlay, bar)) around.push_back(triangle);
    if (around.size() <= 2) continue;
    std::erase_if(around, [](const OrientedTriangle& triangle) {
      return IsTriangleDegenerated(triangle.face, triangle.triangle);
    });
    const TrianglesAroundBarOrder order(around);
    for (int i = 0; i < order.GetCount(); ++i)
      if (LieOnEachOther(order[i], order[(i + 1) % order.GetCount()], tolerance)) faces.Insert(order[i].face);
  }
  KeySet<Triangle> triangles;
  for (const QORPolyOverlayFace* face : faces)
    for (const Triangle& triangle : BodyCellCursor(face)) triangles.Insert(triangle);
  return triangles;
}

using FirstPass = QORPolyBodyOverlayIterativeBuilder::FirstPassProcessor;

/// Keeps the first pass away from the walls and all triangles around their corners: it joins what lies within
/// the tolerance, and the search after it finds what truly crosses them.
HRESULT SpareWalls(const KeySet<Triangle>& walls, const QORPolyBodyOverlay& overlay,
                   QORPolyBodyOverlayIterativeBuilder& passes, FirstPass& first) {
  KeySet<Tip> tips;
  KeySet<Triangle> triangles;
  Tip corners[3];
  for (const Triangle& wall : walls) {
    // An attempt with all triangles may have lost it, and this one works without some of them.
    if (FAILED(GetTriangleTipHandles(overlay, wall, corners))) continue;
    for (const Tip& corner : corners) tips.Insert(corner);
  }
  for (const QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (const HRESULT code = GetTriangleTipHandles(face, triangle, corners); FAILED(code)) return code;
      if (std::ranges::any_of(corners, [&](const Tip& corner) { return tips.Contains(corner); }))
        triangles.Insert(Triangle(face, triangle));
    }
  for (const Triangle& triangle : triangles) passes.doubtfulTriangles.Insert(triangle);

  first.SetContactCondition(FirstPass::TriangleCondition([=](const Triangle& a, const Triangle& b) {
    return !triangles.Contains(a) && !triangles.Contains(b);
  }));
  first.SetContactCondition(FirstPass::TipCondition(
      [=](const Tip& a, const Tip& b) { return !tips.Contains(a) && !tips.Contains(b); }));
  return S_OK;
}

}  // namespace

QORPolyBodyOverlayBuilder::QORPolyBodyOverlayBuilder(const QORPolyBodyOverlayOptions& options,
                                                     QORPolyOverlayDebug* debug)
    : _options(std::make_shared<QORPolyBodyOverlayOptions>(options)),
      _arithmetic(std::make_shared<QORPolyExactArithmetic>(options.DoGriddedArithmetic()
                                                               ? QORPolyExactArithmetic::IntegerGrid
                                                               : QORPolyExactArithmetic::Floating)),
      _debug(debug) {}

QORPolyBodyOverlayBuilder::QORPolyBodyOverlayBuilder(const BooleanAttempt& attempt,
                                                     QORPolyOverlayDebug* debug)
    : QORPolyBodyOverlayBuilder(attempt.options, debug) {
  _attempt = attempt;
}

QORPolyBodyOverlayBuilder::~QORPolyBodyOverlayBuilder() { Reset(); }

HRESULT QORPolyBodyOverlayBuilder::Reset() {
  if (_overlay && _debug) _debug->EndOverlay(*_overlay, _result);
  _overlay.reset();
  _walls.reset();
  _closedWalls.RemoveAll();
  _transformation = nullptr;
  return _result = S_FALSE;
}

HRESULT QORPolyBodyOverlayBuilder::CreateOverlay(const QORPolyBody& first,
                                                 const QORMathTransformation* firstTransformation,
                                                 int firstTag, const QORPolyBody& second,
                                                 const QORMathTransformation* secondTransformation,
                                                 int secondTag) {
  if (_overlay) return E_FAIL;
  // The overlay edits copies of its own; it only counts these bodies and names them to observers.
  const QORPolyBodyOperandInfo operands[] = {
      {const_cast<QORPolyBody*>(&first), firstTransformation, firstTag},
      {const_cast<QORPolyBody*>(&second), secondTransformation, secondTag}};
  const HRESULT code =
      ComputeOverlayRange(_options, operands, _arithmetic, _overlay, _transformation, _debug);
  return _result = FAILED(code) ? E_FAIL : S_OK;
}

HRESULT QORPolyBodyOverlayBuilder::Run(const QORPolyBody& first,
                                       const QORMathTransformation* firstTransformation, int firstTag,
                                       const QORPolyBody& second,
                                       const QORMathTransformation* secondTransformation, int secondTag,
                                       bool postProcess) {
  Reset();
  const HRESULT code =
      CreateOverlay(first, firstTransformation, firstTag, second, secondTransformation, secondTag);
  if (FAILED(code)) return Refuse(code, Refusal::Operands);
  if (IsTooCoarse(*_overlay, GetRounding())) return Refuse(_result = E_FAIL, Refusal::Volume);
  // The rules for curves do not know that a place can lie in two solids of one operand.
  if (_attempt.way == BooleanAttempt::InOneRun)
    for (const int k : {0, 1})
      if (const QORPolyOverlayOperand& operand = *_overlay->GetOperand(k);
          MaySolidsOverlap(operand) && DoSolidsOverlap(*operand.body))
        return Refuse(_result = E_FAIL, Refusal::Numbers);
  _result = _options->DoIterativeConstruction() ? RunPasses() : RunOnce(postProcess);
  return FAILED(_result) && _refusal == Refusal::None ? Refuse(_result, Refusal::FirstCut) : _result;
}

bool QORPolyBodyOverlayBuilder::DoSolidsOverlap(const QORPolyBody& body) const {
  BooleanAttempt attempt;
  attempt.way = BooleanAttempt::OnExactPoints;
  attempt.options = _attempt.options;
  attempt.options.SetDoTolerant(false);
  QORPolyBodyOverlayBuilder builder(attempt, nullptr);
  const auto nothing = QORPolyBody::New(true);
  if (FAILED(builder.RunExactConformity(body, nullptr, 0, *nothing, nullptr, 1))) return true;
  QORPolyOverlayWNPropagator numbers(*builder.GetOverlay(), nullptr);
  numbers.RefuseOverlaps = ~0u;
  return FAILED(numbers.Run());
}

HRESULT QORPolyBodyOverlayBuilder::Refuse(HRESULT code, Refusal refusal) {
  _refusal = code == E_ABORT ? Refusal::Stopped : refusal;
  return code;
}

double QORPolyBodyOverlayBuilder::GetRounding() const {
  if (_attempt.way == BooleanAttempt::WithinRounding) return _options->GetOverlayingTolerance();
  if (_options->DoGriddedArithmetic()) return _overlay->GetArithmetic()->GetStep();
  // The passes merge what is closer than the resolution.
  return _options->DoTolerant() || _options->GetGMResolution() != 0 ? 0 : GetBoxScale(*_overlay);
}

HRESULT QORPolyBodyOverlayBuilder::RunPasses() {
  QORPolyBodyOverlayIterativeBuilder passes(*_overlay);
  passes.SetProgressCallback(_progress.get());
  passes.removesThinTriangles = true;
  passes.doubtfulTriangles = FindSelfContacts(*_overlay);
  _knownOverlaps = passes.doubtfulTriangles.IsEmpty() ? 0 : ~0u;
  // Solids that lie in each other without a contact need no cut. Elsewhere an overlap comes from the passes.
  if (_knownOverlaps == 0 && _attempt.isBeforeExactPoints)
    for (const QORPolyOverlayOperand* operand : _overlay->GetOperands())
      if (MaySolidsOverlap(*operand)) _knownOverlaps |= 1u << operand->index;
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/false);
  const HRESULT code = _options->DoTolerant() ? RunTolerantPasses(passes) : passes.Run(_debug);
  return FAILED(code) && passes.HasFinishedFirstPass() && _refusal == Refusal::None
             ? Refuse(code, Refusal::Passes)
             : code;
}

HRESULT QORPolyBodyOverlayBuilder::RunTolerantPasses(QORPolyBodyOverlayIterativeBuilder& passes) {
  HRESULT code = TieTrianglesBackToBack(*_overlay);
  if (FAILED(code)) return code;
  for (const Triangle& triangle : FindFacesOnEachOther(*_overlay)) passes.doubtfulTriangles.Insert(triangle);
  passes.doTieOperands = !passes.doubtfulTriangles.IsEmpty();
  const auto first = std::make_shared<FirstPass>(/*findsSelfContacts=*/false);
  first->joinsOnlyCorners = _attempt.way == BooleanAttempt::JoiningCorners;
  passes.SetPassProcessor(first);
  if (!_attempt.sparedWalls.IsEmpty()) code = SpareWalls(_attempt.sparedWalls, *_overlay, passes, *first);
  if (FAILED(code)) return code;
  const std::vector<double> volumes = GetEnclosedVolumes(*_overlay);
  const auto isSolidCrushed = [&] { return IsSolidCrushed(volumes, GetEnclosedVolumes(*_overlay)); };
  auto walls = std::make_unique<SolidWalls>(*_overlay);
  if (_attempt.looksForLostWallsEarly)
    passes.acceptsFirstPass = [&] {
      if (!walls->FindLostEarly(*_overlay, _attempt.wallThickness, _closedWalls)) return true;
      _hasCrushedSolid = isSolidCrushed();
      return false;
    };
  code = passes.Run(_debug);
  if (FAILED(code)) return code;
  _walls = std::move(walls);
  _hasCrushedSolid = isSolidCrushed();
  return _hasCrushedSolid ? Refuse(E_FAIL, Refusal::Volume) : code;
}

bool QORPolyBodyOverlayBuilder::FindLostWalls(const WallLosses& losses, KeySet<Triangle>& walls) const {
  for (const Triangle& wall : _closedWalls) walls.Insert(wall);
  return !_closedWalls.IsEmpty() || (_walls && _attempt.wallThickness > 0 &&
                                     _walls->FindLost(*_overlay, _attempt.wallThickness, losses, walls));
}

HRESULT QORPolyBodyOverlayBuilder::RunExactConformity(const QORPolyBody& first,
                                                      const QORMathTransformation* firstTransformation,
                                                      int firstTag, const QORPolyBody& second,
                                                      const QORMathTransformation* secondTransformation,
                                                      int secondTag) {
  Reset();
  const HRESULT code =
      CreateOverlay(first, firstTransformation, firstTag, second, secondTransformation, secondTag);
  if (FAILED(code)) return Refuse(code, Refusal::Operands);
  _result = CutExactly();
  return FAILED(_result) ? Refuse(_result, Refusal::FirstCut) : _result;
}

HRESULT QORPolyBodyOverlayBuilder::CutExactly() {
  const auto mayGoOn = [this](double done) { return !_progress || _progress->SetProgress(done, 1); };
  if (!mayGoOn(0)) return E_ABORT;
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/false);

  HRESULT code =
      CutOnExactPoints(*_overlay, /*onlyBetween=*/_attempt.way == BooleanAttempt::BetweenOperands, _debug);
  for (const QORPolyOverlayOperand* operand : _overlay->GetOperands()) _knownOverlaps |= 1u << operand->index;
  // The last attempt has to cope with operands that nobody can simplify safely.
  if (SUCCEEDED(code) && _attempt.way == BooleanAttempt::BetweenOperands) {
    code = RemoveNeedlessVertices(*_overlay, GetBoxScale(*_overlay));
    _isSimplified = code == S_OK;
  }
  if (FAILED(code)) return code;
  return mayGoOn(1) ? S_OK : E_ABORT;
}
