#pragma once

#include "QORPolyPPConfigurationChecker.h"

class QORPolyPathPlanningSolver;

/// Says what counts as reaching the target.
class QOR_EXPORT QORPolyPPTargetDefinitionBase : public QORPolyRefCounted {
 public:
  /// Returns true if a configuration that was reached from another one is good enough. All threads of a run
  /// ask at once, each with its own checker.
  virtual bool IsValidTarget(const QORPolyPPPosition& from, const QORPolyPPPosition& candidate,
                             QORPolyPPConfigurationChecker* checker) = 0;
  /// Returns the configurations to aim at, the best first.
  virtual std::vector<QORPolyPPPositionPtr> GetValidTargetFrom(const QORPolyPPPosition& from) = 0;

  /// Returns the solver that works towards this target, or null.
  QORPolyPathPlanningSolver* GetSolver() const { return _solver; }
  void SetSolver(QORPolyPathPlanningSolver* solver) { _solver = solver; }

 private:
  QORPolyPathPlanningSolver* _solver = nullptr;
};
