// Results of both booleans are bodies like any other: they can be made editable and edited.
#include <gtest/gtest.h>

#include <numbers>

#include "BodyRules.h"
#include "Measures.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySplitRefiner.h"
#include "QORPolyExactBoolean3D.h"

namespace {

// Cuts the box, placed by motion, out of solid with one of two booleans. The first gets bare
// meshes; the second gets bodies, the solid with random faces and the box with its sides as faces.
// Only the second path draws from random.
zul::SharedPtr<QORPolyBody> Subtract(const test::Soup& solid, const test::Soup& box,
                                     const QORMathTransformation& motion, bool keepsCells,
                                     test::Random& random) {
  constexpr auto Subtraction = QORPolyBoolean::eBooleanSubtraction;
  if (!keepsCells)
    return QORPolyExactBoolean3D().Run(Subtraction, *test::MakeMesh(solid), nullptr, *test::MakeMesh(box),
                                       &motion);
  // The code of Run is dropped. A pointer that is still null afterwards becomes a null SharedPtr,
  // and the test stops on that.
  QORPolyBody* result = nullptr;
  QORPolyBodyBoolean().Run(*test::MakeBody(solid, test::RandomFaces(solid, 4, random), true), nullptr,
                           *test::MakeBody(box, test::SidesOfBox(box), true), &motion, Subtraction, result);
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

TEST(EditedResults, StayClosedThroughSplitsMovesAndMerges) {
  test::Random random(21);
  // There are at least two rounds, whatever Cases returns, so that round % 2 picks either boolean
  // at least once.
  for (int round = 0; round < std::max(test::Cases(20), 2); ++round) {
    SCOPED_TRACE(round);
    const test::Soup solid = test::RandomPolyhedron(random, 3), slab = test::Box({-5, -5, -0.1}, {5, 5, 0.1});
    const QORMathTransformation motion = test::RandomMotion(random);
    const auto body = Subtract(solid, slab, motion, round % 2, random);  // as a rule in two pieces
    ASSERT_TRUE(body);
    // The body is edited in place from here on, so the reference for volume and Euler number has
    // to be taken first.
    const test::Soup before = test::Welded(test::ToSoup(*body));
    const int eulerNumber = test::EulerNumber(before);
    ASSERT_GE(Poly::SubstituteWithEditableGeometry(*body), S_OK);

    ASSERT_EQ(QORPolyBodySplitRefiner(0.25, false).Run(*body), S_OK);
    ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, eulerNumber), "");
    // Splitting a flat triangle leaves the surface where it is, so only rounding may change the
    // volume. This has to be checked before the points move.
    EXPECT_NEAR(test::Volume(test::ToSoup(*body)), test::Volume(before), 1e-12);

    for (QORPolyFace* const face : body->GetFaces())
      for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh())) {
        QORMathPoint position;
        face->GetMesh()->GetVertexPosition(vertex, position);
        // A point on a border can be met again from a neighbouring face. Its position is read anew
        // each time, so the small shifts add up there instead of undoing one another.
        position.x += test::Uniform(random, 1e-5, 1e-4);
        ASSERT_EQ(Poly::MovePoint(face, vertex, position), S_OK);
      }
    ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, eulerNumber), "");

    // Counted after the splits, so that the collapse has to take away some of the triangles
    // present at this point.
    const int nbTriangles = Poly::GetNbFacets(*body);
    QORPolyBodyBarCollapse collapse(CollapseInput<1>{0.5, nullptr});
    collapse.AddGeoFilter(1, std::numbers::pi, 1e-15);
    ASSERT_EQ(collapse.Run(*body), S_OK);
    ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, eulerNumber), "");
    EXPECT_LT(Poly::GetNbFacets(*body), nbTriangles);
  }
}

}  // namespace
