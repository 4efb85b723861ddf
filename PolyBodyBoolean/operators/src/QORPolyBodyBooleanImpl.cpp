/*
 * Carries out single attempts at a boolean and builds results from them. Make opens a report and
 * has the operands cut into an overlay, unless the attempt works without one; GetResult then picks
 * the faces by winding numbers or by rules, or computes the result directly. The last entry of
 * `_reports` is the current attempt, and refusals are noted there for planning the next one. The
 * builder owns access to the overlay, so dropping it ends the use of that cut. RunOnMeshes is a
 * separate route that needs neither reports nor overlay.
 */
#include "QORPolyBodyBooleanImpl.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <utility>

#include "PolyOverlayCleanUps.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayDebugLine.h"
#include "PolyOverlayRelativeTransformation.h"
#include "PolyOverlaySelfContacts.h"
#include "PolyOverlaySolidWalls.h"
#include "PolyStoppableStep.h"
#include "PolyThreadLimit.h"
#include "QORGetEnv.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBooleanObserver.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGriddedBoolean.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyBooleanOper.h"
#include "QORPolyExactBoolean3D.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyOverlayBooleanOperator.h"
#include "QORPolyOverlayBooleanOperatorTol.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayOperand.h"
#include "QORTolerance.h"

using PolyOverlay::AttemptReport;
using PolyOverlay::OverlayLevel;
using PolyOverlay::Refusal;

namespace {

using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

/// Returns null after a failure.
MeshPtr JoinFaces(const QORPolyBody& body, const QORMathTransformation* transformation) {
  const MeshPtr mesh = MeshPtr::Attach(QORPolyMeshImpl::New());
  return SUCCEEDED(QORPolyBodyToPolyMeshConverter().Run(body, *mesh, transformation)) ? mesh : nullptr;
}

/// Returns true if the body has cells of this kind alone, of which nothing is lost where only their triangles
/// and faces are known. Edges within a face are, and tangents of edges.
bool IsPlain(const QORPolyBody& body, unsigned kind) {
  const auto isPlain = [](const QORPolyEdge* edge) {
    // An edge with a single use on both sides lies within one face, so joining the triangles would
    // lose it.
    const std::span<const QORPolyEdge::Use> uses = edge->GetUses();
    return (uses.size() != 1 || uses[0].side != Poly::BothSidesOrbit) &&
           std::ranges::none_of(uses, [](const QORPolyEdge::Use& use) {
             return use.curve->GetVertexTangentLayer() != nullptr;
           });
  };
  // A body without any cells passes this test, as 0 has no foreign bits. IsSheet asks for equality
  // instead and refuses such a body.
  return (QORPolyOverlayOperand::ComputeDimensions(body) & ~kind) == 0 &&
         std::ranges::all_of(body.GetEdges(), isPlain);
}

bool IsSheet(const QORPolyBody& body) {
  return QORPolyOverlayOperand::ComputeDimensions(body) == QORPolyOverlayOperand::FreeFaces;
}

/// Returns how much the coordinates of the operands are rounded, as far as it is to be expected. That is
/// without bounds where one of them cannot be placed.
double GetRounding(std::span<const QORPolyBodyOperandInfo> operands) {
  QORMathBox box;
  // Boxes are taken relative to the first operand, because the size of the coordinates in that
  // common frame counts. A failure matters only for a body with faces; one without faces has no
  // box to add.
  for (const auto& [body, transformation, tag] : operands)
    if (const auto placement =
            PolyOverlay::NewRelativeTransformation(operands[0].transformation, transformation);
        FAILED(QORPolyGetBoundingBox(*body, placement.get(), box)) && body->GetNbFaces() > 0)
      return QORMathInfinite;
  return PolyOverlay::GetBoxScale(box);
}

std::optional<double> GetSag(const QORPolyBody& body) {
  return body.GetAttributes() ? body.GetAttributes()->sag : std::nullopt;
}

/// The result replaces the first mesh, and gets normals.
HRESULT CombineMeshes(QORPolyMeshImpl& first, const QORPolyMeshImpl& second,
                      QORPolyBoolean::BooleanOperation operation, const QORPolyBodyBooleanOptions& options) {
  // The variable merely has to exist, whatever its value, and is looked up once per process.
  static const bool usesExactBoolean = QORGetEnv("UseExactBooleanInMeshBoolean") != nullptr;
  HRESULT code = S_OK;
  if (usesExactBoolean) {
    QORPolyExactBoolean3D boolean(options.GetSoftwareConfiguration(), options.GetGMTolerance());
    // The first mesh is both operand and target, so its former content is gone afterwards.
    code = boolean.Run(operation, first, nullptr, second, nullptr, first, nullptr);
  } else {
    QORPolyBooleanOper boolean;
    boolean.SetBooleanOperation(operation);
    code = boolean.Run(first, second);
  }
  // The vertices of the triangles that went are still there.
  if (SUCCEEDED(code)) code = first.Compact();
  // The layer has to exist before the normals are computed into it, and comes after compaction so
  // that it is made for the remaining vertices.
  if (SUCCEEDED(code)) code = first.AddVertexNormalLayer();
  return FAILED(code) ? code : QORPolyMeshNormalComputer::ComputeVertexNormals(first);
}

}  // namespace

QORPolyBodyBooleanImpl::QORPolyBodyBooleanImpl(const QORPolyBodyBooleanOptions* options) {
  // Goes through SetOptions rather than storing the options directly, so that the derived option
  // and the debug context are set up as well.
  SetOptions(options ? *options : QORPolyBodyBooleanOptions());
}

QORPolyBodyBooleanImpl::~QORPolyBodyBooleanImpl() = default;

// Also tells the caller whether a failed result is worth further attempts: an operation refused
// here would fail after any cut.
bool QORPolyBodyBooleanImpl::IsProvided(QORPolyBoolean::BooleanOperation operation) {
  return operation == QORPolyBoolean::eBooleanUnion || operation == QORPolyBoolean::eBooleanIntersection ||
         operation == QORPolyBoolean::eBooleanSubtraction;
}

void QORPolyBodyBooleanImpl::SetOptions(const QORPolyBodyBooleanOptions& options) {
  _options = options;
  // What was cut in one run is known by the rules of the tolerant boolean only.
  const bool cutsInPasses = options.DoIterativeConstruction() &&
                            options.IsOverlayChangeActive(OverlayLevel::IntegratedIterativeBoolean);
  // Overwrites what the caller's options say here. A tolerant boolean with active rules and no
  // cutting in passes gets true; one that is not tolerant gets false.
  _options.SetDisableIterativeOverlay(options.DoTolerant() && !cutsInPasses &&
                                      options.IsOverlayChangeActive(OverlayLevel::WithRules));
  // Overlay and reports were made under the old options and would mislead the next plan.
  ForgetAttempts();
  // May be null, so the other methods test it before use.
  _debug = PolyOverlay::NewDebugContext(options);
}

void QORPolyBodyBooleanImpl::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                        int tag) {
  _operands.Add(body, transformation, tag);
}

void QORPolyBodyBooleanImpl::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                        int* tag) {
  _operands.Add(body, transformation, tag);
}

// ---- attempts ----

QORPolyBodyOverlay* QORPolyBodyBooleanImpl::GetOverlay() const {
  // Null before the first cut, after a failed or stopped one, and in attempts that work without an
  // overlay.
  return _builder ? _builder->GetOverlay().get() : nullptr;
}

void QORPolyBodyBooleanImpl::ForgetAttempts() {
  _builder.reset();
  _reports.clear();
  _kept = {};
}

// Where the cut in one run was refused for its result and later attempts followed, another
// operation may still succeed in one run. The later reports and their builder are set aside, and
// the empty list makes planning start anew. If the one run fails again, Make takes them back
// instead of cutting a second time.
void QORPolyBodyBooleanImpl::PrepareForNextResult() {
  if (_reports.size() < 2 || _reports.front().attempt.way != Attempt::InOneRun ||
      _reports.front().refusal != Refusal::Result)
    return;
  // The exchange leaves `_reports` empty and the move leaves `_builder` null, so the build that
  // follows fails at once and leads to new attempts.
  _kept = {std::exchange(_reports, {}), std::move(_builder)};
}

void QORPolyBodyBooleanImpl::TellOfAttempt(const char* outcome) const {
  if (QORPolyBodyOverlayDebug::Level() == 1)
    PolyOverlay::PrintLine(nullptr, "Attempt ", _reports.size(), ", ", Describe(_reports.back().attempt.way),
                           ": ", outcome, '.');
}

// Needs a current report. Returns the code unchanged, so that callers can note the reason and
// leave in one statement. A reason whose error number is 0 goes into the report but not to the
// diagnosis.
HRESULT QORPolyBodyBooleanImpl::Refuse(HRESULT code, Refusal refusal) {
  _reports.back().refusal = refusal;
  TellOfAttempt(Describe(refusal));
  if (const unsigned error = GetError(refusal); error && _options.GetDiagnosis())
    _options.GetDiagnosis()->ReportError(error);
  return code;
}

/// The overlay may be half cut.
HRESULT QORPolyBodyBooleanImpl::Stop() {
  _builder.reset();
  // The code tells the callers about the stop, and the report tells the planning of the next
  // attempt.
  return Refuse(E_ABORT, Refusal::Stopped);
}

zul::SharedPtr<QORProgressCallback> QORPolyBodyBooleanImpl::GetProgressOfAttempt() const {
  if (!_progress) return nullptr;
  // Nobody knows how many attempts will follow, so each gets this share of what is left.
  constexpr double Share = 0.7, All = 100;
  // The first attempt runs from 0 to 70, the second from 70 to 91, the third from 91 to 97.3. The
  // end is never reached this way, which is why the caller sets the progress to full at last. At
  // least one report must exist.
  const double left = All * std::pow(1 - Share, _reports.size() - 1);
  return zul::MakeShared<QORProgressCallback>(_progress.get(), All - left, All - (1 - Share) * left);
}

HRESULT QORPolyBodyBooleanImpl::Make(Attempt attempt, QORPolyBodyBooleanObserver* captureObserver) {
  _captureObserver = captureObserver;
  // The old overlay is released before a new one is cut, so that two do not take up memory at
  // once, except for one set aside in `_kept`.
  _builder.reset();
  const bool isMade = attempt.way != Attempt::InOneRun && !_kept.reports.empty();
  if (isMade) {
    // The attempt passed in is dropped here; the last of the reports taken back becomes the
    // current one.
    _reports = std::exchange(_kept.reports, {});
    _builder = std::move(_kept.builder);
  } else {
    _reports.emplace_back().attempt = std::move(attempt);
  }
  // Tested after the report was opened, since Refuse writes into it. More than two operands need
  // an attempt that combines them.
  if (_operands.size() < 2 || (_operands.size() > 2 && !_reports.back().attempt.isCombine))
    return Refuse(E_FAIL, Refusal::Operands);
  const QORPolyBodyOperandInfo &a = _operands[0], &b = _operands[1];
  if (_captureObserver)
    _captureObserver->ReactToRun(*a.body, a.transformation, *b.body, b.transformation,
                                 _reports.back().attempt.options);
  // The overlay taken back is already cut and can be used for the next result as it is.
  if (isMade) return _builder ? S_OK : E_FAIL;
  return Cut();
}

// Of a split, only the second operand can be the sheet that parts the first; other sheets are
// treated as operands that must be solid.
bool QORPolyBodyBooleanImpl::IsPartingSheet(std::size_t operand) const {
  return _reports.back().attempt.isSplit && operand == 1 && IsSheet(*_operands[operand].body);
}

// Without an overlay nothing repairs the operands, so they must meet strict conditions: moderate
// rounding, different tags, plain cells and, but for a parting sheet, closed surfaces.
bool QORPolyBodyBooleanImpl::CanDoWithoutOverlay() const {
  // Read from the first report, as Cut works out the rounding for the first attempt only.
  const bool isInReach =
      _reports.front().rounding < QORMathInfinite * QORGetDefaultTolerance().GetRelativeFactor();
  // A repeated tag makes the set smaller than the list: tags 0, 1, 1 leave two entries for three
  // operands, and the attempt is refused.
  std::set<int> tags;
  for (const QORPolyBodyOperandInfo& operand : _operands) tags.insert(operand.tag);
  if (!isInReach || tags.size() != _operands.size()) return false;
  for (std::size_t i = 0; i < _operands.size(); ++i) {
    const QORPolyBody& body = *_operands[i].body;
    // Validity is not asked for where the options accept non-manifold elements, but the tests
    // below still hold.
    if (!_options.AcceptNonManifoldElement() && Poly::IsValid(body) != S_OK) return false;
    // A parting sheet may have open borders, so it is spared the closedness test that the solids
    // have to pass.
    if (IsPartingSheet(i) ? !IsPlain(body, QORPolyOverlayOperand::FreeFaces)
                          : !IsPlain(body, QORPolyOverlayOperand::Solids) ||
                                QORPolyBodyIsGeometricallyClosed::IsBodyClosed(body) != S_OK)
      return false;
  }
  return true;
}

// Also called again by BuildByRules for the same report, so it must not open a new one.
HRESULT QORPolyBodyBooleanImpl::Cut() {
  AttemptReport& report = _reports.back();
  // Later attempts read this from the first report, so the boxes need not be computed again.
  if (_reports.size() == 1 && !_options.DoTolerant()) report.rounding = GetRounding(_operands);
  if (report.attempt.way == Attempt::WithoutOverlay) {  // each result is computed by itself
    // Checked already here, so that an unfit body ends the attempt before a result is asked for.
    if (!CanDoWithoutOverlay()) return Refuse(E_FAIL, Refusal::Cells);
    if (!_debug) return S_OK;
    _debug->OpenCaptureSeries(QORPolyOverlayDebug::eBoolean);
    for (const QORPolyBodyOperandInfo& operand : _operands)
      _debug->CaptureOperand(*operand.body, operand.transformation);
    return S_OK;
  }
  // The overlay about to be cut has not yet served a result by rules.
  _isOverlayUsedUp = false;
  if (_debug) _debug->OpenCaptureSeries(QORPolyOverlayDebug::eBoolean);
  _builder = std::make_unique<QORPolyBodyOverlayBuilder>(report.attempt, _debug.get());
  const QORPolyBodyOperandInfo &a = _operands[0], &b = _operands[1];
  const auto cut = [&](QORProgressCallback* progress) {
    // The builder gets the callback that RunStoppably passes in, not the one of the attempt, so
    // that a stop is noticed during the cut.
    _builder->SetProgressCallback(progress);
    return report.attempt.IsOnExactPoints()
               ? _builder->RunExactConformity(*a.body, a.transformation, a.tag, *b.body, b.transformation,
                                              b.tag)
               : _builder->Run(*a.body, a.transformation, a.tag, *b.body, b.transformation, b.tag,
                               /*postProcess=*/false);
  };
  const HRESULT code = Poly::RunStoppably(GetProgressOfAttempt().get(), cut);
  if (code == E_ABORT) return Stop();
  if (SUCCEEDED(code)) return code;

  // A lost wall explains more than the builder's own refusal and takes its place in the report.
  // Whether a solid was crushed is only asked when a wall is lost.
  const bool hasLostWall = _builder->FindLostWalls({}, report.lostWalls);
  report.hasCrushedSolid = hasLostWall && _builder->HasCrushedSolid();
  Refuse(code, hasLostWall ? Refusal::Wall : _builder->GetRefusal());
  // Comes last, as the lost walls, the crushed solid and the refusal are all read from the
  // builder.
  _builder.reset();
  return code;
}

// ---- results ----

HRESULT QORPolyBodyBooleanImpl::GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                          QORPolyBoolean::BooleanOperation operation) {
  result = nullptr;
  if (_debug) _debug->TraceGetResult(QORPolyOverlayDebug::eBoolean, operation);
  // The capture observer is told of the caller's observer and then takes its place, so the
  // builders below report to the capture observer alone.
  if (_captureObserver) {
    _captureObserver->ReactToGetResult(operation, observer);
    observer = _captureObserver;
  }
  const bool isWithoutOverlay = !_reports.empty() && _reports.back().attempt.way == Attempt::WithoutOverlay;
  // Leaves without noting a refusal, because there may be no report at this point, for instance
  // right after PrepareForNextResult.
  if (!IsProvided(operation) || !(GetOverlay() || isWithoutOverlay)) return E_FAIL;
  if (isWithoutOverlay) return BuildWithoutOverlay(result, observer, operation);
  if (!HasInsides(operation)) return Refuse(E_FAIL, Refusal::Sheet);
  // What is left reports nothing by itself.
  const auto progress = zul::MakeShared<QORProgressCallback>(GetProgressOfAttempt().get(), 100, 100);
  const HRESULT code = Poly::RunStoppably(_progress ? progress.get() : nullptr, [&](QORProgressCallback*) {
    // An overlay cut in one run is only understood by the rules, and one from other attempts only
    // by winding numbers.
    return _reports.back().attempt.way == Attempt::InOneRun
               ? BuildByRules(result, observer, operation)
               : BuildByWindingNumbers(result, observer, operation);
  });
  if (code == E_ABORT) return Stop();
  if (SUCCEEDED(code)) TellOfAttempt("it has made the result");
  return code;
}

/// Only a solid can cut the other operand, and it cannot unite with a sheet. The rules of a cut in one run
/// also take the second operand for the sheet of which an intersection keeps what lies inside the first.
bool QORPolyBodyBooleanImpl::HasInsides(QORPolyBoolean::BooleanOperation operation) const {
  // An operand without any cells is no sheet, nor is one that has solids besides free faces.
  const auto isSheet = [&](int operand) {
    const unsigned kinds = GetOverlay()->GetOperand(operand)->dimensions;
    return kinds != 0 && !(kinds & QORPolyOverlayOperand::Solids);
  };
  // With a solid second, only the union with a sheet is refused. With a solid first and a sheet
  // second, an intersection passes if the cut was made in one run. Two sheets never pass.
  if (!isSheet(1)) return !isSheet(0) || operation != QORPolyBoolean::eBooleanUnion;
  return !isSheet(0) && operation == QORPolyBoolean::eBooleanIntersection &&
         _reports.back().attempt.way == Attempt::InOneRun;
}

HRESULT QORPolyBodyBooleanImpl::BuildByWindingNumbers(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                                      QORPolyBoolean::BooleanOperation operation) {
  AttemptReport& report = _reports.back();
  const Attempt& attempt = report.attempt;
  const bool isSubtraction = operation == QORPolyBoolean::eBooleanSubtraction;
  // Winding numbers are taken from neighbouring faces, which must therefore agree in their points.
  if (!GetOverlay()->AreAllPointsConformal()) return Refuse(E_FAIL, Refusal::Result);
  // The condition below overwrites this when it is reached. If the operator gives up earlier, the
  // refusal stays with the numbers.
  Refusal refusal = Refusal::Numbers;  // if the operator does not come to the condition

  QORPolyOverlayBooleanOperator boolean(operation, observer);
  // Overlaps that the builder already knows of are masked out and do not lead to a refusal; on
  // exact points the mask is 0 and none do.
  boolean.SetRefuseOverlaps(attempt.isBeforeExactPoints ? ~_builder->GetKnownOverlaps() : 0);
  boolean.SetRefuseRoundedCrossings(attempt.refusesCrossings);
  boolean.SetCondition([&] {
    // A subtraction is right without the walls that both operands have lost. A wall that a face has come
    // across is missing in an intersection and stays in a subtraction, or the other way round. In a union
    // nothing but the border between the operands has moved.
    const bool isIntersection = operation == QORPolyBoolean::eBooleanIntersection;
    // In this order a union passes {true, {false, false}}, an intersection {true, {true, true}}
    // and a subtraction {false, {true, false}}.
    const bool hasLostWall = _builder->FindLostWalls(
        {!isSubtraction, {isIntersection || isSubtraction, isIntersection}}, report.lostWalls);
    refusal = hasLostWall ? Refusal::Wall : Refusal::Result;
    return !hasLostWall;
  });
  // Set only for a subtraction with a thin operand; elsewhere the operator keeps its own setting.
  if (isSubtraction && attempt.hasThinOperand) boolean.SetLeastThickness(_options.GetOverlayingTolerance());
  const HRESULT code =
      boolean.BuildResult(*GetOverlay(), _builder->GetTransformation(), result, _debug.get());
  // The shape is noted on the body only if the attempt was strict about crossings and the builder
  // has simplified nothing.
  if (SUCCEEDED(code) && result && attempt.isBeforeExactPoints && attempt.refusesCrossings &&
      !_builder->IsSimplified())
    result->NoteSimpleShape(PolyOverlay::GetShapeNumber(*result));
  // With a body any success becomes S_OK; without one the operator's own success code is passed
  // on. The refusal is the one last set by the condition.
  return FAILED(code) ? Refuse(code, refusal) : result ? S_OK : code;
}

HRESULT QORPolyBodyBooleanImpl::BuildByRules(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                             QORPolyBoolean::BooleanOperation operation) {
  // Building by rules uses up the overlay, so a second result, say a subtraction after a union,
  // needs a fresh cut with the same attempt.
  if (_isOverlayUsedUp)
    if (const HRESULT code = Cut(); FAILED(code)) return code;
  // Set before building, so that the overlay also counts as used up when the operator fails
  // halfway.
  _isOverlayUsedUp = true;
  const HRESULT code = QORPolyOverlayBooleanOperatorTol(operation, observer)
                           .BuildResult(*GetOverlay(), _builder->GetTransformation(), result, _debug.get());
  return FAILED(code) ? Refuse(code, Refusal::Result) : result ? S_OK : code;
}

HRESULT QORPolyBodyBooleanImpl::BuildWithoutOverlay(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                                    QORPolyBoolean::BooleanOperation operation) {
  // Takes the whole list of operands, not just the first two, so that combining attempts work here
  // too.
  QORPolyBodyGriddedBoolean boolean(_operands);
  const Attempt& attempt = _reports.back().attempt;
  boolean.ReplaceOverlay(
      attempt.isCombine || _options.IsOverlayChangeActive(OverlayLevel::UseBodyWithVolumeForSolid),
      attempt.isBeforeExactPoints);
  boolean.SetSecondIsSheet(IsPartingSheet(1));
  boolean.SetProgressCallback(GetProgressOfAttempt().get());
  // Lives until the method returns, so the limit covers the whole operation.
  std::optional<Poly::ThreadLimit> limit;
  if (_options.DoDisableMultithreading()) limit.emplace(1);
  const HRESULT code = boolean.Run(operation, result, observer);
  if (code == E_ABORT) return Stop();
  // E_NOTIMPL is told apart from other failures, so that the plan for the next attempt can treat
  // it differently.
  if (FAILED(code)) return Refuse(code, code == E_NOTIMPL ? Refusal::Origins : Refusal::Result);
  if (_debug && result) _debug->CaptureResult(nullptr, *result);
  // An empty result is a success here: it gives a warning and a null pointer, not a refusal.
  if (!result && _options.GetDiagnosis())
    _options.GetDiagnosis()->ReportWarning(QORPolyBodyOverlayDiagnosis::wResultEmpty);
  TellOfAttempt("it has made the result");
  return code;
}

// ---- the mesh route ----

HRESULT QORPolyBodyBooleanImpl::RunOnMeshes(QORPolyBoolean::BooleanOperation operation,
                                            QORPolyBody*& result) {
  result = nullptr;
  if (_operands.size() < 2 || !IsProvided(operation)) return E_FAIL;
  const QORPolyBodyOperandInfo &a = _operands[0], &b = _operands[1];
  // The second body is brought into the frame of the first, whose own transformation is not
  // applied. The result therefore lies in the coordinates of the first body.
  const auto relative = PolyOverlay::NewRelativeTransformation(a.transformation, b.transformation);
  const MeshPtr first = JoinFaces(*a.body, nullptr), second = JoinFaces(*b.body, relative.get());
  if (!first || !second) return E_FAIL;
  if (const HRESULT code = CombineMeshes(*first, *second, operation, _options); FAILED(code)) return code;

  zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative(false);
  body->GetAttributes()->dimensions[3] = true;
  // The coarser sag holds for the mixed result: 0.1 and 0.2 give 0.2. If either is unknown, none
  // is set, as the accuracy of that part could not be vouched for.
  if (GetSag(*a.body) && GetSag(*b.body))
    body->GetAttributes()->sag = std::max(GetSag(*a.body), GetSag(*b.body));
  // All triangles go into one face, so the division into faces of the operands is lost. An empty
  // mesh gives a body without faces and S_OK, unlike the overlay route, where an empty result can
  // be null.
  if (first->GetNbTriangles() > 0) body->MakeFace(first.get());
  // Ownership passes to the caller through the raw pointer.
  result = body.Detach();
  return S_OK;
}
