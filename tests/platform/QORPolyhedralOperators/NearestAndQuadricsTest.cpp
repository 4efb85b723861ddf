/*
 * Checks the search for the triangle nearest to a point, the solver that minimises sums of squared
 * plane distances, and the tree of bodies kept under ids. The fast search through the accelerator
 * is held against a plain run over all the triangles, and the solver against planes whose common
 * corner is known beforehand. The random cases come from generators with fixed seeds, so a failure
 * can be repeated. Triangle numbers in the results start at 1, while those of a soup start at 0.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <numeric>
#include <vector>

#include "Bodies.h"
#include "PolyTriangleQuadric.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyPointMeshDistance.h"
#include "QORPolyPointMeshDistanceAccelerator.h"
#include "QORPolyQ3Solver.h"
#include "QORPolyQMSolver.h"

namespace {

QORMathPoint DrawPoint(test::Random& random, double reach) {
  return {test::Uniform(random, -reach, reach), test::Uniform(random, -reach, reach),
          test::Uniform(random, -reach, reach)};
}

TEST(PointMeshDistance, FindsWhatTryingAllTrianglesFinds) {
  test::Random random(1);
  // The ends of the prism have only long triangles, all of which share much of their boxes.
  for (const test::Soup& soup :
       {test::RandomPolyhedron(random, 8),
        test::Moved(test::Prism(test::RegularPolygon(300, 1), -0.1, 0.1), test::RandomMotion(random))}) {
    const auto mesh = test::MakeMesh(soup);
    const auto accelerator = QORPolyPointMeshDistanceAccelerator::New(*mesh);
    // Filled from the back, so a mesh of three triangles gives 3, 2, 1. The slow run thus meets
    // the triangles in falling order, and a tie that was settled by the order of visit would show
    // up as a different number.
    std::vector<int> all(soup.triangles.size());
    std::iota(all.rbegin(), all.rend(), 1);
    for (int i = 0; i < test::Cases(400); ++i) {
      // Every fourth point is a vertex of the mesh, where several triangles are equally near at
      // distance 0. Both runs still have to name the same one.
      const QORMathPoint point =
          i % 4 ? DrawPoint(random, 1.5) : soup.points[i % soup.points.size()];  // ties
      QORPolyPointMeshDistance::Result quick, slow;
      ASSERT_EQ(QORPolyPointMeshDistance().Run(point, *accelerator, quick), S_OK);
      ASSERT_EQ(QORPolyPointMeshDistance().Run(point, *mesh, all, slow), S_OK);
      ASSERT_EQ(quick.triangle, slow.triangle);
      // The weights belong to the three corners. Summing the weighted vectors from the point to
      // the corners gives the vector to the nearest point, so its length has to be the reported
      // distance.
      QORMathVector fromPoint;
      for (int k = 0; k < 3; ++k)
        fromPoint += (soup.Corner(quick.triangle - 1, k) - point) * quick.weights[k];
      EXPECT_NEAR(fromPoint.Norm(), quick.distance, 1e-14);
      for (const QORMathPoint& corner : soup.points)
        ASSERT_LE(quick.distance, point.DistanceTo(corner) + 1e-14);
    }
  }
  QORPolyPointMeshDistance::Result none;
  const auto empty = QORPolyPointMeshDistanceAccelerator::New(*test::MakeMesh({}));
  EXPECT_EQ(QORPolyPointMeshDistance().Run({}, *empty, none), E_FAIL);
}

/// The squared distance to the plane with that unit normal through that point.
QORPolyQ3Solver PlaneQuadric(const QORMathVector& n, const QORMathPoint& through) {
  // The square of n * x - d, with d as the plane's distance from the origin, is stored without
  // doubling the mixed and linear terms. For n = (1, 0, 0) through x = 2 the entries that are not
  // zero are 1, -2 and 4, and at x = 5 they give 25 - 2 * 2 * 5 + 4 = 9.
  const double d = n * (through - QORMathPoint());
  return {{n.x * n.x, n.x * n.y, n.y * n.y, n.x * n.z, n.y * n.z, n.z * n.z, -d * n.x, -d * n.y, -d * n.z,
           d * d}};
}

TEST(Quadrics, ThreePlanesGiveTheirCornerAndTwoGiveNone) {
  test::Random random(2);
  const auto solver = QORPolyQMSolver::New(3, 2);
  for (int i = 0; i < test::Cases(100); ++i) {
    const QORMathTransformation turn = test::RandomMotion(random);
    const QORMathPoint corner = DrawPoint(random, 100), other = DrawPoint(random, 100);
    // PlaneQuadric needs unit normals, and 0.36 + 0.64 = 1 keeps these so. They are independent
    // but not at right angles, so the three planes meet in one point.
    const QORMathVector normals[] = {turn * QORMathVector(1, 0, 0), turn * QORMathVector(0.6, 0.8, 0),
                                     turn * QORMathVector(0, 0.6, 0.8)};
    QORPolyQ3Solver first = PlaneQuadric(normals[0], corner);
    const QORPolyQ3Solver second = PlaneQuadric(normals[1], corner), third = PlaneQuadric(normals[2], corner);
    double position[3], values[6];
    // Two planes share a whole line on which the sum is zero, so there is no single best position
    // to return.
    solver->SetCoefficients(first.coefficients.data(), second.coefficients.data());
    EXPECT_EQ(solver->Solve(position, values), E_FAIL);

    // Quadrics add up entry by entry. The third plane goes into the first quadric because the
    // solver takes just two.
    for (int k = 0; k < 10; ++k) first.coefficients[k] += third.coefficients[k];
    solver->SetCoefficients(first.coefficients.data(), second.coefficients.data());
    // One value that wants to be x + 5: (s - x - 5)^2. The second layer has none.
    const double data[] = {1, -5}, cross[] = {-1, 0, 0};
    // At a fixed x the terms s * s - 2 * x * s - 10 * s are least at s = x + 5. The arrays hold
    // half of the linear and mixed factors, as the quadrics do.
    solver->SetLayerSize(1, 0);
    solver->SetCoefficientsData(data, data, 0);
    solver->SetCoefficientsDataPos(cross, cross, 0);
    ASSERT_EQ(solver->Solve(position, values), S_OK);
    EXPECT_LT(corner.DistanceTo({position[0], position[1], position[2]}), 1e-10);
    EXPECT_NEAR(values[0], corner.x + 5, 1e-10);
    EXPECT_EQ(values[3], QORdoubleMax);

    double squares = 0;
    for (const QORMathVector& normal : normals) squares += std::pow(normal * (other - corner), 2);
    const double coordinates[] = {other.x, other.y, other.z};
    EXPECT_NEAR(solver->Evaluate(coordinates), squares, 1e-8);
    EXPECT_NEAR(first.Multiply(other) + second.Multiply(other), squares, 1e-8);
  }
}

/// Such triangles stand in many files, where a point lies on the side of a neighbour.
TEST(Quadrics, OfFlatTrianglesAreNowhereBelowZero) {
  test::Random random(3);
  const auto solver = QORPolyQMSolver::New(3, 0);
  for (int i = 0; i < test::Cases(100); ++i) {
    const QORMathPoint start = DrawPoint(random, 100), end = DrawPoint(random, 100);
    // All three corners lie on one line, so their cross product gives no usable normal. The
    // quadric must still vanish on that line and, but for rounding, stay at zero or above
    // elsewhere.
    const QORMathPoint corners[] = {start + (end - start) * 0.3, start, end}, beside = DrawPoint(random, 100);
    double quadric[10] = {};
    Poly::ComputeTriangleQuadric(corners, quadric);
    solver->SetCoefficients(quadric, nullptr);
    EXPECT_NEAR(solver->Evaluate(end.data()), 0, 1e-8);
    EXPECT_GT(solver->Evaluate(beside.data()), -1e-8);
  }
}

TEST(BodyTreeSet, HoldsItsBodiesWhereTheyArePut) {
  QORPolyBodyBVHTreeSet scene;
  const QORMathTransformation shift(QORMathVector(10, 0, 0));
  ASSERT_EQ(scene.AddPolyBody(7, *test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1})), &shift), S_OK);
  EXPECT_NEAR(scene.GetObjectNode(7)->GetBox().high[0], 11, 1e-4);
  // An id can be taken once only. The second body is refused although it would lie elsewhere,
  // without the shift.
  EXPECT_TRUE(FAILED(scene.AddPolyBody(7, *test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1})))));
}

}  // namespace
