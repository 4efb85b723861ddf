/*
 * Runs one thread's share of a search on trees that the threads have in common. Each task has its
 * own random generator, its own clone of the space and its own checker, and grows the trees step
 * by step until it finds a connection or the race is over. `Prepare` has to come before `Run`,
 * which needs the race, and the race has to live until `Run` returns.
 */
#include "QORPolyPPRRTThreadTask.h"

#include "QORPolyPPReport.h"

using namespace Poly::Planning;

QORPolyPPRRTThreadTask::QORPolyPPRRTThreadTask(const QORPolyPathPlanningSolver& solver,
                                               QORPolyPPManualExpander& expander, unsigned index,
                                               zul::SharedPtr<QORPolyPPConfigurationChecker> checker,
                                               unsigned seed,
                                               QORPolyPathPlanningSolver::ExtensionMode extension)
    : _index(index),
      _extension(extension),
      _generator(seed, 0),
      _space(solver.GetProblemDefinition()->GetStart()->GetSpace().Clone(_generator)),
      _checker(std::move(checker)),
      _grower(solver.GetStartRRTSPtr(), solver.GetTargetRRTSPtr(), *solver.GetProblemDefinition(), *_space,
              *_checker, expander) {}

void QORPolyPPRRTThreadTask::Prepare(QORPolyPPRace& race, QORPolyPPTreeGrower::Settings settings) {
  _race = &race;
  settings.extension = _extension;
  _checker->SetConfigurationCallBack(settings.callback);
  _grower.Configure(settings);
}

void QORPolyPPRRTThreadTask::Run() {
  if (_race->IsOver())
    return QORPolyPPReport::Write("Thread is stopped by user , other thread must have succedeed\n");
  QORPolyPPReport::Write("Thread Started [", _index, "] ", std::this_thread::get_id(), "\n");
  bool found = false;
  try {
    if (_goesFirst) {
      // The first step is made alone while the other threads wait. If it succeeds, `End` below
      // wakes them instead of `LetOthersBegin`.
      found = _grower.Step() == S_OK;
      if (!found) _race->LetOthersBegin();
    } else {
      _race->WaitForFirstStep();
    }
    while (!found && !_race->IsOver()) found = _grower.Step() == S_OK;
  } catch (...) {
    // `found` is still false here, so a failed thread cannot win. `End` also wakes threads that
    // still wait for the first step.
    _race->End(std::current_exception());
  }
  // Of several threads that find a connection, one gets true from `End` and sets the tree targets.
  const bool won = found && _race->End();
  if (won) _grower.SetTreeTargets();
  QORPolyPPReport::Write(won ? "Finish From Thread[" : "Thread Stopped [", _index, "] ",
                         std::this_thread::get_id(), "\n");
}
