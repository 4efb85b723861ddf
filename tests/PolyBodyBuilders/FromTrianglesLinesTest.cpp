/*
 * Feeds triangle arrays, line strips and curves to a builder and compares the body that comes back
 * with what went in. Init starts afresh and settles how points are joined, the Concatenate calls
 * gather numbered pieces, and BuildPolyBody makes faces, edges and vertices, with a map from faces
 * and edges back to those numbers. Soups are the common form: ToArrays and Pick turn them into
 * input, while ToPoint and BarsOf bring results back to floats, so that both sides can be compared
 * exactly.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyFromTrianglesLinesBuilder.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyLine.h"

namespace {

using test::Soup;
using Builder = QORPolyBodyFromTrianglesLinesBuilder;
using Point = std::array<float, 3>;

/// Arrays as a caller has them.
struct Arrays {
  // Three floats per point, so point i begins at 3 * i.
  std::vector<float> vertices;
  // Three indices per triangle, counted from 0, whereas the cells of a body count from 1.
  std::vector<unsigned> triangles;
  int NbVertices() const { return static_cast<int>(vertices.size() / 3); }
  int NbTriangles() const { return static_cast<int>(triangles.size() / 3); }
  // Hands on the builder's own result, so a caller can tell S_FALSE (something left out) from a
  // refusal.
  HRESULT AddTo(Builder& builder, int face, const float* normals = nullptr,
                const float* uvs = nullptr) const {
    return builder.ConcatenateMesh(vertices.data(), NbVertices(), triangles.data(), NbTriangles(), normals,
                                   uvs, face);
  }
};

Arrays ToArrays(const Soup& soup) {
  Arrays arrays;
  for (const QORMathPoint& p : soup.points)
    for (int axis = 0; axis < 3; ++axis) arrays.vertices.push_back(static_cast<float>(p[axis]));
  for (const auto& triangle : soup.triangles)
    arrays.triangles.insert(arrays.triangles.end(), triangle.begin(), triangle.end());
  return arrays;
}

/// The triangles of a soup that have this face.
Soup Pick(const Soup& soup, const std::vector<int>& faces, int face) {
  // The points stay complete so that the indices of the picked triangles still hold; the arrays
  // may therefore carry points that none of their triangles uses.
  Soup picked{soup.points, {}};
  for (std::size_t t = 0; t < faces.size(); ++t)
    if (faces[t] == face) picked.triangles.push_back(soup.triangles[t]);
  return picked;
}

// Rounds in the same way as ToArrays. A coordinate that went in as a float and came back as a
// double is equal to its source again.
Point ToPoint(const QORMathPoint& p) {
  return {static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z)};
}

/// The bars of all edges, each with the number that the edge was given.
std::multiset<std::tuple<Point, Point, int>> BarsOf(const QORPolyBody& body,
                                                    const QORMapOfPtrToInt& origins) {
  // A multiset, so that a bar which appears twice in the body is counted twice and not hidden.
  std::multiset<std::tuple<Point, Point, int>> bars;
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    // An edge may be used by several faces; reading its first use alone counts its bars once.
    const QORIPolyCurve& curve = *edge->GetUses().front().curve;
    QORMathPoint p, q;
    // Vertex number 0 ends the walk, and as the condition looks one vertex ahead, a curve of n
    // vertices gives n - 1 bars.
    for (int vertex = curve.GetFirstVertex(); const int next = curve.GetNextVertex(vertex); vertex = next) {
      curve.GetVertexPosition(vertex, p);
      curve.GetVertexPosition(next, q);
      // Ordering both ends makes a bar equal to the same bar run backwards.
      const auto [a, b] = std::minmax({ToPoint(p), ToPoint(q)});
      bars.emplace(a, b, *origins.Find(edge));
    }
  }
  return bars;
}

TEST(FromTrianglesLines, SixArraysMakeABox) {
  const Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const std::vector<int> sides = test::SidesOfBox(box);
  Builder builder;
  EXPECT_EQ(ToArrays(box).AddTo(builder, 1), E_FAIL);  // not begun
  // The same builder serves both passes: first with equal points, then with points that agree
  // within 0.01 only. Init has to drop what the first pass gathered, or the second body would have
  // more than 6 faces.
  for (const bool within : {false, true}) {
    ASSERT_EQ(within ? builder.Init(0.01f, {}) : builder.Init(8), 0);
    for (int side = 0; side < 6; ++side) {
      Soup soup = Pick(box, sides, side);
      // Side 5 moves farthest, by 0.005 along each axis or about 0.0087 in all, which is still
      // within the tolerance of 0.01 from side 0.
      if (within)
        for (QORMathPoint& p : soup.points) p += QORMathVector(1e-3 * side, -1e-3 * side, 1e-3 * side);
      EXPECT_EQ(ToArrays(soup).AddTo(builder, 10 + side), 0);
    }
    zul::SharedPtr<QORPolyBody> body;
    QORMapOfPtrToInt origins;
    ASSERT_EQ(builder.BuildPolyBody(body, true, &origins), 0);
    EXPECT_EQ(body->GetNbFaces(), 6);
    EXPECT_EQ(body->GetNbEdges(), 12);
    EXPECT_EQ(body->GetNbVertices(), 8);
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), 0);
    EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), 0);
    EXPECT_NEAR(test::Volume(test::ToSoup(*body)), 6, within ? 0.1 : 0);
    // Faces come out in the order they were added: side 0 was given number 10 and is face 1, hence
    // 9 + face.
    for (int face = 1; face <= 6; ++face) EXPECT_EQ(*origins.Find(body->GetFace(face)), 9 + face);
    // Building does not use up the input, so a second call works. Without edges there are no
    // vertices either, and the sum is the 6 faces alone.
    ASSERT_EQ(builder.BuildPolyBody(body, false), 0);
    EXPECT_EQ(body->GetNbFaces() + body->GetNbEdges() + body->GetNbVertices(), 6);
  }
}

// Lines of all kinds over a body: along sides of triangles or through the air, crossing, closed, doubled.
// Each triangle is found again in the face with its number, each bar of each line in an edge with its number.
TEST(FromTrianglesLines, EverythingIsFoundAgain) {
  test::Random random(5);
  for (int round = 0; round < test::Cases(300); ++round) {
    const Soup soup = test::RandomPolyhedron(random, 3);
    std::vector<int> faces;
    for (std::size_t t = 0; t < soup.triangles.size(); ++t) faces.push_back(test::UniformInt(random, 1, 3));
    Builder builder;
    builder.Init(100);
    // The corners are stored in order from corner 0 on, so a triangle is found again only if the
    // body kept its first corner as well as its direction.
    std::multiset<std::pair<int, std::array<Point, 3>>> triangles;
    for (int face = 1; face <= 3; ++face) ToArrays(Pick(soup, faces, face)).AddTo(builder, 100 * face);
    for (std::size_t t = 0; t < faces.size(); ++t)
      triangles.insert(
          {100 * faces[t],
           {ToPoint(soup.Corner(t, 0)), ToPoint(soup.Corner(t, 1)), ToPoint(soup.Corner(t, 2))}});

    // A set, as a line that runs twice over the same bar counts once there. Two lines over one bar
    // remain two entries because their numbers differ.
    std::set<std::tuple<Point, Point, int>> lines;
    for (int support = 1; support <= 6; ++support) {
      std::vector<int> points;
      const int length = test::UniformInt(random, 2, 9);
      // Every third point picks a new triangle and the next two follow its corners. With length 5
      // the line takes corners 0, 1, 2 of one triangle, jumps to another and takes its corners 0
      // and 1.
      for (int i = 0, t = 0; i < length; ++i) {
        if (i % 3 == 0) t = test::UniformInt(random, 0, static_cast<int>(soup.triangles.size()) - 1);
        points.push_back(soup.triangles[t][i % 3]);
      }
      if (support % 2) points.push_back(points.front());
      std::vector<float> strip;
      const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
      for (std::size_t i = 0; i < points.size(); ++i) {
        const QORMathPoint& p = soup.points[points[i]];
        strip.insert(strip.end(),
                     {static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z)});
        line->AppendVertex(p);
        // A point equal to the one before gives no bar. This happens when the next triangle begins
        // at the corner just reached, or when a line that ended at its start is closed.
        if (i == 0 || points[i] == points[i - 1]) continue;
        const auto [a, b] = std::minmax({ToPoint(soup.points[points[i - 1]]), ToPoint(p)});
        lines.emplace(a, b, support);
      }
      // Numbers 3 and 6 go in as curves in double precision and the others as float strips; both
      // have to lead to the same bars.
      EXPECT_EQ(support % 3
                    ? builder.ConcatenateLineStrip(strip.data(), static_cast<int>(points.size()), support)
                    : builder.ConcatenateCurve(*line, support),
                0);
    }
    zul::SharedPtr<QORPolyBody> body;
    QORMapOfPtrToInt origins;
    ASSERT_EQ(builder.BuildPolyBody(body, true, &origins), 0);
    EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(*body), 0);
    EXPECT_EQ(QORPolyBodyChecker::FullCheck(*body), 0);
    for (const QORPolyFace* const face : body->GetFaces())
      for (int t = 1; t <= face->GetMesh()->GetNbTriangles(); ++t) {
        QORMathPoint a, b, c;
        face->GetMesh()->GetTrianglePoints(t, a, b, c);
        const auto found = triangles.find({*origins.Find(face), {ToPoint(a), ToPoint(b), ToPoint(c)}});
        ASSERT_NE(found, triangles.end());
        // Taking out each match stops two triangles of the body from claiming the same source; an
        // empty set at the end shows that none was lost.
        triangles.erase(found);
      }
    EXPECT_TRUE(triangles.empty());
    auto bars = BarsOf(*body, origins);
    // Number 0 marks edges that no line made, since the lines count from 1. They have no
    // counterpart in the expected set.
    std::erase_if(bars, [](const auto& bar) { return std::get<2>(bar) == 0; });
    EXPECT_TRUE(std::equal(bars.begin(), bars.end(), lines.begin(), lines.end()));
    // Later rounds would only repeat the messages, so the first failing one ends the test.
    if (HasFailure()) return;
  }
}

TEST(FromTrianglesLines, APointGoesToTheClosestAndBringsItsNormal) {
  Builder builder;
  ASSERT_EQ(builder.Init(0.5f, {{0, 0, 0}, {1, 1, 1}}), 0);  // the points lie far outside
  // Points 0 and 1 are 0.75 apart and stay two. Point 3 lies 0.5 from point 0 and 0.25 from point
  // 1, so it joins point 1, although point 0 comes first.
  const Arrays square{{100, 0, 0, 100.75f, 0, 0, 100, 5, 0, 100.5f, 0, 0, 105, 5, 0}, {0, 1, 2, 3, 4, 2}};
  const float normals[] = {0, 0, 1, 0, 0, 2, 0, 0, 3, 0, 0, 4, 0, 0, 5};
  ASSERT_EQ(square.AddTo(builder, 1, normals), 0);
  zul::SharedPtr<QORPolyBody> body;
  ASSERT_EQ(builder.BuildPolyBody(body), 0);
  const QORIPolyMesh& mesh = *body->GetFace(1)->GetMesh();
  // With point 3 gone, point 4 moves up to index 3, and the triangle 3, 4, 2 reads 1, 3, 2.
  EXPECT_EQ(test::ToSoup(mesh).triangles[1], (std::array{1, 3, 2}));
  QORMathVector normal;
  // Vertex 2 is input point 1. It came with a normal of length 2 but now has the 4 of the point
  // that joined it.
  mesh.GetVertexNormalLayer()->Get(2, normal);
  EXPECT_EQ(normal.z, 4);
  EXPECT_FALSE(mesh.GetVertexUVLayer());
}

TEST(FromTrianglesLines, ASolidStaysOneWhenATriangleComesTwice) {
  Arrays arrays = ToArrays(test::Box({0, 0, 0}, {1, 1, 1}));
  // Adds the first triangle once more from its second corner on, so a, b, c comes again as b, c, a
  // with the same direction.
  for (const int corner : {1, 2, 0}) arrays.triangles.push_back(arrays.triangles[corner]);
  Builder builder;
  ASSERT_EQ(builder.Init(8), 0);
  ASSERT_EQ(arrays.AddTo(builder, 1), 0);
  for (const bool edges : {false, true}) {
    zul::SharedPtr<QORPolyBody> body;
    // The doubled triangle was accepted by AddTo and shows only at the build, which still delivers
    // a body.
    EXPECT_EQ(builder.BuildPolyBody(body, edges), S_FALSE);
    EXPECT_TRUE(test::IsManifold(test::Welded(test::ToSoup(*body))));
  }
}

TEST(FromTrianglesLines, BadInputAndWhatIsLeftOut) {
  Builder builder;
  EXPECT_EQ(builder.Init(-1.0f, {}), E_INVALIDARG);
  EXPECT_EQ(builder.Init(std::nanf(""), {}), E_INVALIDARG);
  ASSERT_EQ(builder.Init(2'000'000'000), 0);
  Arrays arrays = ToArrays(test::Box({0, 0, 0}, {1, 1, 1}));
  EXPECT_EQ(arrays.AddTo(builder, 0), E_INVALIDARG);  // 0 is no face
  EXPECT_EQ(builder.ConcatenateMesh(nullptr, 3, arrays.triangles.data(), 1, nullptr, nullptr, 1),
            E_INVALIDARG);
  // The box has points 0 to 7, so 8 is one too many. The second triangle is left out and the other
  // eleven stay.
  arrays.triangles[4] = 8;
  EXPECT_EQ(arrays.AddTo(builder, 1), S_FALSE);
  // A coordinate that is not finite refuses the whole call, so nothing is added to the eleven
  // triangles from before.
  arrays.vertices[arrays.triangles[0] * 3] = INFINITY;
  EXPECT_EQ(arrays.AddTo(builder, 1), E_INVALIDARG);
  const float line[] = {0, 0, 0, NAN, 0, 0};
  EXPECT_EQ(builder.ConcatenateLineStrip(line, 2, 1), E_INVALIDARG);
  // One float apart is apart, and a corner that moves onto another one takes its triangle along.
  const float next = std::nextafter(1.0f, 2.0f);
  // Points 1 and 2 differ by a single float step, so the first triangle stays although it has no
  // area. Point 3 equals point 1, which leaves the second triangle two corners and drops it at the
  // build.
  const Arrays thin{{0, 0, 0, 1, 0, 0, next, 0, 0, 1, 0, 0}, {0, 1, 2, 0, 1, 3}};
  EXPECT_EQ(thin.AddTo(builder, 2), 0);
  zul::SharedPtr<QORPolyBody> body;
  EXPECT_EQ(builder.BuildPolyBody(body), S_FALSE);
  ASSERT_EQ(body->GetNbFaces(), 2);
  EXPECT_EQ(body->GetFace(1)->GetMesh()->GetNbTriangles(), 11);
  EXPECT_EQ(body->GetFace(2)->GetMesh()->GetNbTriangles(), 1);
}

}  // namespace
