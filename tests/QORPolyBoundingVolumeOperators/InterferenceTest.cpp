#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyInterfListOf.h"

namespace {

std::unique_ptr<QORMapOfBodyFaceToMesh> Triangles(int count) {
  test::Soup soup = test::Box({0, 0, 0}, {1, 1, 1});
  soup.triangles.resize(count);
  auto map = std::make_unique<QORMapOfBodyFaceToMesh>();
  EXPECT_EQ(map->Insert(nullptr, nullptr, test::MakeMesh(soup).get()), S_OK);
  EXPECT_EQ(map->Insert(nullptr, nullptr, nullptr), S_FALSE);
  return map;
}

TEST(Interference, ListsAreSortedAndShowOneKindOnly) {
  const auto list = zul::MakeShared<QORPolyInterferenceList>();
  const auto add = [&](std::unique_ptr<QORPolyInterferenceImpl> record, int nbTriangles) {
    record->SetFirstInterferingTriangles(Triangles(nbTriangles));
    list->AddInterference(std::move(record));
  };
  add(std::make_unique<QORPolyClashInterf>(3, 1, 0.3, 0.1), 4);
  add(std::make_unique<QORPolyClearanceInterf>(1, 2, 0.1, 0.2), 10);
  add(std::make_unique<QORPolyContactInterf>(1, 2, 0.1, 0.2), 5);
  list->SetLowerIdsFirst();
  list->Sort();

  std::vector<QORIPolyInterference::InterferenceType> types;
  for (auto i = list->GetIterator(); !i.End(); ++i) types.push_back((*i).GetInterferenceType());
  using enum QORIPolyInterference::InterferenceType;
  EXPECT_EQ(types, (std::vector{Contact, Clearance, Clash}));

  const QORPolyClashInterfList clashes(*list);
  ASSERT_EQ(clashes.Size(), 1);
  const QORPolyClashInterf& clash = *clashes.GetIterator();
  EXPECT_EQ(clash.GetFirstInterferingObjectId(), 1);
  EXPECT_EQ(clash.GetSecondObjectAccuracy(), 0.3);
  EXPECT_EQ(clash.GetFirstInterferingTriangles(), nullptr);
  EXPECT_EQ(clash.GetSecondInterferingTriangles()->Size(), 1u);
  EXPECT_EQ(QORPolyContactInterfList(*list).Size(), 1) << "a clearance is no contact";

  const auto other = zul::MakeShared<QORPolyInterferenceList>();
  other->AddInterferences(*list);
  EXPECT_EQ(list->Size(), 0);
  EXPECT_EQ(other->RemoveInterference(&clash).get(), &clash);
  EXPECT_EQ(other->RemoveInterference(&clash), nullptr);
  EXPECT_EQ(other->RemoveAllInterferences().size(), 2u);
  EXPECT_EQ(other->Size(), 0);
}

/// What belongs to an object follows it when the objects change places.
TEST(Interference, KeepsItsMeaningWhenTheObjectsAreSwapped) {
  QORPolyClashInterf clash(1, 2, 0, 0);
  clash.SetIsInclusionClash(QORPolyClashInterf::FirstInSecond);
  clash.SetPenetrationData(0.5, {0, 0, 1}, {}, QORPolyClashInterf::SecondMoves);
  clash.SwapInterferingObjects();
  EXPECT_EQ(clash.IsInclusion(), QORPolyClashInterf::SecondInFirst);
  EXPECT_EQ(clash.GetDepthPenetrationDirection(), QORPolyClashInterf::FirstMoves);

  QORPolyClearanceInterf clearance(1, 2, 0, 0);
  QORMathPoint first, second;
  EXPECT_EQ(clearance.GetMinDistancePoints(first, second), E_FAIL);
  EXPECT_EQ(clearance.GetMinDistance(), -1);
  clearance.SetMinDistancePoints({0, 0, 0}, {0, 3, 4});
  clearance.AddFirstObjectTriangle({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}});
  clearance.AddFirstObjectTriangle({{{1, 0, 0}, {1, 1, 0}, {0, 1, 0}}});
  clearance.SwapInterferingObjects();
  EXPECT_EQ(clearance.GetMinDistance(), 5);
  EXPECT_EQ(clearance.GetMinDistancePoints(first, second), S_OK);
  EXPECT_EQ(first, QORMathPoint(0, 3, 4));
  EXPECT_EQ(clearance.GetFirstObjectClearance()->GetNbTriangles(), 0);
  EXPECT_EQ(clearance.GetSecondObjectClearance()->GetNbTriangles(), 2);
  EXPECT_EQ(clearance.GetSecondObjectClearance()->GetNbVertices(), 4);

  QORPolyCollisionInterf collision(1, 2, 0, 0);
  double depth;
  QORMathVector direction;
  collision.GetPenetrationData(depth, direction);
  EXPECT_EQ(depth, 0) << "no points yet";
  EXPECT_EQ(direction, QORMathVector());
  collision.AddContactPoint({7, 8, {0, 0, 1}, {0, 0, 1}, 0.5});
  collision.AddContactPoint({7, 8, {1, 0, 1}, {0, 0, 1}, 1.5});
  collision.SwapInterferingObjects();
  collision.GetPenetrationData(depth, direction);
  EXPECT_EQ(depth, 1);
  EXPECT_EQ(direction, QORMathVector(0, 0, -1));
  const QORPolyCollisionInterf::ContactPoint* contact = nullptr;
  ASSERT_EQ(collision.GetContactPoint(1, contact), S_OK);
  EXPECT_EQ(contact->point, QORMathPoint(0, 0, 0.5));
  EXPECT_EQ(contact->first, 8);
  EXPECT_EQ(collision.GetContactPoint(3, first), E_FAIL);

  QORPolyACMInterf acm(1, 2, 0, 0);
  acm.AddTriangleFirstObject({{}, 2.0, true, 1});
  acm.AddTriangleFirstObject({{}, 3.0, false, 1});
  acm.SwapInterferingObjects();
  EXPECT_EQ(acm.GetAreaFirstObject(), 0);
  EXPECT_EQ(acm.GetAreaSecondObject(), 5);
  EXPECT_EQ(acm.GetTriangleSecondObject(2).area, 3);
}

TEST(Interference, ClashesKeepTheCurvesThatTheyGave) {
  QORPolyClashInterf clash(1, 2, 0, 0);
  EXPECT_EQ(clash.GetIntersectionCurve(), nullptr);
  clash.AddIntersectionSegment({0, 0, 0}, {1, 0, 0});
  clash.AddIntersectionSegment({1, 2, 0}, {1, 0, 0});
  double length = 0;
  for (auto segment = clash.GetSegmentIterator(); !segment.End(); ++segment) {
    QORMathPoint start, end;
    segment.GetSegment(start, end);
    length += start.DistanceTo(end);
  }
  EXPECT_EQ(length, 3);
  EXPECT_EQ(clash.GetIntersectionCurve()->Get()->GetNbVertices(), 3);
  clash.RemoveIntersectionCurves();
  EXPECT_EQ(clash.GetIntersectionCurve()->Get()->GetNbVertices(), 3);
  clash.SetCurveIterator(nullptr);
  EXPECT_EQ(clash.GetIntersectionCurve(), nullptr);
}

TEST(Interference, ClashesKnowTheSpaceThatBothObjectsFill) {
  QORPolyClashInterf clash(1, 2, 0, 0);
  const QORMathPoint low(1e6, 2e6, 3e6);
  clash.SetIntersection(test::MakeMesh(test::Box(low, low + QORMathVector(1, 2, 4))).get());
  EXPECT_EQ(clash.GetIntersectionVolume(), 8);
  EXPECT_EQ(clash.GetIntersectionCenterOfGravity(), low + QORMathVector(0.5, 1, 2));
  clash.SetIntersection(nullptr);
  EXPECT_EQ(clash.GetIntersectionVolume(), -1);
}

}  // namespace
