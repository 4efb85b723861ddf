// Lets one allocation after the other fail.
#include <gtest/gtest.h>

#include <functional>
#include <sstream>

#include "Bodies.h"
#include "PolyThreadLimit.h"
#include "QORPolyAssemblyPathPlanning3D.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyMeshLoopSubdivision.h"
#include "QORPolyBodyRayCastingIntersection.h"
#include "QORPolyBodyRayCastingOper.h"
#include "QORPolyBodyThicknessOperator.h"
#include "QORPolyBodyToBRep.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORZULOutput.h"
#include "ShortMemory.h"

namespace {

using test::Body;

test::Triangles MakeBox(double low, double high) {
  test::Triangles box;
  box.AddBox({low, low, low}, {high - low, high - low, high - low});
  return box;
}

Body MakeBody(const test::Triangles& triangles) {
  return QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(*test::MakeMesh(triangles));
}

// Describe gives 12 numbers per triangle, so a box with its 144 numbers counts as 12.
int CountTriangles(const QORPolyBody& body) { return static_cast<int>(test::Describe(body).size()) / 12; }

// `run` works while an allocation may fail. `isRight` is called afterwards, when memory is
// available again, so it may allocate; it also releases raw results.
struct Case {
  const char* name;
  std::function<HRESULT()> run;
  std::function<bool(bool hasFailed)> isRight;  ///< whether what the run has left behind is
};

TEST(ShortMemory, IsAFailureAndNothingIsHalfDone) {
  // A single thread keeps the allocations in one order, so that counting upwards reaches them in
  // turn.
  const Poly::ThreadLimit oneAfterTheOther(1);
  const auto mesh = test::MakeMesh(MakeBox(0, 2));
  const Body box = MakeBody(MakeBox(0, 2)), other = MakeBody(MakeBox(1, 3));
  test::Triangles withoutLid = MakeBox(0, 2);
  // Drops the last two of the 12 triangles, which are the side at x = 2.
  withoutLid.corners.resize(10);
  const Body open = MakeBody(withoutLid);
  QORPolyBody* made = nullptr;
  Body built, output;
  QORRawCollPV breps;
  zul::SharedPtr<QORBVHTree> tree;
  // The ray goes up through the box from below, entering at z = 0 and leaving at z = 2, so a sound
  // tree gives 2 hits. At (0.5, 0.7) it stays clear of the diagonals x + y = 2, where two
  // triangles meet. A failed cast gives -1, to keep it apart from a miss.
  const auto countHits = [&] {
    QORPolyBodyBVHTreeSet scene;
    scene.AddTree(1, tree.get());
    QORPolyBodyRayCastingOper rays(scene);
    rays.SetFullResult(true);
    QORPolyBodyRayCastingIntersection hits;
    const HRESULT code = rays.CastRay({0.5, 0.7, -5}, {0, 0, 1}, hits);
    int count = 0;
    for (hits.Begin(); !hits.End(); ++hits) ++count;
    return FAILED(code) ? -1 : count;
  };
  const Case cases[] = {
      {"body of a mesh",
       [&] {
         return QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Discontinuities).Run(*mesh, built);
       },
       [&](bool hasFailed) { return hasFailed || CountTriangles(*built) == 12; }},
      {"boolean",
       [&] {
         // The check has already released the result of the previous run; without this a failing
         // run would have it released again.
         made = nullptr;
         return QORPolyBodyBoolean().Run(*box, nullptr, *other, nullptr, QORPolyBoolean::eBooleanIntersection,
                                         made);
       },
       [&](bool hasFailed) {
         // Attached in either case, so that nothing leaks. The cubes from 0 to 2 and from 1 to 3
         // share the cube from 1 to 2, again 12 triangles.
         const Body result = Body::Attach(made);
         return hasFailed ? !result : result && CountTriangles(*result) == 12;
       }},
      {"boundary representation",
       [&] {
         QORRawCollPV bodies;
         bodies.Append(box.get());
         QORListValQORMathTransformation places;
         return QORPolyBodyToBRep().Run(bodies, places, breps, {}, {}, 1, 1, 1);
       },
       [&](bool hasFailed) {
         const int count = breps.Size();
         // The list holds raw pointers, so each body is taken over and released here, even those
         // made before a failure.
         for (void* const brep : breps) Body::Attach(static_cast<QORPolyBody*>(brep)).Reset();
         breps.RemoveAll();
         return hasFailed || count == 1;
       }},
      {"thickness into a body of the caller",
       [&] {
         output = QORPolyBody::NewNative();
         QORPolyBodyThicknessOperator thickness;
         thickness.SetThicknessValues(0.1, 0.1);
         thickness.SetOutputPolyBody(output.get());
         return thickness.Run(*open);
       },
       [&](bool hasFailed) {
         // Failure and an empty body must go together: a failed run may leave neither faces nor
         // vertices, and a successful one must leave some.
         return !output || hasFailed == (output->GetNbFaces() + output->GetNbVertices() == 0);
       }},
      {"subdivision in place",
       [&] {
         // Cleared first, so that a failing copy does not leave the body of the previous run to be
         // judged.
         output = nullptr;
         output = QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(*box);
         return output ? QORPolyBodyMeshLoopSubdivision(1).Run(*output) : E_OUTOFMEMORY;
       },
       [&](bool hasFailed) {
         // After a failure the body must match the box number for number. One subdivision makes 4
         // triangles of each, so 12 become 48.
         return !output ||
                (hasFailed ? test::Describe(*output) == test::Describe(*box) : CountTriangles(*output) == 48);
       }},
      {"rays at a tree that outlives the failure",
       [&] {
         // The tree lives outside the run and is asked again by the check: a cast that failed for
         // lack of memory must not have spoiled it.
         tree = QORPolyBodyBVHTreeBuilder().Run(box.get());
         return countHits() == 2 ? S_OK : E_FAIL;
       },
       [&](bool) { return !tree || countHits() == 2; }},
  };
  for (const auto& [name, run, isRight] : cases) {
    int nbFailures = 0;
    bool hasFailed = true;
    // `at` is the number of allocations that succeed before one fails. It grows by 1 below 50, by
    // 2 from 50 and by 3 from 100, which keeps long runs affordable. The loop ends once a run gets
    // by without reaching the failure.
    for (int at = 0; hasFailed; at += 1 + at / 50, ++nbFailures) {
      // Remains if the run throws bad_alloc, which thus counts as a failure like a returned code.
      HRESULT code = E_OUTOFMEMORY;
      test::allocationsBeforeFailure = at;
      try {
        code = run();
      } catch (const std::bad_alloc&) {
      }
      // A count below zero means that the failing allocation was reached. The exchange also
      // switches failures off before the checks allocate.
      hasFailed = test::allocationsBeforeFailure.exchange(-1) < 0;
      ASSERT_TRUE(hasFailed || SUCCEEDED(code)) << name;
      // Gets the outcome of the run, not `hasFailed`, since an operator may succeed in spite of a
      // failed allocation.
      ASSERT_TRUE(isRight(FAILED(code))) << name << ", allocation " << at;
    }
    // The last, undisturbed run is counted too, so at least 10 runs must have met a failure.
    EXPECT_GT(nbFailures, 10) << name;
  }
}

/// Nobody can catch what a destructor throws.
TEST(ShortMemory, DoesNotStopAPlannerFromEnding) {
  const Poly::ThreadLimit oneAfterTheOther(1);
  QORPolyBodyBVHTreeSet scene, part;
  scene.AddPolyBody(1, *MakeBody(MakeBox(0, 2)));
  part.AddPolyBody(1, *MakeBody(MakeBox(4, 5)));
  std::ostringstream messages;
  // Catches messages in a string while the planners end; the former stream is put back after the
  // loop.
  std::ostream* const before = QORZULOutput::SetOut(&messages);
  bool hasFailed = true;
  for (int at = 0; hasFailed; ++at) {
    auto problem = std::make_unique<QORPolyAssemblyPathPlanning3D>(scene, part, 1, 0);
    auto solver = std::make_unique<QORPolyPathPlanningSolver>(problem->GetChecker());
    solver->SetProblemDefinition(zul::MakeShared<QORPolyPPDefinition>(
        problem->Convert({}), problem->Convert(QORMathTransformation(QORMathVector(0, 0, 9)))));
    solver->SetRRTThread(1, 0);
    solver->RunMT(0);
    // Set only after the planner was built and run, so that just the two destructions meet the
    // failure. An exception leaving a destructor would end the program, so reaching the end of the
    // loop is the check.
    test::allocationsBeforeFailure = at;
    solver.reset();
    problem.reset();
    hasFailed = test::allocationsBeforeFailure.exchange(-1) < 0;
  }
  QORZULOutput::SetOut(before);
}

}  // namespace
