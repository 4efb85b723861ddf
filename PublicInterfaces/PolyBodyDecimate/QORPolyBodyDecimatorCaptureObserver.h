/*
 * Stands between a decimation and the wrapped observer, and turns the hooks' arguments into state
 * that the getters give back. Settings may arrive again between steps, so a getter tells the state
 * so far, not a history. The four hooks for a new or deleted graph and for stitching keep their
 * empty base versions, which is why they do not reach the wrapped observer.
 */
#pragma once

#include <vector>

#include "QORPolyBodyDecimatorObserver.h"
#include "QORSharedPtr.h"
#include "QORSoftwareConfiguration.h"
#include "QORUnicodeString.h"
#include "QORechExt.h"

/// Remembers the settings, input and output of one decimation for a recorder of runs, and passes on to
/// another observer all that is not about the bar graph or its stitching.
class QOR_EXPORT QORPolyBodyDecimatorCaptureObserver : public QORPolyBodyDecimatorObserver {
 public:
  /// The observer is not owned, and may be null.
  explicit QORPolyBodyDecimatorCaptureObserver(QORPolyBodyDecimatorObserver* wrapped = nullptr)
      : _wrapped(wrapped) {}

  static const QORString& GetName();
  static bool IsCaptureEnabled();
  /// From now on the recorder is not told.
  void Suspend() { _isSuspended = true; }
  void SetKestruneExtension(QORechExt* extension) { _extension = extension; }

  double GetChordalDeviation() const { return _deviation; }
  double GetChordalDeviationEdge() const { return _edgeDeviation; }
  unsigned char GetDoFreezeBoundaryBars() const { return _freeze; }
  unsigned char GetDoProcessNormals() const { return _normals; }
  unsigned char GetDoProcessTextureCoordinates() const { return _textures; }
  unsigned char GetDoStitching() const { return _stitching; }
  unsigned char GetDoCreateBoundaryEdges() const { return _boundaryEdges; }
  // Null until a decimation has handed over its input. The body is borrowed, so read it only while
  // its owner keeps it alive.
  const QORPolyBody* GetInputPolyBody() const { return _input; }
  const QORMathTransformation* GetInputMatrix() const { return _matrix; }
  const QORPolyBody* GetOutputPolyBody() const { return _output; }
  // The shared pointer keeps ownership; do not delete the result.
  QORSoftwareConfiguration* GetSoftwareConfiguration() const { return _configuration.get(); }

  void ReactToSetChordalDeviation(double deviation, double edgeDeviation) override;
  void ReactToDoFreezeBoundaryBars(unsigned char flag) override;
  void ReactToDoInterpolateNormals(unsigned char flag) override;
  void ReactToDoInterpolateTextureCoordinates(unsigned char flag) override;
  void ReactToProcessConstraints(unsigned count, const double* weights) override;
  void ReactToDoStitching(unsigned char flag) override;
  void ReactToDoCreateBoundaryEdges(unsigned char flag) override;
  // There is a field for the body and for the transformation but none for the layers, so those
  // cannot be asked for later.
  void PrepareToInitialize(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                           const QORMathTransformation* transformation) override;
  void ReactToInitialize(const QORPolyBodyBarGraph* graph) override;
  void PrepareToStep() override;
  void ReactToStep() override;
  void ReactToFinalize(const QORPolyBody* result, const QORIPolyBodyFrameLayers* layers) override;

 private:
  zul::SharedPtr<QORechExt> _extension;
  bool _isSuspended = false;
  zul::SharedPtr<QORSoftwareConfiguration> _configuration = zul::MakeShared<QORSoftwareConfiguration>();
  double _deviation = 0, _edgeDeviation = 0;
  // Holds its own numbers, because the hook gets only a count and a bare pointer.
  std::vector<double> _weights;
  unsigned char _normals = 0, _textures = 0, _freeze = 0, _stitching = 0, _boundaryEdges = 0;
  const QORPolyBody *_input = nullptr, *_output = nullptr;
  const QORMathTransformation* _matrix = nullptr;
  // Separate from `Next()` of the base class, which links the chain. It may be null, so test it
  // before each call.
  QORPolyBodyDecimatorObserver* _wrapped;
};
