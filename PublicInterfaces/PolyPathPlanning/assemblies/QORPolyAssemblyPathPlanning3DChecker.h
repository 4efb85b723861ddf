#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <vector>

#include "QORBVHTreeSet.h"
#include "QORPolyInterfClashContactOper.h"
#include "QORPolyPPConfigurationChecker.h"
#include "QORPolyPPTopologicalSpaceSO3.h"
#include "QORRawColl.h"

class QORIPolySetMeasureBetween;
class QORPolyAssemblyPathPlanning;
namespace Poly::Planning {
struct BodyMotion;
}

/// The checker of an assembly problem: places the moving part and runs the problem's interference passes in
/// their order, first on hulls where a pass has them. Without passes everything is free. The problem makes
/// it; a clone has a problem of its own and shares only the scene.
class QOR_EXPORT QORPolyAssemblyPathPlanning3DChecker : public QORPolyPPConfigurationChecker {
 public:
  /// Hears when the operator of a pass is cloned for another thread, and when an owned one is deleted.
  class QOR_EXPORT ClashSolverPassCloneObserver : public QORPolyRefCounted {
   public:
    virtual void BeforeClone(unsigned /*pass*/, QORPolyInterferenceOper& /*source*/) {}
    virtual void AfterClone(unsigned /*pass*/, QORPolyInterferenceOper& /*clone*/) {}
    virtual void BeforeDelete(unsigned /*pass*/, QORPolyInterferenceOper&) {}
    virtual void AfterDelete(unsigned /*pass*/) {}
  };

  /// One interference run of every test. An empty list of ids stands for all objects.
  struct MultiPassClash {
    QORPolyInterferenceOper* m_ClashSolver = nullptr;
    bool m_OwnsClashSolver = true;
    QORRawCollint m_SceneIds, m_MovingIds, m_MovingHullIds, m_SceneHullIds;
    std::shared_ptr<QORBVHTreeSet> m_PenetrationModel;  ///< the part, shrunk by what it may penetrate
    QORBVHTreeSet *m_MovingHull = nullptr, *m_SceneHull = nullptr;
    bool m_OwnsMovingHull = false;
    bool m_UseHull = false;  ///< what the hulls refuse is refused
    double m_AllowedPenetration = -1;
    double m_ClashPenetration = -1;  ///< what is left of it for reading the records
    std::shared_ptr<QORPolyInterfClashContactOper::AccuracyChooser> m_AccuracyChooser;
    std::shared_ptr<QORBVHTreeSet> m_SceneHullCopy;  ///< holds the scene hull of a clone
    zul::SharedPtr<ClashSolverPassCloneObserver> m_CloneObserver;
  };

  explicit QORPolyAssemblyPathPlanning3DChecker(QORPolyAssemblyPathPlanning& problem);
  /// Makes a checker with the same passes for a copy of the source's problem.
  QORPolyAssemblyPathPlanning3DChecker(const QORPolyAssemblyPathPlanning3DChecker& source,
                                       QORPolyAssemblyPathPlanning& problem);
  QORPolyAssemblyPathPlanning3DChecker(const QORPolyAssemblyPathPlanning3DChecker&) = delete;

  bool IsA(const char* className) const override;
  QORPolyAssemblyPathPlanning3DChecker* CastToAssemblyChecker() override { return this; }
  const QORPolyAssemblyPathPlanning3DChecker* CastToAssemblyChecker() const override { return this; }
  /// Tests one configuration. With `measure`, passes with a penetration model also tell how deep the part is
  /// in the scene.
  Collision TestConfiguration(const QORPolyPPPosition& configuration, unsigned char measure) override;
  /// Looks at all the space that the part sweeps. Objects whose trees hold no triangles are not seen.
  OpenWay FindOpenWay(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
                      const QORPolyPPPosition& b, unsigned nbSteps, bool isLeaving) override;
  /// Returns null if the problem or an operator cannot be cloned.
  zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override;
  virtual zul::SharedPtr<QORPolyAssemblyPathPlanning3DChecker> Clone(
      QORPolyAssemblyPathPlanning& problem) const;
  using QORPolyPPConfigurationChecker::InitCache;
  void InitCache(unsigned count);

  JUVSysJSONValue GetScenario(const QORPolyPPDefinition& definition, const JUVSysJSONValue& solver,
                              const std::string& name) const override;
  void SetWorker(int index, bool hullsOnly) override;
  void SetClashOriginalMutex(std::mutex* mutex, std::atomic<int>* count, int limit) override;
  void SetForceComputeWorst(bool force) override { m_ForceComputeWorst = force; }
  bool GetForceComputeWorst() const { return m_ForceComputeWorst; }
  void SetStatCallBack(zul::SharedPtr<StatCallBack> callback) { m_StatCallBack = std::move(callback); }
  zul::SharedPtr<StatCallBack> GetStatCallBack() const { return m_StatCallBack; }
  /// Measures the distance to penetration models in place of the library's measure. Not owned; may be null.
  void SetUserMinDistOperator(QORIPolySetMeasureBetween* measure, bool squared);
  /// Gives the first operator the scene again.
  void RefreshClash();

  // These return the operator of the first pass and its settings, and -1 if there is none or it has no such
  // setting.
  QORPolyInterferenceOper* GetClashOper() const {
    return m_Passes.empty() ? nullptr : m_Passes[0].m_ClashSolver;
  }
  int GetGranularityLevel() const;
  int GetMaximalNumberOfThreads() const;
  int GetMemoryConsumptionHint() const;
  int IsDetectingInclusion() const;
  int IsPartialGeometricResultsEnabled() const;
  int GetPenetrationVectorDirection() const;
  int IsComputingIntersectionCurves() const;
  int IsComputingPenetrationVectors() const;
  int IsStoppingAtFirstClash() const;
  int IsCheckingWaterTightness() const;
  int IsCheckingInclusionInsideOpenObjects() const;
  int IsComputingContactMeshes() const;
  int IsComputingRefinedContactAreas() const;
  int IsComputingWitnessPoints() const;
  int IsCheckingInterferenceStability() const;

  // These return the problem and its settings.
  QORPolyAssemblyPathPlanning& GetPlanner() const { return *m_Specs; }
  QORBVHTreeSet& GetScene() const;
  QORBVHTreeSet& GetMovingModel() const;
  const QORRawCollint& GetPathPlanLimitedDims() const;
  const QORRawColldouble& GetPathPlanMinLimits() const;
  const QORRawColldouble& GetPathPlanMaxLimits() const;
  double GetPathPlanPenetration() const;
  unsigned GetPathPlanRandomGenSeed() const;
  int GetPathPlanRandomGenType() const;
  QORPolyPPTopologicalSpaceSO3::RotationType GetRotationType() const;
  QORMathTransformation GetRotationAxis() const;
  QORMathTransformation GetTranslationAxis() const;
  /// Returns 1 for a problem in the plane, 2 in the plane with a rotation, 3 in space, and 4 in space with
  /// rotations.
  int GetPathPlanType() const;

  int m_ThreadIndex = -1;  ///< for messages and statistics

 protected:
  ~QORPolyAssemblyPathPlanning3DChecker() override;
  /// Runs the operator as it is set up. `type` receives the gravest kind of record, `ACM` when there is none.
  Collision RunClashOperator(QORPolyInterferenceOper& oper, QORIPolyInterference::InterferenceType& type,
                             double allowedPenetration);

 private:
  friend class QORPolyAssemblyPathPlanning;
  using InterferenceType = QORIPolyInterference::InterferenceType;

  void DeletePasses();
  Collision RunPasses(const QORPolyPPPosition& configuration, unsigned char measure);
  Collision RunPass(MultiPassClash& pass, const QORMathTransformation& placement, InterferenceType& type);
  Collision RunOn(MultiPassClash& pass, const QORRawCollint& sceneIds, const QORRawCollint& movingIds,
                  InterferenceType& type);
  Collision RunOnHulls(MultiPassClash& pass, const QORMathTransformation& placement, InterferenceType& type);
  Collision RunOnOriginal(MultiPassClash& pass, const QORMathTransformation& placement,
                          InterferenceType& type);
  void MeasurePenetration(const MultiPassClash& pass, const QORMathTransformation& placement,
                          Collision& collision);
  void LimitWay(const MultiPassClash& pass, const Poly::Planning::BodyMotion& part, OpenWay& way) const;
  void TraceBranch(const Collision& collision) const;

  QORPolyAssemblyPathPlanning* m_Specs;
  bool m_OwnsSpecs = false;
  int m_NbClashesLaunched = 0;
  std::vector<MultiPassClash> m_Passes;
  bool m_MovingAllActive = false,
       m_SceneAllActive = false;  ///< no object of the set is known to be switched off
  QORIPolySetMeasureBetween* m_UserMinDistOper = nullptr;
  bool m_SquaredMinDist = true;
  zul::SharedPtr<StatCallBack> m_StatCallBack;
  bool m_ForceComputeWorst = false;
  bool m_HullsOnly = false;      ///< as if all passes had `m_UseHull`
  bool m_HullOnlyBranch = true;  ///< changes with every segment
  std::mutex* m_ClashOriginalMutex = nullptr;
  std::atomic<int>* m_ClashOriginalCount = nullptr;
  int m_ClashOriginalLimit = 1;

  /// The number of runs on hulls, of runs on the original geometry, and of those of the latter that accepted.
  struct Statistics {
    int nbHull = 0, nbStd = 0, nbStdValid = 0;
    double hullSeconds = 0, stdSeconds = 0;
    std::ostream& WriteTo(std::ostream& out) const;
    friend std::ostream& operator<<(std::ostream& out, const Statistics& s) { return s.WriteTo(out); }
  } m_Statistics;
  const std::chrono::steady_clock::time_point _created = std::chrono::steady_clock::now();
};
