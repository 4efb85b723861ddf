#pragma once

#include "QORPolyPPRace.h"
#include "QORPolyPPTreeGrower.h"
#include "QORPolyThreadPool.h"
#include "QORPolyUniformRandomGenerator.h"

/// One worker of a solver, with its own checker and random numbers: steps until the race is over. The one
/// that wins it tells the trees where they were joined.
class QORPolyPPRRTThreadTask : public QORPolyThreadPoolTask {
 public:
  /// Makes a worker for the solver's current segment.
  QORPolyPPRRTThreadTask(const QORPolyPathPlanningSolver& solver, QORPolyPPManualExpander& expander,
                         unsigned index, zul::SharedPtr<QORPolyPPConfigurationChecker> checker, unsigned seed,
                         QORPolyPathPlanningSolver::ExtensionMode extension);

  QORPolyPPTreeGrower& GetGrower() { return _grower; }
  QORPolyPPConfigurationChecker& GetChecker() { return *_checker; }

  /// Lets this worker try the straight way before any other begins: a bent way that is found sooner would
  /// win.
  void GoFirst() {
    _goesFirst = true;
    _grower.GoStraightFirst();
  }
  /// Is called before each run. The extension mode stays the worker's own.
  void Prepare(Poly::Planning::QORPolyPPRace& race, QORPolyPPTreeGrower::Settings settings);
  void Run() override;

 private:
  const unsigned _index;
  const QORPolyPathPlanningSolver::ExtensionMode _extension;
  QORPolyUniformRandomGenerator _generator;
  const QORPolyPPSpacePtr _space;  ///< the problem's, drawing from that generator
  const zul::SharedPtr<QORPolyPPConfigurationChecker> _checker;
  QORPolyPPTreeGrower _grower;
  bool _goesFirst = false;
  Poly::Planning::QORPolyPPRace* _race = nullptr;
};
