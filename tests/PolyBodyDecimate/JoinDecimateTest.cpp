/*
 * Joins bodies, decimates them together and checks the result against shapes whose area, volume,
 * texture and normals are known by formula. A test sets the options on a builder, adds one or more
 * bodies and calls Run, which uses up the added bodies but keeps the options. Options that concern
 * the input, such as textures, have to be set before the body is added. Where triangle targets are
 * tested, the deviation is made so large that the target decides. The last tests feed loose
 * triangles to another builder and check the cells that it forms.
 */
#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "PlainDistances.h"
#include "QORIPolyCurve.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyFromTrianglesBuilder.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathCurveSupport.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolySubMesh.h"
#include "Shapes.h"
#include "Voxels.h"

namespace {

using test::Body;
using Builder = QORPolyBodyJoinDecimateBuilder;

// Links the cells of the result to those of the input through the tags. AddPolyBody fills the
// inputs and Run then looks them up, so the same object has to be passed to both.
struct Filiation final : Builder::InputCellObserver, Builder::OutputCellObserver {
  void ReactToInputCell(QORPolyCell* cell, unsigned tag) override {
    // emplace does not replace an entry, so a tag that is given out twice makes the test fail.
    EXPECT_TRUE(inputs.emplace(tag, cell).second);
  }
  void SetOutputBodyIndex(unsigned index) override { indices.push_back(index); }
  // at() throws for a tag that no input cell was announced with.
  void ReactToOutputCell(unsigned tag, QORPolyCell* cell) override { origins[cell] = inputs.at(tag); }

  std::map<unsigned, QORPolyCell*> inputs;
  std::map<const QORPolyCell*, QORPolyCell*> origins;
  std::vector<unsigned> indices;
};

TEST(JoinDecimate, SixSidesJoinToOneCube) {
  // With tolerance 0 the sides have equal grids and match point for point. With 0.01 they have 2
  // to 7 cells along each side, so the points on their borders differ and have to be matched
  // within the tolerance.
  for (const double tolerance : {0.0, 0.01}) {
    Builder builder;
    builder.DoStitching(true, tolerance);
    builder.DoFlipBadlyOrientedFaces(true);
    builder.SetChordalDeviation(1e-3, 1e-3);
    Filiation filiation;
    std::vector<Body> sides;
    for (int k = 0; k < 6; ++k) {
      const test::Soup side = test::CubeSide(k, tolerance > 0 ? 2 + k : 4);
      // Two of the six sides face the wrong way, so the cube closes properly if the flipping of
      // faces works.
      sides.push_back(test::MakeBody(k == 2 || k == 4 ? test::Reversed(side) : side));
      const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
      support->identifier = 70 + k;
      sides[k]->GetFace(1)->GetSurface()->AddLayer(support.get());
      ASSERT_EQ(builder.AddPolyBody(*sides[k], nullptr, &filiation), S_OK);
    }
    const Body cube = builder.Run(&filiation);
    ASSERT_TRUE(cube);
    test::ExpectSolid(*cube, 2);
    EXPECT_EQ(test::CountCells(*cube), (std::array{6, 12, 8}));
    EXPECT_EQ(Poly::GetNbFacets(*cube), 12);
    // The sides show just which faces disagree, not which way is out, so the sign of the volume is
    // left open.
    EXPECT_NEAR(std::abs(test::Volume(test::ToSoup(*cube))), 1, 1e-12);
    for (int k = 0; k < 6; ++k) {
      // The faces of the result come in the order in which the sides were added.
      EXPECT_EQ(filiation.origins[cube->GetFace(k + 1)], sides[k]->GetFace(1));
      EXPECT_EQ(QORPolyMathSurfaceSupport::Find(*cube->GetFace(k + 1)->GetSurface())->identifier, 70u + k);
    }
  }
}

TEST(JoinDecimate, EdgesKeepTheirIdentifiers) {
  const Body cube = test::FineCube(3);
  const auto support = zul::MakeShared<QORPolyMathCurveSupport>();
  support->identifier = 42;
  Poly::GetCurve(cube->GetEdge(5))->AddLayer(support.get());
  Builder builder;
  builder.SetChordalDeviation(1e-3, 1e-3);
  Filiation filiation;
  builder.AddPolyBody(*cube, nullptr, &filiation);
  const Body result = builder.Run(&filiation);
  ASSERT_EQ(result->GetNbEdges(), 12);
  // Each use of an edge has its own curve, and all of them must carry the identifier. Curves that
  // had none in the input are expected to have a support with identifier 0.
  for (const QORPolyEdge* const edge : result->GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses())
      EXPECT_EQ(QORPolyMathCurveSupport::Find(*use.curve)->identifier,
                filiation.origins.at(edge) == cube->GetEdge(5) ? 42u : 0u);
}

TEST(JoinDecimate, TargetsAreMetRunAfterRun) {
  const Body ball = test::MakeBody(test::Sphere({}, 1, 10)),
             ring = test::MakeBody(test::Torus({5, 0, 0}, 2, 1, 25, 20));
  Builder builder;
  // Without any body there is nothing to build, and the result is empty.
  EXPECT_FALSE(builder.Run());
  builder.SetChordalDeviation(100, 100);
  builder.DoDecimateTargetPercentage(true, 0.25);
  for (const bool isStrict : {false, true}) {
    builder.DoStrictPercentage(isStrict);
    // Added again for each round, because a run uses up its bodies. The options, such as the
    // target, remain.
    builder.AddPolyBody(*ball);
    const Body result = builder.Run();
    // A quarter of 800 triangles is 200. Taking a bar out of a closed surface removes two
    // triangles, so the strict run stops one bar earlier, at 202.
    EXPECT_EQ(Poly::GetNbFacets(*result), isStrict ? 202 : 200);
    test::ExpectSolid(*result, 2);
  }

  Builder groups;
  QORRawColldouble shares;
  QORMapOfPtrToInt faces;
  shares.Append(0.5);
  shares.Append(0.1);
  // The numbers of the groups count from 1, while the shares count from 0: group 1 gets 0.5 and
  // group 2 gets 0.1.
  faces.Insert(ball->GetFace(1), 1);
  faces.Insert(ring->GetFace(1), 2);
  groups.DoDecimateTargetPercentage(true, shares, faces);
  groups.SetChordalDeviation(100, 100);
  Filiation filiation;
  groups.AddPolyBody(*ball, nullptr, &filiation, false);
  groups.AddPolyBody(*ring, nullptr, &filiation, true);
  Builder::Bodies bodies;
  ASSERT_EQ(groups.Run(bodies, nullptr, {}, QORPolyMeshTypeVisitor::Compact), S_OK);
  ASSERT_EQ(filiation.indices, (std::vector{1u, 2u}));
  ASSERT_EQ(bodies.size(), 2u);
  // Half of the 800 triangles of the ball, and a tenth of the 1000 triangles of the ring.
  EXPECT_EQ(Poly::GetNbFacets(*bodies[0]), 400);
  EXPECT_EQ(Poly::GetNbFacets(*bodies[1]), 100);
}

/// However far the surface moves.
Body DecimateToShare(const test::Soup& soup, double share) {
  Builder builder;
  builder.SetChordalDeviation(QORMathInfinite, QORMathInfinite);
  builder.DoDecimateTargetPercentage(true, share);
  builder.AddPolyBody(*test::MakeBody(soup));
  return builder.Run();
}

TEST(JoinDecimate, ATargetTakesFlatTrianglesBeforeItCutsCorners) {
  // In uneven cells, some bars are refused the place that costs nothing.
  test::Soup box = test::Welded(test::ToSoup(*test::FineCube(12)));
  test::Random random(4);
  // Coordinates of exactly 0 or 1 stay, so points on a side move within its plane, points on an
  // edge slide along it and corners do not move. Cells are 1/12 wide, about 0.083, so shifts of up
  // to 0.03 cannot make two neighbours change places.
  for (QORMathPoint& p : box.points)
    for (double* const x : {&p.x, &p.y, &p.z})
      if (*x > 0 && *x < 1) *x += test::Uniform(random, -0.03, 0.03);
  const Body result = DecimateToShare(box, 0.25);
  // A quarter of 1728. Twelve triangles would do for the cube, so the target can be met from the
  // flat sides alone and the volume must not suffer.
  EXPECT_EQ(Poly::GetNbFacets(*result), 432);
  EXPECT_NEAR(test::Volume(test::ToSoup(*result)), 1, 1e-6);
}

TEST(JoinDecimate, ATargetTakesFlatTrianglesBeforeItCutsAnOpenOutline) {
  test::Random random(0);
  test::Soup disc = test::Sheet(2, 2, 20, 20, 0, random);
  for (QORMathPoint& p : disc.points) {
    const double x = p.x - 1, y = p.y - 1;
    // The same map from square to disc as for any point (x, y) between -1 and 1: the border of the
    // square lands on the unit circle.
    p = {x * std::sqrt(1 - y * y / 2), y * std::sqrt(1 - x * x / 2), 0};
  }
  const Body result = DecimateToShare(disc, 0.2);
  // The outline has 80 points, and a polygon with 80 corners needs 78 triangles. A target of 160
  // out of 800 can thus be met with every point of the outline in place, which the unchanged area
  // confirms.
  EXPECT_EQ(Poly::GetNbFacets(*result), 160);
  EXPECT_NEAR(test::Area(test::ToSoup(*result)), test::Area(disc), 1e-9);
}

TEST(JoinDecimate, ASmallDeviationHoldsOnFinelyMeshedCurves) {
  // A shallow bowl of radius 1000 in steps of 1: without one of its points it would be off by 1/8000.
  test::Random random(0);
  test::Soup bowl = test::Sheet(20, 20, 20, 20, 0, random);
  for (QORMathPoint& p : bowl.points) p.z = (p.x * p.x + p.y * p.y) / 2000;
  Builder builder;
  builder.SetChordalDeviation(1e-5, 1e-5);
  builder.AddPolyBody(*test::MakeBody(bowl));
  // The deviation of 1e-5 lies below 1/8000, which is 1.25e-4, so all 20 * 20 * 2 triangles have
  // to remain.
  EXPECT_EQ(Poly::GetNbFacets(*builder.Run()), 800);
}

TEST(JoinDecimate, AKnifeEdgeStaysWithinTheDeviation) {
  // A round blade: two shallow cones, whose planes would let their common rim move by 20 times the deviation.
  constexpr int Sides = 60;
  test::Soup blade;
  blade.points = {{0, 0, -0.5}, {0, 0, 0.5}};
  for (int i = 0; i < Sides; ++i) {
    const double angle = 2 * QORPI * i / Sides;
    blade.points.emplace_back(10 * std::cos(angle), 10 * std::sin(angle), 0);
    // Points 0 and 1 are the two tips, so the rim starts at index 2. The remainder closes the
    // ring: the last point is followed by index 2 again.
    const int own = i + 2, next = (i + 1) % Sides + 2;
    // The two triangles at a piece of the rim run through it in opposite directions, as they must
    // for a consistently oriented closed surface.
    blade.triangles.push_back({0, next, own});
    blade.triangles.push_back({1, own, next});
  }
  constexpr double Deviation = 0.1;
  Builder builder;
  builder.SetChordalDeviation(Deviation, Deviation);
  builder.AddPolyBody(*test::MakeBody(blade));
  const test::Soup result = test::ToSoup(*builder.Run());
  // Of 120 triangles. Dropping every second rim point would move the rim by 10 * (1 - cos(6
  // degrees)), about 0.055, so there is room for this within 0.1.
  EXPECT_LT(result.triangles.size(), 90u);
  // Measured both ways: points of the blade may have been cut off, and points of the result may
  // stick out. One direction alone would miss the other case.
  for (const QORMathPoint& p : blade.points) EXPECT_LE(test::Distance(p, result), Deviation);
  for (const QORMathPoint& p : result.points) EXPECT_LE(test::Distance(p, blade), Deviation);
}

TEST(JoinDecimate, NoPieceOfTheSurfaceVanishesIfTrianglesAreEnsured) {
  Builder builder;
  builder.SetChordalDeviation(10, 10);
  builder.DoEnsureOneTriangle(true);
  builder.AddPolyBody(*test::MakeBody(
      test::Together({test::Sphere({}, 1, 4), test::Box({5, 0, 0}, {5.1, 0.1, 0.1}), test::CubeSide(0, 3)})));
  // Each piece is smaller than the deviation and could vanish. The ball and the box shrink to
  // tetrahedra with 4 triangles each, and the open square to a single triangle.
  EXPECT_EQ(Poly::GetNbFacets(*builder.Run()), 4 + 4 + 1);
}

TEST(JoinDecimate, ASolidWithTrianglesThatStandTwiceIsClosed) {
  test::Soup cube = test::Welded(test::ToSoup(*test::FineCube(6)));
  for (const std::size_t t : {0, 1, 100}) {
    // Makes a copy of the corners, so it does not matter that push_back may move the triangles in
    // memory.
    const auto [a, b, c] = cube.triangles[t];
    // Starting from another corner keeps the orientation, so this is the same triangle again and
    // not its back.
    cube.triangles.push_back({b, c, a});
  }
  Builder builder;
  builder.SetChordalDeviation(1e-3, 1e-3);
  builder.AddPolyBody(*test::MakeBody(cube));
  const Body result = builder.Run();
  test::ExpectSolid(*result, 2);
  EXPECT_EQ(Poly::GetNbFacets(*result), 12);
}

TEST(JoinDecimate, SolidsKeepTheirCommonWall) {
  // Two cubes side by side, with their triangles in any order.
  const test::Soup left = test::ToSoup(*test::FineCube(6));
  test::Soup right = left;
  for (QORMathPoint& p : right.points) p.x += 1;
  // After welding, the wall at x = 1 has one set of points, with the triangles of both cubes on
  // it, facing opposite ways.
  test::Soup pair = test::Welded(test::Together({left, right}));
  test::Random random(1);
  for (int round = 0; round < 4; ++round) {
    const Body body = test::MakeBody(pair);
    test::ForEachVertex(*body, [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
      mesh.AddVertexTextureCoordLayer();
      mesh.GetVertexTextureCoordLayer()->Set(vertex, {p.x + p.z, p.y});
    });
    Builder builder;
    builder.SetChordalDeviation(1e-3, 1e-3);
    builder.DoProcessTextureLayer(round % 2 == 1);
    builder.AddPolyBody(*body);
    const Body result = builder.Run();
    const test::Soup soup = test::ToSoup(*result);
    // Twelve triangles for each cube. The area of 12 counts the wall twice, so it must not be
    // dropped as if it were inside a single solid.
    EXPECT_EQ(soup.triangles.size(), 24u);
    EXPECT_NEAR(test::Volume(soup), 2, 1e-9);
    EXPECT_NEAR(test::Area(soup), 12, 1e-9);
    test::ForEachVertex(*result, [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
      // Starts out with the expected value, so the rounds without a texture layer pass the check
      // and the others have to deliver it.
      QORMathPoint2D uv(p.x + p.z, p.y);
      if (mesh.GetVertexTextureCoordLayer()) mesh.GetVertexTextureCoordLayer()->Get(vertex, uv);
      EXPECT_NEAR(uv.x, p.x + p.z, 1e-9);
      EXPECT_NEAR(uv.y, p.y, 1e-9);
    });
    // The first round has the triangles in their given order, and each later one a new order. The
    // result must not depend on it.
    std::shuffle(pair.triangles.begin(), pair.triangles.end(), random);
  }
}

TEST(JoinDecimate, FacesMergeAndPartByTheirAngles) {
  // Each triangle of a fine cube is a face of its own.
  const test::Soup soup = test::Welded(test::ToSoup(*test::FineCube(2)));
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) faces.push_back(static_cast<int>(t));
  const Body pieces = test::MakeBody(soup, faces);
  // The sides of the cube meet at 90 degrees, about 1.57, which is more than 0.5, so merging stops
  // at 6 faces. With -1 all 48 triangles become one face, which the sharp edges afterwards part
  // into 6 again.
  for (const auto& [mergeAngle, partsAgain, nbFaces] :
       {std::tuple(0.5, false, 6), {-1.0, false, 1}, {-1.0, true, 6}}) {
    Builder builder;
    builder.DoMergeFaces(true, mergeAngle);
    builder.DoPostProcessSharpEdges(partsAgain, 0.5);
    builder.AddPolyBody(*pieces);
    const Body result = builder.Run();
    EXPECT_EQ(result->GetNbFaces(), nbFaces);
    test::ExpectSolid(*result, 2);
  }
}

TEST(JoinDecimate, FacesWithoutEdgesMergeBarByBar) {
  // Four squares in a plane and a fifth that is bent up, each a face on the same mesh.
  test::Random unused(0);
  test::Soup strip = test::Sheet(5, 1, 5, 1, 0, unused);
  // Lifts the last row of points, so the fifth square rises by 2 over a length of 1. That is about
  // 63 degrees, or 1.1, well above the merge angle of 0.5.
  for (QORMathPoint& p : strip.points) p.z = p.x == 5 ? 2 : 0;
  const Body whole = test::MakeBody(strip), pieces = QORPolyBody::New();
  // The pieces are submeshes of one parent mesh and get no edges. Triangles count from 1, so
  // square 0 takes numbers 1 and 2, and square 4 takes 9 and 10.
  for (int square = 0; square < 5; ++square) {
    const auto mesh =
        zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(whole->GetFace(1)->GetMesh()));
    for (const int triangle : {2 * square + 1, 2 * square + 2}) mesh->AddParentTriangle(triangle);
    pieces->MakeFace(mesh.get());
  }
  Builder builder;
  builder.DoMergeFaces(true, 0.5);
  builder.AddPolyBody(*pieces);
  EXPECT_EQ(builder.Run()->GetNbFaces(), 2);
}

TEST(JoinDecimate, LooserRulesLetEdgesGoAndKeepTheSurfaceClosed) {
  const test::Soup ball = test::Sphere({}, 1, 8);
  std::vector<int> bands;
  // Eight triangles in a row form a band, which makes 64 faces out of 512 triangles and gives the
  // strict rules many edges to respect.
  for (std::size_t t = 0; t < ball.triangles.size(); ++t) bands.push_back(static_cast<int>(t / 8));
  const Body body = test::MakeBody(ball, bands);
  int strictCount = 0;
  // Mode 0 is the strict run that the others are measured against, mode 1 merges vertices, mode 2
  // merges edge bars, and mode 3 also recomputes the normals.
  for (int mode = 0; mode < 4; ++mode) {
    Builder builder;
    builder.SetChordalDeviation(0.5, 0.5);
    builder.DoAllowVertexMerge(mode == 1);
    builder.DoMergeEdgeBars(mode >= 2);
    builder.DoDetectOutputSmoothEdgesAndRecomputeNormals(mode == 3);
    builder.AddPolyBody(*body);
    const Body result = builder.Run();
    ASSERT_TRUE(result) << mode;
    EXPECT_TRUE(test::IsClosed(test::Welded(test::ToSoup(*result)))) << mode;
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*result), S_OK) << mode;
    if (mode == 0) strictCount = Poly::GetNbFacets(*result);
    // In mode 0 the added 1 makes the comparison hold for the count just stored. The looser modes
    // must get below it, so mode 0 has to run first.
    EXPECT_LT(Poly::GetNbFacets(*result), strictCount + (mode == 0));
    if (mode == 3)
      test::ForEachVertex(*result, [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
        QORMathVector normal;
        mesh.GetVertexNormalLayer()->Get(vertex, normal);
        // On a ball around the origin, the direction to a point is also its normal there.
        EXPECT_LT(normal.GetAngleTo(p.ToVector()), 0.6);
      });
  }
  Builder builder;
  builder.SetChordalDeviation(10, 10);
  builder.DoMergeEdgeBars(true);
  builder.DoEnsureOneTriangle(true);
  builder.AddPolyBody(*test::MakeBody(test::CubeSide(0, 4)));
  // The deviation is larger than the whole square, and merging edge bars frees its outline too, so
  // it is the ensured triangle that keeps the result from being empty.
  EXPECT_GE(Poly::GetNbFacets(*builder.Run()), 1);
}

/// Gives each vertex the texture coordinates of its place.
template <class Texture>
void SetTexture(const QORPolyBody& body, const Texture& texture) {
  test::ForEachVertex(body, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    mesh.AddVertexTextureCoordLayer();
    mesh.GetVertexTextureCoordLayer()->Set(vertex, texture(p));
  });
}

/// Takes the texture along, down to a share of the triangles, however far the surface moves.
Body DecimateWithTexture(Builder& builder, const QORPolyBody& body, double share) {
  // Adds to the options that the caller has already set. AddPolyBody has to come after them, since
  // a body is taken in with the texture option of that moment.
  builder.DoProcessTextureLayer(true);
  builder.DoDecimateTargetPercentage(true, share);
  builder.SetChordalDeviation(QORMathInfinite, QORMathInfinite);
  builder.AddPolyBody(body);
  return builder.Run();
}

TEST(JoinDecimate, EachSideOfASeamKeepsToItsChart) {
  using Texture = std::function<QORMathPoint2D(int face, const QORMathPoint&)>;
  test::Random unused(0);
  test::Soup sheet = test::Sheet(2, 2, 20, 20, 0, unused);
  std::vector<int> halves;
  for (std::size_t t = 0; t < sheet.triangles.size(); ++t)
    halves.push_back(sheet.Corner(t, 0).y + sheet.Corner(t, 1).y + sheet.Corner(t, 2).y > 3);
  const test::Soup cube = test::ToSoup(*test::FineCube(6));
  test::Soup neighbour = cube;
  for (QORMathPoint& p : neighbour.points) p.x += 1;
  std::vector<int> sides;
  // Each cube has 6 sides with 6 * 6 * 2 = 72 triangles, so this numbers the sides of both cubes
  // from 0 to 11.
  for (int side = 0; side < 12; ++side) sides.resize(sides.size() + 72, side);
  // The first coordinate spans less than 4 on these bodies, at most 2 + 0.3, so the charts of
  // different faces cannot overlap, and a value taken from the wrong face is off by at least 4.
  const Texture oneForEachFace = [](int face, const QORMathPoint& p) {
    return QORMathPoint2D(p.x + 0.3 * p.z + 4 * face, p.y - 0.2 * p.z);
  };
  const struct {
    const char* name;
    Body body;
    Texture texture;
    double tolerance;
  } cases[] = {
      {"a seam along each edge", test::FineCube(12), oneForEachFace, 1e-6},
      {"seams on each other", test::MakeBody(test::Welded(test::Together({cube, neighbour})), sides),
       oneForEachFace, 1e-6},
      {"one chart across all edges", test::FineCube(12),
       [](int, const QORMathPoint& p) { return QORMathPoint2D(p.x + 0.3 * p.z, p.y - 0.2 * p.z); }, 1e-6},
      {"a seam that ends in the middle of the sheet", test::MakeBody(sheet, halves),
       [](int face, const QORMathPoint& p) {
         // Zero up to x = 1, then growing: at x = 2 the two halves are pulled 1 up and 1 down, so
         // the seam opens from the middle of the sheet. This is not linear, hence the larger
         // tolerance for this case.
         const double gap = std::pow(std::max(p.x - 1, 0.0), 2);
         return QORMathPoint2D(p.x, p.y + (face ? gap : -gap));
       },
       0.05}};
  for (const auto& [name, body, texture, tolerance] : cases) {
    // Walks over the vertices of each face with the texture expected there. The same walk first
    // writes the texture on the input and later checks the result. The texture is captured by name
    // because a structured binding could not be captured before C++20.
    const auto forEachCorner = [&, &texture = texture](const QORPolyBody& of, const auto& visit) {
      for (int face = 1; face <= of.GetNbFaces(); ++face) {
        auto& mesh = static_cast<QORPolyMeshImpl&>(*of.GetFace(face)->GetMesh());
        mesh.AddVertexTextureCoordLayer();
        // Indices may have gaps after a decimation, so vertices without a position are skipped.
        for (int vertex = 1; vertex <= mesh.GetMaxVertexIndex(); ++vertex)
          if (QORMathPoint p; SUCCEEDED(mesh.GetVertexPosition(vertex, p)))
            visit(*mesh.GetVertexTextureCoordLayer(), vertex, texture(face - 1, p));
      }
    };
    forEachCorner(*body, [](auto& layer, int vertex, const QORMathPoint2D& uv) { layer.Set(vertex, uv); });
    Builder builder;
    builder.DoMergeEdgeBars(true);
    const Body result = DecimateWithTexture(builder, *body, 0.1);
    // The expected texture depends on the number of the face, so the comparison below makes sense
    // just as long as no face is lost.
    ASSERT_EQ(result->GetNbFaces(), body->GetNbFaces()) << name;
    EXPECT_LE(Poly::GetNbFacets(*result), 0.1 * Poly::GetNbFacets(*body)) << name;
    double worst = 0;
    forEachCorner(*result, [&](auto& layer, int vertex, const QORMathPoint2D& expected) {
      QORMathPoint2D uv;
      layer.Get(vertex, uv);
      worst = std::max(worst, std::hypot(uv.x - expected.x, uv.y - expected.y));
    });
    EXPECT_LT(worst, tolerance) << name;
  }
}

TEST(JoinDecimate, AVanishedChartLeavesNothingInTheTexture) {
  // One face for a ball on which single triangles have a chart of their own.
  constexpr double Jump = 10;
  const test::Soup ball = test::Sphere({}, 1, 16);
  // Both soups keep all points of the ball, used or not. Put together, the points of the islands
  // therefore start right after ball.points.size().
  test::Soup sea{ball.points, {}}, islands = sea;
  // Every 40th triangle becomes an island, which makes 52 of the 2048.
  for (std::size_t t = 0; t < ball.triangles.size(); ++t)
    (t % 40 == 0 ? islands : sea).triangles.push_back(ball.triangles[t]);
  const Body pieces = test::MakeBody(test::Together({sea, islands}));
  test::ForEachVertex(*pieces, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    const bool isOnIsland = vertex > static_cast<int>(ball.points.size());
    mesh.AddVertexTextureCoordLayer();
    mesh.GetVertexTextureCoordLayer()->Set(vertex, {p.x + (isOnIsland ? Jump : 0), p.y});
  });
  // The islands touch the sea but share no points with it. Stitching with tolerance 0 inside the
  // one face joins them, and the different texture values remain as seams within that face.
  Builder stitcher;
  stitcher.DoStitching(true, 0);
  stitcher.DoStitchingInsideFaces(true, 0);
  stitcher.DoCreateOneOutputFacePerInputFace(true);
  stitcher.DoProcessTextureLayer(true);
  stitcher.AddPolyBody(*pieces);
  const Body body = stitcher.Run();
  ASSERT_EQ(body->GetNbFaces(), 1);

  Builder builder;
  builder.DoMergeFaces(true, 1);
  builder.DoMergeEdgeBars(true);
  const Body result = DecimateWithTexture(builder, *body, 0.1);
  double worst = 0;
  test::ForEachVertex(*result, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    QORMathPoint2D uv;
    mesh.GetVertexTextureCoordLayer()->Get(vertex, uv);
    // Accepts the value of either chart, but nothing between them: at x = 0, a blended u of 4
    // would be off by min(4, 6) = 4.
    worst = std::max(worst, std::min(std::abs(uv.x - p.x), std::abs(uv.x - p.x - Jump)));
  });
  EXPECT_LT(worst, 0.05);
}

TEST(JoinDecimate, SmallChartsGoBeforeTheShapeDoes) {
  const test::Soup ball = test::Sphere({}, 1, 16);
  std::vector<int> charts;
  // Four triangles for each chart give 512 charts, each one a face with its own mesh.
  for (std::size_t t = 0; t < ball.triangles.size(); ++t) charts.push_back(static_cast<int>(t / 4));
  const Body body = test::MakeBody(ball, charts);
  const QORIPolyMesh* last = nullptr;
  int chart = 0;
  test::ForEachVertex(*body, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    // Counts a new chart whenever the mesh changes, which works because the vertices are visited
    // mesh by mesh.
    if (&mesh != last) ++chart;
    last = &mesh;
    mesh.AddVertexTextureCoordLayer();
    mesh.GetVertexTextureCoordLayer()->Set(vertex, {p.x + 4 * chart, p.y});
  });
  // Nothing but the texture parts the triangles in either case.
  for (const bool mergesFaces : {false, true}) {
    Builder builder;
    // A face with merging angle -1 takes in everything, as in the test of merging by angles. In
    // the other case the faces remain and their common bars may merge.
    builder.DoMergeFaces(mergesFaces, -1);
    builder.DoMergeEdgeBars(!mergesFaces);
    const Body result = DecimateWithTexture(builder, *body, 0.1);
    // At most 204 triangles are left for what were 512 charts, so many charts have to disappear
    // entirely, while the ball keeps nine tenths of its volume.
    EXPECT_LE(Poly::GetNbFacets(*result), 0.1 * Poly::GetNbFacets(*body)) << mergesFaces;
    EXPECT_GT(test::Volume(test::ToSoup(*result)), 0.9 * test::Volume(ball)) << mergesFaces;
  }
}

TEST(JoinDecimate, ATextureThatIsMirroredInAFlatFaceStays) {
  const Body body = test::MakeBody(test::CubeSide(5, 10));
  // The texture turns back at x = 0.5. Both u at x = 0 and u at x = 1 are 0.5, so two triangles
  // over the whole square would show a texture of zero width.
  SetTexture(*body, [](const QORMathPoint& p) { return QORMathPoint2D(std::abs(p.x - 0.5), p.y); });
  Builder builder;
  builder.SetChordalDeviation(0.01, 0.01);
  builder.DoProcessTextureLayer(true);
  builder.AddPolyBody(*body);
  const Body result = builder.Run();
  const QORIPolyMesh& mesh = *result->GetFace(1)->GetMesh();
  EXPECT_LE(mesh.GetNbTriangles(), 8);
  double shownArea = 0;
  for (int t = 1; t <= mesh.GetNbTriangles(); ++t) {
    int corners[3];
    mesh.GetTriangle(t, corners);
    QORMathPoint2D uv[3];
    for (int i = 0; i < 3; ++i) mesh.GetVertexTextureCoordLayer()->Get(corners[i], uv[i]);
    // Absolute values, because the mirrored half has the opposite sign. Each half covers 0.5 * 1
    // of the texture, which adds up to 1 if the fold is kept.
    shownArea += std::abs((uv[1] - uv[0]) ^ (uv[2] - uv[0])) / 2;
  }
  EXPECT_NEAR(shownArea, 1, 0.01);
}

TEST(JoinDecimate, ATextureThatFollowsTheSurfaceCostsNoTriangles) {
  const Body ball = test::MakeBody(test::Sphere({}, 1, 48));
  SetTexture(*ball, [](const QORMathPoint& p) { return QORMathPoint2D(p.x + 0.3 * p.z, p.y); });
  int counts[2];
  for (const bool hasTexture : {false, true}) {
    Builder builder;
    builder.DoProcessTextureLayer(hasTexture);
    builder.SetChordalDeviation(0.01, 0.01);
    builder.AddPolyBody(*ball);
    counts[hasTexture] = Poly::GetNbFacets(*builder.Run());
  }
  // The texture is linear in the position, so it may cost no more than 5 percent in triangles.
  EXPECT_LT(counts[1], 1.05 * counts[0]);
}

TEST(JoinDecimate, ACreaseThatEndsInsideAFaceKeepsItsNormals) {
  // Two halves of a vault meet in a crease at x = 1 that fades out at y = 0.5.
  const auto fold = [](const QORMathPoint& p) { return 2 * std::max(0.5 - p.y, 0.0); };
  const auto normalAt = [&](const QORMathPoint& p, double side) {
    // The upward normal (-dz/dx, -dz/dy, 1) of the height set below. The side gives the sign of
    // the slope of abs(p.x - 1), which has no single value on the crease: at (1, 0) the two
    // normals are about 86 degrees apart.
    QORMathVector normal(0.8 * (p.x - 1) + side * fold(p),
                         0.8 * (p.y - 0.5) - (p.y < 0.5 ? 2 * std::abs(p.x - 1) : 0), 1);
    normal.Normalize();
    return normal;
  };
  const test::Soup left = test::CubeSide(5, 16);
  const int size = static_cast<int>(left.points.size());
  test::Soup right = left;
  for (QORMathPoint& p : right.points) p.x += 1;
  test::Soup vault = test::Together({left, right});
  // Lets the right half use the points of the left one where the crease has faded out. For y below
  // 0.5 the points stay double, so that each side can have its own normal. The inner loop ends as
  // soon as a corner has been replaced, since it is then below size.
  for (auto& triangle : vault.triangles)
    for (int& corner : triangle)
      for (int i = 0; i < size && corner >= size; ++i)
        if (vault.points[corner].y >= 0.5 && vault.points[i] == vault.points[corner]) corner = i;
  for (QORMathPoint& p : vault.points)
    p.z = -0.4 * (p.x - 1) * (p.x - 1) - 0.4 * (p.y - 0.5) * (p.y - 0.5) - fold(p) * std::abs(p.x - 1);
  const Body neighbour = test::MakeBody(test::CubeSide(2, 8));
  SetTexture(*neighbour, [](const QORMathPoint& p) { return QORMathPoint2D(p.x, p.y); });

  int alone[2];
  // The runs without the neighbour come first and store their counts, which the runs with it have
  // to match: another body must not change how this one is decimated.
  for (const bool hasNeighbour : {false, true})
    for (const bool hasTexture : {false, true}) {
      const Body body = test::MakeBody(vault);
      test::ForEachVertex(*body, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
        mesh.AddVertexNormalLayer();
        // Vertices count from 1, so those up to size belong to the left half, including the shared
        // ones.
        mesh.GetVertexNormalLayer()->Set(vertex, normalAt(p, vertex <= size ? -1 : 1));
      });
      if (hasTexture) SetTexture(*body, [](const QORMathPoint& p) { return QORMathPoint2D(p.x, p.y); });
      Builder builder;
      builder.DoStitching(true, 0);
      builder.DoStitchingInsideFaces(true, 0);
      // Switched on even if the vault has no texture. In one case the neighbour is then the sole
      // body with texture coordinates.
      builder.DoProcessTextureLayer(true);
      builder.SetChordalDeviation(0.05, 0.05);
      builder.AddPolyBody(*body);
      if (hasNeighbour) builder.AddPolyBody(*neighbour);
      const Body result = builder.Run();
      const QORIPolyMesh& mesh = *result->GetFace(1)->GetMesh();
      if (!hasNeighbour) alone[hasTexture] = mesh.GetNbTriangles();
      EXPECT_EQ(mesh.GetNbTriangles(), alone[hasTexture]);
      double worst = 0;  // away from the end of the crease, where a triangle may reach across
      for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
        int corners[3];
        QORMathPoint points[3];
        mesh.GetTriangle(triangle, corners);
        mesh.GetTrianglePoints(triangle, points[0], points[1], points[2]);
        // The sum is below 3 if the centre of the triangle lies left of x = 1, which tells which
        // of the two normals to expect on the crease.
        const double side = points[0].x + points[1].x + points[2].x < 3 ? -1 : 1;
        for (int i = 0; i < 3; ++i) {
          QORMathVector normal;
          mesh.GetVertexNormalLayer()->Get(corners[i], normal);
          if (points[i].y < 0.25) worst = std::max(worst, normal.GetAngleTo(normalAt(points[i], side)));
        }
      }
      EXPECT_LT(worst, 0.2) << hasTexture;
    }
}

TEST(JoinDecimate, TexturesStayInPlaceOnBodiesOfAnySize) {
  for (const double radius : {1e-3, 1.0, 1e3}) {
    const Body ball = test::MakeBody(test::Sphere({}, radius, 12));
    SetTexture(*ball, [&](const QORMathPoint& p) {
      // Divided by the radius, so the texture has the same extent on each ball and one tolerance
      // serves for all sizes.
      return QORMathPoint2D((p.x + 0.3 * p.z) / radius, p.y / radius);
    });
    for (const bool staysInside : {false, true}) {
      Builder builder;
      builder.DoKeepTextureCoordinatesInsideCharts(staysInside);
      const Body result = DecimateWithTexture(builder, *ball, 0.1);
      double most = 0;
      test::ForEachVertex(*result, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
        QORMathPoint2D uv;
        mesh.GetVertexTextureCoordLayer()->Get(vertex, uv);
        EXPECT_NEAR(uv.x, (p.x + 0.3 * p.z) / radius, 0.01) << radius;
        EXPECT_NEAR(uv.y, p.y / radius, 0.01) << radius;
        most = std::max(most, std::abs(uv.y));
      });
      // The best places for few vertices lie outside the ball.
      EXPECT_EQ(most <= 1, staysInside) << radius;
    }
  }
}

TEST(JoinDecimate, TexturesStayInPlaceWhereBodiesTouchThemselves) {
  test::Random random(1);
  for (int round = 0; round < 12; ++round) {
    test::Soup skin = test::Voxels(random).Skin();
    // Takes away about one triangle in ten, so the skin has holes and open borders besides the
    // places where it touches itself.
    std::erase_if(skin.triangles, [&](const auto&) { return test::Uniform(random, 0, 10) < 1; });
    std::vector<int> faces;
    for (std::size_t t = 0; t < skin.triangles.size(); ++t) faces.push_back(static_cast<int>(t / 2));
    const Body body = test::MakeBody(skin, faces);
    SetTexture(*body, [](const QORMathPoint& p) { return QORMathPoint2D(p.x + 0.3 * p.z, p.y - 0.2 * p.z); });
    for (const bool mergesVertices : {false, true}) {
      Builder builder;
      // Together with the inner loop, the rounds go through all four combinations of the two
      // options.
      builder.DoMergeEdgeBars(round % 2);
      builder.DoAllowVertexMerge(mergesVertices);
      const Body result = DecimateWithTexture(builder, *body, 0.3);
      double worst = 0;
      test::ForEachVertex(*result, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
        QORMathPoint2D uv;
        mesh.GetVertexTextureCoordLayer()->Get(vertex, uv);
        // The texture is linear in the position, so however the vertices move, the right value
        // follows from the new place.
        worst = std::max(worst, std::hypot(uv.x - p.x - 0.3 * p.z, uv.y - p.y + 0.2 * p.z));
      });
      EXPECT_LT(worst, 1e-6) << round << mergesVertices;
    }
  }
}

TEST(JoinDecimate, AFoldedSheetKeepsItsBorder) {
  // The second face is folded back onto the first, and ends before it.
  const test::Soup front = test::CubeSide(5, 10);
  test::Soup back = test::Reversed(front);
  // Keeps the points at x = 1, where the two faces are welded, and moves those at x = 0 to 0.37.
  // The back thus ends in the middle of the front, at a place where it shares no points with it.
  for (QORMathPoint& p : back.points) p.x = 1 - 0.63 * (1 - p.x);
  std::vector<int> faces(200);
  faces.resize(400, 1);
  Builder builder;
  builder.SetChordalDeviation(0.001, 0.001);
  builder.DoMergeEdgeBars(true);
  builder.AddPolyBody(*test::MakeBody(test::Welded(test::Together({front, back})), faces));
  const Body result = builder.Run();
  // The front has area 1 and the back 0.63. If the border of the back snapped to the front or the
  // two layers cancelled each other out, the sum would change.
  EXPECT_NEAR(test::Area(test::ToSoup(*result)), 1.63, 1e-9);
  EXPECT_LT(Poly::GetNbFacets(*result), 20);
}

TEST(JoinDecimate, LaterBodiesFollowTheOptionsOfTheirTime) {
  const Body ball = test::MakeBody(test::Sphere({}, 1, 3));
  test::ForEachVertex(*ball, [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    mesh.AddVertexTextureCoordLayer();
    mesh.GetVertexTextureCoordLayer()->Set(vertex, {p.x, p.y});
  });
  Builder builder;
  // Goes back to false at the end, to show that the run with textures leaves nothing behind in the
  // builder.
  for (const bool withTextures : {false, true, false}) {
    builder.DoProcessTextureLayer(withTextures);
    builder.AddPolyBody(*ball);
    const Body result = builder.Run();
    ASSERT_TRUE(result);
    EXPECT_EQ(bool(result->GetFace(1)->GetMesh()->GetVertexTextureCoordLayer()), withTextures);
  }
}

TEST(JoinDecimate, CurvatureKeepsMoreTriangles) {
  const Body ring = test::MakeBody(test::Torus({}, 3, 1, 40, 20));
  int counts[2];
  for (const bool isConstrained : {false, true}) {
    Builder builder;
    ConstraintLayerIdentifierWeight constraints;
    if (isConstrained) constraints.AddCurvatureConstraint(10, 1);
    builder.DoProcessConstraints(constraints);
    builder.SetChordalDeviation(0.5, 0.5);
    builder.AddPolyBody(*ring);
    counts[isConstrained] = Poly::GetNbFacets(*builder.Run());
  }
  EXPECT_GT(counts[1], counts[0]);
  // The ring starts with 1600 triangles, so the constraint may hold back the decimation but not
  // stop it.
  EXPECT_LT(counts[1], 1000);
}

TEST(FromTriangles, LooseTrianglesGiveTheirCells) {
  const double g = (1 + std::sqrt(5.0)) / 2;
  test::Soup icosahedron;
  for (int i = 0; i < 12; ++i) {
    QORMathPoint& p = icosahedron.points.emplace_back();
    // The corners lie on three golden rectangles, four on each. The quotient i / 4 picks the axes,
    // and the two low bits of i pick the signs: i = 5 gives y = 1 and z = -g.
    p[i / 4] = i & 1 ? 1 : -1;
    p[(i / 4 + 1) % 3] = i & 2 ? g : -g;
  }
  const auto near = [&](int i, int j) {
    // Neighbours are 2 apart, with a square of 4. The next larger square is 4 * g * g, about 10.5.
    return icosahedron.points[i].SquareDistanceTo(icosahedron.points[j]) < 5;
  };
  // The smallest index is a, while b and c come in both orders. The test of the orientation keeps
  // the order that faces outwards, so each of the 20 triangles is found once.
  for (int a = 0; a < 12; ++a)
    for (int b = a + 1; b < 12; ++b)
      for (int c = a + 1; c < 12; ++c)
        if (const auto& p = icosahedron.points;
            near(a, b) && near(b, c) && near(c, a) && ((p[b] - p[a]) ^ (p[c] - p[a])) * p[a].ToVector() > 0)
          icosahedron.triangles.push_back({a, b, c});

  const std::pair<test::Soup, std::array<int, 3>> cases[] = {
      {test::Tetrahedron({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}), {4, 6, 4}},
      {test::Sphere({}, 1, 1), {8, 12, 6}},
      {icosahedron, {20, 30, 12}}};
  for (const auto& [soup, cells] : cases)
    for (const bool byAngle : {true, false}) {
      QORPolyBodyFromTrianglesBuilder builder;
      // A new face cannot be started before there is any triangle.
      EXPECT_EQ(builder.NewFace(), E_INVALIDARG);
      int unused;
      for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
        const QORMathPoint corners[] = {soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2)};
        ASSERT_EQ(builder.AddTriangle(corners, unused), S_OK);
        const QORMathPoint repeated[] = {corners[1], corners[2], corners[0]};
        // The same triangle from another corner is recognised and left out, which S_FALSE tells.
        EXPECT_EQ(builder.AddTriangle(repeated, unused), S_FALSE);
        // Here each triangle gets a face by request. In the other case the angle of 0.1 has to
        // part them, and both ways must give the same cells.
        if (!byAngle) builder.NewFace();
      }
      // Two corners are 1e-12 apart, so the triangle has no area and is refused. The counts below
      // show that it leaves no cell behind.
      const QORMathPoint flat[] = {{9, 9, 9}, {9, 9, 9 + 1e-12}, {8, 8, 8}};
      EXPECT_EQ(builder.AddTriangle(flat, unused), E_INVALIDARG);
      QORPolyBody* made;
      ASSERT_EQ(builder.GetPolyBody(made, byAngle ? 0.1 : -1), S_OK);
      const Body body = Body::Attach(made);
      EXPECT_EQ(test::CountCells(*body), cells);
      test::ExpectSolid(*body, 2);
    }
}

TEST(FromTriangles, SolidsThatTouchThemselvesStayClosed) {
  test::Random random(5);
  for (int round = 0; round < 40; ++round) {
    const test::Soup skin = test::Voxels(random).Skin();
    QORPolyBodyFromTrianglesBuilder builder;
    int unused;
    for (std::size_t t = 0; t < skin.triangles.size(); ++t) {
      const QORMathPoint corners[] = {skin.Corner(t, 0), skin.Corner(t, 1), skin.Corner(t, 2)};
      ASSERT_EQ(builder.AddTriangle(corners, unused), S_OK);
    }
    // The same builder makes both bodies, so GetPolyBody does not use up the triangles. With 0.5
    // the faces part at right angles, and with -1 no angle parts them. Both bodies have to be
    // closed.
    for (const double angle : {0.5, -1.0}) {
      QORPolyBody* made;
      ASSERT_EQ(builder.GetPolyBody(made, angle), S_OK);
      const Body body = Body::Attach(made);
      EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), S_OK) << round;
      EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), S_OK) << round;
    }
  }
}

}  // namespace
