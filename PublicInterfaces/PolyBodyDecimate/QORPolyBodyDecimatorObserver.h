#pragma once

#include "QORExport.h"
#include "QORPolyBodyPreAllocatedFrameLayers.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyBodyBarGraph;

/// Hears of the settings and stages of a `QORPolyBodyDecimator`. Observers form a chain, and each of them
/// hears everything. Pointers are null where there is no such object.
class QOR_EXPORT QORPolyBodyDecimatorObserver {
 public:
  virtual ~QORPolyBodyDecimatorObserver() = default;

  void SetNext(QORPolyBodyDecimatorObserver* next) { _next = next; }  ///< not owned
  QORPolyBodyDecimatorObserver* Next() const { return _next; }

  virtual void ReactToSetChordalDeviation(double /*deviation*/, double /*edgeDeviation*/) {}
  virtual void ReactToDoFreezeBoundaryBars(unsigned char) {}
  virtual void ReactToDoInterpolateNormals(unsigned char) {}
  virtual void ReactToDoInterpolateTextureCoordinates(unsigned char) {}
  virtual void ReactToProcessConstraints(unsigned /*count*/, const double* /*weights*/) {}
  virtual void ReactToDoStitching(unsigned char) {}
  virtual void ReactToDoCreateBoundaryEdges(unsigned char) {}
  virtual void ReactToNewBarGraph(QORPolyBodyBarGraph&) {}
  /// The graph is complete. After a decimation the result is built next, and the graph goes after that.
  virtual void PrepareToDeleteBarGraph(QORPolyBodyBarGraph&) {}
  virtual void PrepareToInitialize(const QORPolyBody&, const QORIPolyBodyFrameLayers*,
                                   const QORMathTransformation*) {}
  virtual void PrepareToStitch(const QORPolyBodyBarGraph&) {}
  virtual void ReactToStitch(const QORPolyBodyBarGraph&) {}
  virtual void ReactToInitialize(const QORPolyBodyBarGraph*) {}
  virtual void PrepareToStep() {}
  virtual void ReactToStep() {}
  virtual void ReactToFinalize(const QORPolyBody* /*result*/, const QORIPolyBodyFrameLayers*) {}

 private:
  QORPolyBodyDecimatorObserver* _next = nullptr;
};
