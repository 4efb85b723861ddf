/*
 * Runs the clash, contact, clearance and collision operators on small bodies whose results follow
 * from how they are built, and compares records, curves, volumes, areas, distances and warnings
 * with values worked out by hand. A test builds a Scene, switches on what an operator has to
 * compute, and runs it through RunOn, RunForOne or GetType. Settings stay on an operator from one
 * run to the next, so the order of the blocks in a test counts where an operator is used again.
 * Records are read before the same operator runs again. Where a scene is placed by Turn, expected
 * points and directions go through Turn too, while lengths, areas and volumes need no change.
 */
#include <map>

#include "PlainDistances.h"
#include "QORPolyContactInterfObserver.h"
#include "QORPolyInterfClashClearanceOper.h"
#include "QORPolyInterfClashContactClearanceOper.h"
#include "QORPolyInterfCollisionOper.h"
#include "Scenes.h"
#include "Voxels.h"

namespace {

using namespace test;
using Record = QORIPolyInterference;
using Clash = QORPolyClashInterf;
using Warning = QORPolyInterferenceWarning;

// Adds up the segments one by one, so they need not be joined or come in any order. A clash
// without a curve gives 0.
double GetCurveLength(const Clash& clash) {
  double length = 0;
  for (auto segment = clash.GetSegmentIterator(); !segment.End(); ++segment) {
    QORMathPoint start, end;
    segment.GetSegment(start, end);
    length += start.DistanceTo(end);
  }
  return length;
}

/// The type of the only record; None without any.
int GetType(QORPolyInterferenceOper& oper, QORBVHTreeSet& scene) {
  // Several records give their negated number, -3 for three, so that a failed comparison also
  // shows how many there were. The list counts from 1, hence the index of the only record.
  const auto list = RunOn(oper, scene);
  return list->Size() == 0   ? Record::None
         : list->Size() == 1 ? (*list)[1]->GetInterferenceType()
                             : -list->Size();
}

TEST(Clashes, CurvesAndVolumesEqualTheirFormulas) {
  // The boxes share 1 x 1.7 x 2.9, from (3, 2.3, 1.1) to (4, 4, 4). Of the twelve edges of that
  // common box, three lie on each body alone and the other six, two along each axis, are where the
  // skins cross: 2 * (1 + 1.7 + 2.9) = 11.2.
  Scene boxes({MakeBoxBody({}, {4, 4, 4}), MakeBody(Exploded(Box({3, 2.3, 1.1}, {9, 9, 9})))}, Turn);
  // Two balls of radius 10 about 12 apart cross in a circle of radius sqrt(100 - 36) = 8 and share
  // a lens of about 871. The bodies are made of flat triangles and the second centre is slightly
  // off the axis, which is why the tolerances below are wide.
  Scene balls({MakeBody(Sphere({}, 10, 16)), MakeBody(Sphere({12, 0.1, 0.2}, 10, 16))}, Turn);
  QORPolyInterfClashOper plain;
  QORPolyInterfClashContactOper withContacts;
  // The combined operator is driven through its clash part, so both have to give the same results
  // with the same settings.
  for (QORPolyInterfClashOper* const oper : {&plain, withContacts.CastToClashOper()}) {
    oper->ComputeIntersectionCurves(true);
    oper->ComputeIntersectionVolumes(true);
    const Clash& clash = RunForOne<Clash>(*oper, boxes);
    EXPECT_NEAR(GetCurveLength(clash), 2 * (1 + 1.7 + 2.9), 1e-9);
    EXPECT_NEAR(clash.GetIntersectionVolume(), 1 * 1.7 * 2.9, 1e-9);
    EXPECT_NEAR(clash.GetIntersectionCenterOfGravity().DistanceTo(Turn * QORMathPoint(3.5, 3.15, 2.55)), 0,
                1e-9);
    EXPECT_TRUE(oper->GetWarnings()->IsEmpty());

    const Clash& lens = RunForOne<Clash>(*oper, balls);
    EXPECT_NEAR(GetCurveLength(lens), 2 * QORPI * 8, 0.3);
    EXPECT_NEAR(lens.GetIntersectionVolume(), QORPI * (4 * 10 + 12) * 8 * 8 / 12, 15);
  }
}

/// Partial results hold the first segment or pair of triangles that was found, unless everything is asked
/// for.
TEST(Clashes, PartialResultsAreShort) {
  const BodyPtr box = MakeBody(Box({}, {4, 4, 4}));
  const Soup corner = Box({3, 2.3, 1.1}, {9, 9, 9});
  // None of these scenes is turned, so that the points found can be compared directly with the
  // coordinates written here. The touching box shares only the corner (4, 4, 4), the hovering one
  // is 0.5 above the top, and the standing one rests on it.
  Scene crossing({box, MakeBody(corner)}), touching({box, MakeBody(Box({4, 4, 4}, {5, 5, 5}))}),
      hovering({box, MakeBody(Box({1, 1, 4.5}, {3, 3, 6}))}),
      standing({box, MakeBody(Box({1, 1, 4}, {3, 3, 6}))});
  for (const auto& [isPartial, isFull] : {std::pair(false, false), {true, false}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << isPartial << isFull);
    // Full mode wins over partial results: with both switched on, the curves and meshes are
    // complete again.
    const bool isShort = isPartial && !isFull;
    const auto isWhole = [](const Record& record) {
      return record.GetFirstInterferingTriangles() && record.GetSecondInterferingTriangles() &&
             record.GetFirstPosition() && record.GetSecondPosition();
    };
    QORPolyInterfClashOper plain;
    QORPolyInterfClashContactOper contacts;
    QORPolyInterfClashClearanceOper clearances;
    for (QORPolyInterfClashOper* const oper : {&plain, contacts.CastToClashOper()}) {
      oper->ComputeIntersectionCurves(true);
      oper->EnablePartialGeometricResults(isPartial);
      oper->SetFullResultMode(isFull);
      const Clash& clash = RunForOne<Clash>(*oper, crossing);
      // Triangles and positions are recorded in full mode alone. The first combination, neither
      // partial nor full, has a complete curve and still lacks them.
      EXPECT_EQ(isWhole(clash), isFull);
      if (isShort) {
        QORMathPoint ends[2];
        auto segment = clash.GetSegmentIterator();
        segment.GetSegment(ends[0], ends[1]);
        // The single segment may be any part of the curve, so only its place is checked: both ends
        // have to lie on the skin of the second box.
        for (const QORMathPoint& end : ends) EXPECT_LT(test::Distance(end, corner), 1e-12);
        EXPECT_TRUE((++segment).End());
      } else {
        EXPECT_NEAR(GetCurveLength(clash), 2 * (1 + 1.7 + 2.9), 1e-9);
      }
    }
    // Where two bodies touch in a point there is no curve, but a place to show.
    auto segment = RunForOne<Clash>(plain, touching).GetSegmentIterator();
    // This has to stop the test on failure, because the segment is read next and an iterator at
    // its end has none to give. The single segment for a touching point has the length 0, with
    // both ends in the common corner.
    ASSERT_EQ(segment.End(), !isShort);
    if (isShort) {
      QORMathPoint start, end;
      segment.GetSegment(start, end);
      EXPECT_EQ(start, QORMathPoint(4, 4, 4));
      EXPECT_EQ(end, start);
    }

    // The contact operator still has the partial and full settings from the loop above, while the
    // clearance operator gets its own below. Its tolerance of 1 takes in the gap of 0.5.
    contacts.ComputeContactMeshes(true);
    const auto& contact = RunForOne<QORPolyContactInterf>(contacts, standing);
    clearances.EnablePartialGeometricResults(isPartial);
    clearances.SetFullResultMode(isFull);
    clearances.SetClearanceTolerance(1);
    clearances.ComputeClearanceMeshes(true);
    const auto& clearance = RunForOne<QORPolyClearanceInterf>(clearances, hovering);
    EXPECT_EQ(isWhole(contact), isFull);
    EXPECT_EQ(isWhole(clearance), isFull);
    // A short result has exactly one triangle on each side, for contacts and clearances alike. A
    // complete one must have another number, and it is not said which.
    for (const auto& mesh : {contact.GetFirstObjectContact(), contact.GetSecondObjectContact(),
                             clearance.GetFirstObjectClearance(), clearance.GetSecondObjectClearance()})
      EXPECT_EQ(mesh->GetNbTriangles() == 1, isShort);
  }
}

TEST(Clashes, VolumesOfDoubtfulBodiesComeWithWarnings) {
  // The counter is atomic because an operator may work with several threads and report from any of
  // them.
  struct Heard final : QORIPolyInterfWarningObserver {
    std::atomic<int> warnings = 0;
    void ProcessWarning(const QORPolyInterferenceWarning*) override { ++warnings; }
  } heard;
  // Without its last triangle the box has a hole, so no volume is enclosed in the strict sense.
  // The same soup is then declared as a skin and as a solid, and the reason given has to follow
  // the declaration.
  Soup open = Box({1, 1, 1}, {3, 3, 3});
  open.triangles.pop_back();
  QORPolyInterfClashOper oper;
  oper.ComputeIntersectionVolumes(true);
  oper.AttachObserver(&heard);
  for (const bool isSolid : {false, true}) {
    Scene scene({MakeBody(Box({}, {2, 2.1, 2.2})), MakeBodyWithSag(open, 0, isSolid)});
    const Clash& clash = RunForOne<Clash>(oper, scene);
    // The pair is asked for as 2 and 1, against the order of the scene. The doubtful body is still
    // told as the second object, so the order of the question does not swap the roles.
    const auto* const warnings = oper.GetWarnings()->GetObjectPairWarnings(2, 1);
    ASSERT_TRUE(warnings);
    const Warning::WarningType type = (*warnings)[0]->GetSecondObjectWarning();
    // A hole in a declared solid may be noticed as such or only when the intersection fails, and
    // both are accepted. For a skin there is one reason and no intersection body either.
    EXPECT_TRUE(isSolid ? type == Warning::NotClosed || type == Warning::IntersectionFailed
                        : type == Warning::NotASolid);
    EXPECT_TRUE(isSolid || !clash.GetIntersection());
  }
  // Each of the two runs is heard once, since the observer stays attached while the scenes change.
  EXPECT_EQ(heard.warnings, 2);
}

TEST(Clashes, InclusionsAreToldApart) {
  const auto twoBoxes = [](const Soup& a, const Soup& b) {
    // A box has twelve triangles, so the first twelve entries put the first box into face 0 and
    // the rest put the second into face 1. The soups have to be joined in that same order.
    std::vector<int> faces(24, 0);
    std::fill(faces.begin() + 12, faces.end(), 1);
    return MakeBody(Together({a, b}), faces);
  };
  const Soup big = Box({}, {10, 10, 10}), small = Box({1, 1, 1}, {2, 2, 2}),
             other = Box({4, 4, 4}, {5, 5, 5});
  const Soup left = Box({-5, 0, 0}, {-1, 10, 10}), right = Box({11, 0, 0}, {15, 10, 10});
  Soup holed = big;
  holed.triangles.pop_back();
  // Stands for a run without any record, and so must differ from the inclusion states a record can
  // have.
  constexpr int None = -1;
  // The fourth case puts the small box into the gap between two others, inside the box around both
  // but in neither. The fifth puts a box of side 1 into a cavity of side 3, where it is surrounded
  // by material without lying in it. In the last two the container is doubtful: a hole still
  // allows an inclusion, with a warning, while a mere skin gives the warning alone.
  const struct {
    BodyPtr first, second;
    int status;
    Warning::WarningType warning;
  } cases[] = {
      {MakeBody(small), MakeBody(big), Clash::FirstInSecond, Warning::NoWarning},
      {MakeBody(big), twoBoxes(small, other), Clash::SecondInFirst, Warning::NoWarning},
      {twoBoxes(small, right), MakeBody(big), Clash::PartialInclusion, Warning::NoWarning},
      {MakeBody(small), twoBoxes(left, right), None, Warning::NoWarning},
      {MakeBody(other), MakeBody(Together({big, Reversed(Box({3, 3, 3}, {6, 6, 6}))})), None,
       Warning::NoWarning},
      {MakeBody(other), MakeBodyWithSag(holed, 0), Clash::FirstInSecond, Warning::OpenContainer},
      {MakeBody(other), MakeBodyWithSag(big, 0, false), None, Warning::SurfacicContainer},
  };
  QORPolyInterfClashOper plain;
  QORPolyInterfClashContactOper withContacts;
  for (QORPolyInterfClashOper* const oper : {&plain, withContacts.CastToClashOper()})
    for (const auto& each : cases) {
      SCOPED_TRACE(&each - cases);
      Scene scene({each.first, each.second}, Turn);
      // Without the search for inclusions there must be no record, because the skins do not meet
      // in any of these cases. That shows that the records further down come from inclusion and
      // not from crossing walls.
      oper->DetectInclusion(false);
      EXPECT_EQ(GetType(*oper, scene), Record::None);
      oper->DetectInclusion(true);
      oper->ComputeCompleteInclusion(true);
      oper->AddWarningForSurfacicInclusion(true);
      const auto list = RunOn(*oper, scene);
      EXPECT_EQ(list->Size() ? static_cast<Clash*>((*list)[1])->IsInclusion() : None, each.status);
      const auto warning = oper->GetWarnings()->GetIterator();
      // Only the warning about the second object is read, which is enough because the doubtful
      // containers stand second in the table.
      EXPECT_EQ(warning.End() ? Warning::NoWarning : (*warning)->GetSecondObjectWarning(), each.warning);
    }

  // What one pair has shown says nothing about the next.
  Scene three({MakeBody(big), MakeBody(Box({9, 9, 9}, {12, 12, 12})), MakeBody(small)});
  // One thread works through the pairs in turn, so anything left over from the crossing pair would
  // reach the included one. The search for inclusions is still on from the loop above, and the box
  // of side 1 has to bring its own volume of 1.
  plain.SetMaximalNumberOfThreads(1);
  plain.ComputeIntersectionVolumes(true);
  const auto list = RunOn(plain, three);
  ASSERT_EQ(list->Size(), 2);
  EXPECT_EQ(static_cast<Clash*>((*list)[2])->IsInclusion(), Clash::SecondInFirst);
  EXPECT_NEAR(static_cast<Clash*>((*list)[2])->GetIntersectionVolume(), 1, 1e-12);
}

// Whether walls that are flush still meet after a turn is a matter of rounding; what is inside must not be.
TEST(Clashes, FlushWallsDoNotDecideInclusions) {
  const BodyPtr container = MakeBoxBody({0, 0, 2}, {2, 4, 6});
  // Both parts share the plane x = 0 with the container, one from within and one from outside.
  const BodyPtr inner = MakeBoxBody({0, 1, 3}, {1, 3, 4}), outer = MakeBoxBody({-1, 1, 3}, {0, 3, 4});
  QORPolyInterfClashOper oper;
  oper.DetectInclusion(true);
  QORPolyInterfCollisionOper collisions;
  collisions.DetectInclusion(true);
  Random random(5);
  for (int round = 0; round < 200; ++round) {
    SCOPED_TRACE(round);
    const QORMathTransformation motion = RandomMotion(random);
    for (const BodyPtr& part : {inner, outer}) {
      // The part slides along the wall, so that the two objects are placed with different roundings.
      const QORMathTransformation slid = motion * QORMathTransformation(QORMathVector(0, 0.3, 0.7));
      Scene scene({container}, motion);
      ASSERT_EQ(scene.AddPolyBody(2, *part, &slid), S_OK);
      const auto list = RunOn(oper, scene);
      // The inner part must give exactly one record from both operators, whether its wall is found
      // to cross or not. The outer one may or may not be reported, depending on rounding, but
      // never as an inclusion.
      if (part == inner) {
        EXPECT_EQ(list->Size(), 1);
        EXPECT_EQ(RunOn(collisions, scene)->Size(), 1);
      } else if (list->Size() > 0) {
        EXPECT_EQ(static_cast<Clash*>((*list)[1])->IsInclusion(), Clash::NoInclusion);
      }
    }
  }
}

TEST(Contacts, DependOnGapAndAccuracyAlone) {
  // Both boxes have the sag, so the two add up: with 0.1 each, gaps and depths below 0.2 are
  // contacts. A gap of 0.15 touches and 0.25 is free, while a depth of 0.15 touches and 0.25
  // clashes. With a sag of 0 even 1e-4 separates the bodies.
  const struct {
    double sag, gap;
    int type;
  } cases[] = {{0, 0, Record::Contact},      {0, 1e-4, Record::None},       {0, -0.01, Record::Clash},
               {0.1, 0.15, Record::Contact}, {0.1, -0.15, Record::Contact}, {0.1, 0.25, Record::None},
               {0.1, -0.25, Record::Clash}};
  Random random(3);
  for (int round = 0; round < 8; ++round) {
    // Every third round the bodies are made in other units, and placed by a transformation that scales.
    const double unit = round % 3 == 1 ? 25.4 : 1;
    // The bodies shrink by the unit and the position of the scene enlarges them again, so the gap
    // comes out as written. The sag is divided in the same way, and has to be scaled by the
    // operator together with the body: 0.1 / 25.4 becomes 0.1 again.
    const QORMathTransformation motion = QORMathTransformation::Scaling(1 / unit) *
                                         (round == 0 ? QORMathTransformation() : RandomMotion(random));
    for (const auto& each : cases) {
      SCOPED_TRACE(testing::Message() << round << " " << &each - cases);
      // The upper box stands within the lower one's top, or flush with two of its sides.
      const double inset = round % 4 < 2 ? 0 : 1;
      // The inset changes every two rounds and the granularity every round, so four rounds in a
      // row cover all pairs of them.
      Scene scene(
          {MakeBodyWithSag(Moved(Box({}, {10, 10, 5}), motion), each.sag / unit),
           MakeBodyWithSag(Moved(Box({inset, inset, 5 + each.gap}, {4, 6, 9}), motion), each.sag / unit)},
          QORMathTransformation::Scaling(unit));
      QORPolyInterfClashContactOper oper;
      oper.DetectInclusion(true);
      oper.SetGranularityLevel(round % 2 ? Record::OnePerRegion : Record::OnePerObjects);
      EXPECT_EQ(GetType(oper, scene), each.type);
    }
  }
}

TEST(Contacts, PinsThinnerThanTheirAccuracyClashWhereTheyGoThrough) {
  constexpr double Sag = 0.1, Low = -25, High = 25;
  for (const int nbSides : {3, 4, 12, 60})
    for (const double radius : {0.02, 0.09, 0.11, 1.0}) {
      SCOPED_TRACE(testing::Message() << nbSides << " sides, radius " << radius);
      const auto makePin = [&](const QORMathTransformation& place) {
        // Points 2i and 2i + 1 are the lower and upper end of edge i. Each side takes two
        // triangles, and from the third edge on each edge adds one triangle to a fan at either
        // end, 0 being the tip below and 1 above. The two fans run in opposite senses, so that
        // both face outwards with the sides.
        Soup pin;
        for (const QORMathPoint2D& p : RegularPolygon(nbSides, radius))
          pin.points.insert(pin.points.end(), {{p.x, p.y, Low}, {p.x, p.y, High}});
        for (int i = 0; i < nbSides; ++i) {
          const int a = 2 * i, b = 2 * ((i + 1) % nbSides);
          pin.triangles.insert(pin.triangles.end(), {{a, b, b + 1}, {a, b + 1, a + 1}});
          if (i > 1) pin.triangles.insert(pin.triangles.end(), {{0, a, a - 2}, {1, a - 1, a + 1}});
        }
        return MakeBodyWithSag(Moved(pin, place), Sag);
      };
      const BodyPtr block = MakeBodyWithSag(Box({-20, -20, -5}, {20, 20, 5}), Sag);
      // Upright through the block, and lying on it, sunk to the middle or by its accuracy.
      const QORMathTransformation through(QORMathVector(1, 2, 0)),
          lying = QORMathTransformation(QORMathVector(0, 0, 5 + radius - std::min(radius, Sag))) *
                  QORMathTransformation(QORPI / 2, QORMathLine({}, QORMathVector(0, 1, 0)));
      for (const auto& [place, type] : {std::pair(through, Record::Clash), {lying, Record::Contact}}) {
        QORPolyInterfClashContactOper oper;
        Scene scene({block, makePin(place)}, Turn);
        EXPECT_EQ(GetType(oper, scene), type);
      }
    }
}

TEST(Contacts, APlateSunkByLessThanBothAccuraciesTouches) {
  constexpr double Sag = 0.1;
  const BodyPtr block = MakeBodyWithSag(Box({-20, -20, -5}, {20, 20, 5}), Sag);
  // The plate's top is level with the block's, so the plate lies wholly within the block and the
  // depth is its whole thickness. Both have a sag of 0.1, so the limit is 0.2: 0.19 still touches,
  // 0.25 does not.
  for (const auto& [depth, type] :
       {std::pair(0.15, Record::Contact), {0.19, Record::Contact}, {0.25, Record::Clash}}) {
    Scene scene({block, MakeBodyWithSag(Box({-3, -3, 5 - depth}, {3, 3, 5}), Sag)}, Turn);
    QORPolyInterfClashContactOper oper;
    EXPECT_EQ(GetType(oper, scene), type) << depth;
  }
}

TEST(Contacts, WhatFitsExactlyTouches) {
  constexpr int N = Voxels::N;
  Random random(5);
  for (int round = 0; round < 50; ++round) {
    SCOPED_TRACE(round);
    // The rest of the block is made turned by half a turn, so that many squares are cut along the other
    // diagonal.
    const Voxels body(random);
    // The random filling does not matter, because the loop visits each mirrored place once and
    // overwrites it with the opposite of the body's cube.
    Voxels rest(random);
    bool* border = nullptr;  // a cube of the body beside one of the rest
    for (int i = 0; i < N * N * N; ++i) {
      const bool* const cube = &body.filled[i / N / N][i / N % N][i % N];
      // Half a turn about the middle axis takes the cube at x, y to N - 1 - x, N - 1 - y and
      // leaves z alone. Storing the rest mirrored in this way makes it fill exactly the gaps of
      // the body once it is turned.
      bool& mate = rest.filled[N - 1 - i / N / N][N - 1 - i / N % N][i % N];
      mate = !*cube;
      // Looks one step back along z, which stays in the same column because z is above 0. The
      // place remembered is empty in the rest now, and next to a cube that is filled there.
      if (i % N > 0 && *cube && !cube[-1]) border = &mate;
    }
    if (!border) continue;
    const QORMathTransformation halfTurn(
        QORPI, QORMathLine(QORMathPoint(N / 2.0, N / 2.0, 0), QORMathVector(0, 0, 1)));
    const QORMathTransformation motion = RandomMotion(random);
    const BodyPtr first = MakeBody(Moved(body.Skin(), motion));
    // Builds the skin of the rest anew on each call, so that the cube added between the two calls
    // is seen.
    const auto meet = [&] {
      QORPolyInterfClashContactOper oper;
      oper.DetectInclusion(true);
      Scene scene({first, MakeBody(Moved(rest.Skin(), motion * halfTurn))});
      return GetType(oper, scene);
    };
    EXPECT_EQ(meet(), Record::Contact);
    *border = true;
    // Body and rest now both fill one cube, so that they share a volume of 1 where they only
    // touched before.
    EXPECT_EQ(meet(), Record::Clash);
  }
}

TEST(Contacts, SpecialPairs) {
  QORPolyInterfClashContactOper oper;
  oper.DetectInclusion(true);
  const Soup box = Box({}, {4, 4, 4});
  // Two equal bodies in one place have no walls that cross, and still share their whole volume.
  Scene twins({MakeBody(box), MakeBody(box)}, Turn);
  EXPECT_EQ(GetType(oper, twins), Record::Clash);
  // All triangles of both touch, so that only a point inside can tell.
  Scene wedges({MakeBody(Tetrahedron({}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1})),
                MakeBody(Tetrahedron({}, {1, 0, 0}, {0, 1, 0}, {0, 0, -1}))},
               Turn);
  EXPECT_EQ(GetType(oper, wedges), Record::Contact);

  // A skin may lie on a solid with either of its sides.
  Random random(1);
  const Soup sheet = Sheet(6, 6, 2, 2, 0, random);
  // The heights 0 and 4 are the bottom and the top of the box, where the skin only lies on it. At
  // 2 it cuts through the middle.
  for (const double height : {0.0, 2.0, 4.0}) {
    Scene scene({MakeBody(box), MakeBody(Moved(sheet, QORMathTransformation(QORMathVector(-1, -1, height))))},
                Turn);
    EXPECT_EQ(GetType(oper, scene), height == 2 ? Record::Clash : Record::Contact) << height;
  }

  // Faces with normals of their own, of which only some touch at a corner.
  const auto withNormals = [](const QORMathPoint& low, const QORMathPoint& high) {
    // Each face is flat, so the normal of its first triangle holds for its four vertices. The
    // layer has to be added before it can be filled, and both triangles and vertices count from 1.
    const BodyPtr body = MakeBoxBody(low, high);
    for (const QORPolyFace* const face : body->GetFaces()) {
      static_cast<QORPolyMeshImpl*>(face->GetMesh())->AddVertexNormalLayer();
      QORMathPoint a, b, c;
      face->GetMesh()->GetTrianglePoints(1, a, b, c);
      for (int v = 1; v <= 4; ++v)
        face->GetMesh()->GetVertexNormalLayer()->Set(v, ((b - a) ^ (c - a)).Normalized());
    }
    return body;
  };
  // At 4 the second box rests on the first and sticks out over its side; at 3.9 it sinks in by
  // 0.1. The search for topological contacts must not change either answer.
  for (const bool topological : {false, true})
    for (const double z : {4.0, 3.9}) {
      oper.ComputeTopologicalContacts(topological);
      Scene scene({withNormals({}, {4, 4, 4}), withNormals({1, 1, z}, {3, 6, 6})}, Turn);
      EXPECT_EQ(GetType(oper, scene), z == 4 ? Record::Contact : Record::Clash);
    }

  // The boxes share a cube of side 1, which counts as a contact once clashes are to be taken as
  // such. This comes last, as the setting stays on the operator and would turn the clashes
  // expected above into contacts.
  Scene crossing({MakeBody(box), MakeBody(Box({3, 3, 3}, {5, 5, 5}))});
  oper.DetectInclusion(false);
  oper.ComputeClashAsContact(true);
  EXPECT_EQ(GetType(oper, crossing), Record::Contact);
}

TEST(Contacts, AreNotMeasuredForAPlainYesOrNo) {
  QORPolyInterfClashContactOper oper;
  oper.StopAtFirstInterference(true);
  oper.ComputeClashAsContact(true);
  // The second and third box stand apart from each other and at the same gap from the first. Both
  // would interfere at -1 and 0, so a count of 1 shows that the run stopped after the first.
  for (const auto& [gap, count] : std::map<double, int>{{-1, 1}, {0, 1}, {0.1, 0}}) {
    Scene scene({MakeBody(Box({}, {4, 4, 4})), MakeBody(Box({4 + gap, 1, 1}, {8, 2, 2})),
                 MakeBody(Box({4 + gap, 2.5, 1}, {8, 3, 2}))},
                Turn);
    EXPECT_EQ(RunOn(oper, scene)->Size(), count) << gap;
  }
}

/// The first two boxes touch, and the other two clash.
TEST(Contacts, TheirObserverHearsOfNothingElse) {
  struct Counter final : QORPolyContactInterfObserver {
    std::atomic<int> contacts = 0;
    void ProcessContactInterference(QORPolyContactInterf*) override { ++contacts; }
    void ProcessTrianglePair(QORPolyInterfDecoratedTriangle&, QORPolyInterfDecoratedTriangle&,
                             const QORMathPoint* const) override {}
  } counter;
  Scene scene({MakeBody(Box({}, {4, 4, 4})), MakeBody(Box({4, 0, 0}, {8, 4, 4})),
               MakeBody(Box({7, 1, 1}, {9, 2, 2}))});
  QORPolyInterfClashContactOper oper;
  oper.AttachObserver(&counter);
  EXPECT_EQ(RunOn(oper, scene)->Size(), 2);
  EXPECT_EQ(counter.contacts, 1);
}

TEST(Contacts, ChooserAndStability) {
  // Gives the same accuracy whatever the operator proposes, so that the test alone sets the limit.
  struct Fixed final : QORPolyInterfClashContactOper::AccuracyChooser {
    double accuracy = 0;
    double ChooseAccuracy(double) override { return accuracy; }
  } chooser;
  Scene scene({MakeBody(Box({}, {4, 4, 4})), MakeBody(Box({0, 0, 5}, {4, 4, 9}))});
  QORPolyInterfClashContactOper oper;
  oper.SetContactAccuracyChooser(&chooser);
  oper.CheckInterferenceStability(true);
  oper.ComputeWitnessPoints(true);
  // The boxes are 1 apart and the accuracy counts for each of them, so contact begins at 0.5. 0.48
  // and 0.52 fall on either side of that and are close enough to be reported as unstable; 0.3 and
  // 0.7 are not.
  const struct {
    double accuracy;
    int type;
    bool isStable;
  } cases[] = {{0.3, Record::None, true},
               {0.48, Record::None, false},
               {0.52, Record::Contact, false},
               {0.7, Record::Contact, true}};
  for (const auto& each : cases) {
    chooser.accuracy = each.accuracy;
    EXPECT_EQ(GetType(oper, scene), each.type) << each.accuracy;
    EXPECT_EQ(oper.GetWarnings()->IsEmpty(), each.isStable) << each.accuracy;
  }
  // The contacts left are those of the last case. The scene is not turned, so the way from the
  // first to the second witness is the gap itself, 1 along z.
  QORMathPoint onFirst, onSecond;
  ASSERT_EQ((*oper.GetContacts()->GetIterator())->GetTwoPointsInContact(onFirst, onSecond), S_OK);
  EXPECT_NEAR((onSecond - onFirst - QORMathVector(0, 0, 1)).Norm(), 0, 1e-12);
}

TEST(Contacts, WitnessesAreTheClosestPoints) {
  // One of many pins stands on a large plate, and the others hover a little above it.
  constexpr int NbPins = 8;
  // The gap is twenty times smaller than the sag, so all the pins count as touching, and only the
  // exact distance tells which of them stands on the plate.
  const double size = 1e4, gap = 5e-4, sag = 1e-2;
  const BodyPtr plate = MakeBodyWithSag(Box({0, 0, -size}, {size, size, 0}), sag);
  for (int standing = 0; standing < NbPins; ++standing) {
    Soup pins;
    for (int k = 0; k < NbPins; ++k) {
      const double x = (k + 0.25) * size / NbPins, low = k == standing ? 0 : gap;
      pins = Together({pins, Box({x, size / 4, low}, {x + size / 20, size / 2, size})});
    }
    Scene scene({plate, MakeBodyWithSag(pins, sag)});
    QORPolyInterfClashContactOper oper;
    oper.ComputeWitnessPoints(true);
    QORMathPoint onPlate, onPin;
    ASSERT_EQ(RunForOne<QORPolyContactInterf>(oper, scene).GetTwoPointsInContact(onPlate, onPin), S_OK);
    // The tolerance is a hundredth of the gap, so a witness on a hovering pin, 5e-4 away, fails.
    EXPECT_NEAR(onPlate.DistanceTo(onPin), 0, gap / 100) << standing;
  }
}

TEST(RefinedAreas, EqualTheirFormulas) {
  // The upper box sticks out 2 over the edge at x = 10, so only 3 x 4 of its bottom lies on the
  // lower one.
  Scene stacked({MakeBody(Box({}, {10, 10, 5})), MakeBoxBody({7, 2, 5}, {12, 6, 9})}, Turn);
  QORPolyInterfClashContactOper contacts;
  contacts.ComputeRefinedContactAreas(true);
  const auto& contact = RunForOne<QORPolyContactInterf>(contacts, stacked);
  EXPECT_NEAR(GetArea(contact.GetFirstObjectRefinedContactArea()), 3 * 4, 1e-5);
  EXPECT_NEAR(GetArea(contact.GetSecondObjectRefinedContactArea()), 3 * 4, 1e-5);

  // A box hovers 0.6 above a plate, so that a clearance of 1 reaches 0.8 beyond it there and 0.4 up its
  // sides.
  Scene hovering({MakeBody(Box({}, {10, 10, 5})), MakeBody(Box({3, 2, 5.6}, {5, 5, 9}))}, Turn);
  QORPolyInterfClashClearanceOper oper;
  oper.SetClearanceTolerance(1);
  oper.ComputeRefinedClearanceAreas(true);
  oper.ComputeClearanceMeshes(true);
  oper.ComputeMinDistance(true);
  const auto& gap = RunForOne<QORPolyClearanceInterf>(oper, hovering);
  EXPECT_NEAR(gap.GetMinDistance(), 0.6, 1e-12);
  // Sideways reach is sqrt(1 - 0.36) = 0.8. The strip of that width around the bottom of 2 x 3 has
  // four straight parts, 10 * 0.8 in all, and four quarter circles that make up one disc: 6 + 8 +
  // 2.01.
  EXPECT_NEAR(GetArea(gap.GetFirstObjectRefinedClearanceArea()), 6 + 10 * 0.8 + QORPI * 0.64, 0.16);
  EXPECT_NEAR(GetArea(gap.GetSecondObjectRefinedClearanceArea()), 6 + 10 * 0.4, 0.1);
  // The mesh takes whole triangles, unlike the refined area: two of the bottom and two of each of
  // the four sides. The top is 4 above the plate and out of reach.
  EXPECT_EQ(gap.GetSecondObjectClearance()->GetNbTriangles(), 10);

  // The cap of a ball that is within 2 of a plane 1 away has the height 1.
  Scene ball({MakeBody(Box({-20, -20, -5}, {20, 20, 0})), MakeBody(Sphere({0, 0, 6}, 5, 24))}, Turn);
  oper.SetClearanceTolerance(2);
  const auto& cap = RunForOne<QORPolyClearanceInterf>(oper, ball);
  EXPECT_NEAR(GetArea(cap.GetSecondObjectRefinedClearanceArea()), 2 * QORPI * 5, 0.31);
  // A point of the plane is within 2 of the ball when it is within 7 of the centre, which is 6
  // above the plane. That is a disc with the squared radius 49 - 36 = 13.
  EXPECT_NEAR(GetArea(cap.GetFirstObjectRefinedClearanceArea()), QORPI * (49 - 36), 0.41);
}

TEST(Penetration, IsTheShortestWayOut) {
  // The small box is nearer to lying wholly inside than to being free.
  const BodyPtr big = MakeBody(Box({}, {20, 20, 10})), small = MakeBody(Box({5, 6, 7}, {9, 11, 10.5}));
  // Six variants pair both orders of the bodies with all three modes, since 2 and 3 have no common
  // factor. The last two go through the combined operator.
  for (int variant = 0; variant < 6; ++variant) {
    SCOPED_TRACE(variant);
    const bool isSmallFirst = variant % 2;
    const auto mode = static_cast<QORPolyInterfClashOper::PenetrationVectorDirection>(variant % 3);
    Scene scene({isSmallFirst ? small : big, isSmallFirst ? big : small}, Turn);
    QORPolyInterfClashOper plain;
    QORPolyInterfClashContactOper withContacts;
    QORPolyInterfClashOper& oper = variant < 4 ? plain : withContacts;
    oper.ComputePenetrationVectors(true);
    oper.SetPenetrationVectorDirection(mode);
    const Clash& clash = RunForOne<Clash>(oper, scene);
    double depth;
    QORMathVector direction, center;
    clash.GetPenetrationData(depth, &direction[0], &center[0]);
    const bool firstMoves = clash.GetDepthPenetrationDirection() == Clash::FirstMoves;
    // In mode 0 the small box moves, wherever it stands in the scene. Modes 1 and 2 name the first
    // and the second object regardless of size.
    EXPECT_EQ(firstMoves, mode == 0 ? isSmallFirst : mode == 1);
    // The small box starts at 7 and the big one ends at 10, so 3 upwards frees it, while the ways
    // sideways are much longer. If the big box moves instead, it goes down by as much.
    EXPECT_NEAR(depth, 3, 1e-7);
    EXPECT_NEAR(direction * (Turn * QORMathVector(0, 0, 1)), firstMoves == isSmallFirst ? 1 : -1, 1e-9);
    EXPECT_NEAR((center - (Turn * QORMathPoint(7, 8.5, 10)).ToVector()).Norm(), 0, 1e-9);
    // Carries out the move that was reported. The shift stands left of Turn because the direction
    // is given in the coordinates of the scene and not of the body.
    scene.ModifyTreePosition(firstMoves ? 1 : 2, QORMathTransformation(direction * depth) * Turn);
    EXPECT_NE(GetType(oper, scene), Record::Clash);
  }
}

/// Boxes come free soonest along a normal of a face, or across an edge of each.
double GetDepthOfBoxes(const Soup& a, const Soup& b, const QORMathTransformation& turnOfB) {
  const QORMathVector axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  std::vector<QORMathVector> ways(axes, axes + 3);
  // Three normals of the first box, three of the second and nine products of edges make fifteen
  // ways. A product has a direction only if its two edges are not parallel, so the turn has to be
  // a general one.
  for (const QORMathVector& axis : axes) {
    ways.push_back(turnOfB * axis);
    for (const QORMathVector& other : axes) ways.push_back((other ^ (turnOfB * axis)).Normalized());
  }
  double depth = HUGE_VAL;
  for (const QORMathVector& way : ways)
    for (const double sense : {1, -1}) {
      // The depth along a way is the far end of the first box less the near end of the second:
      // from 10 and 8 it takes 2. Both senses are tried, because leaving forwards and backwards
      // can differ.
      double reach = -HUGE_VAL, start = HUGE_VAL;
      for (const QORMathPoint& p : a.points) reach = std::max(reach, p.ToVector() * way * sense);
      for (const QORMathPoint& p : b.points) start = std::min(start, p.ToVector() * way * sense);
      depth = std::min(depth, reach - start);
    }
  return depth;
}

TEST(Penetration, LeadsOutAcrossEdgesToo) {
  Random random(8);
  const Soup big = Box({-10, -10, -10}, {10, 10, 10});
  for (int round = 0; round < Cases(40); ++round) {
    const QORMathTransformation turn = RandomMotion(random);
    // Takes the shift of the turn away again, so that the centre of the small box lies 14 from
    // that of the big one in a random direction.
    const QORMathVector shift =
        RandomMotion(random) * QORMathVector(14, 0, 0) - (turn * QORMathPoint()).ToVector();
    const Soup small = Moved(Box({-7, -5, -4}, {7, 5, 4}), QORMathTransformation(shift) * turn);
    Scene scene({MakeBody(big), MakeBody(small)}, Turn);
    QORPolyInterfClashOper oper;
    oper.ComputePenetrationVectors(true);
    double depth;
    QORMathVector direction, center;
    RunForOne<Clash>(oper, scene).GetPenetrationData(depth, &direction[0], &center[0]);
    const double least = GetDepthOfBoxes(big, small, turn);
    // No way out can be shorter than the least over the fifteen, but the operator may find one up
    // to 5 % longer.
    EXPECT_GT(depth, least * (1 - 1e-9)) << round;
    EXPECT_LT(depth, least * 1.05) << round;
  }
}

TEST(Penetration, TheSecondOfTwoEqualPartsMoves) {
  const BodyPtr rod = MakeBody(Box({-9, -2, -1}, {9, 2, 1}));
  Scene scene({rod, rod});
  Random random(9);
  for (int round = 0; round < 40; ++round) {
    for (const int id : {1, 2}) {
      const QORMathTransformation motion = RandomMotion(random);
      // Takes the shift out of the motion, so that the middles of both rods stay at the origin and
      // the rods overlap in each round.
      scene.ModifyTreePosition(id, QORMathTransformation(QORMathPoint() - motion * QORMathPoint()) * motion);
    }
    QORPolyInterfClashOper oper;
    oper.ComputePenetrationVectors(true);
    EXPECT_EQ(RunForOne<Clash>(oper, scene).GetDepthPenetrationDirection(), Clash::SecondMoves) << round;
  }
}

TEST(Penetration, LeadsOutIntoANotch) {
  // A bar comes free in a corner that is cut out of a block, 3 away along two axes at once.
  const Soup block = Prism({{-20, -20}, {20, -20}, {20, 1.5}, {2, 1.5}, {2, 20}, {-20, 20}}, -20, 20);
  Scene scene({MakeBody(block), MakeBody(Box({-1, -1.5, -30}, {1, 1.5, 30}))}, Turn);
  QORPolyInterfClashOper oper;
  oper.ComputePenetrationVectors(true);
  double depth;
  QORMathVector direction, center;
  RunForOne<Clash>(oper, scene).GetPenetrationData(depth, &direction[0], &center[0]);
  // The bar's lower corner has to go from (-1, -1.5) to (2, 1.5). Along either axis alone it would
  // take more than 20, so the shortest way is slanted.
  EXPECT_NEAR(depth, 3 * std::sqrt(2), 1e-6);
}

TEST(Regions, EachGetsItsRecord) {
  // Two legs of one body sink into a plate, by 1 and by 2.
  Random random(1);
  const Soup legs = Together({Box({2.2, 2.3, -1}, {3.2, 3.3, 30}), Box({16.2, 16.3, -2}, {17.2, 17.3, 30})});
  Scene scene({MakeBody(Box({-30, -30, -9}, {50, 50, 0})), MakeBody(legs)}, Turn);
  for (const auto granularity : {Record::OnePerObjects, Record::OnePerRegion}) {
    QORPolyInterfClashOper oper;
    oper.SetGranularityLevel(Record::OnePerRegion);
    oper.SetFullResultMode(true);
    oper.ComputePenetrationVectors(true);
    oper.SetPenetrationVectorGranularity(granularity);
    oper.SetPenetrationVectorDirection(QORPolyInterfClashOper::MoveSecondObject);
    RunOn(oper, scene);
    const auto clashes = oper.GetClashes();
    ASSERT_EQ(clashes->Size(), 2);
    double sum = 0;
    for (auto clash = clashes->GetIterator(); !clash.End(); ++clash) {
      double depth;
      QORMathVector direction, center;
      (*clash)->GetPenetrationData(depth, &direction[0], &center[0]);
      // Each leg is 1 x 1 across, so its curve where it enters the plate is 4 long.
      EXPECT_NEAR(GetCurveLength(**clash), 4, 1e-9);
      EXPECT_NEAR(direction * (Turn * QORMathVector(0, 0, 1)), 1, 1e-9);
      sum += depth;
    }
    // A vector for the whole pair has to free the deeper leg, so both records say 2; a vector for
    // each region gives 1 and 2. The sum leaves open which leg comes first.
    EXPECT_NEAR(sum, granularity == Record::OnePerObjects ? 2 + 2 : 1 + 2, 1e-6);
  }

  // One leg stands on the plate and one hovers; the rim of the contact is no clearance.
  Scene standing({MakeBody(Box({-30, -30, -9}, {50, 50, 0})),
                  MakeBody(Together({Sphere({5, 5, 2}, 2, 4), Box({16, 16, 0.5}, {17, 17, 30})}))});
  QORPolyInterfClashContactClearanceOper oper;
  oper.SetGranularityLevel(Record::OnePerRegion);
  oper.SetClearanceTolerance(1);
  oper.ComputeMinDistance(true);
  EXPECT_EQ(RunOn(oper, standing)->Size(), 2);
  EXPECT_EQ(oper.GetContacts()->Size(), 1);
  EXPECT_NEAR((*oper.GetClearanceInterferences()->GetIterator())->GetMinDistance(), 0.5, 1e-12);
}

}  // namespace
