/*
 * Checks robot models, trees of bodies linked by joints, against placements worked out separately
 * with plain matrix products. RandomRobot builds a model and, alongside it, the expected placement
 * of each body; tests compare these with what PPRobot computes, also after the root has changed.
 * Others cover JSON, Denavit-Hartenberg chains, visitors, damaged documents, very long or circular
 * chains, limits and bounding volume samples. Joint values follow the model's joint order and not
 * the body numbers, so the part list is needed to link the two. Several calls print messages,
 * which are captured and in places compared.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <sstream>

#include "JUVSysJSON.h"
#include "QORBVHTreeSet.h"
#include "QORMathConstants.h"
#include "QORMathStreamJSONServices.h"
#include "QORPolyAABB.h"
#include "QORPolyBoundingSphere.h"
#include "QORPolyOBB.h"
#include "QORPolyPPDevanitHartenberg.h"
#include "QORPolyPPRobotServices.h"
#include "QORPolyPPTopologicalSpace1Dof.h"
#include "QORPolyUniformRandomGenerator.h"
#include "RandomCases.h"

using namespace QORPolyPPRobotServices;
using Converter = DevanitHartenbergPPRobotModelConverter;

namespace {

/// Four by four matrices, so that the expected placements come from plain products.
using Matrix = std::array<std::array<double, 4>, 4>;
constexpr Matrix Identity{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};

// The sums need c to start at zero, hence the empty braces. Vectors are columns, so a * b applies
// b first and then a.
Matrix operator*(const Matrix& a, const Matrix& b) {
  Matrix c{};
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 4; ++j)
      for (int k = 0; k < 4; ++k) c[i][j] += a[i][k] * b[k][j];
  return c;
}

// Taking the other two axes in cyclic order gives a right-handed turn about each axis: for axis 2,
// i is 0 and j is 1, so a quarter turn takes x to y.
Matrix Turn(int axis, double angle) {
  Matrix m = Identity;
  const int i = (axis + 1) % 3, j = (axis + 2) % 3;
  m[i][i] = m[j][j] = std::cos(angle);
  m[j][i] = std::sin(angle), m[i][j] = -m[j][i];
  return m;
}

Matrix Move(int axis, double length) {
  Matrix m = Identity;
  m[axis][3] = length;
  return m;
}

/// Of a rigid motion.
Matrix Inverse(const Matrix& m) {
  Matrix inverse = Identity;
  // The rotation is transposed, and the shift becomes minus the transposed rotation times the old
  // shift, summed over j from the 0 that Identity holds there. This is an inverse only while the 3
  // by 3 part is a pure rotation.
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) inverse[i][j] = m[j][i], inverse[i][3] -= m[j][i] * m[j][3];
  return inverse;
}

// Columns 0 to 2 become the directions of the frame and column 3 its origin.
QORMathAxis FrameOf(const Matrix& m) {
  const auto column = [&](int j) { return QORMathVector(m[0][j], m[1][j], m[2][j]); };
  return {QORMathPoint() + column(3), column(0), column(1), column(2)};
}

// GetCoef counts from 1, the vector from 0. A failed ASSERT leaves only this function, so the
// calling test goes on.
void ExpectNear(const QORMathTransformation& got, const Matrix& expected) {
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) ASSERT_NEAR(got.GetMatrix().GetCoef(i + 1, j + 1), expected[i][j], 1e-9);
    ASSERT_NEAR(got.GetVector()[i], expected[i][3], 1e-8);
  }
}

Matrix RandomMotion(test::Random& random) {
  Matrix m = Identity;
  for (int axis = 0; axis < 3; ++axis)
    m = m * Turn(axis, test::Uniform(random, -3, 3)) * Move(axis, test::Uniform(random, -5, 5));
  return m;
}

// A random tree of bodies 0 to size - 1 with body 0 as the root, and next to it the placements it
// should have. A size of 1 gives a lone root without joints or values.
struct RandomRobot {
  zul::SharedPtr<PPRobotPlannerModel> model = zul::MakeShared<PPRobotPlannerModel>();
  // One per joint, rigid ones included, in the model's joint order.
  std::vector<double> values;
  std::vector<Matrix> expected;  ///< of each body, in the order of its making and of its number
  std::vector<zul::SharedPtr<PPRobotNodeModel>> nodes;

  explicit RandomRobot(test::Random& random, int size) {
    std::vector<Matrix> inParent, inChild;
    std::vector<int> parents;
    for (int id = 0; id < size; ++id) {
      nodes.push_back(zul::MakeShared<PPRobotNodeModel>());
      nodes.back()->SetBodyId(id);
      nodes.back()->AddAttachedFrames(FrameOf(RandomMotion(random)));
      // The parent has a smaller number, which rules out circles and means that its placement is
      // known when the last loop reaches the child.
      parents.push_back(id ? test::UniformInt(random, 0, id - 1) : -1);
      inParent.push_back(RandomMotion(random)), inChild.push_back(RandomMotion(random));
      if (id == 0) continue;
      const auto joint = zul::MakeShared<PPRobotJointModel>();
      joint->SetFrameInParent(FrameOf(inParent[id]));
      joint->SetFrameInChild(FrameOf(inChild[id]));
      // Cycles through the movements: 0 is rigid, 1 turns about the first direction of the frame,
      // 2 slides along it.
      joint->SetMovement(static_cast<PPRobotJointModel::DofMovement>(id % 3));
      // Values are drawn from -3 to 3, so those of joints 1 and 2, limited to [-1, 2] and [-2, 3],
      // can fall outside. This gives both valid and invalid states to compare.
      joint->SetDofLimits(-id, id + 1);
      joint->SetChildBody(nodes[id]);
      nodes[parents[id]]->AddJoint(joint);
    }
    model->SetRoot(nodes[0]);
    model->SetRootPosition(FrameOf(inParent[0]));
    // Joints are numbered depth first, which is the order of the parts without the root.
    std::vector<double> byId(size);
    for (double& value : byId) value = test::Uniform(random, -3, 3);
    // The list starts with the root, which has no joint, so the copy starts at 1. If 1 and 2 hang
    // from 0, and 3 from 1, the list is 0, 1, 3, 2 and values holds those of bodies 1, 3, 2.
    const auto parts = model->GetRobotPartIdList();
    for (size_t i = 1; i < parts.size(); ++i) values.push_back(byId[parts[i]]);
    model->SetJointDofState(values);
    for (int id = 0; id < size; ++id) {
      const Matrix value = id % 3 == 0 ? Identity : id % 3 == 1 ? Turn(0, byId[id]) : Move(0, byId[id]);
      // Read from the right: from the child into its joint frame, through the joint's movement,
      // into the parent, then to where the parent stands. At value 0 the two frames of the joint
      // coincide.
      expected.push_back(id ? expected[parents[id]] * inParent[id] * value * Inverse(inChild[id])
                            : inParent[0]);
    }
  }
};

TEST(Robot, PlacementsAreTheProductsOfTheJoints) {
  test::Random random(1);
  for (int i = 0; i < test::Cases(500); ++i) {
    const RandomRobot made(random, test::UniformInt(random, 1, 12));
    const PPRobot robot(made.model);
    ASSERT_EQ(robot.GetNbDof(), static_cast<int>(made.values.size()));
    const auto placements = robot.ComputePartTransfo(made.values);
    ASSERT_EQ(placements.size(), made.expected.size());
    for (size_t id = 0; id < made.expected.size(); ++id)
      ExpectNear(*robot.GetTranfoOfPart(static_cast<int>(id), placements), made.expected[id]);
    ASSERT_FALSE(robot.GetTranfoOfPart(99, placements));
    std::vector<double> wrong = made.values;
    wrong.push_back(0);
    // One value too many gives no placements, and even huge tolerances do not make such a state
    // valid.
    ASSERT_TRUE(robot.ComputePartTransfo(wrong).empty());
    ASSERT_FALSE(robot.IsValidState(wrong, 1e9, 1e9).valid);
    // Without values, only a robot of a single body gets placements.
    ASSERT_TRUE(robot.ComputePartTransfo({}).empty() == (made.values.size() > 0));
  }
}

TEST(Robot, FramesAreReachedFromTheJointThatCarriesTheirBody) {
  test::Random random(2);
  const RandomRobot made(random, 12);
  EXPECT_FALSE(made.model->GetParentNodeOfId(0));
  for (int id = 1; id < 12; ++id) {
    const auto joint = made.model->GetJointByChildId(id);
    const auto& siblings = made.model->GetParentNodeOfId(id)->GetJoints();
    EXPECT_EQ(std::ranges::count(siblings, joint), 1);
    const QORMathAxis frame = FrameOf(RandomMotion(random)), &carried = joint->GetFrameInChild();
    // The result carries the frame that the joint holds in the child onto the given frame.
    const auto way = GetRelativeTransfoFromParentJoint(*made.model, *made.nodes[id], frame);
    EXPECT_NEAR((way * carried.GetOrigin()).DistanceTo(frame.GetOrigin()), 0, 1e-9);
    EXPECT_NEAR((way * carried.GetSecondDirection() - frame.GetSecondDirection()).Norm(), 0, 1e-9);
  }
}

TEST(Robot, VisitorsDecideWhereTheyGo) {
  test::Random random(6);
  // Refusing a body skips all that hangs from it, while refusing a joint ends the whole walk. Walk
  // spells out this rule as the reference for VisitFrom, including the return value, which is
  // false only when a joint ended the walk.
  struct Visitor : PPRobotPlannerModel::Visitor {
    int closedBody, lastJoint;
    std::vector<int> seen;  // bodies, and joints as the negative number of their child
    bool visit(PPRobotJointModel& joint) override {
      seen.push_back(-joint.GetChildBody()->GetBodyId());
      return -seen.back() != lastJoint;
    }
    bool visit(PPRobotNodeModel& node) override {
      seen.push_back(node.GetBodyId());
      return seen.back() != closedBody;
    }
    bool Walk(PPRobotNodeModel& node) {
      if (!visit(node)) return true;
      for (const auto& joint : node.GetJoints())
        if (!visit(*joint) || !Walk(*joint->GetChildBody())) return false;
      return true;
    }
  };
  for (int i = 0; i < test::Cases(200); ++i) {
    const RandomRobot made(random, 12);
    Visitor visitor;
    // Joints lead to bodies 1 to 11, so a lastJoint of 12 to 20 stops nothing. If closedBody is 0,
    // only the root is seen.
    visitor.closedBody = test::UniformInt(random, 0, 11), visitor.lastJoint = test::UniformInt(random, 1, 20);
    // Copied before the walk, so that both share the choices and start with nothing seen.
    Visitor expected = visitor;
    ASSERT_EQ(PPRobotPlannerModel::VisitFrom(visitor, made.nodes[0]), expected.Walk(*made.nodes[0]));
    ASSERT_EQ(visitor.seen, expected.seen);
  }
}

TEST(Robot, DenavitHartenbergValuesGiveTheSamePlacements) {
  test::Random random(2);
  for (int i = 0; i < test::Cases(500); ++i) {
    std::vector<DevanitHartenbergParam> chain(test::UniformInt(random, 0, 8));
    // The angles stay within 3 radians of 0, short of a half turn, so they can be compared
    // directly when they are read back.
    for (auto& p : chain)
      p = {test::Uniform(random, -3, 3), test::Uniform(random, 0, 5), test::Uniform(random, -3, 3),
           test::Uniform(random, -5, 5),
           static_cast<PPRobotJointModel::DofMovement>(test::UniformInt(random, 0, 2))};
    const auto model = zul::MakeShared<PPRobotPlannerModel>();
    // The root gets number 10, so the body behind joint k is 11 + k.
    model->SetRoot(Converter::BuildRobotModel(chain, 10));
    std::vector<double> values;
    for (size_t k = 0; k < chain.size(); ++k) values.push_back(test::Uniform(random, -3, 3));
    const PPRobot robot(model);
    const auto placements = robot.ComputePartTransfo(values);

    // A joint turns about, or slides along, the z of its frame as it stands at 0.
    Matrix frame = Identity, placement = Identity;
    for (size_t k = 0; k < chain.size(); ++k) {
      const auto& p = chain[k];
      // Gathers the chain at rest; the joint values never enter frame.
      frame = frame * Turn(2, p.theta) * Move(2, p.D) * Move(0, p.R) * Turn(0, p.alpha);
      const Matrix value = p.movement == PPRobotJointModel::Rotation      ? Turn(2, values[k])
                           : p.movement == PPRobotJointModel::Translation ? Move(2, values[k])
                                                                          : Identity;
      // Going into the frame at rest, moving there and coming back leaves a body where it was if
      // the value is 0, so with all values 0 each placement is the identity. The movements of
      // earlier joints come in through the placement on the left.
      placement = placement * frame * value * Inverse(frame);
      ExpectNear(*robot.GetTranfoOfPart(11 + static_cast<int>(k), placements), placement);
    }

    Converter::DevanitHartenbergNode read;
    // The call returns the joints that do not fit such values, so an empty result means that the
    // whole chain was read.
    ASSERT_TRUE(Converter::FromRobotModel(read, model->GetRoot()).empty());
    const auto* level = &read.children;
    for (const auto& p : chain) {
      ASSERT_EQ(level->size(), 1u);
      const auto& got = level->front().parameters;
      ASSERT_NEAR(got.R, p.R, 1e-8);
      ASSERT_NEAR(got.D, p.D, 1e-8);
      ASSERT_NEAR(got.alpha, p.alpha, 1e-8);
      ASSERT_NEAR(got.theta, p.theta, 1e-8);
      ASSERT_EQ(got.movement, p.movement);
      level = &level->front().children;
    }
  }
  // A tree is numbered depth first; a joint beside the x of the one before has no such values.
  const DevanitHartenbergParam step{0, 1, 0, 0, PPRobotJointModel::Rotation};
  // The number runs on through both calls: the root is 1, the tree below it takes 2, 3 and 4, and
  // the branch added to the same root gets 5.
  int id = 1;
  const auto root = Converter::BuildRobotModel({step, {{step, {}}, {step, {}}}}, id);
  EXPECT_EQ(Converter::BuildRobotModel({step, {}}, id, root), root);
  ASSERT_EQ(root->GetJoints().size(), 2u);
  EXPECT_EQ(root->GetJoints()[1]->GetChildBody()->GetBodyId(), 5);
  // The origin moves to (1, 1, 0), whose distance from the z axis, 1.41421, is the R in the
  // message below. The joint is reported, yet still read as a child.
  root->GetJoints()[1]->SetFrameInParent({{1, 1, 0}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}});
  Converter::DevanitHartenbergNode read;
  testing::internal::CaptureStdout();
  EXPECT_EQ(Converter::FromRobotModel(read, root), std::vector{root->GetJoints()[1]});
  EXPECT_EQ(testing::internal::GetCapturedStdout().find(
                "Joint 5 is not compatible with dhparameter!\nDH alpha:0 theta:0 R:1.41421 D:0 Movement:1\n"),
            0u);
  ASSERT_EQ(read.children.size(), 2u);
  EXPECT_EQ(read.children[0].children.size(), 2u);
}

TEST(Robot, HangsFromAnotherBodyWithTheSameShape) {
  test::Random random(3);
  for (int i = 0; i < test::Cases(300); ++i) {
    const RandomRobot made(random, test::UniformInt(random, 1, 10));
    const int newRoot = test::UniformInt(random, 0, static_cast<int>(made.nodes.size()) - 1);
    JointSet reversed;
    JointMap oldToNew, newToOld;
    const auto model = zul::MakeShared<PPRobotPlannerModel>();
    model->SetRoot(ChangeRoot(*made.model, newRoot, reversed, oldToNew, newToOld));
    // With the new root placed where its body stood, the expected placements hold unchanged for
    // the new tree.
    model->SetRootPosition(FrameOf(made.expected[newRoot]));
    const PPRobot robot(model);
    std::vector<double> values(made.values.size());
    const auto oldDofs = PPRobot(made.model).GetJointToDofMapping();
    for (const auto& [dof, joint] : robot.GetDofToJointMapping()) {
      if (!joint) continue;
      ASSERT_EQ(oldToNew.at(newToOld.at(joint)), joint);
      // A reversed joint has its parent and child swapped, so the same pose needs the opposite
      // value.
      values[dof] = made.values[oldDofs.at(newToOld.at(joint).get())] * (reversed.count(joint) ? -1 : 1);
    }
    const auto placements = robot.ComputePartTransfo(values);
    ASSERT_EQ(placements.size(), made.expected.size());
    for (size_t id = 0; id < made.expected.size(); ++id)
      ExpectNear(*robot.GetTranfoOfPart(static_cast<int>(id), placements), made.expected[id]);
    // Within its limits the one exactly when the other is.
    testing::internal::CaptureStdout();
    // This needs the limits of a reversed joint to be mirrored too: 1.5 within [-1, 2] becomes
    // -1.5, which is valid only within [-2, 1].
    ASSERT_EQ(robot.IsValidState(values, 0, 0).valid,
              PPRobot(made.model).IsValidState(made.values, 0, 0).valid);
    testing::internal::GetCapturedStdout();
    ASSERT_EQ(ChangeRoot(*made.model, 99, reversed, oldToNew, newToOld), nullptr);
  }
}

std::string Text(const JUVSysJSONValue& document) {
  QORUnicodeString text;
  document.Stringify(text, true, "");
  return text.ToString();
}

TEST(Robot, IsWrittenAndReadBackEqual) {
  test::Random random(4);
  for (int i = 0; i < test::Cases(200); ++i) {
    const RandomRobot made(random, test::UniformInt(random, 1, 12));
    const std::string text = Text(ToJson(*made.model));
    JUVSysJSONValue document;
    ASSERT_EQ(JUVSysJSON().Load(document, text), S_OK);
    const auto read = zul::MakeShared<PPRobotPlannerModel>();
    ASSERT_TRUE(FromJson(document, *read));
    ASSERT_EQ(Text(ToJson(*read)), text);
    // The state is taken from the model just read, so the joint values have to travel in the
    // document as well.
    const auto placements = PPRobot(read).ComputePartTransfo(read->GetJointDofState());
    const auto before = PPRobot(made.model).ComputePartTransfo(made.values);
    ASSERT_TRUE(placements == before);  // to the last bit
    JUVSysJSONValue problem, planner;
    // The document of a whole robot keeps the model under a member of its own, which must read
    // back like the model alone.
    ASSERT_EQ(JUVSysJSON().Load(problem, Text(ToJson(PPRobot(made.model), "arm"))), S_OK);
    ASSERT_TRUE(problem.GetMember("RobotPlanner", planner) && FromJson(planner, *read));
    ASSERT_EQ(Text(ToJson(*read)), text);
    // The copied model gets a root cloned by way of a joint that carries it. The pointer differs
    // but the text is the same, so the clone took in the whole tree.
    const auto clone = zul::MakeShared<PPRobotPlannerModel>(*made.model);
    const auto carrier = zul::MakeShared<PPRobotJointModel>();
    carrier->SetChildBody(made.model->GetRoot());
    clone->SetRoot(carrier->Clone()->GetChildBody());
    ASSERT_NE(clone->GetRoot(), made.model->GetRoot());
    ASSERT_EQ(Text(ToJson(*clone)), text);

    // Damaged, it is read or refused; refused, the model stays.
    std::string damaged = text;
    // Two random places get characters that matter in JSON; the index 0 to 10 covers all eleven of
    // them. The damage may be harmless, so both outcomes are allowed, and only after a refusal
    // must read still give the old text.
    for (int k = 0; k < 2; ++k)
      damaged[test::UniformInt(random, 0, static_cast<int>(text.size()) - 1)] =
          "{}[],:\"0-e."[test::UniformInt(random, 0, 10)];
    testing::internal::CaptureStdout();
    const bool loaded = SUCCEEDED(JUVSysJSON().Load(document, damaged)) && FromJson(document, *read);
    testing::internal::GetCapturedStdout();
    if (!loaded) {
      ASSERT_EQ(Text(ToJson(*read)), text);
    }
  }
}

TEST(Robot, BrokenDocumentsFailWithAMessage) {
  const std::string leaf = R"({"Body":{"id":7}})";
  const auto joint = [&](const std::string& members) {
    return R"({"Node":{"Body":{"id":1},"Joints":[{)" + members + "}]}}";
  };
  PPRobotPlannerModel model;
  const auto load = [&](const std::string& text) {
    JUVSysJSONValue document;
    EXPECT_EQ(JUVSysJSON().Load(document, text), S_OK) << text;
    return FromJson(document, model);
  };
  // Loaded first so that the model holds something, bodies 1 and 7, which each refused document
  // below has to leave in place.
  EXPECT_TRUE(load(joint(R"("Node":)" + leaf)));
  EXPECT_EQ(model.GetRobotPartIdList(), (std::vector{1, 7}));
  // These lack a node, a body, a number or the child of a joint, or have limits that are a single
  // number, in falling order or a word.
  for (const std::string& text :
       {std::string("{}"), std::string("[]"), std::string(R"({"Node":{}})"),
        std::string(R"({"Node":{"Body":{}}})"), joint(""), joint(R"("Node":{})"),
        joint(R"("DofLimits":[0.5],"Node":)" + leaf), joint(R"("DofLimits":[2,1],"Node":)" + leaf),
        joint(R"("DofLimits":"wide","Node":)" + leaf)}) {
    testing::internal::CaptureStdout();
    EXPECT_FALSE(load(text)) << text;
    EXPECT_EQ(testing::internal::GetCapturedStdout().find("[Error] "), 0u) << text;
    EXPECT_EQ(model.GetRobotPartIdList(), (std::vector{1, 7}));
  }
  // What is no frame leaves the present one.
  for (const std::string frame :
       {"{}", R"({"Origin":[1,0,0],"First":[1,0,0],"Second":[1,0,0],"Third":[0,0,1]})"}) {
    testing::internal::CaptureStdout();
    // A bad frame only causes a warning. In the second one First and Second are the same
    // direction, and the frame is dropped whole: the origin stays at 0 although the document names
    // (1, 0, 0).
    EXPECT_TRUE(load(joint(R"("FrameInParent":)" + frame + R"(,"Node":)" + leaf)));
    EXPECT_EQ(testing::internal::GetCapturedStdout().find("[Warning] "), 0u);
    EXPECT_EQ(model.GetJointByChildId(7)->GetFrameInParent().GetOrigin(), QORMathPoint());
  }

  // A body keeps the joints that are sound; a movement that is none is written so that it reads as none.
  PPRobotJointModel odd;
  odd.SetMovement(static_cast<PPRobotJointModel::DofMovement>(7));
  odd.SetChildBody(model.GetNodeById(7));
  EXPECT_NE(Text(ToJson(odd)).find(R"("Movement":"?")"), std::string::npos);
  JUVSysJSONValue document;
  // The empty joint makes the call report failure, yet the one after it is kept, and its movement
  // "?" comes out as Translation.
  JUVSysJSON().Load(document, R"({"Joints":[{},)" + Text(ToJson(odd)) + "]}");
  PPRobotNodeModel node;
  testing::internal::CaptureStdout();
  EXPECT_FALSE(FromJson(document, node));
  testing::internal::GetCapturedStdout();
  ASSERT_EQ(node.GetNbJoints(), 1);
  EXPECT_EQ(node.GetJoint(0)->GetMovement(), PPRobotJointModel::Translation);

  testing::internal::CaptureStdout();
  EXPECT_FALSE(QORMathStreamJSONServices::Default().CheckAndGet(document, "Gear", "Joints", &node));
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "[Error] No CheckAndGetPlugin was register with RegisterUserCheckAndGet for the type='Gear' "
            "cannot read\n");
}

TEST(Robot, LongChainsAndCirclesDoNoHarm) {
  // A chain of the greatest length must still be read. The longer one is written as JSON that
  // loads, but FromJson refuses it.
  for (const int joints : {LongestJsonChain, 200000}) {
    const auto root = Converter::BuildRobotModel(std::vector<DevanitHartenbergParam>(joints), 0)->Clone();
    JUVSysJSONValue document;
    PPRobotNodeModel read;
    testing::internal::CaptureStdout();
    EXPECT_EQ(JUVSysJSON().Load(document, Text(ToJson(*root))), S_OK);
    EXPECT_EQ(FromJson(document, read), joints == LongestJsonChain);
    testing::internal::GetCapturedStdout();
  }
  PPRobotPlannerModel model;
  model.SetRoot(Converter::BuildRobotModel(std::vector<DevanitHartenbergParam>(3), 0));
  const auto last = model.GetJointByChildId(3);
  // Body 3 drops out and the joint leads back to the root: 0, 1, 2, 0. The part list must still
  // end and name each body once.
  last->SetChildBody(model.GetRoot());
  EXPECT_EQ(model.GetRoot()->AddJoint(nullptr), -1);
  EXPECT_EQ(model.GetRobotPartIdList(), (std::vector{0, 1, 2}));
  model.GetRoot()->AddJoint(last);  // two circles: followed round and round, they would double at each turn
  EXPECT_LT(Text(ToJson(model)).size(), 10000u);
  // Joints hold their child bodies and bodies hold their joints, so the circles would keep
  // themselves alive after the model unless they are cut here.
  last->SetChildBody(nullptr);
}

TEST(Robot, ChecksValuesAndMovesItsTrees) {
  const auto model = zul::MakeShared<PPRobotPlannerModel>();
  // This makes bodies 5, 6 and 7, with a rigid joint to 6 and a sliding one to 7. The rigid joint
  // takes a place in the values but is not among the commendable ones.
  model->SetRoot(Converter::BuildRobotModel(
      {{0, 0, 0, 0, PPRobotJointModel::Rigid}, {0, 0, 0, 0, PPRobotJointModel::Translation}}, 5));
  const auto slide = model->GetJointByChildId(7);
  slide->SetDofLimits(-1, 2.5);
  QORBVHTreeSet trees;
  const auto tree = zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New({{QORPolyBoxf(QORMathBox({0, 0, 0}, {1, 1, 1})), 1}}, 1));
  trees.AddTree(7, tree.get());
  PPRobot robot(model, &trees);
  EXPECT_EQ(model->GetJointDofState(), (std::vector<double>{0, 0}));
  EXPECT_EQ(robot.GetCommendableJoint(), std::vector{slide});
  EXPECT_EQ(robot.GetPartIdToIndexTransfo(), (std::map<int, int>{{5, 0}, {6, 1}, {7, 2}}));

  // The value -1.5 lies exactly on the lower limit -1 widened by 0.5 and counts as inside. In the
  // next check 3 is beyond 2.5 + 0.25; the 9 does not widen the range of a slide, and index 1 is
  // reported.
  EXPECT_TRUE(robot.IsValidState({0, -1.5}, 0.5, 0).valid);
  testing::internal::CaptureStdout();
  EXPECT_EQ(robot.IsValidState({0, 3}, 0.25, 9).outside, std::vector{1});
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "PPRobot::IsValidState Dof(3) not in Limit [-1,2.5]\n");

  // The 9 goes to the rigid joint, which ignores it.
  EXPECT_TRUE(robot.UpdateJointState({9, 2}));
  EXPECT_FALSE(robot.UpdateJointState({0, std::nan("")}));
  model->SetJointDofState({0});  // too short for the joints
  EXPECT_FALSE(robot.UpdateJointState({1}));
  EXPECT_FALSE(robot.IsValidState({1}, 0, 0).valid);
  // The tree stands at the 2 of the one accepted update, so the refused ones did not move it.
  ExpectNear(trees.GetPosition(*trees.GetObjectNode(7)), Move(2, 2));
}

TEST(Robot, SamplesOfVolumesTellHowFarTheyMove) {
  const auto corners = GetSamplingOfBoundingVolume(QORPolyAABB(QORMathBox({0, 0, 0}, {3, 4, 5})));
  EXPECT_TRUE(corners ==
              (std::vector<QORMathPoint>{
                  {0, 0, 0}, {3, 0, 0}, {0, 4, 0}, {0, 0, 5}, {3, 4, 5}, {0, 4, 5}, {3, 0, 5}, {3, 4, 0}}));
  // An empty box still yields eight points, so callers can count on that number.
  EXPECT_TRUE(GetSamplingOfBoundingVolume(QORPolyAABB()) == std::vector<QORMathPoint>(8));
  const QORMathTransformation halfTurn(QORMath3x3Matrix(QORPI, {0, 0, 1}), {});
  // The corners at (3, 4) are 5 away from the axis, so half a turn moves them by 10, and the
  // square is 100.
  EXPECT_NEAR(GetMaxMovementSquare(corners, {}, halfTurn), 100, 1e-9);
  const QORPolyOBB turned(QORMathOBB(corners, {0.6, 0.8, 0}, {0, 0, 1}));
  EXPECT_EQ(GetSamplingOfBoundingVolume(turned)[3], turned.GetCorners()[3]);
  // Two points on each axis, at the centre plus and minus the radius: 1 + 2 = 3 and 1 - 2 = -1.
  EXPECT_TRUE(
      GetSamplingOfBoundingVolume(QORPolyBoundingSphere({1, 1, 1}, 2)) ==
      (std::vector<QORMathPoint>{{3, 1, 1}, {-1, 1, 1}, {1, 3, 1}, {1, -1, 1}, {1, 1, 3}, {1, 1, -1}}));
}

TEST(Robot, JointValuesDoNotWrap) {
  QORPolyUniformRandomGenerator generator;
  const QORPolyPPTopologicalSpace1Dof space(generator);
  const double a = 3, b = -3;
  // As plain numbers 3 and -3 are 6 apart; as angles on a circle they would be only about 0.28
  // apart.
  EXPECT_EQ(space.SqDistance(&a, &b), 36);
  int positive = 0;
  for (int i = 0; i < 1000; ++i) {
    double value;
    space.GetRandomPoint(&value);
    ASSERT_LE(std::abs(value), QOR2PI);
    positive += value > 0;
  }
  // With even chances the count has a standard deviation of about 16, so a margin of 100 is more
  // than six of them.
  EXPECT_NEAR(positive, 500, 100);
}

}  // namespace
