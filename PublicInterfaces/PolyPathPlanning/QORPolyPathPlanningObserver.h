#pragma once

#include "QORPolyPPDefinition.h"
#include "QORPolyPPRRT.h"

/// Follows the runs of a solver, on the thread that runs it.
class QOR_EXPORT QORPolyPathPlanningObserver : public QORPolyRefCounted {
 public:
  virtual void OnProblemDefinition(const QORPolyPPDefinition& definition) = 0;
  virtual void OnRunStepBegin() = 0;
  virtual void OnRunStepEnd(HRESULT result) = 0;
  /// A way from the last target to the next one, which is in its place when this answers true. With false the
  /// search for another one goes on.
  virtual bool OnPathFound(const QORPolyPPPath& /*path*/, const zul::SharedPtr<QORPolyPPRRT>& /*startTree*/,
                           const zul::SharedPtr<QORPolyPPRRT>& /*targetTree*/) {
    return true;
  }
};
