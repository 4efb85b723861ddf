/*
 * Offers decimation as a set of options followed by either Run or the stages Initialize, Step and
 * Finalize. The setters write to the options of _impl, and many of them also tell the observer;
 * the stages then pass on to _impl, which does the work. When capturing is enabled, a capture
 * observer built around the caller's one takes its place. The origins of the resulting cells reach
 * a map through a small adapter.
 */
#include "QORPolyBodyDecimator.h"

#include <algorithm>
#include <cmath>

#include "QORPolyBody.h"
#include "QORPolyBodyBarGraphBuilder.h"
#include "QORPolyBodyDecimatorCaptureObserver.h"
#include "QORPolyBodyDecimatorImpl.h"
#include "QORPolyBodyUnaryObserver.h"

using Decimator = QORPolyBodyDecimator;
using Observer = QORPolyBodyDecimatorObserver;

namespace {

/// Writes the filiation into a map.
class MapObserver final : public QORPolyBodyUnaryObserver {
 public:
  explicit MapObserver(QORMapOfPtrToPtr* origins) : _origins(origins) {}
  // Gives null if there is no map, so that the methods below are not called with nothing to write
  // to.
  QORPolyBodyUnaryObserver* IfWanted() { return _origins ? this : nullptr; }

  using QORPolyBodyUnaryObserver::EndEdge;
  using QORPolyBodyUnaryObserver::EndFace;
  using QORPolyBodyUnaryObserver::EndVertex;
  // The resulting cell is the key and its origin the value, so several results may share one
  // origin.
  void EndVertex(QORPolyVertex* result, QORPolyCell* origin) override { _origins->Update(result, origin); }
  void EndEdge(QORPolyEdge* result, QORPolyCell* origin) override { _origins->Update(result, origin); }
  void EndFace(QORPolyFace* result, QORPolyCell* origin) override { _origins->Update(result, origin); }

 private:
  QORMapOfPtrToPtr* _origins;
};

}  // namespace

Decimator::QORPolyBodyDecimator(Observer* observer) {
  if (QORPolyBodyDecimatorCaptureObserver::IsCaptureEnabled())
    _capture = std::make_unique<QORPolyBodyDecimatorCaptureObserver>(observer);
  // Created after the capture observer, because it is handed the pointer to it.
  _impl = std::make_unique<Impl>(_capture ? _capture.get() : observer);
}

// Defined here, where Impl is a complete type, as std::unique_ptr needs that to delete it.
Decimator::~QORPolyBodyDecimator() = default;

// ---- options ----

void Decimator::SetChordalDeviation(double deviation, double edgeDeviation) {
  Impl::Options& options = _impl->options;
  options.deviation = std::max(deviation, 0.0);
  // A negative value makes edges follow the general deviation: (0.5, -1) gives 0.5 for both, and
  // (0, -1) gives 0.
  options.edgeDeviation = edgeDeviation >= 0 ? edgeDeviation : deviation;
  // With no deviation allowed on edges the boundary is frozen too. A larger value set later does
  // not undo this, but a later DoFreezeBoundaryBars(0) does, so the order of the two calls
  // matters.
  if (options.edgeDeviation == 0) options.freeze = true;
  _impl->UpdateDeviation();
  // The observer gets the arguments as they were given, not the values derived from them.
  _impl->Tell([&](Observer& observer) { observer.ReactToSetChordalDeviation(deviation, edgeDeviation); });
}

// The angle is in radians. The negated cosine is that of the supplement and grows with the angle:
// 60 degrees give -0.5, 120 give 0.5 and 180 give 1.
void Decimator::SetEdgeBarAngleLimiter(double angle) { _impl->options.edgeBarCosine = -std::cos(angle); }

void Decimator::DoFreezeBoundaryBars(unsigned char flag) {
  _impl->options.freeze = flag;
  _impl->Tell([&](Observer& observer) { observer.ReactToDoFreezeBoundaryBars(flag); });
}

void Decimator::DoProcessNormalLayer(unsigned char flag) {
  _impl->options.normals = flag;
  _impl->Tell([&](Observer& observer) { observer.ReactToDoInterpolateNormals(flag); });
}

void Decimator::DoProcessTextureLayer(unsigned char flag) {
  _impl->options.textures = flag;
  _impl->Tell([&](Observer& observer) { observer.ReactToDoInterpolateTextureCoordinates(flag); });
}

void Decimator::DoKeepTextureCoordinatesInsideCharts(unsigned char flag) {
  _impl->options.insideCharts = flag;
}

void Decimator::DoProcessConstraints(unsigned count, const double* weights) {
  // Each constraint weighs 1 unless weights are given; the array must then hold at least count
  // values.
  _impl->options.weights.assign(count, 1.0);
  if (weights) std::copy_n(weights, count, _impl->options.weights.begin());
  _impl->Tell([&](Observer& observer) { observer.ReactToProcessConstraints(count, weights); });
}

void Decimator::DoStitching(unsigned char flag) {
  _impl->options.stitching = flag;
  _impl->Tell([&](Observer& observer) { observer.ReactToDoStitching(flag); });
}

void Decimator::DoCreateBoundaryEdges(unsigned char flag) {
  _impl->options.boundaryEdges = flag;
  _impl->Tell([&](Observer& observer) { observer.ReactToDoCreateBoundaryEdges(flag); });
}

void Decimator::DoAvoidDuplicateTriangles(unsigned char flag) { _impl->options.avoidDuplicates = flag; }

void Decimator::DoCheckForSelfIntersections(unsigned char flag, const QORTolerance* tolerance) {
  // Only the address is stored, so the tolerance must stay alive as long as the option is in use.
  // A flag without a tolerance has the same effect as no flag.
  _impl->options.sliverTolerance = flag ? tolerance : nullptr;
}

void Decimator::DoUseNewDecimation(unsigned char flag) { _impl->options.newDecimation = flag; }
void Decimator::SelectFrame(unsigned frame) { _impl->options.frame = frame; }

// ---- stages ----

HRESULT Decimator::Initialize(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                              const QORMathTransformation* transformation,
                              const QORPolyBodyDecimatorEdgeQuery* query) {
  // Capturing is suspended here and in the Run with layers; the Run without layers leaves it on.
  if (_capture) _capture->Suspend();
  return _impl->Initialize(body, layers, transformation, query);
}

HRESULT Decimator::Step() { return _impl->Step(); }

HRESULT Decimator::Finalize(QORPolyBody*& result, QORIPolyBodyFrameLayers*& resultLayers,
                            QORMapOfPtrToPtr* origins) {
  // The temporary adapter lives until the whole call has returned, so the pointer to it is good
  // for that long and no longer.
  return Finalize(result, resultLayers, MapObserver(origins).IfWanted(), QORPolyMeshTypeVisitor::Compact);
}

HRESULT Decimator::Finalize(QORPolyBody*& result, QORIPolyBodyFrameLayers*& resultLayers,
                            QORPolyBodyUnaryObserver* observer, MeshType meshType) {
  return _impl->Finalize(result, resultLayers, observer, meshType);
}

HRESULT Decimator::Run(const QORPolyBody& body, const QORIPolyBodyFrameLayers& layers,
                       const QORMathTransformation* transformation, QORPolyBody*& result,
                       QORIPolyBodyFrameLayers*& resultLayers, QORMapOfPtrToPtr* origins) {
  if (_capture) _capture->Suspend();
  return _impl->Run(body, &layers, transformation, nullptr, result, resultLayers,
                    MapObserver(origins).IfWanted(), QORPolyMeshTypeVisitor::Compact);
}

HRESULT Decimator::Run(const QORPolyBody& body, const QORMathTransformation* transformation,
                       QORPolyBody*& result, QORMapOfPtrToPtr* origins) {
  // The pointer from IfWanted is an observer, so this picks the overload below and does not call
  // itself again.
  return Run(body, transformation, result, MapObserver(origins).IfWanted(), QORPolyMeshTypeVisitor::Compact);
}

HRESULT Decimator::Run(const QORPolyBody& body, const QORMathTransformation* transformation,
                       QORPolyBody*& result, QORPolyBodyUnaryObserver* observer, MeshType meshType) {
  return Run(body, transformation, nullptr, result, observer, meshType);
}

HRESULT Decimator::Run(const QORPolyBody& body, const QORMathTransformation* transformation,
                       const QORPolyBodyDecimatorEdgeQuery* query, QORPolyBody*& result,
                       QORPolyBodyUnaryObserver* observer, MeshType meshType) {
  // Takes the layers that _impl hands out; without input layers the caller has no parameter for
  // them.
  QORIPolyBodyFrameLayers* none;
  return _impl->Run(body, nullptr, transformation, query, result, none, observer, meshType);
}

QORPolyBodyBarGraph* Decimator::NewBarGraph(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                                            const QORMathTransformation* transformation,
                                            unsigned char normals, unsigned nbConstraints,
                                            unsigned char dataLayers, unsigned char insideCharts) {
  // Without layers there is a single frame, that of the body itself.
  auto graph = std::make_unique<QORPolyBodyBarGraph>(body.GetNbFaces(), layers ? layers->GetNbFrames() : 1);
  graph->SetTextureCoordinatesInsideCharts(insideCharts);
  QORPolyBodyBarGraphBuilder builder({normals != 0, dataLayers != 0, {}, {}, nbConstraints});
  // The caller owns the returned graph and has to delete it. On failure the std::unique_ptr still
  // holds the graph and deletes it, and the result is null.
  return SUCCEEDED(builder.Run(body, layers, transformation, *graph)) ? graph.release() : nullptr;
}
