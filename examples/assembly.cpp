#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <stdexcept>
#include <thread>
#include <utility>
#include <vector>

#include "MeshBody.h"
#include "Program.h"
#include "QORPolyAssemblyPathPlanning6D.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyInterfClashContactOper.h"
#include "QORPolyPPPathSmoothing.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORZULOutput.h"

namespace {

constexpr char Help[] = R"(assembly SCENE PART DX DY DZ SECONDS

Finds a way for a part through a scene. The part starts where its file has it and has to arrive
shifted by (DX, DY, DZ), in the unit of the files. It may turn on the way, and touch the scene. The
search ends after so many SECONDS, any number above 0.

Each line of the output is a placement that is free: the three rows of its 3 x 4 matrix.)";

/// Gives the box of the mesh.
QORMathBox AddMesh(const Mesh& mesh, QORPolyBodyBVHTreeSet& set) {
  const auto body = MakeSheet(mesh);               // a clash needs triangles only
  body->GetAttributes()->sag = GetRounding(mesh);  // what only touches would cross by that
  Check(set.AddPolyBody(1, *body), "building a tree");
  QORMathBox box;
  Check(QORPolyGetBoundingBox(*body, nullptr, box), "measuring the mesh");
  return box;
}

/// Three directions, square to each other, of which one leads out of most slots and bores. The first is that
/// of the largest triangle's normal. The second runs along that triangle and another large one, as a bore
/// does along its walls.
std::array<QORMathVector, 3> GetSlides(const Mesh& mesh) {
  std::vector<QORMathVector> normals;  // as long as the triangles are large
  for (const auto& [a, b, c] : mesh.triangles)
    normals.push_back((mesh.points[b] - mesh.points[a]) ^ (mesh.points[c] - mesh.points[a]));
  const auto getLongest = [&] {
    return std::ranges::max(normals, {}, &QORMathVector::SquareNorm).Normalized();
  };
  const QORMathVector across = getLongest();
  for (QORMathVector& normal : normals) normal = normal ^ across;
  const QORMathVector along = getLongest();
  return {across, along, across ^ along};
}

/// The part may leave its start, and reach its goal, straight along one of the `slides`.
QORPolyPPPath Search(QORPolyAssemblyPathPlanning6D& problem, zul::SharedPtr<QORPolyPPDefinition> definition,
                     const std::vector<QORMathVector>& slides, double seconds) {
  QORPolyPathPlanningSolver solver(problem.GetChecker());
  solver.SetBidirectionalSolving(QORPolyPathPlanningSolver::TwoTrees);
  // Some threads look for room anywhere, the others for openings near the obstacles. All extend the same
  // trees.
  const unsigned nbThreads = std::max(1u, std::thread::hardware_concurrency() / 2);
  solver.SetRRTThread(nbThreads, nbThreads);
  Check(solver.SetProblemDefinition(std::move(definition)), "setting the problem");
  HRESULT result = solver.RunStep();  // begins with the straight way
  if (result == S_FALSE) {
    // Random ways hardly ever lead out of a long slot. So both trees first grow along the slides, with places
    // to go on from all the way.
    solver.SetSteeringMethod(QORPolyPathPlanningSolver::Subdivided);
    for (const auto& tree : {solver.GetStartRRTSPtr(), solver.GetTargetRRTSPtr()})
      for (const QORMathVector& slide : slides) {
        const QORMathTransformation place = problem.Convert(*tree->GetRoot()->GetConfiguration());
        solver.ManualyExpandTree(problem.Convert(QORMathTransformation(slide) * place), tree->GetRoot());
      }
    solver.SetSteeringMethod(QORPolyPathPlanningSolver::ByDistance);
    result = solver.RunMT(static_cast<unsigned>(std::min(std::ceil(1000 * seconds), 4e9)));
  }
  Check(result, "the search");
  if (result == S_FALSE) throw std::runtime_error("no way was found in that time");
  return *solver.GetResultingPath();
}

std::vector<QORMathTransformation> Plan(const Mesh& sceneMesh, const Mesh& partMesh,
                                        const QORMathVector& shift, double seconds) {
  QORPolyBodyBVHTreeSet scene, part;
  QORMathBox room = AddMesh(sceneMesh, scene);
  const QORMathBox partBox = AddMesh(partMesh, part);
  room.AddInside(partBox);
  room.AddInside(QORMathBox(partBox.GetLow() + shift, partBox.GetHigh() + shift));

  // Unlike a simple clash, it lets a part stand on another one and slide along it.
  QORPolyInterfClashContactOper clash;
  clash.StopAtFirstClash(true);
  clash.SetMaximalNumberOfThreads(1);
  QORPolyAssemblyPathPlanning6D problem(scene, part, QORPolyPPTopologicalSpaceSO3::Quaternion, /*seed=*/1, 0);
  problem.SetClashSolver(&clash);
  // A part hardly turns on its way to a place that is far outside, and so slides out of a tight slot.
  const double farOutside = 100 * room.GetDiagonal().Norm();
  for (const int axis : {1, 2, 3})
    Check(problem.SetLimits(axis, -farOutside, farOutside), "setting the limits");

  QORPolyPPConfigurationChecker& checker = problem.GetChecker();
  const QORPolyPPPositionPtr start = problem.Convert(QORMathTransformation());
  const QORPolyPPPositionPtr goal = problem.Convert(QORMathTransformation(shift));
  // A sheet gets through a wall that lies along it without crossing anything, but is inside it for a while.
  clash.DetectInclusion(true);
  clash.CheckInclusionInsideOpenObjects(false);
  if (checker.TestConfiguration(*start, false) >= checker.Clash)
    throw std::runtime_error("the part is not free at its start");
  if (checker.TestConfiguration(*goal, false) >= checker.Clash)
    throw std::runtime_error("the part is not free at its goal");

  std::vector<QORMathVector> slides;
  for (const Mesh* const mesh : {&partMesh, &sceneMesh})
    for (const QORMathVector& direction : GetSlides(*mesh))
      for (const double side : {1, -1}) slides.push_back(side * room.GetDiagonal().Norm() * direction);
  QORPolyPPPath path = Search(problem, zul::MakeShared<QORPolyPPDefinition>(start, goal), slides, seconds);
  Check(QORPolyPPPathSmoothing(checker).RunSmoothing(path), "shortening the way");
  std::vector<QORMathTransformation> placements;
  for (const auto& configuration : checker.InterpolatePath(path, true))
    placements.push_back(problem.Convert(*configuration));
  return placements;
}

void Run(Arguments& arguments) {
  arguments.Expect(6, 6);
  const QORMathVector shift(arguments.Number(2), arguments.Number(3), arguments.Number(4));
  const double seconds = arguments.Number(5);
  if (!(seconds > 0)) throw std::runtime_error("the time has to be above 0");
  const Mesh scene = ReadMesh(arguments[0]), part = ReadMesh(arguments[1]);
  QORZULOutput::SetOut(nullptr);  // the solver tells of every thread and stage

  Stopwatch watch;
  for (const QORMathTransformation& placement : watch.Time([&] { return Plan(scene, part, shift, seconds); }))
    for (int row = 0; row < 3; ++row) {
      const QORMathVector turn = placement.GetMatrix().GetRow(row + 1);
      std::printf("%.17g %.17g %.17g %.17g%c", turn.x, turn.y, turn.z, placement.GetVector()[row],
                  row < 2 ? ' ' : '\n');
    }
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
