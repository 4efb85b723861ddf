/*
 * Runs the offset and thickness operators on small bodies whose results can be worked out by hand,
 * and compares volumes, cell counts and reported origins. A triangle soup gets face numbers and
 * becomes a body; the operator takes its distances before Run, and its result goes back into a
 * soup to be measured. Run's return value is asserted first, since the checks after it read the
 * result. Random motions come from fixed seeds.
 */
#include <gtest/gtest.h>

#include <map>
#include <numeric>

#include "Bodies.h"
#include "BodyRules.h"
#include "Measures.h"
#include "QORPolyBodyOffsetOper.h"
#include "QORPolyBodyOffsetOperator.h"
#include "QORPolyBodyThicknessOperator.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

using namespace test;

zul::SharedPtr<QORPolyBody> MakeCube(const QORMathTransformation& motion = {}) {
  const Soup box = Box({0, 0, 0}, {2, 2, 2});
  return MakeBody(Moved(box, motion), SidesOfBox(box), true);
}

std::array<int, 3> CountCells(const QORPolyBody& body) {
  return {body.GetNbFaces(), body.GetNbEdges(), body.GetNbVertices()};
}

TEST(BodyOffset, CubeKeepsItsCells) {
  Random random(1);
  for (const double distance : {0.5, -0.25}) {
    const auto cube = MakeCube(RandomMotion(random));
    const Soup before = ToSoup(*cube);
    // The distance counts before the transformation: for 0.5 the side grows from 2 to 3 and is
    // then doubled, which gives 8 * 27 = 216. Taken afterwards it would give a side of 5, so 125.
    const QORMathTransformation mirror = QORMathTransformation::Scaling(-2);
    QORPolyBodyOffsetOperator oper;
    oper.SetOffsetValue(distance);
    ASSERT_EQ(oper.Run(*cube, &mirror, nullptr), S_OK);
    const auto result = oper.GetResult();
    EXPECT_EQ(CountCells(*result), CountCells(*cube));
    EXPECT_EQ(result->GetNbVolumes(), 1);
    EXPECT_EQ(FindBrokenRuleOfSolid(*result, 2), "");
    EXPECT_NEAR(Volume(ToSoup(*result)), 8 * std::pow(2 + 2 * distance, 3), 1e-10);
    EXPECT_EQ(ToSoup(*cube).points, before.points);
  }
}

TEST(BodyOffset, TheInnerCornersOfAnLMoveWithAllTheirFaces) {
  const Soup soup = Prism({{0, 0}, {10, 0}, {10, 5}, {5, 5}, {5, 10}, {0, 10}}, 0, 10);
  std::vector<int> faces(soup.triangles.size());
  std::iota(faces.begin(), faces.end(), 0);
  // The outline and the height grow from 10 to 12. The notch moves from 5..10 to 6..11 and so
  // stays 5 wide: (144 - 25) * 12 = 1428.
  constexpr double Grown = (12 * 12 - 5 * 5) * 12;
  for (const auto& body : {MakeBody(soup, faces, true), MakeBody(soup)}) {  // with and without edges
    QORPolyBodyOffsetOperator oper;
    oper.SetOffsetValue(1);
    ASSERT_EQ(oper.Run(*body), S_OK);
    EXPECT_NEAR(Volume(ToSoup(*oper.GetResult())), Grown, 1e-9);
  }

  QORPolyBodyOffsetOper meshOper;
  meshOper.SetMesh(MakeBody(soup)->GetFace(1)->GetMesh());
  meshOper.SetOffsetValue(1);
  ASSERT_EQ(meshOper.Run(), S_OK);
  EXPECT_NEAR(Volume(ToSoup(*meshOper.GetResult())), Grown, 1e-9);
}

TEST(BodyOffset, ALowTipInsideAFaceKeepsTheDistanceToAllItsSides) {
  const QORMathPoint tip(2, 3, 1);
  // The sides fall by 1 over 3, 2 and about 3.5 units, so they lean unevenly. Their three
  // distances are three conditions for the three coordinates of the tip, which leave just one
  // right move.
  const Soup roof{{tip, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}}, {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}}};
  QORPolyBodyOffsetOperator oper;
  oper.SetOffsetValue(1);
  ASSERT_EQ(oper.Run(*MakeBody(roof)), S_OK);
  const QORMathVector moved = ToSoup(*oper.GetResult()).points[0] - tip;
  for (const auto& [a, b, c] : roof.triangles) {
    const QORMathVector normal = (roof.points[b] - tip) ^ (roof.points[c] - tip);
    EXPECT_NEAR(moved * normal.Normalized(), 1, 1e-12);
  }
}

/// Many files close a gap between sides that are split at different points with a triangle without area. Once
/// it is turned, rounding gives it any normal.
TEST(BodyOffset, ATriangleWithoutAreaHasNoSay) {
  Soup box = Box({0, 0, 0}, {2, 2, 2});
  std::vector<int> sides = SidesOfBox(box);
  const auto front = std::ranges::find(box.triangles, std::array{0, 1, 5});
  ASSERT_NE(front, box.triangles.end());
  // Read before the insert below, which may move the triangles to other memory and make the
  // iterator invalid.
  const int side = sides[front - box.triangles.begin()];
  *front = {0, 8, 5};
  box.points.push_back({1, 0, 0});
  // Point 8 halves edge 0-1 for one side, while the bottom still runs along the whole edge. The
  // corners of {0, 1, 8} lie on one line; it shares 0-1 with the bottom and its other two edges
  // with the halves. Without it the box would be open there.
  box.triangles.insert(box.triangles.end(), {{8, 1, 5}, {0, 1, 8}});
  constexpr int Bottom = 4;
  sides.insert(sides.end(), {side, Bottom});

  Random random(6);
  for (int round = 0; round < Cases(12); ++round) {
    const QORMathTransformation motion = round ? RandomMotion(random) : QORMathTransformation();
    QORPolyBodyOffsetOperator oper;
    oper.SetOffsetValue(0.5);
    ASSERT_EQ(oper.Run(*MakeBody(Moved(box, motion), sides, true)), S_OK);
    EXPECT_NEAR(Volume(ToSoup(*oper.GetResult())), 27, 1e-9) << round;
  }
}

TEST(BodyOffset, AFaceThatItsVolumeUsesBackwardsMovesOutToo) {
  const Soup box = Box({0, 0, 0}, {2, 2, 2});
  const auto body = MakeBody(Reversed(box), SidesOfBox(box), true);
  for (QORPolyFace* const face : body->GetFaces()) {
    body->VolumeRemoveFace(body->GetVolume(1), face);
    body->VolumeAddFace(body->GetVolume(1), face, -1);
  }
  QORPolyBodyOffsetOperator oper;
  oper.SetOffsetValue(1);
  ASSERT_EQ(oper.Run(*body), S_OK);
  // The side grows from 2 to 4, and the sign is negative because the triangles still face inwards.
  // Moved along their own normals, the faces would meet in the middle, with volume 0.
  EXPECT_NEAR(Volume(ToSoup(*oper.GetResult())), -64, 1e-10);
}

TEST(BodyThickness, APlateFromASheet) {
  Random random(2);
  // Made without face numbers, the body has no edges. The operator has to find the four sides of
  // the border itself, and adds them to a copy.
  const auto sheet = MakeBody(Moved(Sheet(30, 20, 3, 2, 0, random), RandomMotion(random)));

  QORPolyBodyThicknessOperator oper;
  oper.SetThicknessValues(1.5, 0.5);
  ASSERT_EQ(oper.Run(*sheet), S_OK);

  const auto plate = oper.GetResult();
  EXPECT_EQ(CountCells(*plate), (std::array{6, 12, 8}));
  EXPECT_EQ(FindBrokenRuleOfSolid(*plate, 2), "");
  EXPECT_NEAR(Volume(ToSoup(*plate)), 30 * 20 * 2, 1e-9);
  EXPECT_EQ(sheet->GetNbEdges(), 0);
}

TEST(BodyThickness, TheBorderShiftWidensAPlateOfManyFaces) {
  Random random(3);
  const Soup soup = Moved(Sheet(30, 20, 6, 4, 0, random), RandomMotion(random));
  QORPolyBodyThicknessOperator oper;
  oper.SetThicknessValues(1, 1);
  oper.SetOrthogonalBorderShift(true);
  // Where the border turns inside an edge, the corner is cut off.
  std::vector<int> faces(soup.triangles.size());
  std::iota(faces.begin(), faces.end(), 0);
  ASSERT_EQ(oper.Run(*MakeBody(soup)), S_OK);
  EXPECT_NEAR(Volume(ToSoup(*oper.GetResult())), 32 * 22 * 2, 1e-9);
  // Lets go of the first result, so that the next volume is that of the second body alone.
  oper.SetOutputPolyBody(nullptr);
  ASSERT_EQ(oper.Run(*MakeBody(soup, faces)), S_OK);
  EXPECT_GT(Volume(ToSoup(*oper.GetResult())), 31.5 * 21.5 * 2);
  EXPECT_LT(Volume(ToSoup(*oper.GetResult())), 32 * 22 * 2 + 1e-9);
}

/// Checks that each triangle and point of the result lies beside the one that it is said to come from.
struct Witness : QORPolyBodyUnaryObserver, QORPolyBodyThicknessOperator::AdvancedGeoObserver {
  explicit Witness(double reach_) : reach(reach_) {}

  bool RequestGeometryEvents() const override { return true; }
  void BeginFace() override { triangles.clear(); }
  void AddTriangle(int triangle, QORPolyFace* origin, int originTriangle) override {
    triangles[triangle] = {origin, originTriangle};
  }
  void AddTriangle(int, QORPolyFace*, int, int sign) override { signs += sign; }
  void AddBorderTriangle(int, QORPolyEdge*, int, int, int) override { ++nbBorderTriangles; }
  using QORPolyBodyUnaryObserver::EndFace;
  void EndFace(QORPolyFace*, QORPolyFace*) override {}
  // Border faces come through here too, as nbFaces has to reach the number of faces in the result.
  // Their triangles must therefore be told to AddTriangle as well as to AddBorderTriangle, or the
  // map would be too small.
  void EndFace(QORPolyFace* face, QORPolyCell* origin) override {
    ++nbFaces;
    EXPECT_EQ(static_cast<int>(triangles.size()), face->GetMesh()->GetNbTriangles());
    for (const auto& [triangle, from] : triangles) {
      EXPECT_EQ(from.first, origin);
      QORMathPoint p[3], q[3];
      ASSERT_EQ(face->GetMesh()->GetTrianglePoints(triangle, p[0], p[1], p[2]), S_OK);
      ASSERT_EQ(from.first->GetMesh()->GetTrianglePoints(from.second, q[0], q[1], q[2]), S_OK);
      for (const QORMathPoint& point : p)
        EXPECT_LT(std::min({(point - q[0]).Norm(), (point - q[1]).Norm(), (point - q[2]).Norm()}), reach);
    }
  }
  void EndVertex(QORPolyVertex*, QORPolyCell* origin) override { nbVertices += origin != nullptr; }

  double reach;
  std::map<int, std::pair<QORPolyFace*, int>> triangles;
  int nbFaces = 0, nbVertices = 0, signs = 0, nbBorderTriangles = 0;
};

TEST(BodyThickness, RandomFacesGiveSolidsThatKnowTheirOrigins) {
  Random random(4);
  for (int round = 0; round < Cases(60); ++round) {
    const bool isSheet = round % 4 < 2;
    const Soup soup = isSheet ? Sheet(8, 6, 8, 6, 0.2, random) : Sphere({1, 2, 3}, 5, 4);
    const auto body = MakeBody(soup, RandomFaces(soup, 1 + round % 7, random));
    QORPolyBodyThicknessOperator oper;
    oper.SetThicknessValues(0.02, 0.03);
    oper.SetHeterogeneousMode(round % 2);
    // The farther sheet moves by 0.03. A reach of 0.04 leaves room for points that go farther than
    // their faces, down to a cosine of 0.75.
    Witness witness(0.04);
    ASSERT_EQ(oper.Run(*body, &witness, &witness), S_OK) << round;
    const auto result = oper.GetResult();
    EXPECT_EQ(FindBrokenRuleOfSolid(*result, isSheet ? 2 : 4), "") << round;
    // Inside a face it is the points that move by the thickness; triangles lean by up to 0.3 against them.
    const double share = Volume(ToSoup(*result)) / (0.05 * Area(soup));
    EXPECT_GT(share, std::cos(0.3));
    EXPECT_LT(share, 1.01);
    EXPECT_EQ(witness.nbFaces, result->GetNbFaces());
    EXPECT_EQ(witness.nbVertices, result->GetNbVertices());
    EXPECT_EQ(witness.signs, 0);
    // A grid of 8 x 6 has 2 * (8 + 6) = 28 bars on its border, with two triangles for each.
    EXPECT_EQ(witness.nbBorderTriangles, isSheet ? 2 * 28 : 0);
  }
}

/// An edge runs through a cube from corner to corner, beside all triangles.
TEST(BodyThickness, EdgesOfNoTriangleAreLeftOutUnlessTheyAreToStay) {
  const auto cube = MakeBody(Box({0, 0, 0}, {2, 2, 2}));
  QORPolyFace* const face = cube->GetFace(1);
  const auto diagonal =
      zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetSurface()));
  for (const int corner : {1, 7}) diagonal->AppendSurfaceVertex(corner);
  ASSERT_TRUE(cube->MakeFaceEdge(face, cube->MakeVertex(), cube->MakeVertex(), diagonal.get()));
  for (const bool cleans : {true, false}) {
    QORPolyBodyThicknessOperator oper;
    oper.SetThicknessValues(0.1, 0.1);
    oper.CleanInvalidityInput(cleans);
    ASSERT_EQ(oper.Run(*cube), S_OK);
    EXPECT_EQ(oper.GetResult()->GetNbEdges(), cleans ? 0 : 2);
  }
}

TEST(BodyThickness, TheWallBetweenTwoVolumesStandsApart) {
  // Two cubes side by side, with one wall.
  const Soup left = Box({0, 0, 0}, {2, 2, 2}), right = Box({2, 0, 0}, {4, 2, 2});
  Soup soup = left;
  std::vector<int> faces = SidesOfBox(left);
  soup.points.insert(soup.points.end(), right.points.begin(), right.points.end());
  std::map<int, int> rightFaces;
  for (std::size_t t = 0; t < right.triangles.size(); ++t) {
    // A corner has x = 2 or 4 here, so the sum is 6 just for triangles in the wall, which the left
    // cube already has.
    if (right.Corner(t, 0).x + right.Corner(t, 1).x + right.Corner(t, 2).x == 6) continue;
    soup.triangles.push_back(
        {right.triangles[t][0] + 8, right.triangles[t][1] + 8, right.triangles[t][2] + 8});
    // The sides of the right cube get the numbers 6 to 10 as they turn up; emplace leaves a known
    // side as it is. Counted from 1 they are the faces 7 to 11, on which the loop below relies.
    faces.push_back(rightFaces.emplace(SidesOfBox(right)[t], 6 + rightFaces.size()).first->second);
  }
  const auto body = MakeBody(Welded(soup), faces, true);
  QORPolyVolume* const second = body->MakeVolume();
  for (QORPolyFace* const face : body->GetFaces()) {
    const Soup mesh = ToSoup(*face->GetMesh());
    const bool isWall = std::all_of(mesh.points.begin(), mesh.points.end(), [](auto& p) { return p.x == 2; });
    // The right cube's faces change volumes. The wall stays in the first and joins the second too,
    // with -1 because its normal points into that cube.
    if (face->GetIndex() > 6) body->VolumeRemoveFace(body->GetVolume(1), face);
    if (face->GetIndex() > 6 || isWall) body->VolumeAddFace(second, face, isWall ? -1 : 1);
  }

  // Side 1 puts 0.5 outside the outer faces: 45 - 16 = 29. Side -1 puts it inside: 16 - 3 = 13.
  // The wall has a volume on both sides and keeps 0.1 + 0.1, so it adds 2 * 2 * 0.2 = 0.8, counted
  // in full even where it overlaps the shell.
  constexpr double Outside = 5 * 3 * 3, Own = 4 * 2 * 2, Inside = 3 * 1 * 1, Wall = 2 * 2 * 0.2;
  for (const auto& [side, volume] : {std::pair(1, Outside - Own + Wall), {-1, Own - Inside + Wall}}) {
    QORPolyBodyThicknessOperator oper;
    oper.SetThicknessValues(0.1, 0.1);
    oper.SetVolumeThickness(side, 0.5);
    ASSERT_EQ(oper.Run(*body), S_OK);
    EXPECT_EQ(FindBrokenRule(*oper.GetResult()), "");
    // 11 faces on two sheets, and 4 border faces around the wall.
    EXPECT_EQ(oper.GetResult()->GetNbFaces(), 2 * 11 + 4);
    EXPECT_NEAR(Volume(ToSoup(*oper.GetResult())), volume, 1e-10);
  }
}

}  // namespace
