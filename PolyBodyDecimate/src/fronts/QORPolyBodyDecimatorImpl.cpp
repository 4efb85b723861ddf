/*
 * Simplifies a body in stages: the input becomes a bar graph, a core decimator works on that graph
 * step by step, and a new body is built from what is left. Initialize must come before Step, and
 * Finalize ends the run and drops the graph; Run goes through them in one call. The graph, the
 * core and the map from tags to input cells live between those calls, and the input is held by
 * bare pointer, so it must outlive them. On the old path Initialize and Step do next to nothing,
 * and Finalize does the work through a second Impl.
 */
#include "QORPolyBodyDecimatorImpl.h"

#include <utility>

#include "QORGetEnv.h"
#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBarGraphBodyBuilder.h"
#include "QORPolyBodyBarGraphBuilder.h"
#include "QORPolyBodyBarGraphChecker.h"
#include "QORPolyBodyBarGraphFaceMerger.h"
#include "QORPolyBodyBarGraphStitcher.h"
#include "QORPolyBodyCheckedEditor.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyRemoveIntersectingSlivers.h"
#include "QORPolyBodyUnaryObserver.h"

using namespace Poly::Decimate;
using Observer = QORPolyBodyDecimatorObserver;

/// Translates between the tags of the graph and the cells of the input, for all who ask or tell by tag.
class QORPolyBodyDecimator::Impl::Origins final : public QORPolyBodyBarGraphBuilder::Observer,
                                                  public QORPolyBodyBarGraphBodyBuilder::Observer,
                                                  public QORPolyBodyBarGraphEdgeQuery {
 public:
  // The users fill in what their callbacks need: nothing while the graph is built, the query for
  // merging faces, the observer for building the result.
  Origins(Impl& impl, const QORPolyBodyDecimatorEdgeQuery* query, QORPolyBodyUnaryObserver* observer)
      : _impl(impl), _query(query), _observer(observer) {}

  void ReactToCell(QORPolyCell* cell, unsigned tag) override { _impl._inputCells.Insert(tag, cell); }

  void ReactToCell(unsigned tag, QORPolyCell* cell) override {
    if (QORPolyVertex* const vertex = cell->CastToVertex()) {
      _observer->BeginVertex(nullptr);
      _observer->EndVertex(vertex, Find(tag));
    } else if (QORPolyEdge* const edge = cell->CastToEdge()) {
      _observer->BeginEdge();
      _observer->EndEdge(edge, Find(tag));
    } else {
      _observer->BeginFace();
      _observer->EndFace(cell->CastToFace(), Find(tag));
    }
  }

  // An edge that leads back to no input cell is not mergeable, and the query is not asked about
  // it.
  bool IsEdgeCellMergeable(unsigned edge) const override {
    return Find(edge) && (*_query)(Find(edge)->CastToEdge());
  }
  bool IsBarMergeable(unsigned) const override { return false; }

 private:
  // A tag is first led back to its origin cell in the graph, then looked up among the input cells.
  // This needs _graph, so Initialize stores the graph before PrepareGraph, and Finalize deletes it
  // after BuildResult.
  QORPolyCell* Find(unsigned tag) const {
    QORPolyCell* cell = nullptr;
    _impl._inputCells.Locate(_impl._graph->GetOriginCell(tag), cell);
    return cell;
  }

  Impl& _impl;
  const QORPolyBodyDecimatorEdgeQuery* _query;
  QORPolyBodyUnaryObserver* _observer;
};

QORPolyBodyDecimator::Impl::Impl(Observer* observer) : _observer(observer) {
  if (const int level = GetDebugLevel()) {
    _debugObserver = std::make_unique<QORPolyBodyDecimatorDebugObserver>(level);
    _coreDebugObserver = std::make_unique<QORPolyBodyBarGraphDecimatorDebugObserver>(level);
    _debugObserver->SetNext(std::exchange(_observer, _debugObserver.get()));
  }
}

bool QORPolyBodyDecimator::Impl::IsOnOldPath() const {
  // Read once, at the first call, so a later change of the environment has no effect on the
  // process. When set, it overrides options.newDecimation.
  static const bool isNewForced = QORGetEnv("UseNewQORPolyBodyDecimator");
  return !options.newDecimation && !isNewForced;
}

void QORPolyBodyDecimator::Impl::UpdateDeviation() {
  if (_core) _core->SetChordalDeviation(options.deviation, options.edgeDeviation);
}

void QORPolyBodyDecimator::Impl::ReleaseGraph() {
  // The core works on the graph, so it goes first. The destructor comes through here too, so
  // observers must still be alive if a graph is left.
  _core.reset();
  if (_graph) Tell([&](Observer& observer) { observer.PrepareToDeleteBarGraph(*_graph); });
  DeleteGraph();
}

void QORPolyBodyDecimator::Impl::DeleteGraph() {
  _graph.reset();
  // The tags belong to the deleted graph and would mislead Find in the next run.
  _inputCells.RemoveAll();
}

HRESULT QORPolyBodyDecimator::Impl::Initialize(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                                               const QORMathTransformation* transformation,
                                               const QORPolyBodyDecimatorEdgeQuery* query) {
  ReleaseGraph();
  _input = &body;
  _inputLayers = layers;
  if (IsOnOldPath()) return S_OK;

  Tell([&](Observer& observer) { observer.PrepareToInitialize(body, layers, transformation); });
  auto graph = std::make_unique<Graph>(body.GetNbFaces(), layers ? layers->GetNbFrames() : 1);
  graph->SetTextureCoordinatesInsideCharts(options.insideCharts);
  const auto nbConstraints = static_cast<unsigned>(options.weights.size());
  Origins origins(*this, nullptr, nullptr);
  // Constraints switch texture coordinates on: with two weights, they are processed even if
  // options.textures is false.
  HRESULT result = QORPolyBodyBarGraphBuilder(
                       {options.normals, options.textures || nbConstraints > 0, {}, {}, nbConstraints})
                       .Run(body, layers, transformation, *graph, &origins);
  if (SUCCEEDED(result)) {
    _graph = std::move(graph);
    Tell([&](Observer& observer) { observer.ReactToNewBarGraph(*_graph); });
    result = PrepareGraph(query);
  }
  // After a failure the observers are told of the deletion if they had heard of the graph, and
  // ReactToInitialize then gets null.
  if (FAILED(result)) ReleaseGraph();
  Tell([&](Observer& observer) { observer.ReactToInitialize(_graph.get()); });
  return result;
}

HRESULT QORPolyBodyDecimator::Impl::PrepareGraph(const QORPolyBodyDecimatorEdgeQuery* query) {
  HRESULT result =
      query ? QORPolyBodyBarGraphFaceMerger::MergeFaces(*_graph, Origins(*this, query, nullptr), -1) : S_OK;
  if (SUCCEEDED(result) && options.stitching) {
    Tell([&](Observer& observer) { observer.PrepareToStitch(*_graph); });
    result = QORPolyBodyBarGraphStitcher().Run(*_graph, false, false, {}, false, false);
    Tell([&](Observer& observer) { observer.ReactToStitch(*_graph); });
  }
  if (FAILED(result)) return result;
  // A success code other than S_OK counts as failure here, so decimation does not start on a graph
  // that the checker did not accept outright.
  return QORPolyBodyBarGraphChecker::CheckAndFixBarGraph(*_graph) == S_OK ? S_OK : E_FAIL;
}

HRESULT QORPolyBodyDecimator::Impl::Step() {
  if (IsOnOldPath()) return S_OK;
  if (!_core) {
    // Written with a negation so that NaN is refused like zero. S_FALSE ends the loop in Run
    // without an error.
    if (!_graph || !(options.deviation > 0)) return S_FALSE;
    auto core = std::make_unique<QORPolyBodyBarGraphDecimator>(_coreDebugObserver.get());
    core->SetChordalDeviation(options.deviation, options.edgeDeviation);
    core->SetFreezeBoundaryBars(options.freeze, -1);
    core->SetConstraints(static_cast<unsigned>(options.weights.size()), options.weights.data());
    core->SetAvoidDuplicateTriangles(options.avoidDuplicates);
    core->SetEdgeBarAngleCosine(options.edgeBarCosine);
    if (const HRESULT result = core->Initialize(*_graph); FAILED(result)) return result;
    // Stored once Initialize has succeeded, so after a failure _core stays null and the next call
    // starts afresh. From then on just the deviations can be changed, through UpdateDeviation.
    _core = std::move(core);
  }
  Tell([](Observer& observer) { observer.PrepareToStep(); });
  const HRESULT result = _core->Step();
  Tell([](Observer& observer) { observer.ReactToStep(); });
  return result;
}

HRESULT QORPolyBodyDecimator::Impl::Finalize(QORPolyBody*& result, QORIPolyBodyFrameLayers*& resultLayers,
                                             QORPolyBodyUnaryObserver* observer, MeshType meshType) {
  result = nullptr;
  resultLayers = nullptr;
  Body body;
  Layers layers;
  HRESULT code = S_FALSE;
  if (IsOnOldPath()) {
    code = FinalizeOldPath(body, layers);
  } else {
    if (_core) _core->Finalize();
    _core.reset();
    if (_graph) {
      // Told here, while the graph is whole; this is why DeleteGraph and not ReleaseGraph follows
      // below.
      Tell([&](Observer& link) { link.PrepareToDeleteBarGraph(*_graph); });
      code = BuildResult(body, layers, observer, meshType);
      if (observer && body) observer->Result(body.get(), nullptr);
      if (observer) observer->Ends(code);
    }
    DeleteGraph();
    Tell([&](Observer& link) { link.ReactToFinalize(body.get(), layers.get()); });
  }
  _input = nullptr;
  result = body.Detach();
  resultLayers = layers.Detach();
  return code;
}

HRESULT QORPolyBodyDecimator::Impl::BuildResult(Body& result, Layers& layers,
                                                QORPolyBodyUnaryObserver* observer, MeshType meshType) {
  QORPolyBodyBarGraphBodyBuilder builder(options.boundaryEdges, true, false);
  builder.SetMeshType(meshType);
  // Removing slivers copies the body, so its filiation is then put together from the steps. Frames would not
  // follow these edits.
  const bool mayRepair = options.sliverTolerance && !_inputLayers;
  QORPolyBodyNaryObserverConcatenator steps;
  // When slivers may be removed, the builder, the editor and the copier report to a collector;
  // otherwise the caller's observer hears the builder directly.
  QORPolyBodyUnaryObserver* const local = observer && mayRepair ? steps.LocalUnaryObserver() : observer;
  Origins origins(*this, nullptr, local);
  Body body;
  HRESULT code = builder.Run(*_graph, body, local ? &origins : nullptr, _inputLayers ? &layers : nullptr);
  if (SUCCEEDED(code) && options.sliverTolerance)
    code = QORPolyBodyGeoChecker().FullCheck(*body, -1, *options.sliverTolerance);
  // With mayRepair there is a tolerance, so S_FALSE comes from the check and not from the builder.
  // With frames the body is kept as it is and S_FALSE goes to the caller.
  if (code == S_FALSE && mayRepair) code = RemoveSlivers(body, local, meshType);
  if (FAILED(code)) {
    layers.Reset();
    return code;
  }
  result = body;
  // Equal when there is no observer or when it has heard the builder itself; nothing is left to
  // report.
  if (local == observer) return code;

  // A cell may now have several origins, so the wider interface is used, which takes the list
  // gathered over the steps.
  QORPolyBodyNaryObserver& all = *observer;
  for (QORPolyVertex* const vertex : body->GetVertices()) {
    all.BeginVertex({});
    all.EndVertex(vertex, steps.GetOperandCells(vertex));
  }
  for (QORPolyEdge* const edge : body->GetEdges()) {
    all.BeginEdge();
    all.EndEdge(edge, steps.GetOperandCells(edge));
  }
  for (QORPolyFace* const face : body->GetFaces()) {
    all.BeginFace();
    all.EndFace(face, steps.GetOperandCells(face));
  }
  return code;
}

HRESULT QORPolyBodyDecimator::Impl::RemoveSlivers(Body& body, QORPolyBodyUnaryObserver* observer,
                                                  MeshType meshType) const {
  QORPolyBodyCheckedEditor editor(*body, *options.sliverTolerance, observer,
                                  QORPolyExactArithmetic::Floating);
  const HRESULT code = QORPolyBodyRemoveIntersectingSlivers(editor).Run();
  if (FAILED(code) || !editor.GetBody()) return FirstFailure(code, E_FAIL);
  const bool isFrozen = meshType != QORPolyMeshTypeVisitor::Editable;
  // The copy reports to the same observer, otherwise the origins gathered so far would end at the
  // editor's body.
  body = QORPolyBodyCopier(isFrozen ? QORPolyBodyCopier::Compact : QORPolyBodyCopier::Editable)
             .DoCopy(*editor.GetBody(), nullptr, observer);
  return body ? code : E_FAIL;
}

namespace {

/// Copies values, vertex by vertex of a face, unless there are none.
template <class Value, class Make>
void CopyLayer(const QORPolyFace& face, const QORIPolyVertexConstLayer<Value>* from, const Make& make) {
  // The layer is not made when there is nothing to copy, so no empty one appears in the target.
  if (!from || !face.GetMesh()) return;
  const auto to = make();
  for (const int vertex : QORIPolySurfaceVertexIterator(*face.GetMesh()))
    if (Value value; SUCCEEDED(from->Get(vertex, value))) to->Set(vertex, value);
}

}  // namespace

/// Decimates the selected frame alone, and fills all frames of the result from it.
HRESULT QORPolyBodyDecimator::Impl::FinalizeOldPath(Body& result, Layers& layers) {
  if (!_input) return E_FAIL;
  QORIPolyBodyFrameLayers selected;
  if (_inputLayers) {
    layers = zul::MakeShared<QORIPolyBodyFrameLayers>();
    // Frames count from 1: of three frames, 1 to 3 are accepted, 0 and 4 are not.
    if (options.frame < 1 || options.frame > static_cast<unsigned>(_inputLayers->GetNbFrames()))
      return E_FAIL;
    for (const QORPolyFace* const face : _input->GetFaces()) {
      CopyLayer(*face, _inputLayers->FindVertexPositionLayer(*face, options.frame),
                [&] { return selected.GetVertexPositionLayer(*face, 1); });
      CopyLayer(*face, _inputLayers->FindVertexNormalLayer(*face, options.frame),
                [&] { return selected.GetVertexNormalLayer(*face, 1); });
    }
  }

  // The inner Impl keeps the default newDecimation of true, so its Run takes the new path and does
  // not come back here.
  Impl plain(nullptr);
  plain.options.deviation = options.deviation;
  plain.options.edgeDeviation = options.edgeDeviation;
  plain.options.freeze = options.freeze;
  plain.options.normals = plain.options.textures = true;
  QORPolyBody* body;
  QORIPolyBodyFrameLayers* oneFrame;
  const HRESULT code = plain.Run(*_input, &selected, nullptr, nullptr, body, oneFrame, nullptr,
                                 QORPolyMeshTypeVisitor::Editable);
  result = Body::Attach(body);
  Layers::Attach(oneFrame).Reset();

  // With three frames and frame 2 selected, frames 1, 2 and 3 receive the same positions and
  // normals, those of the decimated body.
  for (int frame = 1; result && _inputLayers && frame <= _inputLayers->GetNbFrames(); ++frame)
    for (const QORPolyFace* const face : result->GetFaces()) {
      CopyLayer(*face, face->GetMesh()->GetVertexPositionConstLayer().get(),
                [&] { return layers->GetVertexPositionLayer(*face, frame); });
      CopyLayer(*face, face->GetMesh()->GetVertexNormalLayer().get(),
                [&] { return layers->GetVertexNormalLayer(*face, frame); });
    }
  return code;
}

HRESULT QORPolyBodyDecimator::Impl::Run(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                                        const QORMathTransformation* transformation,
                                        const QORPolyBodyDecimatorEdgeQuery* query, QORPolyBody*& result,
                                        QORIPolyBodyFrameLayers*& resultLayers,
                                        QORPolyBodyUnaryObserver* observer, MeshType meshType) {
  result = nullptr;
  resultLayers = nullptr;
  if (IsOnOldPath()) observer = nullptr;
  if (observer && !layers) observer->Begins(const_cast<QORPolyBody*>(&body), transformation);
  HRESULT code = Initialize(body, layers, transformation, query);
  // Step returns S_OK on the old path without doing anything, so the loop below would not end.
  if (IsOnOldPath()) return Finalize(result, resultLayers, observer, meshType);

  bool hasWorked = false;
  while (code == S_OK && (code = Step()) == S_OK) hasWorked = true;
  if (FAILED(code)) {
    ReleaseGraph();
    if (observer) observer->Ends(code);
    return code;
  }
  code = Finalize(result, resultLayers, observer, meshType);
  // Steps answering S_OK, S_OK, S_FALSE give S_OK; S_FALSE at the first step gives S_FALSE,
  // although a body may have been built.
  return FAILED(code) ? code : hasWorked ? S_OK : S_FALSE;
}
