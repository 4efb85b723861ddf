/*
 * Checks remeshing, simplification and smoothing, for single meshes and for bodies whose faces
 * share edges, along with the vertex classification in QORMeshStar. Most tests build a soup of
 * points and triangles, make a mesh or body of it, run an operator, and turn the result back into
 * a soup to measure it. The body operators leave their input alone and hand out a result after
 * Run, while the mesh remesher changes the mesh it is given and needs an equal second mesh as
 * reference. Distances are often taken from one surface to the other, so the order of the two
 * arguments decides which errors are seen.
 */
#include "BodyRules.h"
#include "Holes.h"
#include "PolyRemeshingVertexRemover.h"
#include "QORMeshStar.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyRemeshOper.h"
#include "QORPolyBodySimplifyOper.h"
#include "QORPolyBodySmoothingOper.h"
#include "QORPolyMeshBorderLoops.h"
#include "QORPolyMeshDecimatorForRemeshingOper.h"
#include "QORPolyMeshRemeshOper.h"
#include "RemeshingFixtures.h"

namespace {

using namespace test;

zul::SharedPtr<QORPolyBody> ResultOf(const QORPolyRemeshedBody& oper) {
  // The getter asks for a map of origins, which is dropped here. The result can be null, as after
  // a smoothing run that returned S_FALSE.
  std::unique_ptr<QORMapOfPtrToPtr> origins;
  return oper.GetBodyResult(origins);
}

/// A flat square of 10 by 10 cells with a triangular hole.
Soup SquareWithHole() {
  // The seed, the sizes and the index 110 are repeated in the test of borders, which looks up the
  // corners of the erased triangle. Change them together.
  Random random(1);
  Soup square = Sheet(20, 20, 10, 10, 0, random);
  square.triangles.erase(square.triangles.begin() + 110);
  return square;
}

TEST(Remesh, OfABallReadsLikeThis) {
  const Soup ball = UVSphere({}, 10, 96, 24);  // with needles at its poles
  const zul::SharedPtr<QORPolyBody> body = MakeBody(ball);

  QORPolyBodyRemeshOper oper(body.get());
  oper.SetLevelOfSubdivision(3);
  ASSERT_EQ(oper.Run(), S_OK);
  zul::SharedPtr<QORIPolyMesh> mesh;
  oper.GetResult(mesh);

  const Soup result = ToSoup(*mesh);
  EXPECT_TRUE(IsManifold(result));
  EXPECT_EQ(EulerNumber(result), 2);
  // Makes sure that the input really has needles, without which the next check would prove little.
  EXPECT_LT(SmallestAngle(ball), 4);
  EXPECT_GT(SmallestAngle(result), 20);
  EXPECT_LT(FarthestPoint(result, ball), 0.01);
  EXPECT_NEAR(Volume(result) / Volume(ball), 1, 0.02);
}

TEST(Remesh, AnEvenScanStaysEven) {
  Soup ball = Sphere({}, 10, 16);
  for (QORMathPoint& p : ball.points)  // the upper half is a little rough
    p = p * (1 + 0.002 * std::max(0.0, p.z) * std::sin(2.5 * p.x) * std::sin(2.5 * p.y));
  const zul::SharedPtr<QORPolyBody> body = MakeBody(ball);
  QORPolyBodyRemeshOper oper(body.get());
  ASSERT_EQ(oper.Run(), S_OK);
  zul::SharedPtr<QORIPolyMesh> mesh;
  oper.GetResult(mesh);

  const Soup result = ToSoup(*mesh);
  double count = 0, sum = 0, squares = 0;
  for (std::size_t t = 0; t < result.triangles.size(); ++t)
    for (int i = 0; i < 3; ++i) {
      const double length = result.Corner(t, i).DistanceTo(result.Corner(t, (i + 1) % 3));
      ++count;
      sum += length;
      squares += length * length;
    }
  // For two lengths 1 and 3 this is sqrt(10 * 2 / 16 - 1) = 0.5, a deviation of 1 over a mean of
  // 2. An edge between two triangles is counted twice, which does not matter for an evenly doubled
  // sum.
  EXPECT_LT(std::sqrt(squares * count / (sum * sum) - 1), 0.3);  // the deviation over the mean
  EXPECT_LT(result.triangles.size(), ball.triangles.size());
}

/// A cube whose top slopes down on one side by 45 degrees, as it lies in a file with few digits.
TEST(Remesh, OneMeshKeepsItsSharpEdges) {
  Random random(4);
  for (int i = 0; i < Cases(20); ++i) {
    Soup part = FineCube(3);
    // At the top, z = 10, the first factor is 1 and a point at x = 10 sinks by 5. At the bottom it
    // is 0, so the lower side stays flat.
    for (QORMathPoint& p : part.points) p.z -= (p.z + 10) / 20 * std::max(0.0, p.x - 5);
    part = Moved(part, RandomMotion(random));
    // Rounding to three decimals after the turn leaves the flat sides slightly uneven, and that
    // must not be taken for shape.
    for (QORMathPoint& p : part.points)
      for (int axis = 0; axis < 3; ++axis) p[axis] = std::round(p[axis] * 1e3) / 1e3;
    const auto body = MakeBody(part);
    QORPolyBodyRemeshOper oper(body.get());
    ASSERT_EQ(oper.Run(), S_OK);
    zul::SharedPtr<QORIPolyMesh> mesh;
    oper.GetResult(mesh);
    const Soup result = ToSoup(*mesh);
    // The first distance finds edges of the part that were cut off, the second finds places where
    // the result stands out from it.
    EXPECT_LT(FarthestPoint(part, result), 0.01) << i;
    EXPECT_LT(FarthestPoint(result, part), 0.01) << i;
  }
}

TEST(Remesh, EachPieceIsRemeshedAsIfItWereAlone) {
  // Both balls have the same number of triangles but differ in size by a factor of 100. An edge
  // length chosen for the whole body would leave almost nothing of the small one, and the sum
  // would stay near that of one ball.
  const Soup ball = Sphere({}, 10, 12), pair = Together({ball, Sphere({100, 0, 0}, 0.1, 12)});
  const auto remesh = [](const Soup& soup) {
    const auto body = MakeBody(soup);
    QORPolyBodyRemeshOper oper(body.get());
    EXPECT_EQ(oper.Run(), S_OK);
    zul::SharedPtr<QORIPolyMesh> mesh;
    oper.GetResult(mesh);
    return mesh->GetNbTriangles();
  };
  EXPECT_NEAR(remesh(pair), 2 * remesh(ball), 0.2 * remesh(ball));
}

TEST(Remesh, BordersStayOnTheirLinesAndHolesStayOpen) {
  const Soup square = SquareWithHole();
  const auto mesh = MakeMesh(square), reference = MakeMesh(square);
  QORMapOfIntIntToInt marks;
  const std::array<int, 3> hole = [] {
    Random random(1);
    return Sheet(20, 20, 10, 10, 0, random).triangles[110];
  }();
  // Vertices of the mesh count from 1. The pair is reversed because the neighbour across a side
  // runs along it the other way than the erased triangle did.
  marks.Insert({hole[1] + 1, hole[0] + 1}, 7);
  QORPolyMeshRemeshOper oper(mesh.get());
  // A run without a reference mesh does nothing and says so with S_FALSE. A level of 40 is refused
  // as invalid.
  EXPECT_EQ(oper.Run(), S_FALSE);
  oper.referenceMesh = reference.get();
  oper.SetLevelOfSubdivision(40);
  EXPECT_EQ(oper.Run(), E_INVALIDARG);
  oper.SetLevelOfSubdivision(2);
  oper.SetBoundaryMapping(&marks);
  ASSERT_EQ(oper.Run(), S_OK);

  QORPolyMeshBorderLoops border(mesh.get());
  border.Run();
  ASSERT_EQ(border.GetLoops().size(), 2u);
  // The three sides of the hole are each halved twice, which gives 3 * 4 = 12 bars.
  EXPECT_EQ(std::min(border.GetLoops()[0].Size(), border.GetLoops()[1].Size()), 12);
  // The given mark stays, and the two levels add 4 and 8 entries for the parts of that bar.
  EXPECT_EQ(marks.Size(), 1u + 4 + 8);
  EXPECT_NEAR(Area(ToSoup(*mesh)) / Area(square), 1, 0.05);
  EXPECT_LT(FarthestPoint(ToSoup(*mesh), square), 0.5);
}

TEST(Remesh, AFlatSheetKeepsItsCorners) {
  Random random(5);
  for (const int cells : {10, 30})
    for (const bool keepsEdges : {false, true})
      for (int i = 0; i < 4; ++i) {
        const Soup sheet = Moved(Sheet(10, 10, cells, cells, 0, random), RandomMotion(random));
        const auto body = MakeBody(sheet);
        QORPolyBodyRemeshOper oper(body.get());
        oper.ActivateEdgeSharpnessDetection(keepsEdges);
        ASSERT_EQ(oper.Run(), S_OK);
        zul::SharedPtr<QORIPolyMesh> mesh;
        oper.GetResult(mesh);
        // With edges kept there may be no single mesh, and the result is then read from the body.
        // A corner that was cut off would be missing from the area of 100.
        EXPECT_NEAR(Area(mesh ? ToSoup(*mesh) : ToSoup(*ResultOf(oper))), 100, 1e-6) << cells << keepsEdges;
      }
}

TEST(Remesh, TheDecimatorKeepsLockedVerticesAndLaysTheInputOnTheBase) {
  for (const bool swaps : {false, true}) {
    const Soup ball = Sphere({}, 10, 8);
    auto base = MakeMesh(ball), map = MakeMesh(ball);
    QORRawCollint vertices, statuses;
    for (int vertex = 1; vertex <= 60; ++vertex) {
      vertices.Append(vertex);
      // Every tenth vertex is locked with a 2. Run writes its answer into the same list, which is
      // read again below.
      statuses.Append(vertex % 10 == 0 ? 2 : 1);
    }
    QORPolyMeshDecimatorForRemeshingOper decimator(base.get(), map.get());
    decimator.ActivateGetTheReferenceMesh(swaps);
    decimator.SetBoundaryConstraints(vertices, statuses);
    ASSERT_EQ(decimator.Run(), S_OK);
    // With this option the two meshes change their roles, so the pointers are exchanged to let the
    // checks below serve both cases.
    if (swaps) std::swap(base, map);

    EXPECT_LT(base->GetNbTriangles(), map->GetNbTriangles() / 4);
    EXPECT_TRUE(IsManifold(ToSoup(*base)));
    EXPECT_LT(FarthestPoint(ToSoup(*map), ToSoup(*base)), 1e-12);
    // A locked vertex keeps its 2, and each other one is told whether it still exists in the base,
    // as 1 or 0.
    for (int vertex = 1; vertex <= 60; ++vertex)
      EXPECT_EQ(statuses[vertex], vertex % 10 == 0 ? 2 : base->IsVertex(vertex));
    EXPECT_EQ(decimator.Run(), S_FALSE);  // the two are no twins any more
  }
}

TEST(Remesh, ABorderMayBulgeOutwardsButOnlyALittleInwards) {
  const Poly::Remeshing::Corners triangle{{{0, 0, 0}, {10, 0, 0}, {5, 10, 0}}};
  const auto accepts = [&](std::vector<QORMathPoint> inner, int level) {
    // The inner points are completed to a line from the first to the second corner of the
    // triangle. The third corner lies at y = 10, so a positive y leads inwards and a negative one
    // outwards.
    inner.insert(inner.begin(), triangle[0]);
    inner.push_back(triangle[1]);
    return Poly::Remeshing::IsSubdivisible(inner, triangle, level);
  };
  EXPECT_TRUE(accepts({{5, -8, 0}}, 1));
  EXPECT_TRUE(accepts({{5, 2.9, 0}}, 1));
  EXPECT_FALSE(accepts({{5, 4, 0}}, 1));
  // Without any subdivision no new points are put on the line, so its bend does no harm.
  EXPECT_TRUE(accepts({{5, 4, 0}}, 0));
  EXPECT_TRUE(accepts({{2, 2.5, 0}, {4, 0, 0}, {6, 0, 0}}, 1));
  // The bump lies about a quarter of the way along the line. One halving puts a new point near the
  // low middle, while a second one also puts a point near the bump.
  EXPECT_FALSE(accepts({{2, 2.5, 0}, {4, 0, 0}, {6, 0, 0}}, 2));
}

TEST(Remesh, FacesStayJoinedAlongTheirEdges) {
  Random random(3);
  for (const Soup& soup : {FineCube(3), Sphere({}, 10, 12), Torus({}, 10, 4, 24, 12)})
    for (const int variant : {0, 1, 2, 3}) {
      const auto body = SixFaces(soup, RandomMotion(random));
      QORPolyBodyRemeshOper oper(body.get());
      oper.ActivateEdgeSharpnessDetection(true);
      oper.SetLevelOfSubdivision(2);
      // The two bits of the variant switch two options independently, so 3 means both and 0
      // neither.
      oper.SetOnlyDecimate(variant & 1);
      oper.ActivateGetTheReferenceMesh(variant & 2);
      ASSERT_EQ(oper.Run(), S_OK) << variant;
      ExpectSameKind(*ResultOf(oper), *body);
      if (variant == 0) {
        EXPECT_NEAR(Volume(ToSoup(*ResultOf(oper))) / Volume(soup), 1, 0.03);
      }
    }
}

TEST(Remesh, AnEdgeMayTouchTheInsideOfAnotherFace) {
  // A roof upside down on a cube: its ridge is a bar in the middle of the upper side.
  Soup soup = FineCube(3);
  const int first = static_cast<int>(soup.points.size());
  // The first two points are the ridge and coincide with vertices of the cube, whose grid is 20 /
  // 8 = 2.5 wide.
  soup.points.insert(soup.points.end(),
                     {{0, 0, 10}, {2.5, 0, 10}, {0, -1, 13}, {2.5, -1, 13}, {0, 1, 13}, {2.5, 1, 13}});
  std::vector<int> faces = SixSides(soup);
  const std::array<int, 3> roof[] = {{0, 2, 4}, {1, 5, 3}, {0, 1, 3}, {0, 3, 2},
                                     {0, 4, 5}, {0, 5, 1}, {2, 3, 5}, {2, 5, 4}};
  // The two ends of the roof get a face each, and the two triangles of each rectangle share one.
  const int roofFaces[] = {6, 7, 8, 8, 9, 9, 10, 10};
  for (int t = 0; t < 8; ++t) {
    soup.triangles.push_back({roof[t][0] + first, roof[t][1] + first, roof[t][2] + first});
    faces.push_back(roofFaces[t]);
  }
  // Welding joins the ridge to the cube's vertices, so four triangles meet along that bar. The
  // faces are matched by triangle number and need the order of the triangles unchanged.
  const auto body = MakeBody(Welded(soup), faces);
  QORPolyBodyRemeshOper oper(body.get());
  oper.ActivateEdgeSharpnessDetection(true);
  oper.SetLevelOfSubdivision(1);
  ASSERT_EQ(oper.Run(), S_OK);
  EXPECT_TRUE(IsClosed(Welded(ToSoup(*ResultOf(oper)))));
  // The cube has 8000, and the roof adds 3 for its cross section times its length of 2.5.
  EXPECT_NEAR(Volume(ToSoup(*ResultOf(oper))), 8007.5, 2);
}

TEST(Remesh, NoTwoFacesComeToJoinTheSameTwoPoints) {
  for (const int seed : {96, 112, 256, 312}) {
    Random random(seed);
    // The seeds also choose the shape: 112 and 312 make bodies that stay unturned, and 312 alone
    // gets 20 faces instead of 6.
    const Soup bumpy = RandomPolyhedron(random, 3 + seed % 5);
    const Soup soup = seed / 8 % 5 == 4 ? bumpy : Moved(bumpy, RandomMotion(random));
    const auto body = MakeBody(soup, RandomFaces(soup, seed < 300 ? 6 : 20, random));
    QORPolyBodySimplifyOper simplify(body.get());
    ASSERT_EQ(simplify.Run(), S_OK);
    // An empty text means that no rule was found broken.
    EXPECT_EQ(FindBrokenRuleOfSolid(*ResultOf(simplify), 2), "") << seed;
    EXPECT_LT(Poly::GetNbFacets(*ResultOf(simplify)), Poly::GetNbFacets(*body));

    QORPolyBodyRemeshOper remesh(body.get());
    remesh.ActivateEdgeSharpnessDetection(true);
    remesh.SetLevelOfSubdivision(2);
    ASSERT_EQ(remesh.Run(), S_OK);
    EXPECT_EQ(FindBrokenRuleOfSolid(*ResultOf(remesh), 2), "") << seed;
  }
}

TEST(Simplify, AFineCubeComesDownToFewTriangles) {
  Random random(4);
  for (const Soup& soup : {FineCube(3), Sphere({}, 10, 12)}) {
    const auto body = SixFaces(soup, RandomMotion(random));
    QORPolyBodySimplifyOper oper(body.get());
    ASSERT_EQ(oper.Run(), S_OK);
    zul::SharedPtr<QORPolyBody> projection, duplicate;
    oper.GetBodyProjection(projection);
    oper.GetBodyDuplicate(duplicate);
    for (const auto& result : {ResultOf(oper), projection, duplicate}) ExpectSameKind(*result, *body);
    EXPECT_LT(Poly::GetNbFacets(*ResultOf(oper)), Poly::GetNbFacets(*body) / 4);
    // The projection keeps as many triangles as the input, in contrast to the simplified result.
    EXPECT_EQ(Poly::GetNbFacets(*projection), Poly::GetNbFacets(*body));
    EXPECT_NEAR(Volume(ToSoup(*duplicate)), Volume(soup), 1e-8);
    // This count belongs to the cube, with 6 sides of 8 by 8 cells and two triangles each. Its
    // flat sides can be simplified without any loss of volume, which a ball cannot.
    if (soup.triangles.size() == 768) {
      EXPECT_NEAR(Volume(ToSoup(*ResultOf(oper))), 8000, 1e-8);
    }
  }
}

TEST(Simplify, EdgesKeepMorePointsForFurtherSubdivisions) {
  const auto body = SixFaces(Sphere({}, 10, 12));
  int before = 0;
  for (const int level : {0, 1, 3}) {
    QORPolyBodySimplifyOper oper(body.get());
    oper.SetTargetLevelOfSubdivision(level);
    ASSERT_EQ(oper.Run(), S_OK);
    // Compares with the level before, so the levels in the loop must rise.
    EXPECT_GE(Poly::GetNbFacets(*ResultOf(oper)), before) << level;
    before = Poly::GetNbFacets(*ResultOf(oper));
  }
}

TEST(Remesh, EdgesKeepTheirBendsAndNoTriangleFoldsBesideThem) {
  // A round rod that is cut flat on one side. Its ends have one closed edge each, so no vertex of the body
  // marks the bends where the flat side begins.
  std::vector<QORMathPoint2D> outline{{3, -4}, {3, 4}};
  // The flat side joins (3, -4) and (3, 4), which both lie on the circle of radius 5. The steps
  // divide the rest of the circle into 24 parts, and k leaves out 0 and 24 because those two
  // points are already there.
  for (int k = 1; k < 24; ++k) {
    const double angle = std::atan2(4, 3) + k * (QOR2PI - 2 * std::atan2(4, 3)) / 24;
    outline.push_back({5 * std::cos(angle), 5 * std::sin(angle)});
  }
  const Soup rod = Prism(outline, 0, 5);
  // Tells the ends by the sum of the three heights: 0 is the lower end, 3 * 5 = 15 the upper one,
  // and anything else belongs to the side.
  const auto endOf = [](const Soup& soup, std::size_t t) {
    const double sum = soup.Corner(t, 0).z + soup.Corner(t, 1).z + soup.Corner(t, 2).z;
    return std::abs(sum) < 1e-6 ? 1 : std::abs(sum - 15) < 1e-6 ? 2 : 0;
  };
  std::vector<int> faces;
  for (std::size_t t = 0; t < rod.triangles.size(); ++t) faces.push_back(endOf(rod, t));
  const auto body = MakeBody(rod, faces);
  QORPolyBodyRemeshOper oper(body.get());
  oper.ActivateEdgeSharpnessDetection(true);
  oper.SetLevelOfSubdivision(3);
  ASSERT_EQ(oper.Run(), S_OK);
  const Soup result = ToSoup(*ResultOf(oper));
  // A soup of points without triangles serves to ask whether these four bends still lie on the
  // result.
  EXPECT_LT(FarthestPoint({{{3, -4, 0}, {3, 4, 0}, {3, -4, 5}, {3, 4, 5}}, {}}, result), 1e-9);
  for (std::size_t t = 0; t < result.triangles.size(); ++t)
    if (const int end = endOf(result, t)) {
      // Triangles of the lower end must face down and those of the upper end up. The opposite sign
      // means a fold.
      const QORMathVector normal =
          (result.Corner(t, 1) - result.Corner(t, 0)) ^ (result.Corner(t, 2) - result.Corner(t, 0));
      EXPECT_GT(end == 1 ? -normal.z : normal.z, 0);
    }
}

TEST(Remesh, NoTriangleOfANarrowFlatRingFolds) {
  // The bends of each border reach nearly to the other one, so the triangles between them have little room.
  for (const double width : {0.3, 0.5, 0.7, 1.2})
    for (const int nbSides : {48, 64, 96}) {
      Soup ring;
      // Even points lie on the outer border and odd ones on the inner. Each triangle takes three
      // points in a row, and the order is exchanged for odd ones so that all of them face up.
      for (int k = 0; k < 2 * nbSides; ++k) {
        const double angle = k * QORPI / nbSides, radius = k % 2 == 0 ? 10 : 10 - width;
        ring.points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), 0);
        const int next = (k + 1) % (2 * nbSides), last = (k + 2) % (2 * nbSides);
        ring.triangles.push_back(k % 2 == 0 ? std::array{k, last, next} : std::array{k, next, last});
      }
      const auto mesh = MakeMesh(ring), reference = MakeMesh(ring);
      QORPolyMeshRemeshOper oper(mesh.get());
      oper.referenceMesh = reference.get();
      oper.SetLevelOfSubdivision(3);
      ASSERT_EQ(oper.Run(), S_OK);
      const Soup result = ToSoup(*mesh);
      int nbFolded = 0;
      for (std::size_t t = 0; t < result.triangles.size(); ++t)
        nbFolded +=
            ((result.Corner(t, 1) - result.Corner(t, 0)) ^ (result.Corner(t, 2) - result.Corner(t, 0))).z <=
            0;
      EXPECT_EQ(nbFolded, 0) << width << " " << nbSides;
    }
}

TEST(Remesh, WallsThatAreThinnerThanAChordDoNotCross) {
  for (const double wall : {0.2, 0.4}) {
    const Soup outer = Sphere({}, 10, 12), inner = Sphere({}, 10 - wall, 10);
    // The input must be free of crossings for the final check to mean anything. Coarse triangles
    // bring the danger: a chord of length 4 on the outer ball dips 10 - sqrt(96), about 0.202, and
    // so reaches through a wall of 0.2.
    ASSERT_EQ(NbCrossings(Together({outer, inner})), 0);
    std::vector<int> faces = SixSides(outer);
    // The shift by 6 keeps the faces of the inner ball apart from those of the outer one.
    for (const int face : SixSides(inner)) faces.push_back(6 + face);
    const auto body = MakeBody(Together({outer, inner}), faces);
    QORPolyBodyRemeshOper oper(body.get());
    oper.ActivateEdgeSharpnessDetection(true);
    ASSERT_EQ(oper.Run(), S_OK);
    EXPECT_EQ(NbCrossings(Welded(ToSoup(*ResultOf(oper)))), 0) << wall;
  }
}

TEST(Remesh, ProjectionReachesTheNearestPointAndLeavesTheBorder) {
  Random random(8);
  const auto sheet = MakeMesh(Sheet(20, 20, 5, 5, 3, random)),
             target = MakeMesh(Box({0, 0, -5}, {20, 20, -1}));
  const Soup before = ToSoup(*sheet);
  QORPolyMeshRemeshOper(sheet.get()).ProjectMeshOnMesh(sheet.get(), target.get());
  const Soup after = ToSoup(*sheet);
  for (std::size_t i = 0; i < after.points.size(); ++i) {
    const QORMathPoint& p = before.points[i];
    // Inner vertices are expected on the upper side of the box, straight below at z = -1. Those on
    // the border of the sheet keep their place.
    const bool isInside = p.x > 0 && p.x < 20 && p.y > 0 && p.y < 20;
    EXPECT_LT(after.points[i].DistanceTo(isInside ? QORMathPoint(p.x, p.y, -1) : p), 1e-9);
  }
}

TEST(Remesh, SmoothingMakesTheTrianglesBetter) {
  const Soup ball = UVSphere({}, 10, 48, 12);
  // Both runs start from the same ball and differ in nothing but the smoothing.
  const auto smallestAngle = [&](bool smooths) {
    const auto mesh = MakeMesh(ball), reference = MakeMesh(ball);
    QORPolyMeshRemeshOper oper(mesh.get());
    oper.referenceMesh = reference.get();
    oper.SetLevelOfSubdivision(2);
    oper.ActivateLaplacianSmoothing(smooths);
    EXPECT_EQ(oper.Run(), S_OK);
    return SmallestAngle(ToSoup(*mesh));
  };
  EXPECT_GT(smallestAngle(true), 2 * smallestAngle(false));
}

/// A split in four gives each new vertex six neighbours, and only a flip can change that.
TEST(Remesh, WithoutFlipsNewVerticesKeepSixNeighbours) {
  const Soup rod = Prism(RegularPolygon(48, 5), 0, 30);
  const auto countOthers = [&](bool flips, int level) {
    const auto mesh = MakeMesh(rod), reference = MakeMesh(rod);
    QORPolyMeshRemeshOper oper(mesh.get());
    oper.referenceMesh = reference.get();
    oper.SetLevelOfSubdivision(level);
    oper.ActivateTheFlip(flips);
    EXPECT_EQ(oper.Run(), S_OK);
    int count = 0;
    QORRawCollint around;
    // Numbers of removed vertices can leave gaps, so each one is checked before its neighbours are
    // counted.
    for (int vertex = 1; vertex <= mesh->GetMaxVertexIndex(); ++vertex)
      count += mesh->IsVertex(vertex) && SUCCEEDED(mesh->GetVertexNeighborsOfVertex(vertex, around)) &&
               around.Size() != 6;
    return count;
  };
  // Level 0 has no splits, so this counts the irregular vertices of the decimated mesh. Splitting
  // keeps the neighbour count of those and adds only regular ones, hence the same number at level
  // 2.
  const int atBase = countOthers(false, 0);
  EXPECT_EQ(countOthers(false, 2), atBase);
  EXPECT_GT(countOthers(true, 2), atBase);
}

TEST(Remesh, SharpVerticesStayInPlace) {
  Random random(5);
  const Soup rough = Sheet(20, 20, 10, 10, 1, random);
  const auto countMoved = [&](const auto& set) {
    const auto mesh = MakeMesh(rough);
    const Soup before = ToSoup(*mesh);
    // No mesh is needed here, because SmoothTheMesh is given the one to work on.
    QORPolyMeshRemeshOper oper(nullptr);
    set(oper);
    oper.SmoothTheMesh(mesh.get(), {});
    const Soup after = ToSoup(*mesh);
    int count = 0;
    for (std::size_t i = 0; i < before.points.size(); ++i) count += after.points[i] != before.points[i];
    return count;
  };
  const int usual = countMoved([](auto&) {});
  EXPECT_GT(usual, 0);
  EXPECT_GT(countMoved([](auto& oper) { oper.ActivateVertexSharpnessDetection(false); }), usual);
  // With a threshold of 0 every vertex of this rough sheet counts as sharp, so none may move. The
  // same holds for the other threshold below.
  EXPECT_EQ(countMoved([](auto& oper) { oper.SetMaxVertexSharpnessThreshold(0); }), 0);
  EXPECT_EQ(countMoved([](auto& oper) { oper.SetMaxMinVertexSharpnessThreshold(0); }), 0);
}

TEST(Smoothing, FlipsDoNotCutRidges) {
  // Two long triangles on a ridge. The other diagonal is far shorter, but would pass below it.
  for (const double height : {0.0, 0.05}) {
    const auto body =
        MakeBody({{{0, -3, height}, {0, 3, height}, {1, 0, 0}, {-1, 0, 0}}, {{0, 2, 1}, {0, 1, 3}}});
    QORPolyBodySmoothingOper oper(body.get());
    ASSERT_EQ(oper.Run(), S_OK);
    // The middle of the ridge must still lie on the surface. After a flip at height 0.05 the new
    // diagonal would pass through it at z = 0.
    EXPECT_LT(FarthestPoint({{{0, 0, height}}, {}}, ToSoup(*ResultOf(oper))), 1e-9);
    // On flat ground the diagonal of length 6 has to give way to the one of length 2, so the
    // triangles differ. On the ridge they stay as they were.
    EXPECT_EQ(ToSoup(*ResultOf(oper)).triangles == ToSoup(*body).triangles, height > 0);
  }
}

TEST(Smoothing, OfAShakenCubeReadsLikeThis) {
  Random random(5);
  Soup shaken = FineCube(3);
  for (QORMathPoint& point : shaken.points) {
    const bool isOnEdge = (std::abs(point.x) == 10) + (std::abs(point.y) == 10) + (std::abs(point.z) == 10) >
                          1;  // where it would stay
    // A coordinate of 10 or -10 is left alone, so points move only within their side. The sides
    // stay flat, and the volume can be expected to be 8000 exactly.
    for (int axis = 0; axis < 3 && !isOnEdge; ++axis)
      if (std::abs(point[axis]) < 10) point[axis] += Uniform(random, -0.6, 0.6);
  }
  const zul::SharedPtr<QORPolyBody> body = SixFaces(shaken, RandomMotion(random));

  QORPolyBodySmoothingOper oper(body.get());
  oper.SetNbIter(10);
  ASSERT_EQ(oper.Run(), S_OK);

  const Soup smooth = ToSoup(*ResultOf(oper));
  ExpectSameKind(*ResultOf(oper), *body);
  EXPECT_GT(SmallestAngle(smooth), SmallestAngle(shaken) + 5);
  EXPECT_NEAR(Volume(smooth), 8000, 1e-8);
}

TEST(Smoothing, GuidesCarryTheVerticesToAnotherSurface) {
  // A cube is found on a finer one, and goes to the ball that this one becomes when it is blown up to its
  // corners.
  const Soup fine = FineCube(4);
  Soup ball = fine;
  // Each point moves out along its direction to 10 * sqrt(3), the distance of the cube's corners
  // from the centre. The corners therefore stay where they are.
  for (QORMathPoint& point : ball.points)
    point = QORMathPoint() + (point - QORMathPoint()).Normalized() * (10 * QORSQRT3);
  // Both guides have the same triangles in the same order, so a place found on the first can be
  // looked up on the second.
  const auto body = SixFaces(FineCube(4)), first = SixFaces(fine), second = MakeBody(ball, SixSides(fine));
  QORPolyBodySmoothingOper oper(body.get());
  oper.SetNbIter(3);
  oper.SetGuidePolyBody(first.get(), second.get());
  ASSERT_EQ(oper.Run(), S_OK);
  ExpectSameKind(*ResultOf(oper), *body);
  EXPECT_LT(FarthestPoint(ToSoup(*ResultOf(oper)), ball), 0.01);

  const auto other = MakeBody(ball);
  // Guides that do not fit the body make the run return S_FALSE, and the result of the earlier run
  // is not kept.
  oper.SetGuidePolyBody(other.get(), other.get());
  EXPECT_EQ(oper.Run(), S_FALSE);
  EXPECT_EQ(ResultOf(oper), nullptr);
}

TEST(MeshStar, TellsFreeVerticesFromCornersAndCreases) {
  const auto stateAt = [](const Soup& soup, const QORMathPoint& point) {
    // A point that is not in the soup gives a number one past the last vertex, which is how the
    // case of an absent vertex below comes about.
    const int vertex = static_cast<int>(std::ranges::find(soup.points, point) - soup.points.begin()) + 1;
    return QORMeshStar(vertex, MakeMesh(soup).get(), 0, true, QORPIBY4, QORPI / 2.5).state;
  };
  const Soup square = SquareWithHole(), cube = FineCube(1);
  EXPECT_EQ(stateAt(square, {4, 4, 0}), QORMeshStar::Free);
  // A vertex on a straight part of the border is free, while the corner of the square and the edge
  // of the cube are not.
  EXPECT_EQ(stateAt(square, {4, 0, 0}), QORMeshStar::Free);
  EXPECT_EQ(stateAt(square, {0, 0, 0}), QORMeshStar::Blocked);
  EXPECT_EQ(stateAt(square, {1, 1, 1}), QORMeshStar::Absent);
  EXPECT_EQ(stateAt(cube, {10, 10, 0}), QORMeshStar::Blocked);

  const auto tetrahedron = MakeMesh(Tetrahedron({1, 1, 1}, {1, -1, -1}, {-1, 1, -1}, {-1, -1, 1}));
  QORMeshStar star(1, tetrahedron.get(), 0, false, 0, 0);
  EXPECT_TRUE(star.isMapValid);
  // Three angles of 60 degrees meet at the vertex, and 360 / 180 = 2 spreads them over a full
  // turn.
  EXPECT_NEAR(star.flat.exponent, 2, 1e-12);
  // Two triangles share the bar from 2 to 3. One of them contains vertex 1, so only the other lies
  // outside its star.
  EXPECT_EQ(star.CountOutsideTriangles(2, 3), 1);
  const Poly::Remeshing::Triple lid{2, 3, 4};
  EXPECT_TRUE(star.AcceptsTriangles({&lid, 1}));
  // The tetrahedron has four vertices, so the star of a fifth is absent and accepts no triangles.
  star.Reset(5, tetrahedron.get(), 0, false, 0, 0);
  EXPECT_FALSE(star.AcceptsTriangles({&lid, 1}));
}

}  // namespace
