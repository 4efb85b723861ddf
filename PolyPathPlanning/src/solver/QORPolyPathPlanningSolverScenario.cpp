// The solver's problem as a document, to look at or to run again elsewhere.
#include <atomic>
#include <fstream>
#include <utility>

#include "QORGetEnv.h"
#include "QORMathJSON.h"
#include "QORPolyPPDefinition.h"
#include "QORPolyPPReport.h"
#include "QORPolyPathPlanningSolver.h"

// Gives an empty object when there is no definition, or when the start or the target does not fit.
JUVSysJSONValue QORPolyPathPlanningSolver::ToJson(std::string name) const {
  if (!_definition || !Fits(_definition->GetStart()) || !Fits(_definition->GetTarget()))
    return JUVSysJSONObject();
  constexpr double Largest = 2e9;  // that a whole number holds
  JUVSysJSONObject solver;
  solver.Push({"ExtensionMode", int{_settings.extension}});
  solver.Push({"DirectionMode", int{_settings.direction}});
  solver.Push({"RatioToTryTarget", _settings.ratioToTryTarget});
  solver.Push({"SteeringMethod", int{_settings.steering}});
  // Converting a double that an int cannot hold is undefined, so the distance is clamped first:
  // 1e300 is written as 2000000000.
  solver.Push({"SteeringDistance",
               static_cast<int>(std::max(-Largest, std::min(Largest, _settings.steeringDistance)))});
  return _checker->GetScenario(*_definition, solver, name);
}

// The flag is taken down before the prefix is looked at, so one arming serves one call, even when
// nothing is written. With the prefix `run` and the counter at 7, steps give `run.007.json` and
// other calls `run.7.json`.
void QORPolyPathPlanningSolver::SaveScenario(bool forSteps) {
  static const char* const prefix = QORGetEnv("QORPPSaveScenario");
  // Shared by all solvers of the process, so that two of them do not get the same number.
  static std::atomic<unsigned> counter = 0;
  if (!std::exchange(_isScenarioArmed, false) || !prefix) return;
  constexpr size_t Digits = 3;
  std::string number = std::to_string(counter++);
  if (forSteps && number.size() < Digits) number.insert(0, Digits - number.size(), '0');
  const std::string name = prefix + ("." + number);
  const JUVSysJSONValue scenario = ToJson(name);
  if (forSteps) {
    QORPolyPPReport::Write("[Debug] Save Scenario into : ", name, ".json\n");
    QORMathJSON::writeToFile(scenario, name + ".json");
    return;
  }
  QORUnicodeString text;
  scenario.Stringify(text, true, "");
  std::ofstream(name + ".json") << text.ToString() << '\n';
}
