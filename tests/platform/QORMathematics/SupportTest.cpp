/*
 * Runs the solids through one table of expected volume, area, Euler number and shell count.
 * Winding numbers are then compared with a plain coordinate test, and triangle distance with
 * sampled points and with the meeting test. Curved bodies only approximate their formulas, which
 * is why the table is compared by ratio with a tolerance.
 */
#include <gtest/gtest.h>

#include "Measures.h"
#include "QORMathConstants.h"

// The bodies and measures that all other tests rely on, against formulas.

namespace {

using namespace test;

struct Known {
  const char* name;
  Soup soup;
  double volume, area;  // 0: any
  int euler, shells;
};

TEST(TestSupport, SolidsAreWhatTheirNamesSay) {
  Random random(1);
  const Soup box = Box({-1, -2, -3}, {1, 2, 3});
  const double hexagon = 1.5 * std::sqrt(3.0);
  // An L of area 3 + 1 = 4 with perimeter 10. Extruded by 2 it has volume 8 and area 2 * 4 + 10 *
  // 2 = 28.
  const std::vector<QORMathPoint2D> corner = {{0, 0}, {3, 0}, {3, 1}, {1, 1}, {1, 2}, {0, 2}};
  // A closed shell without a handle adds 2 to the Euler number and a torus adds 0, so the box with
  // a cavity has 4. Its inner unit cube takes 1 from the volume and adds 6 to the area: 47 and 94.
  const Known cases[] = {
      {"box", box, 48, 88, 2, 1},
      {"tetrahedron", Tetrahedron({0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, 0, 1}), 1.0 / 6, 1.5 + std::sqrt(0.75),
       2, 1},
      {"prism", Prism(RegularPolygon(6, 1), 0, 2), 2 * hexagon, 2 * hexagon + 12, 2, 1},
      {"concave prism", Prism(corner, -1, 1), 8, 8 + 20, 2, 1},
      {"sphere", Sphere({5, 6, 7}, 2, 128), 32 * QORPI / 3, 16 * QORPI, 2, 1},
      {"uv sphere", UVSphere({5, 6, 7}, 2, 300, 200), 32 * QORPI / 3, 16 * QORPI, 2, 1},
      {"torus", Torus({1, 1, 1}, 3, 1, 300, 200), 6 * QORPI * QORPI, 12 * QORPI * QORPI, 0, 1},
      {"hull", RandomHull(random, 60), 0, 0, 2, 1},
      {"polyhedron", RandomPolyhedron(random, 6), 0, 0, 2, 1},
      {"cavity", Together({box, Reversed(Box({0, 0, 0}, {1, 1, 1}))}), 47, 94, 4, 2},
      {"mirrored", Moved(box, QORMathTransformation::Mirror(QORMathPlane({1, 2, 3}, {1, 1, 1}))), 48, 88, 2,
       1},
      {"pieces", Welded(Exploded(Shuffled(box, random))), 48, 88, 2, 1},
  };
  for (const Known& known : cases) {
    SCOPED_TRACE(known.name);
    EXPECT_TRUE(IsManifold(known.soup));
    EXPECT_EQ(EulerNumber(known.soup), known.euler);
    EXPECT_EQ(NbShells(known.soup), known.shells);
    EXPECT_GT(Volume(known.soup), 0.0);
    if (known.volume) {
      EXPECT_NEAR(Volume(known.soup) / known.volume, 1.0, 1e-3);
    }
    if (known.area) {
      EXPECT_NEAR(Area(known.soup) / known.area, 1.0, 1e-3);
    }
  }
  EXPECT_EQ(Sphere({}, 1, 16).triangles.size(), 2048u);
  EXPECT_FALSE(IsClosed(Sheet(1, 2, 3, 4, 0.1, random)));
  EXPECT_FALSE(IsClosed(Exploded(box)));
}

TEST(TestSupport, WindingNumberTellsInsideFromOutside) {
  Random random(2);
  const Soup body =
      Together({Box({-1, -1, -1}, {1, 1, 1}), Reversed(Box({-0.5, -0.5, -0.5}, {0.5, 0.5, 0.5}))});
  for (int i = 0; i < Cases(500); ++i) {
    const QORMathPoint p{Uniform(random, -2, 2), Uniform(random, -2, 2), Uniform(random, -2, 2)};
    const double far = std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)});
    // The condition becomes 1 or 0. In the cavity the reversed inner box counts -1 and cancels the
    // outer +1; the point (0.7, 0.1, 0) has far = 0.7 and must give 1.
    EXPECT_NEAR(WindingNumber(body, p), far < 1 && far > 0.5, 1e-9);
  }
}

TEST(TestSupport, MeetingAndDistanceAgree) {
  // Corners on a small grid touch, overlap and degenerate in every way there is.
  Random random(3);
  int meeting = 0;
  const auto draw = [&] {
    return QORMathPoint(UniformInt(random, 0, 3), UniformInt(random, 0, 3), UniformInt(random, 0, 3));
  };
  for (int i = 0; i < Cases(3000); ++i) {
    const Triangle a = {draw(), draw(), draw()}, b = {draw(), draw(), draw()};
    // A point of each at random weights is never closer than the distance.
    double u = Uniform(random, 0, 1), v = Uniform(random, 0, 1 - u), s = Uniform(random, 0, 1),
           t = Uniform(random, 0, 1 - s);
    // v is at most 1 - u, so no weight is negative and the point stays on the triangle.
    const QORMathPoint p = a[0] * (1 - u - v) + a[1] * u + a[2] * v;
    const QORMathPoint q = b[0] * (1 - s - t) + b[1] * s + b[2] * t;
    const double distance = SquareDistance(a, b);
    EXPECT_LE(distance, p.SquareDistanceTo(q) + 1e-12);
    EXPECT_LE(distance, SquareDistance(a[0], b));
    EXPECT_EQ(distance, SquareDistance(b, a));
    EXPECT_EQ(DoMeet(a, b), DoMeet(b, a));
    // A triangle collapsed into one corner still has to meet the other exactly when its distance
    // is 0.
    EXPECT_EQ(DoMeet({a[0], a[0], a[0]}, b), SquareDistance(a[0], b) == 0);
    meeting += DoMeet(a, b);
  }
  EXPECT_GT(meeting, 0);
}

}  // namespace
