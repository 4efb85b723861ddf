#include "QORPolyBodyClipping.h"

#include "BooleanAttempts.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayOperandsBodyBuilder.h"
#include "PolyOverlaySelfContacts.h"
#include "PolyOverlaySolidWNFromSegments.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWNPatchPropagator.h"
#include "PolyOverlayWNQueries.h"
#include "PolyOverlayWholeFaces.h"
#include "QORBVHTree.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayExactConformity.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

namespace {

using Face = QORPolyOverlayFace;
using BodyPtr = zul::SharedPtr<QORPolyBody>;

bool IsSolid(const QORPolyOverlayOperand& operand) {
  return operand.dimensions == QORPolyOverlayOperand::Solids;
}

/// Returns the side with which a triangle enters the result, from the winding numbers of the body (0) and of
/// the clipping solid (1) at its back and in front.
int ClassifyForClipping(Face* face, int triangle, const int back[2], const int front[2], int& position) {
  const bool isAtBack = back[0] > 0 && back[1] > 0, isInFront = front[0] > 0 && front[1] > 0;
  position = ClassifyWNPair(isAtBack, isInFront);
  if (position == Boundary) return isInFront ? 1 : -1;
  // Where two shells of a solid touch, a wall can stay only between volumes.
  const QORPolyOverlayOperand& body = *face->GetOverlay().GetOperand(0);
  if (position == Interior && IsSolid(body) && !body.body->HasVolumeList()) return 0;
  // Folds of a solid, and what is inside out, enclose nothing of it.
  if (IsSolid(body) && back[0] <= 0 && front[0] <= 0) return 0;
  if ((back[1] <= 0 && front[1] <= 0) || !HasOperandInFiliation(face, triangle, 0)) return 0;
  return front[0] < back[0] ? -1 : 1;
}

/// The same with the numbers that the overlay has now.
int ClassifyForClipping(Face* face, int triangle, int& position) {
  if (!IsInPlay(face, triangle)) return 0;
  int back[2] = {0, 0}, front[2] = {0, 0};
  for (const int operand : {0, 1})
    GetTriangleSecondAndTotalWN(face, triangle, operand, back[operand], front[operand]);
  return ClassifyForClipping(face, triangle, back, front, position);
}

class Extractor final : public OperandsBodyBuilder {
 public:
  using OperandsBodyBuilder::OperandsBodyBuilder;

  /// Whether faces of a solid stay that touch the clipping solid from outside.
  void KeepTouchingFaces(bool keep) { _keepsTouchingFaces = keep; }

 private:
  bool IsInsideResult(const std::vector<int>& windingNumbers) const override {
    return windingNumbers.size() == 2 && windingNumbers[0] > 0 && windingNumbers[1] > 0;
  }

  HRESULT ClassifyTriangle(Face* face, int triangle, int& side, int& position) const override {
    if (!IsUniformFace(face) && !IsInPlay(face, triangle)) return S_FALSE;
    const Windings body = GetWindings(face, triangle, 0), solid = GetWindings(face, triangle, 1);
    const int back[2] = {body.back, solid.back}, front[2] = {body.GetFront(), solid.GetFront()};
    side = ClassifyForClipping(face, triangle, back, front, position);
    if (!_keepsTouchingFaces && position == Exterior && IsSolid(*face->GetOverlay().GetOperand(0))) side = 0;
    return S_OK;
  }

  bool IsSolidResult(const QORPolyBodyOverlay& overlay) const override {
    return overlay.GetOperand(0)->body->HasVolumeList();
  }

  HRESULT GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                             bool dimensions[4]) override {
    const auto isInResult = [this](Face* face, int triangle) { return IsTriangleInResult(face, triangle); };
    const auto isInside = [this](const std::vector<int>& numbers) { return IsInsideResult(numbers); };
    const auto isSkin = [&](const std::vector<int>& back, const std::vector<int>& front) {
      return !isInside(back) && !isInside(front);
    };
    dimensions[0] = dimensions[1] = false;
    dimensions[2] = HasWNConfig(overlay, isInResult, isSkin);
    dimensions[3] = HasWNConfig(overlay, isInResult, isInside);
    for (const int operand : {0, 1}) operands.Insert(operand);
    return S_OK;
  }

  bool _keepsTouchingFaces = true;
};

/// Gathers triangles of an overlay in one mesh, in which tips that coincide are one vertex.
class OneMesh {
 public:
  /// Triangle 0 stands for all of the face; with a negative side they are turned over.
  HRESULT Add(Face* face, int triangle, int side) {
    if (triangle != 0) return AddMeshTriangle(face, triangle, side);
    for (const int each : QORIPolyMeshTriangleIterator(*face->mesh))
      if (const HRESULT code = AddMeshTriangle(face, each, side); FAILED(code)) return code;
    return S_OK;
  }

  BodyPtr MakeBody() const {
    const BodyPtr body = QORPolyBody::NewNative(false);
    return body->MakeFace(_mesh.get()) ? body : nullptr;
  }

 private:
  HRESULT AddMeshTriangle(Face* face, int triangle, int side) {
    Tip tips[3];
    int corners[3] = {}, added = 0;
    HRESULT code = GetTrianglePermanentRefKeys(face, triangle, tips);
    for (int i = 0; i < 3 && SUCCEEDED(code); ++i) {
      if (_vertices.Locate(tips[i], corners[i])) continue;
      code = _mesh->AddVertex(GetTipHandlePosition(face->GetOverlay(), tips[i]), corners[i]);
      _vertices.Insert(tips[i], corners[i]);
    }
    if (side < 0) std::swap(corners[1], corners[2]);
    return FAILED(code) ? code : _mesh->AddTriangle(corners[0], corners[1], corners[2], added);
  }

  zul::SharedPtr<QORPolyMeshImpl> _mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  Poly::Map<Tip, int> _vertices;
};

/// Returns true if all of the body is in the result and nothing of the clipping solid. Every lump of either
/// has a say: a cavity of the solid may lie within the body.
bool IsOp0InsideOp1(const QORPolyBodyOverlay& overlay) {
  return SUCCEEDED(ForEachTriangleOrWhole(overlay, [](Face* face, int triangle) {
    int position = Exterior;
    const bool isInResult = ClassifyForClipping(face, triangle, position) != 0;
    return !IsInPlay(face, triangle) || isInResult == (face->operand->index == 0) ? S_OK : E_FAIL;
  }));
}

}  // namespace

class QORPolyBodyClipping::Impl {
 public:
  HRESULT Clip(const QORPolyBodyOperandInfo& body, const QORPolyBodyOperandInfo& solid) {
    const BodyPtr former = std::exchange(result, nullptr);  // it may be one of the operands
    const HRESULT code = makesOneMesh ? Clip(body, solid, /*isQuick=*/true) : S_FALSE;
    return code == S_OK ? code : Clip(body, solid, /*isQuick=*/false);
  }

  zul::SharedPtr<QORSoftwareConfiguration> configuration;
  bool isMultithreaded = true, makesOneMesh = false, acceptsNonManifoldElement = false;
  QORPolyBodyNaryObserver* observer = nullptr;
  BodyPtr result;

 private:
  using Operands = const QORPolyBodyOperandInfo (&)[2];

  /// Returns S_FALSE if the quick way is not for these operands.
  HRESULT Clip(const QORPolyBodyOperandInfo& body, const QORPolyBodyOperandInfo& solid, bool isQuick) {
    const QORPolyBodyOperandInfo operands[] = {body, solid};
    const std::shared_ptr<QORPolyBodyOverlayOptions> options = MakeOptions();
    _debug = NewDebugContext(*options);
    std::shared_ptr<QORPolyBodyOverlay> overlay;
    const QORMathTransformation* frame = nullptr;
    HRESULT code = ComputeOverlayRange(options, operands, overlay, frame, _debug.get());
    if (FAILED(code) || !IsSolid(*overlay->GetOperand(1)))
      code = E_FAIL;
    else if (isQuick && !IsSolid(*overlay->GetOperand(0)))
      code = S_FALSE;
    else if (!overlay->GetOperand(0)->faces.empty())
      code = CutAndBuild(*overlay, frame, operands, isQuick);
    if (_debug && overlay) _debug->EndOverlay(*overlay, code);
    return code;
  }

  std::shared_ptr<QORPolyBodyOverlayOptions> MakeOptions() const {
    auto options = std::make_shared<QORPolyBodyOverlayOptions>();
    options->SetSoftwareConfiguration(configuration.get());
    options->SetKeepFull(2, 3, true);
    options->SetKeepDividing(2, true);
    options->SetKeepExternal(2, true);
    options->SetRemoveNonManifoldInnerFaceBar(false);
    options->SetDisableMultithreading(!isMultithreaded);
    options->SetAcceptNonManifoldElement(acceptsNonManifoldElement);
    return options;
  }

  /// The quick way cuts neither operand along itself, and refuses what would have to be. It reads the sides
  /// from the jumps, and a surface has none.
  HRESULT CutAndBuild(QORPolyBodyOverlay& overlay, const QORMathTransformation* frame, Operands operands,
                      bool isQuick) {
    InitializeMultiplicities(overlay, /*volumesOnly=*/true);
    KeySet<Triangle> flat;
    HRESULT code = FindDegeneratedTriangles(overlay, flat);
    // Where an operand meets itself, or a triangle is flat, only cuts along itself tell what is inside.
    const auto isPlain = [&](const QORPolyOverlayOperand* operand) {
      return AreShellsPlainSolids(*operand, overlay.GetThreadMode());
    };
    if (isQuick && !(flat.IsEmpty() && std::ranges::all_of(overlay.GetOperands(), isPlain))) return S_FALSE;
    for (const Triangle& triangle : flat) {
      SpreadOverTriangles(overlay.GetFace(triangle.cellId));
      SetTriangleSided(overlay.GetFace(triangle.cellId), triangle.triangle);
    }

    QORPolyOverlayExactConformity conformity(overlay, _debug);
    conformity.SetCoplanarConstraintMode(isQuick);
    if (isQuick) conformity.SetOperandFilter(std::not_equal_to<int>());
    zul::SharedPtr<QORBVHTree> trees[2];
    if (SUCCEEDED(code)) code = isQuick ? conformity.Run(trees[0], trees[1]) : conformity.Run();
    if (SUCCEEDED(code)) code = overlay.FreezePatches();
    if (SUCCEEDED(code) && !isQuick) code = WNPatchPropagator(overlay).ComputeSolidWN();
    if (FAILED(code)) return code;
    return makesOneMesh ? BuildOneMesh(overlay, isQuick) : BuildBody(overlay, frame, operands);
  }

  HRESULT BuildBody(QORPolyBodyOverlay& overlay, const QORMathTransformation* frame, Operands operands) {
    if (overlay.GetNbTips() == 0 && IsOp0InsideOp1(overlay)) {
      result = overlay.GetOperand(0)->body;
      return S_OK;
    }
    if (!overlay.AreAllPointsConformal()) return E_FAIL;
    Extractor extractor(_debug.get());
    extractor.SetRefuseRoundedCrossings(true);
    HRESULT code = Extract(extractor, overlay, frame);
    if (FAILED(code)) code = CutWithinRounding(overlay, operands);
    if (SUCCEEDED(code)) return code;
    Extractor last(_debug.get());
    return Extract(last, overlay, frame);
  }

  HRESULT Extract(Extractor& extractor, QORPolyBodyOverlay& overlay, const QORMathTransformation* frame) {
    QORPolyBody* body = nullptr;
    const HRESULT code = extractor.Run(overlay, frame, observer, body);
    result = BodyPtr::Attach(body);
    return code;
  }

  /// Where faces lie on each other but for rounding, exact points would leave a result that crosses itself.
  /// So this takes for equal what differs by rounding only, as a boolean does then.
  HRESULT CutWithinRounding(const QORPolyBodyOverlay& exact, Operands operands) {
    const auto& [body, solid] = operands;
    const QORPolyBodyBooleanOptions options(exact.GetOptions());
    QORPolyBodyOverlayBuilder builder(PlanWithinRounding(options, GetBoxScale(exact)), _debug.get());
    HRESULT code = builder.Run(*body.body, body.transformation, body.tag, *solid.body, solid.transformation,
                               solid.tag, /*postProcess=*/false);
    if (FAILED(code)) return code;
    QORPolyOverlayWNPropagator propagator(*builder.GetOverlay(), _debug.get());
    propagator.FlagVolumes = propagator.RefuseBorders = propagator.RefuseMisplaced = true;
    propagator.RefuseOverlaps = ~builder.GetKnownOverlaps();
    code = propagator.Run();
    if (FAILED(code)) return code;
    Extractor extractor(_debug.get());
    // What touches up to rounding only does not touch.
    extractor.KeepTouchingFaces(false);
    return Extract(extractor, *builder.GetOverlay(), builder.GetTransformation());
  }

  HRESULT BuildOneMesh(QORPolyBodyOverlay& overlay, bool isQuick) {
    OneMesh mesh;
    const auto addSelected = [&](Face* face, int triangle) {
      return mesh.Add(face, triangle, GetTriangleFirstWN(face, triangle, face->operand->index));
    };
    const auto addIfInside = [&](Face* face, int triangle) {
      int position = Exterior;
      const int side = ClassifyForClipping(face, triangle, position);
      // What only touches a solid's boundary from outside stays out.
      const bool isInResult = side != 0 && (position == Boundary || !IsSolid(*overlay.GetOperand(0)));
      return isInResult ? mesh.Add(face, triangle, side) : S_OK;
    };
    const HRESULT code = isQuick ? SolidWNFromSegments(overlay, {1, 1}, addSelected)
                                 : ForEachTriangleOrWhole(overlay, addIfInside);
    if (FAILED(code)) return code;
    result = mesh.MakeBody();
    if (result && _debug) _debug->CaptureResult(&overlay, *result);
    return result ? S_OK : E_FAIL;
  }

  std::shared_ptr<QORPolyOverlayDebug> _debug;
};

QORPolyBodyClipping::QORPolyBodyClipping() : _implementation(std::make_shared<Impl>()) {}

void QORPolyBodyClipping::Set(const zul::SharedPtr<QORSoftwareConfiguration>& configuration) {
  _implementation->configuration = configuration;
}

void QORPolyBodyClipping::SetDisableMT(bool on) { _implementation->isMultithreaded = !on; }
void QORPolyBodyClipping::SetOneMeshResult(bool on) { _implementation->makesOneMesh = on; }
void QORPolyBodyClipping::SetAcceptNonManifoldElement(bool on) {
  _implementation->acceptsNonManifoldElement = on;
}
void QORPolyBodyClipping::SetObserver(QORPolyBodyNaryObserver* observer) {
  _implementation->observer = observer;
}

HRESULT QORPolyBodyClipping::Clip(const QORPolyBodyOperandInfo& body, const QORPolyBodyOperandInfo& solid) {
  return _implementation->Clip(body, solid);
}

zul::SharedPtr<QORPolyBody> QORPolyBodyClipping::GetResult() const { return _implementation->result; }
