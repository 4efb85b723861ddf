/*
 * Checks the body that ComputeImprint makes after ComputeContacts: the faces that touch are split
 * along the contact, while the solids keep their volumes. The operator holds the contacts between
 * the two calls, so the tests drive it directly instead of through ContactScene::Compute. Results
 * are compared as areas of faces and volumes, which do not depend on how the new body numbers its
 * cells.
 */
#include <gtest/gtest.h>

#include "ContactScenes.h"
#include "Origins.h"
#include "QORPolyBodyQueries.h"

using namespace test;

namespace {

// Sorting makes the result independent of the order of the faces, so it can be compared item by
// item with a sorted list.
std::vector<double> GetFaceAreas(const QORPolyBody& body) {
  std::vector<double> areas;
  for (const QORPolyFace* const face : body.GetFaces()) areas.push_back(Area(ToSoup(*face->GetMesh())));
  std::sort(areas.begin(), areas.end());
  return areas;
}

}  // namespace

TEST(Imprint, ContactsBecomeFaces) {
  // Two boxes with sides of 10, the upper one moved by x and y. The two faces that touch are cut in two.
  struct Case {
    double x, y, area;
  };
  Random random(4);
  for (const auto& [x, y, area] : {Case{5, 5, 25}, {0, 5, 50}, {-2.5, 2.5, 56.25}, {0, 0, 100}, {30, 0, 0}})
    for (const bool isTurned : {false, true}) {
      SCOPED_TRACE(testing::Message() << x << ' ' << y << (isTurned ? ", turned" : ""));
      std::optional<QORMathTransformation> motion;
      if (isTurned) motion = RandomMotion(random);
      ContactScene scene;
      scene.Add(MakeSolid(Box({0, 0, 0}, {10, 10, 10})), motion);
      scene.Add(MakeSolid(Box({x, y, 10}, {x + 10, y + 10, 20})), motion);
      QORPolyBodyCellContactOperator finder(scene.options);
      zul::SharedPtr<QORPolyBody> body;
      // The imprint works on stored contacts, so asking for it first has to fail.
      EXPECT_EQ(finder.ComputeImprint(body, nullptr), E_FAIL) << "nothing has been computed yet";
      ASSERT_GE(finder.ComputeContacts(scene.GetOperands()), 0);
      ASSERT_GE(finder.ComputeImprint(body, nullptr), 0);
      ASSERT_TRUE(body);

      std::vector<double> expected(12, 100);
      // A contact that covers a part cuts both touching faces into area and 100 - area. Four
      // values go in and the resize drops two of the 100s from the end: for 25 that leaves 25, 25,
      // 75, 75 and ten times 100. Full contact and no contact both leave the 12 faces as they are.
      if (area > 0 && area < 100) {
        expected.insert(expected.begin(), {100 - area, 100 - area, area, area});
        expected.resize(14);
        std::sort(expected.begin(), expected.end());
      }
      const std::vector<double> areas = GetFaceAreas(*body);
      ASSERT_EQ(areas.size(), expected.size());
      for (std::size_t i = 0; i < areas.size(); ++i) EXPECT_NEAR(areas[i], expected[i], 1e-9);
      // The boxes have to stay two volumes of 1000 each and not melt into one of 2000.
      ASSERT_EQ(Volumes(*body).size(), 2u);
      for (const double volume : Volumes(*body)) EXPECT_NEAR(volume, 1000, 1e-8);

      // The contacts can still be asked for, and lie where they did.
      for (const auto& contact : ContactScene::GetContacts(finder))
        for (const int side : {0, 1})
          for (const QORPolyCellPoint& point : contact.Geos[side].Points)
            EXPECT_NEAR(GetPosition(point).z, 10, 1e-9);
    }
}

TEST(Imprint, SolidsWithoutVolumesStaySolid) {
  ContactScene scene;
  // Unlike MakeSolid, these calls pass neither face numbers nor the final true.
  scene.Add(MakeBody(Box({0, 0, 0}, {10, 10, 10})), {});
  scene.Add(MakeBody(Box({5, 5, 10}, {15, 15, 20})), {});
  QORPolyBodyCellContactOperator finder(scene.options);
  zul::SharedPtr<QORPolyBody> body;
  ASSERT_GE(finder.ComputeContacts(scene.GetOperands()), 0);
  ASSERT_GE(finder.ComputeImprint(body, nullptr), 0);
  EXPECT_EQ(QORPolyIsSolidBody(*body), S_OK);
}

/// Two plates of 16 and 20 that have 4 in common are one face. It lies on a cube.
TEST(Imprint, AFaceMayOverlapItself) {
  const Soup plates{
      {{1, 1, 10}, {5, 1, 10}, {5, 5, 10}, {1, 5, 10}, {3, 3, 10}, {8, 3, 10}, {8, 7, 10}, {3, 7, 10}},
      {{0, 2, 1}, {0, 3, 2}, {4, 6, 5}, {4, 7, 6}}};
  ContactScene scene;
  scene.Add(Box({0, 0, 0}, {10, 10, 10}));
  // All four triangles get the number 0, which puts both plates on one face.
  scene.Add(MakeBody(plates, {0, 0, 0, 0}), {});
  QORPolyBodyCellContactOperator finder(scene.options);
  zul::SharedPtr<QORPolyBody> body;
  ASSERT_GE(finder.ComputeContacts(scene.GetOperands()), 0);
  ASSERT_GE(finder.ComputeImprint(body, nullptr), 0);
  const std::vector<double> areas = GetFaceAreas(*body);
  // The doubly covered square from (3, 3) to (5, 5) counts once: 16 + 20 - 4 = 32 is covered on
  // the cube, and 100 - 32 = 68 is left.
  for (const double area : {32.0, 68.0})
    EXPECT_TRUE(std::ranges::any_of(areas, [&](double found) { return std::abs(found - area) < 1e-9; }))
        << area;
}

/// Where a corner of a contact comes near another point, it moves there, by less than a third.
TEST(Imprint, EveryBrickOfAWallKeepsItsVolume) {
  Random random(5);
  // Sides are multiples of 5 from 10 up to at most 30, which is where LongestSide comes from.
  const auto draw = [&] { return 5.0 * UniformInt(random, 2, 6); };
  for (int wall = 0; wall < Cases(10); ++wall) {
    ContactScene scene;
    std::vector<double> volumes;
    QORMathPoint low;
    for (int layer = 0; layer < 2; ++layer) {
      const double height = draw();
      low.y = draw();
      for (int row = 0; row < 2; ++row) {
        const double depth = draw();
        low.x = draw();
        for (int k = 0; k < 3; ++k) {
          const double width = draw();
          scene.Add(Box(low, low + QORMathVector(width, depth, height)));
          volumes.push_back(width * depth * height);
          low.x += width;
        }
        low.y += depth;
      }
      low.z += height;
    }
    QORPolyBodyCellContactOperator finder(scene.options);
    ASSERT_GE(finder.ComputeContacts(scene.GetOperands()), 0);
    const CellContacts contacts = ContactScene::GetContacts(finder);
    zul::SharedPtr<QORPolyBody> body;
    ASSERT_GE(finder.ComputeImprint(body, nullptr), 0) << wall;
    const std::vector<double> found = Volumes(*body);
    std::sort(volumes.begin(), volumes.end());
    ASSERT_EQ(found.size(), volumes.size());
    // Only the expected volumes are sorted here, so this relies on Volumes returning its values in
    // rising order.
    for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], volumes[i], 1e-6);

    // A side of 30 that shifts by 0.32 changes an area by 9.6, so a face may differ from its
    // contact by that much.
    constexpr double LargestMove = 0.32, LongestSide = 30;
    const std::vector<double> areas = GetFaceAreas(*body);
    for (const auto& contact : contacts)
      for (const int side : {0, 1}) {
        const double area = GetArea(contact.Geos[side]);
        EXPECT_TRUE(
            std::any_of(areas.begin(), areas.end(),
                        [&](double face) { return std::fabs(face - area) <= LargestMove * LongestSide; }))
            << "wall " << wall << ", area " << area;
      }
  }
}
