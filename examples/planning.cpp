// Carries a ladder from one room into the next, seen from above, and draws the way as a picture.
//
//   planning PICTURE.svg

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>

#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPPathSmoothing.h"
#include "QORPolyPPTopologicalSpaceR2.h"
#include "QORPolyPPTopologicalSpaceSO2.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORPolyUniformRandomGenerator.h"
#include "QORZULOutput.h"

namespace {

struct Wall {
  double left, bottom, right, top;
};
constexpr Wall Walls[] = {{9, 0, 10, 12}, {9, 15, 10, 20}, {10, 8, 16, 9}};
constexpr double RoomSize = 20, HalfLadder = 2.5, HalfWidth = 0.3;

/// A configuration is the ladder's middle and its angle. The ladder is a row of discs.
class LadderChecker : public QORPolyPPConfigurationChecker {
 public:
  Collision TestConfiguration(const QORPolyPPPosition& ladder, bool) override {
    for (double along = -HalfLadder; along <= HalfLadder; along += HalfWidth) {
      const double x = ladder[0] + along * std::cos(ladder[2]), y = ladder[1] + along * std::sin(ladder[2]);
      if (std::min({x, y, RoomSize - x, RoomSize - y}) < HalfWidth) return Clash;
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

void Draw(const QORPolyPPPath& path, const char* fileName) {
  std::ofstream out(fileName);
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
}

}  // namespace

int main(int nbArguments, char** arguments) {
  if (nbArguments != 2) {
    std::fprintf(stderr, "usage: planning PICTURE.svg\n");
    return 2;
  }
  QORZULOutput::SetOut(nullptr);  // the solver tells of every thread and stage
  QORPolyUniformRandomGenerator generator(1);
  QORPolyPPCartesianProduct::Factors factors;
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
  if (solver.RunMT(60000) != S_OK) {
    std::fprintf(stderr, "no way found\n");
    return 1;
  }
  QORPolyPPPath path = *solver.GetResultingPath();
  QORPolyPPPathSmoothing(*checker).RunSmoothing(path);
  std::printf("%d moves:\n", path.Size() - 1);
  for (const auto& ladder : path) ladder->Print();
  Draw(checker->InterpolatePath(path, true), arguments[1]);
}
