#pragma once

#include "QORPolyBodyBarGraphDecimatorObserver.h"

class QORechExt;
class QORMathTransformation;
class QORPolyBody;

/// Hears of the options and stages of a `QORPolyBodyJoinDecimateBuilder`.
class QOR_EXPORT QORPolyBodyJoinDecimateBuilderObserver {
 public:
  virtual ~QORPolyBodyJoinDecimateBuilderObserver() = default;

  // Options: those on data and constraints before the first body of a graph, the others in `Initialize` and
  // before each step.
  virtual void OnChordalDeviation(double /*deviation*/, double /*edgeDeviation*/) {}
  virtual void OnFreezeBoundaryBars(bool) {}
  virtual void OnInterpolateNormals(bool) {}
  virtual void OnProcessTextureLayer(bool) {}
  virtual void OnConstraintWeights(unsigned /*count*/, const double* /*weights*/) {}
  virtual void OnStitching(bool, double /*tolerance*/) {}
  virtual void OnCreateBoundaryEdges(bool) {}
  /// The flag is that of `OnStitching`.
  virtual void OnStitchingInsideFaces(bool, double /*tolerance*/) {}
  virtual void OnFlipBadlyOrientedFaces(bool) {}
  virtual void OnMergeFaces(bool, double /*angle*/) {}
  virtual void OnPostProcessSharpEdges(bool, double /*angle*/) {}

  virtual void OnPolyBodyAdded(const QORPolyBody&, const QORMathTransformation*) {}
  virtual void OnBarGraphCreated(QORPolyBodyBarGraph&) {}
  virtual void OnBarGraphReleased(QORPolyBodyBarGraph&) {}
  virtual void OnStitchingStart(const QORPolyBodyBarGraph&) {}
  virtual void OnStitchingEnd(const QORPolyBodyBarGraph&) {}
  virtual void OnStepStart() {}
  virtual void OnStepEnd() {}
  virtual void OnPolyBodyBuilt(const QORPolyBody&) {}
  /// What a recorder of runs has attached to the builder.
  virtual QORechExt* GetCaptureExtension() { return nullptr; }

  /// Hears of each bar. It is read when this observer is given to the builder, and is not owned.
  QORPolyBodyBarGraphDecimatorObserver* m_DecimatorObserver = nullptr;
};
