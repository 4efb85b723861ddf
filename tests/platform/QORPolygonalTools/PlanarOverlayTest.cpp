/*
 * Checks the overlay and the triangulation on random drawings with small integer coordinates,
 * where brute force finds the right answer without rounding. Fill turns a drawing into a polygon
 * whose own positions are NAN and stores the real ones in a RationalPlane, which is handed to both
 * operators. The overlaid graph is compared with one built from all pairs of segments, and the
 * winding numbers of the triangles with a ray cast through the input. Finished graphs must then
 * pass through further runs unedited. Polygon, plane and operators live through all rounds, so
 * Fill clears first.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <map>
#include <set>

#include "QORPolyBarIter2D.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyTriangulateOper2D.h"
#include "QORPolyVertexIter2D.h"
#include "RandomCases.h"
#include "RationalPlane.h"

namespace {

using test::RationalPoint;
using Multiplicity = std::array<int, 2>;
using PointPair = std::pair<RationalPoint, RationalPoint>;

struct Segment {
  RationalPoint start, end;
  Multiplicity multiplicity{};
};

/// Bars and lone points on a tiny grid: closed outlines of both operands, plain cuts, and many coincidences.
struct Drawing {
  std::vector<Segment> segments;
  std::vector<RationalPoint> points;

  explicit Drawing(test::Random& random) {
    const bool isLarge = test::UniformInt(random, 0, 99) == 0;
    const int side = isLarge ? 20 : test::UniformInt(random, 2, 8);
    const auto point = [&] {
      return RationalPoint{test::UniformInt(random, 0, side), test::UniformInt(random, 0, side), 1};
    };
    for (int outline = test::UniformInt(random, 1, 3); outline > 0; --outline) {
      const int corners = test::UniformInt(random, 2, 5), operand = test::UniformInt(random, 0, 1);
      std::vector<RationalPoint> ring;
      for (int i = 0; i < corners; ++i) ring.push_back(point());
      for (int i = 0; i < corners; ++i) {
        Segment segment{ring[i], ring[(i + 1) % corners], {}};
        segment.multiplicity[operand] = 1;
        segments.push_back(segment);
      }
    }
    for (int cut = isLarge ? 40 : test::UniformInt(random, 0, 4); cut > 0; --cut)
      segments.push_back({point(), point(), {}});
    for (int lone = test::UniformInt(random, 0, 3); lone > 0; --lone) points.push_back(point());
  }
};

// Zero orientation puts p on the line, and the order by x and then y keeps it between the ends,
// even on a vertical line. For a segment of no length just its one point passes.
bool IsOn(const RationalPoint& p, const Segment& s) {
  return Orientation(s.start, s.end, p) == 0 && !(p < std::min(s.start, s.end)) &&
         !(std::max(s.start, s.end) < p);
}

/// The overlay by all pairs: its points, and its bars from left to right with their multiplicities.
struct ExpectedGraph {
  std::set<RationalPoint> points;
  std::map<PointPair, Multiplicity> bars;

  explicit ExpectedGraph(const Drawing& drawing) : points(drawing.points.begin(), drawing.points.end()) {
    for (const Segment& a : drawing.segments) {
      points.insert({a.start, a.end});
      // Strictly opposite sides both ways mean a proper crossing, so the lines are not parallel,
      // as Intersection needs. Touches and overlaps add nothing here, since the ends that make
      // them are in the set already.
      for (const Segment& b : drawing.segments)
        if (Orientation(a.start, a.end, b.start) * Orientation(a.start, a.end, b.end) < 0 &&
            Orientation(b.start, b.end, a.start) * Orientation(b.start, b.end, a.end) < 0)
          points.insert(Intersection(a.start, a.end, b.start, b.end));
    }
    for (const Segment& segment : drawing.segments) {
      const RationalPoint* previous = nullptr;
      const int sign = segment.start < segment.end ? 1 : -1;
      // The set is sorted by x and then y, so the points on a segment come in order along it and
      // neighbours bound a bar. A segment from (2,0) to (0,0) with multiplicity 1 and a point at
      // (1,0) adds -1 to both halves.
      for (const RationalPoint& point : points) {
        if (Compare(segment.start, segment.end) == 0 || !IsOn(point, segment)) continue;
        // The lookup creates the bar even if it adds zero, so plain cuts and outlines that cancel
        // out are expected as bars too.
        if (previous)
          for (int operand : {0, 1})
            bars[{*previous, point}][operand] += sign * segment.multiplicity[operand];
        previous = &point;
      }
    }
  }
};

/// Winding numbers at a point that lies on no segment, by the ray to the right.
Multiplicity WindingAt(const Drawing& drawing, const RationalPoint& p) {
  Multiplicity winding{};
  for (const Segment& s : drawing.segments) {
    // An end at the height of p counts as below. Where two rising segments join at that height,
    // the first is skipped and the second counted, so the ray meets the joint once.
    const bool startsBelow = CompareY(s.start, p) <= 0, endsBelow = CompareY(s.end, p) <= 0;
    if (startsBelow == endsBelow) continue;
    const int side = Orientation(s.start, s.end, p);
    if (side == (startsBelow ? 1 : -1))
      for (int operand : {0, 1}) winding[operand] += side * s.multiplicity[operand];
  }
  return winding;
}

class PlanarOverlay : public testing::Test {
 protected:
  /// Each face is told once, before it changes, and then all triangles that it must give.
  struct TriangleCounter : QORPolyTriangulateOper2D::Observer {
    explicit TriangleCounter(PlanarOverlay& test_) : test(test_) {}
    // The face before must have given its full number of triangles by now. CheckFace has to run
    // here, while the loops are still whole; the attribute set afterwards must turn up on the
    // triangles made from this face.
    void PrepareToTriangulateFace(QORPolyFace2D* face) override {
      EXPECT_EQ(missing, 0);
      missing = test.CheckFace(face);
      word = face->index;
      Poly::SetAttribute(face, word);
    }
    void ReactToNewTriangle(QORPolyFace2D* face) override {
      --missing;
      EXPECT_EQ(Poly::GetAttribute(face), word);
    }
    PlanarOverlay& test;
    int missing = 0;
    std::uint64_t word = 0;
  };

  void Fill(const Drawing& drawing) {
    const auto add = [&](const RationalPoint& point) {
      QORPolyVertex2D* vertex = nullptr;
      EXPECT_EQ(boolean.AddVertex(0, {NAN, NAN}, vertex), S_OK);
      plane.points[vertex->index] = point;
      return vertex;
    };
    polygon.Clear();
    plane.points.resize(1);
    for (const Segment& segment : drawing.segments) {
      QORPolyVertex2D *start = add(segment.start), *end = add(segment.end);
      QORPolyBar2D* bar = nullptr;
      ASSERT_EQ(boolean.AddBar(0, start, end, bar, segment.multiplicity[0]), S_OK);
      ASSERT_EQ(boolean.AddBar(1, bar, segment.multiplicity[1]), S_OK);
    }
    for (const RationalPoint& point : drawing.points) add(point);
  }

  /// Fills the polygon again with what it holds, under other numbers and without any order in the rings.
  void CopyBars() {
    std::vector<RationalPoint> points{{}};
    std::map<int, int> numbers;
    for (QORPolyVertexIter2D vertex(polygon); !vertex.End(); ++vertex) {
      numbers[(*vertex)->index] = static_cast<int>(points.size());
      points.push_back(plane.At(*vertex));
    }
    std::vector<QORPolyBar2D> bars;
    for (QORPolyBarIter2D bar(polygon); !bar.End(); ++bar) bars.push_back(**bar);
    polygon.Clear();
    QORPolyVertex2D* vertex;
    for (std::size_t i = 0; i < numbers.size(); ++i) polygon.AddVertex({NAN, NAN}, vertex);
    // This has to follow the adding: ReactToAddVertex resizes the table to the newest number, so
    // the first new vertex would cut a full table down to two entries.
    plane.points = points;
    for (const QORPolyBar2D& old : bars) {
      const auto end = [&](int side) { return polygon.GetVertex(numbers[old.ends[side].vertex]); };
      QORPolyBar2D* bar;
      boolean.AddBar(0, end(0), end(1), bar, old.multiplicity[0]);
      boolean.AddBar(1, bar, old.multiplicity[1]);
    }
  }

  void ExpectGraph(const ExpectedGraph& expected) {
    std::set<RationalPoint> points;
    for (QORPolyVertexIter2D vertex(polygon); !vertex.End(); ++vertex) points.insert(plane.At(*vertex));
    EXPECT_EQ(points.size(), polygon.GetNbVertices());
    EXPECT_TRUE(std::equal(points.begin(), points.end(), expected.points.begin(), expected.points.end(),
                           [](auto& a, auto& b) { return Compare(a, b) == 0; }));
    EXPECT_EQ(polygon.GetNbBars(), expected.bars.size());
    for (QORPolyBarIter2D bar(polygon); !bar.End(); ++bar) {
      RationalPoint start = plane.At(Poly::StartVertex(*bar)), end = plane.At(Poly::EndVertex(*bar));
      const int sign = start < end ? 1 : -1;
      const auto found = expected.bars.find(sign > 0 ? PointPair(start, end) : PointPair(end, start));
      ASSERT_NE(found, expected.bars.end());
      for (int operand : {0, 1})
        EXPECT_EQ(boolean.GetMultiplicity(operand, *bar), sign * found->second[operand]);
    }
  }

  /// Twice the area on the left of the loop.
  double Area(const QORPolyLoop2D* loop) {
    double area = 0;
    // Sums the cross products of successive corners: (0,0), (1,0), (0,1) give 0 + 1 + 0 = 1. A bar
    // may point against the walk, so its far end has to be picked by comparing vertices.
    for (QORPolyLoopBarIter2D bar(loop); !bar.End(); ++bar) {
      const QORPolyVertex2D* start = bar.GetVertex();
      const RationalPoint a = plane.At(start);
      const RationalPoint b =
          plane.At(start == Poly::StartVertex(*bar) ? Poly::EndVertex(*bar) : Poly::StartVertex(*bar));
      area += a.X() * b.Y() - b.X() * a.Y();
    }
    return area;
  }

  /// Corners of the triangles that a face must give; its loops turn the right way round.
  int CheckFace(const QORPolyFace2D* face) {
    // The result is the number of triangles, corners + 2 * loops - 4. A triangle gives 3 + 2 - 4 =
    // 1, a square with a triangular hole 7 + 4 - 4 = 7.
    int corners = -4;
    // The first loop of a bounded face must be its outer one; further loops, and those of the
    // unbounded face, turn the other way or enclose nothing.
    bool isOuter = !face->isUnbounded;
    for (QORPolyFaceLoopIter2D loop(face); !loop.End(); ++loop, isOuter = false) {
      EXPECT_TRUE(isOuter ? Area(*loop) > 0 : Area(*loop) <= 1e-9);
      corners += 2;
      for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar, ++corners)
        EXPECT_EQ(QORPolyPolygonTools2D::GetFace(bar.GetVertex(), *bar), face);
    }
    return corners;
  }

  /// The third corner of the triangle on the left of the bar when it is walked from this vertex.
  QORMathPoint2D Apex(const QORPolyVertex2D* start, const QORPolyBar2D* bar) {
    // The face must already be a triangle: its loop is walked until a corner comes that is no end
    // of the bar.
    QORPolyLoopBarIter2D side(*QORPolyFaceLoopIter2D(QORPolyPolygonTools2D::GetFace(start, bar)));
    while (*side == bar || side.GetVertex() == Poly::StartVertex(bar) ||
           side.GetVertex() == Poly::EndVertex(bar))
      ++side;
    return {plane.At(side.GetVertex()).X(), plane.At(side.GetVertex()).Y()};
  }

  /// Would the other diagonal of the two triangles along this bar be better?
  bool IsFlipMissing(const QORPolyBar2D* bar) {
    const QORPolyVertex2D *start = Poly::StartVertex(bar), *end = Poly::EndVertex(bar);
    const QORMathPoint2D a(plane.At(start).X(), plane.At(start).Y()), b(plane.At(end).X(), plane.At(end).Y());
    const QORMathPoint2D c = Apex(start, bar), d = Apex(end, bar);
    // The other diagonal fits only if a and b lie strictly on opposite sides of the line from d to
    // c. In a square the two angles make exactly half a turn, and the slack lets either diagonal
    // stand.
    const bool isConvex = ((b - d) ^ (c - d)) > 1e-6 && ((a - c) ^ (d - c)) > 1e-6;
    // The angles that look at the bar sum up to more than half a turn.
    return isConvex && (a - c).GetAngleTo(b - c) + (a - d).GetAngleTo(b - d) > M_PI + 1e-6;
  }

  // The order of these members matters: plane registers with polygon and unregisters in its
  // destructor, options is given a pointer to plane, and both operators are built from options.
  // Destruction runs in reverse, so polygon goes last.
  QORPolyPolygon2D polygon;
  test::RationalPlane plane{polygon};
  QORPolyPolygonOverlayOptions2D options = [this] {
    QORPolyPolygonOverlayOptions2D made;
    made.SetBentleyOttmann(&plane);
    return made;
  }();
  QORPolyBooleanOper2D boolean{options};
  QORPolyTriangulateOper2D triangulate{options};
};

TEST_F(PlanarOverlay, RandomDrawingsOnTinyGrids) {
  test::Random random(1);
  ASSERT_EQ(boolean.Set(polygon), S_OK);
  for (int round = 0; round < test::Cases(20000) && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    const Drawing drawing(random);
    Fill(drawing);
    // Even rounds refuse estimated positions and odd ones give them, so the operators are tried
    // both ways.
    plane.doesEstimate = round % 2;
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
    ExpectGraph(ExpectedGraph(drawing));

    plane.edits = 0;
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
    EXPECT_EQ(plane.edits, 0) << "a plane graph was edited";

    for (QORPolyFaceIter2D face(polygon); !face.End(); ++face) CheckFace(*face);
    // Higher bar numbers after the triangulation belong to its diagonals; borders are no free
    // choice and stay out of the test for better diagonals.
    const int borders = polygon.GetMaxBarIndex();
    TriangleCounter counter(*this);
    ASSERT_EQ(triangulate.Run(polygon, &counter), S_OK);
    EXPECT_EQ(counter.missing, 0);
    for (int bar = borders + 1; plane.doesEstimate && bar <= polygon.GetMaxBarIndex(); ++bar)
      EXPECT_FALSE(IsFlipMissing(polygon.GetBar(bar)));
    double area = 0, expectedArea = 0;
    for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face) {
      QORPolyFaceLoopIter2D loop(*face);
      const double size = Area(*loop);
      EXPECT_EQ(CheckFace(*face), 1);
      // Adds the corners as fractions and then divides by 3 through w: (0,0), (1,0), (0,1) give
      // (1,1,1) and then (1,1,3), the point (1/3, 1/3). It lies strictly inside the triangle,
      // hence on no segment, as WindingAt demands.
      RationalPoint centre{0, 0, 1};
      for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar) {
        const RationalPoint corner = plane.At(bar.GetVertex());
        centre = {centre.x * corner.w + corner.x * centre.w, centre.y * corner.w + corner.y * centre.w,
                  centre.w * corner.w};
      }
      centre.w *= 3;
      const Multiplicity winding = WindingAt(drawing, centre);
      for (int operand : {0, 1}) EXPECT_EQ(boolean.GetWindingNumber(operand, *face), winding[operand]);
      area += size * (winding[0] + 10 * winding[1]);
    }
    // For closed outlines the cross products of the segments sum up to area times winding number
    // over the faces, so the input gives the same total without an overlay. Input points have w =
    // 1, so x and y serve directly.
    for (const Segment& s : drawing.segments)
      expectedArea +=
          double(s.start.x * s.end.y - s.end.x * s.start.y) * (s.multiplicity[0] + 10 * s.multiplicity[1]);
    EXPECT_NEAR(area, expectedArea, 1e-9);

    // The triangles, given anew, are left as they are by both operators.
    CopyBars();
    plane.edits = 0;
    // Together with the switch of estimates by round % 2, all four pairings occur: with or without
    // estimates, through the overlay first or straight to the triangulation.
    if (round % 4 < 2) {
      ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
    }
    ASSERT_EQ(triangulate.Run(polygon), S_OK);
    EXPECT_EQ(plane.edits, 0) << "a conforming graph was edited";
  }
}

}  // namespace
