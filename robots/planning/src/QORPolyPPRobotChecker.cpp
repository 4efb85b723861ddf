/*
 * Decides whether a robot may stand in a configuration. The joint values first place the bodies,
 * then interference passes run against the scene and after them among the bodies themselves, until
 * one finds something. A pass pairs an operator with the id pairs it has to ignore. Placing the
 * robot and running an operator change state that belongs to the checker, so parallel work needs a
 * Clone for each worker. Run counts and times gather in _statistics, from which the traces and the
 * closing report are made.
 */
#include "QORPolyPPRobotChecker.h"

#include <algorithm>
#include <atomic>
#include <set>
#include <string_view>

#include "QORGetEnv.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyInterfClashContactClearanceOper.h"
#include "QORPolyPPReport.h"
#include "QORPolyPPRobotConfigurationDistance.h"
#include "QORPolyPPRobotServices.h"
#include "QORPolyPPTopologicalSpace1Dof.h"

using Checker = QORPolyPPRobotChecker;
using CollisionType = Checker::CollisionType;
using QORPolyPPReport::Write;

namespace {

// Read once at start-up; it is enough that the variable exists, whatever its value.
const bool Trace = QORGetEnv("QORPolyPPRobotCheckerTrace") != nullptr;
/// Taken by the first test of the process.
std::atomic<const char*> dumpPrefix = QORGetEnv("QORPolyPPRobotCheckerDebugInput");

// The work itself happens in here, so these calls are needed even when nobody looks at the time.
template <class Work>
double Milliseconds(Work work) {
  return 1000 * QORPolyPPReport::Seconds(work);
}

// Leaves out the pairs given at construction, in either order, since an operator may name the two
// ids either way round. The set is a copy, so later changes to the pass's pairs do not reach it.
class PassCoupleFilter : public QORIPolyInterfInputCoupleFilter {
 public:
  explicit PassCoupleFilter(const Checker::IdPairs& pairs) : _ignored(pairs.begin(), pairs.end()) {}
  using QORIPolyInterfInputCoupleFilter::Filter;
  bool Filter(int first, int second) override {
    return _ignored.contains({first, second}) || _ignored.contains({second, first});
  }

 private:
  std::set<std::pair<int, int>> _ignored;
};

/// An operator that only says whether there is anything.
template <class Oper>
std::shared_ptr<Oper> MakeQuickOperator() {
  const auto oper = std::make_shared<Oper>();
  // AnyRecordCounts acts only on operators with this setting.
  oper->StopAtFirstInterference(true);
  oper->SetMemoryConsumptionHint(Oper::HIGH);
  oper->CheckWaterTightness(false);
  oper->CheckInclusionInsideOpenObjects(false);
  oper->SetMaximalNumberOfThreads(1);
  return oper;
}

/// Lets an operator that stops at its first record do so at the first triangles that touch. For that it must
/// not have to tell a clash from a contact, so nobody may be listening who wants to know.
class AnyRecordCounts {
 public:
  explicit AnyRecordCounts(QORPolyInterferenceOper& oper)
      : _oper(oper.IsStoppingAtFirstInterference() && !oper.HasInterferenceObservers()
                  ? oper.CastToClashContactOper()
                  : nullptr) {
    // An operator that already works this way is left alone, or the destructor would switch off a
    // setting that was there before.
    if (_oper && _oper->IsComputingClashAsContact()) _oper = nullptr;
    if (_oper) _oper->ComputeClashAsContact(true);
  }
  AnyRecordCounts(const AnyRecordCounts&) = delete;
  ~AnyRecordCounts() {
    if (_oper) _oper->ComputeClashAsContact(false);
  }

 private:
  QORPolyInterfClashContactOper* _oper;
};

}  // namespace

Checker::QORPolyPPRobotChecker(const zul::SharedPtr<PPRobot>& robot) : _Robot(robot) {
  constexpr double SteeringDistance = 500;
  SetSteeringDistance(SteeringDistance);
  SetPrecisionDistanceFactor(1);
  QORPolyPPCartesianProduct::Factors factors;
  // Each joint becomes a space of one dimension, whose single coordinate has the number 1. Without
  // a robot the product has no factors.
  if (robot)
    for (const auto& [dof, joint] : robot->GetDofToJointMapping()) {
      if (!joint) continue;
      double low, high;
      joint->GetDofLimits(low, high);
      factors.push_back(std::make_unique<QORPolyPPTopologicalSpace1Dof>(*_generator));
      factors.back()->SetLimits(1, low, high);
    }
  _space = zul::MakeShared<QORPolyPPRobotProductInterpolIn3DSpace>(
      std::move(factors), zul::MakeShared<QORPolyPPRobotConfigurationDistance>(robot), robot);
}

Checker::~QORPolyPPRobotChecker() {
  // As a double, so that a checker without runs prints a meaningless average instead of dividing
  // integers by zero. The update time, too, is averaged over the operator runs.
  const double runs = _statistics.nbRuns;
  Write("[~QORPolyPPRobotChecker]Total nb RunClash ", _statistics.nbRuns, "Took ", _statistics.clashTime,
        " ms ( average clash ", _statistics.clashTime / runs, "ms)\n",
        "[~QORPolyPPRobotChecker]Total nb Update Took ", _statistics.updateTime, " ms ( average update ",
        _statistics.updateTime / runs, "ms)\n");
}

// Filter and forced configurations are shared: a worker without them would use what the caller has forbidden.
zul::SharedPtr<QORPolyPPConfigurationChecker> Checker::Clone() const {
  // The cloned robot gets only a raw pointer to these bodies, so the clone keeps them alive in
  // _ownBodies. The scene is shared, not copied.
  const std::shared_ptr<QORBVHTreeSet> bodies = GetMovingModel() ? GetMovingModel()->Copy() : nullptr;
  const auto clone = zul::MakeShared<Checker>(_Robot ? _Robot->Clone(bodies.get()) : nullptr);
  clone->_ownBodies = bodies;
  clone->SetInterpolationMode(_mode, _user);
  clone->_Scene = _Scene;
  clone->_filter = _filter;
  clone->_forcedInvalid = _forcedInvalid;
  for (const auto passes : {&Checker::_selfPasses, &Checker::_scenePasses})
    for (const InterferencePass& pass : this->*passes) {
      // Each clone needs operators of its own, because a run sets their operands and filters. A
      // pass whose operator is missing or cannot be cloned makes the whole clone fail, as a
      // checker with fewer passes could call free what this one refuses. The pass's filter is
      // built anew from its pairs.
      const std::shared_ptr<QORPolyInterferenceOper> oper(pass.Oper ? pass.Oper->Clone() : nullptr);
      if (!oper) return {};
      (*clone.*passes).emplace_back(InterferencePassData{oper, pass.Pairs});
    }
  clone->SetDistanceScale(GetDistanceScale());
  clone->SetPrecisionDistanceFactor(GetPrecisionDistanceFactor());
  clone->SetSteeringDistance(GetSteeringDistance());
  clone->SetDirectionInBiDirSearch(GetDirectionInBiDirSearch());
  clone->SetOBB(GetOBB());
  return clone;
}

bool Checker::IsA(const char* className) const {
  return (className && std::string_view(className) == "QORPolyPPRobotChecker") ||
         QORPolyPPConfigurationChecker::IsA(className);
}

void Checker::SetInterpolationMode(PPInterpolation mode, zul::SharedPtr<IUserInterpolationOperator> user) {
  _mode = mode;
  _user = std::move(user);
  // The parameter has been moved from, so the space is given the member.
  _space->SetInterpolation(mode == InJointSpace, _user);
}

QORPolyPPPositionPtr Checker::Convert(const std::vector<double>& values) const {
  return QORPolyPPRobotServices::Convert(values, *_space);
}

// Passes

Checker::InterferencePass::InterferencePass(const InterferencePassData& data)
    : InterferencePassData(data), Filter(std::make_shared<PassCoupleFilter>(data.Pairs)) {}

Checker::InterferencePassData Checker::BuildClashPass() {
  return {MakeQuickOperator<QORPolyInterfClashContactOper>(), {}};
}

// Run takes any record for a clash, so bodies that merely come nearer than the clearance are
// refused too.
Checker::InterferencePassData Checker::BuildClearancePass(double clearance) {
  const auto oper = MakeQuickOperator<QORPolyInterfClashContactClearanceOper>();
  oper->SetClearanceTolerance(clearance);
  return {oper, {}};
}

// Returns the place in the list of scene passes, from 0. Self passes are numbered separately.
int Checker::AddSceneRobotInterferenceOperator(const InterferencePassData& pass) {
  _scenePasses.emplace_back(pass);
  return static_cast<int>(_scenePasses.size()) - 1;
}

int Checker::AddSelfInterferenceOperator(const InterferencePassData& pass) {
  _selfPasses.emplace_back(pass);
  return static_cast<int>(_selfPasses.size()) - 1;
}

// Collects the pairs that interfere right now, to be ignored later. An operator that stops at its
// first interference yields one pair at most, and a failed run gives an empty list. Pairs may
// repeat, which the set in the pass's filter absorbs.
Checker::IdPairs Checker::BuildCollisionFilterFromCurrentClash(QORPolyInterferenceOper& oper,
                                                               QORBVHTreeSet* first, QORBVHTreeSet* second) {
  oper.SetFirstOperand(first);
  oper.SetSecondOperand(second);
  const auto records = SUCCEEDED(oper.Run()) ? oper.GetResult() : nullptr;
  IdPairs pairs;
  for (int i = 1; records && i <= records->Size(); ++i)
    pairs.emplace_back((*records)[i]->GetFirstInterferingObjectId(),
                       (*records)[i]->GetSecondInterferingObjectId());
  // The operator may outlive the two sets, so it must not keep pointing to them.
  oper.SetFirstOperand(nullptr);
  oper.SetSecondOperand(nullptr);
  return pairs;
}

Checker::IdPairs Checker::BuildCollisionFilterFromJoint(const PPRobotPlannerModel& model) {
  const auto branches = PPRobotNodeModel::GetBranches(model.GetRoot());
  IdPairs pairs;
  // A joint's two bodies usually touch where they meet. `parent` is an index into the same list,
  // and an entry without a joint, such as a root, has no pair to give.
  for (const auto& branch : branches)
    if (branch.joint && branch.node)
      pairs.emplace_back(branches[branch.parent].node->GetBodyId(), branch.node->GetBodyId());
  return pairs;
}

CollisionType Checker::Run(QORPolyInterferenceOper& oper, QORBVHTreeSet& first, QORBVHTreeSet* second,
                           QORIPolyInterfInputCoupleFilter* filter) {
  ++_statistics.nbRuns;
  // An empty set cannot touch anything. The call still counts as a run in the statistics.
  if (first.GetNbObjects() == 0 || (second && second->GetNbObjects() == 0)) return Free;
  oper.SetFirstOperand(&first);
  oper.SetSecondOperand(second);
  // Added for this run alone and taken off again before the result is looked at, so that a failed
  // run does not leave it behind for the next caller of the same operator.
  if (filter) oper.AddRepCoupleFilter(filter);
  HRESULT code = S_OK;
  // Has to exist before the operator runs. It puts the setting back on leaving the function,
  // whichever return is taken.
  const AnyRecordCounts quick(oper);
  _statistics.clashTime += Milliseconds([&] { code = oper.Run(); });
  if (filter) oper.RemoveRepCoupleFilter(filter);
  // A failure is kept apart from Free, so that a broken run does not pass for a valid
  // configuration.
  if (FAILED(code)) return NoResult;
  const auto records = oper.GetResult();
  if (!records || records->Size() == 0) return Free;
  // Hits among the robot's own bodies are always written, those with the scene only when tracing.
  if (Trace || !second)
    Write("Interference between ", (*records)[1]->GetFirstInterferingObjectId(), " ",
          (*records)[1]->GetSecondInterferingObjectId(), "\n");
  return Clash;
}

CollisionType Checker::RunClashOperator(QORPolyInterferenceOper& oper, QORBVHTreeSet& scene,
                                        QORBVHTreeSet& robot, QORIPolyInterfInputCoupleFilter* filter) {
  // The scene comes first, so the first id of a record belongs to the scene and the second to the
  // robot.
  return Run(oper, scene, &robot, filter);
}

CollisionType Checker::RunSelfClashOperator(QORPolyInterferenceOper& oper, QORBVHTreeSet& robot,
                                            QORIPolyInterfInputCoupleFilter& filter) {
  return Run(oper, robot, nullptr, &filter);
}

// Tests

Checker::Collision Checker::TestConfiguration(const QORPolyPPPosition& configuration, unsigned char) {
  // Observers hear of every outcome, including configurations that were filtered out before any
  // operator ran.
  const Collision result = RunPasses(configuration);
  NotifyTestObservers(configuration, result);
  return result;
}

Checker::CollisionType Checker::RunPasses(const QORPolyPPPosition& configuration) {
  // The exchange hands the prefix to one caller only, even if several threads make their first
  // test together. The plain look beforehand spares later tests the write.
  if (const char* prefix = dumpPrefix ? dumpPrefix.exchange(nullptr) : nullptr) DumpInput(prefix);
  // Forced configurations are recognised by address, so an equal one stored elsewhere is tested as
  // usual. A missing robot counts as a clash.
  if (!_Robot ||
      std::find(_forcedInvalid.begin(), _forcedInvalid.end(), &configuration) != _forcedInvalid.end())
    return Clash;
  // Comes before the robot is moved, which saves both the update and the operators.
  if (_filter && !_filter->Filter(configuration)) return Filtered;
  bool isPlaced = false;
  _statistics.updateTime +=
      Milliseconds([&] { isPlaced = _Robot->UpdateJointState(configuration.toVector()); });
  // Joint values that the robot does not accept are treated like a collision.
  if (!isPlaced) return Clash;

  QORBVHTreeSet* const bodies = GetMovingModel();
  CollisionType type = Free;
  for (const InterferencePass& pass : _scenePasses) {
    // With nothing in the scene its passes are skipped, even those without an operator. Otherwise
    // a missing operator or missing bodies give NoResult rather than Free.
    if (!_Scene || _Scene->GetNbObjects() == 0) break;
    if (!bodies || !pass.Oper) return NoResult;
    const double time =
        Milliseconds([&] { type = RunClashOperator(*pass.Oper, *_Scene, *bodies, pass.Filter.get()); });
    if (Trace)
      Write("[LOGTIME:ClashScene] ", time,
            " ms | resu = RunClashOperator(*pass.Oper, *_Scene,*_Robot->GetBodyReps(), &(*pass.Filter));\n");
    // The first hit decides, so cheap passes, or those likely to hit, are best added first.
    if (type >= Clash) return type;
  }
  // Reached only if no scene pass ended the test.
  for (const InterferencePass& pass : _selfPasses) {
    if (!bodies || !pass.Oper) return NoResult;
    const double time = Milliseconds([&] { type = RunSelfClashOperator(*pass.Oper, *bodies, *pass.Filter); });
    if (Trace)
      Write("[LOGTIME:ClashSelf] ", time,
            " ms | resu = RunSelfClashOperator(*pass.Oper, *_Robot->GetBodyReps(), *pass.Filter);\n");
    if (type >= Clash) return type;
  }
  return type;
}

void Checker::TraceSegment(const Statistics& before, bool cached) const {
  // The differences cover this segment alone: from 40 runs to 52 and 30 ms more clash time, the
  // average is 30 / 12 = 2.5 ms. The divisor is at least 1, so a segment without new runs divides
  // by 1.
  const std::int64_t runs = _statistics.nbRuns - before.nbRuns, divisor = std::max<std::int64_t>(runs, 1);
  const double clash = _statistics.clashTime - before.clashTime,
               update = _statistics.updateTime - before.updateTime;
  const auto trace = [&](const auto&... pieces) {
    Write("Thread[", m_ThreadIndex, "]", pieces..., " ( average clash ", clash / divisor,
          "ms) ( average update ", update / divisor, "ms)\n");
  };
  if (cached)
    trace("NBClash =", _statistics.nbRuns, " New Clash ", runs, " Update took ", update,
          " Running clash took ", clash);
  else
    trace(" New Clash =", runs, " Total NBClash =", _statistics.nbRuns, ", Update took ", update,
          " ms, Running clash took ", clash, " ms");
}

CollisionType Checker::TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b,
                                          QORPolyPPPositionPtr& lastValid, bool useDistance) {
  // A copy, because the counters go on rising during the test and TraceSegment needs their old
  // values.
  const Statistics before = _statistics;
  CollisionType type = NoResult;
  const double time = Milliseconds(
      [&] { type = QORPolyPPConfigurationChecker::TestConfigurations(a, b, lastValid, useDistance); });
  if (!Trace) return type;
  Write(
      "[LOGTIME:Configs] ", time,
      " ms | QORPolyPPConfigurationChecker::CollisionType resu = "
      "QORPolyPPConfigurationChecker::TestConfigurations(iConfig1, iConfig2, oLastValidPosition, iCDIST);\n");
  TraceSegment(before, false);
  return type;
}

std::vector<CollisionType> Checker::TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                       unsigned count) {
  std::vector<CollisionType> types;
  const double time =
      Milliseconds([&] { types = QORPolyPPConfigurationChecker::TestConfigurations(a, b, count); });
  if (Trace)
    Write("[LOGTIME:Configs] ", time,
          " ms | resu = QORPolyPPConfigurationChecker::TestConfigurations(iConfig1, iConfig2, oNbTests);\n");
  return types;
}

CollisionType Checker::TestConfigurationsCached(const QORPolyPPCartesianProduct& space,
                                                const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b,
                                                QORPolyPPPositionPtr& lastValid, bool useDistance) {
  const Statistics before = _statistics;
  // The base class does the test; this override only adds the measurements around it.
  const CollisionType type =
      QORPolyPPConfigurationChecker::TestConfigurationsCached(space, a, b, lastValid, useDistance);
  if (Trace) TraceSegment(before, true);
  // Written whether or not tracing is on. A null b is passed over, since its values are printed.
  if (b) Write("Thread[", m_ThreadIndex, "]", b->toJson(), " ? ", a.toJson(), "\n");
  return type;
}
