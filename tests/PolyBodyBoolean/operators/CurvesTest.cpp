// The operators whose results are curves: intersections, and edges that are laid on a body.

#include <numbers>

#include "BooleanJudge.h"
#include "Origins.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyEdgeOverlaying.h"
#include "QORPolyBodyIntersect.h"
#include "QORPolyLine.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshCurveEditor.h"
#include "QORPolyPoint.h"
#include "QORPolySubMesh.h"
#include "QORTolerance.h"

using namespace test;

namespace {

/// Calls `visit(from, to)` for each bar of each edge.
template <class Visitor>
void ForEachBar(const QORPolyBody& body, Visitor visit) {
  for (const QORPolyEdge* edge : body.GetEdges()) {
    // One use stands for the edge, so an edge shared by several faces is visited once. The bars
    // run in the direction of this first use.
    const QORIPolyCurve& curve = *edge->GetUses().front().curve;
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      QORMathPoint from, to;
      curve.GetVertexPosition(vertex, from);
      // At the end of an open curve there is no next position, so the failed call skips that
      // vertex instead of giving a false bar.
      if (SUCCEEDED(curve.GetVertexPosition(curve.GetNextVertex(vertex), to))) visit(from, to);
    }
  }
}

double Length(const QORPolyBody& body) {
  double length = 0;
  ForEachBar(body, [&](const QORMathPoint& from, const QORMathPoint& to) { length += from.DistanceTo(to); });
  return length;
}

// Makes a body with a single edge that runs through the points in their order. The list must not
// be empty, as its front and back are read. Equal ends would still get two vertices.
BodyPtr MakeWire(const std::vector<QORMathPoint>& points) {
  const BodyPtr body = QORPolyBody::New();
  // Attach takes over the reference that New hands out, so nothing has to be released by hand.
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  for (const QORMathPoint& point : points) line->AppendVertex(point);
  const auto vertex = [&](const QORMathPoint& p) {
    return body->MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New(p)).get());
  };
  // Stands in a statement of its own because C++ does not fix the order in which arguments are
  // evaluated. Within the call below, the end could become the first vertex of the body.
  QORPolyVertex* const start = vertex(points.front());
  body->MakeEdge(line.get(), start, vertex(points.back()));
  return body;
}

TEST(Intersect, CurvesHaveTheirLengthAndDirection) {
  // A hexagon of radius 2 has sides of 2, hence the length 12 and the area 6 * sqrt(3). The
  // section of the box is a square of 2 by 2, with length 8 and area 4.
  const Soup prism = Prism(RegularPolygon(6, 2), -1, 1), box = Box({-1, -1, -1}, {1, 1, 1});
  const struct {
    BodyPtr solid, sheet;
    double length, area;  ///< of the closed curve
    int nbEdges;
  } cases[] = {{MakeBody(prism), MakeBody(Square(9, 0.25)), 12, 6 * std::sqrt(3.0), 2},
               {MakeBox(box), MakeSheet(Square(9, 0.25)), 8, 4, 4}};
  Random random(4);
  for (const auto& each : cases)
    for (int variant = 0; variant < 8; ++variant) {
      SCOPED_TRACE(variant);
      QORPolyBodyOverlayOptions options;
      // The bits of the variant switch three settings independently: 1 the configuration, 2 the
      // tolerance, 4 the complete overlay. Variant 5 is thus a complete overlay with the
      // configuration but without the tolerance.
      if (variant & 1) options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
      if (variant & 2) options.SetGMTolerance(&QORGetDefaultTolerance());
      const QORMathTransformation placement = RandomMotion(random);
      QORPolyBodyIntersect intersect(&options);
      // Both operands get the same placement, so they stay as they are to each other. The curves
      // must come back in the operands' own frame, since the area below is taken in x and y
      // without undoing the motion.
      ASSERT_TRUE(SUCCEEDED(intersect.Run(*each.sheet, &placement, *each.solid, &placement, variant & 4)));
      // Fetching a result must not use it up: the second call has to give an equal body and tell
      // the origins again.
      for (int repeat = 0; repeat < 2; ++repeat) {
        QORPolyBody* result = nullptr;
        OriginRecorder origins(/*withGeometry=*/true);
        ASSERT_EQ(intersect.GetResult(result, &origins), S_OK);
        const BodyPtr curves = BodyPtr::Attach(result);
        EXPECT_NEAR(Length(*curves), each.length, 1e-9);
        EXPECT_EQ(curves->GetNbEdges(), each.nbEdges);
        // The curve is closed, so it has as many vertices as edges.
        EXPECT_EQ(curves->GetNbVertices(), each.nbEdges);
        EXPECT_TRUE(origins.AreTrueOf(*curves));
        // The complete overlay has cut the operands, and then there are no such points.
        EXPECT_EQ(origins.GetNbPoints() > 0, !(variant & 4));
        // Up times outwards runs counter-clockwise.
        double area = 0;
        ForEachBar(*curves, [&](const QORMathPoint& a, const QORMathPoint& b) {
          // Shoelace formula: the bars of a closed curve add up to its area, positive if it runs
          // counter-clockwise. For the box, the side from (1, -1) to (1, 1) gives (1 * 1 + 1 * 1)
          // / 2 = 1, and four sides give 4. A curve that ran the other way would give -4.
          area += (a.x * b.y - a.y * b.x) / 2;
        });
        EXPECT_NEAR(area, each.area, 1e-9);
      }
    }
}

/// The overlay works on copies, and numbers a part of a mesh anew. Points are told on the caller's cells.
TEST(Intersect, PointsOfCurvesLieOnTheOperands) {
  Random random(8);
  const auto mesh = MakeMesh(Together({Square(7, 3), Sheet(10, 10, 7, 5, 0, random)}));
  const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(mesh.get()));
  // Triangles count from 1. The part leaves out the first two, so its own numbers differ from
  // those of the mesh, and a point told with a number of the part would fail the check of the
  // corners below.
  for (int triangle = 3; triangle <= mesh->GetNbTriangles(); ++triangle) part->AddParentTriangle(triangle);
  const BodyPtr sheet = QORPolyBody::New(), box = MakeBox(Box({2, 2, -1}, {7, 7, 1}));
  sheet->MakeFace(part.get());
  for (const bool isTolerant : {false, true}) {
    QORPolyBodyOverlayOptions options;
    if (isTolerant) options.SetGMTolerance(&QORGetDefaultTolerance());
    QORPolyBodyIntersect intersect(&options);
    ASSERT_TRUE(SUCCEEDED(intersect.Run(*sheet, nullptr, *box, nullptr, false)));
    struct Listener final : QORPolyBodyNaryObserver {
      bool RequestGeometryEvents() const override { return true; }
      // Gathers the points of all curve vertices in one flat list; the loop below relies on there
      // being two for each vertex.
      void AppendCurveVertex(int, Points points) override {
        told.insert(told.end(), points.begin(), points.end());
      }
      std::vector<QORPolyCellPoint> told;
    } listener;
    QORPolyBody* result = nullptr;
    ASSERT_EQ(intersect.GetResult(result, &listener), S_OK);
    const BodyPtr curves = BodyPtr::Attach(result);
    ASSERT_FALSE(listener.told.empty());
    // Points come in pairs, one for each operand in the order they were given to Run: the sheet at
    // even places, the box at odd ones.
    for (std::size_t i = 0; i < listener.told.size(); i += 2) {
      const QORPolyCellPoint &first = listener.told[i], &second = listener.told[i + 1];
      ASSERT_TRUE(first.cell && second.cell);
      EXPECT_EQ(first.cell->GetBody(), sheet.get());
      EXPECT_EQ(second.cell->GetBody(), box.get());
      EXPECT_LT(GetPosition(first).DistanceTo(GetPosition(second)), 1e-9);
      if (first.point.triangle) {
        int corners[3];
        // The triangle is looked up in the whole mesh, not in the part. Its corners may be told in
        // another order, hence the permutation.
        mesh->GetTriangle(first.point.triangle, corners);
        EXPECT_TRUE(std::ranges::is_permutation(corners, first.point.vertices));
      }
    }
  }
}

TEST(Intersect, PreprocessingBisectsWhatLiesOnSmallTriangles) {
  // The stud stands on the square, so its rim lies in the plane of the sheet instead of crossing
  // it.
  const Soup square = Square(3), stud = Prism(RegularPolygon(24, 0.5), 0, 1);
  Random random(3);
  for (const bool isTolerant : {false, true})
    for (const QORMathTransformation& motion : {QORMathTransformation(), RandomMotion(random)}) {
      if (!isTolerant && !motion.IsIdentity()) continue;  // then they no longer lie on each other
      const BodyPtr a = MakeSheet(Moved(square, motion)), b = MakeSolid(Moved(stud, motion));
      QORPolyBodyOverlayOptions options;
      options.SetDoTolerant(isTolerant);
      options.SetOverlayingTolerance(1e-3);
      // Counted anew for each motion, so that the two runs compared differ in the preprocessing
      // alone. The flag serves as index: 0 without, 1 with it.
      int nbBars[2] = {0, 0};
      for (const bool bisects : {false, true}) {
        options.SetDoPreprocessing(bisects);
        QORPolyBodyIntersect intersect(&options);
        ASSERT_EQ(intersect.Run(*a, nullptr, *b, nullptr, /*complete=*/true), S_OK);
        QORPolyBody* result = nullptr;
        ASSERT_EQ(intersect.GetResult(result, nullptr), S_OK);
        const BodyPtr curves = BodyPtr::Attach(result);
        // The rim has 24 sides of 2 * 0.5 * sin(pi / 24), about 3.13 in all. Bisecting may add
        // bars but must not change this length.
        EXPECT_NEAR(Length(*curves), 24 * std::sin(std::numbers::pi / 24), 1e-9);
        ForEachBar(*curves, [&](const QORMathPoint&, const QORMathPoint&) { ++nbBars[bisects]; });
      }
      EXPECT_GT(nbBars[true], nbBars[false]);
    }
}

TEST(Intersect, NothingToReport) {
  const BodyPtr a = MakeBox(Box({0, 0, 0}, {1, 1, 1})), b = MakeBox(Box({2, 0, 0}, {3, 1, 1}));
  QORPolyBodyIntersect intersect;
  QORPolyBody* result = nullptr;
  // Asking before any run is no error, but a run without operands is one.
  EXPECT_EQ(intersect.GetResult(result, nullptr), S_FALSE);
  EXPECT_EQ(intersect.Run(false), E_FAIL);
  EXPECT_TRUE(SUCCEEDED(intersect.Run(*a, nullptr, *b, nullptr, false)));
  EXPECT_EQ(intersect.GetResult(result, nullptr), S_FALSE);
  // Although the call above says S_FALSE, it hands out a body, without edges, which the caller has
  // to take over.
  EXPECT_EQ(BodyPtr::Attach(result)->GetNbEdges(), 0);

  // Operands may also come one by one, and are told their numbers.
  QORPolyBodyIntersect another(1e-3);
  // Start at -1 so that the number 0 can be told from one that was not written. The numbers are
  // there right after adding, before the run.
  int tags[2] = {-1, -1};
  another.AddOperand(*a, nullptr, &tags[0]);
  another.AddOperand(*b, nullptr, &tags[1]);
  EXPECT_TRUE(tags[0] == 0 && tags[1] == 1);
  EXPECT_TRUE(SUCCEEDED(another.Run(false)));
}

TEST(Intersect, AWireOnASolidIsFoundWithATolerance) {
  // The wire lies in the top of the box and leaves it at x = 4, so 4 - 1 = 3 of its length is
  // found.
  const BodyPtr box = MakeBox(Box({0, 0, 0}, {4, 4, 4})), wire = MakeWire({{1, 0.2, 4}, {7, 0.2, 4}});
  QORPolyBodyOverlayOptions options;
  options.SetGMTolerance(&QORGetDefaultTolerance());
  for (const bool isWireFirst : {false, true}) {
    QORPolyBodyIntersect intersect(&options);
    ASSERT_EQ(intersect.Run(isWireFirst ? *wire : *box, nullptr, isWireFirst ? *box : *wire, nullptr, false),
              S_OK);
    QORPolyBody* result = nullptr;
    ASSERT_EQ(intersect.GetResult(result, nullptr), S_OK);
    const BodyPtr curves = BodyPtr::Attach(result);
    EXPECT_NEAR(Length(*curves), 3, 1e-9);
    // The curve follows the wire, whichever operand comes first.
    ForEachBar(*curves, [](const QORMathPoint& from, const QORMathPoint& to) { EXPECT_LT(from.x, to.x); });
  }
}

TEST(EdgeOverlaying, TheDefaultsFindAWireAroundATurnedBox) {
  Random random(7);
  const QORMathTransformation motion = RandomMotion(random);
  // The box is turned by moving its points, the wire by its placement in the call. The two
  // therefore meet only up to rounding, and the default options have to bridge that.
  const BodyPtr box = MakeBox(Moved(Box({0, 0, 0}, {4, 4, 4}), motion));
  const BodyPtr wire = MakeWire({{0, 0, 1}, {4, 0, 1}, {4, 4, 1}, {0, 4, 1}});
  QORPolyBody* result = nullptr;
  ASSERT_EQ(QORPolyBodyEdgeOverlaying().Run(*box, nullptr, *wire, &motion, result, nullptr), S_OK);
  ASSERT_TRUE(result);
  // The wire is open and runs along three sides of 4.
  EXPECT_NEAR(Length(*BodyPtr::Attach(result)), 12, 1e-9);
}

TEST(EdgeOverlaying, AWireNearASheetIsLaidOnIt) {
  Random random(5);
  const BodyPtr sheet = MakeSheet(Sheet(10, 10, 7, 5, 0, random));
  constexpr double hover = 4e-4;  // within the tolerance
  const struct {
    BodyPtr wire;
    // What lies over the sheet: 5 + 5 for the first wire, as its first bar spans 3 by 4. The
    // second leaves the sheet at y = 10 and keeps 5 of its 10. The third is 1 above it, far beyond
    // the tolerance.
    double length;
  } cases[] = {{MakeWire({{1, 1.1, hover}, {4, 5.1, hover}, {9, 5.1, -hover}}), 10},
               {MakeWire({{5.1, 5, hover}, {5.1, 15, hover}}), 5},
               {MakeWire({{1, 1, 1}, {4, 5, 1}}), 0}};
  for (const auto& each : cases)
    for (const bool isLatest : {false, true}) {
      QORPolyBodyOverlayOptions options;
      options.SetGMTolerance(&QORGetDefaultTolerance());
      if (isLatest) options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
      const QORMathTransformation placement = RandomMotion(random);
      QORPolyBody* result = nullptr;
      OriginRecorder origins(/*withGeometry=*/true);
      ASSERT_EQ(QORPolyBodyEdgeOverlaying(&options).Run(*sheet, &placement, *each.wire, &placement, result,
                                                        &origins),
                S_OK);
      const BodyPtr laid = BodyPtr::Attach(result);
      // Where nothing can be laid the call still gives S_OK, but no body.
      ASSERT_EQ(laid != nullptr, each.length > 0);
      if (!laid) continue;
      EXPECT_NEAR(Length(*laid), each.length, 2e-3);
      // Exactly 0, not hover: the curve takes its positions from the sheet, and in the sheet's
      // frame, whatever the placement.
      ForEachBar(*laid, [](const QORMathPoint& from, const QORMathPoint&) { EXPECT_EQ(from.z, 0); });
      // A point on the wire is up to hover away from the curve; the extra hundredth leaves room
      // for rounding.
      EXPECT_TRUE(origins.AreTrueOf(*laid, 1.01 * hover));
      EXPECT_GT(origins.GetNbPoints(), 0);

      struct Counter final : QORPolyBodyEdgeOverlaying::Observer {
        void OverlayingCurve(QORIPolyCurve&, QORPolyCell* face, QORPolyEdge* edge) override {
          // Adds 1 if both cells are told, else 0, so a curve that lacks one makes the count fall
          // short of the number of edges.
          count += face && edge;
        }
        void OverlayingPoint(QORIPolyPoint&, QORPolyCell*, QORPolyCell*) override { ++nbPoints; }
        int count = 0, nbPoints = 0;
      } counter;
      // This overload tells an observer instead of making a body. Leaving out the common placement
      // changes nothing between the operands, so the count can be compared with the body from
      // above.
      EXPECT_EQ(QORPolyBodyEdgeOverlaying(&options).Run(*sheet, nullptr, *each.wire, nullptr, &counter),
                S_OK);
      EXPECT_EQ(counter.count, laid->GetNbEdges());
      EXPECT_EQ(counter.nbPoints, 0);  // the ends of a curve are not told
    }
}
TEST(EdgeOverlaying, WhereAWireOnlyTouchesIsToldAsAPoint) {
  struct Listener final : QORPolyBodyEdgeOverlaying::Observer {
    void OverlayingPoint(QORIPolyPoint& point, QORPolyCell* first, QORPolyCell* second) override {
      QORMathPoint position;
      point.GetPosition(position);
      told.push_back({position, first, second});
    }
    struct Told {
      QORMathPoint position;
      QORPolyCell *first, *second;
    };
    std::vector<Told> told;
  } listener;
  // The wire comes down from z = 9 and ends on the top at (2, 3, 4), away from the edges of the
  // box. They share one point and no curve.
  const BodyPtr box = MakeBox(Box({0, 0, 0}, {4, 4, 4})), wire = MakeWire({{2, 3, 9}, {2, 3, 4}});
  ASSERT_EQ(QORPolyBodyEdgeOverlaying().Run(*box, nullptr, *wire, nullptr, &listener), S_OK);
  ASSERT_EQ(listener.told.size(), 1u);
  EXPECT_LT(listener.told[0].position.DistanceTo({2, 3, 4}), 1e-9);
  // The cell of the box comes first, and must be the face itself, not one of its edges or corners.
  EXPECT_TRUE(listener.told[0].first && listener.told[0].first->CastToFace());
  EXPECT_TRUE(listener.told[0].second);
}

TEST(CurvesOnBodies, OneThreadGivesTheSame) {
  const BodyPtr ball = MakeBody(Sphere({0, 0, 0}, 1, 30)), other = MakeBody(Sphere({0.5, 0.3, 0.2}, 1, 30));
  QORPolyBodyOverlayOptions options;
  options.SetGMTolerance(&QORGetDefaultTolerance());
  // Intersects the two balls and lays the curves back on the first. Both results go into one text,
  // so a difference in either step shows.
  const auto run = [&] {
    QORPolyBody *curves = nullptr, *laid = nullptr;
    QORPolyBodyIntersect intersect;
    EXPECT_TRUE(SUCCEEDED(intersect.Run(*ball, nullptr, *other, nullptr, false)));
    EXPECT_EQ(intersect.GetResult(curves, nullptr), S_OK);
    const BodyPtr crossing = BodyPtr::Attach(curves);
    EXPECT_EQ(QORPolyBodyEdgeOverlaying(&options).Run(*ball, nullptr, *crossing, nullptr, laid, nullptr),
              S_OK);
    const BodyPtr onBall = BodyPtr::Attach(laid);
    EXPECT_NEAR(Length(*onBall), Length(*crossing), 1e-3);
    return Describe(*crossing) + Describe(*onBall);
  };
  const std::string many = run();
  // Has to come after the first run, which is to use the usual number of threads; it lasts until
  // the end of the test.
  const Poly::ThreadLimit limit(1);
  EXPECT_EQ(run(), many);
}

TEST(MeshCurveEditor, EditsChangeNothing) {
  const auto mesh = MakeMesh(Square(1));
  const auto curve = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(mesh.get()));
  // One point of each kind: on a vertex, on the edge between 1 and 3, and within triangle 2, the
  // latter two with their weights.
  for (const QORPolyMeshPointDef& point :
       {QORPolyMeshPointDef(2), {1, 3, 0.25, 0.75}, {2, 4, 1, 3, 0.5, 0.25, 0.25}})
    curve->AppendVertex(point);
  QORPolyMeshCurveEditor editor(*curve, nullptr);
  // S_FALSE still counts as success for SUCCEEDED, so callers that edit do not break off although
  // nothing is done.
  EXPECT_EQ(editor.BeginEdit(), S_FALSE);
  EXPECT_EQ(editor.Edit(2, {7, 7, 7}), S_FALSE);
  EXPECT_EQ(editor.EndEdit(), S_FALSE);
  QORMathPoint position;
  curve->GetVertexPosition(2, position);
  // The second point as it was appended, a quarter of corner 1 and three quarters of corner 3:
  // 0.25 * -1 + 0.75 * 1 = 0.5 in x and y. The edit to (7, 7, 7) has left no trace.
  EXPECT_EQ(position, QORMathPoint(0.5, 0.5, 0));
  EXPECT_EQ(ToSoup(*mesh).points, Square(1).points);
}

}  // namespace
