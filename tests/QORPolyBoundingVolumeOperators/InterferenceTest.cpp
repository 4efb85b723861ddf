/*
 * Tests the records that describe how two objects interfere, and the lists that hold them. The
 * list tests follow records as they are sorted, moved between lists and taken out, with ownership
 * passing along. The tests of single records set data for a first and a second object, swap the
 * objects and expect the data to change sides. The remaining ones cover the curves and the common
 * volume of a clash.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "Bodies.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyInterfListOf.h"

namespace {

// Makes a map with one mesh of the first `count` triangles of a box. `resize` would fill up with
// zeroed triangles beyond the box's own 12, so `count` must not exceed that. The null mesh is
// refused with S_FALSE and adds no entry.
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
  // The ids 3 and 1 get swapped by `SetLowerIdsFirst`, so this record becomes (1, 3). Its accuracy
  // 0.3 and its triangles then belong to the second object.
  add(std::make_unique<QORPolyClashInterf>(3, 1, 0.3, 0.1), 4);
  add(std::make_unique<QORPolyClearanceInterf>(1, 2, 0.1, 0.2), 10);
  add(std::make_unique<QORPolyContactInterf>(1, 2, 0.1, 0.2), 5);
  list->SetLowerIdsFirst();
  list->Sort();

  std::vector<QORIPolyInterference::InterferenceType> types;
  for (auto i = list->GetIterator(); !i.End(); ++i) types.push_back((*i)->GetInterferenceType());
  using enum QORIPolyInterference::InterferenceType;
  // Both records for the ids (1, 2) come before the clash (1, 3). Among these two the contact goes
  // first, although it was added last.
  EXPECT_EQ(types, (std::vector{Contact, Clearance, Clash}));

  const QORPolyClashInterfList clashes(*list);
  ASSERT_EQ(clashes.Size(), 1);
  const QORPolyClashInterf& clash = **clashes.GetIterator();
  EXPECT_EQ(clash.GetFirstInterferingObjectId(), 1);
  EXPECT_EQ(clash.GetSecondObjectAccuracy(), 0.3);
  EXPECT_EQ(clash.GetFirstInterferingTriangles(), nullptr);
  EXPECT_EQ(clash.GetSecondInterferingTriangles()->Size(), 1u);
  EXPECT_EQ(QORPolyContactInterfList(*list).Size(), 1) << "a clearance is no contact";

  // What is taken out of a list is not deleted with it.
  auto other = zul::MakeShared<QORPolyInterferenceList>();
  other->AddInterferences(nullptr);
  // The records move over rather than being copied, which leaves `list` empty.
  other->AddInterferences(list.get());
  EXPECT_EQ(list->Size(), 0);
  // Whoever removes a record owns it from then on. `clash` therefore stays valid here, and is
  // handed to `taken` below so that it gets deleted once.
  other->RemoveInterference(&clash);
  EXPECT_EQ(other->RemoveInterference(&clash), nullptr);
  EXPECT_EQ(other->Size(), 2);
  std::vector<std::unique_ptr<QORIPolyInterference>> taken;
  for (QORIPolyInterference* const record : other->RemoveAllInterferences()) taken.emplace_back(record);
  taken.emplace_back(const_cast<QORPolyClashInterf*>(&clash));
  // With the list gone, the records in `taken` must still be alive and in their sorted order.
  other.Reset();
  EXPECT_EQ(clash.GetFirstInterferingObjectId(), 1);
  EXPECT_EQ(taken[0]->GetInterferenceType(), Contact);
}

/// Lists that count what is asked of them.
TEST(Interference, ListsCanBeDerivedFrom) {
  struct Records final : QORPolyInterferenceList {
    int nbAdded = 0;
    mutable int nbWalks = 0;
    void AddInterference(std::unique_ptr<QORIPolyInterference> record) override {
      ++nbAdded;
      QORPolyInterferenceList::AddInterference(std::move(record));
    }
    // The size has to be read first, because the base class empties `other`.
    void AddInterferences(QORPolyInterferenceList* other) override {
      nbAdded += other->Size();
      QORPolyInterferenceList::AddInterferences(other);
    }
    Iterator GetIterator() const override {
      ++nbWalks;
      return QORPolyInterferenceList::GetIterator();
    }
  };
  struct Clashes final : QORPolyClashInterfList {
    using QORPolyClashInterfList::QORPolyClashInterfList;
    // Skips the first clash, so a caller that goes through the base class shows by the id it gets
    // whether this override was used.
    Iterator GetIterator() const override { return ++QORPolyClashInterfList::GetIterator(); }
  };
  const auto records = zul::MakeShared<Records>(), more = zul::MakeShared<Records>();
  for (const int id : {1, 2}) more->AddInterference(std::make_unique<QORPolyClashInterf>(id, 3, 0, 0));
  QORPolyInterferenceList& list = *records;
  list.AddInterferences(more.get());
  list.AddInterference(nullptr);
  // Two records came from `more` and one call passed null. Had the base class sent the moved
  // records through `AddInterference` as well, the count would be 5.
  EXPECT_EQ(records->nbAdded, 3);
  EXPECT_EQ((*list.GetIterator())->GetFirstInterferingObjectId(), 1);
  EXPECT_EQ(records->nbWalks, 1);
  const Clashes clashes(list);
  const QORPolyClashInterfList& base = clashes;
  EXPECT_EQ((*base.GetIterator())->GetFirstInterferingObjectId(), 2);
}

/// What belongs to an object follows it when the objects change places.
TEST(Interference, KeepsItsMeaningWhenTheObjectsAreSwapped) {
  QORPolyClashInterf clash(1, 2, 0, 0);
  clash.SetIsInclusionClash(QORPolyClashInterf::FirstInSecond);
  const double up[] = {0, 0, 1}, center[] = {4, 5, 6};
  clash.SetPenetrationData(0.5, up, center, QORPolyClashInterf::SecondMoves);
  clash.SwapInterferingObjects();
  double depth, direction[3], middle[3];
  clash.GetPenetrationData(depth, direction, middle);
  EXPECT_EQ(depth, 0.5);
  // Depth, direction and centre stay as they are. Since the object that moves is now called the
  // first, the direction keeps its meaning without being turned round.
  EXPECT_TRUE(std::ranges::equal(direction, up) && std::ranges::equal(middle, center));
  EXPECT_EQ(clash.IsInclusion(), QORPolyClashInterf::SecondInFirst);
  EXPECT_EQ(clash.GetDepthPenetrationDirection(), QORPolyClashInterf::FirstMoves);

  QORPolyClearanceInterf clearance(1, 2, 0, 0, 2, 0);
  QORMathPoint first, second;
  // Before any points are set, the call fails and the distance reads -1.
  EXPECT_EQ(clearance.GetMinDistancePoints(first, second), E_FAIL);
  EXPECT_EQ(clearance.GetMinDistance(), -1);
  clearance.SetMinDistancePoints({0, 0, 0}, {0, 3, 4});
  const QORMathPoint corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
  clearance.AddFirstObjectTriangle(corners);
  // The second triangle starts one corner later and shares two corners with the first. These are
  // stored once, hence 4 vertices for 2 triangles instead of 6.
  clearance.AddFirstObjectTriangle(corners + 1);
  clearance.SwapInterferingObjects();
  EXPECT_EQ(clearance.GetMinDistance(), 5);
  EXPECT_EQ(clearance.GetMinDistancePoints(first, second), S_OK);
  EXPECT_EQ(first, QORMathPoint(0, 3, 4));
  EXPECT_EQ(clearance.GetFirstObjectClearance()->GetNbTriangles(), 0);
  EXPECT_EQ(clearance.GetSecondObjectClearance()->GetNbTriangles(), 2);
  EXPECT_EQ(clearance.GetSecondObjectClearance()->GetNbVertices(), 4);

  QORPolyCollisionInterf collision(1, 2, 0, 0);
  QORMathVector mean;
  collision.GetPenetrationData(depth, mean);
  EXPECT_EQ(depth, 0) << "no points yet";
  EXPECT_EQ(mean, QORMathVector());
  using ContactPoint = QORPolyCollisionInterf::ContactPoint;
  collision.AddContactPoint(std::make_unique<ContactPoint>(ContactPoint{7, 8, {0, 0, 1}, {0, 0, 1}, 0.5}));
  collision.AddContactPoint(std::make_unique<ContactPoint>(ContactPoint{7, 8, {1, 0, 1}, {0, 0, 1}, 1.5}));
  collision.AddContactPoint(nullptr);
  collision.SwapInterferingObjects();
  collision.GetPenetrationData(depth, mean);
  // The mean of the depths 0.5 and 1.5; the null point is left out. The normal is turned round by
  // the swap.
  EXPECT_EQ(depth, 1);
  EXPECT_EQ(mean, QORMathVector(0, 0, -1));
  const ContactPoint* contact = nullptr;
  ASSERT_EQ(collision.GetContactPoint(1, contact), S_OK);
  // The swap carries the point over to the other object: from z = 1 it goes back along the old
  // normal by its depth of 0.5.
  EXPECT_EQ(contact->point, QORMathPoint(0, 0, 0.5));
  EXPECT_EQ(contact->first, 8);
  EXPECT_EQ(collision.GetContactPoint(3, first), E_FAIL);

  QORPolyACMInterf acm(1, 2, 0, 0);
  acm.AddTriangleFirstObject({{}, 2.0, true, 1});
  acm.AddTriangleFirstObject({{}, 3.0, false, 1});
  acm.SwapInterferingObjects();
  EXPECT_EQ(acm.GetAreaFirstObject(), 0);
  EXPECT_EQ(acm.GetAreaSecondObject(), 5);
  EXPECT_EQ(acm.GetTriangleSecondObject(2)->area, 3);
}

TEST(Interference, ClashesKeepTheCurvesThatTheyGave) {
  QORPolyClashInterf clash(1, 2, 0, 0);
  EXPECT_EQ(clash.GetIntersectionCurve(), nullptr);
  clash.AddIntersectionSegment({0, 0, 0}, {1, 0, 0});
  // This segment runs towards (1, 0, 0), where the first one ends. Both are joined there into one
  // curve of three vertices, whatever their directions.
  clash.AddIntersectionSegment({1, 2, 0}, {1, 0, 0});
  double length = 0;
  for (auto segment = clash.GetSegmentIterator(); !segment.End(); ++segment) {
    QORMathPoint start, end;
    segment.GetSegment(start, end);
    length += start.DistanceTo(end);
  }
  EXPECT_EQ(length, 3);
  EXPECT_EQ(clash.GetIntersectionCurve()->Get()->GetNbVertices(), 3);
  // After this call the clash still gives the same curve when asked; setting a null iterator is
  // what leaves it without one.
  clash.RemoveIntersectionCurves();
  EXPECT_EQ(clash.GetIntersectionCurve()->Get()->GetNbVertices(), 3);
  clash.SetCurveIterator(nullptr);
  EXPECT_EQ(clash.GetIntersectionCurve(), nullptr);
}

TEST(Interference, ClashesKnowTheSpaceThatBothObjectsFill) {
  QORPolyClashInterf clash(1, 2, 0, 0);
  // So far from the origin, products of three coordinates reach 6e18, beyond the 9e15 up to which
  // a double holds every whole number. The exact results below need a calculation that stays near
  // the mesh.
  const QORMathPoint low(1e6, 2e6, 3e6);
  clash.SetIntersection(test::MakeMesh(test::Box(low, low + QORMathVector(1, 2, 4))).get());
  EXPECT_EQ(clash.GetIntersectionVolume(), 8);
  EXPECT_EQ(clash.GetIntersectionCenterOfGravity(), low + QORMathVector(0.5, 1, 2));
  clash.SetIntersection(nullptr);
  EXPECT_EQ(clash.GetIntersectionVolume(), -1);
}

}  // namespace
