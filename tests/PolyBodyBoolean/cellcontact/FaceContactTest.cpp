/*
 * Sets up touching boxes, an angle, a brick wall and a shaft in a ring, and compares the contacts
 * that the operator reports with values worked out from the dimensions. A ContactScene holds the
 * bodies and tags them from 1 in the order of adding; each call of Compute runs a fresh operator
 * with the scene's current options. The tests then measure the overlap meshes, the ratios and the
 * borders. Facing sides are often triangulated differently, and where a scene is turned, all its
 * bodies share one motion, so the expected values can come from the unturned dimensions.
 */
#include <gtest/gtest.h>

#include "ContactScenes.h"
#include "LatticeBoxes.h"

using namespace test;

namespace {

// The area is entered by hand and has to agree with the other numbers: "inside" covers 0.5 * 0.5 =
// 0.25, while "around" covers the whole unit square, so 1.
struct Stack {
  const char* name;
  double x, y, size;  ///< where the square footprint of the upper box lies on the unit square
  double area;        ///< of the common part
};

// The test takes a common part of 0.5 for a rectangle and every other one for a square. A new row
// that breaks this needs another formula for the perimeter.
constexpr Stack Stacks[] = {{"whole", 0, 0, 1, 1},
                            {"by half", 0.5, 0, 1, 0.5},
                            {"in quarters", 0.5, 0.5, 1, 0.25},
                            {"in quarters, across the diagonal", -0.5, 0.5, 1, 0.25},
                            {"inside", 0.25, 0.375, 0.5, 0.25},
                            {"around", -1, -1, 3, 1}};

/// A box whose edges are cut into n.
Soup FineBox(const QORMathPoint& low, const QORMathPoint& high, int n) {
  // MakeSolid numbers faces by plane, so the cuts add triangles and no faces.
  Soup soup = LatticeBox({0, 0, 0}, {n, n, n});
  const QORMathVector size = high - low;
  for (QORMathPoint& p : soup.points)
    p = {low.x + size.x * p.x / n, low.y + size.y * p.y / n, low.z + size.z * p.z / n};
  return soup;
}

/// The length of a closed border, from the points that the contact gives for the caller's body.
double GetLength(const QORPolyBodyCellContact::ContactGeo& geo,
                 const QORPolyBodyCellContact::CurveGeo& border, const QORPolyBody& body) {
  std::vector<QORMathPoint> points;
  for (const int index : border.Indices) {
    const QORPolyCellPoint& point = geo.Points[index];
    EXPECT_EQ(point.cell->GetBody(), &body);
    points.push_back(GetPosition(point));
  }
  double length = 0;
  // The index wraps around to add the closing side; without it a unit square would measure 3
  // instead of 4.
  for (std::size_t i = 0; i < points.size(); ++i)
    length += points[i].DistanceTo(points[(i + 1) % points.size()]);
  return length;
}

}  // namespace

TEST(FaceContact, StackedBoxesTouchWhereTheirFootprintsOverlap) {
  Random random(1);
  for (const Stack& stack : Stacks)
    for (const bool isTurned : {false, true})
      for (const int nbCuts : {1, 3})
        for (const double gap : {0.0, 0.5e-3, -0.5e-3}) {
          SCOPED_TRACE(testing::Message() << stack.name << (isTurned ? ", turned" : "") << ", gap " << gap
                                          << ", cut into " << nbCuts);
          std::optional<QORMathTransformation> motion;
          if (isTurned) motion = RandomMotion(random);
          ContactScene scene;
          scene.Add(MakeSolid(FineBox({0, 0, 0}, {1, 1, 1}, nbCuts)), motion);
          // The gap moves only the underside of the upper box; a negative one lets the boxes
          // overlap slightly. The cuts are 1 against 4 or 3 against 2, so the two triangulations
          // never match.
          scene.Add(MakeSolid(FineBox({stack.x, stack.y, 1 + gap},
                                      {stack.x + stack.size, stack.y + stack.size, 2}, 5 - nbCuts)),
                    motion);
          CellContacts contacts;
          ASSERT_GE(scene.Compute(contacts), 0);
          ASSERT_EQ(contacts.size(), 1u);
          const auto& contact = contacts[0];
          // Each side's ratio refers to its own face: for "around" it is 1 on the lower box and
          // 1/9 on the upper.
          const double faceAreas[2] = {1, stack.size * stack.size};
          for (const int side : {0, 1}) {
            EXPECT_EQ(contact.Cells[side].Tag, side + 1);
            EXPECT_NEAR(GetArea(contact.Geos[side]), stack.area, 1e-9);
            EXPECT_NEAR(contact.Infos[side].Ratio, stack.area / faceAreas[side], 1e-9);
            EXPECT_TRUE(contact.Geos[side].Curves.empty());
            ASSERT_EQ(contact.Geos[side].Overlaps.size(), 1u);
            ASSERT_EQ(contact.Geos[side].Overlaps[0].Borders.size(), 1u);
            const auto& border = contact.Geos[side].Overlaps[0].Borders[0];
            EXPECT_TRUE(border.Closed);
            // Half a square is 0.5 by 1, with a border of 3. A quarter has sides of 0.5, so 4 *
            // sqrt(0.25) = 2.
            const double perimeter = stack.area == 0.5 ? 3 : 4 * std::sqrt(stack.area);
            EXPECT_NEAR(GetLength(contact.Geos[side], border, *scene.bodies[side]), perimeter, 1e-9);
          }
        }
}

/// The inner corner of an angle lies on the diagonal between the two triangles of the face below. One of them
/// is covered wholly, and both have to be cut there.
TEST(FaceContact, ACornerOnADiagonalDoesNotPartTheContact) {
  for (int quarter = 0; quarter < 4; ++quarter) {
    SCOPED_TRACE(quarter);
    Soup angle = Prism({{0, 0}, {1, 0}, {1, 0.5}, {0.5, 0.5}, {0.5, 1}, {0, 1}}, 1, 2);
    // A quarter turn about (0.5, 0.5) leaves the inner corner in place and moves the notch to the
    // next corner of the square. The face below stays, so the notch lies now across its diagonal,
    // now beside it.
    for (QORMathPoint& p : angle.points)
      for (int i = 0; i < quarter; ++i) p = {1 - p.y, p.x, p.z};
    ContactScene scene;
    scene.Add(Box({0, 0, 0}, {1, 1, 1}));
    scene.Add(angle);
    CellContacts contacts;
    ASSERT_EQ(scene.Compute(contacts), S_OK);
    ASSERT_EQ(contacts.size(), 1u);
    for (const int side : {0, 1}) {
      const auto& geo = contacts[0].Geos[side];
      EXPECT_NEAR(GetArea(geo), 0.75, 1e-12);
      ASSERT_EQ(geo.Overlaps.size(), 1u);
      ASSERT_EQ(geo.Overlaps[0].Borders.size(), 1u);
      // Taking a square out of a corner does not shorten the outline: 1 + 0.5 + 0.5 + 0.5 + 0.5 +
      // 1 = 4.
      EXPECT_NEAR(GetLength(geo, geo.Overlaps[0].Borders[0], *scene.bodies[side]), 4, 1e-12);
    }
  }
}

TEST(FaceContact, NothingTouchesBeyondTheTolerance) {
  // The lower box may be made in another unit, and come first or last.
  for (const auto& [gap, unit, isFirst] :
       {std::tuple(1.5e-3, 1.0, true), {0.1, 1.0, true}, {0.02, 25.4, true}, {0.02, 25.4, false}}) {
    ContactScene scene;
    // The box is shrunk by the unit and its placement scales it back to a unit cube. In its own
    // unit a gap of 0.02 is only about 0.0008, so a tolerance applied before the placement could
    // report a false contact.
    const auto addLower = [&scene, unit = unit] {
      scene.Add(MakeSolid(Box({0, 0, 0}, {1 / unit, 1 / unit, 1 / unit})),
                QORMathTransformation::Scaling(unit));
    };
    if (isFirst) addLower();
    scene.Add(Box({0, 0, 1 + gap}, {1, 1, 2}));
    if (!isFirst) addLower();
    CellContacts contacts;
    EXPECT_GE(scene.Compute(contacts), 0);
    EXPECT_TRUE(contacts.empty());
    // A tolerance of just the gap has to be enough.
    scene.options.SetContactTolerance(gap);
    EXPECT_GE(scene.Compute(contacts), 0);
    EXPECT_NEAR(GetAreas(contacts)[std::pair(1, 2)], 1, 1e-9);
  }
}

/// The bricks of each layer are cut elsewhere than those above and below. All cuts are multiples of 0.05, so
/// none comes near another one without meeting it.
TEST(FaceContact, BricksOfARandomWallTouchTheirNeighbours) {
  Random random(2);
  const auto draw = [&] { return 0.05 * UniformInt(random, 6, 20); };
  for (int wall = 0; wall < Cases(20); ++wall) {
    std::vector<std::array<QORMathPoint, 2>> bricks;
    QORMathPoint low;
    // Only the starts of layers and rows are drawn anew. Within a row x advances by the width,
    // rows advance by the depth and layers by the height, so neighbours share a plane and no
    // bricks overlap.
    for (int layer = 0; layer < 3; ++layer) {
      const double height = draw();
      low.y = draw();
      for (int row = 0; row < 2; ++row) {
        const double depth = draw();
        low.x = draw();
        for (int k = 0; k < 4; ++k) {
          const double width = draw();
          bricks.push_back({low, low + QORMathVector(width, depth, height)});
          low.x += width;
        }
        low.y += depth;
      }
      low.z += height;
    }
    // Shuffling comes before adding, so that brick i still gets the tag i + 1.
    std::shuffle(bricks.begin(), bricks.end(), random);
    std::optional<QORMathTransformation> motion;
    if (wall % 2) motion = RandomMotion(random);
    ContactScene scene;
    for (const auto& [first, second] : bricks) scene.Add(MakeSolid(Box(first, second)), motion);
    CellContacts contacts;
    ASSERT_GE(scene.Compute(contacts), 0);
    auto areas = GetAreas(contacts);
    for (int i = 0; i < std::ssize(bricks); ++i)
      for (int j = i + 1; j < std::ssize(bricks); ++j) {
        double expected = 1;
        int nbLevel = 0;
        for (int axis = 0; axis < 3; ++axis) {
          // This is the common length along one axis: positive where the bricks overlap, about 0
          // where they just meet, negative where they are apart. Lengths of 0.4, 0.3 and 0 give an
          // area of 0.12.
          const double common = std::min(bricks[i][1][axis], bricks[j][1][axis]) -
                                std::max(bricks[i][0][axis], bricks[j][0][axis]);
          if (std::fabs(common) < 1e-9)
            ++nbLevel;
          else
            expected *= std::max(common, 0.0);
        }
        // Two level axes mean that the bricks share no more than an edge, which has no area.
        if (nbLevel != 1) expected = 0;
        // A pair without a contact reads as 0 from the map, so false contacts are caught as well
        // as missing ones.
        EXPECT_NEAR(areas[std::pair(i + 1, j + 1)], expected, 1e-9)
            << "wall " << wall << ", " << i << ", " << j;
      }
  }
}

TEST(FaceContact, AShaftTouchesItsBore) {
  constexpr double Radius = 5, Height = 3;
  const auto makeRing = [](int nbSectors) {
    return MakeTurnedSolid({{Radius, 0}, {8, 0}, {8, Height}, {Radius, Height}}, nbSectors);
  };
  const auto makeShaft = [](int nbSectors) {
    return MakeTurnedSolid({{0, -1}, {Radius, -1}, {Radius, 2}, {0, 2}}, nbSectors);
  };
  // The shaft reaches two thirds of the way through the bore, and a third of it stands out.
  for (const int nbSectors : {24, 31}) {
    ContactScene scene;
    scene.Add(makeRing(24), {});
    scene.Add(makeShaft(nbSectors), {});
    // The middle of a chord of the 24-sided bore lies this far inside the circle, about 0.043.
    // With 31 sectors the facets no longer coincide, so the tolerance has to bridge that distance.
    const double sag = Radius * (1 - std::cos(M_PI / 24));
    if (nbSectors != 24) scene.options.SetContactTolerance(1.1 * sag);
    CellContacts contacts;
    ASSERT_GE(scene.Compute(contacts), 0);
    ASSERT_EQ(contacts.size(), 1u);
    const double exactness = nbSectors == 24 ? 1e-9 : 0.03;
    for (const int side : {0, 1}) EXPECT_NEAR(contacts[0].Infos[side].Ratio, 2.0 / 3, exactness);
    if (nbSectors == 24) {
      // Each of the 24 facets is a chord of 2 * Radius * sin(pi / 24) wide and 2 high. The band
      // runs all the way around, so it has one border at each end.
      EXPECT_NEAR(GetArea(contacts[0].Geos[0]), 2 * 24 * 2 * Radius * std::sin(M_PI / 24), 1e-9);
      EXPECT_EQ(contacts[0].Geos[0].Overlaps[0].Borders.size(), 2u);
    }
  }
}
