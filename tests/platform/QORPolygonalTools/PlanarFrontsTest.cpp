/*
 * Checks union and winding results by sampling: whether a point is covered is worked out once from
 * the input outlines and once from the faces of the finished polygon, and the two must agree.
 * Outlines supplies the rings, AddRing turns them into vertices and bars for the operator under
 * test, and IsCovered reads the faces back. The last tests use a small cross of bars to check
 * refusals, failing or throwing observers and coordinates out of range.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <stdexcept>

#include "QORPolyBarIter2D.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyBuildBarPolygon2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonBarSurfaceLayerObserver.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonVertex3DPositionLayerObserver.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolyTriangulateOper2D.h"
#include "QORPolyVertexIter2D.h"
#include "RandomCases.h"

namespace {

using Ring = std::vector<QORMathPoint2D>;

int WindingOf(const Ring& ring, const QORMathPoint2D& p) {
  double turn = 0;
  for (size_t i = 0; i < ring.size(); ++i) {
    const QORMathVector2D a = ring[i] - p, b = ring[(i + 1) % ring.size()] - p;
    // Each side adds its signed angle as seen from p, between -pi and pi. A triangle around p adds
    // up to 2 pi and gives 1, or -1 if clockwise; from outside the angles cancel. A point on a
    // side has no proper answer, which random samples avoid in practice.
    turn += std::atan2(a ^ b, a * b);
  }
  return static_cast<int>(std::lround(turn / (2 * M_PI)));
}

/// Does the face hold the point, by the angle under which its loops are seen?
bool IsInside(const QORPolyFace2D* face, const QORMathPoint2D& p) {
  // The unbounded face has no outer loop, so it starts at 1. Its loops run clockwise around the
  // bodies: within one the sum is 1 - 1 = 0, outside it stays 1. A bounded face gets its 1 from
  // the outer loop and loses it inside a hole.
  int winding = face->isUnbounded;
  for (QORPolyFaceLoopIter2D loop(face); !loop.End(); ++loop) {
    Ring ring;
    for (QORPolyLoopBarIter2D bar(*loop); !bar.End(); ++bar) ring.push_back(bar.GetVertex()->position);
    winding += WindingOf(ring, p);
  }
  return winding == 1;
}

bool IsCovered(const QORPolyPolygon2D& polygon, const QORMathPoint2D& p) {
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face)
    if (IsInside(*face, p)) return true;
  return false;
}

/// Closed outlines, some of them on a grid where borders coincide.
std::vector<Ring> Outlines(test::Random& random, bool areTriangles) {
  const bool isOnGrid = test::UniformInt(random, 0, 1);
  std::vector<Ring> rings(test::UniformInt(random, 1, 8));
  for (Ring& ring : rings) {
    for (int corners = areTriangles ? 3 : test::UniformInt(random, 3, 6); corners > 0; --corners) {
      const double x = test::Uniform(random, 0, 4), y = test::Uniform(random, 0, 4);
      ring.push_back(isOnGrid ? QORMathPoint2D(std::round(x), std::round(y)) : QORMathPoint2D(x, y));
    }
    // Counter-clockwise order keeps the windings of overlapping triangles from cancelling. Grid
    // triangles may have collapsed to area 0 and stay as they are.
    if (areTriangles && ((ring[1] - ring[0]) ^ (ring[2] - ring[0])) < 0) std::swap(ring[1], ring[2]);
  }
  return rings;
}

QORMathPoint2D Sample(test::Random& random) {
  return {test::Uniform(random, -0.2, 4.2), test::Uniform(random, -0.2, 4.2)};
}

const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);

template <class Add>
void AddRing(QORPolyPolygon2D& polygon, const Ring& ring, Add add) {
  // Relies on new vertices getting consecutive indices after the largest one in use. With 6 as the
  // largest, three corners become 7, 8 and 9, and the modulo closes the ring with a bar from 9 to
  // 7.
  const int first = polygon.GetMaxVertexIndex() + 1, count = static_cast<int>(ring.size());
  QORPolyVertex2D* vertex;
  for (const QORMathPoint2D& corner : ring) ASSERT_EQ(polygon.AddVertex(corner, vertex), S_OK);
  for (int i = 0; i < count; ++i)
    add(polygon.GetVertex(first + i), polygon.GetVertex(first + (i + 1) % count));
}

TEST(PlanarFronts, UnionCoversWhatItsTrianglesCover) {
  test::Random random(1);
  QORPolyPolygon2D polygon;
  for (int round = 0; round < test::Cases(2000) && !testing::Test::HasFailure(); ++round) {
    SCOPED_TRACE(round);
    polygon.Clear();
    QORPolyBooleanOper2D boolean(arithmetic);
    boolean.Set(polygon);
    const std::vector<Ring> triangles = Outlines(random, true);
    // Odd rounds put all triangles into operand 1, since a union must not depend on the operand.
    for (const Ring& triangle : triangles)
      AddRing(polygon, triangle, [&, operand = round % 2](auto* start, auto* end) {
        QORPolyBar2D* bar;
        ASSERT_EQ(boolean.AddBar(operand, start, end, bar), S_OK);
      });
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Union), S_OK);
    // A bar with the same kind of face on both sides is no border of the union and should be gone,
    // so the two sides must differ.
    for (QORPolyBarIter2D bar(polygon); !bar.End(); ++bar)
      EXPECT_NE(polygon.IsHoleFace(QORPolyPolygonTools2D::GetFace(Poly::StartVertex(*bar), *bar)),
                polygon.IsHoleFace(QORPolyPolygonTools2D::GetFace(Poly::EndVertex(*bar), *bar)));
    for (int sample = 0; sample < 20; ++sample) {
      const QORMathPoint2D p = Sample(random);
      const bool isCovered = std::any_of(triangles.begin(), triangles.end(),
                                         [&](const Ring& triangle) { return WindingOf(triangle, p) != 0; });
      EXPECT_EQ(IsCovered(polygon, p), isCovered);
    }

    // Filling the holes leaves the outer borders.
    const QORPolyFace2D* outside = polygon.GetOuterHoleFace();
    for (QORPolyFaceIter2D face(polygon); !face.End(); ++face)
      if (*face != outside) polygon.SetHoleFace(*face, false);
    std::vector<std::pair<QORMathPoint2D, bool>> expected(10);
    // The answers are taken before the next run, which may replace the face that outside points
    // to.
    for (auto& [p, isFilled] : expected) p = Sample(random), isFilled = !IsInside(outside, p);
    boolean.Set(polygon);
    ASSERT_EQ(boolean.Run(QORPolyBooleanOper2D::Union), S_OK);
    for (const auto& [p, isFilled] : expected) EXPECT_EQ(IsCovered(polygon, p), isFilled);
    for (QORPolyFaceIter2D face(polygon); !face.End(); ++face)
      EXPECT_EQ((*face)->isHole, (*face)->isUnbounded);
  }
}

TEST(PlanarFronts, WindingBuilderKeepsWhatTheOutlinesWindAround) {
  test::Random random(2);
  QORPolyPolygon2D polygon;
  QORPolyPolygonVertex3DPositionLayer positions;
  QORPolyPolygonBarSurfaceLayer surfaces;
  QORPolyPolygonVertex3DPositionLayerObserver positionObserver(positions);
  QORPolyPolygonBarSurfaceLayerObserver surfaceObserver(surfaces);
  polygon.RegisterObserver(&positionObserver);
  polygon.RegisterObserver(&surfaceObserver);
  // An affine map, so a position interpolated along a split bar equals the lifted position of the
  // new vertex, and the layer can be checked without knowing where bars were cut.
  const auto lift = [](const QORMathPoint2D& p) { return QORMathPoint(p.x + 2 * p.y, 3 - p.y, p.x - p.y); };
  const auto* surface = reinterpret_cast<const QORIPolySurface*>(&random);

  for (int round = 0; round < test::Cases(2000) && !testing::Test::HasFailure(); ++round) {
    SCOPED_TRACE(round);
    polygon.Clear();
    positions.Clear();
    surfaces.Clear();
    QORPolyPolygonWNBuilder2D builder(arithmetic, polygon);
    const std::vector<Ring> rings = Outlines(random, false);
    for (const Ring& ring : rings)
      AddRing(polygon, ring, [&](auto* start, auto* end) {
        QORPolyBar2D* bar;
        ASSERT_EQ(builder.AddBar(start, end, 1, bar), S_OK);
        positions.Set(start, lift(start->position));
        surfaces.Set(bar, surface);
      });
    // A wire outside everything stays.
    QORPolyVertex2D *wireStart, *wireEnd;
    QORPolyBar2D* wire;
    builder.AddVertex({9, 9}, wireStart);
    builder.AddVertex({10, 9}, wireEnd);
    ASSERT_EQ(builder.AddBar(wireStart, wireEnd, 0, wire), S_OK);

    ASSERT_EQ(builder.Run(QORPolyPolygonWNBuilder2D::WindingRule()), S_OK);
    // Unlike the union above, the builder leaves no hole face outside, so GetFace can be null on
    // one side of a bar.
    EXPECT_EQ(polygon.GetOuterHoleFace(), nullptr);
    EXPECT_EQ(QORPolyPolygonTools2D::GetBar(wireStart, wireEnd), wire);
    for (QORPolyBarIter2D bar(polygon); !bar.End(); ++bar) {
      const bool hasFace = QORPolyPolygonTools2D::GetFace(Poly::StartVertex(*bar), *bar) ||
                           QORPolyPolygonTools2D::GetFace(Poly::EndVertex(*bar), *bar);
      // An outline that collapsed into a line is a wire as well.
      EXPECT_TRUE(hasFace || (*bar)->multiplicity[0] == 0);
      // Pieces of a split bar have to carry on the surface of the original.
      EXPECT_TRUE(*bar == wire || surfaces.Get(*bar) == surface);
    }
    for (QORPolyVertexIter2D vertex(polygon); !vertex.End(); ++vertex) {
      if (*vertex == wireStart || *vertex == wireEnd) continue;
      EXPECT_LT(positions.Get(*vertex).value().DistanceTo(lift((*vertex)->position)), 1e-12);
    }
    // Before and after the faces are cut into triangles.
    for (int pass = 0; pass < 2; ++pass) {
      for (int sample = 0; sample < 10; ++sample) {
        const QORMathPoint2D p = Sample(random);
        int winding = 0;
        for (const Ring& ring : rings) winding += WindingOf(ring, p);
        EXPECT_EQ(IsCovered(polygon, p), winding != 0);
      }
      // Cutting faces into triangles must not change what is covered, and the second pass cuts a
      // polygon that is already triangulated.
      ASSERT_EQ(QORPolyTriangulateOper2D(arithmetic).Run(polygon), S_OK);
    }
  }
  // The observers are destroyed before the polygon, which was declared first, so they are taken
  // off while both exist.
  polygon.UnregisterObserver(&surfaceObserver);
  polygon.UnregisterObserver(&positionObserver);
}

/// Two crossing bars with a lone vertex on one of them.
void AddCross(QORPolyPolygon2D& polygon) {
  QORPolyVertex2D* vertices[5];
  // The bars cross at (1, 1) and the fifth vertex lies on the first bar. An overlay cuts the first
  // into three and the second into two, which makes the 5 bars expected below.
  const QORMathPoint2D places[5] = {{0, 0}, {2, 2}, {0, 2}, {2, 0}, {0.5, 0.5}};
  for (int i = 0; i < 5; ++i) polygon.AddVertex(places[i], vertices[i]);
  QORPolyBar2D* bar;
  polygon.AddBar(vertices[0], vertices[1], bar);
  polygon.AddBar(vertices[2], vertices[3], bar);
}

TEST(PlanarFronts, FacesOfBarsThatCrossAreRefusedWithoutAnEdit) {
  QORPolyPolygon2D polygon;
  AddCross(polygon);
  EXPECT_EQ(QORPolyBuildBarPolygon2D::Run(polygon), S_FALSE);
  EXPECT_EQ(polygon.GetNbVertices(), 5);
  EXPECT_EQ(polygon.GetNbBars(), 2);
  QORPolyBooleanOper2D boolean(arithmetic);
  boolean.Set(polygon);
  // Merging alone does not cut bars at a crossing, so the count stays 2.
  EXPECT_EQ(boolean.RunMerge(), S_OK);
  EXPECT_EQ(polygon.GetNbBars(), 2);
  EXPECT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
  EXPECT_EQ(polygon.GetNbBars(), 5);
  EXPECT_EQ(QORPolyBuildBarPolygon2D::Run(polygon), S_OK);
}

TEST(PlanarFronts, ObserversThatFailOrThrow) {
  struct Stubborn : QORPolyPolygonObserver2D {
    bool doesThrow = false;
    HRESULT ReactToSplitBar(QORPolyBar2D*, QORPolyVertex2D*, QORPolyBar2D*) override {
      return doesThrow ? throw std::runtime_error("no") : E_ABORT;
    }
  } observer;
  QORPolyPolygon2D polygon;
  polygon.RegisterObserver(&observer);
  QORPolyBooleanOper2D boolean(arithmetic);
  boolean.Set(polygon);
  AddCross(polygon);
  // The observer's code becomes the result of the run, yet all bars are cut.
  EXPECT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), E_ABORT);
  EXPECT_EQ(polygon.GetNbBars(), 5) << "the graph is finished all the same";

  polygon.Clear();
  AddCross(polygon);
  observer.doesThrow = true;
  // The exception passes through Run to the caller. The same operator and polygon have to work
  // again afterwards without another Set.
  EXPECT_THROW(boolean.Run(QORPolyBooleanOper2D::Overlay), std::runtime_error);
  polygon.UnregisterObserver(&observer);
  polygon.Clear();
  AddCross(polygon);
  EXPECT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), S_OK);
  EXPECT_EQ(polygon.GetNbBars(), 5);

  // 1e71 is finite but still refused, so the check is on magnitude and not just on NaN and
  // infinity.
  for (const double bad : {double(NAN), double(INFINITY), 1e71}) {
    polygon.Clear();
    AddCross(polygon);
    polygon.SetVertexPosition(polygon.GetVertex(1), {bad, 0});
    EXPECT_EQ(boolean.Run(QORPolyBooleanOper2D::Overlay), E_INVALIDARG);
  }
}

}  // namespace
