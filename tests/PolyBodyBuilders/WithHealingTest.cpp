/*
 * Sews separately made bodies into one and checks the number of cells, closedness, volume and the
 * way back to the input. The tests gather bodies through Concatenate, choose tolerance and modes,
 * and call BuildPolyBody, which may be repeated with other settings on the same input. Tolerance
 * and modes count at the time of the build, so they can be set after the bodies were added. Star,
 * Circle and WithEdges make flat faces whose borders are cut at chosen points, so that the builder
 * has to match neighbours with different corners.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <set>

#include "Bodies.h"
#include "Decorated.h"
#include "Measures.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyFromDecoMeshBarsBuilder.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyWithHealingBuilder.h"
#include "QORPolyLine.h"
#include "Signature.h"

namespace {

using test::Soup;

/// A flat star from its middle to the outline; faces where the outline turns counter-clockwise.
Soup Star(const std::vector<QORMathPoint>& outline) {
  // The outline keeps indices 0 to n - 1 and the middle becomes n. It is corner 2 of every
  // triangle, which SidesWithDifferentBorders relies on to find it again.
  Soup soup{outline, {}};
  QORMathPoint middle;
  for (const QORMathPoint& p : outline) middle = middle + p * (1.0 / static_cast<double>(outline.size()));
  const int n = static_cast<int>(outline.size());
  soup.points.push_back(middle);
  for (int i = 0; i < n; ++i) soup.triangles.push_back({i, (i + 1) % n, n});
  return soup;
}

/// The star as a face with edges, which begin at these points of the outline, from 0 on.
zul::SharedPtr<QORPolyBody> WithEdges(const std::vector<QORMathPoint>& outline,
                                      const std::vector<int>& starts) {
  QORPolyDecoMeshBars decorated;
  AddFace(decorated, Star(outline), 1);
  const int n = static_cast<int>(outline.size());
  // Bar i joins vertices i + 1 and i + 2, and the last one returns to vertex 1. Its edge number is
  // the count of starts up to i, so the starts must be sorted: with {0, 3, 6, 9}, bars 0 to 2 get
  // 1 and bars 3 to 5 get 2. The single start {0} gives one closed edge.
  for (int i = 0; i < n; ++i)
    AddBars(decorated, {{i + 1, (i + 1) % n + 1}},
            static_cast<int>(std::ranges::upper_bound(starts, i) - starts.begin()));
  return QORPolyBodyFromDecoMeshBarsBuilder::Convert(decorated, true, false);
}

// A failed ASSERT leaves this function but not the test that called it, so loops ask HasFailure
// themselves.
void ExpectSolid(const zul::SharedPtr<QORPolyBody>& body, int nbFaces, int nbEdges, int nbVertices) {
  ASSERT_TRUE(body);
  EXPECT_EQ(body->GetNbFaces(), nbFaces);
  EXPECT_EQ(body->GetNbEdges(), nbEdges);
  EXPECT_EQ(body->GetNbVertices(), nbVertices);
  EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), 0);
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), 0);
}

// The six sides of a box, each a body with borders of its own making.
TEST(WithHealing, SidesWithDifferentBorders) {
  test::Random random(6);
  for (int round = 0; round < test::Cases(200); ++round) {
    // The parity of the round picks the tolerance and round / 2 the kind of border, so each kind
    // meets both: rounds 0 and 1 have kind 0, rounds 2 and 3 kind 1.
    const double tolerance = round % 2 ? 0.01 : 0;  // without one, the borders are made alike
    const QORMathPoint corners[8] = {{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {0, 3, 0},
                                     {0, 0, 2}, {4, 0, 2}, {4, 3, 2}, {0, 3, 2}};
    // Corners run counter-clockwise seen from outside, which neighbours need to run along their
    // common border in opposite directions.
    const int sides[6][4] = {{0, 3, 2, 1}, {4, 5, 6, 7}, {0, 1, 5, 4},
                             {1, 2, 6, 5}, {2, 3, 7, 6}, {3, 0, 4, 7}};
    QORPolyBodyWithHealingBuilder builder;
    builder.SetTolerance(static_cast<float>(tolerance));
    const QORMathTransformation motion = test::RandomMotion(random);
    // Keeps the inputs alive for the whole round, as the origins point to their faces.
    std::vector<zul::SharedPtr<QORPolyBody>> inputs;
    for (const auto& side : sides) {
      std::vector<QORMathPoint> outline;
      std::vector<int> starts;
      for (int i = 0; i < 4; ++i) {
        starts.push_back(static_cast<int>(outline.size()));
        const QORMathPoint &from = corners[side[i]], &to = corners[side[(i + 1) % 4]];
        // With a tolerance, each side cuts its borders into a number of steps of its own, so two
        // neighbours seldom have the same points. Without one, both take thirds, but from opposite
        // ends: 1 - 1/3 and 2/3 may differ in the last digit.
        const int nbSteps = tolerance > 0 ? test::UniformInt(random, 1, 12) : 3;
        for (int k = 0; k < nbSteps; ++k) {
          QORMathPoint p = from * (1 - double(k) / nbSteps) + to * (double(k) / nbSteps);
          // A point moves by at most 0.002 per axis, about 0.0035 in all. Two copies of a corner
          // are then no more than 0.007 apart, within the tolerance of 0.01.
          for (int axis = 0; axis < 3; ++axis) p[axis] += test::Uniform(random, -0.2, 0.2) * tolerance;
          outline.push_back(p);
        }
      }
      // With vertices at its corners, with one somewhere on its border, or without edges and vertices.
      const int kind = round / 2 % 4 == 3 ? test::UniformInt(random, 0, 2) : round / 2 % 4;
      inputs.push_back(kind == 0 ? test::MakeBody(Star(outline))
                                 : WithEdges(outline, kind == 1 ? starts : std::vector<int>{0}));
      ASSERT_EQ(builder.Concatenate(*inputs.back(), &motion, true), 0);
    }
    zul::SharedPtr<QORPolyBody> body;
    QORMapOfPtrToPtr origins;
    ASSERT_EQ(builder.BuildPolyBody(body, &origins), 0);
    ExpectSolid(body, 6, 12, 8);
    // The box measures 4 * 3 * 2 = 24, and the leeway grows with the tolerance because borders may
    // move by about that much.
    EXPECT_NEAR(test::Volume(test::ToSoup(*body)), 24, 1e-12 + 30 * tolerance);
    for (const QORPolyFace* const face : body->GetFaces()) {
      const auto* const origin = static_cast<const QORPolyFace*>(*origins.Find(face));
      // The middle of the star is not on the border, so sewing must leave it exactly where the
      // motion put it.
      const QORMathPoint middle = motion * test::ToSoup(*origin->GetMesh()).Corner(0, 2);
      EXPECT_EQ(std::ranges::count(test::ToSoup(*face->GetMesh()).points, middle), 1);
    }
    if (HasFailure()) return;
  }
}

std::vector<QORMathPoint> Circle(int n, double z, bool back) {
  std::vector<QORMathPoint> points;
  for (int i = 0; i < n; ++i) {
    // The turn by 0.01 keeps the corners off the angle 0. Running back gives the clockwise outline
    // that the lower disc needs to face downwards.
    const double angle = 2 * std::numbers::pi * (back ? n - i : i) / n + 0.01;
    points.emplace_back(10 * std::cos(angle), 10 * std::sin(angle), z);
  }
  return points;
}

// A tube and two discs whose circles are cut into different numbers of sides.
TEST(WithHealing, RoundBorders) {
  Soup tube = test::Prism(test::RegularPolygon(90, 10), 0, 5);
  // Triangles with all corners at one height are the lids of the prism; without them it is an open
  // tube.
  std::erase_if(tube.triangles, [&](const auto& t) {
    return tube.points[t[0]].z == tube.points[t[1]].z && tube.points[t[1]].z == tube.points[t[2]].z;
  });
  QORPolyBodyWithHealingBuilder builder;
  for (const Soup& soup : {tube, Star(Circle(64, 0, true)), Star(Circle(71, 5, false))})
    builder.Concatenate(*test::MakeBody(soup));
  builder.SetTolerance(0.03f);  // the sides of 71 and fewer lie up to 0.012 inside the circle
  zul::SharedPtr<QORPolyBody> body;
  ASSERT_GE(builder.BuildPolyBody(body), 0);
  // Each rim is one closed edge with a single vertex, although the tube and its disc had different
  // corners there.
  ExpectSolid(body, 3, 2, 2);
  // The round volume is 5 * 100 * pi, about 1571. Even a prism on the 64-sided disc has only about
  // 2.5 less.
  EXPECT_NEAR(test::Volume(test::ToSoup(*body)), 500 * std::numbers::pi, 5);
}

// A label goes once around a tube. Its lids have other corners, which are put into the tube's rims after its
// seam was closed.
TEST(WithHealing, ALabelStaysWhole) {
  constexpr int NbSides = 90;
  const auto tube = test::MakeMesh({});
  tube->AddVertexTextureCoordLayer();
  // There are 91 columns for 90 sides. The last lies exactly on the first because of i % NbSides,
  // but has texture coordinate 90 instead of 0, so the seam needs vertices of its own on each
  // side.
  for (int i = 0, low, high, number; i <= NbSides; ++i) {
    const double angle = 2 * std::numbers::pi * (i % NbSides) / NbSides;
    tube->AddVertex({10 * std::cos(angle), 10 * std::sin(angle), 0}, low);
    tube->AddVertex({10 * std::cos(angle), 10 * std::sin(angle), 5}, high);
    tube->GetVertexTextureCoordLayer()->Set(low, QORMathPoint2D(i, 0));
    tube->GetVertexTextureCoordLayer()->Set(high, QORMathPoint2D(i, 1));
    if (i == 0) continue;
    // Vertices are added in pairs, low then high, so the column before is found at low - 2 and
    // high - 2.
    tube->AddTriangle(low - 2, low, high, number);
    tube->AddTriangle(low - 2, high, high - 2, number);
  }
  const auto open = QORPolyBody::NewNative();
  open->MakeFace(tube.get());
  QORPolyBodyWithHealingBuilder builder;
  builder.Concatenate(*open);
  for (const Soup& lid : {Star(Circle(64, 0, true)), Star(Circle(71, 5, false))})
    builder.Concatenate(*test::MakeBody(lid));
  builder.SetTolerance(0.03f);
  zul::SharedPtr<QORPolyBody> body;
  ASSERT_EQ(builder.BuildPolyBody(body), 0);
  // Besides the two rims there is the seam as a third edge, and it meets each rim in one of the
  // two vertices.
  ExpectSolid(body, 3, 3, 2);

  const QORIPolyMesh& label = *body->GetFace(1)->GetMesh();
  double area = 0;
  for (const int triangle : QORIPolyMeshTriangleIterator(label)) {
    int corners[3];
    QORMathPoint2D a, b, c;
    label.GetTriangle(triangle, corners);
    label.GetVertexTextureCoordLayer()->Get(corners[0], a);
    label.GetVertexTextureCoordLayer()->Get(corners[1], b);
    label.GetVertexTextureCoordLayer()->Get(corners[2], c);
    // Twice the signed area of the triangle on the label; a negative value would mean that its
    // texture is turned over.
    const double twice = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
    EXPECT_GT(twice, 0);  // not mirrored
    area += twice / 2;
  }
  // The label is 90 wide and 1 high. Corners put into the rims must split its triangles without
  // losing any of this area.
  EXPECT_NEAR(area, NbSides, 1e-9);
}

// Whatever the tolerance is to the size of the triangles, the outcome is a body whose cells hang together.
TEST(WithHealing, AnyTolerance) {
  test::Random random(7);
  for (int round = 0; round < test::Cases(500); ++round) {
    const Soup soup = test::RandomPolyhedron(random, 4);
    QORPolyBodyWithHealingBuilder builder;
    // The exponent runs evenly from -4 to 0.5, so tolerances reach from 0.0001 to about 3.2, from
    // far below the shifts of the points to far above them.
    builder.SetTolerance(static_cast<float>(std::pow(10, test::Uniform(random, -4, 0.5))));
    std::vector<Soup> parts(test::UniformInt(random, 1, 6), Soup{soup.points, {}});
    for (const auto& triangle : soup.triangles)
      parts[test::UniformInt(random, 0, static_cast<int>(parts.size()) - 1)].triangles.push_back(triangle);
    for (Soup& part : parts) {
      // Every part has its own copy of all points, and each copy is shifted by itself, so a common
      // corner lies at slightly different places in different parts.
      for (QORMathPoint& p : part.points) p += QORMathVector(test::Uniform(random, 0, 0.02), 0, 0);
      builder.Concatenate(*test::MakeBody(part));
    }
    zul::SharedPtr<QORPolyBody> body;
    ASSERT_GE(builder.BuildPolyBody(body), 0);
    EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), 0);
  }
}

// Thousands of single triangles, each within reach of all others: refused before memory runs out.
TEST(WithHealing, SenselessTolerance) {
  QORPolyBodyWithHealingBuilder builder;
  EXPECT_EQ(builder.SetTolerance(-1), E_INVALIDARG);
  test::Random random(8);
  Soup dust;
  for (int i = 0; i < 9000; ++i) {
    dust.points.push_back({test::Uniform(random, 0, 1), test::Uniform(random, 0, 1), static_cast<double>(i)});
    if (i % 3 == 2) dust.triangles.push_back({i - 2, i - 1, i});
  }
  ASSERT_EQ(builder.Concatenate(*test::MakeBody(dust)), 0);
  // The model is about 9000 long, so 9000 points would form some 40 million pairs within reach.
  // The value itself is accepted here, and the refusal comes from the build.
  builder.SetTolerance(1e6f);
  zul::SharedPtr<QORPolyBody> body;
  EXPECT_EQ(builder.BuildPolyBody(body), E_INVALIDARG);
  EXPECT_FALSE(body);
}

// Faces of different makers have their common corners alike up to the last digits only.
TEST(WithHealing, CornersThatDifferInTheLastDigits) {
  QORPolyBodyWithHealingBuilder builder;
  zul::SharedPtr<QORPolyBody> body;
  EXPECT_EQ(builder.BuildPolyBody(body), E_FAIL);  // nothing yet
  // No tolerance is set in this test; a difference of 1e-12 has to be bridged all the same.
  const double x = 1 + 1e-12;
  builder.Concatenate(*WithEdges({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {0, 1, 2, 3}));
  builder.Concatenate(*WithEdges({{x, 0, 0}, {2, 0, 0}, {2, 1, 0}, {x, 1, 0}}, {0, 1, 2, 3}));
  for (const bool clones : {false, true}) {
    builder.SetCloneMode(clones);
    ASSERT_EQ(builder.BuildPolyBody(body), 0);
    // Normally each square keeps one edge for its outer border, and the common side is the third.
    // Clone mode keeps the input's edges: 4 + 4 less the common one is 7, and 4 + 4 less two
    // common corners is 6.
    EXPECT_EQ(body->GetNbEdges(), clones ? 7 : 3);
    EXPECT_EQ(body->GetNbVertices(), clones ? 6 : 2);
  }
}

// Two walls, 1024 high, with a gap between them and a normal of their own.
TEST(WithHealing, TolerancesOfTheModes) {
  for (const double gap : {0.9, 1.1}) {
    QORPolyBodyWithHealingBuilder builder;
    // The first wall ends at x = 50 and the second begins at 50 + gap.
    for (const double x : {0.0, 50 + gap}) {
      const auto wall =
          test::MakeMesh(Star({{x, 0, 0}, {x + 50, 0, 0}, {x + 50, 0, 1024}, {x, 0, 1024}}), true);
      // The x of the normal is the wall's own position, which tells later from which wall a vertex
      // came. The 5 vertices are four corners and the middle.
      for (int vertex = 1; vertex <= 5; ++vertex) wall->GetVertexNormalLayer()->Set(vertex, {x, -1, 0});
      const auto input = QORPolyBody::NewNative();
      input->MakeFace(wall.get());
      ASSERT_EQ(builder.Concatenate(*input), 0);
    }
    builder.SetTolerance(2);
    zul::SharedPtr<QORPolyBody> body;
    builder.SetCloneMode(true);
    ASSERT_EQ(builder.BuildPolyBody(body), 0);
    // Clone mode leaves both gaps open, though the tolerance of 2 is greater than either, and each
    // wall has one closed border.
    EXPECT_EQ(body->GetNbEdges(), 2);
    builder.SetAutoMode(true);
    ASSERT_EQ(builder.BuildPolyBody(body), 0);
    // Auto mode closes the gap of 0.9 but not that of 1.1, so the tolerance of 2 is not what
    // decides here either. A closed gap gives a common edge and one outer edge per wall.
    EXPECT_EQ(body->GetNbEdges(), gap < 1 ? 3 : 2);
    for (int vertex = 1; vertex <= 5; ++vertex) {
      QORMathVector normal;
      body->GetFace(2)->GetMesh()->GetVertexNormalLayer()->Get(vertex, normal);
      // Sewing may move the corners of the second wall but must not mix its normals with those of
      // the first.
      EXPECT_EQ(normal.x, 50 + gap);
    }
  }
}

// A curve along sides of triangles cuts a face if it runs across, and is found again in any case.
TEST(WithHealing, CurvesOnAFace) {
  const std::vector<QORMathPoint> outline{{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}};
  const auto face = WithEdges(outline, {0});
  for (const bool isAcross : {false, true}) {
    const auto wire = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    // Two points lead from the corner to the middle of the face, where the curve ends; a third
    // carries it on to the opposite corner.
    for (int i = 0; i < 2 + isAcross; ++i) wire->AppendVertex({1.0 * i, 1.0 * i, -5});
    const auto curves = QORPolyBody::NewNative();
    curves->MakeEdge(wire.get());
    // Lifts the curve from z = -5 into the plane of the face.
    const QORMathTransformation up(QORMathVector(0, 0, 5));
    QORPolyBodyWithHealingBuilder builder;
    builder.Concatenate(*face, nullptr, true);
    builder.Concatenate(*curves, &up);
    zul::SharedPtr<QORPolyBody> body;
    QORMapOfPtrToPtr origins;
    ASSERT_EQ(builder.BuildPolyBody(body, &origins), 0);
    EXPECT_EQ(body->GetNbFaces(), 1 + isAcross);
    // The curve that ends inside adds one edge to the closed border. The one across also splits
    // that border at the far corner, which makes three.
    EXPECT_EQ(body->GetNbEdges(), 2 + isAcross);
    // Just the faces are in the map here, and both halves of a cut face lead back to the same
    // input face.
    EXPECT_EQ(origins.Size(), 1u + isAcross);
    for (const QORPolyFace* const made : body->GetFaces()) EXPECT_EQ(*origins.Find(made), face->GetFace(1));
    // An edge with a face in its first use is no free curve, so the wire was really put into the
    // mesh.
    for (const QORPolyEdge* const edge : body->GetEdges()) EXPECT_TRUE(edge->GetUses()[0].face);
  }
}

// Clone mode keeps edges apart that would run on, wherever the input had a vertex; free curves stay.
TEST(WithHealing, CloneModeFollowsTheInput) {
  const Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const auto input = test::MakeBody(box, test::SidesOfBox(box), true);
  const auto wire = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const QORMathPoint& p : {QORMathPoint(0, 0, 0), QORMathPoint(-1, 0, 0), QORMathPoint(-1, -1, 0)})
    wire->AppendVertex(p);
  const auto curves = QORPolyBody::NewNative();
  curves->MakeEdge(wire.get());

  QORPolyBodyWithHealingBuilder builder;
  // Mirroring turns triangles inside out. The positive volume below holds only if the builder
  // turns them back.
  const QORMathTransformation mirror = QORMathTransformation::Mirror(QORMathPlane({0, 0, 0}, {0, 0, 1}));
  ASSERT_EQ(builder.Concatenate(*input, &mirror, true), 0);
  ASSERT_EQ(builder.Concatenate(*curves, &mirror, true), 0);
  builder.SetCloneMode(true);
  zul::SharedPtr<QORPolyBody> body;
  QORMapOfPtrToPtr origins;
  ASSERT_EQ(builder.BuildPolyBody(body, &origins), 0);
  // The box has 12 edges and 8 corners. The wire starts at a corner of it and adds one edge and
  // one vertex, as its bend is not a vertex.
  ExpectSolid(body, 6, 13, 9);
  EXPECT_NEAR(test::Volume(test::ToSoup(*body)), 1, 1e-12);
  std::set<const void*> found;
  for (const QORPolyEdge* const edge : body->GetEdges()) found.insert(*origins.Find(edge));
  // 13 different origins for 13 edges: no input edge was cut in two or lost.
  EXPECT_EQ(found.size(), 13u);
  EXPECT_TRUE(found.count(curves->GetEdge(1)));

  builder.CreateOnFace(true);
  ASSERT_EQ(builder.BuildPolyBody(body), 0);
  EXPECT_EQ(body->GetNbFaces(), 1);
  // All six sides are in one face, but each keeps its own four corners. The body is therefore
  // closed by position only, which is why the geometric check is used.
  EXPECT_EQ(body->GetFace(1)->GetMesh()->GetNbVertices(), 24);
  EXPECT_EQ(QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body), 0);
  // This call also joins the equal corners within the face, so 8 vertices remain of the 24.
  ASSERT_EQ(builder.BuildMonoFacePolyBody(body), 0);
  EXPECT_EQ(body->GetFace(1)->GetMesh()->GetNbVertices(), 8);
}

}  // namespace
