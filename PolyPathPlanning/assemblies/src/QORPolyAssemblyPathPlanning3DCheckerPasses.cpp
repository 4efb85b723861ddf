// The test of one configuration: the passes, on hulls and on the original geometry, and what their records
// say.
#include <algorithm>
#include <cmath>
#include <tuple>

#include "PolyPlacedBodies.h"
#include "QORGetEnv.h"
#include "QORIPolyCurve.h"
#include "QORIPolyCurveIterator.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyAssemblyPathPlanning.h"
#include "QORPolyClashInterf.h"
#include "QORPolyClearanceInterf.h"
#include "QORPolyPPReport.h"
#include "QORPolySetMeasureBetween.h"

using Checker = QORPolyAssemblyPathPlanning3DChecker;
using Collision = Checker::Collision;
using Record = QORIPolyInterference;
using QORPolyPPReport::Seconds, QORPolyPPReport::Write;

namespace {

// Folds the results of all passes for one placement into a single Collision. RunPasses converts
// the configuration and calls RunPass for each pass, which asks the hulls first and the original
// geometry only if their answer is open. Both ways lead through RunOn to RunClashOperator, where
// records become a result. The operators and tree sets are shared state: settings and operands
// changed for a run are put back after it, the moving model goes back once all passes are done,
// and the active objects are tracked by flags.
const bool BranchTrace = QORGetEnv("PPBranchTrace") != nullptr, HullMore = QORGetEnv("PPHullMore") != nullptr;
/// Each copy of a problem has a scene of its own, so passes can switch its objects on and off.
const bool OneScene = QORGetEnv("PPOneScene") != nullptr;

/// Switches on the objects of a pass and no others. `areAllActive` says how the set was left the last time.
void Activate(QORBVHTreeSet& set, const QORRawCollint& ids, bool& areAllActive) {
  // An empty list stands for all objects. The flag spares the call when nothing was switched off
  // since.
  if (ids.IsEmpty()) {
    if (!areAllActive) set.ActivateAll();
    areAllActive = true;
    return;
  }
  // Each object is switched one way or the other, so the selection of an earlier pass leaves no
  // trace: with objects 1, 2, 3 and the list {2}, 2 goes on and 1 and 3 go off.
  for (const int id : set.GetObjectIds())
    Poly::Planning::Names(ids, id) ? set.ActivateTree(id) : set.DesactivateTree(id);
  areAllActive = false;
}

/// Keeps an operator or a measure to the objects of a pass, as long as it lives.
template <class Oper>
class PassCoupleFilter : public QORIPolyInterfInputCoupleFilter {
 public:
  // The operator gets a pointer to this object and the lists are held by reference, so the lists
  // must outlive the filter.
  PassCoupleFilter(Oper& oper, const QORRawCollint& sceneIds, const QORRawCollint& movingIds)
      : _oper(oper), _sceneIds(sceneIds), _movingIds(movingIds) {
    if (IsNeeded()) _oper.AddInputCoupleFilter(this);
  }
  ~PassCoupleFilter() override {
    // IsNeeded is worked out again here, so the lists must not change between empty and filled
    // while the filter lives, or adding and removing would not match.
    if (IsNeeded()) _oper.RemoveInputCoupleFilter(this);
  }
  using QORIPolyInterfInputCoupleFilter::Filter;
  // True drops the couple, so both objects have to be named for it to be tested.
  bool Filter(int sceneId, int movingId) override {
    return !Poly::Planning::Names(_sceneIds, sceneId) || !Poly::Planning::Names(_movingIds, movingId);
  }

 private:
  bool IsNeeded() const { return !_sceneIds.IsEmpty() || !_movingIds.IsEmpty(); }

  Oper& _oper;
  const QORRawCollint &_sceneIds, &_movingIds;
};

/// What an operator has to look for while a penetration is allowed. Its first find may be one that counts for
/// nothing. And a part that is thinner than the penetration gets wholly into a solid, where it crosses
/// nothing.
class DepthSearch {
 public:
  DepthSearch(QORPolyInterferenceOper& oper, bool isNeeded)
      : _oper(oper),
        _clash(oper.CastToClashOper()),
        _stopsAtInterference(isNeeded && oper.IsStoppingAtFirstInterference()),
        _stopsAtClash(isNeeded && _clash && _clash->IsStoppingAtFirstClash()),
        _ignoresInclusion(isNeeded && !oper.IsDetectingInclusion()) {
    // Each flag is true only if the setting really gets changed, so the destructor puts back just
    // what was changed here.
    if (_stopsAtInterference) _oper.StopAtFirstInterference(false);
    if (_stopsAtClash) _clash->StopAtFirstClash(false);
    if (_ignoresInclusion) _oper.DetectInclusion(true);
  }
  DepthSearch(const DepthSearch&) = delete;
  ~DepthSearch() {
    if (_stopsAtInterference) _oper.StopAtFirstInterference(true);
    if (_stopsAtClash) _clash->StopAtFirstClash(true);
    if (_ignoresInclusion) _oper.DetectInclusion(false);
  }

 private:
  // The order of the members matters: _clash has to be set before _stopsAtClash, whose initialiser
  // reads it.
  QORPolyInterferenceOper& _oper;
  QORPolyInterfClashOper* _clash;
  bool _stopsAtInterference, _stopsAtClash, _ignoresInclusion;
};

/// Distances below 0 were not measured.
void KeepNearer(double& distance, double other) {
  // For example -1 and 3 give 3, 3 and -1 stay 3, and 3 and 0 give 0.
  if (other >= 0 && (distance < 0 || other < distance)) distance = other;
}

void Merge(Collision& overall, const Collision& pass) {
  KeepNearer(overall.m_distance, pass.m_distance);
  overall.m_penetration = std::max(overall.m_penetration, pass.m_penetration);
  overall.m_volume = std::max(overall.m_volume, pass.m_volume);
  if (pass.m_type > overall.m_type) {
    overall.m_type = pass.m_type;
    overall.m_point = pass.m_point;
  }
  // The ids come from a refusing pass only. Without m_ForceComputeWorst RunPasses stops at the
  // first of these, and with it the merged result is replaced by the worst one.
  if (pass.m_type < Checker::Clash) return;
  overall.m_firstId = pass.m_firstId;
  overall.m_secondId = pass.m_secondId;
}

/// The result of a pass is the worse the larger this is.
auto GetGravity(const Collision& collision, Record::InterferenceType type) {
  // Deeper clashes and smaller clearances are worse: a distance of 2 gives -2, which ranks above
  // the -5 of a distance of 5.
  const double amount = type == Record::Clash       ? collision.m_penetration
                        : type == Record::Clearance ? -collision.m_distance
                                                    : 0;
  // Tuples compare from left to right: the amount counts only between equal collision types and
  // equal record types. The record type is negated because the smaller one is the graver, as in
  // RunClashOperator.
  return std::tuple(collision.m_type, -static_cast<int>(type), amount);
}

// Takes the first vertex of the first curve whose position can be read. Without a curve the point
// stays as it was.
void FindPoint(const QORPolyClashInterf& clash, QORMathPoint& point) {
  const auto curves = clash.GetIntersectionCurve();
  if (!curves) return;
  curves->Begin();
  if (const QORIPolyCurve* curve = curves->Get())
    for (const int vertex : QORPolyCurveVertexIterator(*curve))
      if (SUCCEEDED(curve->GetVertexPosition(vertex, point))) return;
}

}  // namespace

Collision Checker::RunClashOperator(QORPolyInterferenceOper& oper, InterferenceType& type,
                                    double allowedPenetration) {
  if (IsInterrupted()) {
    Write(" Interrupted before  RunClashOperator\n");
    return Interrupted;
  }
  // The starting value, from which std::min below comes down to the gravest kind among the
  // records.
  type = Record::ACM;
  // Operators refuse an empty set, in which nothing can be in the way.
  for (const QORBVHTreeSet* set : {oper.GetFirstOperand(), oper.GetSecondOperand()})
    if (set && set->GetNbObjects() == 0) return Free;
  HRESULT code = S_OK;
  const double seconds = Seconds([&] { code = oper.Run(); });
  ++m_NbClashesLaunched;
  if (FAILED(code)) {
    type = Record::Clash;
    return NoResult;
  }
  if (IsInterrupted()) {
    Write("Interrupted during RunClashOperator (take ", seconds, " s)\n");
    return Interrupted;
  }

  // For an operator that checks a clearance, touching or coming too near is already a refusal. For
  // the others both count as Contact.
  const bool wantsClearance = oper.CastToClashContactClearanceOper() || oper.CastToClashClearanceOper();
  const auto records = oper.GetResult();
  Collision result = Free;
  // The type can only rise, so a milder record that comes later does not hide a clash.
  const auto raise = [&](CollisionType least, const Record& record) {
    result.m_type = std::max(result.m_type, least);
    result.m_firstId = record.GetFirstInterferingObjectId();
    result.m_secondId = record.GetSecondInterferingObjectId();
  };
  // Records are numbered from 1. Without a list the result stays Free.
  for (int i = 1; records && i <= records->Size(); ++i) {
    const Record& record = *(*records)[i];
    const InterferenceType kind = record.GetInterferenceType();
    type = std::min(type, kind);
    if (kind == Record::Clash) {
      const auto& clash = static_cast<const QORPolyClashInterf&>(record);
      double depth;
      QORMathVector direction, center;
      clash.GetPenetrationData(depth, &direction[0], &center[0]);
      if (clash.GetIntersectionVolume() > 0)
        result.m_volume = std::max(result.m_volume, clash.GetIntersectionVolume());
      if (depth > 0) result.m_penetration = std::max(result.m_penetration, depth);
      result.m_distance = 0;
      // A clash without a positive depth is not excused. With 0.5 allowed, a depth of 0.3 passes,
      // while 0.7 and 0 are clashes.
      const bool isAllowed = depth > 0 && depth <= allowedPenetration;
      raise(isAllowed ? AllowedPenetration : Clash, record);
      // An allowed overlap settles nothing, so the search goes on. This is why DepthSearch keeps
      // the operator from stopping at its first find.
      if (isAllowed) continue;
      if (oper.CastToClashOper() && oper.CastToClashOper()->IsComputingIntersectionCurves())
        FindPoint(clash, result.m_point);
      // The first refusing clash decides, unless volumes are reported or the worst is wanted: then
      // the remaining records are read for the largest depth and volume.
      if (result.m_volume <= 0 && !m_ForceComputeWorst) break;
    } else if ((kind == Record::Contact || kind == Record::Clearance) &&
               result.m_type != AllowedPenetration) {
      KeepNearer(
          result.m_distance,
          kind == Record::Contact ? 0 : static_cast<const QORPolyClearanceInterf&>(record).GetMinDistance());
      raise(wantsClearance ? Clash : Contact, record);
    } else if (kind == Record::Collision) {
      result.m_distance = 0;
      raise(Clash, record);
    }
  }
  return result;
}

Collision Checker::RunOn(MultiPassClash& pass, const QORRawCollint& sceneIds, const QORRawCollint& movingIds,
                         InterferenceType& type) {
  // Has to live until the operator has run, as has the filter below. Both undo their changes on
  // return, after the result is computed.
  const DepthSearch search(*pass.m_ClashSolver, pass.m_ClashPenetration > 0);
  // Here RunPass and RunOnHulls have already switched the objects on and off, so no filter is
  // needed.
  if (OneScene) return RunClashOperator(*pass.m_ClashSolver, type, pass.m_ClashPenetration);
  const PassCoupleFilter filter(*pass.m_ClashSolver, sceneIds, movingIds);
  return RunClashOperator(*pass.m_ClashSolver, type, pass.m_ClashPenetration);
}

Collision Checker::RunOnOriginal(MultiPassClash& pass, const QORMathTransformation& placement,
                                 InterferenceType& type) {
  if (QORBVHTreeSet* moving = pass.m_ClashSolver->GetSecondOperand()) m_Specs->Place(*moving, placement);
  Collision result;
  // Only the run itself is timed, not the placing of the part.
  m_Statistics.stdSeconds += Seconds([&] { result = RunOn(pass, pass.m_SceneIds, pass.m_MovingIds, type); });
  ++m_Statistics.nbStd;
  if (result.m_type < Clash) ++m_Statistics.nbStdValid;
  return result;
}

Collision Checker::RunOnHulls(MultiPassClash& pass, const QORMathTransformation& placement,
                              InterferenceType& type) {
  QORPolyInterferenceOper& oper = *pass.m_ClashSolver;
  QORBVHTreeSet *const scene = oper.GetFirstOperand(), *const moving = oper.GetSecondOperand();
  // A side without a hull keeps its original operand, so a hull may be tested against original
  // geometry.
  if (pass.m_SceneHull) oper.SetFirstOperand(pass.m_SceneHull);
  if (pass.m_MovingHull) oper.SetSecondOperand(pass.m_MovingHull);
  // Nothing records how a hull set was left, so false makes Activate switch its objects in any
  // case. It is reset below for the second set.
  bool areAllActive = false;
  if (OneScene && pass.m_SceneHull) Activate(*pass.m_SceneHull, pass.m_SceneHullIds, areAllActive);
  areAllActive = false;
  if (OneScene && pass.m_MovingHull) Activate(*pass.m_MovingHull, pass.m_MovingHullIds, areAllActive);
  if (oper.GetSecondOperand()) m_Specs->Place(*oper.GetSecondOperand(), placement);
  // What lies wholly inside a hull crosses none of its triangles, but may well cross what the hull stands
  // for.
  const bool detectsInclusion = oper.IsDetectingInclusion();
  // DepthSearch in RunOn then finds inclusion switched on and leaves it alone. The operator's own
  // setting returns after the run.
  oper.DetectInclusion(true);
  Collision result;
  m_Statistics.hullSeconds += Seconds([&] {
    result = RunOn(pass, pass.m_SceneHull ? pass.m_SceneHullIds : pass.m_SceneIds,
                   pass.m_MovingHull ? pass.m_MovingHullIds : pass.m_MovingIds, type);
  });
  ++m_Statistics.nbHull;
  oper.DetectInclusion(detectsInclusion);
  oper.SetFirstOperand(scene);
  oper.SetSecondOperand(moving);
  return result;
}

Collision Checker::RunPass(MultiPassClash& pass, const QORMathTransformation& placement,
                           InterferenceType& type) {
  if (!pass.m_ClashSolver) return NoResult;
  Activate(GetMovingModel(), pass.m_MovingIds, m_MovingAllActive);
  if (OneScene) Activate(GetScene(), pass.m_SceneIds, m_SceneAllActive);
  // The worst result needs the depths and distances of the parts themselves, which hulls cannot
  // give.
  if ((!pass.m_MovingHull && !pass.m_SceneHull) || m_ForceComputeWorst)
    return RunOnOriginal(pass, placement, type);

  Collision result = RunOnHulls(pass, placement, type);
  const bool hullDecides = pass.m_UseHull || m_HullsOnly;
  // No test of the original follows here, so touching hulls are taken for a clash, to be on the
  // strict side.
  if (hullDecides && type == Record::Contact) result.m_type = Clash;
  // Hulls that touch or cross prove nothing about the parts in them, so only these results call
  // for the original geometry. Others are final.
  const bool isOpen = result.m_type == Contact || result.m_type >= Clash;
  if (hullDecides || !isOpen || (m_HullOnlyBranch && HullMore) || IsInterrupted()) return result;

  const SegmentProgress& step = GetSegmentProgress();
  // Threads share a limit on tests that run on the original at the same time. The lock covers only
  // the check and the count, not the run, or the tests would go one by one.
  if (m_ClashOriginalMutex) {
    std::lock_guard lock(*m_ClashOriginalMutex);
    // A thread that finds no room does not wait but takes the hull result. With a limit of 2 and
    // two tests under way, a third thread gets here, and a contact of hulls becomes a clash.
    if (*m_ClashOriginalCount >= m_ClashOriginalLimit) {
      Write("Original clash is not available , Hull result will be used, step ", step.index, "/", step.count,
            " \n");
      if (type != Record::Contact) return result;
      Write("Hull test see CONTACT, we consider it as CLASH => Rejected \n");
      result.m_type = Clash;
      return result;
    }
    Write("Thread[", m_ThreadIndex, "] Start using clash on Original (clash in use will be ",
          ++*m_ClashOriginalCount, "/", m_ClashOriginalLimit, "\n");
  }
  // Gives the place back on leaving the method. It is created after the returns above, which take
  // no place, so each decrement has its increment.
  struct Turn {
    std::atomic<int>* count;
    ~Turn() {
      if (count) --*count;
    }
  } const turn{m_ClashOriginalMutex ? m_ClashOriginalCount : nullptr};
  const double seconds = Seconds([&] { result = RunOnOriginal(pass, placement, type); });
  Write("Thread[", m_ThreadIndex, "]Do Another Test on Original, curcol.m_type=", result.m_type,
        " took : ", 1000 * seconds, turn.count ? "ms step " : " step ", step.index, "/", step.count, " \n",
        result.m_type < Clash ? "\n was usefull\n" : "\n was not usefull\n");
  return result;
}

/// The part is as much deeper in the scene than its model as the model is smaller.
void Checker::MeasurePenetration(const MultiPassClash& pass, const QORMathTransformation& placement,
                                 Collision& collision) {
  // A measure registers with the scene, which clones share, and they share the caller's measure itself.
  static std::mutex measuring;
  const std::lock_guard lock(measuring);
  QORPolySetMeasureBetween own(QORPolySetMeasureBetween::Minimal);
  own.SetMeasureMode(QORIPolySetMeasureBetween::BestCouple);
  QORIPolySetMeasureBetween& measure = m_UserMinDistOper ? *m_UserMinDistOper : own;
  m_Specs->Place(*pass.m_PenetrationModel, placement);
  measure.SetFirstOperand(&GetScene());
  measure.SetSecondOperand(pass.m_PenetrationModel.get());
  double distance = -1;
  bool isMeasured;
  {
    // The block ends the filter's life before Reboot, so that a measure of the caller keeps no
    // pointer to it.
    const PassCoupleFilter filter(measure, pass.m_SceneIds, pass.m_MovingIds);
    int firstId, secondId;
    QORMathPoint first, second;
    isMeasured = SUCCEEDED(measure.Run()) &&
                 SUCCEEDED(measure.GetResultData(distance, firstId, first, secondId, second));
  }
  measure.Reboot();
  if (!isMeasured) return;
  // Clipped before the root is taken, which has no value for a negative number.
  distance = std::max(distance, 0.0);
  if (m_SquaredMinDist) distance = std::sqrt(distance);
  Write(" m_MinDist =", distance, "\n");
  // A refused part is reported with the whole allowance as its depth, and its distance no longer
  // means anything.
  if (collision.m_type >= Clash) {
    collision.m_penetration = pass.m_AllowedPenetration;
    collision.m_distance = -1;
  } else if (pass.m_AllowedPenetration >= distance) {
    collision.m_type = AllowedPenetration;
    // With an allowance of 0.5 and the model 0.2 away from the scene, the part itself is 0.3 deep.
    collision.m_penetration = pass.m_AllowedPenetration - distance;
  } else {
    collision.m_penetration = -1;
  }
}

// Writes at the first step, at a refusal and at the last step. Accepted steps in between stay
// silent.
void Checker::TraceBranch(const Collision& collision) const {
  const SegmentProgress& step = GetSegmentProgress();
  if (step.count == ~0u) return;
  const auto trace = [&](const auto&... pieces) {
    Write("[Thread:", m_ThreadIndex, "] BranchValidation[", step.finishedSegments, "] : ", pieces...);
  };
  const bool rejects = collision.m_type >= Clash;
  if (step.index == 0 && rejects)
    trace("Start/Stop no valid sample on ", step.count, " sample | _nbHull=", m_Statistics);
  else if (step.index == 0)
    trace("Start ", step.index, "/", step.count, "\n");
  else if (rejects || step.index == step.count)
    trace("Stop  ", step.index, "/", step.count,
          rejects ? " FullValid=KO | _nbHull=" : " FullValid=OK | _nbHull=", m_Statistics);
}

Collision Checker::TestConfiguration(const QORPolyPPPosition& configuration, unsigned char measure) {
  // The observers hear of each result, also of those that ran no pass, such as Filtered or
  // Interrupted.
  const Collision result = RunPasses(configuration, measure);
  NotifyTestObservers(configuration, result);
  return result;
}

Collision Checker::RunPasses(const QORPolyPPPosition& configuration, unsigned char measure) {
  if (IsInterrupted()) return Interrupted;
  if (!configuration.IsFinite()) return NoResult;
  const QORMathTransformation placement = m_Specs->Convert(configuration);
  // The cheap refusals come before any pass, and before the statistics callback is told of a
  // start, so each start has its end.
  if (!FilterConfiguration(placement)) return Filtered;
  if (m_Passes.empty() && !m_Specs->m_MultipleClashsCallback) return Free;
  if (m_StatCallBack) m_StatCallBack->StartTestConfig(configuration, m_ThreadIndex);

  // The first gathers the extremes over the passes, the second keeps the result of one pass as a
  // whole.
  Collision overall = Free, worst = Free;
  InterferenceType worstType = Record::ACM;
  for (MultiPassClash& pass : m_Passes) {
    InterferenceType type = Record::None;
    Collision result = RunPass(pass, placement, type);
    if (pass.m_PenetrationModel) {
      if (measure) MeasurePenetration(pass, placement, result);
      // Goes back even if nothing was measured, so the model does not stay at a tested placement.
      m_Specs->PutBack(*pass.m_PenetrationModel);
    }
    Merge(overall, result);
    if (GetGravity(result, type) > GetGravity(worst, worstType)) {
      worst = result;
      worstType = type;
    }
    if (result.m_type >= Clash && !m_ForceComputeWorst) break;
  }

  if (BranchTrace) TraceBranch(overall);
  // Flips after the last step of a segment. With HullMore set, branches thus alternate between
  // hulls alone and hulls followed by the original.
  if (GetSegmentProgress().index == GetSegmentProgress().count) m_HullOnlyBranch = !m_HullOnlyBranch;
  if (m_StatCallBack) m_StatCallBack->EndTestConfig(overall.m_type, configuration, m_ThreadIndex);
  m_Specs->PutBack(GetMovingModel());
  // Comes after EndTestConfig, which is told the merged type, while OnRejectConfig and the caller
  // get the worst result.
  if (m_ForceComputeWorst) overall = worst;
  if (m_StatCallBack && overall.m_type >= Clash)
    m_StatCallBack->OnRejectConfig(overall, configuration, m_ThreadIndex);
  return overall;
}
