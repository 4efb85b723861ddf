#include <gtest/gtest.h>

#include <optional>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyMeshBodyBoolean.h"
#include "QORPolyMidSurfacer.h"

namespace {

double VolumeOfResult(QORPolyMeshBodyBoolean& boolean, QORPolyBoolean::BooleanOperation operation) {
  QORIPolyMesh* made = nullptr;
  EXPECT_EQ(boolean.GetResult(made, operation), S_OK);
  if (!made) return 0;
  const test::Soup soup = test::ToSoup(*zul::SharedPtr<QORIPolyMesh>::Attach(made));
  EXPECT_TRUE(test::IsManifold(soup));
  return test::Volume(soup);
}

TEST(MeshBodyBoolean, GivesClosedMeshesRunAfterRun) {
  const auto cube = test::MakeMesh(test::Box({0, 0, 0}, {4, 4, 4}));
  const QORMathTransformation near(QORMathVector(1, 2, 3)), far(QORMathVector(9, 0, 0));
  QORPolyMeshBodyBoolean boolean;
  QORPolyBody* body = nullptr;
  EXPECT_EQ(boolean.GetResult(body, QORPolyBoolean::eBooleanUnion), E_FAIL);

  ASSERT_EQ(boolean.Run(*cube, nullptr, *cube, &near), S_OK);
  EXPECT_NEAR(VolumeOfResult(boolean, QORPolyBoolean::eBooleanUnion), 122, 1e-12);
  EXPECT_NEAR(VolumeOfResult(boolean, QORPolyBoolean::eBooleanSubtraction), 58, 1e-12);
  boolean.SetOptions(QORPolyBodyBooleanOptions());
  EXPECT_NEAR(VolumeOfResult(boolean, QORPolyBoolean::eBooleanIntersection), 6, 1e-12);
  // Copies take over the options, not the results.
  QORPolyMeshBodyBoolean assigned;
  assigned = boolean;
  EXPECT_EQ(assigned.GetResult(body, QORPolyBoolean::eBooleanUnion), E_FAIL);
  EXPECT_EQ(QORPolyMeshBodyBoolean(boolean).GetResult(body, QORPolyBoolean::eBooleanUnion), E_FAIL);

  ASSERT_EQ(boolean.Run(*cube, nullptr, *cube, &far), S_OK);
  EXPECT_EQ(VolumeOfResult(boolean, QORPolyBoolean::eBooleanIntersection), 0);
  EXPECT_EQ(cube->GetNbTriangles(), 12);
  EXPECT_EQ(QORPolyMidSurfacer().Run(*cube, *cube, cube.get(), nullptr), E_FAIL);
}

TEST(MeshBodyBoolean, UnitesWithinItsToleranceUnlessTheOptionsAreNotTolerant) {
  const auto cube = test::MakeMesh(test::Box({0, 0, 0}, {4, 4, 4}));
  const QORMathTransformation beside(QORMathVector(4.001, 0, 0));
  for (const std::optional<bool> isTolerant : {std::optional<bool>(), {false}, {true}}) {
    QORPolyMeshBodyBoolean boolean(0.01);
    if (isTolerant) {
      QORPolyBodyBooleanOptions options;
      options.SetDoTolerant(*isTolerant);
      boolean.SetOptions(options);
    }
    ASSERT_EQ(boolean.Run(*cube, nullptr, *cube, &beside), S_OK);
    QORIPolyMesh* made = nullptr;
    ASSERT_EQ(boolean.GetResult(made, QORPolyBoolean::eBooleanUnion), S_OK);
    const test::Soup soup = test::Welded(test::ToSoup(*zul::SharedPtr<QORIPolyMesh>::Attach(made)));
    EXPECT_EQ(test::NbShells(soup), isTolerant.value_or(true) ? 1 : 2);
    EXPECT_NEAR(test::Volume(soup), 128, 0.1);
  }
}

TEST(MeshBodyBoolean, TakesEqualTrianglesForOneAlsoWithVerticesOfTheirOwn) {
  // Each cut along all others, these take minutes.
  constexpr int NbLayers = 300;
  const test::Soup cube = test::Box({0, 0, 0}, {4, 4, 4});
  test::Soup loose;
  for (int layer = 0; layer < NbLayers; ++layer)
    for (std::array<int, 3> corners : cube.triangles) {
      for (int& corner : corners) {
        loose.points.push_back(cube.points[corner]);
        corner = static_cast<int>(loose.points.size()) - 1;
      }
      loose.triangles.push_back(corners);
    }
  const auto mesh = test::MakeMesh(loose);
  const QORMathTransformation near(QORMathVector(1, 2, 3));
  QORPolyMeshBodyBoolean boolean;
  ASSERT_EQ(boolean.Run(*mesh, nullptr, *mesh, &near), S_OK);
  EXPECT_NEAR(VolumeOfResult(boolean, QORPolyBoolean::eBooleanUnion), 122, 1e-12);
}

}  // namespace
