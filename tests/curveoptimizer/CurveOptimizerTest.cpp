/*
 * Pulls curves that lie on a triangle mesh tight or toward given surfaces, then parts the mesh
 * into faces along them, and checks both steps against plain geometry. A typical test builds a
 * body with one face from a soup, draws curves with AddCurve, calls Run, and hands the body that
 * it returns to PostProc. Other tests give curves straight to PostProc, or drive Energy, Descent,
 * Walker or OptimizeTopology alone. The fixture shares one optimizer within a test and catches
 * what goes to QORZULOutput. Soup indices count from 0 but mesh vertices, triangles, faces and
 * edges from 1, hence the many shifts by one.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <set>
#include <sstream>

#include "Bodies.h"
#include "Measures.h"
#include "MeshCurvesDescent.h"
#include "PlainDistances.h"
#include "PolyDisjointSets.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBoundingEdgesCreator.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyMeshCurveOptimizer.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellQueries.h"
#include "QORPolyLine.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORProgressCallback.h"
#include "QORZULOutput.h"

namespace {

using namespace Poly::MeshCurves;
using Body = zul::SharedPtr<QORPolyBody>;
using Surface = zul::SharedPtr<QORPolyMathSurface>;

// Sets both lengths whatever the kind is, so a caller with mixed kinds can pass them for planes
// too.
Surface MakeSurface(QORPolyMathSurface::Kind kind, const QORMathPoint& origin, const QORMathVector& direction,
                    double radius = 0, double second = 0) {
  const Surface surface = zul::MakeShared<QORPolyMathSurface>();
  surface->kind = kind;
  surface->origin = origin;
  surface->direction = direction;
  surface->radius = radius;
  surface->second = second;
  return surface;
}

/// An edge through the vertices of the mesh that are nearest to the points.
QORPolyEdge* AddCurve(QORPolyBody& body, const test::Soup& soup, const std::vector<QORMathPoint>& points,
                      QORPolyVertex* start, QORPolyVertex* end, const Surface& left = {},
                      const Surface& right = {}) {
  const Curve curve = Curve::Attach(QORPolyMeshCurve::New(body.GetFace(1)->GetMesh()));
  for (const QORMathPoint& point : points) {
    // A linear search on the soup, not on the mesh of the body. The mesh may therefore be a moved
    // copy of the soup, as long as its vertices keep their order. Of equally near vertices the
    // first one wins.
    const auto nearest = std::min_element(
        soup.points.begin(), soup.points.end(),
        [&](const auto& p, const auto& q) { return point.SquareDistanceTo(p) < point.SquareDistanceTo(q); });
    // The index in the soup counts from 0 and the vertex number in the mesh from 1.
    curve->AppendVertex(QORPolyMeshPointDef(static_cast<int>(nearest - soup.points.begin()) + 1));
  }
  // A curve without a start vertex is a closed one, so its first point must not be repeated at the
  // end.
  curve->SetClosed(!start);
  // The left surface goes with orientation 1 and the right one with -1. A null surface adds no
  // layer, so a curve may have a support on one side, on both or on neither.
  for (const int orientation : {1, -1}) {
    const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
    support->surface = orientation > 0 ? left : right;
    support->orientation = orientation;
    if (support->surface) curve->AddLayer(support.get());
  }
  return body.MakeEdge(curve.get(), start, end);
}

// A flat sheet of 40 by 40 in 20 by 20 cells, so the vertices are 2 apart and points with even
// coordinates are hit exactly. The generator is there just to fill the parameter.
test::Soup Plane() {
  test::Random unused(0);
  return test::Sheet(40, 40, 20, 20, 0, unused);
}

/// A cup of radius 20 and height 20 whose flat top is at z = 0: rings of 60 points, 2 apart.
test::Soup Cup() {
  test::Soup cup{{{0, 0, 0}}, {}};
  for (int ring = 1; ring <= 20; ++ring)
    for (int k = 0; k < 60; ++k) {
      // Rings 1 to 10 widen from radius 2 to 20 at z = 0 and form the top. Rings 11 to 20 keep
      // radius 20 and go down from z = -2 to z = -20.
      const double radius = 2 * std::min(ring, 10), angle = QOR2PI * k / 60;
      cup.points.push_back(
          {radius * std::cos(angle), radius * std::sin(angle), -2.0 * std::max(ring - 10, 0)});
      // Point 0 is the centre, so ring r starts at index 60 * r - 59: ring 1 at 1, ring 5 at 241.
      // The remainder joins the last point of a ring to its first.
      const int own = 60 * ring - 59 + k, next = 60 * ring - 59 + (k + 1) % 60;
      // The first ring forms a fan around the centre, as there is no ring within it. Further rings
      // get two triangles for each of their 60 steps.
      cup.triangles.push_back({ring == 1 ? 0 : own - 60, own, next});
      if (ring > 1) cup.triangles.push_back({own - 60, next, next - 60});
    }
  return cup;
}

// Catches the output in a string for the length of one test. Settings made on the shared optimizer
// stay until that test ends, so tests that compare settings make optimizers of their own.
class CurveOptimizer : public testing::Test {
 protected:
  // Puts the former stream back before the members go, as the output would otherwise point to a
  // string stream that no longer exists.
  ~CurveOptimizer() override { QORZULOutput::SetOut(_before); }

  QORPolyBodyMeshCurveOptimizer optimizer{QORGetDefaultTolerance(), nullptr};
  std::ostringstream text;

 private:
  // Must be declared after the text: members are initialized in the order of their declaration,
  // and the stream has to exist when it is handed over.
  std::ostream* _before = QORZULOutput::SetOut(&text);
};

// Compares the computed gradient with central differences of the energy, one coordinate at a time,
// with all three weights above zero so that an error in any term shows.
TEST_F(CurveOptimizer, GradientsAreThoseOfTheEnergies) {
  test::Random random(1);
  const auto draw = [&] {
    // A motion turns a vector along x, which gives a random direction with a length from 1 to 3.
    return test::RandomMotion(random) * QORMathVector(test::Uniform(random, 1, 3), 0, 0);
  };
  const QORPolyMathSurface::Kind kinds[] = {QORPolyMathSurface::Plane, QORPolyMathSurface::Cylinder,
                                            QORPolyMathSurface::Sphere, QORPolyMathSurface::Torus,
                                            QORPolyMathSurface::Cone};
  for (int round = 0; round < 10; ++round) {
    // Half the round number picks the kind, so each of the five kinds comes up twice: in the even
    // round with a closed curve and in the odd one with fixed ends. The direction is handed over
    // without being normalized.
    const Surface surface = MakeSurface(kinds[round / 2], {0.1, 0.2, 0.3}, draw(), 1.5, 0.4);
    const Energy energy{.tension = 0.2,
                        .canonics = 0.3,
                        .curvature = 0.5,
                        .surfaces = {surface.get()},
                        .isClosed = round % 2 == 0,
                        .hasFixedEnds = round % 2 == 1};
    std::vector<QORMathPoint> points;
    std::vector<QORMathVector> normals;
    for (int i = 0; i < 6; ++i) {
      points.push_back(QORMathPoint() + draw());
      normals.push_back(draw().Normalized());
    }
    const std::vector<QORMathVector> gradient = energy.ComputeGradient(points, normals);
    // The flag counts as 0 or 1. With fixed ends the loop runs from 1 to 4 and leaves out the
    // ends, whose energy still depends on their place although they may not move; otherwise it
    // runs from 0 to 5.
    for (int i = energy.hasFixedEnds; i < 6 - energy.hasFixedEnds; ++i)
      for (int axis = 0; axis < 3; ++axis) {
        std::vector<QORMathPoint> above = points, below = points;
        above[i][axis] += 1e-6;
        below[i][axis] -= 1e-6;
        // The two places are 2e-6 apart, hence the divisor.
        EXPECT_NEAR(gradient[i][axis],
                    (energy.ComputeEnergy(above, normals) - energy.ComputeEnergy(below, normals)) / 2e-6,
                    1e-6);
      }
  }
}

// Drives the descent step by step on a ball and watches the energy, then lets it run to its end on
// three points whose best position is known.
TEST_F(CurveOptimizer, NoStepAboveTheFloorRaisesTheEnergy) {
  const test::Soup ball = test::Sphere({}, 20, 8);
  const auto mesh = test::MakeMesh(ball);
  const Walker walker(*mesh, QORGetDefaultTolerance());
  const Descent descent{walker, 1, 1e-3, 500, true, 1e-4};
  // The energy has tension 0.3, no canonics, curvature 0.7 and no surfaces, and belongs to an open
  // curve with fixed ends.
  Unit unit{{}, {0.3, 0, 0.7, {}, false, true}};
  // Takes 30 vertices by their numbers, whether or not they are neighbours. The rough curve that
  // results leaves the descent enough to do.
  for (int vertex = 20; vertex < 50; ++vertex)
    unit.points.push_back(walker.Locate(QORPolyMeshPointDef(vertex)));
  int nbSteps = 0;
  // ComputeOptimalStepSize both moves the points of the unit and changes its step, so the loop
  // ends as soon as the step has shrunk to 1e-3.
  for (unit.step = 1; unit.step > 1e-3 && nbSteps < 300; ++nbSteps) {
    const double before = descent.ComputeEnergy(unit.energy, unit.points);
    ASSERT_EQ(descent.ComputeOptimalStepSize(unit, descent.ComputeGradient(unit)), S_OK);
    // Once the step is down at the floor, the energy may rise, so that last step is exempt.
    EXPECT_TRUE(unit.step <= 1e-3 || descent.ComputeEnergy(unit.energy, unit.points) <= before);
  }
  // Without this, a step that fell to the floor at once would pass the loop with next to nothing
  // tested.
  EXPECT_GT(nbSteps, 3);

  std::vector<QORMathPoint> free = {{0, 0, 0}, {5, 5, 5}, {2, 0, 0}};
  // With tension alone and the ends held at x = 0 and x = 2, the middle point has to come from (5,
  // 5, 5) to (1, 0, 0). These are bare points in space, and neither the start nor the goal lies on
  // the ball that the walker knows.
  EXPECT_EQ(descent.GradientDescent({0.2, 0, 0, {}, false, true}, free), S_OK);
  EXPECT_LT((free[1] - QORMathPoint(1, 0, 0)).Norm(), 1e-3);
}

// Runs the same zigzag on four shapes and in three positions each. The results have to be shorter,
// lie on the mesh, and agree with one another once the motion is taken into account.
TEST_F(CurveOptimizer, AZigzagGetsShorterAndStaysOnTheMeshHoweverItIsTurned) {
  test::Random random(2);
  test::Soup bumpy = test::Sphere({}, 20, 16);
  // Moves each vertex in or out by up to one percent, which makes the ball uneven but leaves its
  // triangles as they are.
  for (QORMathPoint& p : bumpy.points) p = p * test::Uniform(random, 0.99, 1.01);
  const test::Soup soups[] = {Plane(), Cup(), test::Sphere({}, 20, 16), bumpy};
  for (int shape = 0; shape < 4; ++shape) {
    std::vector<QORMathPoint> zigzag;
    for (int i = 0; i <= 12; ++i) {
      // The side swings between 0 and 4.1, as the remainder is taken first. On the sheet this
      // gives y = 14 and 18.1, of which the latter snaps to the vertices at 18.
      const double angle = 0.21 * i + 0.01, side = i % 2 * 4.1;
      zigzag.push_back(shape == 0 ? QORMathPoint(4 + 2 * i, 14 + side, 0)
                                  : QORMathPoint(20 * std::cos(angle), 20 * std::sin(angle), -4 - side));
    }
    std::vector<QORMathPoint> unturned;
    // The unmoved position must come first, as its result is what the other two are compared with.
    for (const QORMathTransformation& motion :
         {QORMathTransformation(), test::RandomMotion(random), test::RandomMotion(random)}) {
      const Body body = test::MakeBody(test::Moved(soups[shape], motion));
      QORPolyVertex *const start = body->MakeVertex(), *const end = body->MakeVertex();
      // The vertices are looked up in the soup that was not moved, so the curve starts from the
      // same vertex numbers in all three positions.
      const QORPolyMeshCurve& before = *GetMeshCurve(AddCurve(*body, soups[shape], zigzag, start, end));
      // The input must not be changed in place, because its curve is still read below as the one
      // before.
      const Body result = optimizer.Run(*body, nullptr, nullptr, false);
      const QORPolyMeshCurve& after = *GetMeshCurve(result->GetEdge(1));
      // On the sheet the zigzag measures 12 * hypot(2, 4) = 53.7 and the straight way from x = 4
      // to x = 28 is 24, a share of 0.447. The limit of 0.45 thus asks for a curve that is nearly
      // straight. The round shapes have a looser limit.
      EXPECT_LT(ComputeCurveLength(after), (shape == 0 ? 0.45 : 0.8) * ComputeCurveLength(before)) << shape;
      EXPECT_EQ(optimizer.ComputeRegularityQuality(result), 1);
      const std::vector<QORMathPoint> points = GetPositions(after);
      EXPECT_EQ(points.front(), GetPositions(before).front());
      if (unturned.empty()) unturned = points;
      for (std::size_t i = 0; i < points.size(); ++i) {
        // Measured on the curve in the unmoved position, since the soup is not moved either.
        EXPECT_LT(test::Distance(unturned[i], soups[shape]), 1e-9);
        EXPECT_LT((motion * unturned[i] - points[i]).Norm(), 1e-6) << shape;
      }
    }
  }
}

// Compares the final length of one zigzag under different settings, between a free run as the
// lower mark and a run without any pull as the upper one.
TEST_F(CurveOptimizer, EachSettingHoldsTheCurveBack) {
  const test::Soup plane = Plane();
  // Builds body, curve and optimizer anew in each call, so that no setting reaches the next
  // measurement.
  const auto lengthAfter = [&](const std::function<void(QORPolyBodyMeshCurveOptimizer&)>& set) {
    std::vector<QORMathPoint> zigzag;
    for (int i = 0; i <= 12; ++i) zigzag.emplace_back(4 + 2 * i, 14 + i % 2 * 4.1, 0);
    const Body body = test::MakeBody(plane);
    QORPolyVertex *const start = body->MakeVertex(), *const end = body->MakeVertex();
    AddCurve(*body, plane, zigzag, start, end);
    QORPolyBodyMeshCurveOptimizer own(QORGetDefaultTolerance(), nullptr);
    set(own);
    // The body that Run returns lives just until the end of this expression, so the length has to
    // be taken within it.
    return ComputeCurveLength(*GetMeshCurve(own.Run(*body, nullptr, nullptr, false)->GetEdge(1)));
  };
  const double free = lengthAfter([](auto&) {});
  // The curve has no surfaces, so with tension and curvature at zero nothing pulls at it and it
  // must keep its length.
  const double untouched = lengthAfter([](auto& own) {
    own.SetTensionWeight(0);
    own.SetCurvatureWeight(0);
  });
  // Twelve steps of 2 along and 4 across, about 53.7; the 4.1 above has snapped to the vertices.
  EXPECT_NEAR(untouched, 12 * std::hypot(2, 4), 1e-9);
  EXPECT_LT(free, 0.45 * untouched);
  const std::pair<const char*, std::function<void(QORPolyBodyMeshCurveOptimizer&)>> settings[] = {
      {"few sweeps", [](auto& own) { own.SetNbMaxIters(2); }},
      {"large residue", [](auto& own) { own.SetMaxResidue(100); }},
      {"short steps",
       [](auto& own) {
         own.SetOptimStepSize(false);
         own.SetStepSize(1e-4);
       }},
  };
  // Each setting must leave the curve at least five percent longer than the free run does, yet
  // still let it get somewhat shorter. This tells a descent that is held back from one that does
  // not run.
  for (const auto& [name, set] : settings) {
    EXPECT_GT(lengthAfter(set), 1.05 * free) << name;
    EXPECT_LT(lengthAfter(set), untouched) << name;
  }
}

/// With one sweep in each stage, a zigzag is still long when short edges go, and shorter afterwards.
TEST_F(CurveOptimizer, EdgesThatGetShortLaterGoOnlyInFurtherStages) {
  const test::Soup plane = Plane();
  // Two curves meet at one vertex: a zigzag of length 6 * hypot(2, 4) = 26.8, whose ends are 12
  // apart, and a straight one of about 43.
  const auto run = [&](double shortest, bool repeats) {
    const Body body = test::MakeBody(plane);
    QORPolyVertex* const vertex = body->MakeVertex();
    std::vector<QORMathPoint> zigzag;
    for (int i = 0; i <= 6; ++i) zigzag.emplace_back(2 * i, 2 + i % 2 * 4, 0);
    AddCurve(*body, plane, zigzag, body->MakeVertex(), vertex);
    AddCurve(*body, plane, {{12, 2, 0}, {24, 20, 0}, {36, 38, 0}}, vertex, body->MakeVertex());
    QORPolyBodyMeshCurveOptimizer own(QORGetDefaultTolerance(), nullptr);
    own.SetNbMaxIters(1);
    // In spite of the setter's name, this is the length below which an edge goes.
    own.SetMaxEdgeLength(shortest);
    own.SetMultipleTopoOptim(repeats);
    return own.Run(*body, nullptr, nullptr, false);
  };
  // With a limit of 0.1 no edge is short enough to go, so this measures how long the zigzag is
  // after its single sweep.
  const double length = ComputeCurveLength(*GetMeshCurve(run(0.1, false)->GetEdge(1)));
  // The limit lies just above the final length but below the length at the time when short edges
  // go. A single stage therefore keeps both edges, while further stages find the zigzag short
  // enough, which leaves one.
  EXPECT_EQ(run(1.001 * length, false)->GetNbEdges(), 2);
  EXPECT_EQ(run(1.001 * length, true)->GetNbEdges(), 1);
}

// Draws a jagged closed curve around the edge of the cup, where a plane and a cylinder meet, and
// follows it through the descent and the split into top and wall.
TEST_F(CurveOptimizer, ARaggedRimComesNearerToItsCircleAndPartsTwoFaces) {
  const test::Soup cup = Cup();
  const Body body = test::MakeBody(cup);
  const Surface top = MakeSurface(QORPolyMathSurface::Plane, {}, {0, 0, 1});
  const Surface wall = MakeSurface(QORPolyMathSurface::Cylinder, {}, {0, 0, 1}, 20);
  test::Random random(3);
  std::vector<QORMathPoint> rim;
  // The offset 60 * n leads to ring n + 1, so the points come from rings 8 to 12: radius 16, 18 or
  // 20 on the top, or 2 or 4 down the wall. One point is taken at each of the 60 angles.
  for (int k = 0; k < 60; ++k) rim.push_back(cup.points[1 + 60 * test::UniformInt(random, 7, 11) + k]);
  AddCurve(*body, cup, rim, nullptr, nullptr, top, wall);
  // The mean distance to the circle of radius 20 at z = 0. The curve is fetched from the body in
  // each call, so the same lambda measures before and after a run in place.
  const auto meanDistance = [&] {
    double sum = 0;
    for (const QORMathPoint& p : GetPositions(*GetMeshCurve(body->GetEdge(1))))
      sum += std::hypot(std::hypot(p.x, p.y) - 20, p.z);
    return sum / 60;
  };
  const double before = meanDistance();

  // Notes the number of coordinates that the observer is shown: 60 points with three coordinates
  // each make 180.
  struct Watcher final : QORPolyBodyMeshCurveOptimizer::Observer {
    void ReactToEdgeDescent(const QORPolyBody&, const std::vector<std::vector<double>>& positions,
                            const std::vector<std::vector<int>>&) override {
      nbCoordinates = positions[0].size();
    }
    std::size_t nbCoordinates = 0;
  } watcher;
  QORProgressCallback progress;
  Body result = optimizer.Run(*body, &progress, &watcher, true);
  // In place, the result is the very body that was given, which is why the distance can be
  // measured on it below.
  ASSERT_EQ(result, body);
  EXPECT_EQ(watcher.nbCoordinates, 180u);
  EXPECT_LT(meanDistance(), before / 5);
  EXPECT_GT(optimizer.ComputeCanonicsQuality(result), 0.7);  // about half before

  ASSERT_EQ(optimizer.PostProc(result), S_OK);
  ASSERT_EQ(result->GetNbFaces(), 2);
  // PostProc has put another body into the result, and the one that was given still has its single
  // edge.
  EXPECT_EQ(body->GetNbEdges(), 1);
  EXPECT_NEAR(test::Area(test::ToSoup(*result)), test::Area(cup), 1e-3);
  for (const QORPolyFace* const face : result->GetFaces()) {
    // The top is a disc of 400 pi and the wall a band of 2 pi * 20 * 20 = 800 pi, so 600 pi tells
    // them apart.
    const bool isTop = test::Area(test::ToSoup(*face->GetMesh())) < 600 * QORPI;
    EXPECT_NEAR(test::Area(test::ToSoup(*face->GetMesh())), isTop ? 400 * QORPI : 800 * QORPI, 60);
    // Seen from above, the rim runs counterclockwise, so the top lies on its left and takes the
    // left surface.
    EXPECT_EQ(QORPolyMathSurfaceSupport::Find(*face->GetSurface())->surface, isTop ? top : wall);
  }
}

// Checks that removing short edges and loops merges their vertices, and that curves with a common
// vertex still end at exactly the same point after the descent.
TEST_F(CurveOptimizer, CurvesStayTogetherShortOnesGoAndTheFacesAddUp) {
  // Four meridians, of which two reach the north pole only over a short edge, and a tiny loop at the south
  // pole.
  const test::Soup ball = test::Sphere({}, 20, 12);
  for (const bool inPlace : {true, false}) {
    const Body body = test::MakeBody(ball);
    QORPolyVertex* const north = body->MakeVertex();
    QORPolyVertex* const beside = body->MakeVertex();
    QORPolyVertex* const south = body->MakeVertex();
    const QORMathPoint pole(0, 0, 20), nearPole(2, 0, 20), bottom(0, 0, -20);
    // A plane beside the poles, given to the first meridian alone, so that the common south vertex
    // has a reason to leave its place.
    const Surface draws = MakeSurface(QORPolyMathSurface::Plane, {0, 0.5, 0}, {0, 1, 0});
    for (int k = 0; k < 4; ++k) {
      // The longitudes are -45, 45, 135 and 225 degrees. The first two meridians start beside the
      // pole and the others at the pole itself.
      const double longitude = QORPIBY2 * k - QORPIBY4;
      std::vector<QORMathPoint> points = {k < 2 ? nearPole : pole};
      for (int i = 1; i < 10; ++i) {
        // Every second point is turned by 0.15 radians, which makes the meridians ragged.
        const double latitude = QORPI * i / 10, wobble = longitude + i % 2 * 0.15;
        points.push_back(QORMathPoint(std::sin(latitude) * std::cos(wobble),
                                      std::sin(latitude) * std::sin(wobble), std::cos(latitude)) *
                         20);
      }
      points.push_back(bottom);
      AddCurve(*body, ball, points, k < 2 ? beside : north, south, k == 0 ? draws : nullptr);
    }
    // The short edge measures about 2 and the loop has no length, so both fall under the limit of
    // 4 set below and the six edges become four.
    AddCurve(*body, ball, {pole, nearPole}, north, beside);
    AddCurve(*body, ball, {bottom, bottom}, south, south);
    optimizer.SetMaxEdgeLength(4);
    optimizer.SetCanonicsWeight(0.001);
    Body result = optimizer.Run(*body, nullptr, nullptr, inPlace);
    ASSERT_EQ(result->GetNbEdges(), 4);
    EXPECT_EQ(body->GetNbEdges(), inPlace ? 4 : 6);
    const std::vector<QORMathPoint> first = GetPositions(*GetMeshCurve(result->GetEdge(1)));
    // The end has to have moved, otherwise the comparison of the ends below would hold without any
    // common motion.
    EXPECT_NE(first.back(), bottom);
    for (const QORPolyEdge* const edge : result->GetEdges()) {
      // Equal starts show that the vertices north and beside have become one.
      EXPECT_EQ(GetPositions(*GetMeshCurve(edge)).front(), first.front());
      EXPECT_EQ(GetPositions(*GetMeshCurve(edge)).back(), first.back());
    }
    ASSERT_EQ(optimizer.PostProc(result), S_OK);
    // Four curves between the same two points cut a ball into four faces.
    EXPECT_EQ(result->GetNbFaces(), 4);
    EXPECT_EQ(QORPolyIsSolidBody(*result), S_OK);
    EXPECT_NEAR(test::Area(test::ToSoup(*result)), test::Area(ball), 1e-2);
    EXPECT_EQ(QORPolyBodyChecker::FullCheck(*result), S_OK);
  }
}

TEST_F(CurveOptimizer, AShellThatNoCurveTouchesStays) {
  const test::Soup cup = Cup(), both = test::Together({cup, test::Box({50, 0, 0}, {60, 10, 10})});
  Body body = test::MakeBody(both);
  // Index 241 is where the fifth ring starts, whose radius is 10. The two iterators below stand
  // for a range of 60 points, not for a list of two.
  const auto fifthRing = cup.points.begin() + 1 + 4 * 60;
  AddCurve(*body, both, {fifthRing, fifthRing + 60}, nullptr, nullptr);
  ASSERT_EQ(optimizer.PostProc(body), S_OK);
  // The ring parts the cup in two, and the box, which no curve touches, makes the third face.
  EXPECT_EQ(body->GetNbFaces(), 3);
  EXPECT_NEAR(test::Area(test::ToSoup(*body)), test::Area(both), 1e-6);
}

// A loop without length sits where two curves meet. Once it is gone, the two must become one edge,
// whichever way they ran.
TEST_F(CurveOptimizer, EdgesJoinWhereAShortLoopWas) {
  const test::Soup plane = Plane();
  const QORMathPoint a(2, 2, 0), middle(10, 10, 0), b(30, 10, 0);
  // Bit 0 turns the edge to a around and bit 1 the edge to b, which covers the four combinations
  // of directions.
  for (int turns = 0; turns < 4; ++turns) {
    const Body body = test::MakeBody(plane);
    QORPolyVertex* const vertex = body->MakeVertex();
    for (const auto& [far, leaves] : {std::pair(a, turns & 1), std::pair(b, turns & 2)})
      leaves ? AddCurve(*body, plane, {middle, far}, vertex, body->MakeVertex())
             : AddCurve(*body, plane, {far, middle}, body->MakeVertex(), vertex);
    AddCurve(*body, plane, {middle, middle}, vertex, vertex);
    ASSERT_EQ(OptimizeTopology(*body, Walker(*body->GetFace(1)->GetMesh(), QORGetDefaultTolerance()), 1), 1);
    ASSERT_EQ(body->GetNbEdges(), 1);
    const std::vector<QORMathPoint> points = GetPositions(*GetMeshCurve(body->GetEdge(1)));
    // The joined edge may run either way.
    EXPECT_TRUE(points == (std::vector{a, middle, b}) || points == (std::vector{b, middle, a}));
    // The middle vertex is made first, so the far ends of a and b have the numbers 2 and 3. The
    // start vertex must fit the direction that the points have taken.
    EXPECT_EQ(body->GetEdge(1)->GetStartVertex(), body->GetVertex(points[0] == a ? 2 : 3));
  }
}

// Neither figure crosses itself at a given point of a curve, so the split has to find the crossing
// by itself.
TEST_F(CurveOptimizer, CurvesThatCrossInsideATrianglePartTheFacesThatTheyEnclose) {
  const test::Soup plane = Plane();
  test::Random random(4);
  for (const bool isBowTie : {false, true}) {
    const Body body = test::MakeBody(test::Moved(plane, test::RandomMotion(random)));
    if (isBowTie) {
      // The second and fourth sides of this closed curve are upright and the other two cross: two
      // lobes and the rest of the sheet make three faces.
      AddCurve(*body, plane, {{4, 4, 0}, {30, 18, 0}, {30, 6, 0}, {4, 22, 0}}, nullptr, nullptr);
    } else {
      // Two lines from border to border, which cross and leave four faces.
      AddCurve(*body, plane, {{0, 10, 0}, {40, 24, 0}}, body->MakeVertex(), body->MakeVertex());
      AddCurve(*body, plane, {{12, 0, 0}, {18, 40, 0}}, body->MakeVertex(), body->MakeVertex());
    }
    Body result = body;
    ASSERT_EQ(optimizer.PostProc(result), S_OK);
    EXPECT_EQ(result->GetNbFaces(), isBowTie ? 3 : 4);
    EXPECT_NEAR(test::Area(test::ToSoup(*result)), 1600, 1e-9);
    // The outline of the sheet had no edges, and the split makes only those of the curves.
    ASSERT_EQ(QORPolyBodyBoundingEdgesCreator().Run(*result), S_OK);
    EXPECT_EQ(QORPolyBodyChecker::FullCheck(*result), S_OK);
  }
}

// A fork hangs on the border by an edge of length 2. When that edge goes, the branches must take
// over its border vertex and not the inner one.
TEST_F(CurveOptimizer, CurvesStillReachTheBorderWhenAShortEdgeThereGoes) {
  const test::Soup plane = Plane();
  const QORMathPoint onBorder(0, 20, 0), fork(2, 20, 0);
  for (const bool startsOnBorder : {true, false}) {
    const Body body = test::MakeBody(plane);
    QORPolyVertex *const outer = body->MakeVertex(), *const inner = body->MakeVertex();
    startsOnBorder ? AddCurve(*body, plane, {onBorder, fork}, outer, inner)
                   : AddCurve(*body, plane, {fork, onBorder}, inner, outer);
    AddCurve(*body, plane, {fork, {20, 24, 0}, {40, 36, 0}}, inner, body->MakeVertex());
    AddCurve(*body, plane, {fork, {20, 16, 0}, {40, 4, 0}}, inner, body->MakeVertex());
    optimizer.SetMaxEdgeLength(3);
    Body result = optimizer.Run(*body, nullptr, nullptr, false);
    EXPECT_EQ(result->GetNbEdges(), 2);
    ASSERT_EQ(optimizer.PostProc(result), S_OK);
    // If the branches still met at the fork, the parts above and below would be connected on its
    // left and there would be two faces.
    EXPECT_EQ(result->GetNbFaces(), 3);
  }
}

TEST_F(CurveOptimizer, ACurveAlongTheBorderStaysAndLeavesTheMeshOfTheInputAlone) {
  const test::Soup plane = Plane();
  const Body body = test::MakeBody(plane);
  // Pulls across the border, toward y = 5, at a curve that runs along y = 0.
  const Surface above = MakeSurface(QORPolyMathSurface::Plane, {0, 5, 0}, {0, 1, 0});
  const std::vector<QORMathPoint> points = {{0, 0, 0}, {2, 0, 0}, {4, 0, 0}, {6, 0, 0}};
  AddCurve(*body, plane, points, body->MakeVertex(), body->MakeVertex(), above, above);
  Body result = optimizer.Run(*body, nullptr, nullptr, false);
  EXPECT_EQ(GetPositions(*GetMeshCurve(result->GetEdge(1))), points);
  ASSERT_EQ(optimizer.PostProc(result), S_OK);
  // Nothing lies beyond the border, so the curve has no second side to part off.
  EXPECT_EQ(result->GetNbFaces(), 1);
  // The surface has been given to the face of the result, and the face of the input must not have
  // received it.
  EXPECT_FALSE(QORPolyMathSurfaceSupport::Find(*body->GetFace(1)->GetSurface()));
}

TEST_F(CurveOptimizer, EndsOnTheBorderSlideAlongItToTheLevel) {
  const test::Soup plane = Plane();
  const Body body = test::MakeBody(plane);
  // The level lies between the rows of vertices at 20 and 22, so the curve cannot reach it by
  // staying on vertices.
  const Surface level = MakeSurface(QORPolyMathSurface::Plane, {0, 20.5, 0}, {0, 1, 0});
  AddCurve(*body, plane, {{0, 8, 0}, {14, 12, 0}, {26, 24, 0}, {40, 30, 0}}, body->MakeVertex(),
           body->MakeVertex(), level);
  Body result = optimizer.Run(*body, nullptr, nullptr, false);
  const std::vector<QORMathPoint> points = GetPositions(*GetMeshCurve(result->GetEdge(1)));
  // The ends started at y = 8 and y = 30. They have to reach the level while they stay on the left
  // and right borders.
  EXPECT_LT(points.front().DistanceTo({0, 20.5, 0}), 2e-3);
  EXPECT_LT(points.back().DistanceTo({40, 20.5, 0}), 2e-3);
  ASSERT_EQ(optimizer.PostProc(result), S_OK);
  EXPECT_EQ(result->GetNbFaces(), 2);
}

TEST_F(CurveOptimizer, ACodeTellsThatNoCurvePartsTheMesh) {
  const test::Soup plane = Plane();
  const QORMathPoint inside(10, 10, 0);
  // The first curve has both its points at one place, and the second ends within the sheet without
  // reaching a border.
  for (const QORMathPoint& end : {inside, QORMathPoint(30, 20, 0)}) {
    Body body = test::MakeBody(plane);
    AddCurve(*body, plane, {inside, end}, body->MakeVertex(), body->MakeVertex());
    // S_FALSE counts as success for code that tests with SUCCEEDED, so callers must compare with
    // it to learn that nothing was parted. The edge is gone from the body nevertheless.
    EXPECT_EQ(optimizer.PostProc(body), S_FALSE);
    EXPECT_EQ(body->GetNbFaces(), 1);
    EXPECT_EQ(body->GetNbEdges(), 0);
  }
}

TEST_F(CurveOptimizer, OnLargeTrianglesABorderStaysWhereItsCurveWas) {
  // A square of two triangles, and a curve from side to side that passes close beside the diagonal. The last
  // square is as small as parts in files that measure in metres.
  for (const auto& [level, side] : {std::pair(3, 1000.0), {4, 1000.0}, {5, 1000.0}, {1, 0.01}}) {
    // For a side of 1000 this is 0.35, which puts the given point at (500.35, 499.65), about half
    // a unit from the diagonal.
    const double aside = 0.00035 * side;
    const QORMathPoint given(side / 2 + aside, side / 2 - aside, 0);
    const QORTolerance tolerance = GetIsolatedScaledQORTolerance(level);
    Body body =
        test::MakeBody({{{0, 0, 0}, {side, 0, 0}, {side, side, 0}, {0, side, 0}}, {{0, 1, 2}, {0, 2, 3}}});
    const Curve curve = Curve::Attach(QORPolyMeshCurve::New(body->GetFace(1)->GetMesh()));
    // A quarter of the way along the bottom side, at (side / 4, 0).
    curve->AppendVertex(QORPolyMeshPointDef(1, 2, 0.75, 0.25));
    // The weights of the corners of triangle 1 add up to 1 and give back the point: for a side of
    // 1000 they are 0.49965, 0.0007 and 0.49965.
    curve->AppendVertex(
        QORPolyMeshPointDef(1, 1, 2, 3, 1 - given.x / side, (given.x - given.y) / side, given.y / side));
    curve->AppendVertex(QORPolyMeshPointDef(2, 3, 0.25, 0.75));
    body->MakeEdge(curve.get(), body->MakeVertex(), body->MakeVertex());
    ASSERT_EQ(QORPolyBodyMeshCurveOptimizer(tolerance, nullptr).PostProc(body), S_OK) << level;
    EXPECT_EQ(body->GetNbFaces(), 2);
    // Looks for a vertex of the split mesh at the given point. Had the border been drawn onto the
    // diagonal, the nearest vertex would be farther away than the resolution.
    double nearest = side;
    for (const QORMathPoint& point : test::ToSoup(*body).points)
      nearest = std::min(nearest, point.DistanceTo(given));
    EXPECT_LE(nearest, tolerance.GetResolution()) << level;
  }
}

TEST_F(CurveOptimizer, ACurveAHairBesideTheBarsOfARingPartsTheFaces) {
  const test::Soup cup = Cup();
  for (const double share : {1e-5, 1e-4, 1e-2}) {  // of the 2 to the next ring; the resolution is 5e-4 of it
    Body body = test::MakeBody(cup);
    const Curve curve = Curve::Attach(QORPolyMeshCurve::New(body->GetFace(1)->GetMesh()));
    // Vertices 242 to 301 form the fifth ring and those 60 further on the sixth. The points lie on
    // the bars between them, 2e-5, 2e-4 or 0.02 away from the fifth ring, so the first two curves
    // are nearer to it than the resolution.
    for (int vertex = 242; vertex < 302; ++vertex)
      curve->AppendVertex(QORPolyMeshPointDef(vertex, vertex + 60, 1 - share, share));
    curve->SetClosed(true);
    body->MakeEdge(curve.get());
    ASSERT_EQ(optimizer.PostProc(body), S_OK);
    EXPECT_EQ(body->GetNbFaces(), 2) << share;
  }
}

/// The sides of the triangles are twenty times as long as the resolution, and the way from side to side
/// passes so close beside their corners that some of its points fall together.
TEST_F(CurveOptimizer, AStraightCutThroughSmallTrianglesHasNoGap) {
  test::Random unused(0);
  test::Soup sheet = test::Sheet(0.04, 0.04, 2, 2, 0, unused);
  // Moves the middle one of the nine vertices off the centre and close to the way of the cut.
  sheet.points[4] = {0.0055, 0.0295, 0};
  Body body = test::MakeBody(sheet);
  const Curve curve = Curve::Attach(QORPolyMeshCurve::New(body->GetFace(1)->GetMesh()));
  // Both ends of the cut lie 0.07 of a bar, or 0.0014, from a vertex, on opposite sides of the
  // sheet.
  for (const int vertex : {2, 8}) curve->AppendVertex(QORPolyMeshPointDef(vertex, vertex + 1, 0.93, 0.07));
  body->MakeEdge(curve.get(), body->MakeVertex(), body->MakeVertex());
  ASSERT_EQ(optimizer.PostProc(body), S_OK);
  EXPECT_EQ(body->GetNbFaces(), 2);
}

/// The points of the border lie on the level, but the shortest ways between them would leave it. The second
/// level passes close below corners of the mesh, which these ways would leave on the wrong side.
TEST_F(CurveOptimizer, ABorderThatDoublesBackPartsTwoFacesAtItsLevel) {
  const test::Soup ball = test::UVSphere({}, 5, 60, 15);
  for (const double level : {3.3, 3.34}) {
    std::map<double, QORPolyMeshPointDef> crossings;  // of the level with the bars, by their angles
    for (const auto& triangle : ball.triangles)
      for (int i = 0; i < 3; ++i) {
        const int a = triangle[i], b = triangle[(i + 1) % 3];
        const double share = (level - ball.points[a].z) / (ball.points[b].z - ball.points[a].z);
        // Two triangles share a bar and see it in opposite directions, so taking just the upward
        // one counts it once. Bars that lie level have no share that means anything, and this
        // drops them too.
        if (!(ball.points[a].z < level && ball.points[b].z > level)) continue;
        const QORMathPoint place = ball.points[a] + (ball.points[b] - ball.points[a]) * share;
        crossings.emplace(std::atan2(place.y, place.x), QORPolyMeshPointDef(a + 1, b + 1, 1 - share, share));
      }
    Points ring;
    for (const auto& [angle, point] : crossings) ring.push_back(point);
    // Sixty upright bars and sixty diagonals cross the level, already sorted by angle through the
    // map.
    ASSERT_EQ(ring.size(), 120);

    Body body = test::MakeBody(ball);
    const Curve curve = Curve::Attach(QORPolyMeshCurve::New(body->GetFace(1)->GetMesh()));
    // Goes seven points ahead and three back: 0, 7, 4, 11, 8, 15 and so on. The remainder carries
    // the last steps over the start of the ring.
    for (std::size_t i = 0; i < ring.size(); i += 4)
      for (const std::size_t ahead : {0, 7}) curve->AppendVertex(ring[(i + ahead) % ring.size()]);
    curve->SetClosed(true);
    const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
    support->surface = MakeSurface(QORPolyMathSurface::Plane, {0, 0, level}, {0, 0, 1});
    curve->AddLayer(support.get());
    body->MakeEdge(curve.get());
    ASSERT_EQ(optimizer.PostProc(body), S_OK);
    EXPECT_EQ(body->GetNbFaces(), 2);
    for (const QORPolyEdge* const edge : body->GetEdges())
      for (const QORMathPoint& point : GetPositions(*Poly::GetCurve(edge))) EXPECT_NEAR(point.z, level, 1e-3);
  }
}

TEST_F(CurveOptimizer, HalvesOfARingThatRunAgainstEachOtherPartTwoFaces) {
  const test::Soup cup = Cup();
  // Two planes of the same shape but separate objects, so that the comparison of pointers below
  // can tell which side each face came from.
  const Surface inner = MakeSurface(QORPolyMathSurface::Plane, {}, {0, 0, 1});
  const Surface outer = MakeSurface(QORPolyMathSurface::Plane, {}, {0, 0, 1});
  Body body = test::MakeBody(cup);
  QORPolyVertex *const start = body->MakeVertex(), *const end = body->MakeVertex();
  std::vector<QORMathPoint> ring(cup.points.begin() + 241, cup.points.begin() + 301);
  // Repeats the first point, so that both halves can reach it: points 0 to 30 make one half and,
  // read backwards, points 60 to 30 the other.
  ring.push_back(QORMathPoint(ring.front()));
  AddCurve(*body, cup, {ring.begin(), ring.begin() + 31}, start, end, inner, outer);
  // This half runs the other way around, so its left and right surfaces change places.
  AddCurve(*body, cup, {ring.rbegin(), ring.rbegin() + 31}, start, end, outer, inner);
  ASSERT_EQ(optimizer.PostProc(body), S_OK);
  ASSERT_EQ(body->GetNbFaces(), 2);
  // The inner face is a polygon with 60 corners on a circle of radius 10. Its area of about 313.6
  // lies just below 100 pi, or 314.2.
  for (const QORPolyFace* const face : body->GetFaces())
    EXPECT_EQ(QORPolyMathSurfaceSupport::Find(*face->GetSurface())->surface,
              test::Area(test::ToSoup(*face->GetMesh())) < 100 * QORPI ? inner : outer);
}

/// The curves run along bars, cross themselves, and take some bars several times.
TEST_F(CurveOptimizer, RandomWalksPartAsManyFacesAsTheirBarsDo) {
  const test::Soup ball = test::Sphere({}, 20, 3);
  for (int round = 0; round < test::Cases(50); ++round) {
    // The round is the seed, so a round that fails can be repeated by itself.
    test::Random random(round);
    Body body = test::MakeBody(ball);
    const QORIPolyMesh& mesh = *body->GetFace(1)->GetMesh();
    std::vector<int> walk = {1};
    // Walks on until at least 20 entries are there, the walk is back at its start, and the closing
    // step is not the first step reversed. The length is tested first, which keeps the indices
    // below it valid.
    while (walk.size() < 20 || walk.back() != walk[0] || walk[walk.size() - 2] == walk[1]) {
      QORRawCollint neighbours;
      mesh.GetVertexNeighborsOfVertex(walk.back(), neighbours);
      const int next = neighbours[test::UniformInt(random, 1, neighbours.Size())];
      // Refuses to go straight back along the bar just taken.
      if (walk.size() < 2 || next != walk[walk.size() - 2]) walk.push_back(next);
    }
    std::set<std::pair<int, int>> bars;
    std::vector<QORMathPoint> ring;
    for (std::size_t i = 1; i < walk.size(); ++i) {
      // Sorted pairs make a bar the same in both directions, and the set keeps one of several
      // passes.
      bars.insert(std::minmax(walk[i - 1], walk[i]));
      // Starts with the second entry, since the last one equals the first and the curve is closed.
      ring.push_back(ball.points[walk[i] - 1]);
    }
    // Triangles count from 1, so element 0 is unused and is skipped when the sets are counted.
    Poly::DisjointSets pieces(static_cast<int>(ball.triangles.size()) + 1);
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      int corners[3];
      mesh.GetTriangle(triangle, corners);
      for (int i = 0; i < 3; ++i) {
        const int a = corners[i], b = corners[(i + 1) % 3];
        QORRawCollint sides;
        mesh.GetTriangleNeighborsOfBar(a, b, sides);
        // The ball has no border, so a bar has two triangles, and they belong to one face unless
        // the walk took the bar.
        if (!bars.contains(std::minmax(a, b))) pieces.Unite(sides[1], sides[2]);
      }
    }
    const std::vector<int>& found = pieces.FindAll();

    AddCurve(*body, ball, ring, nullptr, nullptr);
    ASSERT_EQ(optimizer.PostProc(body), S_OK);
    EXPECT_EQ(body->GetNbFaces(), std::set(found.begin() + 1, found.end()).size()) << round;
  }
}

/// A target above the ridge of a roof lies beyond it for both sides.
TEST_F(CurveOptimizer, PointsMoveAlongRidges) {
  // Two triangles share the bar from (0, 0, 0) to (10, 0, 0) and slope down on both sides of it.
  const auto roof =
      test::MakeMesh({{{0, 0, 0}, {10, 0, 0}, {5, 5, -5}, {5, -5, -5}}, {{0, 1, 2}, {1, 0, 3}}});
  const Walker walker(*roof, QORGetDefaultTolerance());
  // The starts are the end of the ridge at x = 0 and a point on it at x = 3.
  for (const QORPolyMeshPointDef& start : {QORPolyMeshPointDef(1), QORPolyMeshPointDef(1, 2, 0.7, 0.3)}) {
    PointLocation location = walker.Locate(start);
    walker.StrongProjection(location, {8, 0, 1}, 1e-4);
    // The target hovers 1 above the ridge at x = 8, and the nearest place on the roof is right
    // below it.
    EXPECT_LE(location.position.DistanceTo({8, 0, 0}), 1e-9);
  }
}

// Gives Run one body after another with a single fault and expects a null result and no output.
TEST_F(CurveOptimizer, OtherBodiesAreRefused) {
  const test::Soup plane = Plane();
  // The faults are a second face, no curve, a second edge whose curve is a plain polyline, and a
  // curve point that names triangle 0 and vertex 0 although numbers start at 1.
  for (int fault = 0; fault < 4; ++fault) {
    const Body body = test::MakeBody(plane);
    if (fault != 1) AddCurve(*body, plane, {{2, 2, 0}, {8, 2, 0}, {8, 8, 0}}, nullptr, nullptr);
    if (fault == 0) body->MakeFace(body->GetFace(1)->GetSurface());
    if (fault == 2)
      body->MakeEdge(
          zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New(GetMeshCurve(body->GetEdge(1)))).get());
    if (fault == 3) GetMeshCurve(body->GetEdge(1))->SetMeshPoint(2, {0, 0, 5, 6, 0, 0.5, 0.5});
    EXPECT_FALSE(optimizer.Run(*body, nullptr, nullptr, true)) << fault;
  }
  EXPECT_EQ(text.str(), "");
}

}  // namespace
