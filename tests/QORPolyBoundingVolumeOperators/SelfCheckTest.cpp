/*
 * Checks bodies for triangles that cross or come too close to each other within the same body. The
 * tests use the intersector, which answers yes or no, the clearance check, which reports pairs of
 * triangles to observers, and the checker beneath, fed by a descent through a tree. Expected
 * results are counted by hand or found by comparing pairs of triangles with `FindByBruteForce`. A
 * `Part` supplies both the body and the triangles for that, and `Collector` turns reported faces
 * and triangles back into its numbering. The last two tests deal with the chain and the list that
 * hold observers.
 */
#include "Part.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyGeoServicesHelper.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

using namespace self_check;

/// Notes what is reported and tests the points that come with it.
class Collector final : public QORPolyBodySelfClearanceObserver {
 public:
  explicit Collector(const Part& part) : _part(part) {}
  Conflicts found;
  // Keeps the order of the reports, which the sorted containers in `found` lose, so that runs with
  // different numbers of threads can be compared.
  std::vector<std::pair<int, int>> inOrder;

  void AddClearance(QORCellId* f, int s, const QORMathPoint& weightsOfS, QORCellId* g, int t,
                    const QORMathPoint& weightsOfT, double distance) override {
    const auto [first, second] = inOrder.emplace_back(_part.Find(f, s), _part.Find(g, t));
    // The smaller number goes first, as in `FindByBruteForce`: a report of (7, 3) is kept as (3,
    // 7). A pair reported again in either order is thus noticed.
    EXPECT_TRUE(found.close.insert({std::minmax(first, second), distance}).second) << "reported twice";
    // The weights must lead to two points that are really as far apart as the reported distance.
    EXPECT_NEAR(distance, Weigh(first, weightsOfS).DistanceTo(Weigh(second, weightsOfT)), 1e-9);
  }
  void AddIntersection(QORCellId* f, int s, QORCellId* g, int t,
                       const QORListValQORMathPoint& points) override {
    const auto [first, second] = inOrder.emplace_back(_part.Find(f, s), _part.Find(g, t));
    EXPECT_TRUE(found.intersecting.insert(std::minmax(first, second)).second) << "reported twice";
    // One or two points lie on both triangles. Six are the corners of the two triangles, those of
    // the first one in front.
    ASSERT_TRUE(points.Size() == 1 || points.Size() == 2 || points.Size() == 6);
    const test::Triangle a = test::GetTriangle(_part.soup, first), b = test::GetTriangle(_part.soup, second);
    for (int i = 1; i <= points.Size(); ++i) {
      // `points` counts from 1 and the corners from 0, so points 1 to 3 are a[0] to a[2] and
      // points 4 to 6 are b[0] to b[2].
      if (points.Size() == 6)
        EXPECT_EQ(points[i], i <= 3 ? a[i - 1] : b[i - 4]);
      else
        EXPECT_LT(test::SquareDistance(points[i], a) + test::SquareDistance(points[i], b), 1e-20);
    }
  }

 private:
  // Turns weights for the three corners into a point: (1, 0, 0) gives the first corner, (0.5, 0.5,
  // 0) the middle of the first side.
  QORMathPoint Weigh(int triangle, const QORMathPoint& weights) const {
    const test::Triangle t = test::GetTriangle(_part.soup, triangle);
    return QORMathPoint() + t[0].ToVector() * weights.x + t[1].ToVector() * weights.y +
           t[2].ToVector() * weights.z;
  }

  // Held by reference, so the part must outlive the collector.
  const Part& _part;
};

TEST(SelfCheck, SeesThroughLongSlantedTriangles) {
  // The wall of a tube and a flat triangle that stays inside it, or reaches through it.
  constexpr int Sides = 1500;
  test::Soup tube;
  for (const QORMathPoint2D& p : test::RegularPolygon(Sides, 10))
    tube.points.insert(tube.points.end(), {{p.x, p.y, 0}, {p.x, p.y, 60}});
  for (int i = 0; i < Sides; ++i) {
    // Point 2i lies at the bottom and 2i + 1 at the top. The remainder closes the tube: for the
    // last side, a is 2998 and b is 0.
    const int a = 2 * i, b = 2 * ((i + 1) % Sides);
    tube.triangles.insert(tube.triangles.end(), {{a, b, b + 1}, {a, b + 1, a + 1}});
  }
  // Turned like this, the strips, about 0.04 wide and 60 long, get large boxes that overlap many
  // others. Boxes alone can then rule out little.
  const QORMathTransformation askew(0.9, QORMathLine({}, QORMathVector(1, 2, 3)));
  for (const double reach : {9.9999, 10.0001}) {
    // The first corner alone comes near the wall; the other two are at a distance of 1 from the
    // axis.
    const test::Soup blade{{{reach, 0, 20}, {0, 1, 21}, {0, -1, 22}}, {{0, 1, 2}}};
    unsigned char intersects = 0;
    const auto body = test::MakeBody(test::Moved(test::Together({tube, blade}), askew));
    ASSERT_EQ(QORPolyBodySelfIntersector(*body).Check(intersects), S_OK);
    EXPECT_EQ(intersects, reach > 10);
  }
}

/// Many triangles around one point, which goes first, in an oblique plane or above it.
test::Soup MakeFan(int count, bool isClosed, double height) {
  test::Soup fan{{{0, 0, height}}, {}};
  for (int i = 0; i < count; ++i) {
    const double angle = (isClosed ? 2 : 1.2) * M_PI * i / count;
    // Rounding to multiples of 1/256 keeps the coordinates below exact. Each rim point then
    // satisfies z = x + y without error, so with height 0 the fan is truly flat.
    const double x = std::round(4096 * std::cos(angle)) / 256, y = std::round(4096 * std::sin(angle)) / 256;
    fan.points.emplace_back(x - y, x + y, 2 * x);
    // A closed fan of 700 begins with the triangle {0, 700, 1}, which joins the last rim point to
    // the first. An open one has no triangle for i = 0 and ends up with 699.
    if (isClosed || i > 0) fan.triangles.push_back({0, i == 0 ? count : i, i + 1});
  }
  return fan;
}

TEST(SelfCheck, FindsWhatMeetsInAFan) {
  Random random(2);
  for (const bool isClosed : {true, false})
    for (const double height : {0.0, 2.0})
      for (const bool isFolded : {false, true}) {
        SCOPED_TRACE(testing::Message() << isClosed << " " << height << " " << isFolded);
        test::Soup fan = MakeFan(700, isClosed, height);
        // Exchanging two rim points that are four apart makes the triangles at these points run
        // back over their neighbours.
        if (isFolded) std::swap(fan.points[300], fan.points[304]);
        const test::Soup blade{{{-4, 8, -9}, {-4, 9, 19}, {-3, 10, 2}}, {{0, 1, 2}}};
        const Part part(test::Together({fan, blade}), 1, random);
        const int last = static_cast<int>(part.soup.triangles.size()) - 1;
        // Trying all pairs of some 700 triangles would be slow. Elsewhere the fan's triangles
        // merely share corners, so it is enough to try the blade against everything and the
        // triangles around 300 among themselves. `s` is the smaller number of the two.
        const Conflicts expected = FindByBruteForce(part, 0.125, [&](int s, int t) {
          return t == last || (s > 290 && t < 310);  // the blade, or around the fold
        });
        // Guards against a comparison of two empty results.
        EXPECT_GT(expected.intersecting.size(), isFolded ? 5u : 0u);

        QORPolyBodySelfClearance check(*part.body);
        check.ComputeCurvesAndTriangles();
        const auto collector = zul::MakeShared<Collector>(part);
        check.RegisterObserver(collector.get());
        unsigned char findings = 0;
        ASSERT_EQ(check.Check(0.125, findings), S_OK);
        collector->found.ExpectSame(expected);
      }
}

TEST(SelfCheck, FindsWhatAllPairsOfTrianglesTell) {
  Random random(1);
  for (int i = 0; i < test::Cases(80); ++i) {
    SCOPED_TRACE(i);
    // Takes turns between boxes, polyhedra and crumpled sheets. With 1 step the sheet's points
    // have whole coordinates from 0 to 3, so many coincide or line up; with 1024 steps that is
    // rare.
    test::Soup soup = i % 4 == 0   ? Boxes(random)
                      : i % 4 == 1 ? test::RandomPolyhedron(random, 2)
                                   : Crumpled(random, i % 4 == 2 ? 1 : 1024);
    // A crumpled sheet loses its triangles without area and may have none left.
    if (soup.triangles.empty()) continue;
    for (QORMathPoint& p : soup.points)  // few digits make rational numbers quick
      for (double* x : {&p.x, &p.y, &p.z}) *x = std::round(*x * 1024) / 1024;
    // There are never more faces than triangles, since the upper bound is the smaller of 4 and
    // their number.
    const Part part(soup, test::UniformInt(random, 1, std::min<int>(4, soup.triangles.size())), random);
    const double clearance = test::Uniform(random, 0, 0.4);
    const Conflicts expected = FindByBruteForce(part, clearance);

    QORPolyBodySelfIntersector intersector(*part.body);
    QORPolyBodySelfClearance clearances(*part.body);
    clearances.ComputeCurvesAndTriangles();
    const auto collector = zul::MakeShared<Collector>(part);
    clearances.RegisterObserver(collector.get());
    std::vector<std::pair<int, int>> inOrder;
    // The single thread comes first and sets the order of the reports. Eight threads then have to
    // repeat it, twice, as a dependence on timing might not show at once.
    for (const int threads : {1, 8, 8}) {
      intersector.ForceNumberOfThreads(threads);
      clearances.ForceNumberOfThreads(threads);
      // Starts with the wrong answer, so that a check that forgets to write its result is noticed.
      unsigned char intersects = expected.intersecting.empty();
      ASSERT_EQ(intersector.Check(intersects), S_OK);
      EXPECT_EQ(intersects, !expected.intersecting.empty());
      QORRawCollint faces;
      // With face 1 listed, an intersection counts if at least one of its triangles is in that
      // face. In `faceOf`, which counts from 0, this is face 0.
      faces.Append(1);
      ASSERT_EQ(intersector.Check(intersects, faces), S_OK);
      EXPECT_EQ(intersects, std::ranges::any_of(expected.intersecting, [&](const auto& pair) {
                  return part.faceOf[pair.first] == 0 || part.faceOf[pair.second] == 0;
                }));

      // The collector serves all three rounds and would otherwise take the next round's pairs for
      // repeated ones.
      collector->found = {};
      collector->inOrder.clear();
      unsigned char findings = 255;
      ASSERT_EQ(clearances.Check(clearance, findings), S_OK);
      // Bit 1 stands for intersections and bit 2 for pairs that are too close, so 3 means that
      // both were found.
      EXPECT_EQ(findings, (expected.intersecting.empty() ? 0 : 1) + (expected.close.empty() ? 0 : 2));
      collector->found.ExpectSame(expected);
      if (threads == 1) inOrder = collector->inOrder;
      EXPECT_EQ(collector->inOrder, inOrder);
      const auto triangles = clearances.GetTriangles();
      // Every close pair contributes both of its triangles, even if one of them already belongs to
      // another pair. Without close pairs there may be no triangles object at all.
      EXPECT_EQ(triangles ? triangles->GetNbTriangles() : 0, static_cast<int>(2 * expected.close.size()));
    }

    // The parts of the check, put together by hand: only between faces, or only inside them.
    using Clash = QORPolyBodySimpleClashOper;
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(part.body.get());
    for (const int mode : {QORPolyBVHDescentSelf::BetweenFaces, QORPolyBVHDescentSelf::InsideFaces}) {
      QORPolyBVHDescentSelf descent(*tree, mode, clearance);
      QORPolyIntersectionChecker checker(descent.GetInitCouples(), QORGetDefaultTolerance());
      checker.CouplesComputerToCallBack(&descent);
      checker.SetCheckerOptions(QORPolyIntersectionChecker::Outlines | QORPolyIntersectionChecker::Clearance);
      checker.SetClearance(clearance);
      const auto some = zul::MakeShared<Collector>(part);
      checker.RegisterObserver(some.get());
      Conflicts wanted = expected;
      const auto isLeftOut = [&](const std::pair<int, int>& pair) {
        // Between faces, pairs within one face are left out; inside faces, pairs from two
        // different ones.
        return (part.faceOf[pair.first] == part.faceOf[pair.second]) ==
               (mode == QORPolyBVHDescentSelf::BetweenFaces);
      };
      std::erase_if(wanted.intersecting, isLeftOut);
      std::erase_if(wanted.close, [&](const auto& entry) { return isLeftOut(entry.first); });
      EXPECT_EQ(checker.Check(), (wanted.intersecting.empty() ? 0 : 1) + (wanted.close.empty() ? 0 : 2));
      some->found.ExpectSame(wanted);

      std::map<std::pair<int, int>, Clash::ClashStatus> wantedFaces, faces;
      const auto facesOf = [&](const std::pair<int, int>& pair) {
        return std::minmax({part.faceOf[pair.first] + 1, part.faceOf[pair.second] + 1});
      };
      for (const auto& pair : wanted.intersecting) wantedFaces[facesOf(pair)] = Clash::Clash;
      // Written after the intersections, so two faces that both cross and come close elsewhere are
      // expected as TooClose.
      for (const auto& [pair, distance] : wanted.close) wantedFaces[facesOf(pair)] = Clash::TooClose;
      if (const auto couples = checker.GetCouples())
        for (; !couples->End(); ++*couples)
          faces[{couples->GetFirstFaceIndex(), couples->GetSecondFaceIndex()}] = couples->GetClashStatus();
      EXPECT_EQ(faces, wantedFaces);
    }
  }
}

/// Of closed curves.
double GetLength(QORIPolyCurveIterator& curves) {
  double length = 0;
  for (curves.Begin(); !curves.End(); ++curves) {
    std::vector<QORMathPoint> points;
    // `emplace_back` returns the new point, which the call then fills in.
    for (const int vertex : QORPolyCurveVertexIterator(*curves.Get()))
      curves.Get()->GetVertexPosition(vertex, points.emplace_back());
    EXPECT_TRUE(curves.Get()->IsClosed());
    // The last point is joined to the first. A curve of a single point measures its distance to
    // itself and adds 0.
    for (std::size_t i = 0; i < points.size(); ++i)
      length += points[i].DistanceTo(points[(i + 1) % points.size()]);
  }
  return length;
}

TEST(SelfCheck, GivesEachPairOfFacesItsCurves) {
  const std::vector<test::Soup> boxes = {test::Box({0, 0, 0}, {2, 2, 2}), test::Box({1, 1, 1}, {3, 3, 3}),
                                         test::Box({2, 2, 2}, {4, 4, 4})};
  std::vector<int> faceOf;
  // A box has 12 triangles, and all of them go to one face, so each box is a face of its own.
  for (int face = 0; face < 3; ++face) faceOf.insert(faceOf.end(), 12, face);
  const auto body = test::MakeBody(test::Together(boxes), faceOf);
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
  QORPolyIntersectionChecker checker(QORPolyBVHDescentSelf(*tree).FindCouples(), QORGetDefaultTolerance());
  checker.SetCheckerOptions(QORPolyIntersectionChecker::AllIntersections |
                            QORPolyIntersectionChecker::Curves);
  EXPECT_EQ(checker.Check(), QORPolyIntersectionChecker::Intersection);
  std::map<std::pair<int, int>, double> lengths;
  const auto couples = checker.GetCouples();
  for (; !couples->End(); ++*couples) {
    lengths[{couples->GetFirstFaceIndex(), couples->GetSecondFaceIndex()}] =
        GetLength(*couples->GetIntersectionCurve());
  }
  // Around the corner of one box that lies in the other; the outer two touch in a point.
  ASSERT_EQ(lengths.size(), 3u);
  // The boxes share the cube from 1 to 2 in each direction. The curve goes around six of its
  // edges, each of length 1.
  EXPECT_NEAR(lengths.at({1, 2}), 6, 1e-12);
  EXPECT_NEAR(lengths.at({2, 3}), 6, 1e-12);
  // The touching point at (2, 2, 2) still makes a couple with a curve, though one without length.
  EXPECT_EQ(lengths.at({1, 3}), 0);
}

/// Face 1 is a floor. Face 2 runs through it and also comes close, face 3 hovers above it, face 4 crosses
/// itself far away.
TEST(SelfCheck, SumsUpByPairsOfFaces) {
  using Checker = QORPolyIntersectionChecker;
  // A level right triangle with legs of 3 and 4. The large steps in x keep the groups of triangles
  // well apart.
  const auto flat = [](double x, double z) {
    return test::Soup{{{x, 0, z}, {x + 3, 0, z}, {x, 4, z}}, {{0, 1, 2}}};
  };
  // Stands on end from z = -1 to 1 and so cuts through a level triangle at height 0.
  const auto upright = [](double x) { return test::Soup{{{x, 1, -1}, {x, 1, 1}, {x, 2, 1}}, {{0, 1, 2}}}; };
  const auto body = QORPolyBody::New();
  for (const test::Soup& face :
       {test::Together({flat(0, 0), flat(10, 0), flat(20, 0)}), test::Together({upright(1), flat(10, 0.5)}),
        flat(20, 0.5), test::Together({flat(90, 0), upright(91)})})
    body->MakeFace(test::MakeMesh(face).get());
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
  // The distance of 1.0 widens the search, so that triangles 0.5 above each other are paired as
  // well.
  QORPolyBVHDescentSelf descent(*tree->GetRoot(), QORPolyBVHDescentSelf::AllCouples, 1.0);
  const int nbCouples = descent.GetCouples().FullSize();
  // Asking a second time must give the same couples and not add them once more.
  QORPolyBVHNodePairStack& couples = descent.GetCouples();
  EXPECT_EQ(couples.FullSize(), nbCouples);
  for (QORPolyBVHNodePair pair; couples.Pop(pair) == S_OK;) {
    EXPECT_TRUE(QORPolyBVHDescentSelf::IsFace(*pair.GetFirstUserData()));
    EXPECT_EQ(pair.GetSecondUserMesh(), body->GetFace(pair.GetIndex2())->GetMesh());
    EXPECT_EQ(pair.GetFirstMesh()->GetNbTriangles(), pair.GetFirstUserMesh()->GetNbTriangles());
  }
  // The loop above has popped every couple; this makes them available again for the checker.
  couples.Reset();

  Checker checker(couples, QORGetDefaultTolerance());
  checker.SetContactTolerance(0.3);
  // A timer that always reads 7 makes the time that is noted predictable.
  checker.SetTimerCallbacks(nullptr, [] { return 7.0; });
  for (const int outlines : {0, 8}) {
    checker.SetCheckerOptions(Checker::Clearance | outlines);
    EXPECT_EQ(checker.Check(), Checker::Intersection | Checker::TooClose);
    // The pair of faces 1 and 3 yields two triangles. With outlines, the close pair of faces 1 and
    // 2 adds two more.
    EXPECT_EQ(checker.GetTriangles()->GetNbTriangles(), outlines ? 4 : 2);
    const auto map = checker.GetMapOfCouplesToData();
    const auto dataOf = [&](int f, int g) { return *map.Find({body->GetFace(f), body->GetFace(g)}); };
    EXPECT_EQ(dataOf(1, 1).state, Checker::CoupleData::Apart);
    // Without outlines the intersection settles the matter for faces 1 and 2, and they are not
    // examined for closeness. With them the examination takes place, and TooClose replaces
    // Intersecting.
    EXPECT_EQ(dataOf(1, 2).state,
              outlines ? Checker::CoupleData::TooClose : Checker::CoupleData::Intersecting);
    EXPECT_EQ(dataOf(1, 2).nbContactExaminations, outlines ? 1 : 0);
    EXPECT_EQ(dataOf(1, 3).state, Checker::CoupleData::TooClose);
  }
  EXPECT_EQ(Checker::CoupleData::contacttime, 7.0);

  QORSetOfInt last;
  last.Insert(4);
  // Restricted to face 4, the check sees the crossing within that face and none of the close
  // pairs.
  EXPECT_EQ(checker.Check(&last), Checker::Intersection);
  QORSetOfPtr valid;
  valid.Insert(body->GetFace(4));
  checker.SetSetOfValidFaces(&valid);
  // Once face 4 counts as valid, nothing remains to be found in this selection.
  EXPECT_EQ(checker.Check(&last), 0);

  QORPolyBVHNodePair all;
  // One pair of the root with itself stands for the whole body. The checker must go down from
  // there by itself and reach the same findings as before.
  all.SetFirst(tree->GetRoot(), nullptr), all.SetSecond(tree->GetRoot(), nullptr);
  couples.Empty(), couples.Push(all), couples.SetFinish();
  EXPECT_EQ(checker.Check(), Checker::Intersection | Checker::TooClose) << "pairs need not be leaves";
}

/// Leaves out all couples of one face.
class DescentWithoutOne final : public QORPolyBVHDescentSelf {
 public:
  DescentWithoutOne(const QORBVHTree& tree, const QORPolyFace* left)
      : QORPolyBVHDescentSelf(tree), _left(left) {}
  int nbLeafPairs = 0;

  // Counts the pairs of leaves that the descent arrives at. A missing second node is answered with
  // -1 and must not add a couple, or the total in the test would be wrong.
  int ProcessLeafNodes(const QORBVHNodeConst* first, const QORBVHNodeConst* second) override {
    ++nbLeafPairs;
    EXPECT_EQ(QORPolyBVHDescentSelf::ProcessLeafNodes(first, nullptr), -1);
    return QORPolyBVHDescentSelf::ProcessLeafNodes(first, second);
  }
  int ContinueDescent(const QORBVHNodeConst* node, int& number) override {
    // Returning 0 ends the descent here, so the couple of the face with itself does not arise.
    return GetFace(*node) == _left ? 0 : QORPolyBVHDescentSelf::ContinueDescent(node, number);
  }
  // The variant for two nodes needs the same test, or the couples of the left-out face with other
  // faces would still come up.
  int ContinueDescent(const QORBVHNodeConst* first, const QORBVHNodeConst* second, int& ofFirst,
                      int& ofSecond) override {
    if (GetFace(*first) == _left || GetFace(*second) == _left) return 0;
    return QORPolyBVHDescentSelf::ContinueDescent(first, second, ofFirst, ofSecond);
  }

 private:
  const QORPolyFace* _left;
};

TEST(SelfCheck, DescentsCanBeSteered) {
  const auto body = QORPolyBody::New();
  for (int i = 0; i < 3; ++i)
    body->MakeFace(test::MakeMesh({{{0, 0, 0}, {3, 0, 0}, {0, 4, 1}}, {{0, 1, 2}}}).get());
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
  // Three faces give three couples with themselves and three with one another.
  EXPECT_EQ(QORPolyBVHDescentSelf(*tree).GetCouples().FullSize(), 6);
  DescentWithoutOne descent(*tree, body->GetFace(2));
  // Without face 2 there remain (1, 1), (3, 3) and (1, 3). The overrides take part because the
  // descent starts here; during construction of the base class they would not be called yet.
  EXPECT_EQ(descent.GetCouples().FullSize(), 3);
  EXPECT_EQ(descent.nbLeafPairs, 3);
}

TEST(SelfCheck, OutlinesWhatIsTooClose) {
  const auto body = QORPolyBody::New();
  for (const double z : {0.0, 0.5, 3.0})
    body->MakeFace(test::MakeMesh({{{0, 0, z}, {3, 0, z}, {0, 4, z}}, {{0, 1, 2}}}).get());
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
  // At a clearance of 1.0 the faces at 0 and 0.5 are too close; the third is 2.5 above the nearer
  // one.
  QORPolyIntersectionChecker checker(QORPolyBVHDescentSelf(*tree, 0, 1.0).FindCouples(),
                                     QORGetDefaultTolerance());
  checker.SetCheckerOptions(QORPolyIntersectionChecker::Clearance | QORPolyIntersectionChecker::Outlines);
  checker.SetClearance(1.0);
  EXPECT_EQ(checker.Check(), QORPolyIntersectionChecker::TooClose);
  EXPECT_EQ(checker.GetCurves(), nullptr);
  const auto couples = checker.GetCouples();
  EXPECT_EQ(couples->GetClashStatus(), QORPolyBodySimpleClashOper::TooClose);
  // The sides of 3, 4 and 5 make an outline of 12, and both triangles are outlined.
  EXPECT_EQ(GetLength(*couples->GetIntersectionCurve()), 24);
  EXPECT_TRUE((++*couples).End());
}

zul::SharedPtr<QORIPolyCurve> Line(const QORPolyFace* face, std::initializer_list<int> vertices) {
  const auto line =
      zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetMesh()));
  // Vertices of the mesh are counted from 1.
  for (const int vertex : vertices) line->AppendSurfaceVertex(vertex);
  return line;
}

/// A tube of one face. Along its seam the mesh has two vertices for each point; only the body's edge joins
/// them.
zul::SharedPtr<QORPolyBody> Tube(bool withSeam) {
  const int n = 7;
  test::Soup wall;
  for (int i = 0; i <= n; ++i)
    for (int z = 0; z < 3; ++z)
      wall.points.push_back({std::cos(2 * M_PI * (i % n) / n), std::sin(2 * M_PI * (i % n) / n), double(z)});
  for (int i = 0; i < n; ++i)
    for (const int a : {3 * i, 3 * i + 1}) {
      wall.triangles.push_back({a, a + 3, a + 4});
      wall.triangles.push_back({a, a + 4, a + 1});
    }
  const auto body = test::MakeBody(wall);
  QORPolyFace* const face = body->GetFace(1);
  if (!withSeam) return body;
  // The edge first gets the line along column 0, the vertices 1 to 3. Adding the line along column
  // 7, the vertices 22 to 24, to the same edge is what closes the tube.
  QORPolyEdge* const seam =
      body->MakeFaceEdge(face, body->MakeVertex(), body->MakeVertex(), Line(face, {1, 2, 3}).get());
  EXPECT_EQ(body->FaceAddEdge(face, seam, Line(face, {3 * n + 1, 3 * n + 2, 3 * n + 3}).get()), S_OK);
  return body;
}

/// Two triangles side by side, joined at both ends of the line between them, and all along it or not.
zul::SharedPtr<QORPolyBody> Roof(bool withSlit) {
  const auto body = QORPolyBody::New();
  for (const double y : {-1.0, 1.0})
    body->MakeFace(test::MakeMesh({{{0, 0, 1}, {4, 0, 1}, {2, y, 0}}, {{0, 1, 2}}}).get());
  QORPolyFace *const left = body->GetFace(1), *const right = body->GetFace(2);
  QORPolyVertex *const start = body->MakeVertex(), *const end = body->MakeVertex();
  QORPolyEdge* const ridge = body->MakeFaceEdge(left, start, end, Line(left, {1, 2}).get());
  // With a slit, the right side gets a second edge between the same two vertices: the ends are
  // shared, the line between them is not. Otherwise both sides use one edge.
  if (withSlit)
    body->MakeFaceEdge(right, start, end, Line(right, {1, 2}).get());
  else
    body->FaceAddEdge(right, ridge, Line(right, {1, 2}).get());
  return body;
}

TEST(SelfCheck, KnowsWhatIsJoined) {
  const test::Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const auto joined = test::MakeBody(box, test::SidesOfBox(box));
  const auto loose = QORPolyBody::New();
  // The sides keep their surfaces but get no edges, so nothing in the body tells that they belong
  // together.
  for (const QORPolyFace* const side : joined->GetFaces()) loose->MakeFace(side->GetSurface());
  const auto twice = QORPolyBody::New();
  for (int i = 0; i < 2; ++i)
    twice->MakeFace(test::MakeMesh({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}}).get());

  const struct {
    const char* name;
    zul::SharedPtr<QORPolyBody> body;
    bool touches;  ///< where nothing joins it
  } cases[] = {{"seam", Tube(true), false},
               {"open tube", Tube(false), true},
               {"ridge", Roof(false), false},
               {"slit", Roof(true), true},
               {"faces with common edges", joined, false},
               {"faces without edges", loose, true},
               {"faces on top of each other", twice, true}};
  for (const auto& [name, body, touches] : cases) {
    SCOPED_TRACE(name);
    QORPolyBodySelfIntersector check(*body);
    unsigned char intersects = !touches;
    ASSERT_EQ(check.Check(intersects), S_OK);
    EXPECT_EQ(intersects, touches);
    // From here on, contact along free borders is let pass. Of all the cases, the two faces that
    // cover each other are the one that still counts.
    check.DiscardFreeBars();
    ASSERT_EQ(check.Check(intersects), S_OK);
    EXPECT_EQ(intersects, body == twice) << "free borders may touch, not overlap";

    QORPolyBodySelfClearance clearance(*body);
    clearance.ComputeCurvesAndTriangles();
    clearance.DiscardFreeBars();
    unsigned char findings = 255;
    ASSERT_EQ(clearance.Check(0.01, findings), S_OK);
    // Compares with 1 for the overlapping faces and 0 for the others, so the bit for closeness
    // must be clear in every case.
    EXPECT_EQ(findings, body == twice) << "what may touch is not too close";
  }
}

TEST(SelfCheck, PassesOverTrianglesThatMeetAtABorder) {
  for (const double height : {0.0, 0.5}) {
    // A triangle cuts through a large one, in such a way that a corner lies on it or none does.
    const auto body = QORPolyBody::New();
    body->MakeFace(test::MakeMesh({{{-9, -9, 0}, {9, -9, 0}, {0, 9, 0}}, {{0, 1, 2}}}).get());
    // At height 0 the corner (0, 0, 0) lies on the large triangle. At 0.5 the plane z = 0 is
    // crossed at x = 1/3 and x = 1, within two of the sides.
    body->MakeFace(test::MakeMesh({{{0, 0, height}, {1, 0, 1}, {1, 0, -1}}, {{0, 1, 2}}}).get());
    const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
    QORPolyIntersectionChecker checker(QORPolyBVHDescentSelf(*tree).FindCouples(), QORGetDefaultTolerance());
    EXPECT_EQ(checker.Check(), QORPolyIntersectionChecker::Intersection);
    checker.DiscardEdgeTriangles();
    // The option passes over the pair in which a corner touches, while the one that is properly
    // cut through is still found.
    EXPECT_EQ(checker.Check(), height == 0.0 ? 0 : QORPolyIntersectionChecker::Intersection);
  }
}

/// Refuses the call with a given number.
class Impatient final : public QORProgressCallback {
 public:
  explicit Impatient(int patience) : _patience(patience) {}
  bool SetProgress(double done, double total) override {
    EXPECT_LE(done, total);
    // A patience of 0 refuses the first call and 1 the second. As the count goes on falling, every
    // later call is refused too.
    return --_patience >= 0;
  }

 private:
  int _patience;
};

TEST(SelfCheck, StopsWhenToldTo) {
  const auto body = test::MakeBody(test::Together({test::Sphere({}, 1, 16), test::Sphere({1, 0, 0}, 1, 16)}));
  for (const int threads : {1, 8})
    for (const int patience : {0, 1, 5}) {
      const auto progress = zul::MakeShared<Impatient>(patience);
      QORPolyBodySelfIntersector intersector(*body);
      intersector.ComputeCurves();
      intersector.ForceNumberOfThreads(threads);
      intersector.SetProgressCallback(progress.get());
      unsigned char intersects = 0;
      EXPECT_EQ(intersector.Check(intersects), E_ABORT);
      // A cancelled check does not claim an intersection, even where it has already collected
      // curves.
      EXPECT_FALSE(intersects);
      EXPECT_EQ(intersector.GetCurves() != nullptr, patience == 5) << "it keeps what it has found";

      // The same intersector must work normally afterwards, so being cancelled may not leave
      // anything behind that disturbs the next check.
      intersector.SetProgressCallback(nullptr);
      EXPECT_EQ(intersector.Check(intersects), S_OK);
      EXPECT_TRUE(intersects);
      EXPECT_NE(intersector.GetCurves(), nullptr);
    }
}

TEST(SelfCheck, ACancelledCheckerKeepsWhatItHasFound) {
  std::vector<test::Soup> balls;
  // Balls of radius 1 at a spacing of 1.5 cross their direct neighbours and no others. This gives
  // 39 crossings, enough for some to be found before the check is stopped.
  for (int i = 0; i < 40; ++i) balls.push_back(test::Sphere({i * 1.5, 0, 0}, 1, 12));
  const auto body = test::MakeBody(test::Together(balls));
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body.get());
  QORPolyIntersectionChecker checker(QORPolyBVHDescentSelf(*tree).FindCouples(), QORGetDefaultTolerance());
  checker.SetCheckerOptions(QORPolyIntersectionChecker::AllIntersections |
                            QORPolyIntersectionChecker::Curves);
  // Twenty calls are granted, and the next one is refused.
  const auto progress = zul::MakeShared<Impatient>(20);
  checker.SetProgressCallback(progress.get());
  EXPECT_EQ(checker.Check(), E_ABORT);
  EXPECT_NE(checker.GetCurves(), nullptr);
  EXPECT_NE(checker.GetCouples(), nullptr);
}

/// Has seen enough when it hears of the first intersection, or at once.
class EasilyPleased final : public QORPolyBodySelfClearanceObserver {
 public:
  explicit EasilyPleased(bool wantsNothing) : _isPleased(wantsNothing) {}
  void AddClearance(QORCellId*, int, const QORMathPoint&, QORCellId*, int, const QORMathPoint&,
                    double) override {}
  void AddIntersection(QORCellId*, int, QORCellId*, int, const QORListValQORMathPoint&) override {
    _isPleased = true;
  }
  // Any value other than 0 asks the check to stop.
  int Progress(int, int) override { return _isPleased; }

 private:
  bool _isPleased;
};

TEST(SelfCheck, AnObserverThatHasSeenEnoughGetsWhatWasFound) {
  const auto body = test::MakeBody(test::Together({test::Sphere({}, 1, 32), test::Sphere({1, 0, 0}, 1, 32)}));
  for (const bool atOnce : {false, true}) {
    const auto observer = zul::MakeShared<EasilyPleased>(atOnce);
    QORPolyBodySelfIntersector intersector(*body);
    intersector.ComputeCurves();
    intersector.RegisterObserver(observer.get());
    unsigned char intersects = 0;
    // Stopping after a finding counts as success with the answer yes. Stopping before anything was
    // found is reported as E_ABORT, with no curves.
    EXPECT_EQ(intersector.Check(intersects), atOnce ? E_ABORT : S_OK);
    EXPECT_EQ(intersects, !atOnce);
    EXPECT_EQ(intersector.GetCurves() != nullptr, !atOnce);
  }
}

TEST(SelfCheck, LeavesOutFacesThatAreKnownToBeValid) {
  const auto body =
      test::MakeBody(test::Together({test::Box({0, 0, 0}, {2, 2, 2}), test::Box({1, 1, 1}, {3, 3, 3})}));
  // Without a list of faces the body consists of a single face, so this certificate covers both
  // boxes although they cross.
  QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(*body->GetFace(1)->GetSurface(), true);
  QORPolyBodySelfIntersector check(*body);
  for (const bool optimize : {false, true}) {
    check.OptimizeCheckWithTags(optimize);
    // Starts with the opposite of what is expected in either round.
    unsigned char intersects = optimize;
    ASSERT_EQ(check.Check(intersects), S_OK);
    EXPECT_EQ(intersects, !optimize);
  }
  unsigned char intersects = 1;
  const auto empty = QORPolyBody::New();
  EXPECT_EQ(QORPolyBodySelfIntersector(*empty).Check(intersects), S_OK);
  // The call succeeds but leaves the caller's variable as it was, so a caller must give it a value
  // beforehand.
  EXPECT_TRUE(intersects) << "no faces, no answer";
}

/// Forgets another observer when it hears of an intersection.
class Jealous final : public QORPolyBodySelfClearanceObserver {
 public:
  Jealous(List& list, QORPolyBodySelfClearanceObserver* other) : _list(list), _other(other) {}
  int calls = 0;

  void AddClearance(QORCellId*, int, const QORMathPoint&, QORCellId*, int, const QORMathPoint&,
                    double) override {}
  void AddIntersection(QORCellId*, int, QORCellId*, int, const QORListValQORMathPoint&) override {
    ++calls;
    // This may happen while the same list is telling its observers, which is the case that the
    // list has to withstand.
    _list.Unregister(_other);
  }

 private:
  // Neither the list nor the other observer is owned; the list must outlive this object.
  List& _list;
  QORPolyBodySelfClearanceObserver* _other;
};

TEST(ObserverChain, HoldsItsMembersAndIsToldAsAWhole) {
  using Observer = QORPolyBodySelfClearanceObserver;
  Observer::List list;
  const auto make = [&] { return zul::MakeShared<Jealous>(list, nullptr); };
  const auto a = make(), b = make(), c = make();
  Observer* head = nullptr;
  for (const auto& member : {a, b, c}) EXPECT_EQ(Observer::Register(head, member.get()), S_OK);
  // Refused are the head itself, a member further along the chain, and null.
  for (Jealous* const refused : {a.get(), c.get(), static_cast<Jealous*>(nullptr)})
    EXPECT_EQ(Observer::Register(head, refused), E_INVALIDARG);
  EXPECT_TRUE(head == a.get() && a->Next() == b.get() && c->Prev() == b.get() &&
              a->IsAlreadyRegistered(c.get()));
  // A copy of a member does not take over its place in the chain.
  EXPECT_EQ(Jealous(*b).Next(), nullptr);

  list.Register(c.get());
  // c is now in the list by itself and also through the chain that starts at a. Still it may be
  // told just once.
  list.Register(head);
  list.Tell([](Observer& observer) { observer.AddIntersection(nullptr, 0, nullptr, 0, {}); });
  EXPECT_TRUE(a->calls == 1 && b->calls == 1 && c->calls == 1);
  // Gives up the references of the list, so that the counts below show what the chain alone holds.
  list = {};

  Observer::Unregister(head, a.get());
  // When the head leaves, the next member takes its place, and a is left with the reference of its
  // own pointer.
  EXPECT_TRUE(head == b.get() && !b->Prev() && !a->Next() && a->GetRefCount() == 1);
  Observer::Unregister(head, c.get());
  Observer::Unregister(head, b.get());
  // The first two observers have no other owner once the loop has ended, so the chain alone keeps
  // them alive.
  for (const auto& member : {make(), make(), c}) Observer::Register(head, member.get());
  // Releasing the head takes the chain apart from the front. c survives through its own pointer,
  // free of links and of the chain's reference.
  head->Release();
  EXPECT_TRUE(c->GetRefCount() == 1 && !c->Prev());
}

TEST(ObserverList, SurvivesWhatObserversDoToIt) {
  Jealous::List list;
  const auto kept = zul::MakeShared<Jealous>(list, nullptr);
  // Held by a plain pointer, because the test gives up its reference by hand below.
  auto* const dropped = new Jealous(list, nullptr);
  const auto first = zul::MakeShared<Jealous>(list, dropped);
  EXPECT_EQ(list.Register(nullptr), E_INVALIDARG);
  for (Jealous* const observer : {first.get(), dropped, kept.get()}) EXPECT_EQ(list.Register(observer), S_OK);
  EXPECT_EQ(list.Register(dropped), E_INVALIDARG);
  // After this the list is the sole owner, so being unregistered will delete the observer.
  EXPECT_EQ(dropped->Release(), 1u) << "one reference for the list";

  std::vector<QORPolyBodySelfClearanceObserver*> called;
  for (int i = 0; i < 2; ++i)
    list.Tell([&](auto& observer) {
      called.push_back(&observer);
      observer.AddIntersection(nullptr, 0, nullptr, 0, {});
    });
  // `first` removes `dropped` during the first round, before its turn. The list must skip it and
  // still reach `kept`, and the second round runs in the same order.
  EXPECT_EQ(called, (std::vector<QORPolyBodySelfClearanceObserver*>{first.get(), kept.get(), first.get(),
                                                                    kept.get()}));
}

}  // namespace
