#include "QORPolyBodyBooleanImpl.h"

#include <algorithm>
#include <optional>

#include "PolyOverlayCleanUps.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayRelativeTransformation.h"
#include "PolyOverlaySolidWalls.h"
#include "PolyOverlayStageRuns.h"
#include "QORGetEnv.h"
#include "QORPolyBodyBooleanObserver.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyBooleanOper.h"
#include "QORPolyExactBoolean3D.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyOverlayBooleanOperator.h"
#include "QORPolyOverlayBooleanOperatorTol.h"
#include "QORPolyOverlayDebug.h"

using PolyOverlay::OverlayLevel;

namespace {

using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

/// So often a run is repeated that has lost a wall. One attempt may bring out a wall that another had kept.
constexpr int MostRescues = 4;

/// Returns null after a failure.
MeshPtr JoinFaces(const QORPolyBody& body, const QORMathTransformation* transformation) {
  const MeshPtr mesh = MeshPtr::Attach(QORPolyMeshImpl::New());
  return SUCCEEDED(QORPolyBodyToPolyMeshConverter().Run(body, *mesh, transformation)) ? mesh : nullptr;
}

std::optional<double> GetSag(const QORPolyBody& body) {
  return body.GetAttributes() ? body.GetAttributes()->sag : std::nullopt;
}

/// The result replaces the first mesh, and gets normals.
HRESULT CombineMeshes(QORPolyMeshImpl& first, const QORPolyMeshImpl& second,
                      QORPolyBoolean::BooleanOperation operation, const QORPolyBodyBooleanOptions& options) {
  static const bool usesExactBoolean = QORGetEnv("UseExactBooleanInMeshBoolean") != nullptr;
  HRESULT code = S_OK;
  if (usesExactBoolean) {
    QORPolyExactBoolean3D boolean(options.GetSoftwareConfiguration(), options.GetGMTolerance());
    code = boolean.Run(operation, first, nullptr, second, nullptr, first, nullptr);
  } else {
    QORPolyBooleanOper boolean;
    boolean.SetBooleanOperation(operation);
    code = boolean.Run(first, second);
  }
  // The vertices of the triangles that went are still there.
  if (SUCCEEDED(code)) code = first.Compact();
  if (SUCCEEDED(code)) code = first.AddVertexNormalLayer();
  return FAILED(code) ? code : QORPolyMeshNormalComputer::ComputeVertexNormals(first);
}

}  // namespace

QORPolyBodyBooleanImpl::QORPolyBodyBooleanImpl(const QORPolyBodyBooleanOptions* options) {
  SetOptions(options ? *options : QORPolyBodyBooleanOptions());
}

QORPolyBodyBooleanImpl::~QORPolyBodyBooleanImpl() = default;

bool QORPolyBodyBooleanImpl::IsProvided(QORPolyBoolean::BooleanOperation operation) {
  return operation == QORPolyBoolean::eBooleanUnion || operation == QORPolyBoolean::eBooleanIntersection ||
         operation == QORPolyBoolean::eBooleanSubtraction;
}

// ---- options ----

void QORPolyBodyBooleanImpl::SetOptions(const QORPolyBodyBooleanOptions& options) {
  _requestedOptions = options;
  if (!options.DoTolerant())
    _requestedOptions.SetDisableIterativeOverlay(false);
  else if (!options.IsOverlayChangeActive(OverlayLevel::IntegratedIterativeBoolean))
    _requestedOptions.SetDisableIterativeOverlay(true);
  ForgetAttempts();

  DestroyBuilder();
  _debug = PolyOverlay::NewDebugContext(options);
}

void QORPolyBodyBooleanImpl::ForgetAttempts() {
  _options = _requestedOptions;
  _attempt = TolerantAttempt::Plain;
  _hasLostWall = _hasCrushedSolid = false;
  _lostWalls.RemoveAll();
  _nbRescues = 0;
}

void QORPolyBodyBooleanImpl::SwitchOffFiltering() { _options.SetDoFiltering(false); }

void QORPolyBodyBooleanImpl::SwitchToGrid() {
  DestroyBuilder();
  _options.SetDoFiltering(false);
  _options.SetDoGriddedArithmetic(true, nullptr);
}

bool QORPolyBodyBooleanImpl::UsesRules() const {
  return _options.IsOverlayChangeActive(OverlayLevel::WithRules) && _options.DoTolerant() &&
         !_options.DoIterativeConstruction();
}

// ---- the overlay ----

void QORPolyBodyBooleanImpl::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                        int tag) {
  _operands.push_back({const_cast<QORPolyBody*>(&body), transformation, tag});
}

QORPolyBodyOverlay* QORPolyBodyBooleanImpl::GetOverlay() const {
  return _builder ? _builder->GetOverlay().get() : nullptr;
}

void QORPolyBodyBooleanImpl::DestroyBuilder() { _builder.reset(); }

void QORPolyBodyBooleanImpl::CreateBuilder() {
  DestroyBuilder();
  _isOverlayUsedUp = false;
  if (_debug) _debug->OpenCaptureSeries(QORPolyOverlayDebug::eBoolean);
  _builder = std::make_unique<QORPolyBodyOverlayBuilder>(_options, _debug.get());
  _builder->SetProgressCallback(_progress.get());
  _builder->SetGiveUpEarly(_expectsLastAttempt && AllowsLastAttempt());
  _builder->SetRemoveThinTriangles(RemovesThinTriangles());
  _builder->SetJoinCracks(_attempt == TolerantAttempt::JoiningCracks);
  _builder->SetSparedWalls(_lostWalls);
  if (_requestedOptions.DoTolerant() && _nbRescues < MostRescues)
    _builder->SetRefuseClosedWalls(_requestedOptions.GetOverlayingTolerance());
}

void QORPolyBodyBooleanImpl::TellCaptureObserverOfRun() const {
  if (_captureObserver)
    _captureObserver->ReactToRun(*_operands[0].body, _operands[0].transformation, *_operands[1].body,
                                 _operands[1].transformation, _options);
}

HRESULT QORPolyBodyBooleanImpl::RunBuilder(bool postProcess) {
  CreateBuilder();
  const QORPolyBodyOperandInfo &a = _operands[0], &b = _operands[1];
  const HRESULT code =
      _builder->Run(*a.body, a.transformation, a.tag, *b.body, b.transformation, b.tag, postProcess);
  _hasCutOperands = _builder->HasCutOperands();
  _hasLostWall = FAILED(code) && FindLostWalls({});
  _hasCrushedSolid |= _hasLostWall && _builder->HasCrushedSolid();
  return code;
}

bool QORPolyBodyBooleanImpl::FindLostWalls(const PolyOverlay::WallLosses& losses) {
  return _requestedOptions.DoTolerant() &&
         _builder->FindLostWalls(_requestedOptions.GetOverlayingTolerance(), losses, _lostWalls);
}

HRESULT QORPolyBodyBooleanImpl::Run(QORPolyBodyBooleanObserver* captureObserver) {
  if (_operands.size() != 2) return E_FAIL;
  _captureObserver = captureObserver;
  TellCaptureObserverOfRun();
  HRESULT code = RunBuilder(/*postProcess=*/false);
  if (GetOverlay() && !_options.DoGriddedArithmetic()) _rounding = PolyOverlay::GetBoxScale(*GetOverlay());
  if (SUCCEEDED(code) && !UsesRules() && !_options.DoIterativeConstruction()) {
    // Winding numbers need triangles that lie on each other to be cut alike, which only the passes do.
    if (GetOverlay()->GetNbPatches() > 0) {
      _options.SetDisableIterativeOverlay(false);
      code = RunBuilder(/*postProcess=*/true);
    } else if (SUCCEEDED(code = PolyOverlay::Triangulate(*GetOverlay(), nullptr, _debug.get()))) {
      code = PolyOverlay::PostProcessContacts(*GetOverlay(), nullptr, _debug.get());
    }
  }
  if (FAILED(code)) DestroyBuilder();
  return code;
}

HRESULT QORPolyBodyBooleanImpl::RunWithinRounding() {
  if (_operands.size() != 2) return E_FAIL;
  _options = _requestedOptions;
  _options.SetDoTolerant(true);
  _options.SetOverlayingTolerance(_rounding);
  const HRESULT code = RunBuilder(/*postProcess=*/false);
  _options = _requestedOptions;
  if (FAILED(code)) DestroyBuilder();
  return code;
}

QORPolyBodyBooleanImpl::TolerantAttempt QORPolyBodyBooleanImpl::GetNextTolerantAttempt() const {
  switch (_attempt) {
    case TolerantAttempt::Plain:
      return _hasCutOperands ? TolerantAttempt::WithoutThinTriangles : TolerantAttempt::Wider;
    case TolerantAttempt::WithoutThinTriangles:
      return TolerantAttempt::Wider;
    default:
      return TolerantAttempt::JoiningCracks;
  }
}

HRESULT QORPolyBodyBooleanImpl::RunNextTolerantAttempt(QORPolyBodyBooleanObserver* captureObserver) {
  constexpr double Widening = 1.5;
  if (_hasLostWall && _nbRescues < MostRescues) {
    ++_nbRescues;
    return Run(captureObserver);
  }
  _attempt = GetNextTolerantAttempt();
  if (_attempt != TolerantAttempt::Wider) return Run(captureObserver);

  SwitchOffFiltering();
  const double tolerance = _options.GetOverlayingTolerance();
  _options.SetOverlayingTolerance(Widening * tolerance);
  const HRESULT code = Run(captureObserver);
  _options.SetOverlayingTolerance(tolerance);
  return code;
}

HRESULT QORPolyBodyBooleanImpl::RunExactConformity() {
  if (_operands.size() != 2) return E_FAIL;
  _options = _requestedOptions;
  CreateBuilder();
  const QORPolyBodyOperandInfo &a = _operands[0], &b = _operands[1];
  const HRESULT code =
      _builder->RunExactConformity(*a.body, a.transformation, a.tag, *b.body, b.transformation, b.tag);
  if (FAILED(code)) DestroyBuilder();
  return code;
}

HRESULT QORPolyBodyBooleanImpl::GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                          QORPolyBoolean::BooleanOperation operation) {
  result = nullptr;
  if (_debug) _debug->TraceGetResult(QORPolyOverlayDebug::eBoolean, operation);
  if (_captureObserver) {
    _captureObserver->ReactToGetResult(operation, observer);
    observer = _captureObserver;
  }
  QORPolyBodyOverlay* const overlay = GetOverlay();
  if (!IsProvided(operation) || !overlay) return E_FAIL;
  if (UsesRules()) return BuildByRules(result, observer, operation);
  if (!overlay->AreAllPointsConformal()) return E_FAIL;

  QORPolyOverlayBooleanOperator boolean(operation, observer);
  boolean.SetRefuseOverlaps(_expectsLastAttempt && AllowsLastAttempt() && !overlay->IsExactArithmetic());
  const bool isSubtraction = operation == QORPolyBoolean::eBooleanSubtraction;
  boolean.SetCondition([&] {
    // A subtraction is right without the walls that both operands have lost. A wall that a face has come
    // across is missing in an intersection and stays in a subtraction, or the other way round. In a union
    // nothing but the border between the operands has moved.
    const bool isIntersection = operation == QORPolyBoolean::eBooleanIntersection;
    _hasLostWall = FindLostWalls({!isSubtraction, {isIntersection || isSubtraction, isIntersection}});
    return !_hasLostWall;
  });
  const bool canLeaveSlivers = (RemovesThinTriangles() && !(isSubtraction && _builder->HaveOperandsMet())) ||
                               (isSubtraction && _hasCrushedSolid);
  if (canLeaveSlivers) boolean.SetLeastThickness(_options.GetOverlayingTolerance());
  const HRESULT code = boolean.BuildResult(*overlay, _builder->GetTransformation(), result, _debug.get());
  return result ? S_OK : code;
}

HRESULT QORPolyBodyBooleanImpl::BuildByRules(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                             QORPolyBoolean::BooleanOperation operation) {
  // The rules remove the contacts that their operation does not need, so a second result needs a new overlay.
  if (_isOverlayUsedUp) {
    const HRESULT code = RunBuilder(/*postProcess=*/false);
    _isOverlayUsedUp = FAILED(code);
    if (FAILED(code)) return code;
  }
  _isOverlayUsedUp = true;
  const HRESULT code = QORPolyOverlayBooleanOperatorTol(operation, observer)
                           .BuildResult(*GetOverlay(), _builder->GetTransformation(), result, _debug.get());
  return result ? S_OK : code;
}

// ---- the mesh route ----

HRESULT QORPolyBodyBooleanImpl::RunOnMeshes(QORPolyBoolean::BooleanOperation operation,
                                            QORPolyBody*& result) {
  result = nullptr;
  if (_operands.size() < 2 || !IsProvided(operation)) return E_FAIL;
  TellCaptureObserverOfRun();
  if (_captureObserver) _captureObserver->ReactToGetResult(operation, nullptr);

  const QORPolyBodyOperandInfo &a = _operands[0], &b = _operands[1];
  const auto relative = PolyOverlay::NewRelativeTransformation(a.transformation, b.transformation);
  const MeshPtr first = JoinFaces(*a.body, nullptr), second = JoinFaces(*b.body, relative.get());
  if (!first || !second) return E_FAIL;
  if (const HRESULT code = CombineMeshes(*first, *second, operation, _options); FAILED(code)) return code;

  zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative(false);
  body->GetAttributes()->dimensions[3] = true;
  if (GetSag(*a.body) && GetSag(*b.body))
    body->GetAttributes()->sag = std::max(GetSag(*a.body), GetSag(*b.body));
  if (first->GetNbTriangles() > 0) body->MakeFace(first.get());
  result = body.Detach();
  return S_OK;
}
