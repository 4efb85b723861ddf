/*
 * Checks measures between two trees against plain loops over all triangles, bars or corners.
 * Random bodies are placed partly inside their tree and partly through the position given to the
 * measure, and a copy in world coordinates serves the loops. Values are compared first, then the
 * points and cells that are told with them, often with the operands swapped as well. Later tests
 * cover angles, endless operands, runs that find nothing, a derived measure, observers, ties
 * between kinds of cells, and trees shared by threads.
 */
#include <gtest/gtest.h>

#include <thread>

#include "Bodies.h"
#include "PlainDistances.h"
#include "QORPolyBVBVOperations.h"
#include "QORPolyBVHAngle.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHDirectionalMinimalDistance.h"
#include "QORPolyBVHMaximalDistance.h"
#include "QORPolyBVHMaximalDistance1To2.h"
#include "QORPolyBVHMinimalDistance.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyCurvePoint.h"
#include "QORPolyFastMinimalDistance.h"
#include "QORPolyLine.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMeshPoint.h"
#include "QORPolyPoint.h"
#include "QORPolySurfaceVertex.h"
#include "QORSoftwareConfiguration.h"

namespace {

using test::Random;
using Util = QORPolyMathGeoDistanceUtil;

QORMathTransformation RandomPlacement(Random& random, double distance) {
  QORMathTransformation turn = test::RandomMotion(random);
  const auto away = [&] { return test::Uniform(random, -distance, distance); };
  return QORMathTransformation(QORMathVector(away(), away(), away())) * turn;
}

/// A body in a place: one part of the way there is in its tree, the other is given to the measure.
struct Placed {
  // Initialised in this order, each from the one before: toWorld needs position, and world needs
  // toWorld.
  QORMathTransformation position, toWorld;
  test::Soup world;
  zul::SharedPtr<QORBVHTree> tree;

  // The tree is built with inTree already in it, so a measure that is given position alone puts
  // the body where world has it.
  Placed(const test::Soup& soup, const QORMathTransformation& inTree, const QORMathTransformation& position_)
      : position(position_),
        toWorld(position * inTree),
        world(test::Moved(soup, toWorld)),
        tree(QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soup).get(), &inTree)) {}

  // The triangle holds pointers to its corners, so it may not outlive this object.
  Util::Triangle GetTriangle(std::size_t t) const {
    return {world.Corner(t, 0), world.Corner(t, 1), world.Corner(t, 2)};
  }
};

/// The smallest value over all pairs of triangles.
template <class Kernel>
double BestPair(const Placed& a, const Placed& b, const Kernel& kernel) {
  // Stays at HUGE_VAL when one of the bodies has no triangles. For a largest value the caller
  // negates the kernel.
  double best = HUGE_VAL;
  for (std::size_t s = 0; s < a.world.triangles.size(); ++s)
    for (std::size_t t = 0; t < b.world.triangles.size(); ++t)
      best = std::min(best, kernel(a.GetTriangle(s), b.GetTriangle(t)));
  return best;
}

/// What has to be true of every result, with the squared value expected.
void ExpectResult(const QORPolyBVHMeasureBetween& measure, const Placed& a, const Placed& b, double expected,
                  double rounding, QORMathPoint& p, QORMathPoint& q) {
  double square;
  QORPolyBVHMeasureBetween::DistanceType type;
  ASSERT_EQ(measure.GetResult(square, p, q, type), S_OK);
  // Lengths are compared, not squares, so that rounding means the same at any distance: 1e-9 off
  // at a length of 1000 is 2e-6 off in the square.
  EXPECT_NEAR(std::sqrt(square), std::sqrt(expected), rounding);
  EXPECT_EQ(type, QORPolyBVHMeasureBetween::SurfaceSurface);
  EXPECT_NEAR(p.DistanceTo(q), std::sqrt(square), rounding);
  EXPECT_LE(test::Distance(p, a.world), rounding);
  EXPECT_LE(test::Distance(q, b.world), rounding);

  zul::SharedPtr<QORIPolyPoint> onA, onB;
  zul::SharedPtr<QORCellId> ofA, ofB;
  ASSERT_EQ(measure.GetResultPolyPoints(onA, onB), S_OK);
  ASSERT_EQ(measure.GetResultSupportCells(ofA, ofB), S_OK);
  for (const auto& [body, point, cell, inWorld] : {std::tuple(&a, onA, ofA, p), {&b, onB, ofB, q}}) {
    QORMathPoint told, onMesh;
    point->GetPosition(told);
    // Both points are told in the coordinates of the second operand, so b.position takes either of
    // them to the world; body->position would be wrong for the first.
    EXPECT_LE((b.position * told).DistanceTo(inWorld), rounding);
    // The point is either a vertex of the surface or a point in its mesh, and any other kind makes
    // the reference cast throw. Both become a mesh point definition, which needs the mesh of the
    // cell to give a position.
    const auto* const vertex = QORPolySurfaceVertex::Cast(point.get());
    const QORPolyMeshPointDef place = vertex ? QORPolyMeshPointDef(vertex->GetSurfaceVertex())
                                             : dynamic_cast<QORPolyMeshPoint&>(*point).GetMeshPoint();
    ASSERT_EQ(place.GetPosition(*cell->GetCell()->CastToFace()->GetMesh(), onMesh), S_OK);
    // The mesh has the coordinates of the body as it was before inTree, so the full way toWorld is
    // needed here.
    EXPECT_LE((body->toWorld * onMesh).DistanceTo(inWorld), rounding);
  }
}

TEST(TreeMeasures, EqualAllPairsOfTriangles) {
  Random random(1);
  for (int i = 0; i < test::Cases(40); ++i) {
    SCOPED_TRACE(i);
    // Apart or crossing; every third time far away from the origin.
    const double distance = i % 2 ? 3 : 1, rounding = i % 3 ? 1e-12 : 1e-8;
    // Doubles near 1e6 are about 1e-10 apart, which is why 1e-12 is asked for only near the origin
    // and 1e-8 out there.
    const QORMathTransformation away(QORMathVector(i % 3 ? 0 : 1e6, 0, 0));
    // n also chooses who is stretched: a (3) when i % 5 is 3, b (2) when it is 2, so never both at
    // once.
    const auto place = [&](int n) {
      // Some are stretched and mirrored as well.
      const QORMathTransformation stretch(QORMath3x3Matrix({1, 0.2, 0}, {0, -1.5, 0}, {0, 0, 0.5}), {});
      const QORMathTransformation position = away * RandomPlacement(random, distance);
      return Placed(test::RandomPolyhedron(random, n), RandomPlacement(random, distance),
                    i % 5 == n ? position * stretch : position);
    };
    const Placed a = place(3), b = place(2);
    QORMathPoint p, q, swappedP, swappedQ;

    QORPolyBVHMinimalDistance minimal;
    ASSERT_EQ(minimal.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
    const double distanceKnown = test::Distance(a.world, b.world), least = distanceKnown * distanceKnown;
    ExpectResult(minimal, a, b, least, rounding, p, q);
    ASSERT_EQ(minimal.Run(b.tree.get(), a.tree.get(), &b.position, &a.position), S_OK);
    ExpectResult(minimal, b, a, least, rounding, swappedQ, swappedP);
    // Swapping the operands must give the very same points, to the last bit, even where several
    // pairs are equally near.
    EXPECT_EQ(std::pair(p, q), std::pair(swappedP, swappedQ));

    QORPolyFastMinimalDistance fast;
    double length;
    fast.SetFirstOperand(a.tree.get(), &a.position);
    fast.SetSecondOperand(b.tree.get(), &b.position);
    ASSERT_EQ(fast.Run(), S_OK);
    ASSERT_EQ(fast.GetResult(length, p, q), S_OK);
    EXPECT_NEAR(length, distanceKnown, rounding);
    for (const double factor :
         {1 - 1e-6, 1 + 1e-6}) {  // under a ceiling that is too low, and one that is not
      // This measure works with lengths, not squares. For a distance of 2, a ceiling of 1.999998
      // leaves nothing to find, while 2.000002 leaves the result. Bodies that cross have distance
      // 0, so both ceilings are 0 and the contact is still found.
      fast.ForceInitCeilingMeasure(distanceKnown * factor);
      ASSERT_EQ(fast.Run(), S_OK);
      EXPECT_EQ(fast.GetResult(length, p, q), distanceKnown > 0 && factor < 1 ? S_FALSE : S_OK);
    }

    QORPolyBVHMaximalDistance maximal;
    ASSERT_EQ(maximal.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
    // Corners are enough: the distance between two points is convex, so over two triangles it is
    // largest at a corner of each.
    double largest = 0;
    for (const QORMathPoint& corner : a.world.points)
      for (const QORMathPoint& other : b.world.points)
        largest = std::max(largest, corner.SquareDistanceTo(other));
    ExpectResult(maximal, a, b, largest, rounding, p, q);

    QORPolyBVHMaximalDistance1To2 stray;
    ASSERT_EQ(stray.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
    // How far a corner of b lies from the nearest point of a triangle of a, for the pair where
    // that is most. BestPair looks for the smallest, hence the signs: 2 and 5 go in as -2 and -5,
    // -5 wins and 5 comes out.
    const double farthest = -BestPair(a, b, [](const Util::Triangle& s, const Util::Triangle& t) {
      double most = 0;
      for (const QORMathPoint* corner : t.corners)
        most = std::max(most,
                        test::Distance(*corner, test::Triangle{*s.corners[0], *s.corners[1], *s.corners[2]}));
      return -most;
    });
    ExpectResult(stray, a, b, farthest * farthest, rounding, p, q);

    // Roughly towards the other body, so that some meet it and some miss it.
    QORPolyBVHDirectionalMinimalDistance directional;
    const QORMathVector direction =
        b.world.points[0] - a.world.points[0] + RandomPlacement(random, 1).GetVector();
    ASSERT_EQ(directional.Run(a.tree.get(), b.tree.get(), direction, &a.position, &b.position), S_OK);
    const double way = distanceKnown > 0 ? test::WayToContact(a.world, b.world, direction.Normalized()) : 0;
    ASSERT_EQ(directional.HasDistance(), way < HUGE_VAL);
    if (!directional.HasDistance()) continue;
    ExpectResult(directional, a, b, way * way, 1e-6, p, q);
    EXPECT_LE((p + direction.Normalized() * way).DistanceTo(q), 1e-5);
    // Seen from b, the same contact is reached by moving the opposite way.
    ASSERT_EQ(directional.Run(b.tree.get(), a.tree.get(), -direction, &b.position, &a.position), S_OK);
    ExpectResult(directional, b, a, way * way, 1e-6, swappedQ, swappedP);
    EXPECT_EQ(std::pair(p, q), std::pair(swappedP, swappedQ));
  }
}

/// Sides that face each other are equally far apart everywhere.
TEST(TreeMeasures, BoxesFaceToFace) {
  Random random(8);
  for (int i = 0; i < test::Cases(100); ++i) {
    SCOPED_TRACE(i);
    // 0 or 1, each its own square, so gap also serves as the squared distance in the table below.
    const double gap = i % 2;
    const QORMathTransformation inTree = RandomPlacement(random, 10);
    const QORMathTransformation position = i % 3 ? RandomPlacement(random, 100) : QORMathTransformation();
    // Both boxes share inTree and position, so however they are turned, their facing sides stay
    // parallel. Many pairs of points are then equally near, and rounding could favour any of them.
    const Placed a(test::Box({0, 0, 0}, {1, 1, 1}), inTree, position),
        b(test::Box({1 + gap, 0, 0}, {2 + gap, 1, 1}), inTree, position);
    QORPolyBVHMinimalDistance minimal;
    QORPolyBVHMaximalDistance maximal;
    QORPolyBVHDirectionalMinimalDistance directional;
    // The farthest corners differ by 2 + gap, 1 and 1: the square is 6 when the boxes touch and 11
    // when they are 1 apart.
    const std::pair<QORPolyBVHMeasureBetween*, double> cases[] = {
        {&minimal, gap}, {&maximal, (2 + gap) * (2 + gap) + 2}, {&directional, gap}};
    for (const auto& [measure, square] : cases) {
      QORMathPoint p, q, swappedP, swappedQ;
      // Only the directional measure uses this. The direction is in world coordinates and is
      // reversed when the operands are swapped.
      directional.SetDirection(a.toWorld * QORMathVector(1, 0, 0));
      ASSERT_EQ(measure->Run(a.tree.get(), b.tree.get(), &position, &position), S_OK);
      ExpectResult(*measure, a, b, square, 1e-12, p, q);
      directional.SetDirection(a.toWorld * QORMathVector(-1, 0, 0));
      ASSERT_EQ(measure->Run(b.tree.get(), a.tree.get(), &position, &position), S_OK);
      ExpectResult(*measure, b, a, square, 1e-12, swappedQ, swappedP);
      EXPECT_EQ(std::pair(p, q), std::pair(swappedP, swappedQ));
    }
  }
}

/// Larger bodies, whose nodes are compared along their surfaces as well.
TEST(TreeMeasures, EqualAllPairsInLargerBodies) {
  Random random(6);
  for (int i = 0; i < test::Cases(18); ++i) {
    SCOPED_TRACE(i);
    const double distance = i % 2 ? 3 : 0.3;
    const auto place = [&] {
      const test::Soup soup = i % 3 ? test::RandomPolyhedron(random, 16) : test::Sphere({}, 1, 16);
      return Placed(soup, RandomPlacement(random, distance), RandomPlacement(random, distance));
    };
    const Placed a = place(), b = place();
    const QORMathVector direction =
        QORMathVector{test::Uniform(random, -2, 2), test::Uniform(random, -2, 2), 1}.Normalized();

    double least = HUGE_VAL, largest = 0, way = HUGE_VAL, square;
    for (const QORMathPoint& p : a.world.points)
      for (const QORMathPoint& q : b.world.points) largest = std::max(largest, p.SquareDistanceTo(q));
    for (std::size_t s = 0; s < a.world.triangles.size(); ++s)
      for (std::size_t t = 0; t < b.world.triangles.size(); ++t) {
        const Util::Triangle first = a.GetTriangle(s), second = b.GetTriangle(t);
        const QORMathBox firstBox(*first.corners[0], *first.corners[1], *first.corners[2]);
        const QORMathBox secondBox(*second.corners[0], *second.corners[1], *second.corners[2]);
        // Triangles are at least as far apart as their boxes, so a box distance that is not below
        // least rules the pair out without the costlier kernel.
        if (firstBox.SquareDistanceTo(secondBox) < least)
          least = std::min(least, Util::SqDistanceMin_TriangleTriangle(first, second));
        // The order counts: square first holds the way of the boxes, which is no longer than that
        // of the triangles inside, and is then overwritten with the latter. With way at 4, boxes
        // that meet at 9 end the test early.
        if (Util::SqDistanceMinDir_BoxBox(firstBox, secondBox, direction, 1e-6, square) && square < way &&
            Util::SqDistanceMinDir_TriangleTriangle(first, second, direction, 1e-6, square))
          way = std::min(way, square);
      }

    QORPolyBVHMinimalDistance minimal;
    QORPolyBVHMaximalDistance maximal;
    QORPolyBVHDirectionalMinimalDistance directional;
    directional.SetDirection(direction);
    for (QORPolyBVHMeasureBetween* const measure :
         std::initializer_list<QORPolyBVHMeasureBetween*>{&minimal, &maximal, &directional})
      ASSERT_EQ(measure->Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
    EXPECT_NEAR(std::sqrt(minimal.GetSquareMinimalDistance()), std::sqrt(least), 1e-12);
    EXPECT_NEAR(std::sqrt(maximal.GetSquareMaximalDistance()), std::sqrt(largest), 1e-12);
    ASSERT_EQ(directional.HasDistance(), way < HUGE_VAL);
    if (directional.HasDistance()) {
      EXPECT_NEAR(std::sqrt(directional.GetSquareMinimalDistance()), std::sqrt(way), 1e-6);
    }
  }
}

/// Loose triangles all over the same place, which lie in their boxes in all ways.
TEST(TreeMeasures, EqualAllPairsOfLooseTriangles) {
  Random random(7);
  for (int i = 0; i < test::Cases(2000); ++i) {
    SCOPED_TRACE(i);
    const auto place = [&] {
      test::Soup soup;
      for (int t = test::UniformInt(random, 1, 60); t > 0; --t) {
        const int first = static_cast<int>(soup.points.size());
        const QORMathPoint middle =
            test::RandomMotion(random) * QORMathPoint(test::Uniform(random, 0, 3), 0, 0);
        for (int k = 0; k < 3; ++k)
          soup.points.push_back(middle + test::RandomMotion(random) *
                                             QORMathVector(test::Uniform(random, 0, 3), 0, 0));
        soup.triangles.push_back({first, first + 1, first + 2});
      }
      // Without any placement the measures work on the same numbers as the loops here, which is
      // what allows the exact comparison below.
      return Placed(soup, {}, {});
    };
    const Placed a = place(), b = place();
    QORPolyBVHMinimalDistance minimal;
    QORPolyBVHMaximalDistance maximal;
    ASSERT_EQ(minimal.Run(a.tree.get(), b.tree.get()), S_OK);
    ASSERT_EQ(maximal.Run(a.tree.get(), b.tree.get()), S_OK);
    double largest = 0;
    for (const QORMathPoint& p : a.world.points)
      for (const QORMathPoint& q : b.world.points) largest = std::max(largest, p.SquareDistanceTo(q));
    EXPECT_DOUBLE_EQ(maximal.GetSquareMaximalDistance(), largest);
    // The last digits depend on which triangle of a pair comes first.
    const double least = minimal.GetSquareMinimalDistance();
    EXPECT_TRUE(least == BestPair(a, b, Util::SqDistanceMin_TriangleTriangle) ||
                least == BestPair(b, a, Util::SqDistanceMin_TriangleTriangle));
  }
}

/// Two convex bodies that have one corner in common and lie on different sides of it.
TEST(TreeMeasures, TouchingBodiesAreNotApart) {
  Random random(5);
  for (int i = 0; i < test::Cases(200); ++i) {
    SCOPED_TRACE(i);
    test::Soup soups[2];
    QORMathPoint touching[2];
    for (int k = 0; k < 2; ++k) {
      soups[k] = test::RandomHull(random, 40);
      // Whole numbers of this size are added and subtracted without rounding, so after the shift
      // below the two corners are equal to the last bit.
      for (QORMathPoint& point : soups[k].points)  // on a grid, where shifts are exact
        point = {std::round(point.x * 1024), std::round(point.y * 1024), std::round(point.z * 1024)};
      // The comparison is turned round for k = 1, so max_element gives the corner with the largest
      // x in the first body and the one with the smallest x in the second.
      touching[k] =
          *std::max_element(soups[k].points.begin(), soups[k].points.end(),
                            [&](const auto& p, const auto& q) { return k ? p.x > q.x : p.x < q.x; });
    }
    // Now the first body ends in x where the second begins. They share this corner and cannot
    // cross, so the distance is 0.
    soups[1] = test::Moved(soups[1], QORMathTransformation(touching[0] - touching[1]));
    // The placements, shared by both bodies, bring rounding back in, at up to 1e6 along each axis.
    // The result must still be exactly 0 and not merely small.
    const QORMathTransformation inTree = RandomPlacement(random, 10), position = RandomPlacement(random, 1e6);
    const Placed a(soups[0], inTree, position), b(soups[1], inTree, position);
    QORPolyBVHMinimalDistance minimal;
    ASSERT_EQ(minimal.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
    EXPECT_EQ(minimal.GetSquareMinimalDistance(), 0);
  }
}

/// A tree over one edge.
zul::SharedPtr<QORBVHTree> MakeWire(const std::vector<QORMathPoint>& points) {
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const QORMathPoint& point : points) line->AppendVertex(point);
  const auto body = QORPolyBody::New();
  body->MakeEdge(line.get());
  return QORPolyBodyBVHTreeBuilder().Run(body.get(), nullptr, QORPolyBodyBVHTreeBuilder::Edges);
}
/// Straight, in three bars.
zul::SharedPtr<QORBVHTree> MakeWire(const QORMathPoint& start, const QORMathPoint& end) {
  // The bars differ in length: from 0 to 4 the points are 0, 1, 2 and 4.
  return MakeWire({start, start + (end - start) * 0.25, start + (end - start) * 0.5, end});
}

/// A tree over one vertex.
zul::SharedPtr<QORBVHTree> MakePoint(const QORMathPoint& point) {
  const auto body = QORPolyBody::New();
  body->MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New(point)).get());
  return QORPolyBodyBVHTreeBuilder().Run(body.get(), nullptr, QORPolyBodyBVHTreeBuilder::Vertices);
}

TEST(TreeMeasures, EqualAllPairsOfBars) {
  Random random(4);
  for (int i = 0; i < test::Cases(100); ++i) {
    SCOPED_TRACE(i);
    std::vector<QORMathPoint> lines[2];
    for (int k = 0; k < 2; ++k) {
      QORMathPoint point(4 * k, 0, 0);
      for (int n = test::UniformInt(random, 2, 100); n > 0; --n) {
        lines[k].push_back(point);
        point += QORMathVector{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                               test::Uniform(random, -1, 1)};
      }
    }
    double least = HUGE_VAL, largest = 0;
    for (std::size_t s = 1; s < lines[0].size(); ++s)
      for (std::size_t t = 1; t < lines[1].size(); ++t)
        least = std::min(least, Util::SqDistanceMin_SegmentSegment({lines[0][s - 1], lines[0][s]},
                                                                   {lines[1][t - 1], lines[1][t]}));
    for (const QORMathPoint& p : lines[0])
      for (const QORMathPoint& q : lines[1]) largest = std::max(largest, p.SquareDistanceTo(q));

    const auto a = MakeWire(lines[0]), b = MakeWire(lines[1]);
    QORPolyBVHMinimalDistance minimal;
    QORPolyBVHMaximalDistance maximal;
    // With the first line's points alone, as vertices of a body.
    const auto points = QORPolyBody::New();
    double leastOfPoints = HUGE_VAL, square;
    for (const QORMathPoint& point : lines[0]) {
      // One vertex cell for each point, so the cloud has the corners of the first line but not its
      // bars. Its least value may therefore be larger than that of the bars.
      points->MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New(point)).get());
      for (std::size_t t = 1; t < lines[1].size(); ++t)
        leastOfPoints =
            std::min(leastOfPoints, Util::SqDistanceMin_PointSegment(point, {lines[1][t - 1], lines[1][t]}));
    }
    const auto cloud =
        QORPolyBodyBVHTreeBuilder().Run(points.get(), nullptr, QORPolyBodyBVHTreeBuilder::Vertices);
    QORMathPoint p, q, onA, onB;
    QORPolyBVHMeasureBetween::DistanceType type;
    ASSERT_EQ(minimal.Run(cloud.get(), b.get()), S_OK);
    ASSERT_EQ(minimal.GetResult(square, p, q, type), S_OK);
    // The tolerance grows with the size of the figures, as squares of larger lengths lose more in
    // rounding.
    EXPECT_NEAR(square, leastOfPoints, 1e-12 * largest);
    EXPECT_EQ(type, QORPolyBVHMeasureBetween::PointCurve);
    zul::SharedPtr<QORIPolyPoint> first, second;
    ASSERT_EQ(minimal.GetResultPolyPoints(first, second), S_OK);
    first->GetPosition(onA);
    EXPECT_EQ(p, onA);

    for (const auto& [measure, expected] :
         {std::pair<QORPolyBVHMeasureBetween*, double>(&minimal, least), {&maximal, largest}}) {
      ASSERT_EQ(measure->Run(a.get(), b.get()), S_OK);
      ASSERT_EQ(measure->GetResult(square, p, q, type), S_OK);
      EXPECT_NEAR(square, expected, 1e-12 * largest);
      EXPECT_EQ(type, QORPolyBVHMeasureBetween::CurveCurve);
      ASSERT_EQ(measure->GetResultPolyPoints(first, second), S_OK);
      first->GetPosition(onA), second->GetPosition(onB);
      EXPECT_LE(p.DistanceTo(onA) + q.DistanceTo(onB), 1e-12 * largest);
    }
  }
}

/// A tree over one flat rectangle between four points, of many triangles.
zul::SharedPtr<QORBVHTree> MakePlate(const QORMathPoint& corner, const QORMathVector& u,
                                     const QORMathVector& v) {
  Random random(0);
  const test::Soup sheet = test::Sheet(1, 1, 5, 5, 0, random);
  // The sides of the sheet go to u and v and its origin to corner. The product u ^ v fills the
  // third axis, so the transformation is not singular.
  const QORMathTransformation place(QORMath3x3Matrix(u, v, u ^ v), corner.ToVector());
  return QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Moved(sheet, place)).get());
}

TEST(TreeMeasures, AnglesBetweenChosenSides) {
  Random random(2);
  for (int i = 0; i < test::Cases(200); ++i) {
    SCOPED_TRACE(i);
    // Both lines and planes pass through the z axis of a random frame. The sides are told by their directions
    // across it.
    const QORMathTransformation frame = RandomPlacement(random, 100);
    const QORMathTransformation positions[] = {RandomPlacement(random, 10), RandomPlacement(random, 10)};
    const double turns[] = {test::Uniform(random, 0, 6.28), test::Uniform(random, 0, 6.28)};
    QORPolyBVHAngle measure;
    for (int k = 0; k < 2; ++k) {
      QORMathTransformation toBody;
      // The frame is in world coordinates. Going back through the position gives the body's own
      // coordinates, and the measure, which is told the position, comes out at the frame again.
      positions[k].ComputeInverse(toBody);
      toBody = toBody * frame;
      const QORMathVector side(std::cos(turns[k]), std::sin(turns[k]), 0);
      // Bit k of i makes operand k a plane, so four cases in a row go through two lines, plane and
      // line, line and plane, and two planes.
      const double height = i & 1 << k ? 1 : 0;  // a plane is met anywhere along the axis
      // Two away from the axis, on the side that is meant. A point at -2 would choose the opposite
      // side and turn the angle into pi minus this one.
      const QORMathPoint chosen = QORMathPoint() + side * 2;
      const bool isPlane = i & 1 << k;
      // The plate starts 2 from the axis and reaches to 3, so it does not touch the axis and its
      // plane has to be thought on. The wire runs from -8 to 2 and crosses it.
      const auto tree = isPlane ? MakePlate(toBody * (chosen + QORMathVector(0, 0, height)), toBody * side,
                                            toBody * QORMathVector(0, 0, 1))
                                : MakeWire(toBody * (chosen - side * 10), toBody * chosen);
      ASSERT_EQ(k ? measure.SetSecondOperand(tree.get(), toBody * chosen, &positions[k])
                  : measure.SetFirstOperand(tree.get(), toBody * chosen, &positions[k]),
                S_OK);
    }
    ASSERT_EQ(measure.Run(), S_OK);
    // Folds the difference into 0 to pi: turns of 6 and 1 differ by 5, and 2 pi - 5 is about
    // 1.283.
    EXPECT_NEAR(measure.GetAngle(true), std::acos(std::cos(turns[0] - turns[1])), 1e-9);
    EXPECT_NEAR(measure.GetAngle(false), measure.GetAngle(true) * 180 / M_PI, 1e-9);
  }

  QORPolyBVHAngle measure;
  const auto wire = MakeWire({0, 0, 0}, {1, 0, 0});
  const auto cube = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(test::Box({0, 0, 0}, {1, 1, 1})).get());
  // The results of Run tell two causes apart. E_FAIL comes when a selection point is missing, as
  // after an operand was refused together with its point. E_INVALIDARG comes when the points are
  // there but the trees are missing or cannot be used.
  EXPECT_EQ(measure.SetOperands(wire.get(), {}, nullptr, {}), E_INVALIDARG);
  EXPECT_EQ(measure.Run(), E_FAIL);
  EXPECT_EQ(measure.SetOperands(wire.get(), {}, cube.get(), {}), S_OK);
  // A cube is accepted as an operand and refused only here, as its sides lie in several planes.
  EXPECT_EQ(measure.Run(), E_INVALIDARG);
  EXPECT_EQ(measure.GetAngle(true), -1);
  EXPECT_EQ(measure.Run(wire.get(), MakeWire({{0, 0, 0}, {0, 1, 0}, {0.1, 2, 0}}).get()), E_INVALIDARG);

  // Selection points outlive the operands; a tree that is refused takes its point away.
  const auto upright = MakeWire({0, 0, 0}, {0, 1, 0});
  measure.SetSelectionPoints({1, 0, 0}, {0, 1, 0});
  ASSERT_EQ(measure.Run(wire.get(), upright.get()), S_OK);
  EXPECT_EQ(QORPolyBVHAngle(measure).GetAngle(false), 90);
  zul::SharedPtr<QORCellId> first, second;
  EXPECT_EQ(measure.GetResultSupportCells(first, second), S_FALSE);
  EXPECT_EQ(measure.SetFirstOperand(MakePoint({0, 0, 0}).get(), QORMathPoint()), E_INVALIDARG);
  EXPECT_EQ(measure.Run(), E_FAIL);
  // Restores the point lost in the refusal. Reboot drops the operands and keeps the points, while
  // Reboot(true) drops the points as well, so the last Run fails although it is given both trees.
  measure.SetFirstSelectionPoint({1, 0, 0});
  measure.Reboot();
  EXPECT_EQ(measure.Run(), E_INVALIDARG);
  measure.Reboot(true);
  EXPECT_EQ(measure.Run(wire.get(), upright.get()), E_FAIL);
}

/// An operand without end gives what a very long one gives.
TEST(TreeMeasures, EndlessLinesAndPlanes) {
  Random random(3);
  for (int i = 0; i < test::Cases(100); ++i) {
    SCOPED_TRACE(i);
    const auto anywhere = [&] { return test::Uniform(random, -3, 3); };
    const test::Soup soup = test::RandomPolyhedron(random, 3);
    const auto ball = QORPolyBodyBVHTreeBuilder().Run(test::MakeBody(soup).get());
    const QORMathTransformation position = RandomPlacement(random, 3);
    const QORMathPoint p(anywhere(), anywhere(), anywhere());
    // u and v have length 1 and are at right angles, so u ^ v is a unit normal. The distances from
    // the plane and from the line at the end rely on this.
    const QORMathVector u = QORMathVector(anywhere(), anywhere(), anywhere()).Normalized();
    const QORMathVector v = (u ^ QORMathVector(anywhere(), anywhere(), 1)).Normalized();
    const bool isPlane = i % 2;
    // Both operands hold p and lie in the same line or plane. The short one starts at p, the long
    // one reaches 500 from it to either side.
    const auto shortOne = isPlane ? MakePlate(p, u, v) : MakeWire(p, p + u);
    const auto longOne =
        isPlane ? MakePlate(p - (u + v) * 500, u * 1000, v * 1000) : MakeWire(p - u * 500, p + u * 500);
    const auto expectEqual = [&](QORPolyBVHMeasureBetween& endless, QORPolyBVHMeasureBetween& usual) {
      double value, expected;
      QORMathPoint a, b, expectedA, expectedB;
      QORPolyBVHMeasureBetween::DistanceType type, expectedType;
      for (const bool isFirst : {true, false}) {
        const auto run = [&](QORPolyBVHMeasureBetween& measure, const auto& tree) {
          return isFirst ? measure.Run(tree.get(), ball.get(), nullptr, &position)
                         : measure.Run(ball.get(), tree.get(), &position);
        };
        // The endless flag is for the first operand. With the ball in first place it must change
        // nothing, so both measures then get the long one.
        ASSERT_EQ(run(endless, isFirst ? shortOne : longOne), S_OK);
        ASSERT_EQ(run(usual, longOne), S_OK);
        const HRESULT result = endless.GetResult(value, a, b, type);
        // The long operand stops 500 from p, so far out the two may rightly differ. A limit of 400
        // leaves a margin.
        if (result == S_OK && a.DistanceTo(p) > 400) continue;  // where the long one has its end
        ASSERT_EQ(result, usual.GetResult(expected, expectedA, expectedB, expectedType));
        EXPECT_NEAR(value, expected, 1e-9 * std::max(1.0, expected));
        EXPECT_EQ(type, expectedType);
        // Where the operands cross, many pairs of points have the value 0, so only the values are
        // compared.
        EXPECT_TRUE(value <= 0 || a.DistanceTo(expectedA) + b.DistanceTo(expectedB) < 1e-5);
      }
    };
    QORPolyBVHMinimalDistance minimal, endlessMinimal;
    endlessMinimal.SetInfiniteGeometry1(true);
    expectEqual(endlessMinimal, minimal);
    QORPolyBVHDirectionalMinimalDistance directional, endlessDirectional;
    endlessDirectional.SetInfiniteGeometry1(true);
    directional.SetDirection({1, 1, 1});
    endlessDirectional.SetDirection({1, 1, 1});
    expectEqual(endlessDirectional, directional);

    // How far the body gets from the line or plane.
    QORPolyBVHMaximalDistance1To2 stray;
    stray.SetFirstOperandInfinite(true);
    const auto oneBar = MakeWire({p, p + u});
    ASSERT_EQ(stray.Run(isPlane ? shortOne.get() : oneBar.get(), ball.get(), nullptr, &position), S_OK);
    double farthest = 0;
    for (const QORMathPoint& point : soup.points) {
      const QORMathVector way = position * point - p;
      // way starts at p, which lies on the operand. Its product with the unit normal gives the
      // distance from the plane, and the length of its cross product with u the distance from the
      // line.
      farthest = std::max(farthest, isPlane ? std::abs(way * (u ^ v)) : (way ^ u).Norm());
    }
    EXPECT_NEAR(std::sqrt(stray.GetSquareMaximalDistance()), farthest, 1e-9);
  }
}

TEST(TreeMeasures, PointsBeyondTheEndsOfEndlessCurves) {
  const auto wire = MakeWire({0, 0, 0}, {4, 0, 0});
  QORPolyBVHMinimalDistance minimal;
  minimal.SetInfiniteGeometry1(true);
  // The wire has points at 0, 1, 2 and 4. vertex is the start of a bar, and parameter counts in
  // lengths of that bar, beyond its ends if need be: 8 lies 6 past the start of the third bar,
  // which is 2 long, so 3. -3 lies 3 before the first bar, which is 1 long.
  for (const auto& [x, vertex, parameter] : {std::tuple(-3., 1, -3.), {1.5, 2, 0.5}, {8., 3, 3.}}) {
    ASSERT_EQ(minimal.Run(wire.get(), MakePoint({x, 2, 0}).get()), S_OK);
    // The foot of the perpendicular is on the endless line wherever x is, so the distance is the y
    // of 2.
    EXPECT_EQ(minimal.GetSquareMinimalDistance(), 4);
    zul::SharedPtr<QORIPolyPoint> onWire, other;
    ASSERT_EQ(minimal.GetResultPolyPoints(onWire, other), S_OK);
    EXPECT_EQ(dynamic_cast<QORPolyCurvePoint&>(*onWire).GetVertex(), vertex);
    EXPECT_EQ(dynamic_cast<QORPolyCurvePoint&>(*onWire).GetParameter(), parameter);
  }
}

TEST(TreeMeasures, WhenNothingIsFound) {
  // Apart, although their boxes overlap.
  const auto a = MakeWire({0, 0, 0}, {4, 4, 0}), b = MakeWire({2, 0, 0}, {4, 2, 0});
  QORPolyBVHMinimalDistance minimal;
  QORPolyBVHMaximalDistance maximal;
  QORPolyBVHMaximalDistance1To2 stray;
  QORPolyBVHDirectionalMinimalDistance withoutDirection;
  // The wires are the root of 2 apart, and their farthest corners the root of 20. So nothing is
  // below a ceiling of 1 or above one of 100, and the last measure has no direction to search
  // along. The first two then still answer S_OK with a limit value, the others S_FALSE with -1.
  const struct {
    QORPolyBVHMeasureBetween& measure;
    double ceiling, value;
    HRESULT result;
  } cases[] = {{minimal, 1, QORGetDefaultTolerance().GetInfinite(), S_OK},
               {maximal, 100, 0, S_OK},
               {stray, 100, -1, S_FALSE},
               {withoutDirection, -1, -1, S_FALSE}};
  const QORMathTransformation broken(QORMathVector(0, NAN, 0));
  for (const auto& [measure, ceiling, nothing, result] : cases) {
    EXPECT_EQ(measure.Run(), E_FAIL);
    EXPECT_EQ(measure.Run(a.get(), nullptr), E_INVALIDARG);
    EXPECT_EQ(measure.Run(a.get(), b.get(), &broken), E_INVALIDARG);
    EXPECT_EQ(measure.Run(a.get(), QORPolyBodyBVHTreeBuilder().Run(QORPolyBody::New().get()).get()), E_FAIL);
    // Only the second operand is replaced. The a of the failed Run above is still the first, and
    // the broken position is gone, as that Run was given none.
    measure.SetSecondOperand(b.get());
    measure.ForceInitCeilingMeasure(ceiling);
    ASSERT_EQ(measure.Run(), S_OK);
    double value;
    QORMathPoint p, q;
    QORPolyBVHMeasureBetween::DistanceType type;
    zul::SharedPtr<QORIPolyPoint> first, second;
    EXPECT_EQ(measure.GetResult(value, p, q, type), result);
    EXPECT_EQ(value, nothing);
    EXPECT_EQ(type, QORPolyBVHMeasureBetween::NoDistance);
    EXPECT_EQ(measure.GetResultPolyPoints(first, second), result);
    EXPECT_FALSE(first || second);
  }
}

/// A measure of its own: the two corners of triangles that are closest together, or farthest apart.
class CornerDistance final : public QORPolyBVHMeasureBetween {
 public:
  // A comparison is passed only when the largest is sought; null leaves the order of the pairs to
  // the base class.
  explicit CornerDistance(bool isLargest)
      : QORPolyBVHMeasureBetween(isLargest ? ComparePairs : nullptr, QORGetDefaultTolerance()),
        _isLargest(isLargest) {}
  int nbContentPairs = 0;

  HRESULT GetResult(double& value, QORMathPoint& first, QORMathPoint& second,
                    DistanceType& type) const override {
    // The corners are kept in the coordinates of the second operand, so its position takes both of
    // them to the world.
    value = _square, first = _second.position * _corners[0], second = _second.position * _corners[1];
    type = PointPoint;
    return S_OK;
  }
  HRESULT GetResultSupportCells(zul::SharedPtr<QORCellId>&, zul::SharedPtr<QORCellId>&) const override {
    return E_NOTIMPL;
  }
  bool BetterMeasure(double a, double b) const override { return _isLargest ? a >= b : a <= b; }

 protected:
  // The worst value there is, so that the first pair of corners is accepted whatever its distance.
  double InitCeilingMeasure(const QORPolyBoundingVolume*, const QORPolyBoundingVolume*,
                            const QORMathTransformation*) override {
    return _isLargest ? 0 : HUGE_VAL;
  }
  double BoundingVolumeToBoundingVolumeMeasure(const QORPolyBoundingVolume* first,
                                               const QORPolyBoundingVolume* second,
                                               const QORMathTransformation* relative) override {
    // The distance of the boxes bounds that of everything inside them, from below for the smallest
    // and from above for the largest. It is squared to be comparable with the ceiling.
    const double distance = _isLargest
                                ? QORPolyBVBVOperations::GetMaximumDistance(first, second, 0, relative)
                                : QORPolyBVBVOperations::GetMinimumDistance(first, second, 0, relative);
    return distance * distance;
  }
  // The corners of both contents are in the same coordinates already. ceiling goes back to the
  // base class, so it has to change together with _square and _corners, or the search would go by
  // another value than the one that is told.
  HRESULT ElementToElementMeasure(const Content* first, const Content* second, double& ceiling) override {
    ++nbContentPairs;
    for (const Content::Element& a : first->elements)
      for (const Content::Element& b : second->elements)
        for (const QORMathPoint& p : a.corners)
          for (const QORMathPoint& q : b.corners)
            if (const double square = p.SquareDistanceTo(q); BetterMeasure(square, ceiling))
              ceiling = _square = square, _corners[0] = p, _corners[1] = q;
    return S_OK;
  }

 private:
  // -1 puts a before b: with the largest bound first, the ceiling rises early and more pairs can
  // be passed over.
  static int ComparePairs(const BVHMeasureBetweenLocal_NodePair* a,
                          const BVHMeasureBetweenLocal_NodePair* b) {
    return a->key > b->key ? -1 : 1;
  }

  bool _isLargest;
  double _square = -1;
  QORMathPoint _corners[2];
};

TEST(TreeMeasures, CanBeDerivedFrom) {
  Random random(9);
  for (int i = 0; i < test::Cases(10); ++i) {
    const Placed a(test::Sphere({}, 1, 12), RandomPlacement(random, 3), RandomPlacement(random, 3)),
        b(test::Sphere({}, 1, 9), RandomPlacement(random, 3), RandomPlacement(random, 3));
    double expected[] = {HUGE_VAL, 0};
    for (const QORMathPoint& p : a.world.points)
      for (const QORMathPoint& q : b.world.points)
        expected[0] = std::min(expected[0], p.DistanceTo(q)),
        expected[1] = std::max(expected[1], p.DistanceTo(q));
    for (const bool isLargest : {false, true}) {
      CornerDistance measure(isLargest);
      ASSERT_EQ(measure.Run(a.tree.get(), b.tree.get(), &a.position, &b.position), S_OK);
      double square;
      QORMathPoint p, q;
      QORPolyBVHMeasureBetween::DistanceType type;
      measure.GetResult(square, p, q, type);
      EXPECT_NEAR(std::sqrt(square), expected[isLargest], 1e-12);
      EXPECT_NEAR(p.DistanceTo(q), expected[isLargest], 1e-12);
      const std::size_t nbTriangles = a.world.triangles.size() * b.world.triangles.size();
      EXPECT_LT(measure.nbContentPairs, nbTriangles / 500) << "most of them are left out";
    }
  }
}

TEST(TreeMeasures, GiveTheElementsOfALeaf) {
  Random random(5);
  const QORMathTransformation built = RandomPlacement(random, 3);
  const QORMathTransformation there = RandomPlacement(random, 3);
  const QORMathTransformation onwards = RandomPlacement(random, 3);
  const test::Soup sphere = test::Sphere({}, 1, 12);
  const Placed placed(sphere, built, {});
  const auto body = test::MakeBody(sphere);
  const auto id = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(body->GetFace(1)));
  // Where the tree has it, moved on, and at another place.
  const std::tuple<const QORMathTransformation*, const QORMathTransformation*, QORMathTransformation>
      cases[] = {{nullptr, nullptr, built},
                 {nullptr, &onwards, onwards * built},
                 {&there, &onwards, onwards * there}};
  // position replaces the placement built into the tree instead of adding to it: in the last case
  // built is gone from the expected result. relative is applied after either.
  for (const auto& [position, relative, expected] : cases) {
    // A new measure for each case: as the second call below shows, a content once read is given
    // again even when it is asked for with other positions.
    CornerDistance measure(false);
    std::size_t nbTriangles = 0;
    for (int i = 0; i < placed.tree->GetNbNodes(); ++i) {
      const QORBVHNodeConst& node = placed.tree->GetNode(i);
      BVHMeasureBetweenLocal_BVHContent* const content =
          measure.GetContent(&node, id.get(), position, relative);
      ASSERT_EQ(content != nullptr, node.IsLeaf());
      if (!content) continue;
      EXPECT_EQ(content, measure.GetContent(&node, nullptr, nullptr, nullptr)) << "it was read again";
      EXPECT_EQ(content->cell, id);
      for (const auto& element : content->elements)
        for (int k = 0; k < 3; ++k) {
          // Elements are numbered from 1, the triangles of the soup from 0.
          const QORMathPoint corner = expected * sphere.Corner(element.number - 1, k);
          EXPECT_LT(corner.DistanceTo(element.corners[k]), 1e-12);
        }
      nbTriangles += content->elements.size();
    }
    EXPECT_EQ(nbTriangles, sphere.triangles.size());
  }
  EXPECT_EQ(CornerDistance(false).GetContent(nullptr, nullptr, nullptr, nullptr), nullptr);
}

/// Tells what it hears.
struct Listener final : QORPolyBVHMeasureBetweenObserver, QORPolyBVHMinimalDistanceObserver {
  // Kept outside the listener, as its destructor writes too and the text is read after that.
  std::string& heard;

  explicit Listener(std::string& text) : heard(text) {}
  ~Listener() override { heard += "gone"; }
  void LogError(ErrorType) override { heard += "error "; }
  void LogWarning(WarningType) override { heard += "warning "; }
  void SetInputs(const QORTolerance&, bool, bool, QORBVHTree*, QORBVHTree*, const QORMathTransformation&,
                 const QORMathTransformation&) override {
    heard += "inputs ";
  }
  void BeginRun() override { heard += "begin "; }
  void SetResult(bool success, double square, const QORMathPoint&, const QORMathPoint&,
                 QORPolyBVHMeasureBetween::DistanceType) override {
    heard += success ? std::to_string(static_cast<int>(square)) + " " : "failed ";
  }
  void EndRun() override { heard += "end "; }
};

/// A leaf for each cell, whatever its kind, all in one box.
zul::SharedPtr<QORBVHTree> MakeMixedTree(const std::vector<QORPolyCell*>& cells, const QORMathBox& box) {
  // Names the cell of a group and hands the same cell on to the leaf made from it.
  struct Attribute final : QORPolyBVHAttribute {
    QORPolyCell* cell;

    explicit Attribute(QORPolyCell* named) : cell(named) {}
    QORPolyCell* GetCell() const override { return cell; }
    std::unique_ptr<QORBVHAttribute> NewLeaf(std::span<const QORBVHItem>) const override {
      return std::make_unique<Attribute>(cell);
    }
  };
  std::vector<QORBVHGroup> groups;
  // Group n takes one item, the one at index n, as the size is read before the group is added. For
  // three cells the groups start at 0, 1 and 2.
  for (QORPolyCell* const cell : cells)
    groups.push_back({std::make_unique<Attribute>(cell), static_cast<int>(groups.size()), 1});
  const std::vector<QORBVHItem> items(cells.size(), {QORPolyBoxf(box), 1});
  return zul::SharedPtr<QORBVHTree>::Attach(
      QORBVHTree::New(std::make_unique<Attribute>(nullptr), items, std::move(groups), 1));
}

TEST(TreeMeasures, Observers) {
  const auto point = MakePoint({0, 0, 0}), other = MakePoint({0, 0, 2});
  const QORMathBox box({0, 0, 0}, {1, 1, 1});
  std::string heard;
  // Declared after heard and before the measure, so the measure is destroyed first and the text
  // last: the destructor of the listener still writes to it.
  Listener listener(heard);
  QORPolyBVHMinimalDistance minimal;
  minimal.SetOperands(point.get(), other.get());
  // Handed over in a unique_ptr, so the measure owns this one. Reboot lets go of it, which is
  // where the final word of the expected text comes from.
  minimal.SetObserver(std::make_unique<Listener>(heard));
  EXPECT_EQ(minimal.Run(), S_OK);
  minimal.Reboot();
  EXPECT_EQ(heard, "inputs begin 4 end gone");
  heard.clear();

  // Through the base class the observer is a plain pointer and stays with the test. It hears of
  // warnings and errors, and another call is refused while one is set.
  QORPolyBVHMeasureBetween& measure = minimal;
  EXPECT_EQ(measure.SetObserver(&listener), S_OK);
  EXPECT_EQ(measure.SetObserver(&listener), E_FAIL);
  const auto bare = zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New({{QORPolyBoxf(box), 1}}, 1));
  EXPECT_EQ(measure.Run(point.get(), MakeMixedTree({nullptr}, box).get()), E_FAIL);
  EXPECT_EQ(measure.Run(bare.get(), point.get()), E_FAIL);
  EXPECT_EQ(heard, "warning error ");
}

/// The corner of a triangle is nearest, and with it an edge and a vertex.
TEST(TreeMeasures, SimplerElementsWinTies) {
  const test::Soup triangle{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}};
  const auto body = test::MakeBody(triangle, {0});
  QORPolyVertex* const corner =
      body->MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New({0, 0, 0})).get());
  // Spans -2 to -1 on both axes, so its nearest corner (-1, -1, 0) is 1 and 1 away from the
  // origin, which gives the square of 2.
  const auto plate = MakePlate({-2, -2, 0}, {1, 0, 0}, {0, 1, 0});
  const QORSoftwareConfiguration latest;
  std::vector<QORPolyCell*> cells = {body->GetFace(1), body->GetEdge(1), corner};
  // Each cell stands first, second and last once. The vertex has to win wherever it stands, so
  // that the type does not depend on the order of the leaves.
  for (int turn = 0; turn < 3; ++turn, std::rotate(cells.begin(), cells.begin() + 1, cells.end())) {
    const auto mixed = MakeMixedTree(cells, QORMathBox({0, 0, 0}, {1, 1, 0}));
    QORPolyBVHMinimalDistance minimal;
    minimal.SetSoftwareConfiguration(&latest);
    ASSERT_EQ(minimal.Run(mixed.get(), plate.get()), S_OK);
    double value;
    QORMathPoint p, q;
    QORPolyBVHMeasureBetween::DistanceType type;
    minimal.GetResult(value, p, q, type);
    EXPECT_EQ(value, 2);
    EXPECT_EQ(type, QORPolyBVHMeasureBetween::PointSurface);

    QORPolyFastMinimalDistance fast;  // sees the triangle alone
    fast.SetFirstOperand(mixed.get());
    // With the plate there are triangles on both sides. A lone vertex has none, so the run
    // succeeds but has no result to give.
    for (const auto& [other, result] : {std::pair(plate, S_OK), {MakePoint({0, 0, 1}), S_FALSE}}) {
      fast.SetSecondOperand(other.get());
      ASSERT_EQ(fast.Run(), S_OK);
      EXPECT_EQ(fast.GetResult(value, p, q), result);
    }
  }
}

/// Many measures of one tree at once, the first of them included.
TEST(TreeMeasures, ThreadsShareTheirTrees) {
  const auto body = test::MakeBody(test::Sphere({0, 0, 0}, 10, 24));
  std::vector<double> alone, together(64);
  const auto measure = [](QORBVHTree* tree, std::size_t i) {
    // The spheres have radius 10 and are shifted by at least 21 along x, so they stay apart for
    // each i.
    const QORMathTransformation position =
        QORMathTransformation(QORMathVector(21 + i, 3, i)) *
        QORMathTransformation(i, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
    QORPolyBVHMinimalDistance minimal;
    return minimal.Run(tree, tree, nullptr, &position) == S_OK ? minimal.GetSquareMinimalDistance() : -1;
  };
  // Two trees of the same body. The shared one is not measured before the threads start, so
  // whatever is read from it for the first time is read while other threads are at work.
  const auto oneTree = QORPolyBodyBVHTreeBuilder().Run(body.get()),
             sharedTree = QORPolyBodyBVHTreeBuilder().Run(body.get());
  for (std::size_t i = 0; i < together.size(); ++i) alone.push_back(measure(oneTree.get(), i));
  std::vector<std::thread> threads;
  for (std::size_t k = 0; k < 8; ++k)
    threads.emplace_back([&, k] {
      // Thread k takes every eighth place from k on, so no two threads write to the same element,
      // and the vector already has its full size.
      for (std::size_t i = k; i < together.size(); i += 8) together[i] = measure(sharedTree.get(), i);
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(alone, together);
}

}  // namespace
