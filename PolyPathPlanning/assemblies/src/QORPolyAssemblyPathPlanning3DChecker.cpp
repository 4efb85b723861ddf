// The life of the checker and its views; the test itself has a file of its own.
#include "QORPolyAssemblyPathPlanning3DChecker.h"

#include <algorithm>
#include <string_view>

#include "QORGetEnv.h"
#include "QORPolyAssemblyPathPlanning.h"
#include "QORPolyInterfCollisionOper.h"
#include "QORPolyPPReport.h"

using Checker = QORPolyAssemblyPathPlanning3DChecker;
using QORPolyPPReport::Write;

Checker::QORPolyAssemblyPathPlanning3DChecker(QORPolyAssemblyPathPlanning& problem) : m_Specs(&problem) {
  if (QORGetEnv("PPHullMore"))
    Write("[DebugKit] PPHullMore detected more branch will be validated by hull only (if hull exist)!\n");
}

// Builds the checker of a copied problem, whose models must already be in place. The passes are
// copied deeply, since each checker moves and tests its models independently.
Checker::QORPolyAssemblyPathPlanning3DChecker(const Checker& source, QORPolyAssemblyPathPlanning& problem)
    : QORPolyPPConfigurationChecker(source),
      m_Specs(&problem),
      m_UserMinDistOper(source.m_UserMinDistOper),
      m_SquaredMinDist(source.m_SquaredMinDist),
      m_StatCallBack(source.m_StatCallBack) {
  for (const MultiPassClash& original : source.m_Passes) {
    const unsigned index = m_Passes.size();
    // A plain copy at first, which still shares pointers with the source. Those that this checker
    // will delete are replaced below, or they would be deleted twice.
    MultiPassClash pass = original;
    if (pass.m_CloneObserver && original.m_ClashSolver)
      pass.m_CloneObserver->BeforeClone(index, *original.m_ClashSolver);
    pass.m_ClashSolver = original.m_ClashSolver ? original.m_ClashSolver->Clone() : nullptr;
    // Holds even where the source only borrows, because the solver and the hull are new objects
    // here.
    pass.m_OwnsClashSolver = pass.m_OwnsMovingHull = true;
    if (pass.m_PenetrationModel) pass.m_PenetrationModel = pass.m_PenetrationModel->Copy();
    if (pass.m_MovingHull) pass.m_MovingHull = pass.m_MovingHull->Copy().release();
    if (pass.m_SceneHull) {
      // The pass keeps this copy alive through its own member, so the scene hull needs no
      // ownership flag.
      pass.m_SceneHullCopy = pass.m_SceneHull->Copy();
      pass.m_SceneHull = pass.m_SceneHullCopy.get();
    }
    m_Passes.push_back(pass);
    // A solver that could not be cloned leaves its pass in the list with a null pointer. Clone
    // looks for exactly that and then gives up.
    if (!pass.m_ClashSolver) continue;
    // The cloned solver must work on the new problem's models, or two checkers would move the same
    // objects. A penetration model, where there is one, stands in for the moving object.
    pass.m_ClashSolver->SetFirstOperand(&problem.GetScene());
    pass.m_ClashSolver->SetSecondOperand(pass.m_PenetrationModel ? pass.m_PenetrationModel.get()
                                                                 : &problem.GetMovingObject());
    if (pass.m_CloneObserver) pass.m_CloneObserver->AfterClone(index, *pass.m_ClashSolver);
  }
}

Checker::~QORPolyAssemblyPathPlanning3DChecker() {
  // The solvers refer to the scene and the moving object, so they go before the problem that may
  // own these.
  DeletePasses();
  // True in a clone, which holds the copied problem. Deleting that does not come back here, since
  // its reference to this checker was moved out in Clone.
  if (m_OwnsSpecs)
    Write("[LOGTIME:CleanInputForThread] take ", QORPolyPPReport::Seconds([&] { delete m_Specs; }),
          " s |code:delete &m_Specs;\n");
  Write("[QORPolyAssemblyPathPlanning3DChecker] FinalStatsOf threadID[", m_ThreadIndex,
        "]  | nbbranch tested=", GetSegmentProgress().finishedSegments, ": _nbHull=", m_Statistics);
  Write("[QORPolyAssemblyPathPlanning3DChecker] was alive for threadID[", m_ThreadIndex, "] ",
        std::chrono::duration<double>(std::chrono::steady_clock::now() - _created).count(), " s\n");
}

// Deletes what the flags say is owned and simply forgets the rest. The list is empty afterwards,
// so a second call does nothing.
void Checker::DeletePasses() {
  for (unsigned i = 0; i < m_Passes.size(); ++i) {
    MultiPassClash& pass = m_Passes[i];
    if (pass.m_OwnsClashSolver && pass.m_ClashSolver) {
      // The observer sees the solver while it still exists; after the deletion it gets the index
      // alone.
      if (pass.m_CloneObserver) pass.m_CloneObserver->BeforeDelete(i, *pass.m_ClashSolver);
      delete pass.m_ClashSolver;
      if (pass.m_CloneObserver) pass.m_CloneObserver->AfterDelete(i);
    }
    if (pass.m_OwnsMovingHull && pass.m_MovingHull)
      Write("[LOGTIME:CleanHull] take ", QORPolyPPReport::Seconds([&] { delete pass.m_MovingHull; }),
            " s |code:delete i->m_MovingHull;\n");
  }
  m_Passes.clear();
}

std::ostream& Checker::Statistics::WriteTo(std::ostream& out) const {
  return out << nbHull << "(" << hullSeconds << "s ) _nbStd=" << nbStd << "(" << stdSeconds
             << "s ) _nbStdValid=" << nbStdValid << "\n";
}

bool Checker::IsA(const char* className) const {
  // A null name is not compared here but passed on to the base class.
  return (className && std::string_view(className) == "QORPolyAssemblyPathPlanning3DChecker") ||
         QORPolyPPConfigurationChecker::IsA(className);
}

// The copy of the problem has made the clone already. The two change roles: the checker holds the problem.
zul::SharedPtr<QORPolyPPConfigurationChecker> Checker::Clone() const {
  // Copying the problem calls the other Clone with that copy, which is where the new checker comes
  // from.
  std::unique_ptr<QORPolyAssemblyPathPlanning> problem(m_Specs->Clone());
  if (!problem) return {};
  const auto& passes = problem->m_Checker->m_Passes;
  // One missing solver spoils the clone, as it would test less than its source. The copied problem
  // is then deleted with its pointer, and the caller gets an empty result.
  if (std::any_of(passes.begin(), passes.end(), [](const auto& pass) { return !pass.m_ClashSolver; }))
    return {};
  // Moved rather than copied, so that the problem no longer holds the checker. With references
  // both ways neither would ever be released.
  const zul::SharedPtr<Checker> clone = std::move(problem->m_CheckerReference);
  // The raw pointer takes over the ownership from the unique_ptr; the flag below makes the
  // destructor delete it.
  clone->m_Specs = problem.release();
  clone->m_OwnsSpecs = true;
  return clone;
}

zul::SharedPtr<Checker> Checker::Clone(QORPolyAssemblyPathPlanning& problem) const {
  return zul::MakeShared<Checker>(*this, problem);
}

void Checker::InitCache(unsigned count) {
  constexpr unsigned Fewest = 2048;
  // Small requests are raised: 100 becomes 2048, while 5000 stays. Without a space nothing is
  // prepared.
  if (m_Specs->GetSpace()) InitCache(*m_Specs->GetSpace(), std::max(count, Fewest));
}

void Checker::SetWorker(int index, bool hullsOnly) {
  m_ThreadIndex = index;
  m_HullsOnly = hullsOnly;
  // Gives each worker its own random sequence. On fresh clones of a problem with seed 10, worker 0
  // gets 11 and worker 3 gets 14, so none repeats the source. A checker that does not own its
  // problem leaves the generator alone, since that belongs to the caller's problem.
  if (m_OwnsSpecs) m_Specs->ResetRandomGenerator(GetPathPlanRandomGenSeed() + index + 1, 0);
}

void Checker::SetClashOriginalMutex(std::mutex* mutex, std::atomic<int>* count, int limit) {
  // The mutex is kept only together with a counter, so a null count switches both off.
  m_ClashOriginalMutex = count ? mutex : nullptr;
  m_ClashOriginalCount = count;
  m_ClashOriginalLimit = limit;
}

void Checker::SetUserMinDistOperator(QORIPolySetMeasureBetween* measure, bool squared) {
  m_UserMinDistOper = measure;
  // Without a measure the flag falls back to true, whatever was passed.
  m_SquaredMinDist = !measure || squared;
}

void Checker::RefreshClash() {
  // Sets the same scene again as first operand; without an operator nothing happens.
  if (GetClashOper()) GetClashOper()->SetFirstOperand(&GetScene());
}

namespace {

/// A setting of the operator if that is of the kind that has it, else -1.
template <class Kind, class Value>
int View(const QORPolyInterferenceOper* oper, Value (Kind::*get)() const) {
  // The cast also gives null for a null operator, so -1 covers both no operator and one of another
  // kind. Boolean settings come out as 0 or 1.
  const Kind* kind = dynamic_cast<const Kind*>(oper);
  return kind ? static_cast<int>((kind->*get)()) : -1;
}

}  // namespace

int Checker::GetGranularityLevel() const {
  // Belongs to the base of the operators, so -1 here means that there is no operator.
  return View(GetClashOper(), &QORPolyInterferenceOper::GetGranularityLevel);
}
int Checker::GetMaximalNumberOfThreads() const {
  return View(GetClashOper(), &QORPolyInterferenceOper::GetMaximalNumberOfThreads);
}
int Checker::GetMemoryConsumptionHint() const {
  return View(GetClashOper(), &QORPolyInterferenceOper::GetMemoryConsumptionHint);
}
int Checker::IsDetectingInclusion() const {
  return View(GetClashOper(), &QORPolyInterferenceOper::IsDetectingInclusion);
}
int Checker::IsPartialGeometricResultsEnabled() const {
  return View(GetClashOper(), &QORPolyInterferenceOper::IsPartialGeometricResultsEnabled);
}
int Checker::GetPenetrationVectorDirection() const {
  // Known to clash operators alone, so a collision operator gives -1 even though it exists.
  return View(GetClashOper(), &QORPolyInterfClashOper::GetPenetrationVectorDirection);
}
int Checker::IsComputingIntersectionCurves() const {
  return View(GetClashOper(), &QORPolyInterfClashOper::IsComputingIntersectionCurves);
}
int Checker::IsComputingPenetrationVectors() const {
  return View(GetClashOper(), &QORPolyInterfClashOper::IsComputingPenetrationVectors);
}
int Checker::IsStoppingAtFirstClash() const {
  return View(GetClashOper(), &QORPolyInterfClashOper::IsStoppingAtFirstClash);
}
int Checker::IsComputingContactMeshes() const {
  // Needs the contact kind of operator; a plain clash operator gives -1.
  return View(GetClashOper(), &QORPolyInterfClashContactOper::IsComputingContactMeshes);
}
int Checker::IsComputingRefinedContactAreas() const {
  return View(GetClashOper(), &QORPolyInterfClashContactOper::IsComputingRefinedContactAreas);
}
int Checker::IsComputingWitnessPoints() const {
  return View(GetClashOper(), &QORPolyInterfClashContactOper::IsComputingWitnessPoints);
}
int Checker::IsCheckingInterferenceStability() const {
  return View(GetClashOper(), &QORPolyInterfClashContactOper::IsCheckingInterferenceStability);
}
int Checker::IsCheckingWaterTightness() const {
  // Two kinds of operator have this setting. The kind that does not match gives -1, so the larger
  // value is the real one: a clash operator with the setting off gives max(0, -1) = 0. With
  // neither kind the answer is -1.
  return std::max(View(GetClashOper(), &QORPolyInterfClashOper::IsCheckingWaterTightness),
                  View(GetClashOper(), &QORPolyInterfCollisionOper::IsCheckingWaterTightness));
}
int Checker::IsCheckingInclusionInsideOpenObjects() const {
  return std::max(View(GetClashOper(), &QORPolyInterfClashOper::IsCheckingInclusionInsideOpenObjects),
                  View(GetClashOper(), &QORPolyInterfCollisionOper::IsCheckingInclusionInsideOpenObjects));
}

// This and the getters below read from the problem at each call, so later changes to it show at
// once. The problem has to outlive the checker, which a clone ensures by owning it.
QORBVHTreeSet& Checker::GetScene() const { return m_Specs->GetScene(); }
QORBVHTreeSet& Checker::GetMovingModel() const { return m_Specs->GetMovingObject(); }
// Refers to the problem's own list, which SetLimits extends. Entry by entry it matches the minimum
// and maximum lists below.
const QORRawCollint& Checker::GetPathPlanLimitedDims() const { return m_Specs->GetLimitedDimensions(); }
const QORRawColldouble& Checker::GetPathPlanMinLimits() const { return m_Specs->GetMinLimits(); }
const QORRawColldouble& Checker::GetPathPlanMaxLimits() const { return m_Specs->GetMaxLimits(); }
// The value set for the problem as a whole; single passes may have been given another.
double Checker::GetPathPlanPenetration() const { return m_Specs->m_AllowedPenetration; }
unsigned Checker::GetPathPlanRandomGenSeed() const { return m_Specs->GetRandomGenerator().GetSeed(); }
int Checker::GetPathPlanRandomGenType() const { return m_Specs->GetRandomGenerator().GetType(); }
QORPolyPPTopologicalSpaceSO3::RotationType Checker::GetRotationType() const {
  return m_Specs->GetRotationType();
}
QORMathTransformation Checker::GetRotationAxis() const { return m_Specs->GetRotationChange().to; }
QORMathTransformation Checker::GetTranslationAxis() const { return m_Specs->GetTranslationChange().to; }
int Checker::GetPathPlanType() const {
  // The first cast that succeeds decides, so the order counts for a problem that answers to more
  // than one. The value 1 is left for a problem that none of the three fits.
  return m_Specs->CastTo2Dx1() ? 2 : m_Specs->CastTo3D() ? 3 : m_Specs->CastTo6D() ? 4 : 1;
}
