#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "QORPolyInterferenceOper.h"
#include "QORPolyPPConfigurationChecker.h"
#include "QORPolyPPRobotProductInterpolIn3DSpace.h"
#include "QORPolyUniformRandomGenerator.h"

/// Tells whether a robot is free at some joint values: moves its bodies there, and runs interference passes
/// against the scene and then among the bodies. Any record of a pass is a `Clash`.
///
///     const auto checker = zul::MakeShared<QORPolyPPRobotChecker>(robot);
///     checker->SetScene(&scene);
///     checker->AddSceneRobotInterferenceOperator(QORPolyPPRobotChecker::BuildClashPass());
///
/// The step is 10 times the precision factor, which starts at 1. `SetDistanceScale` also replaces the
/// steering distance of 500, by a quarter of the scale.
///
/// Scene and bodies must outlive the checker, and a test leaves the bodies where it put them.
class QOR_EXPORT QORPolyPPRobotChecker : public QORPolyPPConfigurationChecker {
 public:
  using IUserInterpolationOperator = QORPolyPPRobotProductInterpolIn3DSpace::IUserInterpolationOperator;
  using IdPairs = std::vector<std::pair<int, int>>;
  enum PPInterpolation : int { InJointSpace = 0, In3DSpace = 1 };

  /// Restricts the configurations that a planner may use. All threads of a run ask the same object at once.
  class QOR_EXPORT ConfigurationFilter : public QORPolyRefCounted {
   public:
    /// Returns true if the robot may be there.
    virtual bool Filter(const QORPolyPPPosition&) { return true; }
    virtual void ToJson(JUVSysJSONValue& description);
  };
  struct InterferencePassData {
    std::shared_ptr<QORPolyInterferenceOper> Oper;
    IdPairs Pairs;  ///< objects whose interference is ignored, in either order
  };

  explicit QORPolyPPRobotChecker(const zul::SharedPtr<PPRobot>& robot);
  /// Shares the robot and the operators, so the two serve one thread together.
  QORPolyPPRobotChecker(const QORPolyPPRobotChecker&) = default;
  /// Returns a checker with bodies and operators of its own, or null if an operator has no clone.
  zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override;
  bool IsA(const char* className) const override;
  QORPolyPPRobotChecker* CastToRobotChecker() override { return this; }
  const QORPolyPPRobotChecker* CastToRobotChecker() const override { return this; }

  Collision TestConfiguration(const QORPolyPPPosition& configuration, unsigned char) override;
  /// Looks at all the space that the bodies sweep. Bodies that hold no triangles are not seen.
  OpenWay FindOpenWay(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
                      const QORPolyPPPosition& b, unsigned nbSteps, bool isLeaving) override;
  using QORPolyPPConfigurationChecker::TestConfigurations;
  CollisionType TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b,
                                   QORPolyPPPositionPtr& lastValid, bool useDistance) override;
  std::vector<CollisionType> TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                unsigned count) override;
  CollisionType TestConfigurationsCached(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
                                         const QORPolyPPPositionPtr& b, QORPolyPPPositionPtr& lastValid,
                                         bool useDistance) override;
  void SetWorker(int index, bool) override { m_ThreadIndex = index; }
  JUVSysJSONValue GetScenario(const QORPolyPPDefinition& definition, const JUVSysJSONValue& solver,
                              const std::string& name) const override;

  /// This very object is refused from now on; a copy of it is not.
  virtual void AddForcedInvalidConfig(const QORPolyPPPositionPtr& configuration) {
    _forcedInvalid.push_back(configuration);
  }
  virtual void CleanForcedInvalidConfig() { _forcedInvalid.clear(); }
  void SetConfigurationFilter(zul::SharedPtr<ConfigurationFilter> filter) { _filter = std::move(filter); }
  zul::SharedPtr<ConfigurationFilter> GetConfigurationFilter() const { return _filter; }

  void SetScene(QORBVHTreeSet* scene) { _Scene = scene; }
  QORBVHTreeSet* GetScene() const { return _Scene; }
  const zul::SharedPtr<PPRobot>& GetRobot() const { return _Robot; }
  QORBVHTreeSet* GetMovingModel() const { return _Robot ? _Robot->GetBodyReps() : nullptr; }
  /// Returns the space, which draws from a generator that ends with the checker.
  const zul::SharedPtr<QORPolyPPRobotProductInterpolIn3DSpace>& GetConfigSpace() const { return _space; }
  void SetInterpolationMode(PPInterpolation mode, zul::SharedPtr<IUserInterpolationOperator> user = {});
  PPInterpolation GetInterpolationMode() const { return _mode; }
  zul::SharedPtr<IUserInterpolationOperator> GetInterpolationOperator() const { return _user; }
  /// Returns the configuration with these values, or null unless there is one for each joint.
  QORPolyPPPositionPtr Convert(const std::vector<double>& values) const;
  std::vector<double> Convert(const QORPolyPPPosition& configuration) const {
    return configuration.toVector();
  }

  /// These make a pass that refuses bodies that cross or touch, and one that refuses them when they are
  /// closer than a distance.
  static InterferencePassData BuildClashPass();
  static InterferencePassData BuildClearancePass(double clearance);
  // These return the number of the pass among those of its kind, counted from 0.
  int AddSceneRobotInterferenceOperator(const InterferencePassData& pass);
  int AddSelfInterferenceOperator(const InterferencePassData& pass);
  int AddSelfInterferenceOperator(std::shared_ptr<QORPolyInterferenceOper> oper, const IdPairs& pairs) {
    return AddSelfInterferenceOperator({std::move(oper), pairs});
  }
  std::vector<InterferencePassData> GetSceneRobotInterferenceOperator() const {
    return {_scenePasses.begin(), _scenePasses.end()};
  }
  std::vector<InterferencePassData> GetSelfInterferenceOperator() const {
    return {_selfPasses.begin(), _selfPasses.end()};
  }

  /// Returns the pairs that the operator finds as the objects stand now. Without a second set, it looks
  /// within the first.
  static IdPairs BuildCollisionFilterFromCurrentClash(QORPolyInterferenceOper& oper, QORBVHTreeSet* first,
                                                      QORBVHTreeSet* second);
  static IdPairs BuildCollisionFilterFromCurrentClash(QORPolyInterferenceOper& oper,
                                                      const QORPolyPPRobotChecker& checker) {
    return BuildCollisionFilterFromCurrentClash(oper, checker.GetMovingModel(), nullptr);
  }
  /// Returns the two bodies of every joint.
  static IdPairs BuildCollisionFilterFromJoint(const PPRobotPlannerModel& model);

  int m_ThreadIndex = -1;  ///< for messages

 protected:
  ~QORPolyPPRobotChecker() override;
  CollisionType RunClashOperator(QORPolyInterferenceOper& oper, QORBVHTreeSet& scene, QORBVHTreeSet& robot,
                                 QORIPolyInterfInputCoupleFilter* filter);
  CollisionType RunSelfClashOperator(QORPolyInterferenceOper& oper, QORBVHTreeSet& robot,
                                     QORIPolyInterfInputCoupleFilter& filter);

 private:
  struct InterferencePass : InterferencePassData {
    explicit InterferencePass(const InterferencePassData& data);
    std::shared_ptr<QORIPolyInterfInputCoupleFilter> Filter;
  };
  struct Statistics {
    std::int64_t nbRuns = 0;
    double clashTime = 0, updateTime = 0;  ///< in milliseconds
  };

  CollisionType RunPasses(const QORPolyPPPosition& configuration);
  CollisionType Run(QORPolyInterferenceOper& oper, QORBVHTreeSet& first, QORBVHTreeSet* second,
                    QORIPolyInterfInputCoupleFilter* filter);
  class Way;
  void TraceSegment(const Statistics& before, bool cached) const;
  void DumpInput(const std::string& prefix) const;

  zul::SharedPtr<ConfigurationFilter> _filter;
  std::vector<InterferencePass> _selfPasses, _scenePasses;
  std::vector<QORPolyPPPositionPtr> _forcedInvalid;
  std::shared_ptr<QORBVHTreeSet> _ownBodies;  ///< of a clone
  zul::SharedPtr<PPRobot> _Robot;
  std::shared_ptr<QORPolyUniformRandomGenerator> _generator =
      std::make_shared<QORPolyUniformRandomGenerator>();
  zul::SharedPtr<QORPolyPPRobotProductInterpolIn3DSpace> _space;
  QORBVHTreeSet* _Scene = nullptr;
  Statistics _statistics;
  PPInterpolation _mode = InJointSpace;
  zul::SharedPtr<IUserInterpolationOperator> _user;
};
