/*
 * Plans how a ladder gets through a doorway and round a wall, then draws the way as SVG and prints
 * its moves. A position has three coordinates, x, y and the angle in radians, and LadderChecker
 * decides which positions are free. The solver and the smoothing both rely on that checker, so
 * they agree on what a clash is. The smoothed path is what gets printed, while the picture shows
 * an interpolated version of it.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <sstream>
#include <stdexcept>

#include "Program.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPPathSmoothing.h"
#include "QORPolyPPTopologicalSpaceR2.h"
#include "QORPolyPPTopologicalSpaceSO2.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORPolyUniformRandomGenerator.h"
#include "QORZULOutput.h"

namespace {

constexpr char Help[] = R"(planning PICTURE.svg

Carries a ladder from one room into the next, seen from above, and draws the way as a picture.)";

struct Wall {
  double left, bottom, right, top;
};
// The first two walls leave a doorway from y = 12 to 15. It is 3 wide and the ladder 5.6 long with
// its round ends, so it cannot pass broadside. The third wall then forces it round through the gap
// between x = 16 and 20.
constexpr Wall Walls[] = {{9, 0, 10, 12}, {9, 15, 10, 20}, {10, 8, 16, 9}};
constexpr double RoomSize = 20, HalfLadder = 2.5, HalfWidth = 0.3;
// Centres are 5 / 17 = 0.29 apart, less than the radius of 0.3, so the discs overlap and no wall
// slips between them. Fewer discs or a longer ladder would open gaps.
constexpr int NbDiscs = 18;

/// A configuration is the ladder's middle and its angle. The ladder is a row of discs.
class LadderChecker : public QORPolyPPConfigurationChecker {
 public:
  Collision TestConfiguration(const QORPolyPPPosition& ladder, unsigned char) override {
    for (int disc = 0; disc < NbDiscs; ++disc) {
      // Runs from -2.5 for disc 0 to 2.5 for disc 17. The 2.0 keeps the division from being one of
      // integers.
      const double along = HalfLadder * (2.0 * disc / (NbDiscs - 1) - 1);
      const double x = ladder[0] + along * std::cos(ladder[2]), y = ladder[1] + along * std::sin(ladder[2]);
      if (std::min({x, y, RoomSize - x, RoomSize - y}) < HalfWidth) return Clash;
      // Each axis gives how far the centre is outside the wall's span, or 0 within it, so hypot is
      // the distance to the rectangle. A centre at (8.8, 5) is 0.2 from the first wall and
      // clashes; one inside a wall has distance 0.
      for (const Wall& wall : Walls)
        if (std::hypot(std::max({wall.left - x, x - wall.right, 0.0}),
                       std::max({wall.bottom - y, y - wall.top, 0.0})) < HalfWidth)
          return Clash;
    }
    return Free;
  }
  /// Lets several threads search.
  zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override {
    return zul::MakeShared<LadderChecker>(*this);
  }
};

void Draw(const QORPolyPPPath& path, const std::string& fileName) {
  std::ostringstream out;
  out << "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 20 20'>\n";
  for (const Wall& wall : Walls)
    out << "<rect x='" << wall.left << "' y='" << wall.bottom << "' width='" << wall.right - wall.left
        << "' height='" << wall.top - wall.bottom << "'/>\n";
  for (const auto& ladder : path) {
    const double x = HalfLadder * std::cos((*ladder)[2]), y = HalfLadder * std::sin((*ladder)[2]);
    out << "<line x1='" << (*ladder)[0] - x << "' y1='" << (*ladder)[1] - y << "' x2='" << (*ladder)[0] + x
        << "' y2='" << (*ladder)[1] + y << "' stroke='teal' stroke-width='0.05'/>\n";
  }
  out << "</svg>\n";
  WriteText(fileName, out.str());
}

void Run(Arguments& arguments) {
  arguments.Expect(1, 1);
  QORZULOutput::SetOut(nullptr);  // the solver tells of every thread and stage
  QORPolyUniformRandomGenerator generator(1);
  QORPolyPPCartesianProduct::Factors factors;
  // The order of the factors sets the coordinates: the plane gives ladder[0] and ladder[1], the
  // angle is ladder[2], as the checker reads them. The limits below count coordinates from 1
  // instead.
  factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceR2>(generator));
  factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceSO2>(generator));
  const auto space = zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors));
  space->SetSpaceLimits(1, 0, RoomSize);
  space->SetSpaceLimits(2, 0, RoomSize);

  const auto checker = zul::MakeShared<LadderChecker>();
  QORPolyPathPlanningSolver solver(*checker);
  solver.SetBidirectionalSolving(QORPolyPathPlanningSolver::TwoTrees);
  solver.SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(
      space->CreatePosition({4, 4, 0}, true), space->CreatePosition({15, 4, 1.5}, true)));

  constexpr unsigned PatienceInMilliseconds = 60000;
  Stopwatch watch;
  // Any code but S_OK counts as failure, so the path is fetched only after a full success.
  if (watch.Time([&] { return solver.RunMT(PatienceInMilliseconds); }) != S_OK)
    throw std::runtime_error("no way was found");
  QORPolyPPPath path = *solver.GetResultingPath();
  watch.Time([&] { QORPolyPPPathSmoothing(*checker).RunSmoothing(path); });

  Draw(checker->InterpolatePath(path, true), arguments[0]);
  std::printf("%d moves:\n", path.Size() - 1);
  for (const auto& ladder : path) ladder->Print();
  watch.Report();
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Help, Run); }
