/*
 * Builds bounding box trees over polyhedral bodies and checks them against the bodies themselves.
 * The trees are walked from the root with an explicit stack, and the leaves are tallied in maps
 * keyed by face and triangle or by edge, so that a missing or doubled piece shows as a difference.
 * Boxes are checked for the room they must leave around the geometry, and bodies without triangles
 * are told from input that cannot be used.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySurfaceVertexLine.h"
#include "Soup.h"

namespace {

using Tree = zul::SharedPtr<QORBVHTree>;

/// A body whose faces share out the triangles; every seventh triangle is removed again.
zul::SharedPtr<QORPolyBody> MakeBody(const test::Soup& soup, int nbFaces) {
  const auto body = QORPolyBody::NewNative();
  for (int face = 0; face < nbFaces; ++face) {
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    int number = 0;
    // Each mesh gets the points of the whole soup, whichever triangles it takes. Vertices are
    // numbered from 1, so the soup's index a is vertex a + 1 in any of the faces.
    for (const QORMathPoint& point : soup.points) mesh->AddVertex(point, number);
    // Deals the triangles out in turn: with 3 faces, face 1 takes triangles 1, 4, 7 and so on.
    for (std::size_t t = face; t < soup.triangles.size(); t += nbFaces) {
      const auto& [a, b, c] = soup.triangles[t];
      mesh->AddTriangle(a + 1, b + 1, c + 1, number);
    }
    // The last AddTriangle left its number here. With 20 triangles, 7 and 14 go, which leaves gaps
    // that the tree must not fill.
    for (int t = 7; t <= number; t += 7) mesh->RemoveTriangle(t);
    body->MakeFace(mesh.get());
  }
  return body;
}

// Gives null for a node without an attribute, which the walk has to expect above the leaves.
QORPolyBVHAttribute* AttributeOf(const QORBVHNodeConst& node) {
  return node.GetAttribute() ? node.GetAttribute()->CastAsPolyAttribute() : nullptr;
}

TEST(BodyTree, LeavesShareOutTheTrianglesOfTheirFace) {
  test::Random random(10);
  for (const int nbFaces : {1, 3, 40}) {
    const auto body = MakeBody(test::Sphere({1, 2, 3}, 10, nbFaces == 3 ? 30 : 4), nbFaces);
    // Kept in the body's attributes and not passed to the builder, which has to find it there.
    const double sag = body->GetAttributes()->sag.emplace(0.25);
    const QORMathTransformation position = test::RandomMotion(random);
    const Tree tree = QORPolyBodyBVHTreeBuilder().Run(body.get(), &position);
    QORPolyBVHAttribute* root = AttributeOf(*tree->GetRoot());
    EXPECT_EQ(root->GetPolyBody(), body.get());
    EXPECT_EQ(*root->GetPosition(), position);
    EXPECT_FALSE(root->IsFace());

    // Triangle numbers start again in each face, so the face belongs to the key. A triangle held
    // by two leaves would count 2.
    std::map<std::pair<QORPolyFace*, int>, int> found;
    std::map<QORPolyFace*, int> faceNodes;
    std::vector<const QORBVHNodeConst*> left{tree->GetRoot()};
    while (!left.empty()) {
      const QORBVHNodeConst& node = *left.back();
      left.pop_back();
      for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
      QORPolyBVHAttribute* attribute = AttributeOf(node);
      if (attribute && attribute->IsFace()) {
        ++faceNodes[attribute->GetFace()];
        EXPECT_EQ(attribute->GetParentPolyBodyAttribute(), root);
        EXPECT_EQ(attribute->GetSurface(), attribute->GetFace()->GetSurface());
      }
      if (!node.IsLeaf()) continue;
      // A leaf holds a part of a face and is no face node itself: GetFace is null, and only the
      // owner tells where it belongs.
      QORPolyFace* face = attribute->GetOwnerFace();
      EXPECT_EQ(attribute->GetParentPolyBodyAttribute(), root);
      EXPECT_EQ(attribute->GetFace(), nullptr);
      EXPECT_EQ(attribute->GetSurface(true), face->GetSurface());
      QORIPolyMesh* part = QORIPolyMesh::Cast(attribute->GetSurface());
      EXPECT_EQ(part, attribute->GetSurface()) << "one surface a leaf, whoever asks";
      const QORMathBox box(node.GetBox());
      // The part gives triangles by their numbers in the face's mesh, so the corners can be read
      // there.
      for (const int triangle : QORIPolyMeshTriangleIterator(part)) {
        ++found[{face, triangle}];
        QORMathPoint corners[3];
        face->GetMesh()->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
        // The negative tolerance asks for more than being inside: each placed corner must keep a
        // distance of 0.25 from the walls of the box.
        for (const QORMathPoint& corner : corners) EXPECT_TRUE(box.IsContaining(position * corner, -sag));
      }
    }
    std::map<std::pair<QORPolyFace*, int>, int> expected;
    for (QORPolyFace* face : body->GetFaces()) {
      EXPECT_EQ(faceNodes[face], 1);
      for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) expected[{face, triangle}] = 1;
    }
    EXPECT_EQ(found, expected);
  }
}

TEST(BodyTree, TellsBodiesWithoutTrianglesFromThoseThatAreBad) {
  const auto body = QORPolyBody::New();
  // Null stands for input that cannot be used, such as no body or a position with NaN. A body with
  // nothing to sort in gives a tree whose root is null.
  EXPECT_EQ(QORPolyBodyBVHTreeBuilder().Run(nullptr), nullptr);
  EXPECT_EQ(QORPolyBodyBVHTreeBuilder().Run(body.get())->GetRoot(), nullptr);
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  body->MakeFace(mesh.get());
  EXPECT_EQ(QORPolyBodyBVHTreeBuilder().Run(body.get())->GetRoot(), nullptr);
  const QORMathTransformation nowhere(QORMathVector(std::nan(""), 0, 0));
  EXPECT_EQ(QORPolyBodyBVHTreeBuilder().Run(MakeBody(test::Sphere({}, 1, 2), 2).get(), &nowhere), nullptr);
}

TEST(BodyTree, WiresHaveANodeForEachEdge) {
  const auto body = QORPolyBody::New();
  for (int edge = 1; edge <= 5; ++edge) {
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
    const auto line =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(mesh.get()));
    for (int i = 0; i < 10; ++i) {
      int vertex;
      mesh->AddVertex({edge * 10.0, i * 1.0, i * i * 1.0}, vertex);
      line->AppendSurfaceVertex(vertex);
    }
    line->AppendSurfaceVertex(0);  // an unmapped vertex lies nowhere, least of all at the origin
    body->MakeEdge(line.get());
  }
  const Tree tree = QORPolyBodyBVHTreeBuilder(0.5).Run(body.get(), nullptr, QORPolyBodyBVHTreeBuilder::Edges);
  // One entry for each edge: were an edge spread over several leaves, the last box met would stay
  // and fail the comparison below.
  std::map<QORPolyEdge*, QORPolyBoxf> boxes;
  std::vector<const QORBVHNodeConst*> left{tree->GetRoot()};
  while (!left.empty()) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
    if (!node.IsLeaf()) continue;
    QORPolyEdge* edge = AttributeOf(node)->GetOwnerCell()->CastToEdge();
    EXPECT_EQ(AttributeOf(node)->GetPolyCurve(), edge->GetUses()[0].curve.get());
    EXPECT_EQ(AttributeOf(node)->GetSurface(), nullptr);
    boxes[edge] = node.GetBox();
  }
  ASSERT_EQ(boxes.size(), 5u);
  // The points of edge 2 have x = 20, y from 0 to 9 and z from 0 to 81. Widened by 0.5, this gives
  // 19.5 to 20.5, -0.5 to 9.5 and -0.5 to 81.5. An origin counted in would pull the lower x to
  // -0.5.
  for (int edge = 1; edge <= 5; ++edge)
    EXPECT_EQ(boxes[body->GetEdge(edge)],
              QORPolyBoxf(QORMathBox({edge * 10 - 0.5, -0.5, -0.5}, {edge * 10 + 0.5, 9.5, 81.5})));
}

}  // namespace
