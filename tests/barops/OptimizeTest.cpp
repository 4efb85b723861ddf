/*
 * Runs bar flips and the optimizer on a stretched disc and on random hulls, and judges them by
 * triangle angles, volume and the rules of a solid. The operations change the body in place, so
 * the old state is measured before a run, and two ways are compared on two bodies built from the
 * same input. Flips are expected to raise the mean smallest angle, while the optimizer must also
 * bring the bars down to a given length.
 */
#include <gtest/gtest.h>

#include "BarOpsSupport.h"
#include "QORPolyBodyOptimizeTools.h"

namespace {

using QORPolyBodyOptimizeTools::Optimizer;
using test::Own;

/// Its caps are full of long thin triangles. They and the mantle are a face each.
zul::SharedPtr<QORPolyBody> MakeDisc(const QORMathTransformation& motion = {}) {
  std::vector<QORMathPoint2D> outline = test::RegularPolygon(24, 1);
  for (QORMathPoint2D& corner : outline) corner.x *= 3;
  const test::Soup soup = test::Prism(outline, 0, 0.5);
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    // The heights are 0 and 0.5, which doubles hold exactly, so the sum is 0 on one cap, 1.5 on
    // the other, and 0.5 or 1 on the mantle. The motion is applied only afterwards, since rotated
    // corners would break these comparisons. The body counts its faces from 1, so the mantle, 2
    // here, becomes face 3.
    const double sum = soup.Corner(t, 0).z + soup.Corner(t, 1).z + soup.Corner(t, 2).z;
    faces.push_back(sum == 0 ? 0 : sum == 1.5 ? 1 : 2);
  }
  return test::MakeBody(test::Moved(soup, motion), faces);
}

TEST(BarFlip, ImprovesFlatFacesAndLeavesCurvedOnes) {
  struct NotInSecondFace final : QORPolyBodyBarFlip::Filter {
    // Keeps one cap out of the first run, so that its angles can be compared exactly and it still
    // has poor triangles for the second run.
    bool IsTriangleEligible(int face, const QORPolyBodyBarFlip::Triangle_Data&) override { return face != 2; }
    bool IsFlipValid(int, const int[], const QORMathPoint[], const int[]) override { return true; }
  };
  const auto body = MakeDisc();
  const auto angleOf = [&](int face) {
    return test::MeanSmallestAngle(test::ToSoup(*body->GetFace(face)->GetMesh()));
  };
  // Taken before both runs, so the volume check at the end covers the flips of both.
  const double volume = test::Volume(test::ToSoup(*body)), first = angleOf(1), second = angleOf(2);
  QORPolyBodyBarFlip flip(Own(CreateTriangleShapeFactorManager<0>()).get(),
                          zul::MakeShared<NotInSecondFace>().get());
  flip.AddDistanceFilter(1e-9);
  ASSERT_EQ(flip.Run(*body), S_OK);
  EXPECT_GT(angleOf(1), 1.5 * first);
  EXPECT_EQ(angleOf(2), second);

  const auto progress = zul::MakeShared<test::ProgressLog>();
  // The second report is refused. Nothing more may be reported after that, yet the call still
  // returns S_OK and the flips made so far stay.
  progress->refusesAt = 2;
  ASSERT_EQ(QORPolyBodyBarFlip::ApplyBarFlip(*body, progress.get(), 1e-5, 1, 0.7, false), S_OK);
  EXPECT_GT(angleOf(2), 1.5 * second);
  EXPECT_EQ(progress->percents.size(), 2u);
  EXPECT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
  EXPECT_NEAR(test::Volume(test::ToSoup(*body)), volume, 1e-12);
}

TEST(BarFlip, WithoutFiltersTheSurfaceStillHoldsTogether) {
  test::Random random(6);
  for (int round = 0; round < test::Cases(100); ++round) {
    const test::Soup soup = test::RandomHull(random, 30);
    // From one face up to six, so that bars inside faces and bars on edges both occur. Free flips
    // may change the shape of the hull, which is why no volume is compared.
    const auto body = test::MakeBody(soup, test::RandomFaces(soup, 1 + round % 6, random));
    ASSERT_EQ(QORPolyBodyBarFlip(Own(CreateTriangleShapeFactorManager<0>()).get()).Run(*body), S_OK);
    ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
  }
}

TEST(BarFlip, AMaximalShapeFactorTellsPoorTrianglesAndAllowsAllFlips) {
  const auto filter = zul::MakeShared<QORPolyBodyOptimizeTools::MaxShapeFactorFilter>(0.2);
  // The limit itself no longer counts as poor: 0.19 is a candidate and 0.2 is not.
  EXPECT_TRUE(filter->IsAFuturCandidate(1, {1, 0.19}));
  EXPECT_FALSE(filter->IsAFuturCandidate(1, {1, 0.2}));

  test::Soup results[2];
  for (const bool isFiltered : {false, true}) {
    const auto body = MakeDisc();
    QORPolyBodyBarFlip flip(Own(CreateTriangleShapeFactorManager<0>()).get(),
                            isFiltered ? filter.get() : nullptr);
    ASSERT_EQ(flip.Run(*body), S_OK);
    results[isFiltered] = test::ToSoup(*body);
  }
  // Equal index triples mean the same flips, not merely the same shape.
  EXPECT_EQ(results[0].triangles, results[1].triangles);
}

TEST(BarFlip, TheShortCallMakesTheSameFlipsAsTheOperatorWithItsFilters) {
  test::Random random(7);
  for (int round = 0; round < test::Cases(20); ++round) {
    const test::Soup soup = test::RandomHull(random, 200);
    // With a single face around the closed hull, all bars lie inside it.
    const std::vector<int> faces(soup.triangles.size(), 0);
    const auto body = test::MakeBody(soup, faces), other = test::MakeBody(soup, faces);
    const bool valence = round % 2;
    ASSERT_EQ(QORPolyBodyBarFlip::ApplyBarFlip(*body, nullptr, 1, 1, 0.5, valence), S_OK);
    QORPolyBodyBarFlip flip(Own(CreateTriangleShapeFactorManager<0>()).get());
    flip.AddNormalAngleFilter(1);
    flip.AddDistanceFilter(1);
    flip.AddShapeFactorValenceFilter(0.5, valence);
    ASSERT_EQ(flip.Run(*other), S_OK);
    EXPECT_EQ(test::ToSoup(*body).triangles, test::ToSoup(*other).triangles);
  }
}

TEST(Optimizer, ReachesTheLengthOnTheSameShapeWithBetterTriangles) {
  test::Random random(9);
  for (int round = 0; round < test::Cases(8); ++round) {
    const QORMathTransformation motion = round ? test::RandomMotion(random) : QORMathTransformation();
    // The second disc is split with the same length and flag but never flipped, which gives the
    // angles that the optimizer has to beat.
    const auto body = MakeDisc(motion), onlySplit = MakeDisc(motion);
    const test::Soup before = test::ToSoup(*body);
    const double length = test::Uniform(random, 0.2, 0.6);
    Optimizer optimizer(length, round % 2, nullptr);
    const auto progress = zul::MakeShared<test::ProgressLog>();
    optimizer.SetProgressCallback(progress.get());
    ASSERT_EQ(optimizer.Run(*body, nullptr), S_OK);
    QORPolyBodySplitRefiner(length, round % 2).Run(*onlySplit);

    const test::Soup after = test::ToSoup(*body);
    ASSERT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
    EXPECT_LE(test::LongestBar(after), length);
    EXPECT_NEAR(test::Volume(after), test::Volume(before), 1e-10);
    EXPECT_NEAR(test::Area(after), test::Area(before), 1e-10);
    EXPECT_GT(test::MeanSmallestAngle(after), test::MeanSmallestAngle(test::ToSoup(*onlySplit)));
    // Compared exactly: an old vertex may be neither moved nor removed.
    for (const QORMathPoint& point : before.points) EXPECT_GT(std::ranges::count(after.points, point), 0);
    EXPECT_NEAR(progress->percents.back(), 100, 1e-9);
  }
  // Zero means nothing to do here, where the split refiner answers E_INVALIDARG. A length of 1e-9
  // would take more than 1e18 triangles and is refused as too much.
  EXPECT_EQ(Optimizer(0, true).Run(*MakeDisc()), S_FALSE);
  EXPECT_EQ(Optimizer(1e-9, true).Run(*MakeDisc()), E_OUTOFMEMORY);
}

TEST(Optimizer, StopsWhenItIsToldTo) {
  // An undisturbed run counts the reports first, so that the later runs can be stopped at the
  // start, near the middle and close to the end.
  const auto whole = zul::MakeShared<test::ProgressLog>();
  Optimizer optimizer(0.05, true);
  optimizer.SetProgressCallback(whole.get());
  ASSERT_EQ(optimizer.Run(*MakeDisc()), S_OK);
  // The splits report once a second, so a slow machine hears a few calls more.
  const std::size_t nearlyLast = whole->percents.size() * 99 / 100;
  for (const std::size_t call : {std::size_t{1}, nearlyLast / 2, nearlyLast}) {
    const auto progress = zul::MakeShared<test::ProgressLog>();
    progress->refusesAt = call;
    optimizer.SetProgressCallback(progress.get());
    const auto body = MakeDisc();
    EXPECT_EQ(optimizer.Run(*body), E_ABORT);
    // No report may follow the refused one. The body must be a valid solid even when the run was
    // broken off.
    EXPECT_EQ(progress->percents.size(), call);
    EXPECT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
  }
}

TEST(Optimizer, ALockedFaceKeepsItsVertices) {
  const auto body = MakeDisc();
  QORSetOfPtr faces;
  faces.Insert(body->GetFace(3));
  Optimizer optimizer(0.2, true);
  optimizer.AddFilter(Own(QORPolyBodySplitRefiner::Filter::CreateFacesLockFilter(faces, true)));
  ASSERT_EQ(optimizer.Run(*body), S_OK);
  // The mantle keeps its two rings of 24 corners. The rims are shared with the caps, so they must
  // stay unsplit although many of their bars exceed 0.2, while the inside of a cap is still
  // refined.
  EXPECT_EQ(body->GetFace(3)->GetMesh()->GetNbVertices(), 48);
  EXPECT_GT(body->GetFace(1)->GetMesh()->GetNbVertices(), 200);
  EXPECT_EQ(test::FindBrokenRuleOfSolid(*body, 2), "");
}

}  // namespace
