#pragma once

#include "QORMathPoint.h"
#include "QORResult.h"

class QORIPolyMesh;
class QORPolyBody;

/// Sees what a QORPolyBodyArea is asked and what it answers; for a body also what it finds on each face.
class QOR_EXPORT QORPolyBodyAreaObserver {
 public:
  virtual ~QORPolyBodyAreaObserver() = default;

  virtual void OnBodyInput(const QORPolyBody& body, const QORMathPoint& centroid, double area) = 0;
  virtual void OnSurfaceInput(const QORIPolyMesh& mesh, const QORMathPoint& centroid, double area) = 0;
  virtual void OnComputeBegin() = 0;
  virtual void OnResult(HRESULT result, const QORMathPoint& centroid, double area) = 0;
  virtual void OnComputeEnd() = 0;
  virtual void OnDestruction() = 0;  ///< the measure goes, and the observer with it
};
