/*
 * Each hook has an empty body, so an observer overrides just those it needs and the others do
 * nothing.
 */
#pragma once

#include "QORExport.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyBodyBarGraph;

/// Hears of the settings and stages of a `QORPolyBodyStitcher`.
class QOR_EXPORT QORPolyBodyStitcherObserver {
 public:
  // Virtual, so that deleting a derived observer through this base runs its own destructor.
  virtual ~QORPolyBodyStitcherObserver() = default;

  virtual void OnProcessTextureLayer(unsigned char) {}
  // The pointer carries no length: read no more than `count` weights.
  virtual void OnConstraintWeights(unsigned /*count*/, const double* /*weights*/) {}
  virtual void OnStitchingTolerance(double) {}
  virtual void OnCreateBoundaryEdges(unsigned char) {}
  virtual void OnFlipBadlyOrientedFaces(unsigned char) {}
  virtual void OnPolyBodyAdded(const QORPolyBody&, const QORMathTransformation*) {}
  // Unlike the hooks around a hole, this one gets a graph that an override can change.
  virtual void OnBarGraphCreated(QORPolyBodyBarGraph&) {}
  virtual void OnBarGraphReleased(QORPolyBodyBarGraph&) {}
  virtual void OnStitchHoleStart(const QORPolyBodyBarGraph&) {}
  virtual void OnStitchHoleEnd(const QORPolyBodyBarGraph&) {}
  /// The body is null after a failure.
  virtual void OnPolyBodyBuilt(const QORPolyBody*) {}
  virtual void OnFinalized(const QORPolyBody*) {}
};
