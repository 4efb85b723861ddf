#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <map>
#include <numbers>
#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyGeometryLayer.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyWithHealingBuilder.h"
#include "Signature.h"

namespace {

using test::Soup;
constexpr double Pi = std::numbers::pi;

/// A mesh with normals, in which points are doubled where `normalAt(triangle, corner)` differs. In whatever
/// order when there is a `random`.
zul::SharedPtr<QORPolyMeshImpl> WithNormals(const Soup& soup,
                                            const std::function<QORMathVector(int, int)>& normalAt,
                                            test::Random* random = nullptr) {
  std::vector<QORMathVector> normals;
  std::map<std::array<double, 6>, int> vertices;
  Soup split;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    auto& triangle = split.triangles.emplace_back();
    for (int i = 0; i < 3; ++i) {
      const QORMathPoint& p = soup.Corner(t, i);
      const QORMathVector n = normalAt(static_cast<int>(t), i);
      const auto [place, isNew] =
          vertices.try_emplace({p.x, p.y, p.z, n.x, n.y, n.z}, static_cast<int>(vertices.size()));
      if (isNew) split.points.push_back(p), normals.push_back(n);
      triangle[i] = place->second;
    }
  }
  if (random) {
    std::vector<int> order(split.points.size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = static_cast<int>(i);
    std::shuffle(order.begin(), order.end(), *random);
    const Soup before = split;
    const std::vector<QORMathVector> normalsBefore = normals;
    for (std::size_t i = 0; i < order.size(); ++i)
      split.points[order[i]] = before.points[i], normals[order[i]] = normalsBefore[i];
    std::shuffle(split.triangles.begin(), split.triangles.end(), *random);
    for (auto& triangle : split.triangles) {
      for (int& corner : triangle) corner = order[corner];
      std::rotate(triangle.begin(), triangle.begin() + test::UniformInt(*random, 0, 2), triangle.end());
    }
  }
  const auto mesh = test::MakeMesh(split, true);
  for (std::size_t i = 0; i < normals.size(); ++i)
    mesh->GetVertexNormalLayer()->Set(static_cast<int>(i) + 1, normals[i]);
  return mesh;
}

QORMathVector FacetNormal(const Soup& soup, int t) {
  return ((soup.Corner(t, 1) - soup.Corner(t, 0)) ^ (soup.Corner(t, 2) - soup.Corner(t, 0))).Normalized();
}

zul::SharedPtr<QORPolyBody> Build(int mode, const QORIPolyMesh& mesh, HRESULT expected = S_OK,
                                  QORPolyBodyGeometryLayer* forms = nullptr) {
  zul::SharedPtr<QORPolyBody> body;
  EXPECT_EQ(QORPolyBodyFromMeshBuilder(mode).Run(mesh, body, forms), expected);
  return body;
}

/// Cells as expected, the input's shape, and nothing wrong with how the cells hang together.
void ExpectSolid(const zul::SharedPtr<QORPolyBody>& body, const Soup& input, int nbFaces, int nbEdges,
                 int nbVertices) {
  ASSERT_TRUE(body);
  EXPECT_EQ(body->GetNbFaces(), nbFaces);
  EXPECT_EQ(body->GetNbEdges(), nbEdges);
  EXPECT_EQ(body->GetNbVertices(), nbVertices);
  EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), 0);
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), 0);
  const Soup result = test::ToSoup(*body);
  EXPECT_EQ(result.triangles.size(), input.triangles.size());
  EXPECT_NEAR(test::Volume(result), test::Volume(input), 1e-12 * std::abs(test::Volume(input)));
  EXPECT_NEAR(test::Area(result), test::Area(input), 1e-12 * test::Area(input));
}

struct Shape {
  const char* name;
  Soup soup;
  std::function<QORMathVector(int, int)> normalAt;
  int nbFaces, nbEdges, nbVertices;
};

/// A box, a cylinder whose wall is smooth, and a ball.
std::vector<Shape> Shapes() {
  const Soup box = test::Box({-1, 2, 3}, {4, 4, 5});
  const Soup round = test::Prism(test::RegularPolygon(48, 10), 0, 7);
  const Soup ball = test::Sphere({5, 5, 5}, 3, 8);
  const auto onWall = [round](int t, int i) {
    const QORMathVector normal = FacetNormal(round, t);
    const QORMathPoint& p = round.Corner(t, i);
    return std::abs(normal.z) > 0.5 ? normal : QORMathVector(p.x, p.y, 0).Normalized();
  };
  return {
      {"box", box, [box](int t, int) { return FacetNormal(box, t); }, 6, 12, 8},
      {"cylinder", round, onWall, 3, 2, 2},
      {"ball", ball,
       [ball](int t, int i) { return (ball.Corner(t, i) - QORMathPoint(5, 5, 5)).Normalized(); }, 1, 0, 0}};
}

TEST(FromMesh, FacesEndWhereNormalsJump) {
  test::Random random(1);
  for (const Shape& shape : Shapes()) {
    SCOPED_TRACE(shape.name);
    const auto body = Build(0, *WithNormals(shape.soup, shape.normalAt));
    ExpectSolid(body, shape.soup, shape.nbFaces, shape.nbEdges, shape.nbVertices);
    for (int i = 0; i < 5; ++i)
      EXPECT_EQ(SignatureOf(*Build(0, *WithNormals(shape.soup, shape.normalAt, &random))),
                SignatureOf(*body));
    // Without normals, doubled vertices tell as much; without these there is nothing to tell.
    const Soup loose = test::Shuffled(test::Exploded(shape.soup), random);
    EXPECT_EQ(SignatureOf(*Build(0, *test::MakeMesh(loose))), SignatureOf(*body));
    EXPECT_EQ(Build(0, *test::MakeMesh(shape.soup))->GetNbFaces(), 1);
  }
}

/// Where solids merely touch no face ends, so nothing but a vertex holds them together there.
TEST(FromMesh, FacesThatTouchShareAVertex) {
  const Soup ball = test::UVSphere({10, 0, 8}, 1, 24, 12);
  const Soup below = test::UVSphere({10, 0, 6}, 1, 24, 12);
  const Soup cylinder = test::Prism(test::RegularPolygon(48, 10), 0, 7);  // its rim runs through (10, 0, 7)
  const auto weld = [](const Soup& a, const Soup& b) { return test::Welded(test::Together({a, b})); };
  const Soup balls = weld(ball, below), onRim = weld(ball, cylinder);
  ExpectSolid(Build(1, *test::MakeMesh(balls)), balls, 2, 0, 1);
  ExpectSolid(Build(1, *test::MakeMesh(onRim)), onRim, 4, 2, 2);
}

/// A profile of (radius, height) turned about the z axis, from the axis back to the axis, in ascending height
/// on the outside.
Soup Lathe(const std::vector<QORMathPoint2D>& profile, int n) {
  Soup soup;
  std::vector<std::vector<int>> rings;
  for (const QORMathPoint2D& p : profile) {
    auto& ring = rings.emplace_back();
    for (int i = 0; i < n; ++i) {
      if (p.x > 0 || i == 0)
        soup.points.emplace_back(p.x * std::cos(2 * Pi * i / n), p.x * std::sin(2 * Pi * i / n), p.y);
      ring.push_back(static_cast<int>(soup.points.size()) - 1);
    }
  }
  for (std::size_t k = 1; k < rings.size(); ++k)
    for (int i = 0; i < n; ++i) {
      const int a = rings[k - 1][i], b = rings[k - 1][(i + 1) % n], c = rings[k][(i + 1) % n],
                d = rings[k][i];
      if (a != b) soup.triangles.push_back({a, b, c});
      if (c != d) soup.triangles.push_back({a, c, d});
    }
  return soup;
}

/// A ball cut apart along the coordinate planes, its eighths moved away from each other and joined again by
/// strips and flat sides: a box with round edges.
Soup RoundBox(double radius, int n, const QORMathVector& half) {
  const Soup ball = test::Sphere({}, radius, n);
  Soup soup;
  std::map<std::pair<int, int>, int> copies;  // by point and eighth
  const auto copyOf = [&](int point, int eighth) {
    const auto [place, isNew] = copies.try_emplace({point, eighth}, static_cast<int>(soup.points.size()));
    if (isNew)
      soup.points.push_back(ball.points[point] + QORMathVector(eighth & 1 ? half.x : -half.x,
                                                               eighth & 2 ? half.y : -half.y,
                                                               eighth & 4 ? half.z : -half.z));
    return place->second;
  };
  const auto isZero = [](double x) { return std::abs(x) < 1e-9; };
  std::map<std::pair<int, int>, std::array<int, 2>>
      seams;  // sides on a coordinate plane, as the first eighth has them
  for (const auto& triangle : ball.triangles) {
    const QORMathPoint middle =
        ball.points[triangle[0]] + ball.points[triangle[1]] + ball.points[triangle[2]];
    const int eighth = (middle.x > 0) + 2 * (middle.y > 0) + 4 * (middle.z > 0);
    soup.triangles.push_back(
        {copyOf(triangle[0], eighth), copyOf(triangle[1], eighth), copyOf(triangle[2], eighth)});
    for (int i = 0; i < 3; ++i) {
      const int a = triangle[i], b = triangle[(i + 1) % 3];
      const QORMathPoint &p = ball.points[a], &q = ball.points[b];
      if (!(isZero(p.x) && isZero(q.x)) && !(isZero(p.y) && isZero(q.y)) && !(isZero(p.z) && isZero(q.z)))
        continue;
      const std::array<int, 2> side{copyOf(a, eighth), copyOf(b, eighth)};
      const auto [other, isFirst] = seams.try_emplace(std::minmax(a, b), side);
      if (isFirst) continue;
      soup.triangles.push_back({side[1], side[0], other->second[1]});
      soup.triangles.push_back({side[1], other->second[1], other->second[0]});
    }
  }
  for (int axis = 0; axis < 3; ++axis)
    for (const int above : {0, 1})
      for (std::size_t point = 0; point < ball.points.size(); ++point) {
        if (std::abs(ball.points[point][axis] - (above ? radius : -radius)) > 1e-9) continue;
        const int u = 1 << (axis + 1) % 3, v = 1 << (axis + 2) % 3, base = above << axis;
        int corners[4] = {copyOf(static_cast<int>(point), base), copyOf(static_cast<int>(point), base + u),
                          copyOf(static_cast<int>(point), base + u + v),
                          copyOf(static_cast<int>(point), base + v)};
        if (!above) std::swap(corners[1], corners[3]);
        soup.triangles.push_back({corners[0], corners[1], corners[2]});
        soup.triangles.push_back({corners[0], corners[2], corners[3]});
      }
  return soup;
}

/// Kind and size of each face's form, the size rounded to 1/100.
std::multiset<std::pair<int, int>> FormsOf(const QORPolyBody& body, const QORPolyBodyGeometryLayer& forms) {
  std::multiset<std::pair<int, int>> found;
  for (const QORPolyFace* const face : body.GetFaces()) {
    QORPolyGeometricForm form;
    EXPECT_EQ(forms.GetGeometricForm(face, form), 0);
    const double size = form.kind == QORPolyGeometricForm::Cone    ? form.second
                        : form.kind == QORPolyGeometricForm::Plane ? 0
                                                                   : form.radius;
    found.emplace(form.kind, static_cast<int>(std::lround(100 * size)));
  }
  return found;
}

TEST(FromMesh, RecognisesForms) {
  using Form = QORPolyGeometricForm;
  struct Case {
    const char* name;
    Soup soup;
    std::multiset<std::pair<int, int>> forms;
    int nbEdges;
  };
  // Cylinder, cone, cylinder and a dome that goes on smoothly.
  std::vector<QORMathPoint2D> turned{{0, 0}, {10, 0}, {10, 5}, {6, 9}, {6, 12}};
  for (int i = 1; i <= 9; ++i)
    turned.emplace_back(i == 9 ? 0 : 6 * std::cos(Pi * i / 18), 12 + 6 * std::sin(Pi * i / 18));
  // Two half circles joined by straight lines.
  std::vector<QORMathPoint2D> slot;
  for (int half = 0; half < 2; ++half)
    for (int i = 0; i <= 12; ++i) {
      const double angle = Pi * (half - 0.5 + i / 12.0);
      slot.emplace_back((half ? -8 : 8) + 3 * std::cos(angle), 3 * std::sin(angle));
    }
  // A wall whose points lie anywhere on it.
  test::Random random(3);
  Soup uneven = Lathe({{0, 0}, {10, 0}, {10, 3}, {10, 6}, {10, 9}, {10, 12}, {0, 12}}, 30);
  for (QORMathPoint& p : uneven.points)
    if (p.z > 0 && p.z < 12) {
      const double angle = std::atan2(p.y, p.x) + test::Uniform(random, -0.08, 0.08);
      p = {10 * std::cos(angle), 10 * std::sin(angle), p.z + test::Uniform(random, -1, 1)};
    }
  Case roundBox{"round box", RoundBox(2, 6, {10, 7, 4}), {}, 48};
  for (int i = 0; i < 26; ++i)
    roundBox.forms.emplace(i < 6 ? Form::Plane : i < 18 ? Form::Cylinder : Form::Sphere, i < 6 ? 0 : 200);
  ASSERT_TRUE(test::IsManifold(roundBox.soup));
  const std::vector<Case> cases{
      roundBox,
      {"uneven", uneven, {{Form::Plane, 0}, {Form::Plane, 0}, {Form::Cylinder, 1000}}, 2},
      {"turned",
       Lathe(turned, 36),
       {{Form::Plane, 0},
        {Form::Cylinder, 1000},
        {Form::Cone, 79},
        {Form::Cylinder, 600},
        {Form::Sphere, 600}},
       4},
      {"slot",
       test::Prism(slot, 0, 4),
       {{Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Cylinder, 300},
        {Form::Cylinder, 300}},
       12},
      {"pointed", Lathe({{0, 0}, {10, 0}, {0, 10}}, 48), {{Form::Plane, 0}, {Form::Cone, 79}}, 1},
      // The two rims of the chamfer also lie on a sphere.
      {"chamfer",
       Lathe({{0, 0}, {10, 0}, {10, 18}, {9, 20}, {0, 20}}, 24),
       {{Form::Plane, 0}, {Form::Plane, 0}, {Form::Cylinder, 1000}, {Form::Cone, 46}},
       3},
      {"ring", test::Torus({}, 20, 5, 40, 24), {{Form::Other, 0}}, 0},
      // Two parallel sides with a shallow slope between them.
      {"step",
       test::Prism({{0, 0}, {24, 0}, {24, 9}, {14, 9}, {10, 10}, {0, 10}}, 0, 20),
       {{Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Plane, 0},
        {Form::Plane, 0}},
       18},
  };
  for (const Case& shape : cases)
    for (int i = 0; i < test::Cases(40); ++i) {
      SCOPED_TRACE(std::string(shape.name) + " " + std::to_string(i));
      Soup soup = test::Shuffled(test::Moved(shape.soup, test::RandomMotion(random)), random);
      for (QORMathPoint& p : soup.points)  // as files have them: all digits, single precision, three decimals
        for (int axis = 0; axis < 3; ++axis)
          p[axis] = i % 3 == 0   ? p[axis]
                    : i % 3 == 1 ? static_cast<float>(p[axis])
                                 : std::round(p[axis] * 1e3) / 1e3;
      QORPolyBodyGeometryLayer forms;
      const auto body = Build(1, *test::MakeMesh(soup), 0, &forms);
      EXPECT_EQ(FormsOf(*body, forms), shape.forms);
      ExpectSolid(body, soup, static_cast<int>(shape.forms.size()), shape.nbEdges, body->GetNbVertices());
      // In another place and unit nothing tells any more to which digits a file was rounded.
      const Soup elsewhere = test::Moved(
          soup, QORMathTransformation::Scaling(i % 2 ? 1e-3 : 1 / 25.4) * test::RandomMotion(random));
      EXPECT_EQ(Build(1, *test::MakeMesh(elsewhere))->GetNbFaces(), body->GetNbFaces());
      if (HasFailure()) return;
    }
}

/// Sides stay flat whatever lies beside them, and rounding hides no cylinder, in whatever place it happened.
TEST(FromMesh, FlatIsFlatAndRoundIsRound) {
  // The corners of the upper side lie on a circle with those of the narrow ones beside it.
  std::vector<QORMathPoint2D> facets{{-13, 0}, {13, 0}};
  for (const double degrees : {27, 24, 20, -20, -24, -27})
    facets.emplace_back(20 * std::sin(degrees * Pi / 180), 20 * std::cos(degrees * Pi / 180));
  std::vector<QORMathPoint2D> oval{{-14, 0}, {14, 0}};  // a flat side that runs on into two oval edges
  std::vector<QORMathPoint2D> slot;
  for (int half = 0; half < 2; ++half)
    for (int i = 0; i <= 12; ++i) {
      const double angle = Pi / 24 * i + Pi / 2 * half;
      oval.emplace_back((half ? -10 : 10) + 4 * std::cos(angle), 6 + 2 * std::sin(angle));
      slot.emplace_back((half ? -8 : 8) + 3 * std::cos(2 * angle - Pi / 2), 3 * std::sin(2 * angle - Pi / 2));
    }
  // A long board that was drawn in whole millimetres, with a bevel of one.
  const std::vector<QORMathPoint2D> board{{0, 0}, {2000, 0}, {2000, 17}, {1996, 18}, {4, 18}, {0, 17}};
  // Some points are off by a fifth of a micrometre, and the others are not.
  test::Random random(8);
  Soup uneven = test::Together({test::Prism(slot, 0, 4), test::Prism(test::RegularPolygon(48, 2), 5, 60)});
  for (QORMathPoint& p : uneven.points)
    if (p.z == 4)
      p = p + QORMathVector(test::Uniform(random, -2e-4, 2e-4), test::Uniform(random, -2e-4, 2e-4), 0);
  struct Case {
    const char* name;
    Soup soup;
    int nbPlanes, nbCylinders, nbFree;
  };
  for (const Case& shape :
       {Case{"facets", test::Prism(facets, 0, 8), 10, 0, 0},
        Case{"oval edges", test::Prism(oval, 0, 8), 6, 0, 2}, Case{"uneven", uneven, 6, 3, 0},
        Case{"board", test::Prism(board, 0, 600), 8, 0, 0}})
    for (int i = 0; i < test::Cases(40); ++i) {
      SCOPED_TRACE(std::string(shape.name) + " " + std::to_string(i));
      Soup soup = shape.soup;
      if (i % 2)
        for (QORMathPoint& p : soup.points)
          for (int axis = 0; axis < 3; ++axis) p[axis] = std::round(p[axis] * 1e3) / 1e3;
      if (i > 1) soup = test::Moved(soup, test::RandomMotion(random));
      QORPolyBodyGeometryLayer layer;
      const auto body = Build(1, *test::MakeMesh(soup), 0, &layer);
      const auto forms = FormsOf(*body, layer);
      const auto count = [&](int kind) {
        return std::ranges::count(forms, kind, &std::pair<int, int>::first);
      };
      EXPECT_EQ(count(QORPolyGeometricForm::Plane), shape.nbPlanes);
      EXPECT_EQ(count(QORPolyGeometricForm::Cylinder), shape.nbCylinders);
      EXPECT_EQ(count(QORPolyGeometricForm::Other), shape.nbFree);
    }
}

/// Six digits are few for a part that reaches beyond 100, and so are floats far from the origin.
TEST(FromMesh, RecognisesFormsInCoarseFiles) {
  const Soup box = RoundBox(8, 6, {40, 28, 16});
  test::Random random(5);
  for (int i = 0; i < test::Cases(10); ++i) {
    const Soup turned = test::Moved(box, test::RandomMotion(random));
    Soup digits = turned, floats = turned;
    for (std::size_t point = 0; point < turned.points.size(); ++point)
      for (int axis = 0; axis < 3; ++axis) {
        const double x = turned.points[point][axis] + 90;
        char text[32];
        std::snprintf(text, sizeof text, "%.6g", x);
        digits.points[point][axis] = std::strtod(text, nullptr);
        floats.points[point][axis] = static_cast<float>(x + 4000);
      }
    EXPECT_EQ(Build(1, *test::MakeMesh(digits))->GetNbFaces(), 26) << i;
    EXPECT_EQ(Build(1, *test::MakeMesh(floats))->GetNbFaces(), 26) << i;
  }
}

/// In a file with two decimals flat sides stay flat while fine bores become uneven, also if it is turned
/// later.
TEST(FromMesh, RecognisesBoresInHundredths) {
  Soup plate = test::Box({0, 0, 0}, {60, 40, 5});
  for (const double radius : {1.5, 3.0, 5.0}) {
    const Soup pin = test::Prism(test::RegularPolygon(60, radius), 10, 14);
    plate = test::Together({plate, test::Moved(pin, QORMathTransformation(QORMathVector(6 * radius, 7, 0)))});
  }
  for (QORMathPoint& p : plate.points)
    for (int axis = 0; axis < 3; ++axis) p[axis] = std::round(p[axis] * 100) / 100;
  test::Random random(11);
  for (int i = 0; i < test::Cases(20); ++i) {
    if (i > 0) plate = test::Moved(plate, test::RandomMotion(random));
    QORPolyBodyGeometryLayer layer;
    const auto forms = FormsOf(*Build(1, *test::MakeMesh(plate), 0, &layer), layer);
    EXPECT_EQ(std::ranges::count(forms, QORPolyGeometricForm::Cylinder, &std::pair<int, int>::first), 3) << i;
    EXPECT_EQ(forms.size(), 15) << i;
  }
}

// Neither thin triangles nor the distance from the origin hide a form, and bands of a free form are none.
TEST(FromMesh, FineThinAndFarModels) {
  Soup egg = test::UVSphere({}, 10, 128, 64);
  for (QORMathPoint& p : egg.points) p.z *= 1.7;
  Soup scan = test::Sphere({}, 100, 32);
  for (QORMathPoint& p : scan.points) p = p * (1 + 0.05 * std::sin(p.x / 23) * std::cos(p.y / 27 + p.z / 31));
  std::vector<QORMathPoint2D> rounded{{0, 0}};  // a drum with rounded rims
  for (int i = 0; i < 34; ++i) {
    const double angle = Pi / 32 * (i - 16 - i / 17);
    rounded.emplace_back(8 + 2 * std::cos(angle), 2 + 2 * std::sin(angle) + 10 * (i / 17));
  }
  rounded.emplace_back(0, 14);
  std::vector<QORMathPoint2D> plate;  // its corners are not quite round
  for (int i = 0; i < 36; ++i) {
    const double angle = Pi / 16 * (i - i / 9), radius = 2 + 6e-4 * std::pow(std::sin(2 * angle), 2);
    plate.emplace_back((i / 9 % 3 ? -50 : 50) + radius * std::cos(angle),
                       (i / 18 ? -30 : 30) + radius * std::sin(angle));
  }
  struct Case {
    const char* name;
    Soup soup;
    int nbFaces, nbFree;
  };
  test::Random random(9);
  for (const Case& shape :
       {Case{"sheet metal", test::Box({0, 0, 0}, {1000, 1000, 0.5}), 6, 0},
        Case{"fine cylinder", Lathe({{0, 0}, {10, 0}, {10, 20}, {0, 20}}, 5000), 3, 0},
        Case{"fine round box", RoundBox(2, 64, {10, 7, 4}), 26, 0}, Case{"drum", Lathe(rounded, 64), 5, 2},
        Case{"plate", test::Prism(plate, 0, 3), 10, 0}, Case{"egg", egg, 1, 1}, Case{"scan", scan, 1, 1}})
    for (int i = 0; i <= test::Cases(60); ++i) {
      SCOPED_TRACE(std::string(shape.name) + " " + std::to_string(i));
      const QORMathTransformation away =
          QORMathTransformation(QORMathVector(1e5, -3e4, 0)) * test::RandomMotion(random);
      QORPolyBodyGeometryLayer layer;
      const auto body =
          Build(1, *test::MakeMesh(i > 0 ? test::Moved(shape.soup, away) : shape.soup), 0, &layer);
      EXPECT_EQ(body->GetNbFaces(), shape.nbFaces);
      EXPECT_EQ(
          std::ranges::count(FormsOf(*body, layer), std::pair<int, int>(QORPolyGeometricForm::Other, 0)),
          shape.nbFree);
    }
}

/// A thick ring as a remesher leaves it: no point lies exactly on its form, and on one side of the upper rim
/// two rows of triangles go round the crease, so that no side there is sharp.
Soup RemeshedRing(test::Random& random) {
  constexpr int NbSpokes = 60, NbSteps = 7;
  std::vector<QORMathPoint2D> profile, roundProfile;
  const QORMathPoint2D corners[] = {{4, 0}, {10, 0}, {10, 10}, {4, 10}, {4, 0}};
  for (int side = 0; side < 4; ++side)
    for (int step = 0; step < NbSteps; ++step)
      profile.push_back(corners[side] + (corners[side + 1] - corners[side]) * (step / double(NbSteps)));
  profile.push_back(corners[4]);
  Soup ring = Lathe(profile, NbSpokes);
  const int rim = 2 * NbSteps;
  const QORMathPoint2D below = profile[rim - 1];
  for (int spoke = 0; spoke < 4; ++spoke)
    for (int row = 0; row < 2; ++row) {  // up to there the surface turns by 30 degrees each time
      const QORMathPoint2D place =
          below + QORMathVector2D(row == 0 ? -0.5 : -1.366, row == 0 ? 0.866 : 1.366);
      const double angle = 2 * Pi * spoke / NbSpokes;
      ring.points[(rim + row) * NbSpokes + spoke] = {place.x * std::cos(angle), place.x * std::sin(angle),
                                                     place.y};
    }
  for (int i = 0; i < NbSpokes; ++i) ring.points[(ring.points.size() - NbSpokes) + i] = ring.points[i];
  for (std::size_t i = 0; i + NbSpokes < ring.points.size(); ++i)
    for (int axis = 0; axis < 3; ++axis) ring.points[i][axis] += test::Uniform(random, -0.01, 0.01);
  std::copy(ring.points.begin(), ring.points.begin() + NbSpokes, ring.points.end() - NbSpokes);
  return ring;
}

TEST(FromMesh, CreasesEndFacesAndCrumbsMakeNone) {
  test::Random random(6);
  for (int i = 0; i < test::Cases(40); ++i) {
    SCOPED_TRACE(i);
    const auto build = [&](const Soup& soup) {
      return Build(1, *test::MakeMesh(test::Shuffled(test::Moved(soup, test::RandomMotion(random)), random)));
    };
    EXPECT_EQ(build(RemeshedRing(random))->GetNbFaces(), 4);

    // A scan with points that stand out, each in the middle of steep triangles.
    Soup scan = test::Sphere({}, 100, 24);
    for (QORMathPoint& p : scan.points)
      p = p * (1 + 0.05 * std::sin(p.x / 23) * std::cos(p.y / 27 + p.z / 31));
    for (std::size_t point = 7; point < scan.points.size(); point += 97)
      scan.points[point] = scan.points[point] * 1.06;
    EXPECT_EQ(build(scan)->GetNbFaces(), 1);
  }
}

/// Points 3 and 4 are equal in single precision, but a line runs between them.
TEST(FromMesh, JoinsNoPointsAcrossOthers) {
  constexpr double Line = 1 + 2e-8;
  const Soup pyramid{
      {{0, 1, 0}, {Line, 0.5, 0}, {Line, 1.5, 0}, {1, 1, 0}, {1 + 3e-8, 1, 0}, {2, 1, 0}, {1, 1, -1}},
      {{0, 1, 3},
       {0, 3, 2},
       {3, 1, 2},
       {1, 4, 2},
       {1, 5, 4},
       {4, 5, 2},
       {1, 0, 6},
       {5, 1, 6},
       {2, 5, 6},
       {0, 2, 6}}};
  const Soup made = test::ToSoup(*Build(QORPolyBodyFromMeshBuilder::Forms, *test::MakeMesh(pyramid)));
  EXPECT_EQ(made.triangles.size(), pyramid.triangles.size());
  for (int t = 0; t < std::ssize(made.triangles); ++t)
    if (made.Corner(t, 0).z + made.Corner(t, 1).z + made.Corner(t, 2).z == 0) {
      EXPECT_GT(FacetNormal(made, t).z, 0);
    }
}

TEST(FromMesh, FacesFollowForms) {
  test::Random random(2);
  for (const Shape& shape : Shapes()) {
    SCOPED_TRACE(shape.name);
    const auto body = Build(1, *test::MakeMesh(shape.soup));
    ExpectSolid(body, shape.soup, shape.nbFaces, shape.nbEdges, shape.nbVertices);
    for (int i = 0; i < 5; ++i)
      EXPECT_EQ(SignatureOf(*Build(1, *test::MakeMesh(test::Shuffled(test::Exploded(shape.soup), random)))),
                SignatureOf(*body));
  }
}

TEST(FromMesh, EachFaceKeepsItsNormalsAndCoordinates) {
  const Soup box = test::Box({1, 1, 1}, {2, 3, 4});
  const Soup loose = test::Exploded(box);
  const auto mesh =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, true, true));
  mesh->AddVertexTextureCoordLayer();
  const auto pairOf = [](const QORMathPoint& p, const QORMathVector& normal) {
    return QORMathPoint2D(p.x + 10 * p.y + 100 * p.z, normal.x + 2 * normal.y + 3 * normal.z);
  };
  for (int t = 0, corners[3], number; t < 12; ++t) {
    for (int i = 0; i < 3; ++i) {
      mesh->AddVertex(loose.Corner(t, i), corners[i]);
      mesh->GetVertexNormalLayer()->Set(corners[i], FacetNormal(box, t));
      for (const auto& layer : {mesh->GetVertexUVLayer(), mesh->GetVertexTextureCoordLayer()})
        layer->Set(corners[i], pairOf(loose.Corner(t, i), FacetNormal(box, t)));
    }
    mesh->AddTriangle(corners[0], corners[1], corners[2], number);
  }
  for (const int mode : {0, 1}) {
    const auto body = QORPolyBodyFromMeshBuilder(mode).Run(*mesh);
    ExpectSolid(body, box, 6, 12, 8);
    EXPECT_EQ(mesh->GetNbVertices(), 36);
    for (const QORPolyFace* const face : body->GetFaces())
      for (int vertex = 1; vertex <= 4; ++vertex) {
        const QORIPolyMesh& side = *face->GetMesh();
        QORMathPoint position;
        QORMathVector normal;
        QORMathPoint2D uv, texture;
        side.GetVertexPosition(vertex, position);
        side.GetVertexNormalLayer()->Get(vertex, normal);
        side.GetVertexUVLayer()->Get(vertex, uv);
        side.GetVertexTextureCoordLayer()->Get(vertex, texture);
        EXPECT_EQ(normal, FacetNormal(test::ToSoup(side), 0));
        EXPECT_TRUE(uv == pairOf(position, normal) && texture == uv);
      }
  }
}

/// A seam runs down a ball, from pole to pole for the texture and as far as the equator for the normals: the
/// triangles on its right have other values there.
TEST(FromMesh, BothSidesOfASeamKeepTheirValues) {
  const Soup ball = test::Exploded(test::Sphere({}, 1, 8));
  const auto mesh = test::MakeMesh(ball, true);
  mesh->AddVertexTextureCoordLayer();
  const auto getValues = [](const Soup& soup, int t, int i) {
    const QORMathPoint& p = soup.Corner(t, i);
    const bool isRight = soup.Corner(t, 0).y + soup.Corner(t, 1).y + soup.Corner(t, 2).y < 0;
    const bool isOnSeam = isRight && p.y == 0 && p.x > 0;
    return std::pair(QORMathPoint2D(isOnSeam ? 5 : p.y, p.z),
                     isOnSeam && p.z > 0 ? QORMathVector(0, -1, 0) : p.ToVector());
  };
  for (int t = 0; t < std::ssize(ball.triangles); ++t)
    for (int i = 0; i < 3; ++i) {
      const auto [texture, normal] = getValues(ball, t, i);
      mesh->GetVertexTextureCoordLayer()->Set(ball.triangles[t][i] + 1, texture);
      mesh->GetVertexNormalLayer()->Set(ball.triangles[t][i] + 1, normal);
    }
  for (const int mode : {0, 1}) {
    const auto body = Build(mode, *mesh);
    QORPolyBodyWithHealingBuilder builder;
    builder.Concatenate(*body);
    zul::SharedPtr<QORPolyBody> healed;
    ASSERT_EQ(builder.BuildPolyBody(healed), 0);
    for (const auto& made : {body, healed}) {
      ExpectSolid(made, ball, 1, 1, 2);
      const QORIPolyMesh& surface = *made->GetFace(1)->GetMesh();
      const Soup soup = test::ToSoup(surface);
      for (int t = 0; t < std::ssize(soup.triangles); ++t)
        for (int i = 0; i < 3; ++i) {
          const auto [texture, normal] = getValues(soup, t, i);
          QORMathPoint2D ownTexture;
          QORMathVector ownNormal;
          surface.GetVertexTextureCoordLayer()->Get(soup.triangles[t][i] + 1, ownTexture);
          surface.GetVertexNormalLayer()->Get(soup.triangles[t][i] + 1, ownNormal);
          ASSERT_EQ(ownTexture, texture);
          ASSERT_EQ(ownNormal, normal);
        }
    }
  }
}

/// Triangles of all faces by their exact corners, from the lowest one on.
std::multiset<std::array<Signature::Point, 3>> TrianglesOf(const Signature& signature) {
  std::multiset<std::array<Signature::Point, 3>> triangles;
  for (const auto& face : signature.faces) triangles.insert(face.begin(), face.end());
  return triangles;
}

TEST(FromMesh, DirtyMeshes) {
  test::Random random(4);
  const Soup box = test::Box({0, 0, 0}, {2, 3, 4});
  const auto mesh = test::MakeMesh(box);
  const Signature clean = SignatureOf(*Build(1, *mesh));

  // Doubled triangles and needles without area go, which the result tells; the rest is as without them. So
  // does a pair back to back, one of which is a double: the body stays closed.
  for (int i = 0; i < 20; ++i) {
    Soup soup = box;
    soup.points.emplace_back(7, 7, 7);  // unused
    const auto copy = soup.triangles[test::UniformInt(random, 0, 11)];
    soup.triangles.push_back({copy[1], copy[2], copy[0]});
    if (i % 2) soup.triangles.push_back({copy[1], copy[0], copy[2]});
    soup = test::Exploded(soup);
    const int n = static_cast<int>(soup.points.size());
    soup.points.insert(soup.points.end(), {soup.points[0], soup.points[1], soup.points[0]});
    soup.triangles.push_back({n, n + 1, n + 2});
    soup = test::Shuffled(soup, random);
    EXPECT_EQ(SignatureOf(*Build(1, *test::MakeMesh(soup), S_FALSE)), clean);
    EXPECT_EQ(SignatureOf(*Build(0, *test::MakeMesh(soup), S_FALSE)), clean);
  }

  // A solid that is given twice, or one triangle of it, leaves the other one that it touches whole.
  Soup mirrored = test::Reversed(box);
  for (QORMathPoint& p : mirrored.points) p.x = -p.x;
  const Soup touching = test::Together({box, mirrored}), twice = test::Together({box, touching});
  const Signature both = SignatureOf(*Build(0, *test::MakeMesh(test::Exploded(touching))));
  EXPECT_EQ(SignatureOf(*Build(0, *test::MakeMesh(test::Exploded(twice)), S_FALSE)), both);
  for (const auto& triangle : box.triangles) {
    Soup soup = touching;
    soup.triangles.push_back(triangle);
    EXPECT_EQ(SignatureOf(*Build(0, *test::MakeMesh(test::Exploded(soup)), S_FALSE)), both);
  }
  // Of two solids on one foot, neither loses it.
  const QORMathPoint foot[] = {{0, 0, 0}, {0, 4, 0}, {4, 0, 0}};
  const Soup tents = test::Together({test::Tetrahedron(foot[0], foot[1], foot[2], {1, 1, 2}),
                                     test::Tetrahedron(foot[0], foot[1], foot[2], {2, 1, 3})});
  for (const int mode : {0, 1}) {
    EXPECT_EQ(test::ToSoup(*Build(mode, *test::MakeMesh(test::Exploded(tents)))).triangles.size(), 8u);
    for (const auto& [i, j, k] : tents.triangles) {
      Soup soup = tents;
      soup.triangles.insert(soup.triangles.end(), {{i, j, k}, {i, k, j}});
      const auto body = Build(mode, *test::MakeMesh(test::Exploded(soup)), S_FALSE);
      EXPECT_EQ(test::ToSoup(*body).triangles.size(), 8u);
    }
  }
  // Both are whole, too, where a gap of rounding is left between them.
  for (QORMathPoint& p : mirrored.points) p.x -= 1e-12;
  const auto apart = Build(0, *test::MakeMesh(test::Exploded(test::Together({box, mirrored}))));
  EXPECT_EQ(test::ToSoup(*apart).triangles.size(), 24u);

  // A needle between a side and a point on it, along an edge or across a face, makes no face and hides none.
  for (int i = 0; i < 36; ++i) {
    Soup soup = box;
    std::rotate(soup.triangles[i / 3].begin(), soup.triangles[i / 3].begin() + i % 3,
                soup.triangles[i / 3].end());
    const auto [a, b, c] = soup.triangles[i / 3];
    soup.points.push_back(soup.points[a] * 0.75 + soup.points[b] * 0.25);
    soup.triangles[i / 3] = {a, b, 8};
    soup.triangles.insert(soup.triangles.end(), {{a, 8, c}, {8, b, c}});
    soup = test::Exploded(test::Moved(soup, i % 2 ? test::RandomMotion(random) : QORMathTransformation()));
    for (const int mode : {0, 1}) ExpectSolid(Build(mode, *test::MakeMesh(soup)), soup, 6, 12, 8);
  }

  // A fin that is thinner than the joining of points can tell loses both its walls.
  for (const auto& [a, b, c] : box.triangles) {
    Soup soup = box;
    soup.points.insert(soup.points.end(), {{7, 8, 9}, {7, 8 + 1e-9, 9}});
    soup.triangles.insert(soup.triangles.end(), {{a, b, 8}, {b, a, 9}, {8, b, 9}, {a, 8, 9}});
    soup = test::Shuffled(test::Exploded(soup), random);
    for (const int mode : {0, 1}) EXPECT_EQ(SignatureOf(*Build(mode, *test::MakeMesh(soup), S_FALSE)), clean);
  }

  // A sheet that has every triangle once for each side.
  const Soup sheet = test::Sheet(9, 8, 7, 6, 0, random);
  const Soup twoSided = test::Together({sheet, test::Reversed(sheet)});
  for (const int mode : {0, 1}) {
    const auto body = Build(mode, *test::MakeMesh(test::Shuffled(test::Exploded(twoSided), random)));
    EXPECT_EQ(body->GetNbFaces(), 2);
    EXPECT_EQ(body->GetNbEdges(), 1);
    EXPECT_EQ(body->GetFace(1)->GetMesh()->GetNbTriangles(), 2 * 7 * 6);
  }

  // Whatever else comes: every triangle is found again, exactly once.
  for (int i = 0; i < test::Cases(400); ++i) {
    Soup soup = i % 2 ? test::RandomPolyhedron(random, 4) : test::Prism(test::RegularPolygon(24, 3), 0, 2);
    for (int k = 0; k < i % 7; ++k) {
      auto& triangle =
          soup.triangles[test::UniformInt(random, 0, static_cast<int>(soup.triangles.size()) - 1)];
      if (k % 3 == 0) std::swap(triangle[0], triangle[1]);                          // turned over
      if (k % 3 == 1) triangle = soup.triangles.back(), soup.triangles.pop_back();  // holes
      if (k % 3 == 2) {                                                             // a fin
        soup.points.push_back({test::Uniform(random, 4, 9), test::Uniform(random, 4, 9), 1});
        soup.triangles.push_back({triangle[0], triangle[1], static_cast<int>(soup.points.size()) - 1});
      }
    }
    const auto input = TrianglesOf(SignatureOf(*test::MakeBody(soup)));
    for (const int mode : {0, 1}) {
      const auto body = Build(mode, *test::MakeMesh(soup));
      const Signature signature = SignatureOf(*body);
      EXPECT_EQ(TrianglesOf(signature), input);
      EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), 0);
      EXPECT_EQ(SignatureOf(*Build(mode, *test::MakeMesh(test::Shuffled(soup, random)))), signature);
    }
  }
}

TEST(FromMesh, RefusesWhatIsNoMesh) {
  const auto mesh = test::MakeMesh(test::Box({0, 0, 0}, {1, 1, 1}));
  EXPECT_FALSE(Build(2, *mesh, E_FAIL));
  EXPECT_FALSE(Build(1, *test::MakeMesh({}), E_FAIL));
  // Only triangles without area, for each in its own way.
  for (const int kind : {0, 1})
    EXPECT_FALSE(Build(kind, *test::MakeMesh({{{0, 0, 0}, {0, 0, 0}, {1, 0, 0}}, {{0, 1, 2}}}), E_FAIL));
  EXPECT_EQ(Build(1, *test::MakeMesh({{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}, {{0, 1, 2}}}))->GetNbFaces(), 1);
}

}  // namespace
