/*
 * Plans how an arm of three links swings past pillars, then draws the poses as SVG and prints the
 * moves. A pose is three joint angles in radians. MakeArm builds a chain of joints and puts a
 * block for each link into a set, and the checker tests these blocks against the pillars and
 * against each other. The solver and the smoothing share this checker. The robot and the checker
 * are given the addresses of the sets `links` and `cell`, which Run therefore declares before
 * them.
 */
#include <cstdio>
#include <sstream>
#include <stdexcept>

#include "MeshBody.h"
#include "Program.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyPPPathSmoothing.h"
#include "QORPolyPPRobotChecker.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORZULOutput.h"

namespace {

constexpr char Help[] = R"(robot PICTURE.svg

Swings an arm of three links between the pillars of its cell, and draws the way from above.)";

constexpr int NbLinks = 3;
constexpr double LinkLength = 300, HalfWidth = 20, HalfPillar = 60;
// The stretched arm reaches 900, and the first two pillars stand 644 and 605 from its base.
// Turning it stretched from 0 to 2.8 would hit both, so it has to fold on the way.
constexpr QORMathPoint Pillars[] = {{520, 380, 0}, {-80, 600, 0}, {0, -450, 0}};

/// Each link lies along its own x axis, and turns about the upright through the end of the one before.
zul::SharedPtr<PPRobot> MakeArm(QORPolyBodyBVHTreeSet& links) {
  const auto upright = [](double x) { return QORMathAxis({x, 0, 0}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}); };
  const auto model = zul::MakeShared<PPRobotPlannerModel>();
  auto last = zul::MakeShared<PPRobotNodeModel>();
  model->SetRoot(last);
  for (int id = 1; id <= NbLinks; ++id) {
    const auto joint = zul::MakeShared<PPRobotJointModel>();
    joint->SetMovement(PPRobotJointModel::Rotation);
    joint->SetDofLimits(-QORPI, QORPI);
    // The first joint sits at the origin, each later one at the far end of the link before, 300
    // along that link's x axis.
    joint->SetFrameInParent(upright(id == 1 ? 0 : LinkLength));
    joint->SetFrameInChild(upright(0));
    last->AddJoint(joint);
    last = zul::MakeShared<PPRobotNodeModel>();
    // Ties the node to the block that is added under the same number below. Draw also uses these
    // numbers, from 1, to look up placements.
    last->SetBodyId(id);
    joint->SetChildBody(last);
    Check(links.AddPolyBody(id, *MakeBlock({0, -HalfWidth, -HalfWidth}, {LinkLength, HalfWidth, HalfWidth})),
          "adding a link");
  }
  return zul::MakeShared<PPRobot>(model, &links);
}

void Draw(const PPRobot& robot, const QORPolyPPPath& path, const std::string& fileName) {
  std::ostringstream out;
  out << "<svg xmlns='http://www.w3.org/2000/svg' viewBox='-950 -950 1900 1900'>\n";
  // SVG counts y downwards, so y changes its sign here and for the links. The pillar at (520, 380)
  // gets its upper left corner at (460, -440).
  for (const QORMathPoint& pillar : Pillars)
    out << "<rect x='" << pillar.x - HalfPillar << "' y='" << -pillar.y - HalfPillar << "' width='"
        << 2 * HalfPillar << "' height='" << 2 * HalfPillar << "'/>\n";
  for (const auto& pose : path) {
    out << "<polyline fill='none' stroke='teal' stroke-opacity='0.4' stroke-width='3' points='0,0";
    const auto placements = robot.ComputePartTransfo(pose->toVector());
    for (int link = 1; link <= NbLinks; ++link) {
      // The end of a link in its own frame, brought into the cell. It is also where the next joint
      // sits, so the line from the base through these ends shows the whole arm.
      const QORMathPoint end = placements[link] * QORMathPoint(LinkLength, 0, 0);
      out << ' ' << end.x << ',' << -end.y;
    }
    out << "'/>\n";
  }
  out << "</svg>\n";
  WriteText(fileName, out.str());
}

void Run(Arguments& arguments) {
  arguments.Expect(1, 1);
  QORZULOutput::SetOut(nullptr);  // the solver tells of every thread and stage
  QORPolyBodyBVHTreeSet links, cell;
  // Pillars reach from -300 to 300 in height. The links stay within 20 of the plane they turn in,
  // so they cannot pass above or below.
  const QORMathVector half(HalfPillar, HalfPillar, LinkLength);
  for (const QORMathPoint& pillar : Pillars)
    Check(cell.AddPolyBody(100 + cell.GetNbObjects(), *MakeBlock(pillar - half, pillar + half)),
          "adding a pillar");
  const zul::SharedPtr<PPRobot> robot = MakeArm(links);

  const auto checker = zul::MakeShared<QORPolyPPRobotChecker>(robot);
  checker->SetScene(&cell);
  checker->SetPrecisionDistanceFactor(2);  // steps of 20 mm, half the width of a link
  checker->AddSceneRobotInterferenceOperator(QORPolyPPRobotChecker::BuildClashPass());
  auto selfPass = QORPolyPPRobotChecker::BuildClashPass();
  // Blocks of neighbouring links overlap wherever their joint is bent, so testing such a pair
  // would report a clash in almost every pose. The pairs are therefore derived from the joints of
  // the model.
  selfPass.Pairs = QORPolyPPRobotChecker::BuildCollisionFilterFromJoint(*robot->GetRobotModel());
  checker->AddSelfInterferenceOperator(selfPass);

  QORPolyPathPlanningSolver solver(*checker);
  solver.SetBidirectionalSolving(QORPolyPathPlanningSolver::TwoTrees);
  // Both poses are stretched: the first points along x, the second is turned by 2.8 radians, about
  // 160 degrees, at the base alone.
  solver.SetProblemDefinition(
      zul::MakeShared<QORPolyPPDefinition>(checker->Convert({0, 0, 0}), checker->Convert({2.8, 0, 0})));
  Stopwatch watch;
  if (watch.Time([&] { return solver.RunMT(/*milliseconds=*/120000); }) != S_OK)
    throw std::runtime_error("no way was found");
  QORPolyPPPath path = *solver.GetResultingPath();
  watch.Time([&] { QORPolyPPPathSmoothing(*checker).RunSmoothing(path); });

  // The steps between are only for the picture; the moves printed below are those of the smoothed
  // path itself.
  Draw(*robot, checker->InterpolatePath(path, true), arguments[0]);
  std::printf("%d moves:\n", path.Size() - 1);
  for (const auto& pose : path) pose->Print();
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
