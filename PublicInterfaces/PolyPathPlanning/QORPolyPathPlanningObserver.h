#pragma once

#include "QORPolyPPDefinition.h"
#include "QORPolyPPRRT.h"

/// Follows the runs of a solver, on the thread that runs it.
class QOR_EXPORT QORPolyPathPlanningObserver : public QORPolyRefCounted {
 public:
  virtual void OnProblemDefinition(QORPolyPPDefinition* definition) = 0;
  virtual void OnRunStepBegin() = 0;
  virtual void OnRunStepEnd(HRESULT result) = 0;
  /// Is given a way from the last target to the next one. Returns true to put it in its place, and false to
  /// go on searching for another one.
  virtual bool OnPathFound(std::unique_ptr<QORPolyPPPath> /*path*/,
                           zul::SharedPtr<QORPolyPPRRT>& /*startTree*/,
                           zul::SharedPtr<QORPolyPPRRT>& /*targetTree*/) {
    return true;
  }
};
