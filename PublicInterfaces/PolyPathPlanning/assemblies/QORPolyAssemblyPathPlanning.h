#pragma once

#include <memory>
#include <vector>

#include "QORPolyAssemblyPathPlanning3DChecker.h"
#include "QORPolyAssemblyPathPlanningCDIST.h"
#include "QORPolyBodyFuzzyOffset.h"
#include "QORPolyPPGuidingPlanner.h"

class QORPolyAssemblyPathPlanning2D;
class QORPolyAssemblyPathPlanning2Dx1;
class QORPolyAssemblyPathPlanning3D;
class QORPolyAssemblyPathPlanning6D;

/// Kept by a problem for its caller; the library does not call it.
class QOR_EXPORT QORPolyAssemblyPathPlanningClashCallback {
 public:
  virtual void OnClashes(const QORPolyInterferenceList& clashes) = 0;

 protected:
  QORPolyAssemblyPathPlanningClashCallback() = default;
  virtual ~QORPolyAssemblyPathPlanningClashCallback() = default;
};

/// A part that has to move through a scene. Make one of the four kinds, give it an interference operator and
/// limits, and hand its checker to a solver. **Without `SetClashSolver` nothing is in the way.** To a
/// `QORPolyInterfClashOper` touching is a clash: a part that fits exactly, and slides along others on its
/// way, needs a `QORPolyInterfClashContactOper`.
///
///     QORPolyInterfClashOper clash;
///     QORPolyAssemblyPathPlanning6D problem(scene, moving, QORPolyPPTopologicalSpaceSO3::Quaternion, 1, {});
///     problem.SetClashSolver(&clash);
///     for (const int axis : {1, 2, 3}) problem.SetLimits(axis, -100, 100);
///     QORPolyPathPlanningSolver solver(problem.GetChecker());
///     solver.SetBidirectionalSolving(QORPolyPathPlanningSolver::TwoTrees);  // for narrow places
///     solver.SetProblemDefinition(
///         zul::MakeShared<QORPolyPPDefinition>(problem.Convert(start), problem.Convert(target)));
///     HRESULT code = solver.RunMT(10000);
///     // A tight slot takes short steps that keep close to the obstacles: the tighter, the shorter.
///     for (int round = 1; round <= 3 && code == S_FALSE; ++round) {
///       solver.SetRRTThread(0, std::thread::hardware_concurrency());
///       solver.SetSteeringDistance(0.3 * solver.GetSteeringDistance());
///       solver.Reset();
///       code = solver.RunMT(10000);
///     }
///     if (code == S_OK) {
///       QORPolyPPPathSmoothing(problem.GetChecker()).RunSmoothing(*solver.GetResultingPath());
///       for (const auto& position : *solver.GetResultingPath()) use(problem.Convert(*position));
///     }
///
/// A part slides out of a tight slot much sooner if the limits are a hundred times as wide as the scene: it
/// hardly turns on its way to a sample that is so far away. Tighter still, name a placement straight out of
/// the slot as an intermediate target, with `SetType(QORPolyPPPosition::IntermediateTarget)` and
/// `QORPolyPPDefinition::AppendIntermediateTarget`. `RunMT` answers S_FALSE there: call it again.
///
/// A placement is the position of the first object of the moving set; the others keep their place beside it.
/// Rotations are about the centre of the part's box. The two sets must outlive the problem and its copies,
/// and the problem every use of its checker. One thread uses a problem at a time.
class QOR_EXPORT QORPolyAssemblyPathPlanning : public QORPolyPPGuidingPlanner {
 public:
  using Checker = QORPolyAssemblyPathPlanning3DChecker;

  ~QORPolyAssemblyPathPlanning() override;
  /// Returns a copy with a moving set and operators of its own, which shares the scene. The caller deletes
  /// it.
  QORPolyAssemblyPathPlanning* Clone() const override { return nullptr; }
  virtual QORPolyAssemblyPathPlanning2D* CastTo2D() { return nullptr; }
  virtual QORPolyAssemblyPathPlanning3D* CastTo3D() { return nullptr; }
  virtual QORPolyAssemblyPathPlanning6D* CastTo6D() { return nullptr; }
  virtual QORPolyAssemblyPathPlanning2Dx1* CastTo2Dx1() { return nullptr; }
  virtual QORPolyPPTopologicalSpaceSO3::RotationType GetRotationType() {
    return QORPolyPPTopologicalSpaceSO3::EulerZYX;
  }

  QORBVHTreeSet& GetScene() const { return *m_Scene; }
  QORBVHTreeSet& GetMovingObject() const { return *m_MovingModel; }
  /// Returns the centre of the part in its own frame.
  const QORMathPoint& GetCenterOfMovingObject() const { return m_CenterOfMovingObject; }
  QORPolyPPConfigurationChecker& GetChecker() const override { return *m_Checker; }
  QORPolyPPConfigurationDistance* GetDistance() const { return m_Distance.get(); }
  QORPolyUniformRandomGenerator& GetRandomGenerator() { return m_RandomGenerator; }
  void ResetRandomGenerator(unsigned seed, QORPolyUniformRandomGenerator::Type type) {
    m_RandomGenerator.Reset(seed, type);
  }

  /// Limits a coordinate, counted from 1. Limits that are refused change nothing.
  HRESULT SetLimits(int coordinate, double low, double high) override;
  // These return the arguments of all calls of `SetLimits` so far.
  virtual const QORRawCollint& GetLimitedDimensions() const { return m_LimitedDimensions; }
  virtual const QORRawColldouble& GetMinLimits() const { return m_MinLimits; }
  virtual const QORRawColldouble& GetMaxLimits() const { return m_MaxLimits; }
  // These return the widest limits that each coordinate has had.
  const QORRawColldouble& GetInfLimits() const { return m_InfLimits; }
  const QORRawColldouble& GetSupLimits() const { return m_SupLimits; }
  /// Returns the translations that keep the centre of the part in the box.
  QORMathBox ConvertToConfigSpace(const QORMathBox& box) const override;
  /// Returns S_OK if the part can take this placement in the problem's space, else S_FALSE, and E_INVALIDARG
  /// for a placement that flattens space.
  HRESULT CheckTransformation(const QORMathTransformation& placement) const;
  std::unique_ptr<QORMathTransformation> GetRandomPosition() const;

  /// Replaces all passes by a single one over all objects. The operator is not owned; null leaves no pass.
  void SetClashSolver(QORPolyInterferenceOper* oper);
  /// Adds a pass over the objects named; an empty list names all. If a penetration above 0 is allowed, the
  /// part is shrunk if there is an offset operator. Else the operator has to compute the depths, and what
  /// lies wholly inside a solid clashes with it.
  void AddClashSolverPass(QORPolyInterferenceOper* oper, const QORRawCollint& sceneIds,
                          const QORRawCollint& movingIds, double allowedPenetration, bool ownsOperator);
  void ClearClashSolverPass();
  /// Sets the penetration of the first pass, and that of later calls of `SetClashSolver`.
  void SetAllowedPenetration(double depth);
  /// Sets the operator that shrinks the part. The problem owns it.
  void SetOffsetOperator(QORPolyBodyFuzzyOffset* offset);
  void SetMultipleClashsCallback(QORPolyAssemblyPathPlanningClashCallback* callback) {
    m_MultipleClashsCallback = callback;
  }

  // Passes are counted from 0. For any other number these operations fail, return null or do nothing.
  int GetNbClashSolverPass() const { return static_cast<int>(m_Checker->m_Passes.size()); }
  void GetClashSolverPass(int index, QORPolyInterferenceOper*& oper, QORRawCollint& sceneIds,
                          QORRawCollint& movingIds, double& allowedPenetration) const;
  void GetClashSolverPassHull(int index, QORBVHTreeSet*& hull, QORRawCollint& hullIds, bool& useHull) const;
  /// Gives a pass hulls, which are tested first. What they accept is accepted; with `useHull`, what they
  /// refuse is refused too. A pass that was given its operator to own also owns this hull.
  HRESULT SetClashSolverPassHull(int index, QORBVHTreeSet* hull, const QORRawCollint& hullIds, bool useHull);
  HRESULT SetClashSolverPassSceneHull(int index, QORBVHTreeSet* hull, const QORRawCollint& hullIds);
  HRESULT SetClashSolverPassCloneObserver(
      int index, const zul::SharedPtr<Checker::ClashSolverPassCloneObserver>& observer);
  QORRawCollint* GetActivatedSceneObjectPass(int index);
  QORRawCollint* GetActivatedMovingObjectPass(int index);
  double* GetPenetrationPass(int index);
  /// Returns how often the checker has run an operator.
  int GetClashesLaunched() const { return m_Checker->m_NbClashesLaunched; }

 protected:
  QORPolyAssemblyPathPlanning(QORBVHTreeSet& scene, QORBVHTreeSet& moving, unsigned seed,
                              QORPolyUniformRandomGenerator::Type type);
  QORPolyAssemblyPathPlanning(const QORPolyAssemblyPathPlanning& other);

  /// Makes the configuration space. With rotations, which may be null, it measures by the part's points.
  void SetSpaces(std::unique_ptr<QORPolyPPTopologicalSpace> translations,
                 std::unique_ptr<QORPolyPPTopologicalSpace> rotations);
  QORMathBox ConvertToPlane(const QORMathBox& box, double offset) const;
  /// Chooses how the pass allows its penetration, and sets the second operand of its operator.
  void SetupPenetrationAlgorithm(QORBVHTreeSet& moving, Checker::MultiPassClash& pass);

 private:
  friend class QORPolyAssemblyPathPlanning3DChecker;
  friend class QORPolyAssemblyPathPlanningCDIST;
  struct MovingObject {
    int id;
    QORMathTransformation initial;  ///< in the world
    QORMathTransformation inPart;   ///< relative to the first object
  };

  Checker::MultiPassClash* FindPass(int index) const;
  /// Moves the moving set, or a model or hulls of it. An object of another number stands for the whole part.
  void Place(QORBVHTreeSet& set, const QORMathTransformation& placement) const;
  void PutBack(QORBVHTreeSet& set) const;
  /// Returns where `Place` puts an object when the part has the identity.
  QORMathTransformation GetPlaceInPart(int id) const;
  void UseContactAccuracy(QORBVHTreeSet& moving, Checker::MultiPassClash& pass);

  std::unique_ptr<QORBVHTreeSet> m_SceneCopy, m_MovingCopy;  ///< what a copy owns
  QORBVHTreeSet *m_Scene, *m_MovingModel;
  std::vector<MovingObject> m_InitialPositions;
  QORMathPoint m_CenterOfMovingObject;
  QORPolyUniformRandomGenerator m_RandomGenerator;
  Checker* m_Checker = nullptr;
  zul::SharedPtr<Checker> m_CheckerReference;  ///< null when the checker owns the problem
  zul::SharedPtr<QORPolyAssemblyPathPlanningCDIST> m_Distance;
  double m_AllowedPenetration = -1;
  QORPolyAssemblyPathPlanningClashCallback* m_MultipleClashsCallback = nullptr;
  QORRawCollint m_LimitedDimensions;
  QORRawColldouble m_MinLimits, m_MaxLimits, m_InfLimits, m_SupLimits;
  std::unique_ptr<QORPolyBodyFuzzyOffset> m_OffsetOperator;
};
