#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <numbers>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyGeometryLayer.h"
#include "QORPolyBodyQueries.h"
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
  EXPECT_EQ(QORPolyBodyIsClosed(*body), 0);
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), 0);
  const Soup result = test::ToSoup(*body);
  EXPECT_EQ(result.triangles.size(), input.triangles.size());
  EXPECT_NEAR(test::Volume(result), test::Volume(input), 1e-12 * std::abs(test::Volume(input)));
  EXPECT_NEAR(test::Area(result), test::Area(input), 1e-12 * test::Area(input));
}

struct Part {
  const char* name;
  Soup soup;
  std::function<QORMathVector(int, int)> normalAt;
  int nbFaces, nbEdges, nbVertices;
};

/// A box, a cylinder whose wall is smooth, and a ball.
std::vector<Part> Parts() {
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
  for (const Part& part : Parts()) {
    SCOPED_TRACE(part.name);
    const auto body = Build(0, *WithNormals(part.soup, part.normalAt));
    ExpectSolid(body, part.soup, part.nbFaces, part.nbEdges, part.nbVertices);
    for (int i = 0; i < 5; ++i)
      EXPECT_EQ(SignatureOf(*Build(0, *WithNormals(part.soup, part.normalAt, &random))), SignatureOf(*body));
  }
}

TEST(FromMesh, FacesFollowForms) {
  test::Random random(2);
  for (const Part& part : Parts()) {
    SCOPED_TRACE(part.name);
    const auto body = Build(1, *test::MakeMesh(part.soup));
    ExpectSolid(body, part.soup, part.nbFaces, part.nbEdges, part.nbVertices);
    for (int i = 0; i < 5; ++i)
      EXPECT_EQ(SignatureOf(*Build(1, *test::MakeMesh(test::Shuffled(test::Exploded(part.soup), random)))),
                SignatureOf(*body));
  }
}

}  // namespace
