/*
 * Sews several poly bodies together along edges that lie within a tolerance of each other, and
 * gives one body in the frame of the first operand. Run either folds the operands in pair by pair,
 * feeding each step's body into the next, or puts them into one overlay, stitches that and heals
 * it if asked. Both ways can end in BuildFromFaces, while BuildWithMultiplicities serves the
 * second way alone. Operands and options have to be given before Run, and GetResult reads what the
 * last Run has left. An observer hears of the steps through a concatenator.
 */
#include "QORPolyBodyNaryJoin.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "PolyExceptionHR.h"
#include "PolyHWOPatches.h"
#include "PolyMeshShells.h"
#include "PolyOverlayConformityIssue.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayCurveRegularizer.h"
#include "PolyOverlayFaceBuilderTriPropagationObserver.h"
#include "PolyOverlayHeldOperands.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayJoinFirstPass.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayRelativeTransformation.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWholeFaces.h"
#include "QORGetEnv.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyOverlayBarStitcher.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayEdgeStitcher.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayNaryOperatorBodyBuilder.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;
using BodyPtr = zul::SharedPtr<QORPolyBody>;

// Keeps the state between the calls of the public class. Until Run has been called the code is
// E_FAIL, so GetResult then reports a failure with a null body.
class QORPolyBodyNaryJoinImpl {
 public:
  void SetOptions(const QORPolyBodyJoinOptions& given);
  HRESULT Run();

  PolyOverlay::HeldOperands operands;
  std::unique_ptr<QORPolyBodyNaryObserverConcatenator> observer;
  std::unique_ptr<QORPolyOverlayDebug> debug;
  HRESULT resultCode = E_FAIL;
  BodyPtr result;

 private:
  HRESULT RunPairwise();
  HRESULT RunAllAtOnce();
  BodyPtr GatherOperands() const;
  HRESULT Stitch(QORPolyBodyOverlay& overlay) const;
  HRESULT BuildWithMultiplicities(QORPolyBodyOverlay& overlay);
  HRESULT BuildFromFaces(QORPolyBodyOverlay& overlay, const QORMapOfPtrToInt& orientations, bool isLast);
  QORPolyBodyNaryObserver* GetStepObserver() const { return observer ? observer->LocalObserver() : nullptr; }

  // 0 means that no tolerance has been taken over yet.
  double _tolerance = 0;
  std::shared_ptr<QORPolyBodyJoinOptions> _options;
};

namespace {

/// Returns the faces that touch themselves. Their meshes cannot be copied as they are.
KeySet<QORPolyOverlayFace*> CollectFacesOfCoincidentCells(const QORPolyBodyOverlay& overlay) {
  KeySet<QORPolyOverlayFace*> faces;
  // A point with two sides ties two cells together. A face that both cells have in common touches
  // itself there, as a sheet rolled into a tube does along its seam.
  for (const QORPolyOverlayPoint* point : overlay.Points())
    if (!point->IsSingleSided())
      FindCommonFaces(point->GetSupport(0)->cell, point->GetSupport(1)->cell, &faces);
  return faces;
}

// Negates triangle by triangle where orientations are kept that way, so triangles of one face that
// differed before still differ afterwards.
void Turn(QORPolyOverlayFace* face) {
  ForEachTriangleOrWhole(face, [face](QORPolyOverlayFace*, int triangle) {
    StoreOrientation(face, triangle, -GetTriangleOrientation(face, triangle));
    return S_OK;
  });
}

/// Turns the closed shells that look inwards, each with all that lies in it, so that cavities stay cavities.
void TurnOutwards(const QORPolyBodyOverlay& overlay) {
  // Holds one entry per triangle, in the order of faces and of triangles within them. The flags
  // that come back are matched by position alone, so both loops must visit the same faces in the
  // same order.
  std::vector<std::array<QORMathPoint, 3>> triangles;
  for (const QORPolyOverlayFace* const face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      auto& [a, b, c] = triangles.emplace_back();
      // A triangle out of play gets no coordinates but still takes up its entry, or the flags
      // behind it would shift.
      if (IsInPlay(face, triangle)) Poly::ThrowIfFailed(face->mesh->GetTrianglePoints(triangle, a, b, c));
      // Swapping two corners reverses the winding, so the search sees the triangle as it is
      // oriented now and not as the mesh stores it.
      if (GetTriangleOrientation(face, triangle) < 0) std::swap(b, c);
    }
  const std::vector<char> isTurned = Poly::FindTurnedTriangles(triangles, /*doubtsOpen=*/true);
  auto next = isTurned.begin();
  for (QORPolyOverlayFace* const face : CollectFaceCells(overlay)) {
    // With faces of 2 and 3 triangles, the first owns flags 0 and 1, the second flags 2 to 4.
    const auto end = next + face->mesh->GetNbTriangles();
    if (std::find(next, end, false) == end) {
      Turn(face);
    } else if (std::find(next, end, true) != end) {
      // The flag is consumed for each triangle, turned or not, to stay in step with the iterator.
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        if (*next++) StoreOrientation(face, triangle, -GetTriangleOrientation(face, triangle));
    }
    // Just the mixed case has advanced through its flags. A face that turned as a whole or not at
    // all skips them here.
    next = end;
  }
}

/// Returns the orientation of the triangles that are in play, or 0 if they turn different ways.
int GetCommonOrientation(QORPolyOverlayFace* face) {
  // 0 means nothing seen yet and contradicts neither 1 nor -1. With 1, 1, -1 the third triangle
  // aborts the walk, and the failure code becomes 0 below.
  int common = 0;
  const HRESULT code = ForEachTriangleOrWhole(face, [&](QORPolyOverlayFace*, int triangle) {
    if (!IsInPlay(face, triangle)) return S_OK;
    const int orientation = GetTriangleOrientation(face, triangle);
    if (common == -orientation) return E_ABORT;
    common = orientation;
    return S_OK;
  });
  // A face with nothing in play counts as 1, since 0 is taken for disagreement.
  return FAILED(code) ? 0 : common == 0 ? 1 : common;
}

// Hands the triangles that are left to the builder one by one, each with its own orientation, so
// it also copes with faces whose mesh cannot be taken over. If none is left it returns S_FALSE,
// which is no failure: BuildFromFaces goes on and the face is simply absent from the body.
HRESULT RebuildFace(QORPolyOverlayBodyBuilder& builder, QORPolyOverlayFace* face) {
  bool hasTriangles = false;
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
    if (!IsInPlay(face, triangle) || !IsTriangleFreeOfLinkedTips(face, triangle)) continue;
    int vertices[3];
    face->mesh->GetTriangle(triangle, vertices);
    builder.AddTriangle(triangle, vertices, GetTriangleOrientation(face, triangle));
    hasTriangles = true;
  }
  return hasTriangles ? builder.BuildFaces(face, false) : S_FALSE;
}

// Runs the iterative passes with JoinFirstPass as their processor, which takes its new tips and
// bars from the tracker. Stitch must therefore have finished the tracker before. Non-manifold
// elements are added only once the passes have succeeded.
HRESULT HealAfterStitching(QORPolyBodyOverlay& overlay, const JoinElementTracker& tracker,
                           QORPolyOverlayDebug* debug) {
  QORPolyBodyOverlayIterativeBuilder passes(overlay);
  passes.SetPassProcessor(std::make_shared<JoinFirstPass>(overlay, tracker));
  const HRESULT code = passes.Run(debug);
  return FAILED(code) ? code : AddNonManifoldElements(overlay);
}

}  // namespace

// The first tolerance other than 0 stays: after 0.1, a later call with 0.5 replaces the other
// options but still works with 0.1. The changes are made to a copy, so the caller's options remain
// as they were.
void QORPolyBodyNaryJoinImpl::SetOptions(const QORPolyBodyJoinOptions& given) {
  if (_tolerance == 0) _tolerance = given.GetOverlayingTolerance();
  _options = std::make_shared<QORPolyBodyJoinOptions>(given);
  _options->SetDisableIterativeOverlay(true);
  _options->SetDoTolerant(true);
  _options->SetOverlayingTolerance(_tolerance);
  // The two distances follow the resolution of a tolerance set, which may be missing or far smaller than the
  // gaps. A corner would then be sewn to a place beside the other sheet's corner.
  _options->SetReclassificationTolerance(_tolerance);
  _options->SetReclassificationToleranceDiffCell(_tolerance);
  if (given.GetDebugOverlay() || QORPolyBodyOverlayDebug::Level() != 0)
    debug = std::make_unique<QORPolyOverlayDebug>(given.GetDebugOverlay());
}

HRESULT QORPolyBodyNaryJoinImpl::Run() {
  result.Reset();
  // Leaves before the observer has heard Begins, as it would otherwise wait for an Ends that does
  // not come. Without SetOptions there are no options, which fails here too.
  if (!_options || !std::isfinite(_tolerance) || _tolerance < 0) return resultCode = E_FAIL;
  if (debug) debug->OpenCaptureSeries(QORPolyOverlayDebug::eNaryJoin);
  if (observer) observer->Begins(operands);
  resultCode = _options->IsJoinChangeActive(JoinLevel::JoinRunAllAtOnce) ? RunAllAtOnce() : RunPairwise();
  // RunPairwise stores a body after each step, so a failure in the third step would otherwise
  // leave the body of the second.
  if (FAILED(resultCode)) result.Reset();
  // Another success code survives only without a body, like the S_FALSE of RunPairwise for fewer
  // than two operands.
  if (result) resultCode = S_OK;
  if (observer) observer->Ends(resultCode);
  return resultCode;
}

// Folds the operands from the left: of A, B and C, first A and B are joined, then their body and
// C. Each step has an overlay of its own, and the first failure ends the run.
HRESULT QORPolyBodyNaryJoinImpl::RunPairwise() {
  if (operands.size() < 2) return S_FALSE;
  BodyPtr running = operands.front().body;
  int runningTag = operands.front().tag;
  for (const QORPolyBodyOperandInfo& next : std::span(operands).subspan(1)) {
    QORPolyBodyOverlayBuilder builder(*_options, debug.get());
    QORMapOfPtrToInt orientations;
    // The running body always goes in with the transformation of the first operand, because
    // BuildFromFaces gives that same one to the body builder.
    HRESULT code = builder.RunOverlayingEdgeEdge(*running, operands.front().transformation, runningTag,
                                                 *next.body, next.transformation, next.tag, &orientations);
    // Until all shells are there, nobody knows which is a cavity of another.
    const bool isLast = &next == &operands.back();
    if (SUCCEEDED(code)) code = BuildFromFaces(*builder.GetOverlay(), orientations, isLast);
    if (FAILED(code)) return code;
    if (!result) continue;  // Neither has a face.
    // Takes a reference of its own, as the next step replaces the result while the overlay made
    // from this body still exists.
    running = result;
    if (!observer) continue;
    // The old tag has to be flushed before it is overwritten. From here on the body goes by the
    // tag of the local result, under which the next step reports it.
    observer->FlushLocalOperand(runningTag);
    runningTag = observer->GetTagOfLocalResult();
  }
  return S_OK;
}

/// Returns one body with the cells of all operands, in the frame of the first; null when one of them is
/// broken.
BodyPtr QORPolyBodyNaryJoinImpl::GatherOperands() const {
  const BodyPtr all = QORPolyBody::NewNative();
  QORSetOfInt tags;
  for (const QORPolyBodyOperandInfo& operand : operands) {
    const QORPolyBody& body = *operand.body;
    const auto placement = NewRelativeTransformation(operands.front().transformation, operand.transformation);
    // Insert returns S_OK just for a new tag, so two operands with equal tags also end in null.
    if (tags.Insert(operand.tag) != S_OK || FAILED(QORPolyBodyCopier().DoCopy(body, placement.get(), *all)))
      return nullptr;
    if (body.GetAttributes())
      all->GetAttributes()->sag = std::max(all->GetAttributes()->sag, body.GetAttributes()->sag);
    if (!observer) continue;
    const auto record = [&](auto cells, auto allCells) {
      // The copier has just appended this operand's cells, so they are the last ones. If there
      // were 10 faces and 4 came in, the last 4 of 14 pair up with them in order. This has to
      // happen before the next operand is copied.
      for (std::size_t i = 0; i < cells.size(); ++i) {
        const QORPolyBodyOperandCell origin{operand.body, cells[i], operand.tag};
        observer->AppendToCell(allCells.last(cells.size())[i], {&origin, 1});
      }
    };
    record(body.GetVertices(), all->GetVertices());
    record(body.GetEdges(), all->GetEdges());
    record(body.GetFaces(), all->GetFaces());
  }
  return all;
}

// Puts the operands into a single overlay, stitches it once and builds the body with
// multiplicities or from oriented faces, depending on the options. It needs no intermediate
// bodies, except for the one that gathers many sheets.
HRESULT QORPolyBodyNaryJoinImpl::RunAllAtOnce() {
  // An overlay keeps numbers for each pair of a face and an operand. Sheets do not need them, so many go in
  // as one.
  constexpr std::size_t MostSeparateSheets = 100;
  const auto isSheet = [](const QORPolyBodyOperandInfo& operand) {
    return operand.body->GetNbVolumes() == 0;
  };
  std::vector<QORPolyBodyOperandInfo> overlaid(operands.begin(), operands.end());
  // Declared out here because the overlaid operand holds only a raw pointer to it, and the overlay
  // is used until the end.
  BodyPtr gathered;
  // 100 sheets still go in separately, 101 are gathered. One operand with a volume among them
  // keeps them all separate.
  if (operands.size() > MostSeparateSheets && std::all_of(operands.begin(), operands.end(), isSheet)) {
    gathered = GatherOperands();
    if (!gathered) return E_FAIL;
    // The tag of the local result links the gathered cells to the origins that GatherOperands has
    // recorded for them.
    overlaid = {
        {gathered.get(), operands.front().transformation, observer ? observer->GetTagOfLocalResult() : 0}};
  }
  std::shared_ptr<QORPolyBodyOverlay> overlay;
  const QORMathTransformation* frame = nullptr;
  HRESULT code = ComputeOverlayRange(_options, overlaid, overlay, frame, debug.get());
  if (FAILED(code) || !overlay) return code;
  InitializeMultiplicities(*overlay, /*volumesOnly=*/true);
  // A closed sheet is no solid: it may line a cavity of the others.
  for (const QORPolyOverlayOperand* operand : overlay->GetOperands())
    if (operand->volumes.empty())
      for (QORPolyOverlayFace* face : operand->faces) face->jump[operand->index] = 0;
  QORPolyOverlayEdgeStitcher faceGraph(*_options);
  // The graph is built before the stitching, and RelateFaces follows after it, when the contacts
  // between the sheets are there. RunOverlayingEdgeEdge keeps the same order.
  faceGraph.BuildFaceGraph(*overlay);
  code = Stitch(*overlay);
  if (SUCCEEDED(code) && _options->IsJoinChangeActive(JoinLevel::JoinNewBuilderWithMult)) {
    code = BuildWithMultiplicities(*overlay);
  } else if (SUCCEEDED(code)) {
    QORMapOfPtrToInt orientations;
    faceGraph.RelateFaces(*overlay);
    faceGraph.GetFaceOrientations(orientations);
    code = BuildFromFaces(*overlay, orientations, true);
  }
  if (debug) debug->EndOverlay(*overlay, code);
  return code;
}

// Sews bars that lie close to each other, makes the overlay conformal, completes the contacts at
// the tips and heals if that is wanted and needed. Unless internal edges are asked for, only free
// borders take part.
HRESULT QORPolyBodyNaryJoinImpl::Stitch(QORPolyBodyOverlay& overlay) const {
  // Read once per process, so a later change of the variable has no effect.
  static const bool isForcedOnAllEdges = QORGetEnvInteger("JoinAllEdges") != 0;
  const bool takesAllEdges = isForcedOnAllEdges || _options->IsWithInternalEdges();
  QORMapOfPtrToInt priorities;
  ComputeDefaultPriorityEdgeId(overlay, priorities);
  const auto takes = [&](const QORPolyOverlayCell* cell) {
    return cell && cell->AsEdge() && (takesAllEdges || IsFreeBorderEdge(cell));
  };

  Poly::Overlay::ElementsList changes(overlay);
  // Both observers have to be in place before the stitcher makes its first contact, or the seams
  // would be missing from what they collect.
  JoinElementTracker tracker(overlay);
  QORPolyOverlayBarStitcher stitcher(overlay);
  stitcher.SetPairFilter([&](const Bar& a, const Bar& b) {
    // Most bars that lie close by belong to one face, which is quickly seen.
    return AreBarClustersFaceDisjoint(overlay, a, b) &&
           (takesAllEdges || IsBorderPermanentContact(overlay, a) || IsBorderPermanentContact(overlay, b));
  });
  stitcher.SetPriority([&](const Bar& bar) {
    const int* const priority = priorities.Find(overlay.GetCell(bar.cellId));
    // Edges without an entry share the largest number, so they rank alike.
    return priority ? *priority : std::numeric_limits<int>::max();
  });
  stitcher.SetBarFilter([&](const Bar& bar) { return takes(overlay.GetCell(bar.cellId)); });

  // Two bars of one edge share a face, so it makes no difference that they meet here.
  HRESULT code = stitcher.StitchInPartition(OverlayEdgeBarIterator(overlay, takes), true);
  if (SUCCEEDED(code)) code = stitcher.MakeOverlayConformal(debug.get());
  // Ends the watch before the tip contacts are completed, so the elements counted as new are those
  // of the stitching itself.
  tracker.Finish();
  if (SUCCEEDED(code)) code = CompleteTipContacts(overlay, AddImplicitSegmentsAndPatches);
  if (SUCCEEDED(code)) code = CompleteTipContacts(overlay, CloseBarContacts);
  // The check below looks just at the triangles changed up to here. Healing is skipped if it finds
  // no issue among them.
  changes.DetachObserver();
  if (FAILED(code) || !_options->IsWithPostHealing() ||
      !Poly::Overlay::HasConformityIssue(overlay, changes.changedTriangles))
    return code;
  return HealAfterStitching(overlay, tracker, debug.get());
}

// Finds the volumes by propagating winding numbers through the overlay. Each step runs only if
// those before it succeeded, and a failure leaves the result null unless the builder has already
// set a body.
HRESULT QORPolyBodyNaryJoinImpl::BuildWithMultiplicities(QORPolyBodyOverlay& overlay) {
  if (!overlay.AreAllPointsConformal()) return E_FAIL;
  HRESULT code = overlay.FreezePatches();
  if (SUCCEEDED(code))
    code = Poly::HWO::ReconcileOrientation(overlay, Poly::HWO::FacePredicate(), nullptr, debug.get());
  // The faces must first agree with their neighbours. Then shells can be turned as a whole, and
  // the propagator sees the final orientations.
  if (SUCCEEDED(code)) TurnOutwards(overlay);
  QORPolyOverlayWNPropagator propagator(overlay, debug.get());
  propagator.FlagVolumes = true;
  if (SUCCEEDED(code)) code = propagator.Run();
  QORPolyBody* body = nullptr;
  if (SUCCEEDED(code))
    code = QORPolyOverlayNaryOperatorBodyBuilder(debug.get(), true)
               .Run(overlay, operands.front().transformation, GetStepObserver(), body);
  result = BodyPtr::Attach(body);
  return code;
}

// Applies the orientations from the face graph, then makes the body face by face without computing
// winding numbers. A face that the graph has no orientation for fails the whole step.
HRESULT QORPolyBodyNaryJoinImpl::BuildFromFaces(QORPolyBodyOverlay& overlay,
                                                const QORMapOfPtrToInt& orientations, bool isLast) {
  if (!overlay.AreAllPointsConformal()) return E_FAIL;
  for (QORPolyOverlayFace* const face : CollectFaceCells(overlay)) {
    const int* const orientation = orientations.Find(face);
    if (!orientation) return E_FAIL;
    if (*orientation < 0) Turn(face);
  }
  // Between the steps of RunPairwise the shells keep the orientation that the graph gave them.
  if (isLast) TurnOutwards(overlay);
  const KeySet<QORPolyOverlayFace*> facesToRebuild = CollectFacesOfCoincidentCells(overlay);
  QORPolyOverlayBodyBuilder builder(overlay, operands.front().transformation, GetStepObserver(), true,
                                    debug.get());
  builder.SetUseVertexAndEdgeBuilder(false);
  QORSetOfInt indices;
  CollectOperandIds(overlay, indices);
  constexpr bool Skin[4] = {false, false, true, false};
  HRESULT code = builder.BeginBody(indices, Skin, false, true, false);
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    // Tests the code of BeginBody on the first round and that of the previous face on later ones.
    // The code of the last face is tested behind the loop, so each failure reaches AbandonBody.
    if (FAILED(code)) return builder.AbandonBody(code);
    const int orientation = GetCommonOrientation(face);
    // A mesh can be copied only with one orientation for all of it and if the face does not touch
    // itself. Otherwise its triangles are added singly.
    code = orientation != 0 && !facesToRebuild.Contains(face)
               ? builder.AddFaceFromMesh(face, orientation, false)
               : RebuildFace(builder, face);
  }
  QORPolyBody* body = nullptr;
  code = FAILED(code) ? builder.AbandonBody(code) : builder.EndBody(body);
  result = BodyPtr::Attach(body);
  return code;
}

QORPolyBodyNaryJoin::QORPolyBodyNaryJoin() : _implementation(std::make_unique<QORPolyBodyNaryJoinImpl>()) {}
// Defined here because the unique pointer needs the complete implementation class to delete it.
QORPolyBodyNaryJoin::~QORPolyBodyNaryJoin() = default;

void QORPolyBodyNaryJoin::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                     int tag) {
  _implementation->operands.Add(body, transformation, tag);
}

// The tag is the number of operands so far: 0 for the first, 1 for the second. Callers who also
// pass tags of their own have to keep clear of these.
void QORPolyBodyNaryJoin::AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation) {
  AddOperand(body, transformation, static_cast<int>(_implementation->operands.size()));
}

void QORPolyBodyNaryJoin::SetOptions(const QORPolyBodyJoinOptions& options) {
  _implementation->SetOptions(options);
}
void QORPolyBodyNaryJoin::SetOptions(const QORPolyBodyOverlayOptions& options) {
  SetOptions(QORPolyBodyJoinOptions(options));
}

// Null ends the reporting. Otherwise a new concatenator starts without the origins gathered by an
// earlier one.
void QORPolyBodyNaryJoin::SetObserver(QORPolyBodyNaryObserver* observer) {
  _implementation->observer =
      observer ? std::make_unique<QORPolyBodyNaryObserverConcatenator>(observer) : nullptr;
}

HRESULT QORPolyBodyNaryJoin::Run() { return _implementation->Run(); }

HRESULT QORPolyBodyNaryJoin::GetResult(QORPolyBody*& result) {
  const QORPolyBodyNaryJoinImpl& join = *_implementation;
  if (join.debug) join.debug->TraceGetResult(QORPolyOverlayDebug::eNaryJoin, 0);
  // The observer is told of the result here and not in Run, so it hears of it again with each
  // call.
  if (join.observer && join.result)
    join.observer->Result(join.result.get(), join.operands.front().transformation);
  // The copy adds a reference and Detach leaves it to the caller, who must release it. The join
  // keeps its own, so the body can be fetched more than once.
  result = BodyPtr(join.result).Detach();
  return join.resultCode;
}
