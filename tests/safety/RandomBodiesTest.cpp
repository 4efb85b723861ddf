// Runs operators on small bodies with all kinds of damage. What they do wrong with memory is found by the
// sanitizers; the test looks after what belongs to the caller. For other cases, and more of them, run it with
// QOR_TEST_SEED=7 QOR_TEST_SCALE=100 in the environment.
#include <gtest/gtest.h>

#include <functional>

#include "Bodies.h"
#include "QORPolyBVHDescentSelf.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyClipping.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyDecimator.h"
#include "QORPolyBodyFPOffset.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyHealingWithOverlayOptions.h"
#include "QORPolyBodyIntersect.h"
#include "QORPolyBodyNaryCombine.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySmallCellRemoval.h"
#include "QORPolyBodySplitRefiner.h"
#include "QORPolyBodySplitter.h"
#include "QORPolyBodySubdivisionOper.h"
#include "QORPolyBodyThicknessOperator.h"
#include "QORPolyIntersectionChecker.h"
#include "QORTolerance.h"
#include "RandomCases.h"

namespace {

using test::Body;

/// Boxes on a coarse grid, which touch, overlap and coincide; then corners, sides and triangles go wrong.
Body MakeDamagedBody(test::Random& random) {
  const auto number = [&random](int low, int high) { return test::UniformInt(random, low, high); };
  test::Triangles mesh;
  // With corners at 0 to 2 and sizes of 1 or 2, two boxes often share a side or a volume. A height
  // of 0 flattens the box to two sheets in one plane.
  for (int box = number(1, 2); box > 0; --box) {
    const double x = number(0, 2), y = number(0, 2), z = number(0, 2);
    const double length = number(1, 2), width = number(1, 2), height = number(0, 2);
    mesh.AddBox({x, y, z}, {length, width, height});
  }
  // Stays right through the loop, since the damage moves points but neither adds nor removes them.
  const int nbPoints = static_cast<int>(mesh.points.size());
  for (int damage = number(0, 4); damage > 0; --damage) {
    // Drawn anew in each round because cases 1 and 2 change the vector. There is always a triangle
    // to draw: at least 12 to start with, and at most 4 are removed.
    std::array<int, 3>& triangle = mesh.corners[number(0, static_cast<int>(mesh.corners.size()) - 1)];
    QORMathPoint& point = mesh.points[number(0, nbPoints - 1)];
    switch (number(0, 6)) {
      case 0:
        // Turns the triangle over, so that it disagrees with its neighbours about the outside.
        std::swap(triangle[0], triangle[1]);
        break;
      case 1:
        // Leaves a hole by moving the last triangle into this place. If the last one was drawn
        // itself, it is simply dropped.
        triangle = mesh.corners.back();
        mesh.corners.pop_back();
        break;
      case 2:
        // The copy is needed because insert must not be given a reference into the vector it is
        // growing.
        mesh.corners.insert(mesh.corners.end(), number(1, 20), std::array(triangle));
        break;
      case 3:
        // Can use a point twice in one triangle or tie the two boxes together.
        triangle[number(0, 2)] = number(0, nbPoints - 1);
        break;
      case 4:
        // Two numbers can now stand for one place, so triangles that have both lose their area.
        point = mesh.points[number(0, nbPoints - 1)];
        break;
      case 5:
        // From a shift of 1e-12, near the rounding of the coordinates, up to a whole grid step.
        point.x += std::pow(10.0, number(-12, 0));
        break;
      default:
        // The square of 1e200 is beyond the range of a double, so lengths computed from it can
        // become infinite.
        point.y = std::pow(10.0, number(-20, 200));
    }
  }
  // Half of the bodies pass through the builder, and the test skips a round if that gives none.
  // The others carry the damaged mesh directly as their only face.
  if (number(0, 1)) return QORPolyBodyFromMeshBuilder(number(0, 1)).Run(*test::MakeMesh(mesh));
  const Body body = QORPolyBody::NewNative();
  body->MakeFace(test::MakeMesh(mesh).get());
  return body;
}

// Takes over the caller's reference and releases it at the end. The numbers are dropped; reading
// them is what lets a sanitizer notice a result that points to freed memory.
void Read(QORPolyBody* result) {
  if (result) test::Describe(*Body::Attach(result));
}

/// They must not change their operands.
const std::pair<const char*, std::function<void(QORPolyBody&, QORPolyBody&)>> Operators[] = {
    {"boolean",
     [](QORPolyBody& a, QORPolyBody& b) {
       // Null until the operator sets it, so Read can tell whether there is a result. The return
       // code is ignored because failing on a damaged body is allowed.
       QORPolyBody* result = nullptr;
       QORPolyBodyBoolean().Run(a, nullptr, b, nullptr, QORPolyBoolean::eBooleanSubtraction, result);
       Read(result);
     }},
    {"combine",
     [](QORPolyBody& a, QORPolyBody& b) {
       QORPolyBodyNaryCombine combine;
       combine.AddPolyBody(a, nullptr);
       combine.AddPolyBody(b, nullptr);
       combine.Run();
       if (const Body result = combine.GetResult()) test::Describe(*result);
     }},
    {"splitter",
     [](QORPolyBody& a, QORPolyBody& b) {
       QORPolyBodySplitter splitter;
       QORPolyBody* result = nullptr;
       // The result is asked for only after a successful run; otherwise Read gets the null from
       // above.
       if (SUCCEEDED(splitter.Run(a, nullptr, b, nullptr, 0))) splitter.GetResult(result, nullptr, 1, 0);
       Read(result);
     }},
    {"clipping",
     [](QORPolyBody& a, QORPolyBody& b) {
       QORPolyBodyClipping clipping;
       clipping.Clip({&a, nullptr, 0}, {&b, nullptr, 1});
       if (const Body result = clipping.GetResult()) test::Describe(*result);
     }},
    {"curves with a tolerance",
     [](QORPolyBody& a, QORPolyBody& b) {
       QORPolyBodyOverlayOptions options;
       options.SetDoTolerant(true);
       options.SetOverlayingTolerance(1);
       options.SetAcceptNonManifoldElement(true);
       QORPolyBodyIntersect intersect(&options);
       QORPolyBody* result = nullptr;
       if (SUCCEEDED(intersect.Run(a, nullptr, b, nullptr, false))) intersect.GetResult(result, nullptr);
       // Takes over the reference and gives it back at once, without reading the result.
       if (result) Body::Attach(result).Reset();
     }},
    {"healing",
     [](QORPolyBody& a, QORPolyBody&) {
       QORPolyBodyHealingWithOverlayVolumicOptions options;
       QORPolyBodyHealingWithOverlay healing(&options);
       healing.Run(a, nullptr, 0);
       if (const Body result = healing.GetResult(nullptr)) test::Describe(*result);
     }},
    {"offset",
     [](QORPolyBody& a, QORPolyBody&) {
       QORPolyBodyFPOffset::Options options(QORGetDefaultTolerance());
       options.SetOffsetValue(0.3);
       options.SetSAG(0.2);
       QORPolyBodyFPOffset(options).Run({&a, nullptr, 0});
     }},
    {"thickness",
     [](QORPolyBody& a, QORPolyBody&) {
       QORPolyBodyThicknessOperator thickness;
       thickness.SetThicknessValues(0.1, 0.2);
       thickness.Run(a);
       if (const Body result = thickness.GetResult()) test::Describe(*result);
     }},
    {"decimation",
     [](QORPolyBody& a, QORPolyBody&) {
       QORPolyBodyDecimator decimator;
       decimator.SetChordalDeviation(0.2, -1);
       QORPolyBody* result = nullptr;
       decimator.Run(a, nullptr, result);
       Read(result);
     }},
    {"subdivision", [](QORPolyBody& a, QORPolyBody&) { QORPolyBodySubdivisionOper(&a, 1).Run(); }},
    {"self check",
     [](QORPolyBody& a, QORPolyBody&) {
       const auto tree = QORPolyBodyBVHTreeBuilder().Run(&a);
       if (!tree) return;
       QORPolyBVHDescentSelf descent(*tree, 0, 0);
       QORPolyIntersectionChecker(descent.FindCouples(), QORGetDefaultTolerance()).Check();
     }},
    {"edits of a copy",
     [](QORPolyBody& a, QORPolyBody&) {
       // The steps below work in place, so they get an editable copy and `a` stays as it was for
       // the comparison in the test.
       const Body copy = QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(a);
       if (!copy) return;
       QORPolyBodySmallCellRemoval(QORGetDefaultTolerance(), nullptr).Run(*copy);
       QORMathBox box;
       QORPolyGetBoundingBox(*copy, nullptr, box);
       // The first argument follows the size of the copy after the removal: a box of 2 by 2 by 1
       // has a diagonal of 3, which gives 0.75.
       QORPolyBodySplitRefiner(box.GetDiagonal().Norm() / 4, true).Run(*copy);
       test::Describe(*copy);
     }},
};

TEST(RandomBodies, OperatorsEndAndLeaveTheirOperandsAlone) {
  // Without the variable the seed is 1, so plain runs repeat the same bodies.
  const char* const seed = std::getenv("QOR_TEST_SEED");
  test::Random random(seed ? std::atoi(seed) : 1);
  // One generator serves all rounds, so the bodies of a round depend on the rounds before it. To
  // see a failure again, keep the seed and run from the start.
  for (int round = 0; round < test::Cases(400); ++round) {
    const Body a = MakeDamagedBody(random), b = MakeDamagedBody(random);
    if (!a || !b) continue;
    const std::vector<double> before[] = {test::Describe(*a), test::Describe(*b)};
    for (const auto& [name, run] : Operators) {
      SCOPED_TRACE(std::string(name) + ", round " + std::to_string(round));
      // Operators run one after the other on the same two bodies, and the operands are compared
      // after each one, so the trace names the operator that changed them.
      run(*a, *b);
      // Compares the doubles exactly. ASSERT ends the test at the first difference, since later
      // operators would start from changed bodies.
      ASSERT_EQ(test::Describe(*a), before[0]);
      ASSERT_EQ(test::Describe(*b), before[1]);
    }
  }
}

}  // namespace
