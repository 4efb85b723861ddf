/*
 * Gives a builder one body per frame and gets back a single body with a layer of vertex positions
 * for each frame. Frame 1 fixes the faces and has to come first; later frames must have the same
 * make-up, and one of them may be given again. Faces are matched across frames by identifier, and
 * by their order where identifiers are equal or absent.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORPolyBodyMultiLayerBuilder.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolyMeshQueries.h"
#include "QORPolySurfaceQueries.h"

namespace {

/// The sides of a box as faces, in any order, with these identifiers by side.
zul::SharedPtr<QORPolyBody> Sides(const test::Soup& box, const std::vector<int>& order,
                                  const std::vector<unsigned>& identifiers) {
  std::vector<int> faces;
  // The side's place in the order becomes its face number, counted from 0; GetFace counts from 1,
  // hence the + 1 below.
  for (const int side : test::SidesOfBox(box)) faces.push_back(order[side]);
  const auto body = test::MakeBody(box, faces);
  for (int side = 0; side < 6; ++side) {
    const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
    support->identifier = identifiers[side];
    // A side with identifier 0 gets no layer at all, which stands for a face without an
    // identifier.
    if (identifiers[side]) body->GetFace(order[side] + 1)->GetMesh()->AddLayer(support.get());
  }
  return body;
}

TEST(MultiLayer, FramesOfABoxThatGrows) {
  // Faces with an identifier come in another order each time; two share one, two have none.
  const std::vector<unsigned> identifiers{7, 8, 9, 9, 0, 0};
  // Side 2 comes before 3 and side 4 before 5 in each order, so the faces that no identifier tells
  // apart can still be matched by sequence.
  const std::vector<std::vector<int>> orders{{0, 1, 2, 3, 4, 5}, {5, 2, 0, 1, 3, 4}, {3, 0, 1, 4, 2, 5}};
  QORPolyBodyMultiLayerBuilder builder;
  builder.SetMeshImplentation(QORPolyBodyMultiLayerBuilder::StandardMesh);
  zul::SharedPtr<QORPolyBody> body;
  zul::SharedPtr<QORIPolyBodyFrameLayers> layers;
  EXPECT_EQ(builder.BuildPolyBody(body, layers), E_FAIL);
  const test::Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  EXPECT_EQ(builder.Concatenate(*Sides(box, orders[1], identifiers), nullptr, 2), E_FAIL);  // before frame 1
  for (int frame = 1; frame <= 3; ++frame) {
    const QORMathTransformation growth = QORMathTransformation::Scaling(frame);
    ASSERT_EQ(builder.Concatenate(*Sides(box, orders[frame - 1], identifiers), &growth, frame), 0);
  }
  const QORMathTransformation twice = QORMathTransformation::Scaling(2);
  EXPECT_EQ(builder.Concatenate(*Sides(box, orders[0], identifiers), &twice, 2), 0);  // anew
  EXPECT_EQ(builder.Concatenate(*test::MakeBody(box), nullptr, 4), E_FAIL);           // more vertices
  EXPECT_EQ(builder.Concatenate(*test::MakeBody(box), nullptr, 0), E_INVALIDARG);

  ASSERT_EQ(builder.BuildPolyBody(body, layers), 0);
  EXPECT_EQ(body->GetNbFaces(), 6);
  EXPECT_EQ(layers->GetNbFrames(), 3);
  for (int side = 0; side < 6; ++side) {
    unsigned identifier = 0;
    QORPolyGetID(*body->GetFace(side + 1)->GetMesh(), identifier);
    // The first order is the identity, so face side + 1 of the result is that side.
    EXPECT_EQ(identifier, identifiers[side]);
    EXPECT_TRUE(Poly::IsEditable(body->GetFace(side + 1)->GetMesh()));
  }
  for (const QORPolyFace* const face : body->GetFaces())
    for (int vertex = 1; vertex <= 4; ++vertex) {
      QORMathPoint first;
      ASSERT_EQ(face->GetMesh()->GetVertexPosition(vertex, first), 0);
      for (int frame = 1; frame <= 3; ++frame) {
        QORMathPoint p;
        layers->GetVertexPositionLayer(*face, frame)->Get(vertex, p);
        // Frame n was scaled by n and the coordinates are small whole numbers, so the products are
        // exact and need no leeway.
        EXPECT_EQ(p, first * frame);
      }
    }
}

}  // namespace
