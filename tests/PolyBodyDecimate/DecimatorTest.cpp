/*
 * Runs whole bodies through a decimator and checks what comes out against known geometry. The
 * tests build a body from triangles, set a chordal deviation, run the decimation in one go or as
 * Initialize, Step and Finalize, and then compare cell counts, triangle counts, areas, volumes and
 * the layers carried along. Results arrive through raw output pointers, which the tests hand to
 * Body::Attach so that they are released. Options stay set on a decimator between runs, and
 * several tests build on that. Observers follow the bar graph and the order of events while a run
 * is going on.
 */
#include <algorithm>
#include <cmath>
#include <set>
#include <sstream>

#include "PolyDecimateDebugObservers.h"
#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyBarGraphChecker.h"
#include "QORPolyBodyDecimator.h"
#include "QORPolyBodyDecimatorCaptureObserver.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolyLine.h"
#include "QORPolyMeshQueries.h"
#include "QORTolerance.h"
#include "QORZULOutput.h"
#include "Shapes.h"

namespace {

using test::Body;

// Fits runs that must return S_OK, since a run that finds nothing to do answers S_FALSE. The
// pointer starts as null, and the Body that is returned takes over the reference from Run.
Body Decimate(QORPolyBodyDecimator& decimator, const QORPolyBody& body, QORMapOfPtrToPtr* origins = nullptr) {
  QORPolyBody* result = nullptr;
  EXPECT_EQ(decimator.Run(body, nullptr, result, origins), S_OK);
  return Body::Attach(result);
}

/// Checks the whole graph after every step.
struct Watcher final : QORPolyBodyDecimatorObserver {
  // Keeps a plain pointer to the graph without owning it. ReactToStep dereferences it, so this
  // call has to come before the first step.
  void ReactToNewBarGraph(QORPolyBodyBarGraph& made) override { graph = &made; }
  void ReactToStep() override {
    QORPolyBodyBarGraphChecker::Loops loops;
    unsigned mask = 0;
    QORPolyBodyBarGraphChecker::CheckBarGraph(*graph, loops, mask);
    // Adds the error mask to the counts of bad loops, so that one comparison demands zero for all
    // three. A failure leaves just this callback, and the decimation goes on.
    ASSERT_EQ(mask + loops.degenerate + loops.longer, 0u);
  }
  const QORPolyBodyBarGraph* graph = nullptr;
};

TEST(Decimator, AFineCubeComesDownToTwelveTriangles) {
  test::Random random(1);
  for (int round = 0; round < test::Cases(12); ++round) {
    // Odd rounds lie 100000 away from the origin, where coordinates have fewer digits left for the
    // fraction. Round 0 is the plain cube without any motion.
    const QORMathTransformation far(QORMathVector(round % 2 * 1e5, 0, 0));
    const Body cube = test::FineCube(3 + round % 6, round ? far * test::RandomMotion(random) : far);
    Watcher watcher;
    QORPolyBodyDecimator decimator(&watcher);
    decimator.SetChordalDeviation(1e-3, -1);
    QORMapOfPtrToPtr origins;
    const Body result = Decimate(decimator, *cube, &origins);
    ASSERT_EQ(Poly::GetNbFacets(*result), 12) << round;
    EXPECT_EQ(test::CountCells(*result), (std::array{6, 12, 8}));
    // Twelve triangles on 8 points have 18 sides, and 8 - 18 + 12 = 2, as for a sphere. The torus
    // below has to give 0.
    test::ExpectSolid(*result, 2);
    EXPECT_NEAR(test::Volume(test::ToSoup(*result)), 1, 1e-8);

    std::set<const void*> different;
    for (unsigned i = 0; i < origins.Size(); ++i) different.insert(origins.GetValue(i));
    // 6 faces, 12 edges and 8 vertices make 26 cells, so no two cells of the result may name the
    // same origin.
    EXPECT_EQ(different.size(), 26u);
    for (const QORPolyVertex* const vertex : result->GetVertices()) {
      QORMathPoint now, before;
      Poly::GetPosition(vertex, now);
      Poly::GetPosition(static_cast<QORPolyCell*>(*origins.Find(vertex))->CastToVertex(), before);
      // Compared without a tolerance: a corner has to keep its exact coordinates, even far from
      // the origin.
      EXPECT_EQ(now, before);
    }
  }
}

TEST(Decimator, ARingKeepsItsGenusAndFollowsTheDeviation) {
  const test::Soup ring = test::Torus({}, 10, 3, 60, 30);
  std::vector<int> quarters;
  // Integer division cuts the triangles into four runs of equal length. Of 3600 triangles, number
  // 899 still gets 0 and number 900 gets 1.
  for (std::size_t t = 0; t < ring.triangles.size(); ++t)
    quarters.push_back(static_cast<int>(4 * t / ring.triangles.size()));
  const Body body = test::MakeBody(ring, quarters);
  int before = Poly::GetNbFacets(*body);
  for (const double deviation : {0.1, 0.5, 2.0, 1000.0}) {
    QORPolyBodyDecimator decimator;
    decimator.SetChordalDeviation(deviation, -1);
    const Body result = Decimate(decimator, *body);
    test::ExpectSolid(*result, 0);
    EXPECT_EQ(test::CountCells(*result), test::CountCells(*body));
    // The exchange returns the count of the previous deviation and stores the new one, so each
    // result needs fewer triangles than the one before. This relies on the deviations standing in
    // ascending order.
    EXPECT_LT(Poly::GetNbFacets(*result), std::exchange(before, Poly::GetNbFacets(*result)));
    test::ForEachVertex(*result, [&](auto&, int, const QORMathPoint& p) {
      // The inner root is the distance from the axis, so the outer one is the distance from the
      // circle of radius 10 in the middle of the tube, which is 3 on the torus itself.
      EXPECT_NEAR(std::hypot(std::hypot(p.x, p.y) - 10, p.z), 3, deviation);
    });
  }
}

TEST(Decimator, StepsAndTheOldPathGiveWhatRunGives) {
  const Body ball = test::MakeBody(test::Sphere({}, 10, 8));
  QORPolyBodyDecimator decimator;
  QORPolyBody* made;
  QORIPolyBodyFrameLayers* layers;
  // No deviation is set yet, so nothing is removed. The run says so with S_FALSE but still makes a
  // body with all 512 triangles, which has to be released.
  ASSERT_EQ(decimator.Run(*ball, nullptr, made), S_FALSE);
  EXPECT_EQ(Poly::GetNbFacets(*Body::Attach(made)), 512);

  decimator.SetChordalDeviation(0.5, 0.5);
  const test::Soup expected = test::ToSoup(*Decimate(decimator, *ball));
  ASSERT_EQ(decimator.Initialize(*ball), S_OK);
  // The cheapest bars go first, so it makes no difference when the dearer ones are allowed.
  for (const double deviation : {0.3, 0.5}) {
    decimator.SetChordalDeviation(deviation, deviation);
    // Step returns S_OK as long as it finds a bar within the current deviation. Once it stops at
    // 0.3, raising the deviation to 0.5 lets it go on with the same graph, without another
    // Initialize.
    while (decimator.Step() == S_OK) {
    }
  }
  ASSERT_EQ(decimator.Finalize(made, layers), S_OK);
  EXPECT_EQ(layers, nullptr);
  EXPECT_EQ(test::ToSoup(*Body::Attach(made)).points, expected.points);
  // Stays switched off for the rest of the test, so the texture check below runs on the old path
  // too.
  decimator.DoUseNewDecimation(0);
  EXPECT_EQ(test::ToSoup(*Decimate(decimator, *ball)).points, expected.points);

  test::ForEachVertex(*ball, [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    mesh.AddVertexTextureCoordLayer();
    mesh.GetVertexTextureCoordLayer()->Set(vertex, {p.x, p.y});
  });
  test::ForEachVertex(*Decimate(decimator, *ball),
                      [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
                        QORMathPoint2D value;
                        ASSERT_TRUE(mesh.GetVertexTextureCoordLayer());
                        mesh.GetVertexTextureCoordLayer()->Get(vertex, value);
                        // A loose bound on a ball of radius 10. It shows that the layer came along
                        // and still belongs to the right vertices, although DoProcessTextureLayer
                        // was not called.
                        EXPECT_LT(std::hypot(value.x - p.x, value.y - p.y), 2);
                      });
}

TEST(Decimator, TheEndOfTheGraphIsToldBeforeTheCellsOfTheResult) {
  // Both observers append to this one string, which makes the order of calls between them visible.
  // The ball has a single face, hence a single "face ".
  std::string events;
  struct Stages final : QORPolyBodyDecimatorObserver {
    explicit Stages(std::string& text) : events(text) {}
    void PrepareToDeleteBarGraph(QORPolyBodyBarGraph&) override { events += "graph "; }
    void ReactToFinalize(const QORPolyBody*, const QORIPolyBodyFrameLayers*) override { events += "end"; }
    std::string& events;
  } stages(events);
  struct Cells final : QORPolyBodyUnaryObserver {
    explicit Cells(std::string& text) : events(text) {}
    void BeginFace() override { events += "face "; }
    std::string& events;
  } cells(events);
  QORPolyBodyDecimator decimator(&stages);
  decimator.SetChordalDeviation(0.5, 0.5);
  QORPolyBody* made = nullptr;
  ASSERT_EQ(decimator.Run(*test::MakeBody(test::Sphere({}, 10, 8)), nullptr, made, &cells,
                          QORPolyMeshTypeVisitor::Editable),
            S_OK);
  EXPECT_TRUE(Body::Attach(made));
  EXPECT_EQ(events, "graph face end");
}

TEST(Decimator, BordersMoveByTheEdgeDeviationOrNotAtAll) {
  test::Soup disc = test::CubeSide(5, 12);
  for (QORMathPoint& p : disc.points) {
    const double x = 2 * p.x - 1, y = 2 * p.y - 1;
    // Maps the square from -1 to 1 onto the unit disc. A border point (1, y) goes to (sqrt(1 - y *
    // y / 2), y / sqrt(2)), whose squares add up to 1.
    p = {x * std::sqrt(1 - y * y / 2), y * std::sqrt(1 - x * x / 2), 0};
  }
  for (const double edgeDeviation : {0.0, 0.05}) {
    QORPolyBodyDecimator decimator;
    decimator.SetChordalDeviation(0.1, edgeDeviation);
    decimator.DoCreateBoundaryEdges(1);
    const Body result = Decimate(decimator, *test::MakeBody(disc));
    EXPECT_EQ(test::CountCells(*result), (std::array{1, 1, 1}));
    const double area = test::Area(test::ToSoup(*result));
    // The area may change by at most a strip along the circumference of 2 pi, as wide as the edge
    // deviation.
    EXPECT_NEAR(area, test::Area(disc), 1e-12 + QOR2PI * edgeDeviation);
    // A polygon with n corners and no inner point has n - 2 triangles, and each inner point adds
    // 2. The 48 border points thus give 46, or 48 with one point left inside. With 0.05, ten
    // corners on the circle are still enough, as 1 - cos(pi / 10) is 0.049, and they give 8
    // triangles.
    EXPECT_LE(Poly::GetNbFacets(*result), edgeDeviation > 0 ? 24 : 48);
    EXPECT_GE(Poly::GetNbFacets(*result), edgeDeviation > 0 ? 8 : 46);
  }
  // No bar may turn by 20 degrees, so a circle keeps more than 18 of them.
  QORPolyBodyDecimator decimator;
  decimator.SetChordalDeviation(1, 1);
  decimator.SetEdgeBarAngleLimiter(QORPI / 9);
  const Body limited = Decimate(decimator, *test::MakeBody(disc, std::vector<int>(disc.triangles.size())));
  const int nbPoints = Poly::GetCurve(limited->GetEdge(1))->GetNbVertices();
  EXPECT_TRUE(nbPoints > 18 && nbPoints < 48) << nbPoints;
}

TEST(Decimator, NormalsAndTexturesFollowAcrossASeam) {
  // Two charts that are linear in the position, and meet at x = 0.5.
  const test::Soup sheet = test::CubeSide(5, 10);
  std::vector<int> halves;
  for (std::size_t t = 0; t < sheet.triangles.size(); ++t)
    halves.push_back(sheet.Corner(t, 0).x + sheet.Corner(t, 1).x + sheet.Corner(t, 2).x > 1.5);
  const Body body = test::MakeBody(sheet, halves);
  test::ForEachVertex(*body, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    mesh.AddVertexTextureCoordLayer();
    // Each face has its own mesh, so a point on the seam exists twice and can hold both values,
    // such as u = 0.5 in one chart and 10.5 in the other.
    mesh.GetVertexTextureCoordLayer()->Set(vertex,
                                           {p.x + (&mesh == body->GetFace(2)->GetMesh() ? 10 : 0), 2 * p.y});
  });
  struct Inner final : QORPolyBodyDecimatorEdgeQuery {
    // True for the seam, which two faces use, and false for the outline, which has one use. The
    // edges it picks are dissolved, and the two faces become one.
    bool operator()(const QORPolyEdge* edge) const override { return edge->GetUses().size() == 2; }
  } inner;
  QORPolyBodyDecimator decimator;
  decimator.SetChordalDeviation(0.01, -1);
  decimator.DoProcessTextureLayer(1);
  QORPolyBody* made;
  ASSERT_EQ(decimator.Run(*body, nullptr, &inner, made, nullptr, QORPolyMeshTypeVisitor::Editable), S_OK);
  const Body merged = Body::Attach(made);
  ASSERT_EQ(merged->GetNbFaces(), 1);
  // Two triangles for each half. The jump in the texture has to hold the line at x = 0.5 although
  // no edge is left there and the sheet is flat.
  EXPECT_EQ(Poly::GetNbFacets(*merged), 4);
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(*merged), S_OK);
  const QORIPolyMesh& mesh = *merged->GetFace(1)->GetMesh();
  for (int t = 1; t <= mesh.GetNbTriangles(); ++t) {
    int corners[3];
    QORMathPoint p[3];
    mesh.GetTriangle(t, corners);
    mesh.GetTrianglePoints(t, p[0], p[1], p[2]);
    for (int i = 0; i < 3; ++i) {
      QORMathPoint2D uv;
      mesh.GetVertexTextureCoordLayer()->Get(corners[i], uv);
      EXPECT_NEAR(uv.x, p[i].x + (p[0].x + p[1].x + p[2].x > 1.5 ? 10 : 0), 1e-9);
      EXPECT_NEAR(uv.y, 2 * p[i].y, 1e-9);
    }
  }

  const test::Soup sphere = test::Sphere({}, 10, 12);
  const Body ball = test::MakeBody(sphere, std::vector<int>(sphere.triangles.size()));
  test::ForEachVertex(*ball, [](QORPolyMeshImpl& own, int vertex, const QORMathPoint& p) {
    own.AddVertexNormalLayer();
    own.GetVertexNormalLayer()->Set(vertex, p.ToVector().Normalized());
  });
  // The same decimator goes on, so texture processing is still switched on for this ball, which
  // has no texture layer.
  decimator.SetChordalDeviation(1, 1);
  decimator.DoProcessNormalLayer(1);
  test::ForEachVertex(*Decimate(decimator, *ball),
                      [](QORPolyMeshImpl& own, int vertex, const QORMathPoint& p) {
                        QORMathVector normal;
                        own.GetVertexNormalLayer()->Get(vertex, normal);
                        EXPECT_LT((normal - p.ToVector().Normalized()).Norm(), 0.02);
                      });
}

TEST(Decimator, FramesAndConstraintsKeepWhatBendsInThem) {
  const test::Soup sheet = test::CubeSide(5, 8);
  const Body body = test::MakeBody(sheet, std::vector<int>(sheet.triangles.size()));
  const auto roof = [](const QORMathPoint& p) { return std::abs(p.x - 0.25); };
  QORIPolyBodyFrameLayers frames;
  test::ForEachVertex(*body, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    // The sheet itself is flat. It bends along x = 0.25, a line of its grid of eight cells, just
    // in frame 2 and in the added layer.
    frames.GetVertexPositionLayer(*body->GetFace(1), 2)->Set(vertex, {p.x, p.y, roof(p)});
    Poly::AddNewLayer(mesh, "heat")->Set(vertex, roof(p));
  });
  const auto countRidge = [](const QORPolyBody& result) {
    int count = 0;
    test::ForEachVertex(result,
                        [&](auto&, int, const QORMathPoint& p) { count += std::abs(p.x - 0.25) < 1e-9; });
    return count;
  };

  QORPolyBodyDecimator decimator;
  decimator.SetChordalDeviation(1e-3, -1);
  QORPolyBody* made;
  QORIPolyBodyFrameLayers* madeFrames;
  for (const bool isNew : {true, false}) {
    decimator.DoUseNewDecimation(isNew);
    decimator.SelectFrame(2);
    ASSERT_EQ(decimator.Run(*body, frames, nullptr, made, madeFrames), S_OK);
    const Body result = Body::Attach(made);
    const auto layers = zul::SharedPtr<QORIPolyBodyFrameLayers>::Attach(madeFrames);
    // The sheet starts with 128 triangles, so the bend may not simply block the decimation.
    EXPECT_LT(Poly::GetNbFacets(*result), 40);
    test::ForEachVertex(*result, [&](auto&, int vertex, const QORMathPoint&) {
      QORMathPoint p;
      layers->FindVertexPositionLayer(*result->GetFace(1), 2)->Get(vertex, p);
      EXPECT_NEAR(p.z, roof(p), 1e-9);
    });
  }

  decimator.DoUseNewDecimation(1);
  // Without frames or constraints nothing holds the points on the ridge of the flat sheet, and all
  // of them go. This is the counterpart to the constrained run below.
  EXPECT_EQ(countRidge(*Decimate(decimator, *body)), 0);
  const double weights[] = {2, 1, 1};
  decimator.DoProcessConstraints(1, weights);
  const Body constrained = Decimate(decimator, *body);
  // A straight ridge needs at least its two ends.
  EXPECT_GE(countRidge(*constrained), 2);
  EXPECT_LT(Poly::GetNbFacets(*constrained), 20);
  decimator.DoProcessConstraints(3, weights);
  // The mesh got one added layer, and three constraints are asked for. The refused run also has to
  // overwrite the pointer from the earlier run, whose body is already released.
  EXPECT_EQ(decimator.Run(*body, nullptr, made), E_INVALIDARG);
  EXPECT_EQ(made, nullptr);
}

TEST(Decimator, WiresAndTouchingSolidsStayAsTheyHangTogether) {
  const test::Soup pair =
      test::Welded(test::Together({test::Box({0, 0, 0}, {1, 1, 1}), test::Box({1, 1, 0}, {2, 2, 1})}));
  std::vector<int> faces = test::SidesOfBox(test::Box({0, 0, 0}, {1, 1, 1}));
  for (int t = 0; t < 12; ++t) faces.push_back(faces[t] + 6);
  const Body body = test::MakeBody(pair, faces);
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  // Eleven points run from (5, 5) along x to (10, 5) and then along y to (10, 10), so the wire has
  // one bend, at i = 5.
  for (int i = 0; i <= 10; ++i) line->AppendVertex({5 + std::min(i, 5) * 1.0, std::max(i, 5) * 1.0, 0});
  body->MakeEdge(line.get());

  QORPolyBodyDecimator decimator;
  decimator.SetChordalDeviation(0.01, -1);
  decimator.DoCheckForSelfIntersections(1, &QORGetDefaultTolerance());
  QORMapOfPtrToPtr origins;
  QORPolyBody* made;
  ASSERT_GE(decimator.Run(*body, nullptr, made, &origins), S_OK);
  const Body result = Body::Attach(made);
  EXPECT_EQ(test::CountCells(*result), (std::array{12, body->GetNbEdges(), body->GetNbVertices() + 2}));
  EXPECT_NEAR(test::Volume(test::ToSoup(*result)), 2, 1e-12);
  for (const QORPolyEdge* const edge : result->GetEdges()) {
    const auto* const origin = static_cast<QORPolyCell*>(*origins.Find(edge))->CastToEdge();
    // The solids touch along one line, where four faces meet. Equal numbers of uses show that this
    // contact was neither split nor joined differently.
    EXPECT_EQ(edge->GetUses().size(), origin->GetUses().size());
    // Edges on the boxes are straight and come down to their two ends. The wire has no face beside
    // it and keeps its bend as a third point.
    EXPECT_EQ(Poly::GetCurve(edge)->GetNbVertices(), Poly::GetAdjacentFace(edge) ? 2 : 3);
  }
}

TEST(Decimator, OnlyTheLastStageTellsOfCrossingsThatAreLeft) {
  const QORMathTransformation motion(QORMathVector(0.6, 0.7, 0.55));
  const std::vector<test::Soup> cubes = {test::ToSoup(*test::FineCube(4)),
                                         test::ToSoup(*test::FineCube(4, motion))};
  const Body crossing = test::MakeBody(test::Welded(test::Together(cubes)));
  QORPolyBodyDecimator decimator;
  decimator.SetChordalDeviation(0.01, -1);
  decimator.DoCheckForSelfIntersections(1, &QORGetDefaultTolerance());
  QORPolyBody* made;
  // The shifted cube cuts through the first one, yet the plain run reports S_OK. The same work
  // done in stages reports S_FALSE from Finalize.
  EXPECT_EQ(decimator.Run(*crossing, nullptr, made), S_OK);
  Body::Attach(made).Reset();
  ASSERT_EQ(decimator.Initialize(*crossing), S_OK);
  while (decimator.Step() == S_OK) continue;
  QORIPolyBodyFrameLayers* layers;
  EXPECT_EQ(decimator.Finalize(made, layers), S_FALSE);
  Body::Attach(made).Reset();
}

TEST(Decimator, AnUnreadableBodyIsAFailure) {
  const QORMathTransformation huge = QORMathTransformation::Scaling(1e308);
  QORPolyBody* made;
  // The radius of 10 times 1e308 is beyond the largest double and becomes infinite. The pointer is
  // not initialised here, so the null below has to come from Run.
  EXPECT_LT(QORPolyBodyDecimator().Run(*test::MakeBody(test::Sphere({}, 10, 2)), &huge, made), 0);
  EXPECT_EQ(made, nullptr);
}

TEST(Decimator, ObserversRecordAndPrint) {
  std::ostringstream text;
  // The output stream is shared by the whole program, so the former one is put back at the end.
  // The observers and the decimator are gone by then, as they live in the inner block.
  std::ostream* const before = QORZULOutput::SetOut(&text);
  {
    QORPolyBodyDecimatorCaptureObserver capture;
    QORPolyBodyDecimatorDebugObserver debug(2);
    // The decimator knows the debug observer alone, and the capture observer gets its calls
    // through the chain. The checks on it below therefore also show that calls are passed on.
    debug.SetNext(&capture);
    QORPolyBodyDecimator decimator(&debug);
    decimator.SetChordalDeviation(0.01, -1);
    decimator.DoStitching(1);
    const Body result = Decimate(decimator, *test::FineCube(2));
    EXPECT_EQ(capture.GetChordalDeviationEdge(), -1);
    EXPECT_EQ(capture.GetOutputPolyBody(), result.get());
  }
  QORZULOutput::SetOut(before);
  for (const char* const line :
       {"Output graph is OK", "(8 nodes, 18 bars) has triangular loops.", "12 Facets"})
    EXPECT_NE(text.str().find(line), std::string::npos) << line;
  EXPECT_EQ(text.str().find("KO"), std::string::npos);
}

}  // namespace
