// Booleans of plain solids do without an overlay: `BuildBody` in `DirectBooleanBody.cpp` makes their faces.

#include "QORPolyOverlayBodyBuilder.h"

#include <algorithm>

#include "JoinedMesh.h"
#include "PolyLargeArray.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayFaceGrouping.h"
#include "PolyOverlayFins.h"
#include "PolyOverlayNewCrossings.h"
#include "PolyOverlayOperandCellsBuilder.h"
#include "PolyOverlayResultFaceBuilder.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayResultVolumeBuilder.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayUselessContacts.h"
#include "PolyOverlayVertexAndEdgeBuilder.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySmallCellRemoval.h"
#include "QORPolyCellQueries.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTip.h"
#include "QORTolerance.h"

using namespace PolyOverlay;
namespace Debug = Poly::Overlay::Debug;

/// Puts the independent vertices into their volumes. Volumes do not list the wires in them.
class QORPolyOverlayBodyBuilder::VertexAndEdgeBuilderObserver final : public VertexAndEdgeBuilder::Observer {
 public:
  explicit VertexAndEdgeBuilderObserver(QORPolyOverlayBodyBuilder& builder) : _builder(builder) {}

  // The volume may have been entered under another tip of the same cluster, so the mates are asked
  // in turn until one gives a volume of at least 1. Without such a volume, or without a volume
  // builder, the vertex is left out of the volumes.
  void ReactToNewIndepVertex(const Tip& tip, QORPolyVertex* vertex) override {
    int volume = 0;
    _builder._independentVertices.Locate(tip, volume);
    if (QORPolyOverlayTip* const record = FindTip(_builder._assembly.overlay, tip))
      for (const QORPolyOverlayTip* mate : TipClusterIterator(record))
        if (volume < 1) _builder._independentVertices.Locate(Tip(mate), volume);
    if (volume >= 1 && _builder._volumes) _builder._volumes->AddVertex(vertex, volume);
  }

 private:
  QORPolyOverlayBodyBuilder& _builder;
};

// A request to remove small cells is dropped when the options hold no GM tolerance, which
// `PostProcess` dereferences.
QORPolyOverlayBodyBuilder::QORPolyOverlayBodyBuilder(QORPolyBodyOverlay& overlay,
                                                     const QORMathTransformation* transformation,
                                                     QORPolyBodyNaryObserver* observer, bool removeSmallCells,
                                                     QORPolyOverlayDebug* debug)
    : _assembly(overlay),
      _transformation(transformation),
      _debug(debug),
      _triangleTest([&overlay](const Triangle& triangle) { return IsInPlay(overlay, triangle); }),
      _removeSmallCells(removeSmallCells && overlay.GetOptions().GetGMTolerance()),
      _useVertexAndEdgeBuilder(overlay.GetOptions().DoIterativeConstruction()) {
  // Construction and removal of small cells are two steps with their own events. The concatenator
  // joins them for the client's observer, so construction reports to its local observer instead of
  // to the client directly.
  if (observer && _removeSmallCells)
    _concatenator = std::make_unique<QORPolyBodyNaryObserverConcatenator>(observer);
  _assembly.observer = _concatenator ? _concatenator->LocalObserver() : observer;
}

// The faces still note into which result face each of their triangles goes.
QORPolyOverlayBodyBuilder::QORPolyOverlayBodyBuilder(const QORPolyBodyOverlay& overlay,
                                                     const QORMathTransformation* transformation,
                                                     QORPolyBodyNaryObserver* observer, bool removeSmallCells,
                                                     QORPolyOverlayDebug* debug)
    : QORPolyOverlayBodyBuilder(const_cast<QORPolyBodyOverlay&>(overlay), transformation, observer,
                                removeSmallCells, debug) {
  // Keeps `MakeFaces` from grouping at non-manifold bars, which could add contacts to an overlay
  // that was given as const.
  _mayAddContacts = false;
}

// Covers a builder that goes away between `BeginBody` and `EndBody`: observers that were told of a
// beginning are told of a failed end. After `Finish` there is no body left and nothing happens
// here.
QORPolyOverlayBodyBuilder::~QORPolyOverlayBodyBuilder() {
  try {
    AbandonBody(E_FAIL);
  } catch (...) {  // An observer that throws, or a lack of memory, does not end the program.
  }
}

// Opens a result, and must come before faces are added. While a body is still open a second call
// fails and leaves that body as it is; after `EndBody` the builder can begin again.
HRESULT QORPolyOverlayBodyBuilder::BeginBody(const QORSetOfInt& keptOperands, const bool dimensions[4],
                                             bool rebuildOperand, bool native, bool solid) {
  if (_assembly.body) return E_FAIL;
  QORPolyBodyOverlay& overlay = _assembly.overlay;
  _assembly.keptOperands = keptOperands;
  _assembly.rebuildsOperand = rebuildOperand;
  if (_debug) _debug->BeginStage(Debug::eGeneral, Debug::eBuildBodyResult);

  std::vector<QORPolyBodyOperandInfo> operands;
  for (QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    // Marks from an earlier result of the same overlay must not be taken for those of this one.
    for (QORPolyOverlayFace* face : operand->faces) face->ResetTriangleMarks();
    operands.push_back({operand->body.get(), operand->GetTransformation(), operand->tag});
  }

  _assembly.body = NewResultBody(overlay, keptOperands, dimensions, native, solid);
  // From here on a null `_volumes` means a result without volume building: `MergeVolumes` does
  // nothing and `EndBody` skips that step. A rebuilt operand takes this way even if its body can
  // list volumes.
  if (_assembly.body->HasVolumeList() && !rebuildOperand)
    _volumes = std::make_unique<ResultVolumeBuilder>(_assembly);
  _faces = std::make_unique<ResultFaceBuilder>(_assembly, _volumes.get());
  // The concatenator begins before its local observer, and ends after it in `EndBody` and
  // `AbandonBody`, so the first step is nested in the whole.
  if (_concatenator) _concatenator->Begins(operands);
  if (_assembly.observer) _assembly.observer->Begins(operands);

  // The observers have begun by now, so a failure goes through `AbandonBody`, which ends them. A
  // rebuilt operand needs the overlay as it stands, so nothing is prepared for it.
  const HRESULT code = rebuildOperand ? S_OK : PrepareOverlay();
  return FAILED(code) ? AbandonBody(code) : S_OK;
}

/// Leaves in the overlay just the contacts that say something about the result.
HRESULT QORPolyOverlayBodyBuilder::PrepareOverlay() {
  QORPolyBodyOverlay& overlay = _assembly.overlay;
  // Implicit elements are completed only if the result keeps all operands: with 2 kept out of 3
  // this step is skipped.
  if (static_cast<int>(_assembly.keptOperands.Size()) == overlay.GetNbOperands())
    if (const HRESULT code = CompleteImplicitElementsDefault(overlay); FAILED(code)) return code;
  const HRESULT code = RemoveNotUsefulConformalContacts(
      overlay, [](QORPolyOverlayFace*, int) { return true; }, /*selfContactsOnly=*/true);
  // Runs even if the removal of contacts failed; the failure is returned afterwards.
  RemoveUselessElements(overlay);
  return code;
}

// With fins to remove, `BuildFaces` moves the buffer into the waiting list, so the space has to be
// reserved anew for the next face.
void QORPolyOverlayBodyBuilder::ReserveTriangles(std::size_t size) {
  Poly::ReserveLarge(_triangles, size, _assembly.overlay.GetThreadMode());
}

// Uses up the triangles gathered in `_triangles` for this one face. If fins are to be removed the
// face only waits, because `RemoveFins` works on all the waiting faces together, and errors in
// making it then show up in `EndBody`.
HRESULT QORPolyOverlayBodyBuilder::BuildFaces(QORPolyOverlayFace* face, bool sameOrientation) {
  HRESULT code = _assembly.body && face && !_triangles.empty() ? S_OK : E_FAIL;
  if (SUCCEEDED(code) && _removesFins)
    _waitingFaces.push_back({face, sameOrientation, std::move(_triangles)});
  else if (SUCCEEDED(code))
    code = MakeFaces(face, _triangles, sameOrientation);
  // Done on failure too, so that triangles of a refused face never end up in the next one. It also
  // gives a moved-from vector a known state.
  _triangles.clear();
  return code;
}

HRESULT QORPolyOverlayBodyBuilder::MakeFaces(QORPolyOverlayFace* face, std::vector<TriangleToAdd>& triangles,
                                             bool sameOrientation) {
  HRESULT code = S_OK;
  if (_mayAddContacts && _assembly.overlay.GetOptions().DoRemoveNonManifoldInnerFaceBar())
    code = GroupAtNonManifoldBars(face, triangles, _triangleTest);

  // Each run of neighbouring triangles with the same group goes to the face builder in one call.
  // Groups 0, 0, 1, 1, 1 make two calls, with 2 and 3 triangles. Equal groups must stand together,
  // for 0, 1, 0 would make three.
  for (auto first = triangles.begin(); first != triangles.end() && SUCCEEDED(code);) {
    const auto end = std::find_if(first, triangles.end(), [&](const TriangleToAdd& triangle) {
      return triangle.group != first->group;
    });
    code = _faces->BuildFromTriangles(face, {first, end}, sameOrientation);
    first = end;
  }
  return code;
}

// Takes the whole mesh of the face instead of chosen triangles. Without an open body it answers
// S_FALSE, where `BuildFaces` fails.
HRESULT QORPolyOverlayBodyBuilder::AddFaceFromMesh(QORPolyOverlayFace* face, int orientation,
                                                   bool sameOrientation) {
  if (!_assembly.body) return S_FALSE;
  if (!face) return E_FAIL;
  // Never 0, since `MakeWaitingFaces` tells a whole mesh from a list of triangles by an
  // orientation other than 0.
  const int sign = orientation < 0 ? -1 : 1;
  if (!_removesFins) return _faces->BuildFromMesh(face, sign, sameOrientation);
  _waitingFaces.push_back({face, sameOrientation, {}, sign});
  return S_OK;
}

// The order matters: the search for new crossings has to see the faces as they are after the fins
// have gone, and no face may be made before both steps succeed.
HRESULT QORPolyOverlayBodyBuilder::MakeWaitingFaces() {
  HRESULT code = RemoveFins(_assembly.overlay, _waitingFaces);
  if (SUCCEEDED(code) && _refusesNewFaults && HasNewCrossing(_assembly.overlay, _waitingFaces)) code = E_FAIL;
  // The exchange empties the list even when a failure ends the loop at once. A waiting face with
  // neither an orientation nor triangles left makes nothing, and that is no error.
  for (FaceToAdd& waiting : std::exchange(_waitingFaces, {})) {
    if (FAILED(code)) break;
    if (waiting.orientation != 0)
      code = _faces->BuildFromMesh(waiting.face, waiting.orientation, waiting.sameOrientation);
    else if (!waiting.triangles.empty())
      code = MakeFaces(waiting.face, waiting.triangles, waiting.sameOrientation);
  }
  return code;
}

HRESULT QORPolyOverlayBodyBuilder::MergeVolumes(const QORMapOfIntToInt& representatives,
                                                const QORSetOfInt& keptVolumes,
                                                const QORSetOfInt& volumesWithoutFiliation) {
  return _volumes ? _volumes->Merge(representatives, keptVolumes, volumesWithoutFiliation) : S_OK;
}

// Closes the result in a fixed order: waiting faces, vertices and edges, volumes, dimensions,
// small cells. Vertices and edges need the finished faces. Without an open body the answer is
// S_FALSE and a null result.
HRESULT QORPolyOverlayBodyBuilder::EndBody(QORPolyBody*& result) {
  result = nullptr;
  if (!_assembly.body) return S_FALSE;

  HRESULT code = _removesFins ? MakeWaitingFaces() : S_OK;
  if (FAILED(code)) return AbandonBody(code);
  if (_assembly.body->GetNbFaces() > 0 || !_independentVertices.IsEmpty() || !_independentEdges.IsEmpty())
    code = BuildVerticesAndEdges();
  if (SUCCEEDED(code) && _volumes) code = _volumes->BuildVolumes();
  if (FAILED(code)) return AbandonBody(code);

  UpdateDimensions();
  const QORPolyBody& body = *_assembly.body;
  // An empty result is a success with a null body, for which `Finish` gives a warning and not an
  // error.
  if (body.GetNbFaces() + body.GetNbEdges() + body.GetNbVertices() == 0) _assembly.body.Reset();

  // With a concatenator this ends only the first step; the removal of small cells is the second.
  if (_concatenator) {
    if (_assembly.body) _assembly.observer->Result(_assembly.body.get(), _transformation);
    _assembly.observer->Ends(S_OK);
  }
  code = _assembly.body ? PostProcess() : S_OK;
  // Tested last, so that gaps opened by the removal of small cells count as well.
  if (SUCCEEDED(code) && _refusesNewFaults && HasNewGap()) code = E_FAIL;
  return Finish(code, result);
}

// Does nothing without an open body, so it can be called at any time. The body is dropped before
// `Finish`, so observers hear of an end but not of a result.
HRESULT QORPolyOverlayBodyBuilder::AbandonBody(HRESULT code) {
  if (!_assembly.body) return code;
  if (_concatenator) _assembly.observer->Ends(code);
  _assembly.body.Reset();
  QORPolyBody* none = nullptr;
  return Finish(code, none);
}

// The one way out for success and failure alike. Taking the body out of the assembly is what lets
// `BeginBody` start again and keeps the destructor from ending the observers twice.
HRESULT QORPolyOverlayBodyBuilder::Finish(HRESULT code, QORPolyBody*& result) {
  zul::SharedPtr<QORPolyBody> body = std::exchange(_assembly.body, nullptr);
  if (FAILED(code)) body.Reset();
  _assembly.vertexMaps.RemoveAll();
  _waitingFaces.clear();

  QORPolyBodyOverlayDiagnosis* const diagnosis = _assembly.overlay.GetOptions().GetDiagnosis();
  if (diagnosis && FAILED(code)) diagnosis->ReportError(QORPolyBodyOverlayDiagnosis::eResultConstruction);
  if (diagnosis && SUCCEEDED(code) && !body)
    diagnosis->ReportWarning(QORPolyBodyOverlayDiagnosis::wResultEmpty);
  if (body && _debug) _debug->CaptureResult(&_assembly.overlay, *body);
  // The end is told in any case, the result only if there is a body.
  const auto tell = [&](auto& observer) {
    if (body) observer.Result(body.get(), _transformation);
    observer.Ends(code);
  };
  if (_concatenator)
    tell(*_concatenator);
  else if (_assembly.observer)
    tell(*_assembly.observer);
  if (_debug) _debug->EndStage(Debug::eGeneral, Debug::eBuildBodyResult, &_assembly.overlay, code);
  // The caller takes over the reference that was held here.
  result = body.Detach();
  return code;
}

HRESULT QORPolyOverlayBodyBuilder::BuildVerticesAndEdges() {
  // A rebuilt operand, or an overlay whose options do not ask for iterative construction, gets its
  // vertices and edges from the operand cells. Independent tips and bars are handed over only on
  // the other way.
  if (_assembly.rebuildsOperand || !_useVertexAndEdgeBuilder) return OperandCellsBuilder(_assembly).Run();

  VertexAndEdgeBuilderObserver observer(*this);
  VertexAndEdgeBuilder builder(_assembly, _strictContinuation);
  builder.SetObserver(&observer);
  if (!_independentVertices.IsEmpty())
    builder.SetIndependentTipTest([this](const Tip& tip) { return _independentVertices.Contains(tip); });
  if (!_independentEdges.IsEmpty())
    builder.SetIndependentBarTest([this](const Bar& bar) { return _independentEdges.Contains(bar); });
  return builder.Run();
}

/// Makes the body declare the kinds of cells that it has turned out to have.
void QORPolyOverlayBodyBuilder::UpdateDimensions() {
  const QORPolyBody& body = *_assembly.body;
  QORPolyBodyNativeAttributes* const attributes = body.GetAttributes();
  if (!attributes) return;
  const auto any = [](const auto& cells, const auto& test) {
    return std::any_of(cells.begin(), cells.end(), test);
  };
  // The entries are optional, and an unset one is not equal to false. The tests with `== false`
  // therefore hold only where the absence of a dimension was declared.
  std::optional<bool>* const dimensions = attributes->dimensions;

  // Sheets may have become a solid. Only where a client declared a closed body a skin, the result stays one.
  const auto isClosedSkin = [](const QORPolyOverlayOperand* operand) {
    const QORPolyBody* const given = operand->body.get();
    return given && given->GetNbFaces() > 0 && given->GetAttributes() &&
           given->GetAttributes()->dimensions[3] == false &&
           QORPolyBodyIsClosed::IsBodyClosed(*given) == S_OK;
  };
  if (!_volumes && dimensions[3] == false && !any(_assembly.overlay.GetOperands(), isClosedSkin))
    Poly::LetShapeTellSolid(*_assembly.body);
  // Read after the step above, so that a solid recognised by its shape is no longer taken for a
  // skin.
  const bool mayHaveSkins = _volumes || dimensions[3] == false;
  if (body.GetNbVolumes() > 0) dimensions[3] = true;
  // Up to the test for no faces, entries are only raised to true. A face that bounds no volume is
  // a skin, an edge without a face is a wire, and a vertex without edges that does not lie in a
  // face is a free point.
  if (mayHaveSkins &&
      any(body.GetFaces(), [](const QORPolyFace* face) { return face->GetVolumeUses().empty(); }))
    dimensions[2] = true;
  if (any(body.GetEdges(), [](const QORPolyEdge* edge) { return !Poly::GetAdjacentFace(edge); }))
    dimensions[1] = true;
  if (any(body.GetVertices(), [](const QORPolyVertex* vertex) {
        return vertex->GetEdges().empty() &&
               (vertex->GetPointUses().empty() || !vertex->GetPointUses()[0].face);
      }))
    dimensions[0] = true;

  // Without faces there can be neither skins nor solids, whatever was declared. A result of three
  // free points ends with only dimension 0 true.
  if (body.GetNbFaces() > 0) return;
  dimensions[2] = dimensions[3] = false;
  if (body.GetNbEdges() == 0) dimensions[1] = false;
}

// A gap counts as new only if no operand had one. An open sheet among the operands therefore makes
// the answer false, and so does an operand without a body, which cannot be compared. A body that
// cannot be joined counts as having a gap. The operands are looked at only if the result has one.
bool QORPolyOverlayBodyBuilder::HasNewGap() const {
  // A triangle that looks the other way than its neighbours leaves a gap, too, although they hang together.
  const auto hasGap = [](const QORPolyBody& body) {
    Poly::Bodies::JoinedMesh joined;
    return FAILED(joined.Build(body)) || !joined.IsBalanced();
  };
  return _assembly.body && hasGap(*_assembly.body) &&
         std::ranges::none_of(_assembly.overlay.GetOperands(), [&](const QORPolyOverlayOperand* operand) {
           return !operand->body || hasGap(*operand->body);
         });
}

HRESULT QORPolyOverlayBodyBuilder::PostProcess() {
  QORPolyBody& body = *_assembly.body;
  const QORPolyBodyOverlayOptions& options = _assembly.overlay.GetOptions();
  // Comes before the early return, as the certificate is also wanted when no small cells are
  // removed.
  _assembly.PutCertificate(body);
  if (!_removeSmallCells) return S_OK;

  const auto observer = _concatenator ? QORPolyBodySmallCellRemoval::New(body, *_concatenator) : nullptr;
  const HRESULT code =
      QORPolyBodySmallCellRemoval(*options.GetGMTolerance(), options.GetSoftwareConfiguration())
          .Run(body, observer.get());
  // Turns other success codes into S_OK, so that the caller of `EndBody` does not get the S_FALSE
  // that stands for a missing body.
  return FAILED(code) ? code : S_OK;
}
