/*
 * Cuts bodies with planes and compares the polygons with what is known from elsewhere: closed
 * formulas, counted voxels, integrated volumes. A Section owns what a run returns and can be
 * passed to the next run again. The operator is bound to one body and reads either that body's own
 * faces or what a tree iterator over surfaces or curves hands it. S_OK comes with a polygon, while
 * S_FALSE means that the plane met nothing.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Measures.h"
#include "PlanarMeasures.h"
#include "QORPolyBVHPlanarSectionCurveIter.h"
#include "QORPolyBVHPlanarSectionSurfaceIter.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyPlanarSectionOper.h"
#include "QORPolyLine.h"
#include "QORPolyVertexIter2D.h"
#include "Voxels.h"

namespace {

using test::Random, test::Soup;

/// What a run hands out.
struct Section {
  std::unique_ptr<QORPolyPolygon2D> polygon;
  std::unique_ptr<QORPolyPolygonVertex3DPositionLayer> positions;
  std::unique_ptr<QORPolyPolygonBarSurfaceLayer> surfaces;

  HRESULT Run(QORPolyBodyPlanarSectionOper& oper, const QORMathPlane& plane) {
    return oper.Run(plane, polygon, positions, surfaces);
  }
  // No polygon counts as area 0, so callers can compare or add up the areas of runs that returned
  // S_FALSE.
  double Area() const { return polygon ? test::Area(*polygon) : 0.0; }
};

const QORPolyExactArithmetic Arithmetic(QORPolyExactArithmetic::Floating);

TEST(PlanarSection, OfACube) {
  const auto cube = test::MakeBody(test::Box({0, 0, 0}, {2, 2, 2}));
  QORPolyBodyPlanarSectionOper oper(Arithmetic, *cube);
  Section section;
  // The plane goes through the centre and crosses six edges at their middles. A regular hexagon of
  // side s has the area 3 * sqrt(3) / 2 * s * s, and s * s is 2 here.
  ASSERT_EQ(section.Run(oper, QORMathPlane({1, 1, 1}, {1, 1, 1})), S_OK);  // a hexagon of side sqrt(2)
  EXPECT_EQ(section.polygon->GetNbFaces(), 2);                             // with the one around it
  EXPECT_NEAR(section.Area(), 3 * std::sqrt(3), 1e-14);
  EXPECT_EQ(section.Run(oper, QORMathPlane({9, 9, 9}, {1, 1, 1})), S_FALSE);
  // The polygon of the run before must be gone, not just left as it was.
  EXPECT_EQ(section.polygon, nullptr);
  EXPECT_EQ(section.Run(oper, QORMathPlane({NAN, 0, 0}, {0, 0, 1})), E_INVALIDARG);
  EXPECT_EQ(section.Run(oper, QORMathPlane({0, 0, 0}, {0, 0, 0})), E_INVALIDARG);
}

/// Through faces, edges and corners, and between them, in any direction.
TEST(PlanarSection, OfUnitCubesEqualsCountedSquares) {
  Random random(1);
  constexpr int N = test::Voxels::N;
  for (int i = 0; i < test::Cases(400); ++i) {
    SCOPED_TRACE(i);
    const test::Voxels voxels(random);
    const Soup skin = voxels.Skin();
    // As it lies; turned, so that the plane's coordinates are rounded; turned or mirrored by the operator.
    QORMathTransformation motion;
    // i % 4 selects the case: 0 does not turn, 1 turns the points before the body is made, 2
    // leaves the turn to the operator, 3 adds a mirror to it.
    if (i % 4) motion = test::RandomMotion(random);
    if (i % 4 == 3) motion = motion * QORMathTransformation::Mirror(QORMathPlane());
    // Far from the origin coordinates keep fewer digits behind the point, so the tolerances below
    // grow with this distance: for the area from 1e-12 to about 1e-9.
    const double distance = i % 16 < 8 ? 0 : 1e5;
    motion = QORMathTransformation(QORMathVector(distance, -distance, distance)) * motion;
    const bool isMovedBefore = i % 4 == 1;
    const Soup soup = isMovedBefore ? test::Moved(skin, motion) : skin;
    std::vector<int> faces;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) faces.push_back(test::UniformInt(random, 0, 3));
    const auto body = i % 8 < 4 ? test::MakeBody(soup) : test::MakeBody(soup, faces);

    const int axis = test::UniformInt(random, 0, 2);
    QORMathVector up;
    up[axis] = 1;
    // A body whose points were moved already gets no motion here, or it would be moved twice.
    QORPolyBodyPlanarSectionOper oper(Arithmetic, *body, true, isMovedBefore ? nullptr : &motion);
    // Steps of half a cell: odd values cut through the middle of a layer, even ones lie on the
    // faces between two layers or, at 0 and 2 * N, on the outermost ones.
    for (int half = 0; half <= 2 * N; ++half) {
      // Tells whether the square (a, b) belongs to the section. half = 3 is height 1.5 and asks
      // layer 1 alone; half = 4 is height 2 and takes what is filled in layer 2 or in layer 1.
      const auto isCovered = [&](int a, int b) {
        int cell[3];
        cell[(axis + 1) % 3] = a, cell[(axis + 2) % 3] = b, cell[axis] = half / 2;
        const bool above = voxels.IsFilled(cell[0], cell[1], cell[2]);
        --cell[axis];
        return above || (half % 2 == 0 && voxels.IsFilled(cell[0], cell[1], cell[2]));
      };
      int area = 0;
      for (int cell = 0; cell < N * N; ++cell) area += isCovered(cell / N, cell % N);

      Section section;
      const QORMathPlane plane(motion * (QORMathPoint() + up * (half / 2.0)), motion * up);
      ASSERT_EQ(section.Run(oper, plane), area ? S_OK : S_FALSE) << half;
      EXPECT_NEAR(section.Area(), area, 1e-12 + 1e-14 * distance) << half;
      if (!area) continue;
      // The range goes one cell beyond the grid on either side, so the empty squares around the
      // section join into one part. It is counted among the holes, just as the polygon has a face
      // around everything.
      const int nbParts = test::CountParts(isCovered, -1, N + 1),
                nbHoles = test::CountParts([&](int a, int b) { return !isCovered(a, b); }, -1, N + 1);
      int nbFound = 0;
      for (QORPolyFaceIter2D face(*section.polygon, true); !face.End(); ++face) ++nbFound;
      EXPECT_EQ(nbFound, nbParts) << half;
      EXPECT_EQ(section.polygon->GetNbFaces() - nbFound, nbHoles) << half;
      // The flat coordinates, evaluated on the plane, have to lead back to the 3D position stored
      // for the vertex.
      for (QORPolyVertexIter2D vertex(*section.polygon); !vertex.End(); ++vertex) {
        const auto position = section.positions->Get(*vertex);
        ASSERT_TRUE(position);
        EXPECT_LE(position->DistanceTo(plane.EvalPoint((*vertex)->position.x, (*vertex)->position.y)),
                  1e-13 + 1e-15 * distance);
      }
      for (QORPolyBarIter2D bar(*section.polygon); !bar.End(); ++bar)
        EXPECT_TRUE(section.surfaces->Get(*bar));
    }
  }
}

/// Between two neighbouring heights of corners the area is a polynomial of degree 2: two sections in each
/// layer give the exact volume.
TEST(PlanarSection, AreasAddUpToTheVolume) {
  Random random(2);
  for (int i = 0; i < test::Cases(60); ++i) {
    SCOPED_TRACE(i);
    const auto hole = [&](double x) { return test::Reversed(test::Sphere({x, 0, 0}, 0.1, 2)); };
    const Soup soup = i % 3 == 0 ? test::Together({test::RandomPolyhedron(random, 3), hole(0), hole(0.25)})
                      : i % 3 == 1
                          ? test::Moved(test::Torus({0, 0, 0}, 2, 1, 9, 7), test::RandomMotion(random))
                          : test::RandomHull(random, 30);
    const auto body = test::MakeBody(soup);
    // With length 1, heights along it are distances and can place the planes below. The z of 1
    // before scaling keeps it from being zero.
    const QORMathVector normal =
        QORMathVector{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1), 1}.Normalized();
    std::vector<double> heights;
    for (const QORMathPoint& point : soup.points) heights.push_back(point.ToVector() * normal);
    std::sort(heights.begin(), heights.end());

    QORPolyBodyPlanarSectionOper oper(Arithmetic, *body);
    double volume = 0;
    for (std::size_t k = 1; k < heights.size(); ++k) {
      const double middle = (heights[k] + heights[k - 1]) / 2, half = (heights[k] - heights[k - 1]) / 2;
      // Two Gauss points of weight 1 are exact up to degree 3. For the heights 0 and 2, middle and
      // half are both 1, so the cuts lie at about 0.423 and 1.577. Equal heights make half 0 and
      // add nothing.
      for (const double at : {-std::sqrt(1 / 3.), std::sqrt(1 / 3.)}) {
        Section section;
        // S_OK and S_FALSE both pass; a cut that meets nothing adds area 0.
        ASSERT_GE(section.Run(oper, QORMathPlane(QORMathPoint() + normal * (middle + at * half), normal)), 0);
        volume += section.Area() * half;
      }
    }
    EXPECT_NEAR(volume, test::Volume(soup), 1e-12 * std::max(1.0, volume));
  }
}

/// Two volumes with a wall between them, and a cavity that is a volume of its own.
TEST(PlanarSection, WallsInsideTheMaterialDoNotShow) {
  const auto body = QORPolyBody::New(true);
  // Makes a face from the triangles on one side of the box and attaches it to volumes, as the box
  // turns it (1) or reversed (-1).
  const auto side = [&](const Soup& box, int number,
                        std::initializer_list<std::pair<QORPolyVolume*, int>> uses) {
    Soup part = box;
    part.triangles.clear();
    const std::vector<int> sides = test::SidesOfBox(box);
    for (std::size_t t = 0; t < sides.size(); ++t)
      if (sides[t] == number) part.triangles.push_back(box.triangles[t]);
    QORPolyFace* const face = body->MakeFace(test::MakeMesh(part).get());
    for (const auto& [volume, orientation] : uses) body->VolumeAddFace(volume, face, orientation);
  };
  QORPolyVolume* const left = body->MakeVolume();
  QORPolyVolume* const right = body->MakeVolume();
  QORPolyVolume* const gap = body->MakeVolume();
  gap->SetFlags(Poly::VoidVolume);
  const Soup a = test::Box({0, 0, 0}, {3, 3, 3}), b = test::Box({3, 0, 0}, {5, 3, 3}),
             c = test::Box({1, 1, 1}, {2, 2, 2});
  for (int number = 0; number < 6; ++number) {
    // Side 1 of a lies at x = 3, where side 0 of b would be. The wall is made once, used by left
    // as it is and by right reversed, and side 0 of b is left out below.
    if (number == 1)
      side(a, number, {{left, 1}, {right, -1}});
    else
      side(a, number, {{left, 1}});
    if (number != 0) side(b, number, {{right, 1}});
    side(c, number, {{gap, 1}, {left, -1}});
  }
  QORPolyBodyPlanarSectionOper oper(Arithmetic, *body, true);
  Section section;
  ASSERT_EQ(section.Run(oper, QORMathPlane({0, 0, 1.5}, {0, 0, 1})), S_OK);
  // The left box gives 9, the right one 6, and the cavity takes away 1. The three faces are the
  // material, the cavity and the one around; a wall that showed would split the material and make
  // a fourth.
  EXPECT_EQ(section.Area(), 14);
  EXPECT_EQ(section.polygon->GetNbFaces(), 3);
}

TEST(PlanarSection, OfSheetsKeepsLinesAndFlatParts) {
  // A flat square with one wing up, one down and one that goes on in the plane on another face.
  Soup soup;
  soup.points = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 2, 1}, {1, -1, -1}, {2, 0, 0}};
  soup.triangles = {{0, 1, 2}, {0, 2, 3}, {3, 2, 4}, {0, 5, 1}, {1, 6, 2}};
  const auto body = test::MakeBody(soup, {0, 0, 0, 0, 1});
  QORPolyBodyPlanarSectionOper oper(Arithmetic, *body);
  Section section;
  ASSERT_EQ(section.Run(oper, QORMathPlane()), S_OK);
  // The square gives 1 and the triangle beside it 0.5. Five bars form the outline and the sixth
  // separates the two faces; the diagonal within the square does not appear.
  EXPECT_EQ(section.Area(), 1.5);
  EXPECT_EQ(section.polygon->GetNbBars(), 6);
  ASSERT_EQ(section.Run(oper, QORMathPlane({0, 0, 0.5}, {0, 0, 1})), S_OK);
  // Halfway up, the rising wing is half as wide as its base of length 1, which leaves a line
  // without area.
  EXPECT_EQ(section.Area(), 0);
  EXPECT_EQ(test::Length(*section.polygon), 0.5);

  // Within the half thickness everything lies in the plane: the wings are flat, too.
  oper.SetHalfThickness(1);
  ASSERT_EQ(section.Run(oper, QORMathPlane()), S_OK);
  // Each wing adds its projection of 0.5. Their tips are exactly 1 away from the plane and still
  // count.
  EXPECT_EQ(section.Area(), 2.5);
}

/// A tree hands over what is near the plane, and that is enough.
TEST(PlanarSection, FromATree) {
  Random random(3);
  int nbRead = 0, nbAll = 0;
  for (int i = 0; i < test::Cases(40); ++i) {
    const Soup soup = test::RandomPolyhedron(random, 16);
    const auto body = test::MakeBody(soup);
    const QORMathTransformation motion = test::RandomMotion(random);
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get(), &motion);
    const QORMathPlane plane(motion * soup.points[test::UniformInt(random, 0, 99)],
                             {test::Uniform(random, -1, 1), 1, test::Uniform(random, -1, 1)});
    QORPolyBodyPlanarSectionOper oper(Arithmetic, *body, &motion);
    Section whole, near;
    whole.Run(oper, plane);
    QORPolyBVHPlanarSectionSurfaceIter iterator(tree->GetRoot(), nullptr, &motion, plane);
    // Counting leaves the iterator at its end. The run below gets the same iterator, so it has to
    // start it over.
    for (; !iterator.End(); ++iterator) nbRead += iterator.GetSurface()->GetNbFacets();
    nbAll += body->GetFace(1)->GetSurface()->GetNbFacets();
    oper.Run(plane, iterator, near.polygon, near.positions, near.surfaces);
    EXPECT_NEAR(near.Area(), whole.Area(), 1e-14);
  }
  EXPECT_LT(nbRead, nbAll / 2);
}

TEST(PlanarSection, OfCurves) {
  const auto body = QORPolyBody::New();
  const auto add = [&](std::initializer_list<QORMathPoint> points, bool isClosed) {
    const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    for (const QORMathPoint& point : points) line->AppendVertex(point);
    line->SetClosed(isClosed);
    body->MakeEdge(line.get());
  };
  add({{0, 0, -1}, {0, 0, 1}, {2, 0, -1}}, false);          // crosses at 0 and 1
  add({{5, 0, 0}, {6, 0, 0}, {6, 1, 0}, {5, 1, 0}}, true);  // lies in the plane
  add({{8, 0, 1}, {8, 0, 0}, {9, 0, 1}}, false);            // touches with a corner
  add({{0, 0, 5}, {9, 9, 9}}, false);                       // elsewhere
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get(), nullptr, QORPolyBodyBVHTreeBuilder::Edges);
  QORPolyBVHPlanarSectionCurveIter curves(tree->GetRoot(), nullptr, nullptr, QORMathPlane());
  QORPolyBodyPlanarSectionOper oper(Arithmetic, *body);
  Section section;
  ASSERT_EQ(oper.Run(QORMathPlane(), curves, section.polygon, section.positions), S_OK);
  // Two crossings, four corners of the square and one touching corner; the four bars are the sides
  // of the square.
  EXPECT_EQ(section.polygon->GetNbVertices(), 7);
  EXPECT_EQ(section.polygon->GetNbBars(), 4);
  EXPECT_EQ(oper.Run(QORMathPlane({0, 0, -9}, {0, 0, 1}), curves, section.polygon, section.positions),
            S_FALSE);
}

TEST(PlanarSection, OfFacesAfterCurvesFromAnotherSide) {
  const Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const auto body = test::MakeBody(box, test::SidesOfBox(box));
  const auto edges = QORPolyBodyBVHTreeBuilder().Run(body.get(), nullptr, QORPolyBodyBVHTreeBuilder::Edges);
  QORPolyBodyPlanarSectionOper oper(Arithmetic, *body);
  Section section;
  for (const double z : {1.0, 2.0}) section.Run(oper, QORMathPlane({0, 0, z}, {0, 0, 1}));
  const QORMathPlane across({0.5, 0, 0}, {1, 0, 0});
  QORPolyBVHPlanarSectionCurveIter curves(edges->GetRoot(), nullptr, nullptr, across);
  // The same operator has cut at two heights before, and now cuts curves and then faces. Anything
  // left over from one of these runs could spoil the area of 2 * 3 = 6.
  ASSERT_EQ(oper.Run(across, curves, section.polygon, section.positions), S_OK);
  ASSERT_EQ(section.Run(oper, across), S_OK);
  EXPECT_EQ(section.Area(), 6);
}

/// Two sheets that cross are cut where they cross, unless the environment asks for the quick way.
TEST(PlanarSectionDeathTest, OfCrossingSheets) {
  // The sheets lie in the planes x = y and x + y = 2 and cross at (1, 1) in the section. Cut
  // there, their two lines make 4 bars; left whole they are 2.
  const auto countBars = [] {
    Soup soup;
    soup.points = {{0, 0, -1}, {2, 2, -1}, {1, 1, 2}, {0, 2, -1}, {2, 0, -1}, {1, 1, 3}};
    soup.triangles = {{0, 1, 2}, {3, 4, 5}};
    const auto body = test::MakeBody(soup);
    QORPolyBodyPlanarSectionOper oper(Arithmetic, *body);
    Section section;
    return section.Run(oper, QORMathPlane()) == S_OK ? section.polygon->GetNbBars() : -1;
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, which reads the environment anew
  // The number of bars becomes the exit code, so 2 means that the lines were left whole. The
  // variable is set in the child process, so the call after this one still finds 4.
  EXPECT_EXIT(
      {
        setenv("QORPolyBodyPlanarSectionOperNoIntersection", "1", 1);
        std::exit(countBars());
      },
      testing::ExitedWithCode(2), "");
  EXPECT_EQ(countBars(), 4);
}

TEST(PlanarSection, ObserversFollowTheRuns) {
  struct Follower : QORPolyBodyPlanarSectionOperObserver {
    std::string heard;
    void OnRunInputs(int mode, const QORPolyBody&, const QORMathTransformation*, bool isSolid,
                     double thickness, const QORMathPlane&) override {
      heard += mode == 2 && isSolid && thickness == 0.5 ? 'i' : '?';
    }
    void OnRunOutputs(HRESULT result, const QORPolyPolygon2D* polygon,
                      const QORPolyPolygonVertex3DPositionLayer*,
                      const QORPolyPolygonBarSurfaceLayer*) override {
      heard += result == S_OK && polygon ? 'o' : result == S_FALSE && !polygon ? '-' : '?';
    }
    void OnConstructed() override { heard += 'c'; }
    void OnRunBegin() override { heard += 'b'; }
    void OnRunEnd() override { heard += 'e'; }
    void OnDestroyed() override { heard += 'd'; }
  } follower;
  const auto cube = test::MakeBody(test::Box({0, 0, 0}, {2, 2, 2}));
  {
    QORPolyBodyPlanarSectionOper oper(Arithmetic, *cube);
    oper.SetObserver(&follower);
    oper.SetHalfThickness(0.5);
    Section section;
    section.Run(oper, QORMathPlane({0, 0, 1}, {0, 0, 1}));
    section.Run(oper, QORMathPlane({0, 0, 9}, {0, 0, 1}));
  }
  // Each run gives inputs, begin, outputs and end, and the second finds nothing at z = 9. The 'c'
  // comes with SetObserver, as the operator exists by then. The 'd' needs the operator's scope to
  // end before this line, and follower has to outlive it.
  EXPECT_EQ(follower.heard, "ciboeib-ed");
}

}  // namespace
