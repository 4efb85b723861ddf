/*
 * Runs the bar collapse on blocks, random polyhedra, rings, balls and open sheets, and checks that
 * the shape survives while the number of triangles drops. A typical test builds a body, creates
 * the collapse from an input that sets its limits, adds filters, runs it and measures volume,
 * area, Euler number or exact points of the result. Filters have to be added before the run, as
 * they decide which bars may go. The last tests look at single decisions, early stops and frozen
 * faces.
 */
#include <gtest/gtest.h>

#include <numbers>
#include <set>

#include "BarOpsSupport.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyNewVerticesObserver.h"
#include "QORPolyBodyNormalComputerImpl.h"
#include "QORPolyBodySplitRefiner.h"

namespace {

using Collapse = QORPolyBodyBarCollapse;
using std::numbers::pi;
using test::Own;

TEST(BarCollapse, ASubdividedCubeKeepsItsCornersAndItsVolume) {
  test::Random random(1);
  for (int round = 0; round < 6; ++round) {
    const QORMathTransformation motion = round < 2 ? QORMathTransformation() : test::RandomMotion(random);
    const auto body =
        QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(*test::MakeBlock({2, 3, 4}), &motion);
    ASSERT_EQ(QORPolyBodySplitRefiner(0.5, true).Run(*body), S_OK);
    // The longest distance in the block is about 5.4, so a limit of 100 never holds a bar back.
    // Only the filter and the rules of the body do.
    const auto collapse = round % 2 ? std::make_unique<Collapse>(CollapseInput<1>{100, nullptr})
                                    : std::make_unique<Collapse>(CollapseInput<2>{1e-6, body.get()});
    collapse->AddGeoFilter(1e-3, pi, 1e-15);
    ASSERT_EQ(collapse->Run(*body, nullptr), S_OK);

    ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
    const test::Soup after = test::Welded(test::ToSoup(*body));
    // The block has a volume of 2 * 3 * 4 = 24 and an area of 2 * (6 + 8 + 12) = 52.
    EXPECT_NEAR(test::Volume(after), 24, 1e-10);
    EXPECT_NEAR(test::Area(after), 52, 1e-10);
    // Twelve triangles, two for each side, are the least a block can have. Only the rounds without
    // motion must get there; with rounded coordinates some more may be left.
    EXPECT_LE(after.triangles.size(), round < 2 ? 12u : 60u) << round;
    // Corners are compared without tolerance, so they must not move at all, and after welding each
    // must be there exactly once.
    for (const QORMathPoint& corner : test::Box({0, 0, 0}, {2, 3, 4}).points)
      EXPECT_EQ(std::ranges::count(after.points, motion * corner), 1);
  }
}

TEST(BarCollapse, BodiesOfManyFacesStayWhatTheyAre) {
  test::Random random(2);
  for (int round = 0; round < test::Cases(60); ++round) {
    const bool isRing = round % 3 == 0;
    const test::Soup soup = isRing ? test::Torus({}, 1, 0.4, 16, 8) : test::RandomPolyhedron(random, 5);
    // Rounds 5, 11, 17 and so on replace the soup by a ball with a seam. None of them is divisible
    // by 3, so isRing is false there and the check below rightly expects 2.
    const auto body = round % 6 == 5 ? test::MakeBallWithSeam(12, 10, round % 12 == 5)
                                     : test::MakeBody(soup, test::RandomFaces(soup, 1 + round % 9, random));
    const int nbBefore = Poly::GetNbFacets(*body), nbEdges = body->GetNbEdges();
    const double size = test::Uniform(random, 0.4, 2);
    const auto collapse = round % 4 < 2 ? std::make_unique<Collapse>(CollapseInput<1>{size, nullptr})
                                        : std::make_unique<Collapse>(CollapseInput<2>{size, body.get()});
    collapse->AddGeoFilter(1.3, round % 5 ? pi : 1.5, 1e-6);
    ASSERT_EQ(collapse->Run(*body), S_OK);
    // A ring has the Euler number 0, a body without a hole through it 2. The collapse must not
    // change that.
    ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, isRing ? 0 : 2), "") << round;
    EXPECT_LT(Poly::GetNbFacets(*body), nbBefore);
    EXPECT_EQ(body->GetNbEdges(), nbEdges);
    for (const QORPolyFace* const face : body->GetFaces())  // nothing is left lying about
      EXPECT_EQ(face->GetMesh()->GetNbVertices(),
                static_cast<int>(test::ToSoup(*face->GetMesh()).points.size()));
  }
}

TEST(BarCollapse, NoLongBarCollapsesWhereCornersHaveMoved) {
  // Measures each bar from the present vertex positions. A bar that has grown since it was queued,
  // because a neighbouring collapse moved one of its ends, would show up here. Accepting all bars
  // leaves the limit of 1 to the collapse itself.
  struct OnlyShort final : Collapse::Filter {
    bool IsEligibleBarToCollapse(const Collapse::Bar_Data& bar, bool, double, const QORMathPoint&) override {
      QORPolyFace* face;
      int a, b;
      QORMathPoint first, second;
      EXPECT_EQ(bar.GetFirstFaceInformation(face, a, b), S_OK);
      face->GetMesh()->GetVertexPosition(a, first);
      face->GetMesh()->GetVertexPosition(b, second);
      EXPECT_LT(first.DistanceTo(second), 1);
      return true;
    }
  };
  test::Random random(5);
  for (int round = 0; round < test::Cases(20); ++round) {
    const test::Soup soup = test::RandomPolyhedron(random, 5);
    const auto body = test::MakeBody(soup, test::RandomFaces(soup, 5, random));
    const auto collapse = round % 2 ? std::make_unique<Collapse>(CollapseInput<1>{1, nullptr})
                                    : std::make_unique<Collapse>(CollapseInput<2>{1, body.get(), 1});
    collapse->AddFilter(zul::MakeShared<OnlyShort>().get());
    ASSERT_EQ(collapse->Run(*body), S_OK);
  }
}

// Collapsing a bar of a tetrahedron takes away two triangles and leaves the other two back to
// back, with no volume. That must be refused, however flat the body is and however its triangles
// are spread over faces.
TEST(BarCollapse, AFlatTetrahedronStays) {
  const test::Soup soup = test::Tetrahedron({0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0.3, 0.3, 0.01});
  for (int alone = 0; alone <= 4; ++alone) {  // in one face, or with one triangle as a second
    std::vector<int> faces(4);
    // For 0 to 3 that triangle gets a face of its own; with 4 all of them stay in one face.
    if (alone < 4) faces[alone] = 1;
    const auto body = test::MakeBody(soup, faces);
    Collapse collapse(CollapseInput<1>{10, nullptr});
    collapse.AddGeoFilter(1, pi, 1e-15);
    ASSERT_EQ(collapse.Run(*body), S_OK);
    EXPECT_EQ(Poly::GetNbFacets(*body), 4);
  }
}

TEST(BarCollapse, ASheetWithoutEdgesKeepsItsHoles) {
  test::Random random(3);
  test::Soup sheet = test::Sheet(2, 2, 8, 8, 0, random);
  // The higher index goes first, since erasing 36 before 90 would shift the second hole by one
  // triangle.
  for (const int hole : {90, 36}) sheet.triangles.erase(sheet.triangles.begin() + hole);
  for (const bool byLength : {false, true}) {
    const auto body = QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(*test::MakeBody(sheet));
    const auto collapse = byLength ? std::make_unique<Collapse>(CollapseInput<1>{10, nullptr})
                                   : std::make_unique<Collapse>(CollapseInput<2>{1, body.get()});
    collapse->AddGeoFilter(1, pi, 1e-9);
    ASSERT_EQ(collapse->Run(*body), S_OK);
    EXPECT_LT(Poly::GetNbFacets(*body), 40);
    // A sheet without holes has the Euler number 1 and each hole takes one off, so two holes give
    // -1. A hole that closed or merged with the outline would change the sum.
    EXPECT_EQ(test::EulerNumber(test::ToSoup(*body)), -1);
  }
}

TEST(BarCollapse, AFlatSheetKeepsItsOutline) {
  test::Random random(4);
  const test::Soup sheet = test::Sheet(10, 10, 10, 10, 0, random);
  for (const bool hasEdges : {false, true})
    for (const QORMathTransformation& motion : {QORMathTransformation(), test::RandomMotion(random)}) {
      const auto body =
          QORPolyBodyCopier(QORPolyBodyCopier::Editable)
              .DoCopy(*(hasEdges ? test::MakeBody(sheet, std::vector<int>(sheet.triangles.size()))
                                 : test::MakeBody(sheet)),
                      &motion);
      Collapse collapse(Collapse::QMData{0.01, body.get()});
      collapse.AddGeoFilter(0.5, 0.5, 0.01);
      ASSERT_EQ(collapse.Run(*body), S_OK);
      EXPECT_LT(Poly::GetNbFacets(*body), 100);
      // The sheet measures 10 by 10. An outline that was cut at a corner or pulled inwards would
      // lower the area, which may be off by 0.1 at most.
      EXPECT_NEAR(test::Area(test::ToSoup(*body)), 100, 0.1);
    }
}

TEST(BarCollapse, QuadricsKeepABallRoundAndCarryItsNormals) {
  const test::Soup soup = test::Sphere({}, 1, 12);
  const auto body = test::MakeBody(soup, std::vector<int>(soup.triangles.size()));
  // Normals have to be there before the run, because the test is about how the collapse carries
  // them over to the vertices it moves.
  QORPolyBodyNormalComputerImpl::ComputeVertexNormals(*body);
  const double tolerance = 0.05;
  Collapse collapse(Collapse::QMData{tolerance, body.get()});
  collapse.AddGeoFilter(1, pi, 1e-6);
  ASSERT_EQ(collapse.Run(*body), S_OK);

  const QORIPolyMesh& mesh = *body->GetFace(1)->GetMesh();
  EXPECT_LT(mesh.GetNbTriangles(), 600);
  // A point on a bar between two points of a sphere lies inside it. Vertices outside thus show
  // that the collapse places them by the quadrics and not merely somewhere along the bar.
  int nbOutside = 0;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    QORMathPoint p;
    QORMathVector normal;
    mesh.GetVertexPosition(vertex, p);
    mesh.GetVertexNormalLayer()->Get(vertex, normal);
    EXPECT_NEAR(p.DistanceTo({}), 1, tolerance);
    // On a unit ball around the origin the exact normal at a point equals the vector from the
    // origin to it.
    EXPECT_LT((normal - (p - QORMathPoint())).Norm(), 0.06);
    nbOutside += p.DistanceTo({}) > 1 + 1e-9;
  }
  EXPECT_GT(nbOutside, mesh.GetNbVertices() / 2);  // no point on a bar would be
}

TEST(BarCollapse, FeaturesHoldWithinOneFace) {
  const test::Soup box = test::Box({0, 0, 0}, {2, 2, 2});
  for (const double featureAngle : {0.5, pi}) {
    // All twelve triangles go into one face, so no edge of the body protects the edges of the box.
    const auto body = test::MakeBody(box, std::vector<int>(12));
    QORPolyBodySplitRefiner(0.6, true).Run(*body);
    Collapse collapse(CollapseInput<1>{1, nullptr});
    collapse.AddGeoFilter(1.5, featureAngle, 1e-15);
    ASSERT_EQ(collapse.Run(*body), S_OK);
    // Sides of a box meet at about 1.57, which is above 0.5 but below pi. The volume must
    // therefore stay 8 with the first angle and must change with the second; an unchanged volume
    // there fails the test too.
    EXPECT_EQ(std::abs(test::Volume(test::ToSoup(*body)) - 8) < 1e-12, featureAngle < pi);
  }
}

TEST(BarCollapse, LockedVerticesStayWhereTheyAre) {
  test::Random random(4);
  const test::Soup soup = test::RandomPolyhedron(random, 3);
  const auto body = test::MakeBody(soup, test::RandomFaces(soup, 4, random));
  // The order matters: the observer watches the first refinement and is switched off before the
  // second. The points present after the first must stay, while those added by the finer one may
  // go.
  const auto known = zul::MakeShared<QORPolyBodyNewVerticesObserver>(*body, false);
  QORPolyBodySplitRefiner(0.5, true).Run(*body);
  const test::Soup locked = test::ToSoup(*body);
  known->Desactivate();
  QORPolyBodySplitRefiner(0.15, true).Run(*body);
  const int nbBefore = Poly::GetNbFacets(*body);

  Collapse collapse(CollapseInput<1>{1, nullptr});
  collapse.AddGeoFilter(1, pi, 1e-15);
  collapse.AddFilter(Own(Collapse::Filter::CreateLockVerticesFilter(body.get(), known.get())).get());
  ASSERT_EQ(collapse.Run(*body), S_OK);
  const test::Soup after = test::ToSoup(*body);
  EXPECT_LT(Poly::GetNbFacets(*body), nbBefore / 3);
  // The position must match exactly. More than one match is fine, since the soup is not welded
  // here and faces can repeat a point they share.
  for (const QORMathPoint& point : locked.points) EXPECT_GT(std::ranges::count(after.points, point), 0);
}

TEST(BarCollapse, TheEndsAreTriedWhenTheMiddleIsRefused) {
  // Refuses as long as the first vertex is to be kept and notes each attempt, so the test can read
  // the order of the tries.
  struct OnlyToSecond final : Collapse::Filter {
    bool IsEligibleBarToCollapse(const Collapse::Bar_Data&, bool keepFirst, double ratio,
                                 const QORMathPoint&) override {
      tries.emplace_back(keepFirst, ratio);
      return !keepFirst;
    }
    std::vector<std::pair<bool, double>> tries;
  };
  const test::Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const auto body = test::MakeBody(box, std::vector<int>(12));
  const auto filter = zul::MakeShared<OnlyToSecond>();
  Collapse::Bar_Data bar;
  static_cast<QORPolyBodyBarLight&>(bar) = {1, 2, body->GetFace(1)};
  bool keepFirst = true, isEligible = false;
  double ratio = 0;
  QORMathPoint point, second;
  // Declared outside the block so that it outlives the collapse it came from. After that it has to
  // answer false instead of computing.
  zul::SharedPtr<Collapse::QORIPolyComputeBarCollapseProperties> properties;
  {
    Collapse collapse(CollapseInput<0>{});
    collapse.AddFilter(filter.get());
    properties = Own(collapse.GetBarCollapsePropertiesComputer());
    EXPECT_TRUE(properties->ComputeProperties(bar, keepFirst, ratio, isEligible, point));
    EXPECT_EQ(collapse.Run(*body), E_FAIL);  // it has no manager
  }
  body->GetFace(1)->GetMesh()->GetVertexPosition(2, second);
  EXPECT_TRUE(isEligible && !keepFirst && point == second);
  // The middle comes first at ratio 0.5, then the first end at 0, then the second end at 1. Only
  // the last passes the filter, so the point must equal the position of vertex 2.
  EXPECT_EQ(filter->tries, (std::vector<std::pair<bool, double>>{{true, 0.5}, {true, 0}, {false, 1}}));
  EXPECT_FALSE(properties->ComputeProperties(bar, keepFirst, ratio, isEligible, point));
}

TEST(BarCollapse, StopsWhenToldAndRefusesFrozenFaces) {
  const auto body = test::MakeBlock({1, 1, 1});
  QORPolyBodySplitRefiner(0.3, true).Run(*body);
  const int nbBefore = Poly::GetNbFacets(*body);
  Collapse collapse(CollapseInput<1>{1, nullptr});
  // The cache passed in is empty, so the run succeeds without changing the body, and nbBefore
  // still holds for the next one.
  EXPECT_EQ(collapse.Run(*body, Own(CreateBarBucketsQueueCache()).get()), S_OK);  // no bar is offered
  const auto progress = zul::MakeShared<test::ProgressLog>();
  progress->refusesAt = 4;
  collapse.SetProgressCallback(progress.get());
  EXPECT_EQ(collapse.Run(*body), S_OK);
  EXPECT_EQ(progress->percents.back(), 100);
  static_cast<QORPolyMeshImpl*>(body->GetFace(6)->GetMesh())->Freeze();
  EXPECT_EQ(collapse.Run(*body), E_FAIL);
  // A collapse inside a closed body takes away two triangles. Three were done before the progress
  // callback refused, which makes six. The run with one frozen face out of six fails and must
  // leave the count as it is.
  EXPECT_EQ(Poly::GetNbFacets(*body), nbBefore - 2 * 3);
}

}  // namespace
