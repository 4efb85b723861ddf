/*
 * Runs the overlay on positions stored as doubles, where a computed crossing is rounded and may
 * thereby cause new crossings. Bundle draws nearly coinciding outlines; the result must consist of
 * bars that meet at common ends only, keep the winding numbers of the input and survive a second
 * run without edits. The checks use their own orientation test, which turns to rational numbers
 * when doubles cannot decide. Further tests hand in elements that were removed and scale the input
 * by powers of two.
 */
#include <gmpxx.h>
#include <gtest/gtest.h>

#include <cmath>

#include "QORPolyBarIter2D.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonObserver2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyTriangulateOper2D.h"
#include "RandomCases.h"

namespace {

int Orientation(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c) {
  const double left = (b.x - a.x) * (c.y - a.y), right = (b.y - a.y) * (c.x - a.x);
  // A difference that is clear against the size of both products settles the sign quickly.
  // Otherwise the sum is done again in rationals, which hold doubles exactly, so zero here really
  // means in line.
  if (std::fabs(left - right) > 1e-15 * (std::fabs(left) + std::fabs(right))) return left > right ? 1 : -1;
  const mpq_class ax(a.x), ay(a.y);
  return sgn(mpq_class((b.x - ax) * (c.y - ay) - (b.y - ay) * (c.x - ax)));
}
bool IsBefore(const QORMathPoint2D& a, const QORMathPoint2D& b) { return a.x != b.x ? a.x < b.x : a.y < b.y; }

struct Segment {
  QORMathPoint2D start, end;
  int multiplicity;
};

/// Do they share a point other than a common end?
bool DoMeet(const Segment& a, const Segment& b) {
  // Segments whose extents are apart on either axis cannot meet, which spares most pairs the
  // costlier orientation tests.
  for (const double QORMathPoint2D::*axis : {&QORMathPoint2D::x, &QORMathPoint2D::y})
    if (std::max(a.start.*axis, a.end.*axis) < std::min(b.start.*axis, b.end.*axis) ||
        std::max(b.start.*axis, b.end.*axis) < std::min(a.start.*axis, a.end.*axis))
      return false;
  const int a1 = Orientation(b.start, b.end, a.start), a2 = Orientation(b.start, b.end, a.end);
  const int b1 = Orientation(a.start, a.end, b.start), b2 = Orientation(a.start, a.end, b.end);
  if (a1 * a2 < 0 && b1 * b2 < 0) return true;
  // This is asked about points already known to be on the line of s. Both comparisons are strict,
  // so a shared end does not count as meeting.
  const auto isInside = [](const QORMathPoint2D& p, const Segment& s) {
    const bool isForward = IsBefore(s.start, s.end);
    return IsBefore(isForward ? s.start : s.end, p) && IsBefore(p, isForward ? s.end : s.start);
  };
  return (!a1 && isInside(a.start, b)) || (!a2 && isInside(a.end, b)) || (!b1 && isInside(b.start, a)) ||
         (!b2 && isInside(b.end, a));
}

int WindingAt(const std::vector<Segment>& segments, const QORMathPoint2D& p) {
  int winding = 0;
  for (const Segment& s : segments) {
    // Counting an end at the height of p as below makes the ray meet a joint of two rising
    // segments once, not twice.
    const bool startsBelow = s.start.y <= p.y, endsBelow = s.end.y <= p.y;
    if (startsBelow == endsBelow) continue;
    const int side = Orientation(s.start, s.end, p);
    if (side == (startsBelow ? 1 : -1)) winding += side * s.multiplicity;
  }
  return winding;
}

/// Counts the edits.
struct EditCounter : QORPolyPolygonObserver2D {
  int edits = 0;
  HRESULT Count() { return ++edits, S_OK; }
  HRESULT ReactToAddVertex(QORPolyVertex2D*) override { return Count(); }
  HRESULT PrepareToRemoveVertex(QORPolyVertex2D*) override { return Count(); }
  HRESULT PrepareToRemoveBar(QORPolyBar2D*) override { return Count(); }
  HRESULT PrepareToMergeVertices(QORPolyVertex2D*, QORPolyVertex2D*) override { return Count(); }
  HRESULT PrepareToMergeBars(QORPolyBar2D*, QORPolyBar2D*) override { return Count(); }
  HRESULT PrepareToSplitBar(QORPolyBar2D*) override { return Count(); }
};

/// Thin bundles of closed outlines: the drawings in which rounded crossings make new ones.
std::vector<Segment> Bundle(test::Random& random) {
  const int kind = test::UniformInt(random, 0, 4), count = test::UniformInt(random, 2, 12);
  // The exponent is drawn evenly, so widths of all magnitudes from 1e-16 to 1e-3 occur. The
  // smallest are about the spacing of doubles just below 1, where shaken points often fall
  // together.
  const double width = std::pow(10, test::Uniform(random, -16, -3));
  const double angle = test::Uniform(random, 0, 3), c = std::cos(angle), s = std::sin(angle);
  const auto shake = [&] { return test::Uniform(random, -width, width); };
  std::vector<Segment> segments;
  const auto turned = [&](double x, double y) { return QORMathPoint2D(c * x - s * y, s * x + c * y); };
  if (kind == 4) {  // lines that all end on one border, or nearly
    // Two families of parallel lines fill a unit square. Those of the second start on the first
    // line of the other family, but rounding in the turn can put their ends slightly beside it.
    // The counter is a double so that line / count is a fraction: with count 4 it gives 0, 0.25,
    // 0.5 and 0.75.
    for (double line = 0; line < count; ++line) {
      segments.push_back({turned(line / count, 0), turned(line / count, 1), 0});
      segments.push_back({turned(0, line / count), turned(1, line / count), 0});
    }
    return segments;
  }
  for (int outline = 0; outline < count; ++outline) {
    std::vector<QORMathPoint2D> ring;
    for (int corner = 0; corner < 3; ++corner) {
      double x = test::Uniform(random, -1, 1), y = shake();
      if (kind == 1) {  // nearly through one point
        const double turn = test::Uniform(random, 0, 6.3), far = corner ? 1 : -1;
        x = far * std::cos(turn) + shake(), y = far * std::sin(turn) + shake();
        if (corner == 2) x = -ring[1].x + shake(), y = -ring[1].y + shake();
      } else if (kind == 2) {  // a grid that is turned
        // Many grid points are exactly in line before the turn and, through rounding, just nearly
        // so after it.
        x = test::UniformInt(random, -3, 3), y = test::UniformInt(random, -3, 3);
      } else if (kind == 3) {  // the same figure again and again
        x = std::cos(2.1 * corner) + shake(), y = std::sin(2.1 * corner) + shake();
      }
      ring.push_back(turned(x, y));
    }
    for (int corner = 0; corner < 3; ++corner) segments.push_back({ring[corner], ring[(corner + 1) % 3], 1});
  }
  return segments;
}

TEST(StoredOverlay, BundlesBecomePlaneGraphs) {
  test::Random random(1);
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyPolygon2D polygon;
  for (int round = 0; round < test::Cases(1000) && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    const std::vector<Segment> input = Bundle(random);
    polygon.Clear();
    QORPolyBooleanOper2D boolean(arithmetic);
    ASSERT_EQ(boolean.Set(polygon), S_OK);
    for (const Segment& segment : input) {
      QORPolyVertex2D *start, *end;
      QORPolyBar2D* bar;
      boolean.AddVertex(0, segment.start, start);
      boolean.AddVertex(0, segment.end, end);
      ASSERT_EQ(boolean.AddBar(0, start, end, bar, segment.multiplicity), S_OK);
    }
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);

    std::vector<Segment> output;
    for (QORPolyBarIter2D bar(polygon); !bar.End(); ++bar) {
      QORPolyVertex2D *start = Poly::StartVertex(*bar), *end = Poly::EndVertex(*bar);
      output.push_back({start->position, end->position, boolean.GetMultiplicity(0, *bar)});
      // Crossing a bar from its right to its left changes the winding number by its multiplicity.
      // On a counterclockwise outline that is 1 inside minus 0 outside.
      EXPECT_EQ(boolean.GetWindingNumber(0, QORPolyPolygonTools2D::GetFace(start, *bar)) -
                    boolean.GetWindingNumber(0, QORPolyPolygonTools2D::GetFace(end, *bar)),
                output.back().multiplicity);
    }
    for (size_t i = 0; i < output.size(); ++i)
      for (size_t j = 0; j < i; ++j) EXPECT_FALSE(DoMeet(output[i], output[j]));
    for (int sample = 0; sample < 20; ++sample) {
      // Rounding shifts bars a little, so the two numbers could differ for a point between an old
      // and a new place; random points in a square of side 6 are hardly ever that close.
      const QORMathPoint2D p{test::Uniform(random, -3, 3), test::Uniform(random, -3, 3)};
      EXPECT_EQ(WindingAt(input, p), WindingAt(output, p));
    }

    EditCounter counter;
    // Registered after the first run, the counter sees the second alone. It must be unregistered
    // before the round ends, because the polygon outlives it.
    polygon.RegisterObserver(&counter);
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
    EXPECT_EQ(counter.edits, 0);
    polygon.UnregisterObserver(&counter);
  }
}

TEST(StoredOverlay, ElementsThatAreGoneAreRefused) {
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyPolygon2D polygon;
  QORPolyBooleanOper2D boolean(arithmetic);
  boolean.Set(polygon);
  QORPolyVertex2D* corners[30];
  QORPolyBar2D* bar;
  const auto drawTriangles = [&](int count) {
    // Triangle k gets the corners (k, -1), (k + 0.5, 0) and (k + 0.5, 1), so neighbours stay apart
    // and the overlay has no crossings to make.
    for (int i = 0; i < 3 * count; ++i)
      boolean.AddVertex(0, {i / 3 + 0.5 * (i % 3 > 0), i % 3 - 1.0}, corners[i]);
    for (int i = 0; i < 3 * count; ++i)
      ASSERT_EQ(boolean.AddBar(0, corners[i], corners[i / 3 * 3 + (i + 1) % 3], bar), S_OK);
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
  };
  drawTriangles(10);
  // These pointers are kept across Clear on purpose. The second drawing has one triangle and
  // overwrites just corners[0] to corners[2], so corner 29 and the last of the ten faces are not
  // made again.
  QORPolyVertex2D *const lastCorner = corners[29], *removed;
  const std::vector<QORPolyFace2D*> lastFace{polygon.GetFace(polygon.GetMaxFaceIndex())};
  polygon.Clear();
  drawTriangles(1);
  polygon.AddVertex({5, 5}, removed);
  ASSERT_EQ(polygon.RemoveVertex(removed), S_OK);
  for (QORPolyVertex2D* const gone : {lastCorner, removed}) {
    EXPECT_EQ(polygon.AddBar(corners[0], gone, bar), E_INVALIDARG);
    EXPECT_EQ(polygon.SetVertexPosition(gone, {}), E_INVALIDARG);
    EXPECT_EQ(polygon.RemoveVertex(gone), E_INVALIDARG);
  }
  std::vector<QORPolyFace2D*> made;
  // Unlike the calls above, a list that names a face which is gone is no error: the run succeeds
  // and makes nothing.
  EXPECT_EQ(QORPolyTriangulateOper2D(arithmetic).Run(polygon, nullptr, &lastFace, &made), S_OK);
  EXPECT_TRUE(made.empty());
}

TEST(StoredOverlay, TheUnitOfLengthDoesNotMatter) {
  test::Random random(2);
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  for (int round = 0; round < test::Cases(50); ++round) {
    const std::vector<Segment> input = Bundle(random);
    const auto countBars = [&](int exponent) {
      QORPolyPolygon2D polygon;
      QORPolyBooleanOper2D boolean(arithmetic);
      boolean.Set(polygon);
      const auto add = [&](const QORMathPoint2D& p) {
        QORPolyVertex2D* vertex;
        // Scaling by a power of two leaves the digits of a double as they are, so the same drawing
        // must give the same number of bars.
        polygon.AddVertex({std::ldexp(p.x, exponent), std::ldexp(p.y, exponent)}, vertex);
        return vertex;
      };
      QORPolyBar2D* bar;
      for (const Segment& segment : input) boolean.AddBar(0, add(segment.start), add(segment.end), bar);
      EXPECT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
      return polygon.GetNbBars();
    };
    // Products of two lengths leave the range of doubles here: at 2^-800 they are near 2^-1600 and
    // vanish to zero, and at 2^-530 they are near 2^-1060, where digits are already lost.
    for (const int exponent : {-800, -530, 200}) ASSERT_EQ(countBars(exponent), countBars(0)) << exponent;
  }
}

}  // namespace
