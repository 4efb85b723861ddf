// Operands of all the forms that a body can have: placed, mirrored, with seams, with flat triangles, in parts
// of a mesh.

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "BooleanJudge.h"
#include "Overlays.h"
#include "PolyOverlayExportOperandBodies.h"
#include "PolyOverlaySelfContacts.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyCellQueries.h"
#include "QORPolySubMesh.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORSoftwareConfiguration.h"
#include "SeamedCylinder.h"

using namespace test;

namespace {

// Each test of this fixture runs once for each road listed at the end of the file. `Judge` cuts by
// a single attempt rather than by the operator, so a failure belongs to the road in the test's
// name.
class BooleanOperands : public testing::TestWithParam<Road> {
 protected:
  /// Judges all three results, and whether the operands are as they were. B is placed by the transformation.
  testing::AssertionResult Judge(QORPolyBody& a, QORPolyBody& b,
                                 const QORMathTransformation* placement = nullptr,
                                 const Demands& demands = {}) const {
    // Taken before the operands are handed over. The comparison comes after the last result, so
    // that it covers the cutting as well as the making of results.
    const std::string before = Describe(a) + Describe(b);
    QORPolyBodyBooleanImpl attempt;
    attempt.AddOperand(a, nullptr, 0);
    attempt.AddOperand(b, placement, 1);
    if (const HRESULT code = Cut(attempt, GetParam()); FAILED(code))
      return testing::AssertionFailure() << "not cut: " << std::hex << code;
    // The overlay is checked before any result is made from it, which tells a fault of the cutting
    // from one of the selection. This needs a road that has an overlay, so `WithoutOverlay` is not
    // among those of this fixture.
    if (auto consistent = IsConsistent(*attempt.GetOverlay()); !consistent) return consistent;
    // The expected results are made from what the bodies hold, not from the soups they were built
    // of. B is moved here as the attempt is told to place it. Welding joins the faces again, which
    // have vertices of their own.
    const Soup soupA = Welded(ToSoup(a)),
               soupB = Welded(placement ? Moved(ToSoup(b), *placement) : ToSoup(b));
    for (const Operation operation : AllOperations) {
      QORPolyBody* made = nullptr;
      if (FAILED(attempt.GetResult(made, nullptr, operation)))
        return testing::AssertionFailure() << "no result " << operation;
      const BodyPtr result = made ? BodyPtr::Attach(made) : QORPolyBody::New();
      if (auto right = IsResultOf(*result, operation, soupA, soupB, demands); !right)
        return right << " in " << operation;
    }
    if (Describe(a) + Describe(b) != before) return testing::AssertionFailure() << "an operand has changed";
    return testing::AssertionSuccess();
  }
};

// Corners are whole numbers from 0 to 6, and each side is 1 to 3 long. With so few values two such
// boxes often share planes, edges or corners, and none of them is flat.
Soup DrawGridBox(Random& random) {
  QORMathPoint low, high;
  for (int axis = 0; axis < 3; ++axis) {
    low[axis] = UniformInt(random, 0, 3);
    high[axis] = low[axis] + UniformInt(random, 1, 3);
  }
  return Box(low, high);
}

/// Puts a vertex on a side of a triangle, in that triangle alone, and closes the gap by a flat triangle. At
/// the shares 0 and 1 the flat triangle is a needle. The new triangles get the face of the old one.
void AddFlatTriangle(Soup& soup, std::vector<int>& faces, Random& random) {
  const int t = UniformInt(random, 0, static_cast<int>(soup.triangles.size()) - 1),
            side = UniformInt(random, 0, 2);
  const int a = soup.triangles[t][side], b = soup.triangles[t][(side + 1) % 3],
            c = soup.triangles[t][(side + 2) % 3];
  const int middle = static_cast<int>(soup.points.size());
  // The share goes in quarters, so a draw of 1 on a side from 0 to 2 puts the vertex at 0.5. On
  // the small whole numbers of these boxes that is exact, and the new triangle has no area at all.
  soup.points.push_back(soup.points[a] +
                        (soup.points[b] - soup.points[a]) * (UniformInt(random, 0, 4) / 4.0));
  // The triangle (a, b, c) becomes (a, m, c) and (m, b, c), and the flat one is (a, b, m). It runs
  // from a to b as the old side did, which is what the neighbour expects, and its sides b to m and
  // m to a run against those of the two halves. So the soup stays closed. Later calls may pick any
  // of these triangles again.
  soup.triangles[t] = {a, middle, c};
  soup.triangles.insert(soup.triangles.end(), {{middle, b, c}, {a, b, middle}});
  faces.insert(faces.end(), 2, faces[t]);
}

TEST_P(BooleanOperands, PlacedAndMirrored) {
  Random random(1);
  // It takes x to 5 - x and leaves y and z alone. So the box and its image share the planes of
  // four sides, and one that reaches from 1 to 4 in x falls onto itself. As a mirror it also turns
  // the triangles around.
  const QORMathTransformation mirror(QORMath3x3Matrix(-1, 0, 0, 0, 1, 0, 0, 0, 1), {5, 0, 0});
  for (int round = 0; round < Cases(10); ++round) {
    const BodyPtr a = MakeSolid(RandomPolyhedron(random, 3)), b = MakeSolid(RandomPolyhedron(random, 2));
    QORMathTransformation placement = RandomMotion(random);
    // Three negative factors make a mirror again, so odd rounds combine turning, shrinking and
    // mirroring.
    if (round % 2) placement = placement * QORMathTransformation::Scaling(-0.9);
    EXPECT_TRUE(Judge(*a, *b, &placement)) << round;
    const BodyPtr box = MakeSolid(DrawGridBox(random));
    // The same body is both operands, and only the second one is placed. What is kept for a body
    // must not be mixed up between the two.
    EXPECT_TRUE(Judge(*box, *box, &mirror)) << round;
  }
}

// With a face for each triangle, the diagonals of the sides of a box are edges too, with the same
// plane on both sides. No edge may be taken for a crease just because it parts two faces.
TEST_P(BooleanOperands, EveryTriangleAFace) {
  Random random(2);
  const auto makeFaces = [](const Soup& soup) {
    std::vector<int> faces(soup.triangles.size());
    std::iota(faces.begin(), faces.end(), 0);
    return MakeBody(soup, faces, true);
  };
  for (int round = 0; round < Cases(20); ++round) {
    const BodyPtr a = makeFaces(round % 2 ? DrawGridBox(random) : RandomPolyhedron(random, 2));
    const BodyPtr b = makeFaces(round % 2 ? DrawGridBox(random) : RandomPolyhedron(random, 2));
    EXPECT_TRUE(Judge(*a, *b)) << round;
  }
}

TEST_P(BooleanOperands, WithSeams) {
  Random random(3);
  const BodyPtr a = MakeSeamedCylinder(8, 2, 1, 2), b = MakeSeamedCylinder(6, 1, 0.7, 3);
  // All faces coincide with themselves here: union and intersection are the cylinder again, and
  // nothing is left of the subtraction.
  EXPECT_TRUE(Judge(*a, *a));
  // This box reaches across the plane y = 0, and the next one has a side in that plane.
  EXPECT_TRUE(Judge(*a, *MakeSolid(Box({0.5, -0.25, 0.5}, {2, 0.25, 1.5}))));
  EXPECT_TRUE(Judge(*a, *MakeSolid(Box({0.5, 0, 0}, {2, 2, 1}))));
  for (int round = 0; round < Cases(20); ++round) {
    const QORMathTransformation placement = RandomMotion(random);
    EXPECT_TRUE(Judge(*a, *b, &placement)) << round;
  }
}

/// A label goes once around a cylinder whose top alone is cut. Whatever is left of the label is not mirrored.
TEST(BooleanOfTextures, NoLabelRunsBackwards) {
  const Soup cylinder = Exploded(Prism(RegularPolygon(24, 10), 0, 5));
  const auto mesh = MakeMesh(cylinder);
  mesh->AddVertexTextureCoordLayer();
  const auto getTurn = [](const QORMathPoint& p) { return std::atan2(p.y, p.x); };
  for (std::size_t t = 0; t < cylinder.triangles.size(); ++t) {
    const QORMathPoint &a = cylinder.Corner(t, 0), &b = cylinder.Corner(t, 1), &c = cylinder.Corner(t, 2);
    // The sum of the corners points the same way as their mean, and the angle needs no more than
    // that.
    const double middle = getTurn(a + b + c);
    for (int i = 0; i < 3; ++i) {
      const QORMathPoint& p = cylinder.Corner(t, i);
      // The angle jumps by a full turn at the negative x axis. Taking each corner relative to the
      // middle of its triangle avoids that: with the middle at 3.1 and a corner at -3.1, the
      // difference of -6.2 becomes 0.083, and the corner gets 3.183. The corners of a triangle
      // then have close values everywhere.
      const double turn = middle + std::remainder(getTurn(p) - middle, 2 * std::numbers::pi);
      // The layer counts vertices from one, the soup from zero.
      mesh->GetVertexTextureCoordLayer()->Set(cylinder.triangles[t][i] + 1, QORMathPoint2D(turn, p.z));
    }
  }
  const BodyPtr labelled = QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(*mesh);
  QORPolyBody* made = nullptr;
  ASSERT_EQ(QORPolyBodyBoolean().Run(*labelled, nullptr, *MakeSolid(Box({-1, -1, 3}, {2, 2, 8})), nullptr,
                                     QORPolyBoolean::eBooleanSubtraction, made),
            S_OK);
  const BodyPtr result = BodyPtr::Attach(made);
  for (const QORPolyFace* const face : result->GetFaces()) {
    const auto textures = face->GetMesh()->GetVertexTextureCoordLayer();
    const Soup soup = ToSoup(*face->GetMesh());
    for (const auto& corners : soup.triangles) {
      // This skips faces without a texture and the level triangles of the ends: at height 5 both
      // sides are 10. A triangle of the wall has corners at the heights 0 and 5, for which the two
      // sides differ.
      if (!textures || soup.points[corners[0]].z + soup.points[corners[1]].z == 2 * soup.points[corners[2]].z)
        continue;
      QORMathPoint2D pairs[3];
      for (int i = 0; i < 3; ++i) textures->Get(corners[i] + 1, pairs[i]);
      const auto [least, most] = std::minmax({pairs[0].x, pairs[1].x, pairs[2].x});
      // A side of the polygon spans 2 pi / 24, about 0.26. A triangle that ran back from the end
      // of the label to its start would span about 6.
      EXPECT_LT(most - least, 1);
    }
  }
}

/// Each side of a cylinder has a label in each quarter. A slot cuts it in two.
TEST(BooleanOfTextures, SeamsDivideNoFaces) {
  const Soup cylinder = Exploded(Prism(RegularPolygon(24, 10), 0, 5));
  const auto mesh = MakeMesh(cylinder);
  mesh->AddVertexTextureCoordLayer();
  const auto getLabel = [](const Soup& soup, std::size_t t) {
    // Only the signs matter, so the sum does for the mean. The quarters get the labels 0 to 3, and
    // where x and y are both positive it is 1 + 2 = 3.
    const QORMathPoint middle = soup.Corner(t, 0) + soup.Corner(t, 1) + soup.Corner(t, 2);
    return (middle.x > 0) + 2.0 * (middle.y > 0);
  };
  for (std::size_t t = 0; t < cylinder.triangles.size(); ++t)
    for (const int corner : cylinder.triangles[t])
      mesh->GetVertexTextureCoordLayer()->Set(corner + 1, QORMathPoint2D(getLabel(cylinder, t), 0));
  const BodyPtr labelled = QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(*mesh);
  for (const double tolerance : {0.0, 1e-3}) {
    QORPolyBody* made = nullptr;
    ASSERT_EQ(
        QORPolyBodyBoolean(tolerance).Run(*labelled, nullptr, *MakeSolid(Box({-11, -11, 2}, {11, 11, 3})),
                                          nullptr, QORPolyBoolean::eBooleanSubtraction, made),
        S_OK);
    const BodyPtr result = BodyPtr::Attach(made);
    // The slot is wider than the cylinder and leaves two pieces, each with two ends and one side.
    // Were the labels to divide faces, each side would count several times.
    EXPECT_EQ(result->GetNbFaces(), 2 * 3) << tolerance;
    int nbLabelled = 0;
    for (const QORPolyFace* const face : result->GetFaces()) {
      const auto textures = face->GetMesh()->GetVertexTextureCoordLayer();
      if (!textures) continue;
      ++nbLabelled;
      const Soup soup = ToSoup(*face->GetMesh());
      for (std::size_t t = 0; t < soup.triangles.size(); ++t)
        for (const int corner : soup.triangles[t]) {
          QORMathPoint2D pair;
          textures->Get(corner + 1, pair);
          // The label of a corner must be that of the quarter in which its own triangle lies.
          EXPECT_EQ(pair.x, getLabel(soup, t));
        }
    }
    // With a tolerance no face has a texture afterwards. Without one just two faces keep theirs.
    EXPECT_EQ(nbLabelled, tolerance > 0 ? 0 : 2) << "the ends, which nothing cuts";
  }
}

/// An edge within a face goes if it was there for the texture alone, also where nothing cuts the face.
TEST(BooleanOfTextures, CreasesStay) {
  const struct {
    bool hasTexture, hasJump, hasCrease, stays;
  } cases[] = {{false, false, false, true},
               {true, false, false, true},
               {true, true, false, false},
               {true, true, true, true}};
  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(1e-3);
  for (const auto& [hasTexture, hasJump, hasCrease, stays] : cases) {
    const int nbSides = 24, nbBands = 2;
    const BodyPtr cylinder = MakeSeamedCylinder(nbSides, nbBands, 10, 5);
    // The first face is the side, on which the seam lies.
    auto& side = dynamic_cast<QORPolyMeshImpl&>(*cylinder->GetFaces()[0]->GetMesh());
    if (hasTexture) side.AddVertexTextureCoordLayer();
    if (hasCrease) side.AddVertexNormalLayer();
    const auto textures = side.GetVertexTextureCoordLayer();
    const auto normals = side.GetVertexNormalLayer();
    for (int vertex = 1; vertex <= side.GetMaxVertexIndex(); ++vertex) {
      // A row has nbSides + 1 vertices, as the seam has one at either end of it. So vertex 1 is
      // column 0, vertex 25 is column 24, and vertex 26 begins the next row.
      const int turn = (vertex - 1) % (nbSides + 1);
      // The columns 0 and 24 meet at the seam. With a jump their values there are 0 and 24,
      // otherwise both are 0.
      if (textures) textures->Set(vertex, QORMathPoint2D(hasJump ? turn : 0, 0));
      // Only the last column has another normal, so the two sides of the seam disagree about it.
      // That is the crease.
      if (normals) normals->Set(vertex, turn == nbSides ? QORMathVector(0, 1, 0) : QORMathVector(1, 0, 0));
    }
    QORPolyBody* made = nullptr;
    // The box cuts the top, at height 5, and stays far from the side at radius 10.
    ASSERT_EQ(QORPolyBodyBoolean(&options).Run(*cylinder, nullptr, *MakeSolid(Box({-1, -1, 4}, {1, 1, 6})),
                                               nullptr, QORPolyBoolean::eBooleanSubtraction, made),
              S_OK);
    const BodyPtr result = BodyPtr::Attach(made);
    // A seam is used twice by one face, so its first and last use name the same one. The count is
    // compared with a truth value: one such edge if the seam stays, none if it goes.
    EXPECT_EQ(std::ranges::count_if(result->GetEdges(),
                                    [](const QORPolyEdge* edge) {
                                      const auto uses = edge->GetUses();
                                      return uses.front().face == uses.back().face;
                                    }),
              stays)
        << hasTexture << hasJump << hasCrease;
  }
}

TEST_P(BooleanOperands, WithFlatTriangles) {
  Random random(4);
  for (int round = 0; round < Cases(80); ++round) {
    BodyPtr bodies[2];
    for (BodyPtr& body : bodies) {
      Soup soup = DrawGridBox(random);
      std::vector<int> faces = SidesOfBox(soup);
      for (int count = UniformInt(random, 0, 8); count > 0; --count) AddFlatTriangle(soup, faces, random);
      // Even rounds keep the sides of the box as faces, and odd ones put all triangles into one
      // face.
      body = round % 2 ? MakeBody(soup) : MakeBody(soup, faces, true);
    }
    // These are an eighth, five sixteenths and seven sixteenths, which add to the coordinates
    // without rounding, so flat triangles stay flat. No plane of one box then coincides with one
    // of the other. The rounds go in fours, so both kinds of faces occur with and without the
    // shift.
    const QORMathTransformation shift(QORMathVector(0.125, 0.3125, 0.4375));
    EXPECT_TRUE(Judge(*bodies[0], *bodies[1], round % 4 < 2 ? nullptr : &shift)) << round;
  }
}

// Rounding opens the flat triangles to slivers, half of which are folded under their neighbours.
TEST_P(BooleanOperands, WithFlatTrianglesAndPlaced) {
  Random random(5);
  const BodyPtr a = MakeSolid(Box({-1, -1, -1}, {1, 1, 1}));
  for (int round = 0; round < Cases(60); ++round) {
    Soup soup = DrawGridBox(random);
    std::vector<int> faces = SidesOfBox(soup);
    for (int count = 0; count < 4; ++count) AddFlatTriangle(soup, faces, random);
    // With each triangle a face, the short side of a needle is a whole edge, whose ends cannot be merged.
    if (round % 2) std::iota(faces.begin(), faces.end(), 0);
    const QORMathTransformation placement = RandomMotion(random);
    // Slivers change the area and may come off as pieces of their own, while they hardly count in
    // the volume. So only volume and sample points are compared.
    EXPECT_TRUE(Judge(*a, *MakeBody(soup, faces, true), &placement, {.sameShape = false})) << round;
  }
}

TEST_P(BooleanOperands, FacesThatArePartsOfOneMesh) {
  const auto mesh = MakeMesh(Together({Box({0, 0, 0}, {2, 2, 2}), Box({3, 0, 0}, {5, 2, 2})}));
  const BodyPtr parts = QORPolyBody::New();
  // The second box is added first. Its triangles are 13 to 24 of the shared mesh, so whoever
  // counts the triangles of a part from one finds those of the other box.
  for (int first : {13, 1}) {
    const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(mesh.get()));
    for (int triangle = first; triangle < first + 12; ++triangle) part->AddParentTriangle(triangle);
    parts->MakeFace(part.get());
  }
  EXPECT_TRUE(Judge(*parts, *MakeSolid(Box({1, 1, 1}, {4, 3, 3}))));
  const OverlayPtr overlay = MakeOverlay({parts});
  // The overlay numbers from one within a face but must lead back to the numbers of the shared
  // mesh. The first box has 12 triangles and 8 vertices, so the second one starts at triangle 13
  // and vertex 9.
  EXPECT_EQ(overlay->GetOperand(0)->faces[0]->GetOriginTriangle(1), 13);
  EXPECT_EQ(overlay->GetOperand(0)->faces[0]->GetOriginVertex(1), 9);
}

TEST_P(BooleanOperands, ComeOutOfTheOverlayCutButWhole) {
  struct Bodies : QORPolyOverlayOperandEditor::ExportOperandBodies::Receiver {
    void EndOperand(int, QORPolyBody* body) override { soups.push_back(Welded(ToSoup(*body))); }
    std::vector<Soup> soups;
  } bodies;
  const BodyPtr a = MakeSolid(Box({0, 0, 0}, {4, 4, 4})), b = MakeSolid(Box({1, 2, 3}, {5, 6, 8}));
  QORPolyBodyBooleanImpl attempt;
  attempt.AddOperand(*a, nullptr, 0);
  attempt.AddOperand(*b, nullptr, 1);
  ASSERT_TRUE(SUCCEEDED(Cut(attempt, GetParam())));
  ASSERT_EQ(
      QORPolyOverlayOperandEditor::ExportOperandBodies(bodies).Run(*attempt.GetOverlay(), nullptr, nullptr),
      S_OK);
  ASSERT_EQ(bodies.soups.size(), 2u);
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(IsManifold(bodies.soups[i]));
    // A box has 12 triangles, so more than these show that the cuts are in it. Volumes of 64 and
    // of 4 * 4 * 5 = 80 show that nothing was taken away.
    EXPECT_GT(bodies.soups[i].triangles.size(), 12u);
    EXPECT_NEAR(Volume(bodies.soups[i]), i == 0 ? 64 : 80, 1e-12);
  }
}

// Whoever cuts the two solids only along the tool takes the space between them for one that it does not know.
TEST(BooleanOperator, NothingIsLeftOfAToolWithinSolidsThatOverlap) {
  const auto cylinder = [](double radius, const QORMathPoint& foot, double height) {
    // The points 0 and 1 are the centres of the two ends. Around them follow pairs of a low and a
    // high point, so side i has its low point at 2 + 2i and its high one right after it.
    Soup soup{{foot, foot + QORMathVector(0, 0, height)}, {}};
    constexpr int NbSides = 12;
    for (const QORMathPoint2D& p : RegularPolygon(NbSides, radius))
      for (const double z : {0.0, height}) soup.points.push_back(foot + QORMathVector(p.x, p.y, z));
    for (int i = 0; i < NbSides; ++i) {
      // The last side leads back to the first: for i = 11, `low` is 24 and `next` is 2.
      const int low = 2 + 2 * i, next = 2 + 2 * ((i + 1) % NbSides);
      const std::array<int, 3> sides[] = {
          {0, next, low}, {1, low + 1, next + 1}, {low, next, next + 1}, {low, next + 1, low + 1}};
      soup.triangles.insert(soup.triangles.end(), std::begin(sides), std::end(sides));
    }
    return soup;
  };
  const BodyPtr solids = MakeBody(Together({cylinder(3, {3, 7, 0}, 6), cylinder(4, {5, 6, 2}, 9)}));
  // Its axis is about 1.41 away from that of the first solid, whose radius is 3, and its heights
  // from 2 to 5 lie between 0 and 6, so it is inside. It also crosses the second solid and has its
  // foot in the same plane, z = 2.
  const BodyPtr tool = MakeBody(cylinder(1.5, {2, 6, 2}, 3));
  QORPolyBody* made = nullptr;
  ASSERT_TRUE(SUCCEEDED(QORPolyBodyBoolean().Run(*tool, nullptr, *solids, nullptr, Subtraction, made)));
  const BodyPtr left = BodyPtr::Attach(made);
  // The tool is the first operand, from which the solids are taken. No body at all is as good an
  // answer as an empty one.
  EXPECT_EQ(left ? Volume(ToSoup(*left)) : 0, 0);
}

/// Nothing of a solid within another one may count, wherever the tool is.
TEST(BooleanOperator, SolidsMayOverlapWithinAnOperand) {
  // The foot covers the cube up to height 2, and the other tool touches neither solid.
  const Soup cube = Box({0, 0, 0}, {10, 10, 10}), foot = Box({-1, -1, -1}, {20, 20, 2}),
             apart = Box({50, 50, 50}, {51, 51, 51});
  const struct {
    const char* name;
    Soup other;
    double volume;  // of both solids
  } cases[] = {{"nested", Box({3, 3, 3}, {7, 7, 7}), 1000},
               {"crossing", Box({5, 5, 5}, {15, 15, 15}), 1875},
               {"crossing, with a common corner", Box({0, 0, 0}, {5, 5, 20}), 1250},
               {"crossing, with a common edge", Box({0, 0, 0}, {5, 10, 20}), 1500}};
  // This is the part of the solids within the foot, 10 * 10 * 2. It holds for all cases, since no
  // other solid reaches below height 2 outside the cube. Where it reaches there inside, counting
  // it twice would take away too much.
  constexpr double InFoot = 200, Tolerance = 1e-3;
  Random random(5);
  // Without a tilt the shared planes match exactly, and with it they do so but for rounding.
  // Solids and tools get the same tilt, so the volumes stay as they are.
  const QORMathTransformation tilts[] = {{}, RandomMotion(random)};
  for (const auto& [name, other, volume] : cases)
    for (const QORMathTransformation& tilt : tilts)
      for (const bool isTolerant : {false, true})
        for (const bool isLatest : {false, true}) {
          SCOPED_TRACE(std::string(name) + (isTolerant ? ", tolerant" : "") + (isLatest ? ", latest" : ""));
          QORPolyBodyBooleanOptions options;
          if (isLatest) options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
          options.SetDoTolerant(isTolerant);
          if (isTolerant) options.SetOverlayingTolerance(Tolerance);
          const BodyPtr solids = MakeBody(Moved(Together({cube, other}), tilt));
          const auto subtract = [&](const Soup& tool) {
            const BodyPtr body = MakeBody(Moved(tool, tilt));
            BooleanRun run(Road::Operator, *solids, *body, options);
            return Volume(ToSoup(*run(Subtraction)));
          };
          // A tool that touches nothing must still leave each common part counted once, hence the
          // narrow bound. The second bound allows for faces shifted by the tolerance.
          EXPECT_NEAR(subtract(apart), volume, 1e-9 * volume);
          EXPECT_NEAR(subtract(foot), volume - InFoot, 100 * Tolerance);
        }
}

/// A strip around a square tower, one wall longer than the way around it. It rises, so that its ends cross:
/// the first wall and the fifth one are the same, but for half their height.
Soup StripThatOverlapsItself() {
  const QORMathPoint2D inner[] = {{2, 2}, {-2, 2}, {-2, -2}, {2, -2}, {2, 2}, {-2, 2}};
  Soup strip;
  // Each of the six corners gets a ring of four points: inner and outer at the bottom, then outer
  // and inner at the top. A ring lies 0.125 higher than the one before it, so the last two are 0.5
  // above the first two.
  for (int i = 0; i < 6; ++i)
    for (const auto& [size, height] : {std::pair{1., 0.}, {1.5, 0.}, {1.5, 1.}, {1., 1.}})
      strip.points.emplace_back(size * inner[i].x, size * inner[i].y, 0.125 * i + height);
  for (int i = 0; i < 20; ++i) {
    // The points of a ring are joined in a circle, so 3 is followed by 0. Five walls with four
    // sides each make the 20 steps.
    const int next = i % 4 == 3 ? i - 3 : i + 1;
    // The sides rise and are not plane, so their diagonals shape them. At the bottom it leads from
    // inner point 0 to outer point 5, and at the top the swap makes it lead from 3 to 6. Both thus
    // bend alike, and the wall is 1 high everywhere.
    const bool isTop = i % 4 == 2;  // which is bent like the bottom
    strip.triangles.push_back({i, isTop ? i + 4 : next + 4, next});
    strip.triangles.push_back({isTop ? next : i, i + 4, next + 4});
  }
  for (const std::array<int, 3>& end : {std::array{0, 1, 2}, {0, 2, 3}, {20, 22, 21}, {20, 23, 22}})
    strip.triangles.push_back(end);
  return strip;
}

/// Neither a tool elsewhere nor the solids of another operand may hide it.
TEST(BooleanOperator, AShellMayOverlapItself) {
  const Soup strip = StripThatOverlapsItself();
  // Each wall covers a trapezoid with sides of 4 and 6 and a width of 1, so its volume is 5, and
  // the five have 25. The first and the fifth share half their height, which may count only once,
  // and 22.5 is left.
  const double volume = 4.5 * Volume(strip) / 5;
  const BodyPtr body = MakeBody(strip), apart = MakeBody(Box({5, 5, 0}, {7, 7, 2})),
                solids = MakeBody(Together({Box({5, 5, 0}, {7, 7, 2}), Box({6, 6, 1}, {8, 8, 3})}));
  // The two boxes share a unit cube, so they add 8 + 8 - 1 = 15. They stay clear of the strip.
  EXPECT_NEAR(Volume(ToSoup(*BooleanRun(Road::Operator, *solids, *body)(Union))), 15 + volume, 1e-9);
  for (const bool isTolerant : {false, true}) {
    QORPolyBodyBooleanOptions options;
    options.SetDoTolerant(isTolerant);
    if (isTolerant) options.SetOverlayingTolerance(1e-3);
    EXPECT_NEAR(Volume(ToSoup(*BooleanRun(Road::Operator, *body, *apart, options)(Subtraction))), volume,
                1e-9)
        << isTolerant;
  }
}

/// A body remembers that it does not meet itself. After an edit that is not true any more. Results that can
/// be edited come from an overlay, which asks for that.
TEST(BooleanOperator, SolidsMayBeMovedIntoEachOtherBetweenTwoBooleans) {
  const BodyPtr body = MakeBody(Together({Box({0, 0, 0}, {10, 10, 10}), Box({20, 5, 5}, {30, 15, 15})})),
                tool = MakeBody(Box({50, 50, 50}, {51, 51, 51}));
  QORPolyBodyBooleanOptions options;
  options.BuildEditableResult(true);
  const auto subtract = [&](const QORPolyBody& from) {
    return BooleanRun(Road::Operator, from, *tool, options)(Subtraction);
  };
  const BodyPtr result = subtract(*body);
  EXPECT_EQ(Volume(ToSoup(*result)), 2000);
  // The copy is made before the edits, so it takes over what is known of the body.
  const BodyPtr copy = QORPolyBodyCopier(QORPolyBodyCopier::Shared).DoCopy(*body, nullptr);
  // The remembered number must equal the one that is computed anew, for the body, its copy and the
  // result alike. This makes sure that there is something remembered that the edits below can
  // outdate.
  for (const BodyPtr& known : {body, copy, result})
    EXPECT_EQ(known->GetSimpleShape(), PolyOverlay::GetShapeNumber(*known));

  for (const BodyPtr& known : {body, copy, result}) {
    ASSERT_TRUE(SUCCEEDED(Poly::SubstituteWithEditableGeometry(*known)));
    for (const QORPolyFace* const face : known->GetFaces())
      for (const int vertex : QORIPolySurfaceVertexIterator(*face->GetMesh())) {
        QORMathPoint position;
        face->GetMesh()->GetVertexPosition(vertex, position);
        // Only the second box has points at 20 or beyond. It moves to between 5 and 15, so a point
        // that is met again is not moved twice. The two solids then share 5 * 5 * 5, and 2000
        // becomes 1875.
        if (position.x >= 20) face->GetMesh()->SetVertexPosition(vertex, position - QORMathVector(15, 0, 0));
      }
    EXPECT_NEAR(Volume(ToSoup(*subtract(*known))), 1875, 1e-9);
  }
}

/// The pin stands on the cube by its tip, so that rounding decides whether the two meet.
TEST(BooleanOperator, ASolidWithinAnotherOneOfItsOperandChangesNothing) {
  const Soup cube = Box({0, 0, 0}, {10, 10, 10}), both = Together({cube, Box({3, 3, 3}, {7, 7, 7})}),
             pin = Tetrahedron({5, 5, 10}, {4, 4, 20}, {6, 4, 20}, {5, 6, 20});
  for (int turn = 1; turn <= 10; ++turn) {
    // The turn gives the tip and the top of the cube their own rounding each time. All solids of a
    // round get the same one, so the only difference between the two counts is the inner box.
    const QORMathTransformation motion(0.1 * turn, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
    const BodyPtr tool = MakeBody(Moved(pin, motion));
    const auto count = [&](const Soup& soup, Operation operation) {
      return ToSoup(*BooleanRun(Road::Operator, *MakeBody(Moved(soup, motion)), *tool)(operation))
          .triangles.size();
    };
    for (const Operation operation : AllOperations)
      EXPECT_EQ(count(both, operation), count(cube, operation)) << turn << ' ' << operation;
  }
}

/// Adds an edge between the two triangles of a face.
void DivideByEdge(QORPolyBody& body, QORPolyFace& face) {
  int first[3], second[3];
  face.GetMesh()->GetTriangle(1, first);
  face.GetMesh()->GetTriangle(2, second);
  const auto line =
      zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face.GetSurface()));
  std::vector<QORPolyVertex*> ends;
  for (const int vertex : first) {
    // The two triangles share just the ends of their diagonal, so the vertices found in both are
    // those of the new edge.
    if (std::ranges::find(second, vertex) == std::end(second)) continue;
    line->AppendSurfaceVertex(vertex);
    QORPolyCell* corner = nullptr;
    int number = 0;
    // The edge needs vertices of the body, not of the mesh. The layer leads from one to the other,
    // which works here because the ends are corners of the solid.
    face.GetSurfaceVertexCellLayer()->GetCell(vertex, corner, number);
    ends.push_back(corner->CastToVertex());
  }
  ASSERT_TRUE(body.MakeFaceEdge(&face, ends.at(0), ends.at(1), line.get(), 3));
}

TEST(BooleanOperator, AnEdgeWithinAFaceStaysStraight) {
  const BodyPtr body = MakeSolid(Box({0, 0, 0}, {4, 4, 4})),
                groove = MakeSolid(Box({1.1, -1, 3}, {2.3, 5, 5}));
  for (QORPolyFace* const face : body->GetFaces())
    if (std::ranges::all_of(ToSoup(*face->GetMesh()).points, [](const auto& point) { return point.z == 4; }))
      DivideByEdge(*body, *face);
  const BodyPtr result = BooleanRun(Road::Operator, *body, *groove)(Subtraction);
  // The groove runs through the whole top: one more part of the top, two walls and a floor, and
  // one more face for each part that the diagonal divides, which makes 12.
  EXPECT_EQ(result->GetNbFaces(), 6 + 1 + 3 + 2);  // the top is in two parts, and both are divided

  double length = 0;
  for (const QORPolyEdge* edge : result->GetEdges()) {
    std::vector<QORMathPoint> points;
    for (const int row : QORPolyCurveVertexIterator(*Poly::GetCurve(edge)))
      Poly::GetCurve(edge)->GetVertexPosition(row, points.emplace_back());
    for (std::size_t i = 1; i < points.size(); ++i) length += points[i].DistanceTo(points[i - 1]);
  }
  constexpr double Width = 1.2, Side = 4, Depth = 1;
  const double ofGroove = 4 * Side + 4 * Depth + 2 * Width;
  // The box has 48 of edges, and the groove takes 2.4 from those of its top. It adds four edges
  // along it, four upright ones and the two ends of its floor, 22.4 in all. The diagonal runs at
  // 45 degrees, so the 2.8 that are left of the width keep 2.8 times the root of 2. Any bend in an
  // edge would make the sum longer.
  EXPECT_NEAR(length, 12 * Side - 2 * Width + ofGroove + std::sqrt(2) * (Side - Width), 1e-9);
}

TEST(BooleanOperator, TrianglesThatAreGivenAHundredTimesCountAsOne) {
  const Soup box = Box({0, 0, 0}, {2, 2, 2});
  // Welding gives the hundred boxes common vertices, so each triangle is there a hundred times
  // with the same corners. The inside is then wound a hundred times and still has to count once.
  const BodyPtr body = MakeBody(Welded(Together(std::vector<Soup>(100, box)))),
                tool = MakeBody(Box({1, 1, 1}, {3, 3, 3}));
  BooleanRun run(Road::Operator, *body, *tool);
  // The cubes of 8 share a unit cube: 8 + 8 - 1 = 15, and the areas 24 + 24 - 6 = 42. Taking the
  // corner off swaps three unit squares for three others, so the area stays 24.
  for (const auto& [operation, volume, area] :
       {std::tuple(Union, 15.0, 42.0), {Intersection, 1, 6}, {Subtraction, 7, 24}}) {
    const Soup result = ToSoup(*run(operation));
    EXPECT_NEAR(Volume(result), volume, 1e-12);
    EXPECT_NEAR(Area(result), area, 1e-12);
  }
}

/// Their cells say that such faces meet, but between their triangles there is a crack.
TEST(BooleanOperator, FacesMayMissEachOtherAtACorner) {
  Random random(5);
  const QORMathTransformation motion = RandomMotion(random);
  const Soup box = Box({0, 0, 0}, {1, 2, 3});
  const BodyPtr tool = MakeSolid(Moved(Box({0.5, 0.5, 0.5}, {2, 3, 4}), motion));
  for (const double gap : {1e-9, 1e-6}) {
    // The sides are told from the box before it is turned, and they number the same triangles.
    const BodyPtr body = MakeBody(Moved(box, motion), SidesOfBox(box), true);
    QORIPolyMesh& side = *body->GetFace(1)->GetMesh();
    QORMathPoint corner;
    side.GetVertexPosition(2, corner);
    // Only the mesh of this one face changes. The faces next to it keep the old corner, while the
    // edges and vertices still join them.
    side.SetVertexPosition(2, corner + QORMathVector(gap, 0, 0));
    BooleanRun run(Road::Operator, *body, *tool);
    // The box has 6, the tool 13.125, and they share 0.5 * 1.5 * 2.5 = 1.875. The crack may change
    // that only in proportion to its width.
    for (const auto& [operation, volume] :
         {std::pair(Union, 17.25), {Intersection, 1.875}, {Subtraction, 4.125}})
      EXPECT_NEAR(Volume(ToSoup(*run(operation))), volume, 10 * gap) << gap;
  }
}

/// Where a corner of one side is off by next to nothing, that side seems to lie on the other side of its
/// opposite. The outside of the solid was then taken for its inside, and the union lacked it.
TEST(BooleanOperator, ACrackAtACornerTurnsNoSolidInsideOut) {
  Random random(217);
  const QORMathTransformation motion = RandomMotion(random);
  const Soup box = Box({0, 0, 0}, {4, 4, 4});
  const BodyPtr tool = MakeSolid(Moved(Box({0.05, -0.45, 3}, {2.65, 3.2, 5.7}), motion));
  const BodyPtr body = MakeBody(Moved(box, motion), SidesOfBox(box), true);
  QORIPolyMesh& side = *body->GetFace(2)->GetMesh();
  QORMathPoint corner;
  side.GetVertexPosition(1, corner);
  side.SetVertexPosition(1, corner - QORMathVector(1.5e-11, 4.7e-11, 5.6e-11));
  BodyPtr result;
  // Such a body may be refused. Only a result that is handed out has to be right.
  if (FAILED(BooleanRun(Road::Operator, *body, *tool).GetResult(Union, result))) return;
  // The tool has 2.6 * 3.65 * 2.7 = 25.623, of which 2.6 * 3.2 * 1 = 8.32 lies within the cube.
  EXPECT_NEAR(Volume(ToSoup(*result)), 64 + 25.623 - 8.32, 1e-6);
}

/// Rounding may part solids that touch when they are turned. What is known of them then does not hold without
/// the turn.
TEST(BooleanOperator, SolidsThatTouchMayBeTurnedBeforeABoolean) {
  const BodyPtr body = MakeBody(Together({Box({0, 0, 0}, {10, 10, 10}), Box({10, 2, 2}, {20, 8, 8})})),
                tool = MakeBody(Box({50, 50, 50}, {51, 51, 51}));
  // The solids touch in a square of 36. The cube loses it, and the far end of the bar gives it
  // back, so only the four long sides are added. Were the two taken for separate, the common
  // square would count twice, and the area would be 72 larger.
  constexpr double AreaOfOneSolid = 600 + 4 * 60, AreaOfTool = 6;
  for (int turn = 1; turn <= 30; ++turn) {
    const QORMathTransformation placement(0.05 * turn, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
    QORPolyBody* turned = nullptr;
    // This result is dropped at once. The call is there for what it may leave behind in the body,
    // which the next boolean uses without the turn.
    ASSERT_EQ(QORPolyBodyBoolean().Run(*tool, nullptr, *body, &placement, Union, turned), S_OK);
    BodyPtr::Attach(turned).Reset();
    EXPECT_NEAR(Area(ToSoup(*BooleanRun(Road::Operator, *body, *tool)(Union))), AreaOfOneSolid + AreaOfTool,
                1e-9)
        << turn;
  }
}

// These roads all cut an overlay, which `Judge` inspects. The name of the road ends the name of
// each test.
INSTANTIATE_TEST_SUITE_P(Roads, BooleanOperands, testing::Values(Road::Passes, Road::Between, Road::Exact),
                         [](const auto& road) { return GetName(road.param); });

}  // namespace
