/*
 * Joins several bodies in one bar graph, stitches and merges it, decimates it and builds one or
 * more bodies from what remains. Bodies are added first, then come Initialize, steps until one no
 * longer returns S_OK, PostProcess, BuildPolyBody and Finalize; the Run overloads go through these
 * stages after the adding. m_Mapping ties the parts together: recorders enter input cells and
 * cells made by edits, and at the end it leads output cells back to their source. Some settings
 * are fixed by a flag for the whole round, until Finalize clears it.
 */
#include "QORPolyBodyJoinDecimateBuilder.h"

#include <algorithm>

#include "PolyDecimateDebugObservers.h"
#include "QORIPolyCurve.h"
#include "QORPolyBodyBarGraphBodyBuilder.h"
#include "QORPolyBodyBarGraphBuilder.h"
#include "QORPolyBodyBarGraphDecimator.h"
#include "QORPolyBodyBarGraphFaceMerger.h"
#include "QORPolyBodyBarGraphSnapper.h"
#include "QORPolyBodyBarGraphStitcher.h"
#include "QORPolyBodyBarGraphTargetPercentageObserver.h"
#include "QORPolyBodyCurvatureForDecimation.h"
#include "QORPolyBodyNormalComputer.h"
#include "QORPolyMathCurveSupport.h"
#include "QORPolyMathSurfaceSupport.h"

using namespace Poly::Decimate;
using Builder = QORPolyBodyJoinDecimateBuilder;
using Mapping = InOutPolyBodyBarGraphMapping;

namespace {

/// The first failure; else S_FALSE when either had nothing to do.
HRESULT Combine(HRESULT first, HRESULT second) {
  // Failures are negative, so they are taken out first; of S_OK (0) and S_FALSE (1) the maximum is
  // S_FALSE.
  return FAILED(first) || FAILED(second) ? FirstFailure(first, second) : std::max(first, second);
}

/// Enters the cells that edits of the graph make into the mapping, while it lives.
class NewCellRecorder final : private Graph::CellObserver {
 public:
  // _scope is declared after _mapping, so the mapping is in place before the graph can report a
  // cell.
  NewCellRecorder(Graph& graph, Mapping& mapping) : _mapping(mapping), _scope(graph, *this) {}

 private:
  void ReactToNewCell(int cell, Graph::Type kind, int seed) override {
    _mapping.AddManifoldPolyCell(cell, kind, seed);
  }

  Mapping& _mapping;
  CellObserverScope _scope;
};

// Passes on the cells that the graph builder reports for an input body: to the mapping with the
// number of the output body, to the caller's observer and, for faces, to the target percentages.
class InputRecorder final : public QORPolyBodyBarGraphBuilder::Observer {
 public:
  InputRecorder(Builder::InputCellObserver* observer, Mapping& mapping,
                QORPolyBodyBarGraphTargetPercentageObserver* target, unsigned outputBody)
      : _observer(observer), _mapping(mapping), _target(target), _outputBody(outputBody) {}

  void ReactToCell(QORPolyCell* cell, unsigned tag) override {
    const Graph::Type kind = cell->CastToFace()   ? Graph::Face
                             : cell->CastToEdge() ? Graph::Edge
                                                  : Graph::Vertex;
    _mapping.AddInputPolyCellInBarGraph(tag, kind, _outputBody, cell);
    if (_observer) _observer->ReactToInputCell(cell, tag);
    if (_target && kind == Graph::Face) _target->MapTag(cell->CastToFace(), tag);
  }

 private:
  Builder::InputCellObserver* _observer;
  Mapping& _mapping;
  QORPolyBodyBarGraphTargetPercentageObserver* _target;
  unsigned _outputBody;
};

/// Tells the caller where the cells of the results come from, and hands the identifiers of the input on to
/// them.
class OutputRecorder final : public QORPolyBodyBarGraphBodyBuilder::Observer {
 public:
  OutputRecorder(Mapping& mapping, std::span<Builder::OutputCellObserver* const> observers)
      : _mapping(mapping), _observers(observers) {}

  void ReactToCell(unsigned tag, QORPolyCell* cell) override {
    // Zero means that the cell has no source in the input, so there is nobody to tell and no
    // identifier to hand on.
    const unsigned parent = _mapping.getBarGraphParentCellTagFromManifold(tag);
    if (!parent) return;
    // Output bodies count from 1, observers from 0: a cell of body 2 goes to observers[1]. A null
    // entry is a caller that does not listen.
    if (const unsigned index = _mapping.getPolyBodyFromBarGraphTag(parent);
        index <= _observers.size() && _observers[index - 1])
      _observers[index - 1]->ReactToOutputCell(parent, cell);
    const auto identify = [&](QORIPolyObject& geometry, const auto& support) {
      support->identifier = _mapping.getZULIdFromBarGraphTag(parent);
      geometry.AddLayer(support.get());
    };
    if (const QORPolyFace* const face = cell->CastToFace()) {
      _mapping.AssociateManifoldTagAndPolyCell(tag, cell);
      identify(*face->GetSurface(), zul::MakeShared<QORPolyMathSurfaceSupport>());
    } else if (const QORPolyEdge* const edge = cell->CastToEdge()) {
      for (const QORPolyEdge::Use& use : edge->GetUses())
        identify(*use.curve, zul::MakeShared<QORPolyMathCurveSupport>());
    }
  }

 private:
  Mapping& _mapping;
  std::span<Builder::OutputCellObserver* const> _observers;
};

}  // namespace

Builder::QORPolyBodyJoinDecimateBuilder(QORPolyBodyJoinDecimateBuilderObserver* observer)
    : m_Decimator(std::make_unique<QORPolyBodyBarGraphDecimator>()) {
  SetObserver(observer);
}

// A graph that is still there is reported to the observer as released, so the observer must live
// until then.
Builder::~QORPolyBodyJoinDecimateBuilder() { Finalize(); }

void Builder::SetObserver(QORPolyBodyJoinDecimateBuilderObserver* observer) {
  m_Observer = observer;
  m_Decimator->SetObserver(observer ? observer->m_DecimatorObserver : nullptr);
}

// ---- joining ----

void Builder::InitializedAddPolyBodyParameter() {
  // The first body after a Finalize fixes these settings; changes made between two AddPolyBody
  // calls are not seen here until the next round.
  if (std::exchange(m_AddPolyBodyParametersSet, true)) return;
  DumpConfigWithPrefix("AddPolyBody");
  const bool hasGroups =
      !m_DecimateTargetPercentageList.IsEmpty() || !m_DecimateTargetPercentageMapOfFaceToTarget.IsEmpty();
  // Targets by group are tied to faces, and merging could join faces with different targets.
  m_MergeFacesAllowed = !m_DoDecimateTargetPercentage || !hasGroups;
  // No graph refers to the old one here, since Finalize deletes the graph before it clears the
  // flag.
  m_TargetPercentageObserver.reset();
  if (m_DoDecimateTargetPercentage) {
    m_TargetPercentageObserver = std::make_unique<QORPolyBodyBarGraphTargetPercentageObserver>();
    if (hasGroups)
      m_TargetPercentageObserver->SetTargets(m_DecimateTargetPercentageList,
                                             m_DecimateTargetPercentageMapOfFaceToTarget);
    else
      m_TargetPercentageObserver->SetTarget(m_DecimateTargetPercentage);
    m_TargetPercentageObserver->SetStrict(m_DoDecimateTargetPercentageStrict);
  }
  if (!m_Observer) return;
  m_Observer->OnInterpolateNormals(_WithNormals);
  m_Observer->OnProcessTextureLayer(_WithTextures);
  m_Observer->OnConstraintWeights(_constraints.GetNbConstraint(), _constraints.GetWeightData());
}

void Builder::CreateBarGraph() {
  // The options of this graph hold, and the tags go on counting.
  auto builder = std::make_unique<QORPolyBodyBarGraphBuilder>(QORPolyBodyBarGraphBuilderParameter{
      _WithNormals || _constraints.HasCurvatureConstraint(), _WithTextures, _GenericFilter,
      _constraints.GetLayerId(), _constraints.GetNbConstraint()});
  // If the highest tag was 40, this graph goes on above 40, so entries of earlier graphs in
  // m_Mapping keep tags of their own.
  if (m_BarGraphBuilder) builder->SkipTags(m_BarGraphBuilder->GetHighestTag());
  m_BarGraphBuilder = std::move(builder);
  m_BarGraph = std::make_unique<Graph>(1, 1);
  if (m_Observer) m_Observer->OnBarGraphCreated(*m_BarGraph);
  if (m_TargetPercentageObserver) m_BarGraph->RegisterObserver(m_TargetPercentageObserver.get());
  if (GetDebugLevel()) m_DebugObserver = std::make_unique<QORPolyBodyBarGraphDebugObserver>(*m_BarGraph, 1);
}

HRESULT Builder::AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation,
                             InputCellObserver* observer, bool newOutputBody) {
  InitializedAddPolyBodyParameter();
  if (!m_BarGraph) CreateBarGraph();
  m_BarGraph->SetTextureCoordinatesInsideCharts(_DoKeepTextureCoordinatesInsideCharts);
  // Three calls with newOutputBody false, false and true, on a new builder, give the bodies 1, 1
  // and 2.
  if (newOutputBody || m_NbOutputBodies == 0) ++m_NbOutputBodies;
  if (observer) observer->SetOutputBodyIndex(m_NbOutputBodies);
  InputRecorder recorder(observer, m_Mapping, m_TargetPercentageObserver.get(), m_NbOutputBodies);
  HRESULT result = m_BarGraphBuilder->Run(body, nullptr, transformation, *m_BarGraph, &recorder);
  if (SUCCEEDED(result) && m_TargetPercentageObserver)
    result = m_TargetPercentageObserver->CountTriangles(body);
  if (m_Observer) m_Observer->OnPolyBodyAdded(body, transformation);
  return result;
}

// ---- stages ----

void Builder::InitializedStepParameter() {
  // Runs in Initialize and again in each Step, so a deviation changed between two steps takes
  // effect at the next one.
  DumpConfigWithPrefix("Decimation");
  m_Decimator->SetChordalDeviation(m_ChordalDeviation, m_ChordalDeviationEdge);
  m_Decimator->SetFreezeBoundaryBars(m_DoFreezeBoundaryBars, m_DoFreezeBoundaryBarsAngleTolerance);
  m_Decimator->SetConstraints(_constraints.GetNbConstraint(), _constraints.GetWeightData());
  m_Decimator->DoMergeEdgeBars(m_DoMergeEdgeBars);
  m_Decimator->DoEnsureOneTriangle(m_DoEnsureOneTriangle);
  m_Decimator->DoAllowVertexMerge(m_DoAllowVertexMerge);
  m_Decimator->DoDetectOutputSmoothEdgesAndRecomputeNormals(_DoDetectOutputSmoothEdgesAndRecomputeNormals);
  m_Decimator->SetEdgeBarAngleCosine(m_EdgeBarCosAngleLimiter);
  if (!m_Observer) return;
  m_Observer->OnChordalDeviation(m_ChordalDeviation, m_ChordalDeviationEdge);
  // The decimator gets flag and angle, the observer a plain yes or no: a set flag with an angle of
  // -1 is reported as true, with 0.5 as false.
  m_Observer->OnFreezeBoundaryBars(m_DoFreezeBoundaryBars && m_DoFreezeBoundaryBarsAngleTolerance < 0);
  m_Observer->OnStitching(m_DoStitching, m_StitchingTolerance);
  m_Observer->OnCreateBoundaryEdges(_DoCreateBoundaryEdges);
  m_Observer->OnMergeFaces(_DoMergeFaces, _AngleForSmoothEdges);
  m_Observer->OnStitchingInsideFaces(m_DoStitching, m_StichToleranceInsideFaces);
  m_Observer->OnFlipBadlyOrientedFaces(m_FlipBadlyOrientedFaces);
  m_Observer->OnPostProcessSharpEdges(m_DoPostProcessSharpEdges, m_AngleForSharpEdges);
}

HRESULT Builder::Stitch() {
  if (m_Observer) m_Observer->OnStitchingStart(*m_BarGraph);
  HRESULT result;
  // With zero tolerance the stitcher works without a distance; another value goes to the snapper,
  // which takes it as its tolerance.
  if (m_StitchingTolerance == 0) {
    // Switched off again below whatever the result, so that later edits of the graph do not run in
    // this mode.
    m_BarGraph->MergeNodeCreateCut(true);
    result =
        QORPolyBodyBarGraphStitcher().Run(*m_BarGraph, m_FlipBadlyOrientedFaces, m_DoStitchingInsideFaces,
                                          {m_StitchAngleForSmoothEdges, m_StitchMakeEdgeMergedNodeBar},
                                          m_DoNotCreateFullEdges, m_DoStitchDifferentNormals);
    m_BarGraph->MergeNodeCreateCut(false);
  } else {
    result = QORPolyBodyBarGraphSnapper().Stitch(
        *m_BarGraph, m_StitchingTolerance, m_DoStitchingInsideFaces ? m_StichToleranceInsideFaces : -1,
        m_FlipBadlyOrientedFaces, m_StitchAngleForSmoothEdges, m_DoNotCreateFullEdges);
  }
  if (m_Observer) m_Observer->OnStitchingEnd(*m_BarGraph);
  // S_FALSE from the stitching is turned into S_OK: a graph with nothing to stitch is no reason to
  // stop.
  return FAILED(result) ? result : S_OK;
}

HRESULT Builder::ComputeCurvatureLayer() {
  return QORPolyBodyCurvatureForDecimation::Compute(*m_BarGraph,
                                                    _constraints.GetCurvatureConstraintExponent());
}

HRESULT Builder::Initialize(const EdgeQuery* query) {
  if (!std::exchange(m_DecimationParametersSet, true)) InitializedStepParameter();
  if (!m_BarGraph) return E_FAIL;
  m_Decimator->Finalize();  // of an earlier call; it would not follow the edits below
  // Lives to the end of the method, so cells made by stitching, merging and the decimator's start
  // can be traced to their source.
  const NewCellRecorder recorder(*m_BarGraph, m_Mapping);
  HRESULT result = m_TargetPercentageObserver ? m_TargetPercentageObserver->ComputeBudgets() : S_OK;
  if (SUCCEEDED(result) && m_DoStitching) result = Stitch();
  if (SUCCEEDED(result) && _DoMergeFaces && m_MergeFacesAllowed)
    result = query ? QORPolyBodyBarGraphFaceMerger::MergeFaces(*m_BarGraph, *query, _AngleForSmoothEdges)
                   : QORPolyBodyBarGraphFaceMerger::MergeFaces(*m_BarGraph, _AngleForSmoothEdges);
  // Comes after stitching and merging, because it has to describe the graph that will be
  // decimated. CreateBarGraph has asked for normals on account of this constraint.
  if (SUCCEEDED(result) && _constraints.HasCurvatureConstraint()) result = ComputeCurvatureLayer();
  if (FAILED(result) || !_DoDecimation) return result;
  m_Decimator->SetTargetPercentageObserver(m_TargetPercentageObserver.get());
  return m_Decimator->Initialize(*m_BarGraph);
}

HRESULT Builder::Step() {
  InitializedStepParameter();
  if (m_Observer) m_Observer->OnStepStart();
  // Without decimation, S_FALSE ends the loop in RunStages at once.
  const HRESULT result = _DoDecimation ? m_Decimator->Step() : S_FALSE;
  if (m_Observer) m_Observer->OnStepEnd();
  return result;
}

HRESULT Builder::PostProcess() {
  // Edges of an earlier run would otherwise reach the body builder, which takes this list.
  m_SharpEdges.RemoveAll();
  return _DoDecimation && _DoDetectOutputSmoothEdgesAndRecomputeNormals
             ? m_Decimator->PostProcess(m_SharpEdges)
             : S_OK;
}

HRESULT Builder::Finalize() {
  // The decimator lets go of the graph and of the target observer before either can be deleted,
  // and the debug observer, made on the graph, goes before it. A second call finds no graph and
  // skips that part.
  const HRESULT result = m_Decimator->Finalize();
  m_Decimator->SetTargetPercentageObserver(nullptr);
  if (m_BarGraph) {
    m_DebugObserver.reset();
    if (m_Observer) m_Observer->OnBarGraphReleased(*m_BarGraph);
    // Edits of the graph may have made cells beyond those the builder numbered; CreateBarGraph
    // reads the highest tag from this builder for the next graph.
    m_BarGraphBuilder->SkipTags(m_BarGraph->GetMaxCellIndex());
    m_BarGraph.reset();
  }
  m_AddPolyBodyParametersSet = m_DecimationParametersSet = false;
  m_SharpEdges.RemoveAll();
  return result;
}

HRESULT Builder::GetBoundingBox(QORMathBox& box) const {
  if (!m_BarGraph) return E_FAIL;
  box = m_BarGraph->GetBoundingBox();
  return S_OK;
}

int Builder::GetNbBars() const { return m_BarGraph ? m_BarGraph->GetNbBars() : 0; }

// ---- results ----

HRESULT Builder::ProcessSharpEdges() {
  if (!m_DoPostProcessSharpEdges) return S_FALSE;
  // The split makes new cells, and OutputRecorder finds their source through the mapping.
  const NewCellRecorder recorder(*m_BarGraph, m_Mapping);
  return QORPolyBodyBarGraphStitcher::SplitFacesAtEdgeBars(*m_BarGraph, {m_AngleForSharpEdges, false},
                                                           m_DoNotCreateFullEdges);
}

HRESULT Builder::BuildPolyBody(QORPolyBodyBarGraphBodyBuilder& builder,
                               std::span<zul::SharedPtr<QORPolyBody>> bodies,
                               std::span<OutputCellObserver* const> observers) {
  if (!m_BarGraph) return E_FAIL;
  // Edits the graph itself, so it has to come before the builder runs.
  if (const HRESULT result = ProcessSharpEdges(); FAILED(result)) return result;
  builder.SetMapping(&m_Mapping);
  if (_DoDecimation && _DoDetectOutputSmoothEdgesAndRecomputeNormals) builder.SetSharpEdges(&m_SharpEdges);
  OutputRecorder recorder(m_Mapping, observers);
  // With an empty observer list no recorder runs, so the curves and surfaces get no identifiers
  // either. The single-body overload passes a list of one, which is not empty even if its observer
  // is null.
  HRESULT result = builder.Run(*m_BarGraph, bodies, observers.empty() ? nullptr : &recorder);
  for (const zul::SharedPtr<QORPolyBody>& body : bodies) {
    if (SUCCEEDED(result) && m_DoPostProcessSharpEdges)
      result = QORPolyBodyNormalComputer::ComputeVertexNormals(*body, m_AngleForSharpEdges, false);
    // After the first failure the remaining bodies are neither reworked nor reported.
    if (SUCCEEDED(result) && m_Observer) m_Observer->OnPolyBodyBuilt(*body);
  }
  return result;
}

HRESULT Builder::BuildPolyBody(QORPolyBody*& body, OutputCellObserver* observer, MeshType) {
  QORPolyBodyBarGraphBodyBuilder builder(_DoCreateBoundaryEdges, _DoCreateEdges,
                                         _DoCreateOneOutputFacePerInputFace);
  zul::SharedPtr<QORPolyBody> built;
  const HRESULT result = BuildPolyBody(builder, {&built, 1}, {&observer, 1});
  // On failure the caller's pointer is left as it was.
  if (SUCCEEDED(result)) body = built.Detach();
  return result;
}

HRESULT Builder::BuildPolyBody(Bodies& bodies, OutputCellObservers observers, MeshType) {
  QORPolyBodyBarGraphBodyBuilder builder(false, false, _DoCreateOneOutputFacePerInputFace);
  Bodies built(m_NbOutputBodies);
  std::vector<OutputCellObserver*> plain;
  for (const auto& observer : observers) plain.push_back(observer.get());
  const HRESULT result = BuildPolyBody(builder, built, plain);
  if (SUCCEEDED(result)) bodies = std::move(built);
  return result;
}

// ---- all at once ----

template <class Build>
HRESULT Builder::RunStages(const EdgeQuery* query, const Build& build) {
  HRESULT result = Initialize(query);
  // Steps returning S_OK, S_OK, S_FALSE set hasWorked and leave S_FALSE, which then gives way to
  // S_OK combined with the post-processing. If the first step returns S_FALSE, the outcome stays
  // S_FALSE unless a later stage fails.
  bool hasWorked = false;
  while (result == S_OK && (result = Step()) == S_OK) hasWorked = true;
  if (SUCCEEDED(result)) result = Combine(hasWorked ? S_OK : S_FALSE, PostProcess());
  // The decimator ends before the build, which may still split faces of the graph.
  if (SUCCEEDED(result)) result = Combine(result, m_Decimator->Finalize());
  if (SUCCEEDED(result)) result = Combine(result, build());
  // Runs after failures too and drops the graph, so bodies must be added again before the next
  // Run.
  Finalize();
  return FAILED(result) ? E_FAIL : result;
}

HRESULT Builder::Run(QORPolyBody*& body, OutputCellObserver* observer, MeshType meshType) {
  return Run(body, nullptr, observer, meshType);
}

HRESULT Builder::Run(QORPolyBody*& body, const EdgeQuery* query, OutputCellObserver* observer,
                     MeshType meshType) {
  return RunStages(query, [&] { return BuildPolyBody(body, observer, meshType); });
}

HRESULT Builder::Run(Bodies& bodies, const EdgeQuery* query, OutputCellObservers observers,
                     MeshType meshType) {
  return RunStages(query, [&] { return BuildPolyBody(bodies, observers, meshType); });
}

zul::SharedPtr<QORPolyBody> Builder::Run(OutputCellObserver* observer, MeshType meshType) {
  return Run(nullptr, observer, meshType);
}

zul::SharedPtr<QORPolyBody> Builder::Run(const EdgeQuery* query, OutputCellObserver* observer,
                                         MeshType meshType) {
  QORPolyBody* body = nullptr;
  // The result code is dropped; body stays null after a failure, as BuildPolyBody sets it on
  // success alone, and that is how the caller learns of it.
  Run(body, query, observer, meshType);
  return zul::SharedPtr<QORPolyBody>::Attach(body);
}
