#include "QORIPolyPrimitiveSupport.h"
#include "QORPolyBodyCollisionDetection.h"
#include "QORPolyBodySetACMDetection.h"
#include "QORPolyBodySetCollisionDetection.h"
#include "QORPolyCellQueries.h"
#include "QORPolyInterfDepenetrationOper.h"
#include "Scenes.h"

namespace {

using namespace test;
using Collision = QORPolyCollisionInterf;

std::vector<Collision::ContactPoint> GetPoints(const Collision& collision) {
  std::vector<Collision::ContactPoint> points;
  const Collision::ContactPoint* point;
  for (unsigned i = 1; SUCCEEDED(collision.GetContactPoint(i, point)); ++i) points.push_back(*point);
  return points;
}

bool HasPointAt(const Collision& collision, const QORMathPoint& place) {
  return std::ranges::any_of(GetPoints(collision),
                             [&](const auto& each) { return each.point.DistanceTo(place) < 1e-9; });
}

TEST(Collisions, ABoxSinksIntoAPlate) {
  for (int variant = 0; variant < 8; ++variant) {
    SCOPED_TRACE(variant);
    const bool isBoxFirst = variant & 1, oneDirection = variant & 2;
    const QORMathTransformation motion = variant & 4 ? Turn : QORMathTransformation();
    const BodyPtr box = MakeBoxBody({1, 5, 4.8}, {3, 8, 9}, motion);
    const BodyPtr plate = MakeBody(Moved(Box({}, {10, 20, 5}), motion));
    Scene scene({isBoxFirst ? box : plate, isBoxFirst ? plate : box});
    QORPolyInterfCollisionOper oper;
    oper.SetOneDirectionPerCollision(oneDirection);
    const Collision& collision = RunForOne<Collision>(oper, scene);
    double depth;
    QORMathVector direction;
    collision.GetPenetrationData(depth, direction);
    EXPECT_NEAR(depth, 0.2, 1e-9);
    EXPECT_NEAR(direction * (motion * QORMathVector(0, 0, 1)), isBoxFirst ? 1 : -1, 1e-9);
    for (const double x : {1, 3})
      for (const double y : {5, 8})
        EXPECT_TRUE(HasPointAt(collision, motion * QORMathPoint(x, y, isBoxFirst ? 5 : 4.8)));
    EXPECT_EQ(collision.NumberOfWarningPoints(), 0u);
  }
}

TEST(Collisions, EdgesDeepVerticesAndInclusions) {
  // Two ridges cross each other, 0.1 deep, and no vertex is inside.
  const BodyPtr lower = MakeBody(Tetrahedron({-5, 0, 0}, {5, 0, 0}, {0, -4, -4}, {0, 4, -4}));
  const BodyPtr upper = MakeBody(Tetrahedron({0, -5, -0.1}, {0, 5, -0.1}, {-4, 0, 3.9}, {4, 0, 3.9}));
  Scene ridges({upper, lower}, Turn);
  for (const bool oneDirection : {true, false}) {
    QORPolyInterfCollisionOper oper;
    oper.SetOneDirectionPerCollision(oneDirection);
    const auto points = GetPoints(RunForOne<Collision>(oper, ridges));
    ASSERT_EQ(points.size(), 1u);
    EXPECT_NEAR(points[0].depth, 0.1, 1e-9);
    EXPECT_NEAR(points[0].point.DistanceTo(Turn * QORMathPoint()), 0, 1e-9);
  }

  // The deepest vertex of a fine ball is many leaves away from where the surfaces cross.
  const BodyPtr plate = MakeBody(Box({-9, -8, -5}, {7, 9, 0}));
  Scene ball({MakeBody(Sphere({0, 0, 0.5}, 2, 16)), plate}, Turn);
  QORPolyInterfCollisionOper oper;
  oper.DetectInclusion(true);
  EXPECT_NEAR(GetPoints(RunForOne<Collision>(oper, ball))[0].depth, 1.5, 1e-9);
  oper.SetOneDirectionPerCollision(false);
  EXPECT_GT(RunForOne<Collision>(oper, ball).NumberOfWarningPoints(), 0u);
  EXPECT_FALSE(oper.GetWarnings()->IsEmpty());

  Scene inside({MakeBody(Sphere({0, 0, -2}, 1, 2)), plate});
  oper.SetOneDirectionPerCollision(true);
  EXPECT_TRUE(RunForOne<Collision>(oper, inside).IsInclusionCollision());
}

TEST(ACM, HoldsWhatIsInsideOrCrosses) {
  const BodyPtr plate = MakeBody(Box({-9, -8, -5}, {7, 9, 0}));
  QORPolyInterfACMOper oper;
  for (const BodyPtr& box :
       {MakeBoxBody({1, 2, -1}, {3, 5, 3}), MakeBody(Exploded(Box({1, 2, -1}, {3, 5, 3})))}) {
    Scene scene({box, plate}, Turn);
    const auto& acm = RunForOne<QORPolyACMInterf>(oper, scene);
    ASSERT_EQ(acm.NumberOfTrianglesFirstObject(), 10u);
    EXPECT_NEAR(acm.GetAreaFirstObject(), 6 + 10 * 4, 1e-9);
    for (int i = 1; i <= 10; ++i)
      EXPECT_EQ(acm.GetTriangleFirstObject(i)->isCrossing, acm.GetTriangleFirstObject(i)->area != 3 && i > 2);
    EXPECT_EQ(acm.GetNbGroupsFirstObject(), 0);
  }

  // A ball of many faces: every triangle with a corner below the plate's top.
  const Soup ball = Sphere({0.1, 0.2, 0.53}, 2, 16);
  std::vector<int> faces;
  unsigned expected = 0;
  for (std::size_t t = 0; t < ball.triangles.size(); ++t) {
    faces.push_back(static_cast<int>(t / 256));
    expected += std::min({ball.Corner(t, 0).z, ball.Corner(t, 1).z, ball.Corner(t, 2).z}) < 0;
  }
  Scene scene({plate, MakeBody(ball, faces)}, Turn);
  const auto& acm = RunForOne<QORPolyACMInterf>(oper, scene);
  ASSERT_EQ(acm.NumberOfTrianglesSecondObject(), expected);
  const QORPolyACMInterf::Triangle& last = *acm.GetTriangleSecondObject(static_cast<int>(expected));
  EXPECT_TRUE(QORMathBox(*acm.GetGroupSecondObject(last.group + 1)).IsContaining(last.corners[0]));
}

TEST(Collisions, CallersHaveASay) {
  struct Ball final : QORIPolyPrimitiveSupport {};
  struct Formula final : QORPolyPenetrationDataOper {
    HRESULT ComputePenetration(const QORIPolyPrimitiveSupport*, const QORIPolyPrimitiveSupport*,
                               ClashStatus& status, Collision*& record) const override {
      status = Colliding;
      record = new Collision(70, 80, 0, 0);
      return S_OK;
    }
  } formula;
  struct WithoutSecond final : QORIPolyInterfInputFacesFilter {
    unsigned char IsFilteredOut(int first, int second, unsigned, unsigned) override {
      return first == 2 || second == 2;
    }
  };
  const BodyPtr a = MakeBody(Sphere({}, 1, 3)), b = MakeBody(Sphere({1.5, 0.1, 0}, 1, 3));
  Scene scene({a, b});
  QORPolyInterfCollisionOper oper;
  oper.SetPenetrationDataOper(formula);
  EXPECT_EQ(RunForOne<Collision>(oper, scene).GetFirstInterferingObjectId(), 1);
  oper.SetFacesFilter(zul::MakeShared<WithoutSecond>().get());
  EXPECT_EQ(RunOn(oper, scene)->Size(), 0);
  for (const BodyPtr& body : {a, b}) body->GetLayers().Add(zul::MakeShared<Ball>().get());
  EXPECT_EQ(RunForOne<Collision>(oper, scene).GetFirstInterferingObjectId(), 70);
  EXPECT_EQ(QORPolyInterfCollisionOper(oper).Run(), E_FAIL);
}

TEST(Collisions, FrontEndsGiveWhatTheOperatorsGive) {
  const BodyPtr box = MakeBoxBody({}, {2, 3, 4});
  const QORMathTransformation above = Turn * QORMathTransformation(QORMathVector(0.5, 0.7, 3.9));
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(box.get());
  QORBVHTreeSet scene;
  scene.AddTree(9, tree.get(), &above);
  scene.AddTree(4, tree.get(), &Turn);
  QORPolyInterfCollisionOper oper;
  const auto expected = GetPoints(RunForOne<Collision>(oper, scene));
  ASSERT_FALSE(expected.empty());

  QORPolyBodyCollisionDetection pair;
  EXPECT_FALSE(pair.AreColliding());
  EXPECT_EQ(pair.Run(box.get(), nullptr), E_INVALIDARG);
  for (const bool keeps : {true, false}) {
    pair.KeepTemporaryData(keeps);
    ASSERT_EQ(pair.Run(box.get(), box.get(), &above, &Turn), S_OK);
    ASSERT_TRUE(pair.AreColliding());
    EXPECT_EQ(GetPoints(**pair.GetCollisions()->GetIterator()).size(), expected.size());
    EXPECT_EQ(pair.FlushMemory(box.get()), keeps ? S_OK : S_FALSE);
  }

  QORPolyBodySetCollisionDetection set;
  set.AddObject(9, tree.get(), &above);
  set.AddObject(4, tree.get(), &Turn);
  set.SwapInterferences(true);
  ASSERT_EQ(set.Run(), S_OK);
  const Collision& swapped = **set.GetCollisions()->GetIterator();
  EXPECT_EQ(swapped.GetFirstInterferingObjectId(), 4);
  EXPECT_EQ(GetPoints(swapped)[0].direction, -expected[0].direction);
  set.ModifyObjectPosition(9, QORMathTransformation(QORMathVector(0, 0, 50)));
  EXPECT_EQ(set.Run(), S_OK);
  EXPECT_FALSE(set.AreColliding());

  QORPolyInterfACMOper acm;
  QORPolyBodySetACMDetection acmSet(scene, QORGetDefaultTolerance());
  ASSERT_EQ(acmSet.Run(), S_OK);
  EXPECT_EQ((*acmSet.GetCollisions()->GetIterator())->GetAreaFirstObject(),
            RunForOne<QORPolyACMInterf>(acm, scene).GetAreaFirstObject());
}

/// Expects so many vertices of each body, whose vectors are this one for the first and its opposite for the
/// second.
void ExpectVectors(QORPolyInterfDepenetration* region, int nbFirst, int nbSecond,
                   const QORMathVector& vector) {
  ASSERT_TRUE(region);
  EXPECT_EQ(region->GetNbVerticesOfFirstObject(), nbFirst);
  EXPECT_EQ(region->GetNbVerticesOfSecondObject(), nbSecond);
  for (region->Begin(); !region->End(); region->Next())
    EXPECT_NEAR((region->GetDepenetrationVector() - (region->GetObjectId() == 0 ? vector : -vector)).Norm(),
                0, 1e-9);
  EXPECT_EQ(region->GetObjectId(), 0xFFFFFFFF);
}

TEST(Depenetration, CarriesVerticesOut) {
  const QORMathVector up = Turn * QORMathVector(0, 0, 1);
  const QORMathTransformation aside = Turn * QORMathTransformation(QORMathVector(3, 2, 3.5));
  const BodyPtr cube = MakeBoxBody({}, {4, 4, 4}), plate = MakeBoxBody({-9, -9, -5}, {9, 9, 0.25});
  QORPolyInterfDepenetrationOper oper;
  EXPECT_EQ(oper.Run(), E_FAIL);
  EXPECT_EQ(oper.SetOperands(*cube, nullptr, 1, *plate, nullptr, 1), E_INVALIDARG);

  oper.SetOperands(*cube, &Turn, 0, *plate, &Turn, 7);
  ASSERT_EQ(oper.Run(), S_OK);
  ASSERT_TRUE(oper.GetResult());
  QORPolyInterfDepenetration* const region = (*oper.GetResult())[1];
  ExpectVectors(region, 4, 0, up * 0.25);
  region->Begin();
  EXPECT_EQ(region->GetSupportCell(), plate->GetVolume(1));

  // One corner of each cube is in the other.
  oper.SetOperands(*cube, &aside, 0, *cube, &Turn, 7);
  ASSERT_EQ(oper.Run(), S_OK);
  ExpectVectors((*oper.GetResult())[1], 1, 1, up * 0.5);

  // Two bars cross, and only their edges pass through each other.
  const BodyPtr along = MakeBoxBody({-9, -1, -0.25}, {9, 1, 2});
  const BodyPtr across = MakeBoxBody({-1, -9, -2}, {1, 9, 0});
  oper.SetOperands(*along, &Turn, 0, *across, &Turn, 7);
  ASSERT_EQ(oper.Run(), S_OK);
  QORPolyInterfDepenetration& crossing = *(*oper.GetResult())[1];
  EXPECT_EQ(crossing.GetNbVertices(), 8);
  // The nearest side of a triangle is the diagonal of a wall of the common space, which is 2 by 0.25.
  for (crossing.Begin(); !crossing.End(); crossing.Next())
    EXPECT_NEAR(crossing.GetDepenetrationVector() * up,
                (crossing.GetObjectId() == 0 ? 0.25 : -0.25) * 4 / (4 + 0.25 * 0.25), 1e-9);

  oper.SetOperands(*cube, nullptr, 0, *cube, &Turn, 7);
  EXPECT_EQ(oper.Run(), S_OK);
  EXPECT_FALSE(oper.GetResult());
}

TEST(Depenetration, RegionsAndObservers) {
  struct Log final : QORPolyInterfDepenetrationOperObserver {
    std::vector<HRESULT> codes;
    void OnConstruction(const QORTolerance&) override {}
    void OnSetOperands(QORPolyBody&, const QORMathTransformation*, int, QORPolyBody&,
                       const QORMathTransformation*, int) override {}
    void OnRun(HRESULT code, QORPolyInterfDepenetrationOper&) override { codes.push_back(code); }
    void OnGetResult(QORPolyInterfDepenetrationList*) override {}
  };
  struct Refusing final : QORProgressCallback {
    bool SetProgress(double, double) override { return false; }
  };
  const Soup leg = Box({1, 1, -0.5}, {2, 2, 3});
  std::vector<int> faces = SidesOfBox(leg);
  for (const int side : SidesOfBox(leg)) faces.push_back(side + 6);
  const Soup legs = Together({leg, Moved(leg, QORMathTransformation(QORMathVector(4, 0, 0)))});
  const Soup plate = Box({-9, -8, -5}, {9, 9, 0});
  const auto log = zul::MakeShared<Log>();
  QORPolyInterfDepenetrationOper oper;
  oper.RegisterObserver(log.get());
  for (const bool withVolumes : {true, false}) {
    oper.SetOperands(*MakeBody(legs, faces, withVolumes), nullptr, 0,
                     *MakeBody(plate, SidesOfBox(plate), withVolumes), nullptr, 1);
    ASSERT_EQ(oper.Run(), S_OK);
    ASSERT_EQ(oper.GetResult()->Size(), 2);
    ExpectVectors((*oper.GetResult())[2], 4, 0, {0, 0, 0.5});
  }
  oper.SetProgressCallback(zul::MakeShared<Refusing>().get());
  EXPECT_EQ(oper.Run(), E_ABORT);
  EXPECT_EQ(log->codes, (std::vector<HRESULT>{S_OK, S_OK, E_ABORT}));
}

}  // namespace
