/*
 * Checks the measures of volume, centre, inertia, area, length and extent against values known
 * from formulas or from counting. HollowBlock provides a random block with a cavity and its exact
 * measures, and the first test stores it in several kinds of bodies, near and far away, as it lies
 * and moved. The other tests cover bodies without a volume, distant parts, an open solid and its
 * observer, edges with counted steps, and boxes in turned frames. Inertia is asked for after the
 * volume has been computed, on the same object, and fails if that gave no volume.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORPolyBodyArea.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyInertiaBoundingBox.h"
#include "QORPolyBodyLength.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyVolume.h"
#include "QORPolyLine.h"

namespace {

using test::Random;

/// On a grid of 1/16, so that shifts by whole numbers up to 2^40 lose no digit.
double OnGrid(Random& random, double low, double high) {
  // Rounds to sixteenths: 3.14 * 16 = 50.24 becomes 50, and 50 / 16 = 3.125.
  return std::round(test::Uniform(random, low, high) * 16) / 16;
}

/// A parallelepiped with a smaller one as a cavity: everything about it is known from formulas. It is the
/// image of the cube of side 1 about the origin and of the cube of side k about c in it.
struct HollowBlock {
  QORMath3x3Matrix matrix;
  QORMathPoint center;
  double k;
  QORMathVector c;

  HollowBlock(Random& random, double distance) {
    do {
      double a[9];
      for (double& coefficient : a) coefficient = OnGrid(random, -8, 8);
      matrix = {a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7], a[8]};
    } while (std::abs(matrix.Determinant()) < 20);
    center = {distance, -distance, distance / 2};
    k = 0.5;
    // The cavity reaches at most 1/8 + 1/4 = 3/8 from the middle and so stays within the cube,
    // whose sides are at 1/2. Its z is never 0, so that the centre of gravity is never simply the
    // middle.
    c = {test::UniformInt(random, -1, 1) / 8., test::UniformInt(random, -1, 1) / 8., 1 / 8.};
  }

  test::Soup Outside() const { return Place(test::Box({-.5, -.5, -.5}, {.5, .5, .5})); }
  test::Soup Inside() const {
    const QORMathPoint middle = QORMathPoint() + c;
    const QORMathVector half(k / 2, k / 2, k / 2);
    // Turned inside out, so that the cavity is taken away from the block rather than added.
    return test::Reversed(Place(test::Box(middle - half, middle + half)));
  }
  test::Soup Place(const test::Soup& soup) const {
    return test::Moved(soup, QORMathTransformation(matrix, center.ToVector()));
  }

  double Volume() const { return std::abs(matrix.Determinant()) * (1 - k * k * k); }
  QORMathPoint Centroid() const { return center + matrix * Mean(); }
  // In the coordinates of the cube, the middle of the whole is 0 and the cavity of volume k^3
  // pulls the mean away from c. With k = 0.5 this is c * (-0.125 / 0.875), or -c / 7.
  QORMathVector Mean() const { return c * (-k * k * k / (1 - k * k * k)); }
  QORMath3x3Matrix Inertia() const {
    const double k3 = k * k * k;
    const QORMathVector g = Mean();
    double covariance[9], moved[9] = {};
    // Second moments of the unit cube are 1/12 on the diagonal, those of the cavity k^5/12 plus
    // the share of its offset c. The last term moves the reference to the centre of gravity. For k
    // = 0.5 the diagonal starts from (1 - 1/32) / 12, about 0.081.
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j)
        covariance[3 * i + j] = (i == j) * (1 - k3 * k * k) / 12 - k3 * c[i] * c[j] - (1 - k3) * g[i] * g[j];
    const double* const m = matrix.data();
    // Moments change with the matrix on both sides, M C M^T, and with the volume by the absolute
    // determinant.
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 3; ++j)
        for (int p = 0; p < 3; ++p)
          for (int q = 0; q < 3; ++q)
            moved[3 * i + j] +=
                std::abs(matrix.Determinant()) * m[3 * i + p] * covariance[3 * p + q] * m[3 * j + q];
    // Turns the moments into the inertia matrix: the moment about x is the sum of those along y
    // and z, which is the trace less the first, and the mixed ones change sign.
    const double trace = moved[0] + moved[4] + moved[8];
    return {trace - moved[0], -moved[1], -moved[2], -moved[3],       trace - moved[4],
            -moved[5],        -moved[6], -moved[7], trace - moved[8]};
  }
  /// Of the outer skin.
  double Area() const {
    // The columns are the edges of the block, and each pair of them spans two opposite sides.
    const QORMathVector x = matrix.GetColumn(1), y = matrix.GetColumn(2), z = matrix.GetColumn(3);
    return 2 * ((x ^ y).Norm() + (y ^ z).Norm() + (z ^ x).Norm());
  }
};

void ExpectNear(const QORMathPoint& found, const QORMathPoint& expected, double tolerance) {
  EXPECT_LE(found.DistanceTo(expected), tolerance) << found << " instead of " << expected;
}
void ExpectNear(const QORMath3x3Matrix& found, const QORMath3x3Matrix& expected, double tolerance) {
  for (int i = 0; i < 9; ++i) EXPECT_NEAR(found.data()[i], expected.data()[i], tolerance) << i;
}

TEST(BodyMeasures, HollowBlocksEqualTheirFormulas) {
  Random random(1);
  for (int i = 0; i < test::Cases(200); ++i) {
    SCOPED_TRACE(i);
    // Up to a thousand kilometres away, where neighbouring coordinates lie 1e-7 apart.
    const double distance = i % 2 ? 1e9 : 0;
    const HollowBlock block(random, distance);

    // The cavity as part of the same face, as a face, as a face of a volume, and as a volume of its own.
    zul::SharedPtr<QORPolyBody> body;
    QORPolyVolume* material = nullptr;
    // The distance changes with each round and the kind with every second one, so eight rounds
    // cover all kinds both near and far.
    const int kind = i / 2 % 4;
    if (kind == 0) {
      body = test::MakeBody(test::Together({block.Outside(), block.Inside()}));
    } else {
      body = QORPolyBody::NewNative(true);
      QORPolyFace* const outside = body->MakeFace(test::MakeMesh(block.Outside()).get());
      QORPolyFace* const inside = body->MakeFace(test::MakeMesh(block.Inside()).get());
      if (kind >= 2) {
        material = body->MakeVolume();
        body->VolumeAddFace(material, outside, 1);
        body->VolumeAddFace(material, inside, 1, Poly::InnerOrbit);
      }
      if (kind == 3) {
        QORPolyVolume* const cavity = body->MakeVolume();
        cavity->SetFlags(Poly::VoidVolume);
        // The same face bounds the cavity from its other side, hence the opposite orientation,
        // which gives the void a positive volume. It is 1/8 of the outer block against 7/8 for the
        // material, and so a seventh of it.
        body->VolumeAddFace(cavity, inside, -1);
        QORMathPoint center;
        double volume;
        EXPECT_EQ(QORPolyBodyVolume().ComputeBodyVolumeAndInertia(*body, cavity, center, volume), S_OK);
        EXPECT_NEAR(volume, block.Volume() / 7, 1e-12 * block.Volume());
      }
    }

    // As it lies, and moved: there may be a mirror in the transformation, too.
    const HollowBlock motion(random, distance);
    // The shift is chosen so that the middle of the block lands on that of the motion. Only the
    // matrix and centre of the second block are used; the cavity and its place remain those of the
    // first.
    const QORMathTransformation placement(motion.matrix,
                                          motion.center.ToVector() - motion.matrix * block.center.ToVector());
    HollowBlock moved = block;
    moved.matrix = motion.matrix * block.matrix;
    moved.center = motion.center;
    for (const bool isMoved : {false, true}) {
      const HollowBlock& expected = isMoved ? moved : block;
      QORPolyBodyVolume measure(true);
      QORMathPoint center;
      double volume = 0;
      QORMath3x3Matrix inertia;
      for (int turn = 0; turn < 2; ++turn)  // the second run forgets the first
        ASSERT_EQ(measure.ComputeBodyVolumeAndInertia(*body, material, isMoved ? &placement : nullptr, center,
                                                      volume),
                  S_OK);
      ASSERT_EQ(measure.GetInertiaMatrix(inertia), S_OK);
      EXPECT_NEAR(volume, expected.Volume(), 1e-12 * expected.Volume());
      // Placements that end and start far away round their shift.
      ExpectNear(center, expected.Centroid(), 1e-11 + 1e-15 * distance * (isMoved ? 100 : 1));
      // The matrix is compared with a tolerance that follows its own trace, since blocks differ
      // much in size and small coefficients come from large terms that cancel.
      const QORMath3x3Matrix known = expected.Inertia();
      ExpectNear(inertia, known, 1e-11 * (known.GetCoef(1, 1) + known.GetCoef(2, 2) + known.GetCoef(3, 3)));
    }

    QORMathPoint centroid;
    double area = 0;
    ASSERT_EQ(QORPolyBodyArea().ComputeBodyArea(*body, centroid, area), S_OK);
    const double share = block.k * block.k;
    EXPECT_NEAR(area, block.Area() * (1 + share), 1e-12 * area);
    // For a skin the cavity adds area instead of removing it, so the centre moves towards c. With
    // k = 0.5 its share is 1/4 of the outer area, and the shift 0.25 / 1.25 = 0.2 of c.
    ExpectNear(centroid, block.center + block.matrix * block.c * (share / (1 + share)),
               1e-11 + 1e-15 * distance);
  }
}

TEST(BodyMeasures, WhatHasNoVolume) {
  const test::Soup cube = test::Box({0, 0, 0}, {1, 1, 1});
  test::Soup open = cube;
  open.triangles.pop_back();
  const auto declared = test::MakeBody(cube), sheet = test::MakeBody(open);
  declared->GetAttributes()->dimensions[3] = false;

  // The reversed cube counts as -1. Next to a box of volume 8 the sum would be 7, yet the result
  // is still S_FALSE. The last box has a volume of 1e450, beyond what a double can hold, and is
  // the one case that ends in E_FAIL.
  const struct {
    zul::SharedPtr<QORPolyBody> body;
    HRESULT result;
  } cases[] = {
      {QORPolyBody::New(), S_FALSE},
      {declared, S_FALSE},
      {sheet, S_FALSE},
      {test::MakeBody(test::Reversed(cube)), S_FALSE},
      {test::MakeBody(test::Together({test::Box({2, 0, 0}, {4, 2, 2}), test::Reversed(cube)})), S_FALSE},
      {test::MakeBody(test::Box({0, 0, 0}, {5e-7, 5e-7, 5e-7})), S_FALSE},
      {test::MakeBody(test::Box({0, 0, 0}, {1e150, 1e150, 1e150})), E_FAIL}};
  for (const auto& [body, result] : cases) {
    QORPolyBodyVolume measure(true);
    // The sevens show what is written: without a volume the measure sets the number to 0 but
    // leaves the centre as it was.
    QORMathPoint center(7, 7, 7);
    double volume = 7;
    QORMath3x3Matrix inertia;
    EXPECT_EQ(measure.ComputeBodyVolumeAndInertia(*body, center, volume), result);
    EXPECT_EQ(volume, 0);
    EXPECT_EQ(center, QORMathPoint(7, 7, 7));
    EXPECT_EQ(measure.GetInertiaMatrix(inertia), E_FAIL);
  }
}

TEST(BodyMeasures, SmallLumpsFarApart) {
  Random random(4);
  const test::Soup lump = test::Moved(test::Box({0, 0, 0}, {1, 2, 3}), test::RandomMotion(random));
  const QORMathTransformation away(QORMathVector(1e6, 7e5, -3e5));
  QORMathPoint center;
  double volume;
  const auto body = test::MakeBody(test::Together({lump, test::Moved(lump, away)}));
  ASSERT_EQ(QORPolyBodyVolume().ComputeBodyVolumeAndInertia(*body, center, volume), S_OK);
  // Two lumps of 1 x 2 x 3 make 12. They are more than 1e6 apart, so terms that grow with the
  // distance have to cancel to within 1e-8.
  EXPECT_NEAR(volume, 12, 1e-8);
}

TEST(BodyMeasures, AnOpenSolidIsMeasuredAndTold) {
  struct Observer final : QORPolyBodyVolumeObserver {
    // Writes into a string that belongs to the test, because the observer is handed over to the
    // measure and gone before the text is read.
    std::string& heard;

    explicit Observer(std::string& text) : heard(text) {}
    void OnConstruction(unsigned char) override { heard += "given "; }
    void OnInputs(const QORPolyBody&, const QORPolyVolume*, const QORMathTransformation*) override {
      heard += "inputs ";
    }
    void OnTolerance(const QORTolerance&) override { heard += "tolerance "; }
    void OnComputeBegin() override { heard += "begin "; }
    void OnVolume(double) override { heard += "volume "; }
    void OnCenterOfGravity(const QORMathPoint&) override { heard += "centre "; }
    void OnInertiaMatrix(const QORMath3x3Matrix&) override { heard += "inertia "; }
    void OnComputeEnd() override { heard += "end "; }
    void OnDestruction() override { heard += "gone"; }
  };
  test::Soup cup = test::Box({0, 0, 0}, {1, 1, 1});
  // The heights are 0 or 1, so the product is 1 only for triangles with all three corners at the
  // top. This removes the lid and leaves the sides whole.
  std::erase_if(cup.triangles, [&](const auto& t) {
    return cup.points[t[0]].z * cup.points[t[1]].z * cup.points[t[2]].z == 1;
  });
  const auto body = test::MakeBody(cup);
  Poly::SetSolidType(*body);
  const QORPolyBodyGeoDiagnosis& diagnosis = *Poly::GetGeoDiagnosis(*body);
  std::string heard;
  for (int turn = 0; turn < 2; ++turn) {
    QORPolyBodyVolume measure(true);
    // The assignment empties the text and passes it on, so only the second run is left for the
    // comparison below. The observer is attached after the measure was made and is told so at that
    // moment.
    measure.SetObserver(std::make_unique<Observer>(heard = ""));
    QORMathPoint center;
    double volume;
    EXPECT_EQ(measure.ComputeBodyVolumeAndInertia(*body, center, volume), S_OK);
    EXPECT_EQ(volume, 1);
  }
  EXPECT_EQ(heard, "given inputs tolerance begin volume centre inertia end gone");
  // Both runs meet the same open skin, but the diagnosis of the body keeps a single entry.
  ASSERT_EQ(diagnosis.GetErrors().size(), 1u);
  EXPECT_EQ(diagnosis.GetErrors()[0].code, 0x10000084);
}

/// Edges along a random walk in unit steps, on which everything can be counted.
TEST(BodyMeasures, LengthsEqualCountedSteps) {
  Random random(2);
  for (int i = 0; i < test::Cases(200); ++i) {
    SCOPED_TRACE(i);
    const QORMathPoint start(i % 2 ? 1e9 : 0, 0, 0);
    std::vector<QORMathPoint> walk{start};
    const auto body = QORPolyBody::New();
    const int nbEdges = test::UniformInt(random, 1, 4);
    // A loop has no vertices at its ends, so it is made only where there is one edge and nothing
    // has to be joined to it.
    const bool isClosed = nbEdges == 1 && i % 3 == 0;
    QORPolyVertex* from = isClosed ? nullptr : body->MakeVertex();
    std::size_t firstOfEdge = 0;
    for (int edge = 0; edge < nbEdges; ++edge) {
      const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
      firstOfEdge = walk.size() - 1;
      line->AppendVertex(walk.back());
      // A closed line has four bars of two steps, +x, +y, -x and -y as the bar counts down, which
      // makes a square of length 8 and ends where it began.
      for (int bar = isClosed ? 4 : test::UniformInt(random, 1, 4); bar > 0; --bar) {
        QORMathVector step;
        // Twice along x and y and back makes a loop, whose last bar is not in the list of vertices.
        step[isClosed ? bar % 2 : test::UniformInt(random, 0, 2)] = isClosed && bar <= 2 ? -1 : 1;
        for (int n = isClosed ? 2 : test::UniformInt(random, 1, 3); n > 0; --n)
          walk.push_back(walk.back() + step);
        if (!isClosed || bar > 1) line->AppendVertex(walk.back());
      }
      line->SetClosed(isClosed);
      QORPolyVertex* const to = isClosed ? nullptr : body->MakeVertex();
      body->MakeEdge(line.get(), from, to);
      from = to;
    }

    double length = 0;
    QORMathPoint first, second, middle, centroid, sum;
    ASSERT_EQ(QORPolyBodyLength().ComputeEdgesLength(*body, length, first, second, middle, centroid), S_OK);
    const std::size_t nbSteps = walk.size() - 1;
    // Steps are all 1 long, so the centroid is the plain mean of their middles. They are summed
    // relative to the start, because at 1e9 the sum would lose digits.
    for (std::size_t step = 0; step < nbSteps; ++step)
      sum = sum + (walk[step] - start) * 0.5 + (walk[step + 1] - start) * 0.5;
    EXPECT_EQ(length, nbSteps);
    EXPECT_EQ(first, walk.front());
    EXPECT_EQ(second, walk.back());
    // The middle is that of the last edge, given as twice its step so that halves stay whole. An
    // edge from step 4 to step 7 gives 11, and the middle lies halfway between points 5 and 6.
    const std::size_t twice = firstOfEdge + nbSteps;
    EXPECT_EQ(middle, walk[twice / 2] * 0.5 + walk[(twice + 1) / 2] * 0.5);
    ExpectNear(centroid, start + sum.ToVector() / nbSteps, 1e-13 + 1.2e-16 * start.x);
  }
}

TEST(BodyMeasures, ExtentAlongAxes) {
  Random random(3);
  for (int i = 0; i < test::Cases(50); ++i) {
    // A box in a frame of its own, wherever that lies.
    const QORMathTransformation turn = test::RandomMotion(random);
    const QORMathPoint origin(i % 2 ? 1e6 : 0, 3, -2);
    // Keeps only the rotation of the random motion and sets the origin itself, so that the box has
    // the same extent in its own frame in each round.
    const QORMathTransformation frame(turn.GetMatrix(), origin.ToVector());
    const auto body = test::MakeBody(test::Moved(test::Box({-1, -2, -3}, {4, 5, 6}), frame));
    const QORMathVector axes[] = {turn.GetMatrix().GetColumn(1), turn.GetMatrix().GetColumn(2),
                                  turn.GetMatrix().GetColumn(3)};
    QORMathBox extent, spanned;
    ASSERT_EQ(QORPolyBodyInertiaBoundingBox::Compute(*body, axes, origin, extent), S_OK);
    ExpectNear(extent.GetLow(), {-1, -2, -3}, 1e-9);
    ExpectNear(extent.GetHigh(), {4, 5, 6}, 1e-9);
    ASSERT_EQ(QORPolyBodyInertiaBoundingBox::Compute(*body, axes, origin, spanned, true), S_OK);
    // With the last argument, the result is the box spanned by two opposite corners of the extent,
    // taken back from the frame. Once the frame is turned, this is not the box around the whole
    // body.
    const QORMathBox expected(frame * extent.GetLow(), frame * extent.GetHigh());
    ExpectNear(spanned.GetLow(), expected.GetLow(), 1e-9);
    ExpectNear(spanned.GetHigh(), expected.GetHigh(), 1e-9);

    // The third axis lies in the plane of the first two, so the three do not make a frame. The
    // call has to succeed all the same, and its numbers are not checked.
    const QORMathVector flat[] = {axes[0], axes[1], axes[0] + axes[1]};
    EXPECT_EQ(QORPolyBodyInertiaBoundingBox::Compute(*body, flat, origin, spanned), S_OK);
  }
}

}  // namespace
