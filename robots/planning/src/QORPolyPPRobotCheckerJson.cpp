// Interference operators and the problems of robots as JSON.
#include <array>

#include "PolyScenarioJson.h"
#include "QORPolyInterfClashClearanceOper.h"
#include "QORPolyInterfClashContactClearanceOper.h"
#include "QORPolyPPDefinition.h"
#include "QORPolyPPReport.h"
#include "QORPolyPPRobotPlanningServices.h"

using namespace Poly::Planning;
using QORPolyPPRobotServices::ToJson;

// Writes what the getters return, under the getters' own names, so that FromJson can set the same
// values again. Enumerations go out as plain integers. An operator that is no clash operator gets
// no "type" member, and FromJson returns null for such a document.
JUVSysJSONObject Poly::Planning::GetOperatorSettings(QORPolyInterferenceOper& oper) {
  JUVSysJSONObject settings =
      ToJsonObject({{"IsPartialGeometricResultsEnabled", int{oper.IsPartialGeometricResultsEnabled()}},
                    {"IsDetectingInclusion", int{oper.IsDetectingInclusion()}},
                    {"IsStoppingAtFirstInterference", int{oper.IsStoppingAtFirstInterference()}},
                    {"GetMaximalNumberOfThreads", oper.GetMaximalNumberOfThreads()},
                    {"GetGranularityLevel", int{oper.GetGranularityLevel()}},
                    {"GetMemoryConsumptionHint", int{oper.GetMemoryConsumptionHint()}}});
  if (!oper.CastToClashOper()) return settings;
  const auto* both = oper.CastToClashContactClearanceOper();
  const auto* clearance = oper.CastToClashClearanceOper();
  // The first match names the operator, and the combined kind is asked for first. FromJson
  // compares with these same four strings, so a new kind needs a branch in both places.
  settings.Push({"type", both                            ? "ClashContactClearance"
                         : oper.CastToClashContactOper() ? "ClashContact"
                         : clearance                     ? "ClashClearance"
                                                         : "Clash"});
  // Kinds without a clearance still get the member, with 0. On the way back FromJson hands the
  // number only to the two kinds that have a clearance.
  settings.Push({"clearance", both        ? JUVSysJSONValue(both->GetClearanceTolerance())
                              : clearance ? JUVSysJSONValue(clearance->GetClearanceTolerance())
                                          : JUVSysJSONValue(0)});
  settings.Push({"IsStoppingAtFirstClash", int{oper.CastToClashOper()->IsStoppingAtFirstClash()}});
  return settings;
}

JUVSysJSONValue QORPolyPPRobotServices::ToJson(QORPolyInterferenceOper& oper) {
  return GetOperatorSettings(oper);
}

// Creates the operator named by "type" and then applies the settings found in the document. The
// caller owns the returned pointer and has to delete it. The result is null if "type" is absent,
// cannot be read as a string or is none of the four names.
QORPolyInterferenceOper* QORPolyPPRobotServices::FromJson(const JUVSysJSONValue& document) {
  JUVSysJSONValue member;
  QORUnicodeString type;
  if (!document.GetMember("type", member) || !member.Get(type)) return nullptr;
  std::unique_ptr<QORPolyInterfClashOper> oper;
  if (type == QORUnicodeString("Clash")) oper = std::make_unique<QORPolyInterfClashOper>();
  if (type == QORUnicodeString("ClashContact")) oper = std::make_unique<QORPolyInterfClashContactOper>();
  if (type == QORUnicodeString("ClashClearance")) oper = std::make_unique<QORPolyInterfClashClearanceOper>();
  if (type == QORUnicodeString("ClashContactClearance"))
    oper = std::make_unique<QORPolyInterfClashContactClearanceOper>();
  if (!oper) return nullptr;

  // Unlike the settings below, a missing clearance does not leave the operator's default: {"type":
  // "ClashClearance"} alone sets the tolerance to 0.
  double clearance = 0;
  if (document.GetMember("clearance", member)) member.Get(clearance);
  if (auto* kind = oper->CastToClashClearanceOper()) kind->SetClearanceTolerance(clearance);
  if (auto* kind = oper->CastToClashContactClearanceOper()) kind->SetClearanceTolerance(clearance);
  int value = 0;
  // Reads a setting into the shared variable value and tells whether there was one, so that a
  // setter runs only for a member that is present and readable. Both forms of a flag are accepted:
  // true becomes 1, and the 1 that GetOperatorSettings writes is read as a number. The next call
  // may overwrite value, so use it at once.
  const auto has = [&](const char* key) {
    if (!document.GetMember(key, member)) return false;
    bool truth;
    if (!member.Get(truth)) return member.Get(value);
    value = truth;
    return true;
  };
  if (has("IsStoppingAtFirstClash")) oper->StopAtFirstClash(value);
  if (has("IsPartialGeometricResultsEnabled")) oper->EnablePartialGeometricResults(value);
  if (has("IsDetectingInclusion")) oper->DetectInclusion(value);
  if (has("IsStoppingAtFirstInterference")) oper->StopAtFirstInterference(value);
  if (has("GetMaximalNumberOfThreads")) oper->SetMaximalNumberOfThreads(value);
  // The integer is the enumerator's own value as written by GetOperatorSettings, so renumbering
  // the enumeration changes what stored documents mean. The same holds for the memory hint.
  if (has("GetGranularityLevel"))
    oper->SetGranularityLevel(static_cast<QORPolyInterferenceOper::GranularityLevel>(value));
  if (has("GetMemoryConsumptionHint"))
    oper->SetMemoryConsumptionHint(static_cast<QORPolyInterferenceOper::MemoryConsumption>(value));
  return oper.release();
}

namespace {

// A missing set becomes an empty array, so the member that holds it is still written.
JUVSysJSONValue Describe(const QORBVHTreeSet* set, const std::string& name) {
  return set ? ToJson(*set, name) : JUVSysJSONValue(JUVSysJSONArray());
}

// Gives one object per pass, in the order of the passes: the operator's settings plus "Filter",
// the list of id pairs. The pair 3 and 5 becomes [3, 5]. A pass without an operator still gets its
// object, with "Filter" alone, so positions in the array match those in the list of passes.
JUVSysJSONArray Describe(const std::vector<QORPolyPPRobotChecker::InterferencePassData>& passes) {
  JUVSysJSONArray array;
  for (const auto& pass : passes) {
    JUVSysJSONObject settings = pass.Oper ? GetOperatorSettings(*pass.Oper) : JUVSysJSONObject();
    JUVSysJSONArray pairs;
    for (const auto& [first, second] : pass.Pairs) pairs.Push(ToJsonArray(std::array{first, second}));
    settings.Push({"Filter", pairs});
    array.Push(settings);
  }
  return array;
}

}  // namespace

void QORPolyPPRobotChecker::ConfigurationFilter::ToJson(JUVSysJSONValue& description) {
  JUVSysJSONObject members(description);
  members.Push({"class", "QORPolyPPRobotChecker::ConfigurationFilter"});
  description = members;
}

// Reports the checker's current input as one JSON text, and writes nothing without a robot model.
// The prefix is put directly before the names of the two sets: "run_" gives "run_scene" and
// "run_move".
void QORPolyPPRobotChecker::DumpInput(const std::string& prefix) const {
  const auto model = _Robot ? _Robot->GetRobotModel() : nullptr;
  if (!model) return;
  const JUVSysJSONObject planner = ToJsonObject({{"Precision", GetPrecisionDistanceFactor()},
                                                 {"DistanceScale", GetDistanceScale()},
                                                 {"Node", ToJson(*model)},
                                                 {"RootPosition", ToJson(model->GetRootPosition())}});
  QORUnicodeString text;
  ToJsonObject({{"Scene", Describe(_Scene, prefix + "scene")},
                {"Movable", Describe(GetMovingModel(), prefix + "move")},
                {"Solver", JUVSysJSONObject()},
                {"RobotPlanner", planner}})
      .Stringify(text, true, "");
  QORPolyPPReport::Write(text.ConvertToChar(), "\n");
}

// Combines the checker's state with a definition and the caller's solver description. The
// definition must have a start and a target, as both are dereferenced here. Without a robot model
// only the members copied from the model's description are left out.
JUVSysJSONValue QORPolyPPRobotChecker::GetScenario(const QORPolyPPDefinition& definition,
                                                   const JUVSysJSONValue& solver,
                                                   const std::string& name) const {
  JUVSysJSONObject planner;
  if (const auto model = _Robot ? _Robot->GetRobotModel() : nullptr) {
    const JUVSysJSONValue description = ToJson(*model);
    for (const char* key : {"Node", "RootPosition", "JointDofState"})
      if (JUVSysJSONValue member; description.GetMember(key, member)) planner.Push({key, member});
  }
  planner.Push({"Precision", GetPrecisionDistanceFactor()});
  planner.Push({"DistanceScale", GetDistanceScale()});
  // The loop above may already have pushed this key with the model's own joint state, so keep the
  // order of the two pushes.
  planner.Push({"JointDofState", ToJsonArray(definition.GetStart()->toVector())});
  planner.Push({"JointDofTarget", ToJsonArray(definition.GetTarget()->toVector())});
  JUVSysJSONArray intermediate;
  // The first null position ends the list: with two intermediate positions, index 2 returns null
  // and stops the loop.
  for (int i = 0; const auto position = definition.GetIntermediatePositionByIndex(i); ++i)
    intermediate.Push(ToJsonObject(
        {{"Config", ToJsonArray(position->toVector())}, {"type", static_cast<int>(position->GetType())}}));
  planner.Push({"Intermediate", intermediate});
  planner.Push({"SceneRobotInterferenceOperators", Describe(GetSceneRobotInterferenceOperator())});
  planner.Push({"SelfInterferenceOperators", Describe(GetSelfInterferenceOperator())});
  if (_user) {
    JUVSysJSONValue interpolator = JUVSysJSONObject();
    _user->ToJson(interpolator, 0);
    planner.Push({"Interpolator", interpolator});
  }
  return ToJsonObject({{"Type", "QORPolyPPRobotChecker"},
                       {"Movable", Describe(GetMovingModel(), name + ".move")},
                       {"scene", Describe(_Scene, name + ".scene")},
                       {"Solver", solver},
                       {"RobotPlanner", planner}});
}
