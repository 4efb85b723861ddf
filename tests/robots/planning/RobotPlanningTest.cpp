/*
 * Checks robot collision testing, planning, path smoothing, tool targets, sweeping and machine
 * paths on a small crane whose collisions can be worked out by hand. The fixture builds the
 * kinematic chain first, then the bodies and the scene, and last the checker that refers to all of
 * them. Tests turn joint values, given as height and angle, into positions with the checker's
 * `Convert`, and hand these to the checker or to a solver, smoother or modifier built on it. Many
 * expected answers come from `Depth`, which works without the checker, or from numbers chosen
 * around the quarter turn. One test needs no crane: it measures the motion of randomly branching
 * robots against the bounds told for them.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <nlohmann/json.hpp>
#include <sstream>

#include "Bodies.h"
#include "Measures.h"
#include "PPCNCPathModifier.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyPPPathSmoothing.h"
#include "QORPolyPPRobotConfigurationDistance.h"
#include "QORPolyPPRobotPlanningServices.h"
#include "QORPolyPPTargetDefinitionRobotTool.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORZULOutput.h"
#include "RandomCases.h"
#include "Soup.h"

namespace {

using Checker = QORPolyPPRobotChecker;
using Joint = PPRobotJointModel;
using Values = std::vector<double>;

/// A carriage slides along z (joint 0) and turns an arm about z (joint 1). At the end of the arm, 100 from
/// the axis, is a cube of size 10; another one stands in its way at a quarter turn.
struct Crane : testing::Test {
  // Answers inverse kinematics in closed form, so that tests with targets depend on no numeric
  // solver. The using-declaration keeps the base's other overloads visible, which the overrides
  // here would otherwise hide.
  struct Robot : PPRobot {
    using PPRobot::ComputeDofByInverseKinematic;
    using PPRobot::PPRobot;
    // The height of the target's origin is the slide, and its direction seen from the axis is the
    // turn: an origin at (0, 100, 4) gives {4, pi / 2}. The directions of the target's axes are
    // not looked at, and `atan2` stays between -pi and pi, well within the limits of the joint.
    PPIKResult_st ComputeDofByInverseKinematic(const QORMathAxis& target, const PPRobotNodeModel&,
                                               int) override {
      return {0, {target.GetOrigin().z, std::atan2(target.GetOrigin().y, target.GetOrigin().x)}};
    }
    // Here the turn comes from the first direction of the target's axis and not from its point.
    // Only the first target counts. An empty list throws at `at(0)`, before the unchecked access
    // in the next line is reached.
    PPIKResult_st ComputeDofByInverseKinematic(const std::vector<PPIKBodyTarget_st>& targets) override {
      const QORMathVector ahead = targets.at(0).axis.GetFirstDirection();
      return {0, {targets[0].point.z, std::atan2(ahead.y, ahead.x)}};
    }
    // The copy shares the kinematic model but works on the set of bodies that it is given.
    zul::SharedPtr<PPRobot> Clone(QORBVHTreeSet* set) const override {
      return zul::MakeShared<Robot>(GetRobotModel(), set);
    }
  };

  Crane() {
    QORZULOutput::SetOut(nullptr);
    auto node = zul::MakeShared<PPRobotNodeModel>();
    model->SetRoot(node);
    // `node` moves on to the new child at the end of each round, so the second joint hangs on the
    // carriage and not on the root. After the loop it is the arm, which therefore gets the
    // attached frame.
    for (const Joint::DofMovement movement : {Joint::Translation, Joint::Rotation}) {
      const auto joint = zul::MakeShared<Joint>();
      // The first direction of the frame is z, the one along which the carriage slides and about
      // which the arm turns. As the frame is the same in parent and child, both bodies coincide
      // while the joint is at 0.
      const QORMathAxis upwards({}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0});
      joint->SetFrameInParent(upwards);
      joint->SetFrameInChild(upwards);
      joint->SetMovement(movement);
      // The turn may go beyond a full one to either side (7 > 2 pi), because some tests go all the
      // way round or take the long way to a place.
      joint->SetDofLimits(movement == Joint::Rotation ? -7 : -30, movement == Joint::Rotation ? 7 : 30);
      joint->SetChildBody(zul::MakeShared<PPRobotNodeModel>());
      joint->GetChildBody()->SetBodyId(node->GetBodyId() + 1);
      node->AddJoint(joint);
      node = joint->GetChildBody();
    }
    // This is frame 0 of body 2, in the middle of the cube. The tool targets further down ask for
    // it by these two numbers.
    node->AddAttachedFrames({{100, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}});
    bodies.AddPolyBody(2, *test::MakeBody(test::Box({95, -5, -5}, {105, 5, 5})));
    cell.AddPolyBody(9, *test::MakeBody(test::Box({-5, 80, -5}, {5, 120, 5})));
    checker = zul::MakeShared<Checker>(zul::MakeShared<Robot>(model, &bodies));
    checker->SetScene(&cell);
    checker->SetPrecisionDistanceFactor(0.2);
    checker->AddSceneRobotInterferenceOperator(Checker::BuildClashPass());
  }
  /// Above 0 where the cubes overlap: the nearest corner has to pass the obstacle's side.
  static double Depth(const QORPolyPPPosition& q) {
    // The corner nearest to the obstacle is at (95, 5) on the arm, so its x after turning is 95c -
    // 5s, and the obstacle's side is at x = 5. At height 0 and angle 1.3 that x is about 20.6,
    // which gives -15.6: free. At a quarter turn both terms are 10. Contact begins near 1.466, and
    // the absolute cosine mirrors this for the other side. With a negative sine the arm points
    // away from the obstacle.
    const double c = std::abs(std::cos(q[1])), s = std::sin(q[1]);
    return s < 0 ? -1 : std::min(10 - std::abs(q[0]), 5 - (95 * c - 5 * s));
  }
  QORPolyPPPath Path(const std::vector<Values>& rows) const {
    QORPolyPPPath path;
    for (const Values& row : rows) path.Append(checker->Convert(row));
    return path;
  }
  // Back to plain numbers, so that whole paths can be compared by value instead of by the pointers
  // they hold.
  static std::vector<Values> Rows(const QORPolyPPPath& path) {
    std::vector<Values> rows;
    for (const auto& position : path) rows.push_back(position->toVector());
    return rows;
  }

  zul::SharedPtr<PPRobotPlannerModel> model = zul::MakeShared<PPRobotPlannerModel>();
  // Robot and scene are passed on by address. Members are destroyed in reverse order, so the
  // checker has to stay declared after these sets.
  QORPolyBodyBVHTreeSet bodies, cell;
  zul::SharedPtr<Checker> checker;
};

TEST_F(Crane, CheckerAndCloneKnowTheObstacleAndTheFilter) {
  struct NotTooHigh : Checker::ConfigurationFilter {
    // True means that the configuration is allowed; the checker reports `Filtered` where this is
    // false.
    bool Filter(const QORPolyPPPosition& q) override { return q[0] < 12; }
    // The base class adds its member to the object that is already there. Called before the
    // assignment, its "class" would be overwritten.
    void ToJson(JUVSysJSONValue& description) override {
      JUVSysJSONObject members;
      members.Push({"limit", 12});
      description = members;
      ConfigurationFilter::ToJson(description);
    }
  };
  JUVSysJSONValue description, member;
  zul::MakeShared<NotTooHigh>()->ToJson(description);
  EXPECT_TRUE(description.GetMember("limit", member) && description.GetMember("class", member));
  checker->SetConfigurationFilter(zul::MakeShared<NotTooHigh>());
  // Cloned after the filter is set, since the clone has to give the same answers, `Filtered`
  // included.
  const auto clone = checker->Clone();
  // The odd start keeps the heights away from the limits at 10 and 12, where rounding would
  // decide: 8.9 can still meet the obstacle, 10.9 passes above it, and 12.9 is filtered. Heights
  // above 12 clear the obstacle anyway, so that answer can come from the filter alone.
  for (double height = -13.1; height < 15; height += 2)
    for (double angle = 1.3; angle < 1.9; angle += 0.03) {
      const auto q = checker->Convert({height, angle});
      const auto expected = height > 12 ? Checker::Filtered : Depth(*q) > 0 ? Checker::Clash : Checker::Free;
      ASSERT_EQ(checker->TestConfiguration(*q, false).m_type, expected) << height << ' ' << angle;
      ASSERT_EQ(clone->TestConfiguration(*q, false).m_type, expected);
    }
  // The steps are lengths, also where the caller does not ask for the distance between bodies.
  const auto from = checker->Convert({0, 0}), past = checker->Convert({0, 2.6});
  // Both ends are free (`Depth` is about -74 at angle 2.6), so a clash in this list can only come
  // from a step between them.
  const auto types = checker->TestConfigurations(*from, *past, 0u);
  EXPECT_TRUE(std::count(types.begin(), types.end(), Checker::Clash));
  // A full turn ends where it began.
  EXPECT_EQ(checker->TestConfigurations(*checker->Convert({0, 0}), *checker->Convert({0, QOR2PI})),
            Checker::Clash);
}

TEST_F(Crane, RulesOfADerivedCheckerCountBetweenConfigurations) {
  // Forbids the angles between -1.1 and -0.9, where the crane itself meets nothing. The way from 0
  // to -2 has free ends and crosses this zone, so it clashes only if the steps in between go
  // through the override.
  struct NotAhead : Checker {
    explicit NotAhead(const Checker& other) : Checker(other) {}
    Collision TestConfiguration(const QORPolyPPPosition& q, unsigned char measure) override {
      return std::abs(q[1] + 1) < 0.1 ? Collision(Clash) : Checker::TestConfiguration(q, measure);
    }
  };
  const auto own = zul::MakeShared<NotAhead>(*checker);
  const auto from = checker->Convert({0, 0}), to = checker->Convert({0, -2});
  EXPECT_LT(checker->TestConfigurations(*from, *to), Checker::Clash);
  EXPECT_EQ(own->TestConfigurations(*from, *to), Checker::Clash);
  // It inherits a `Clone` that knows nothing of the rule, so no thread may use that.
  EXPECT_EQ(QORPolyPPPathSmoothing(*own).ActivateMultiThreading(1), S_FALSE);
  QORPolyPathPlanningSolver solver(*own);
  ASSERT_EQ(solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(from, to)), S_OK);
  EXPECT_EQ(solver.RunMT(1), E_FAIL);
}

TEST_F(Crane, SingleConfigurationsCanBeForbidden) {
  // Equal values in two separate objects: the ban holds for the object that was added and not for
  // its values, so `same` stays free. That is why the way below is given `home` itself as its end.
  const auto home = checker->Convert({0, 0}), same = checker->Convert({0, 0});
  checker->AddForcedInvalidConfig(home);
  EXPECT_EQ(checker->TestConfiguration(*home, false).m_type, Checker::Clash);
  EXPECT_EQ(checker->TestConfiguration(*same, false).m_type, Checker::Free);
  // What lies before it on a way is reached, and it is not.
  QORPolyPPPositionPtr last;
  EXPECT_EQ(checker->TestConfigurations(*checker->Convert({0, -1}), home, last, true), Checker::Clash);
  // The last free position is a step before `home`. Less than 0.1 in angle means that the middle
  // of the cube is less than 10 away from where it would arrive.
  EXPECT_TRUE(last && last != home && (*last)[1] > -0.1);
  checker->CleanForcedInvalidConfig();
  EXPECT_EQ(checker->TestConfiguration(*home, false).m_type, Checker::Free);
}

TEST_F(Crane, PairsThatClashNowCanBeLeftOut) {
  // The answer is not needed. The call brings the bodies to the quarter turn, and the filter below
  // is built from where they are at that moment.
  checker->TestConfiguration(*checker->Convert({0, QORPI / 2}), false);
  const auto pass = Checker::BuildClashPass();
  EXPECT_EQ(Checker::BuildCollisionFilterFromCurrentClash(*pass.Oper, &cell, &bodies),
            (Checker::IdPairs{{9, 2}}));
  // Asked through the checker, the pairs within the robot are meant. The arm still stands in the
  // obstacle, but that pair belongs to the scene and does not show up here.
  EXPECT_TRUE(Checker::BuildCollisionFilterFromCurrentClash(*pass.Oper, *checker).empty());
}

TEST_F(Crane, SelfPassesLeaveOutTheirPairs) {
  // The carriage gets a box that overlaps the cube at angle 0, from x = 95 to 100. Bodies 1 and 2
  // are joined, so the first pass leaves this pair out and the home position stays free.
  bodies.AddPolyBody(1, *test::MakeBody(test::Box({90, -1, -1}, {100, 1, 1})));
  const auto home = checker->Convert({0, 0});
  auto pass = Checker::BuildClashPass();
  pass.Pairs = Checker::BuildCollisionFilterFromJoint(*model);
  EXPECT_EQ(pass.Pairs, (Checker::IdPairs{{0, 1}, {1, 2}}));
  checker->AddSelfInterferenceOperator(pass);
  EXPECT_EQ(checker->TestConfiguration(*home, false).m_type, Checker::Free);
  // The pass goes through JSON and back before it is used, so the two answers below also show that
  // its clearance survives being written.
  const std::shared_ptr<QORPolyInterferenceOper> read(QORPolyPPRobotServices::FromJson(
      QORPolyPPRobotServices::ToJson(*Checker::BuildClearancePass(20).Oper)));
  EXPECT_EQ(checker->AddSelfInterferenceOperator(read, {}), 1);
  // This pass leaves out no pair and asks for a clearance of 20 between cube and carriage box. At
  // -0.2 the nearest corner of the cube is about 13 below the box, at -0.4 about 31.
  EXPECT_EQ(checker->TestConfiguration(*checker->Convert({0, -0.2}), false).m_type, Checker::Clash);
  EXPECT_EQ(checker->TestConfiguration(*checker->Convert({0, -0.4}), false).m_type, Checker::Free);
}

TEST_F(Crane, NothingIsTooThinToBeInTheWay) {
  const double far = 200;
  QORPolyBodyBVHTreeSet sheets;
  // One triangle in the plane x = 0. Its slanted edge is at y = 100 for height 0, so it cuts right
  // through the cube at a quarter turn.
  sheets.AddPolyBody(9,
                     *test::MakeBody(test::Soup{{{0, 0, -far}, {0, far, -far}, {0, far, far}}, {{0, 1, 2}}}));
  checker->SetScene(&sheets);
  checker->SetPrecisionDistanceFactor(10);  // the cube at the end is a tenth as large
  // True for a free way. The lambda reads the member `checker` at each call, so it goes on working
  // after the checker is replaced further down.
  const auto test = [&](const Values& a, const Values& b) {
    return checker->TestConfigurations(*checker->Convert(a), *checker->Convert(b)) < Checker::Clash;
  };
  // Both ends are free, but barely: the cube is about 1.7 in front of the sheet at 1.5 and about
  // 1.6 behind it at 1.64. Testing the two ends alone would miss the sheet.
  EXPECT_FALSE(test({0, 1.5}, {0, 1.64}));
  EXPECT_TRUE(test({0, 1.5}, {0, -4.5}));  // the other way round
  // The sheet is reached again at pi / 2 - 2 pi, about -4.71. A turn down to -4.5 stops before
  // that, and one to -4.8 has passed through.
  EXPECT_FALSE(test({0, 1.5}, {0, -4.8}));

  // A thin plate that the carriage bears, through which the arm cannot turn.
  checker->SetScene(nullptr);
  // The plate slides along with the carriage and does not turn. It reaches 200 up and down, so the
  // change of height in the calls below cannot lead the arm around it.
  bodies.AddPolyBody(1, *test::MakeBody(test::Box({-0.01, 50, -far}, {0.01, 150, far})));
  checker->AddSelfInterferenceOperator(Checker::BuildClashPass());
  EXPECT_FALSE(test({0, 1.5}, {0, 1.64}));
  EXPECT_FALSE(test({-25, 1.5}, {25, 1.64}));
  EXPECT_TRUE(test({-25, 1.5}, {25, -4.5}));

  // The same plate on a second arm, which turns about the same axis.
  const auto second = zul::MakeShared<Joint>();
  second->SetMovement(Joint::Rotation);
  second->SetFrameInParent(QORMathAxis({}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}));
  second->SetFrameInChild(second->GetFrameInParent());
  second->SetChildBody(zul::MakeShared<PPRobotNodeModel>());
  second->GetChildBody()->SetBodyId(3);
  // The second arm hangs on the root, beside the carriage, so it does not slide. Positions have
  // three values from here on, which is why a new checker is made for the extended model.
  model->GetRoot()->AddJoint(second);
  model->SetJointDofState({});
  bodies.RemoveTree(1);
  bodies.AddPolyBody(3, *test::MakeBody(test::Box({-0.01, 50, -far}, {0.01, 150, far})));
  checker = zul::MakeShared<Checker>(zul::MakeShared<Robot>(model, &bodies));
  checker->SetPrecisionDistanceFactor(10);
  checker->AddSelfInterferenceOperator(Checker::BuildClashPass());
  EXPECT_FALSE(test({0, 1.5, 0}, {0, 1.64, 0}));
  // Only the angle between the arms counts. Turning the plate by -0.14 is the same passage as
  // turning the first arm from 1.5 to 1.64. In the next two calls both arms turn by the same
  // amount, so they keep their distance.
  EXPECT_FALSE(test({0, 1.5, 0}, {0, 1.5, -0.14}));
  EXPECT_TRUE(test({0, 1.3, 0}, {0, 1.6, 0.3}));
  EXPECT_TRUE(test({-25, 1.5, 0}, {25, 4.5, 3}));
}

// As seen from each body of a robot that branches at random.
TEST(RobotDistance, NoPointGetsFartherThanTold) {
  // A fixed seed, so that a failure comes back with the same robots.
  test::Random random(1);
  const auto draw = [&] { return test::Uniform(random, -3, 3); };
  const auto makeFrame = [&] {
    const QORMathVector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const int first = test::UniformInt(random, 0, 2);
    const double x = draw(), y = draw(), z = draw();
    // Taking the three axes in cyclic order keeps every frame right-handed, for example y, z, x
    // when `first` is 1.
    return QORMathAxis({x, y, z}, axes[first], axes[(first + 1) % 3], axes[(first + 2) % 3]);
  };
  for (int i = 0; i < test::Cases(100); ++i) {
    const int nbBodies = test::UniformInt(random, 2, 7);
    const auto model = zul::MakeShared<PPRobotPlannerModel>();
    std::vector<zul::SharedPtr<PPRobotNodeModel>> nodes;
    QORPolyBodyBVHTreeSet bodies;
    for (int id = 0; id < nbBodies; ++id) {
      nodes.push_back(zul::MakeShared<PPRobotNodeModel>());
      nodes[id]->SetBodyId(id);
      bodies.AddPolyBody(id, *test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1})));
      if (id == 0) continue;
      const auto joint = zul::MakeShared<Joint>();
      joint->SetMovement(test::UniformInt(random, 0, 3) ? Joint::Rotation : Joint::Translation);
      joint->SetDofLimits(0, 0);  // A way may lead out of them.
      joint->SetFrameInParent(makeFrame());
      joint->SetFrameInChild(makeFrame());
      joint->SetChildBody(nodes[id]);
      // The parent is drawn from the bodies that already exist, so the result is a tree: no
      // cycles, and each body is reached from body 0.
      nodes[test::UniformInt(random, 0, id - 1)]->AddJoint(joint);
    }
    model->SetRoot(nodes[0]);
    const auto robot = zul::MakeShared<PPRobot>(model, &bodies);
    const auto checker = zul::MakeShared<Checker>(robot);
    // One value for each joint, and each body except the root has exactly one joint above it.
    Values from(nbBodies - 1), to(nbBodies - 1);
    std::ranges::generate(from, draw);
    std::ranges::generate(to, draw);

    const QORPolyPPRobotConfigurationDistance distance(robot);
    for (int base = 0; base < nbBodies; ++base) {
      const auto travels = distance.GetTravels(*checker->Convert(from), *checker->Convert(to), base);
      for (int part = 0; part < nbBodies; ++part) {
        constexpr int NbSteps = 64;
        std::vector<QORMathPoint> way;
        for (int step = 0; step <= NbSteps; ++step) {
          Values values;
          for (size_t k = 0; k < from.size(); ++k)
            values.push_back(std::lerp(from[k], to[k], double(step) / NbSteps));
          const auto places = robot->ComputePartTransfo(values);
          QORMathTransformation toBase;
          places[base].ComputeInverse(toBase);
          // The corner (1, 1, 1) is the point of the unit cube farthest from the body's origin.
          // Its place is expressed in the frame of `base`, so motion that both bodies share
          // cancels out, and for `part == base` it stands still.
          way.push_back(toBase * places[part] * QORMathPoint(1, 1, 1));
        }
        double length = 0;
        for (int step = 1; step <= NbSteps; ++step) {
          // Chords are no longer than the curve they cut short, so this sum cannot exceed the true
          // length and a correct bound has to hold for it.
          length += way[step].DistanceTo(way[step - 1]);
          // The sag is measured against the point that a straight, even motion would have reached
          // at the same step, not against the nearest point of the chord.
          const QORMathPoint onChord = way[0] + double(step) / NbSteps * (way.back() - way[0]);
          EXPECT_LE(way[step].DistanceTo(onChord), travels[part].sag + 1e-9);
        }
        EXPECT_LE(length, travels[part].length + 1e-9);
      }
    }
  }
}

TEST_F(Crane, ReachesAToolTarget) {
  // Where the attached frame is after a turn by 3 at height 1: its first direction points away
  // from the axis, the second along the turn.
  const QORMathAxis frame({100 * std::cos(3), 100 * std::sin(3), 1}, {std::cos(3), std::sin(3), 0},
                          {-std::sin(3), std::cos(3), 0}, {0, 0, 1});
  const auto target = zul::MakeShared<QORPolyPPTargetDefinitionRobotTool>(frame, checker->GetRobot(),
                                                                          model->GetNodeById(2), 0);
  const auto start = checker->Convert({0, 0});
  EXPECT_TRUE(target->IsValidTarget(*start, *target->GetValidTargetFrom(*start).at(0), nullptr));
  EXPECT_FALSE(target->IsValidTarget(*start, *start, nullptr));
  // The origin is where the tool stands at the start, but the axes are a quarter turn further. The
  // start therefore fits only while directions are ignored.
  QORPolyPPTargetDefinitionRobotTool turned(QORMathAxis({100, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, 0, 1}),
                                            checker->GetRobot(), model->GetNodeById(2), 0);
  for (const bool positionOnly : {false, true}) {
    turned.SetModePositionOnly(positionOnly);
    EXPECT_EQ(turned.IsValidTarget(*start, *start, nullptr), positionOnly);
  }
  // Rounding must not part a target from the configuration that it proposes itself.
  for (double angle = 0.01; angle < 3; angle += 0.03) {
    const double c = std::cos(angle), s = std::sin(angle);
    QORPolyPPTargetDefinitionRobotTool other(
        QORMathAxis({100 * c, 100 * s, 1.1}, {c, s, 0}, {-s, c, 0}, {0, 0, 1}), checker->GetRobot(),
        model->GetNodeById(2), 0);
    EXPECT_TRUE(other.IsValidTarget(*start, *other.GetValidTargetFrom(*start).at(0), nullptr)) << angle;
  }
  QORPolyPathPlanningSolver solver(*checker);
  solver.SetRRTThread(1, 1);
  solver.SetBidirectionalSolving(solver.TwoTrees);
  solver.SetProblemDefinition(
      zul::MakeShared<QORPolyPPDefinition>(start, zul::SharedPtr<QORPolyPPTargetDefinitionBase>(target)));
  JUVSysJSONValue planner, member;
  EXPECT_TRUE(solver.ToJson("x").GetMember("RobotPlanner", planner) && planner.GetMember("Node", member));
  ASSERT_EQ(solver.RunMT(120000), S_OK);
  // The straight turn from 0 to 3 would run into the obstacle. The way found is sampled finely and
  // judged by `Depth`, so a mistake in the checker cannot hide itself.
  for (const auto& q : checker->InterpolatePath(*solver.GetResultingPath(), true)) ASSERT_LT(Depth(*q), 0);
}

TEST_F(Crane, NoTargetIsInsideAnObstacle) {
  struct Poses : QORPolyPPTargetDefinitionBase {
    std::vector<QORPolyPPPositionPtr> all;
    bool IsValidTarget(const QORPolyPPPosition&, const QORPolyPPPosition&,
                       QORPolyPPConfigurationChecker*) override {
      return false;
    }
    std::vector<QORPolyPPPositionPtr> GetValidTargetFrom(const QORPolyPPPosition&) override { return all; }
  };
  const auto poses = zul::MakeShared<Poses>();
  const auto start = checker->Convert({0, 0}), inside = checker->Convert({0, QORPI / 2}),
             free = checker->Convert({0, 3});
  QORPolyPathPlanningSolver solver(*checker);
  const auto aimAt = [&](const zul::SharedPtr<QORPolyPPTargetDefinitionBase>& target) {
    return solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(start, target));
  };
  // Of several poses the first free one counts. A single one is the caller's own choice.
  poses->all = {inside, free, start};
  EXPECT_EQ(aimAt(poses), S_OK);
  // `inside` is passed over and `free` is taken, although `start` is in the list too: the order of
  // the poses decides.
  EXPECT_EQ(solver.GetProblemDefinition()->GetTarget(), free);
  poses->all = {inside, inside};
  EXPECT_EQ(aimAt(poses), E_FAIL);
  poses->all = {inside};
  EXPECT_EQ(aimAt(poses), S_OK);
  // The two targets differ only in their origins. The one at (0, 100, 0) puts the cube into the
  // obstacle, the other is well past it, so the same call has to fail once and succeed once.
  for (const double angle : {QORPI / 2, 3.0}) {
    const QORMathAxis frame({100 * std::cos(angle), 100 * std::sin(angle), 0}, {1, 0, 0}, {0, 1, 0},
                            {0, 0, 1});
    EXPECT_EQ(aimAt(zul::MakeShared<QORPolyPPTargetDefinitionRobotTool>(frame, checker->GetRobot(),
                                                                        model->GetNodeById(2), 0)),
              angle == 3.0 ? S_OK : E_FAIL);
  }
}

TEST_F(Crane, SweepsItsWay) {
  QORPolyPPPath path;
  // Rises to 30 before most of the turn and comes down after it, which leads over the obstacle.
  for (const auto& q : {std::pair(0.0, 0.0), {30.0, 0.2}, {30.0, 2.8}, {0.0, 3.0}})
    path.Append(checker->Convert({q.first, q.second}));
  const auto swept = QORPolyPPRobotServices::Sweep(path, *checker, {}, true);
  ASSERT_TRUE(swept);
  const test::Soup surface = test::ToSoup(*swept);
  EXPECT_FALSE(QORPolyPPRobotServices::Sweep(path, *checker, {}, false));
  int step = 0;
  for (const auto& q : checker->InterpolatePath(path, true)) {
    // Every 32nd position is enough, as each one costs 24 searches through the whole surface.
    if (step++ % 32) continue;
    for (const double x : {-4.9, 4.9})
      for (const double y : {-4.9, 4.9})
        for (const double z : {-4.9, 4.9}) {
          const double c = std::cos((*q)[1]), s = std::sin((*q)[1]);
          // A point just inside a corner of the cube (4.9 of 5), turned and lifted as the crane
          // does it. It lies within the swept volume, so a ray from it has to meet the surface.
          // The rays are about 1000 long, far beyond the reach of the arm.
          const QORMathPoint inCube((100 + x) * c - y * s, (100 + x) * s + y * c, (*q)[0] + z);
          // The triangles need not close, but no way leads out between them.
          for (const QORMathVector out : {QORMathVector(1e3, 17, 29), {-31, 1e3, 13}, {23, -19, -1e3}})
            ASSERT_FALSE(
                test::MeetingPairs({{inCube, inCube + out, inCube + out * 1.001}, {{0, 1, 2}}}, surface)
                    .empty())
                << inCube.x << ' ' << inCube.y;
        }
  }
}

TEST_F(Crane, GoesTheWayThatTheCallerOrTheKinematicsSay) {
  struct OverTheTop : Checker::IUserInterpolationOperator {
    QORPolyPPPositionPtr last;
    QORPolyPPPositionPtr Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                     double t) override {
      // The height climbs to 30 halfway and returns to 0, while the angle runs evenly. Between 0
      // and 3 the cube is in line with the obstacle for t from about 0.49 to 0.56, where the
      // height is above 26.
      last = a.GetSpace().CreatePosition({60 * std::min(t, 1 - t), (1 - t) * a[1] + t * b[1]}, false);
      return last;
    }
  };
  const auto a = checker->Convert({0, 0}), b = checker->Convert({0, 3});
  EXPECT_EQ(checker->TestConfigurations(*a, *b), Checker::Clash);
  const auto overTheTop = zul::MakeShared<OverTheTop>();
  checker->SetInterpolationMode(Checker::In3DSpace, overTheTop);
  const QORPolyPPPositionPtr top = checker->GetConfigSpace()->Interpolate(*a, *b, 1u)[0];
  EXPECT_EQ((*top)[0], 30);
  EXPECT_NE(top, overTheTop->last);  // which stays the operator's own
  const auto clone = checker->Clone();
  for (QORPolyPPConfigurationChecker* each : {static_cast<QORPolyPPConfigurationChecker*>(checker.get()),
                                              static_cast<QORPolyPPConfigurationChecker*>(clone.get())}) {
    QORPolyPPPositionPtr last;
    EXPECT_EQ(each->TestConfigurations(*a, b, last, true), Checker::Free);
    EXPECT_EQ(last, b);
    EXPECT_EQ(each->TestConfigurationsCached(*checker->GetConfigSpace(), *a, b, last, true), Checker::Free);
    EXPECT_EQ(last, b);
    for (const auto type : each->TestConfigurations(*a, *b, 0u)) ASSERT_EQ(type, Checker::Free);
  }
  for (const bool parallel : {false, true}) {
    // The detour in the middle can go only because the direct way now leads over the top. With the
    // ordinary way it would have to stay.
    QORPolyPPPath path = Path({{0, 0}, {20, 1.5}, {0, 3}});
    QORPolyPPPathSmoothing smoothing(*checker);
    if (parallel) smoothing.ActivateMultiThreading(2);
    EXPECT_EQ(smoothing.RunRemoveOnlyStep(&path), S_OK);
    EXPECT_EQ(path.Size(), 2) << parallel;
  }
  // Two positions in between lie at t = 1/3 and 2/3. The first has height 60 / 3 = 20 and angle 1.
  EXPECT_EQ(checker->GetConfigSpace()->Interpolate(*a, *b, 2)[0]->toVector(), (Values{20, 1}));

  // An operator may ask the space for the ordinary way.
  struct Ordinary : Checker::IUserInterpolationOperator {
    QORPolyPPPositionPtr Interpolate(const QORPolyPPPosition& from, const QORPolyPPPosition& to,
                                     double t) override {
      // This asks the very space that calls the operator. It has to get the even way in the
      // joints, and not the operator again, which would recurse without end.
      return from.GetSpace().Interpolate(from, to, t);
    }
  };
  checker->SetInterpolationMode(Checker::In3DSpace, zul::MakeShared<Ordinary>());
  EXPECT_EQ(checker->TestConfigurations(*a, *b), Checker::Clash);

  // Most of a turn in the joint is a short one the other way for the body.
  checker->SetInterpolationMode(Checker::In3DSpace);
  // 1 - 2 pi puts the arm in the same place as angle 1. Halfway, the body is therefore at angle
  // 0.5, whereas the list of positions below stays even in the joints and passes 0.5 - pi.
  const auto far = checker->Convert({10, 1 - QOR2PI});
  const Values middle = checker->GetConfigSpace()->Interpolate(*a, *far, 0.5)->toVector();
  EXPECT_NEAR(middle[0], 5, 1e-12);
  EXPECT_NEAR(middle[1], 0.5, 1e-12);
  EXPECT_EQ(checker->GetConfigSpace()->Interpolate(*a, *far, 1)[0]->toVector(), (Values{5, 0.5 - QORPI}));
}

TEST_F(Crane, NearestNodesEqualBruteForce) {
  const QORPolyPPCartesianProduct& space = *checker->GetConfigSpace();
  std::vector<QORPolyPPPositionPtr> all{space.GetRandomPosition()};
  const auto tree = QORPolyPPRRT::Create();
  tree->Initialize(all[0]);
  for (int i = 0; i < 300; ++i) {
    const auto next = space.GetRandomPosition();
    double least = HUGE_VAL;
    for (const auto& known : all) least = std::min(least, space.Distance(*next, *known, true));
    QORPolyPPRRTNode* nearest;
    ASSERT_EQ(tree->GetNearestNeighbor(next.get(), nearest), S_OK);
    // Compares distances and not nodes, because two nodes may be equally near. The new position
    // joins the tree only afterwards, or it would find itself at distance 0.
    ASSERT_EQ(space.Distance(*next, *nearest->GetConfiguration(), true), least);
    tree->AddConfiguration(all.emplace_back(next), tree->GetRoot());
  }
}

// Written once in a process, so each time in one of its own.
TEST_F(Crane, ScenariosAndInputsAreWrittenOnRequest) {
  // In this style the child process starts the program afresh, so nothing that an earlier test has
  // written counts there.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const std::string prefix = testing::TempDir() + "crane_scenario";
  setenv("QORPPSaveScenario", prefix.c_str(), 1);
  setenv("QORPolyPPRobotCheckerDebugInput", "dumped.", 1);
  // Expectations that fail in the child are unknown to the parent, so the exit code carries them
  // over.
  EXPECT_EXIT(
      {
        std::ostringstream output;
        QORZULOutput::SetOut(&output);
        QORPolyPathPlanningSolver solver(*checker);
        for (int problem = 0; problem < 2; ++problem) {
          // Each problem is run twice, the first in single steps and the second with threads.
          // Running again must not write again, so two files are expected and no third.
          solver.SetProblemDefinition(
              zul::MakeShared<QORPolyPPDefinition>(checker->Convert({0, 0}), checker->Convert({0, 3})));
          for (int run = 0; run < 2; ++run) problem ? solver.RunMT(1) : solver.RunStep();
        }
        solver.Stop();
        QORZULOutput::SetOut(nullptr);
        const std::string text = output.str();
        EXPECT_NE(text.find("[Debug] Save Scenario into : " + prefix + ".000.json\n"), std::string::npos);
        EXPECT_NE(text.find("\"RobotPlanner\""), std::string::npos);
        EXPECT_EQ(text.find("\"RobotPlanner\""), text.rfind("\"RobotPlanner\""));
        std::exit(HasFailure());
      },
      testing::ExitedWithCode(0), "");
  // Later tests share this process and would otherwise write files as well.
  unsetenv("QORPPSaveScenario");
  unsetenv("QORPolyPPRobotCheckerDebugInput");
  for (const char* number : {".000.json", ".1.json"}) {
    const std::string name = prefix + number;
    std::ifstream file(name);
    ASSERT_TRUE(file) << name;
    EXPECT_EQ(nlohmann::json::parse(file)["RobotPlanner"]["JointDofTarget"], (Values{0, 3}));
    std::remove(name.c_str());
  }
  EXPECT_FALSE(std::ifstream(prefix + ".2.json"));
}

TEST_F(Crane, MachinePathsMoveOneGroupAtATime) {
  PPCNCPathModifier modifier(checker);
  const auto slideThenTurn = PPCNCPathModifier::TranslationThenRotate(*checker->GetRobot(), true, true);
  // Sliding first leads to {0, 0} and then through the obstacle at height 0. Turning first stays
  // at height 25 until the angle is 3, and only then comes down.
  const std::vector<Values> rows{{25, 0}, {0, 3}}, turnFirst{{25, 0}, {25, 3}, {0, 3}};
  QORPolyPPPath path = Path(rows);
  modifier.SetDecompositionDofGroup({slideThenTurn, {{1}}});  // the one collides, the other does not arrive
  EXPECT_EQ(modifier.Decompose(path), S_FALSE);
  EXPECT_EQ(Rows(path), rows);
  modifier.SetDecompositionDofGroup(PPCNCPathModifier::GetPermutations(slideThenTurn));
  EXPECT_EQ(modifier.Decompose(path), S_OK);
  EXPECT_EQ(Rows(path), turnFirst);

  path = Path({{0, 0}, {20, 1}, {20, 2}, {0, 3}});
  EXPECT_EQ(modifier.ConcentrateRotation(path), S_OK);
  // The whole turn is gathered at height 20, and both slides keep their angle: 0 on the way up, 3
  // on the way down.
  EXPECT_EQ(Rows(path), (std::vector<Values>{{0, 0}, {20, 0}, {20, 3}, {20, 3}, {0, 3}}));
  path = Path({{20, 0}, {21, 6}, {22, 0}});
  modifier.RemoveUseLessDofMovement(path, 0);
  modifier.MinimizeRotationAngles(path);
  // The last angle was 0 and follows the middle one instead: 6 - 2 pi, about -0.28, is the same
  // place as 6 but a much shorter turn from the start.
  EXPECT_EQ(path[2]->toVector(), (Values{22, 6 - QOR2PI}));
}

}  // namespace
