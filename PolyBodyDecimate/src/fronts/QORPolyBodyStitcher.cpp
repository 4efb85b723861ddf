/*
 * Closes the cracks between the faces of polyhedral bodies and builds a new body from the result.
 * AddPolyBody loads the bodies into one bar graph. After that either Run does everything, or the
 * caller goes through Initialize, StitchHole for the holes and Finalize. BuildPolyBody gives a
 * body in between and keeps the graph, while Finalize releases it. Setters store their value and
 * pass it on to the observer, if there is one.
 */
#include "QORPolyBodyStitcher.h"

#include "QORPolyBodyBarGraphFaceMerger.h"
#include "QORPolyBodyBarGraphHoleIteratorImpl.h"
#include "QORPolyBodyBarGraphSnapper.h"

using Stitcher = QORPolyBodyStitcher;

namespace {

/// Reports a cell that stitching has split off under the tag of the input cell that it was part of.
class OriginObserver final : public QORPolyBodyBarGraphBodyBuilder::Observer {
 public:
  OriginObserver(const QORPolyBodyBarGraph& graph, Observer* observer) : _graph(graph), _observer(observer) {}
  void ReactToCell(unsigned tag, QORPolyCell* cell) override {
    if (_observer) _observer->ReactToCell(_graph.GetOriginCell(tag), cell);
  }

 private:
  const QORPolyBodyBarGraph& _graph;
  Observer* _observer;
};

}  // namespace

Stitcher::QORPolyBodyStitcher(QORPolyBodyStitcherObserver* observer) { _settings.observer = observer; }
// A copy shares the observer pointer but gets neither graph nor builder, so bodies have to be
// added to it anew.
Stitcher::QORPolyBodyStitcher(const Stitcher& other) : _settings(other._settings) {}
// Releasing a graph notifies the observer, which must therefore outlive a stitcher that still
// holds one.
Stitcher::~QORPolyBodyStitcher() { ReleaseGraph(); }

Stitcher& Stitcher::operator=(const Stitcher& other) {
  _settings = other._settings;
  return *this;
}

void Stitcher::DoProcessTextureLayer(unsigned char flag) {
  _settings.textures = flag;
  if (GetObserver()) GetObserver()->OnProcessTextureLayer(flag);
}

void Stitcher::DoProcessConstraints(unsigned count, const double* weights) {
  _settings.nbConstraints = count;
  if (GetObserver()) GetObserver()->OnConstraintWeights(count, weights);
}

void Stitcher::SetStitchingTolerance(double tolerance) {
  _settings.tolerance = tolerance;
  if (GetObserver()) GetObserver()->OnStitchingTolerance(tolerance);
}

void Stitcher::DoCreateBoundaryEdges(unsigned char flag) {
  _settings.boundaryEdges = flag;
  if (GetObserver()) GetObserver()->OnCreateBoundaryEdges(flag);
}

void Stitcher::DoFlipBadlyOrientedFaces(unsigned char flag) {
  _settings.flip = flag;
  if (GetObserver()) GetObserver()->OnFlipBadlyOrientedFaces(flag);
}

HRESULT Stitcher::AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation,
                              InputCellObserver* observer) {
  // The builder is made for the first body and is kept when the graph is released. Texture and
  // constraint settings must be given before that, as later changes do not reach it; the tolerance
  // is read afresh at each use.
  if (!_builder)
    _builder = std::make_unique<QORPolyBodyBarGraphBuilder>(
        QORPolyBodyBarGraphBuilderParameter{true, _settings.textures, {}, {}, _settings.nbConstraints});
  if (!_graph) {
    _graph = std::make_shared<QORPolyBodyBarGraph>(1, 1);
    if (GetObserver()) GetObserver()->OnBarGraphCreated(*_graph);
  }
  const HRESULT result = _builder->Run(body, nullptr, transformation, *_graph, observer);
  if (GetObserver()) GetObserver()->OnPolyBodyAdded(body, transformation);
  return result;
}

HRESULT Stitcher::Initialize(QORPolyBodyBarGraphHoleIterator*& holes) {
  holes = nullptr;
  if (!_graph) return E_FAIL;
  auto iterator = std::make_unique<QORPolyBodyBarGraphHoleIteratorImpl>(_graph);
  // Merging changes the faces, so it comes before the snapper fills the iterator's registry from
  // the graph.
  if (_settings.mergeFaces) QORPolyBodyBarGraphFaceMerger::MergeFaces(*_graph, _settings.smoothAngle);
  const HRESULT result = QORPolyBodyBarGraphSnapper().Initialize(*_graph, _settings.tolerance,
                                                                 _settings.tolerance, iterator->registry);
  // The iterator goes to the caller even if the snapper failed, so it must be deleted whatever the
  // return code is.
  holes = iterator.release();
  return result;
}

HRESULT Stitcher::StitchHole(QORPolyBodyBarGraphHoleBarIterator* hole, double) {
  // An iterator keeps its graph alive, so a hole can outlast the stitcher's own graph. Such a hole
  // is refused.
  if (!_graph || !hole || hole->_holes.GetGraph() != _graph) return E_FAIL;
  if (GetObserver()) GetObserver()->OnStitchHoleStart(*_graph);
  // The mark is set before the snapper runs, so a hole is handed over at most once. A repeated
  // call returns S_OK, and the observer still hears of start and end. The tolerance comes from the
  // settings, not from the unnamed argument.
  const HRESULT result =
      std::exchange(hole->_isStitched, true)
          ? S_OK
          : QORPolyBodyBarGraphSnapper().StitchHole(*_graph, _settings.tolerance, _settings.tolerance,
                                                    hole->_holes.registry, hole->_hole, 0);
  if (GetObserver()) GetObserver()->OnStitchHoleEnd(*_graph);
  return result;
}

HRESULT Stitcher::Build(QORPolyBody*& result, OutputCellObserver* observer) const {
  if (!_graph) return E_FAIL;
  OriginObserver origins(*_graph, observer);
  zul::SharedPtr<QORPolyBody> body;
  const HRESULT code =
      QORPolyBodyBarGraphBodyBuilder(_settings.boundaryEdges, true, false).Run(*_graph, body, &origins);
  // Detach hands the body to the caller, who must release it. Without a graph this line is not
  // reached, which is why BuildPolyBody and Run set the result to null beforehand.
  result = body.Detach();
  return code;
}

HRESULT Stitcher::Finalize(QORPolyBody*& result, OutputCellObserver* observer) {
  if (!_graph) return S_OK;
  result = nullptr;
  return Conclude(CloseBetweenFaces(), result, observer);
}

HRESULT Stitcher::CloseBetweenFaces() {
  return QORPolyBodyBarGraphSnapper().Finalize(*_graph, _settings.tolerance, _settings.tolerance,
                                               _settings.flip);
}

HRESULT Stitcher::Conclude(HRESULT code, QORPolyBody*& result, OutputCellObserver* observer) {
  if (SUCCEEDED(code)) code = Build(result, observer);
  if (GetObserver()) GetObserver()->OnFinalized(result);
  // The graph goes whether or not a body was built, so the next AddPolyBody starts with a new one.
  ReleaseGraph();
  return code;
}

HRESULT Stitcher::BuildPolyBody(QORPolyBody*& result, OutputCellObserver* observer) {
  result = nullptr;
  const HRESULT code = Build(result, observer);
  if (GetObserver()) GetObserver()->OnPolyBodyBuilt(result);
  return code;
}

HRESULT Stitcher::Run(QORPolyBody*& result, OutputCellObserver* observer) {
  result = nullptr;
  if (!_graph) return E_FAIL;
  QORPolyBodyBarGraphHoleIterator* found;
  HRESULT code = Initialize(found);  // merges faces, and leaves the cracks
  // StitchInSteps needs the graph with its faces merged but no hole stitched yet, so the copy must
  // be taken between Initialize and the loop. Without a positive tolerance an empty graph takes
  // its place and saves the copying.
  const QORPolyBodyBarGraph given = _settings.tolerance > 0 ? *_graph : QORPolyBodyBarGraph();
  const std::unique_ptr<QORPolyBodyBarGraphHoleIterator> holes(found);
  for (; SUCCEEDED(code) && !holes->End(); ++*holes)
    code = StitchHole(holes->GetHoleBarIterator(), _settings.tolerance);
  if (FAILED(code)) return code;
  code = CloseBetweenFaces();
  if (SUCCEEDED(code))
    QORPolyBodyBarGraphSnapper::StitchInSteps(given, _settings.tolerance, _settings.flip, *_graph);
  return Conclude(code, result, observer);
}

zul::SharedPtr<QORPolyBody> Stitcher::Run(OutputCellObserver* observer) {
  // Needs no value here, since the other overload sets it to null first. The return code is
  // dropped, so callers have just the pointer to go by.
  QORPolyBody* result;
  Run(result, observer);
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

HRESULT Stitcher::GetBoundingBox(QORMathBox& box) const {
  if (!_graph) return E_FAIL;
  box = _graph->GetBoundingBox();
  return S_OK;
}

void Stitcher::ReleaseGraph() {
  if (!_graph) return;
  if (GetObserver()) GetObserver()->OnBarGraphReleased(*_graph);
  // The builder outlives the graph and is told the highest cell index while the graph can still be
  // asked. It exists here, because AddPolyBody makes it before the graph.
  _builder->SkipTags(_graph->GetMaxCellIndex());
  _graph.reset();
}
