/*
 * Records the settings, the input and the output of a decimation as it hears of them, and hands
 * itself to QORechHandle when a run starts and when it ends. Calls go on to the wrapped observer,
 * if there is one, after their values have been stored. The body, the transformation and the
 * result are kept as bare pointers, so they can be read just as long as the caller keeps those
 * objects.
 */
#include "QORPolyBodyDecimatorCaptureObserver.h"

#include "QORechHandle.h"

using Capture = QORPolyBodyDecimatorCaptureObserver;

namespace {

constexpr unsigned RunStarts = 0x1000000, RunEnds = 0x2000000;

}  // namespace

const QORString& Capture::GetName() {
  static const QORString name = "QORPolyBodyDecimator";
  return name;
}

// S_FALSE is a success code too, so the test is for S_OK itself and not for SUCCEEDED.
bool Capture::IsCaptureEnabled() { return QORechHandle::IsMonitoringEnabled(GetName(), RunStarts) == S_OK; }

void Capture::ReactToSetChordalDeviation(double deviation, double edgeDeviation) {
  _deviation = deviation;
  _edgeDeviation = edgeDeviation;
  if (_wrapped) _wrapped->ReactToSetChordalDeviation(deviation, edgeDeviation);
}

void Capture::ReactToDoFreezeBoundaryBars(unsigned char flag) {
  _freeze = flag;
  if (_wrapped) _wrapped->ReactToDoFreezeBoundaryBars(flag);
}

void Capture::ReactToDoInterpolateNormals(unsigned char flag) {
  _normals = flag;
  if (_wrapped) _wrapped->ReactToDoInterpolateNormals(flag);
}

void Capture::ReactToDoInterpolateTextureCoordinates(unsigned char flag) {
  _textures = flag;
  if (_wrapped) _wrapped->ReactToDoInterpolateTextureCoordinates(flag);
}

void Capture::ReactToProcessConstraints(unsigned count, const double* weights) {
  // Null weights give the empty range from null to null, which clears the stored ones whatever the
  // count says.
  _weights.assign(weights, weights ? weights + count : weights);
  if (_wrapped) _wrapped->ReactToProcessConstraints(count, weights);
}

void Capture::ReactToDoStitching(unsigned char flag) {
  _stitching = flag;
  if (_wrapped) _wrapped->ReactToDoStitching(flag);
}

void Capture::ReactToDoCreateBoundaryEdges(unsigned char flag) {
  _boundaryEdges = flag;
  if (_wrapped) _wrapped->ReactToDoCreateBoundaryEdges(flag);
}

void Capture::PrepareToInitialize(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                                  const QORMathTransformation* transformation) {
  _input = &body;
  _matrix = transformation;
  if (_wrapped) _wrapped->PrepareToInitialize(body, layers, transformation);
  if (!_isSuspended) QORechHandle::ManageBehavior(GetName(), RunStarts, this, _extension.get());
}

void Capture::ReactToInitialize(const QORPolyBodyBarGraph* graph) {
  if (_wrapped) _wrapped->ReactToInitialize(graph);
}

void Capture::PrepareToStep() {
  if (_wrapped) _wrapped->PrepareToStep();
}

void Capture::ReactToStep() {
  if (_wrapped) _wrapped->ReactToStep();
}

void Capture::ReactToFinalize(const QORPolyBody* result, const QORIPolyBodyFrameLayers* layers) {
  _output = result;
  if (_wrapped) _wrapped->ReactToFinalize(result, layers);
  if (!_isSuspended) QORechHandle::ManageBehavior(GetName(), RunEnds, this, _extension.get());
  // The extension goes after the second hand-over, which still passes its pointer, and it goes
  // when the observer is suspended as well.
  _extension.Reset();
}
