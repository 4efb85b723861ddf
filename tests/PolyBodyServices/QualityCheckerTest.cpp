/*
 * Runs the quality checker on meshes and curves whose turning angles are known and compares the
 * folds it reports. A Collector is registered as observer and gathers the reports during Run(),
 * whose result says whether there were any: S_OK for none, S_FALSE for some. Progress must not
 * fall within a run, so a Collector that is used again needs lastProgress set back first.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "QORPolyBodyQualityChecker.h"
#include "QORPolyLine.h"

namespace {

using test::Random;

/// Adds up what it hears: bars by the heights at which they lie.
class Collector final : public QORPolyBodyQualityChecker::Observer {
 public:
  std::vector<double> inside, between;
  std::vector<int> points;
  // Starts below 0 so that a first report of 0 passes.
  double lastProgress = -1;

  void AddFoldPointsOnCurve(QORPolyEdge*, QORIPolyCurve*, const QORRawCollint& found) override {
    points.insert(points.end(), found.begin(), found.end());
  }
  void AddFoldBarsOnSurface(QORPolyFace* face, const QORRawCollint bars[2]) override {
    Add(*face->GetMesh(), bars, inside);
  }
  void AddFoldBarsBetweenSurfaces(QORPolyEdge*, QORPolyFace* const faces[2],
                                  QORIPolySurfaceVertexLine* const[2], QORPolyVolume*,
                                  const QORRawCollint bars[2][2]) override {
    // A bar between two faces is reported in the vertex numbers of both meshes. The two lists have
    // to name the same places in the same order.
    std::vector<double> again;
    Add(*faces[0]->GetMesh(), bars[0], between);
    Add(*faces[1]->GetMesh(), bars[1], again);
    EXPECT_TRUE(std::equal(again.begin(), again.end(), between.end() - again.size()));
  }
  unsigned char SetProgress(double done, double) override {
    EXPECT_GE(done, lastProgress);
    EXPECT_LE(done, 100);
    lastProgress = done;
    return false;
  }

 private:
  static void Add(const QORIPolyMesh& mesh, const QORRawCollint bars[2], std::vector<double>& places) {
    // Indices start at 1, and entry i of the two lists gives the ends of one bar. The mean x of
    // the ends stands for the bar.
    for (int i = 1; i <= bars[0].Size(); ++i) {
      QORMathPoint a, b;
      mesh.GetVertexPosition(bars[0][i], a), mesh.GetVertexPosition(bars[1][i], b);
      places.push_back((a.x + b.x) / 2);
    }
  }
};

/// A strip of squares in which each bar across turns by an angle that is known; some bars lie between faces.
TEST(QualityChecker, FindsExactlyTheFoldsOfAStrip) {
  Random random(1);
  for (int i = 0; i < test::Cases(300); ++i) {
    SCOPED_TRACE(i);
    const int n = 12;
    const double limits[2] = {test::Uniform(random, 0.3, 1.5), test::Uniform(random, 0.3, 1.5)};
    test::Soup strip;
    std::vector<int> faces;
    double direction = 0;
    QORMathPoint at;
    std::vector<double> inside, between;
    int face = 0;
    for (int k = 0; k <= n; ++k) {
      strip.points.push_back(at), strip.points.push_back(at + QORMathVector(0, 1, 0));
      if (k == n) break;
      const int a = 2 * k;
      strip.triangles.push_back({a, a + 2, a + 3}), strip.triangles.push_back({a, a + 3, a + 1});
      faces.insert(faces.end(), 2, face);
      at += QORMathVector(std::cos(direction), 0, std::sin(direction));
      // The last square has no neighbour to turn against, so 12 squares have 11 bars that count.
      if (k + 1 == n) continue;
      const bool isBorder = test::UniformInt(random, 0, 2) == 0;
      // Less than pi in size, so the angle between the two squares is the absolute turn.
      const double turn = test::Uniform(random, -3, 3);
      direction += turn;
      // Both ends of the bar have this x, so their mean is the same number and the lists can be
      // compared for equality.
      if (std::abs(turn) > limits[isBorder]) (isBorder ? between : inside).push_back(at.x);
      face += isBorder;
    }
    const auto body = test::MakeBody(strip, faces);
    const auto collector = zul::MakeShared<Collector>();
    QORPolyBodyQualityChecker checker;
    checker.SetAngularThresholdInsideSurface(limits[0]);
    checker.SetAngularThresholdBetweenSurfaces(limits[1]);
    // Above the largest turn of 3, so the bent edges of the strip add no folds of their own to the
    // result.
    checker.SetAngularThresholdInsideCurve(3.1);
    checker.RegisterObserver(collector.get());
    EXPECT_EQ(checker.Run(*body), inside.empty() && between.empty() ? S_OK : S_FALSE);
    for (auto* const list : {&inside, &between, &collector->inside, &collector->between})
      std::sort(list->begin(), list->end());
    EXPECT_EQ(collector->inside, inside);
    EXPECT_EQ(collector->between, between);
    EXPECT_EQ(collector->lastProgress, 100);
  }
}

/// The edges of a turned box are right angles up to rounding, and those are no folds.
TEST(QualityChecker, ABoxHasNoFolds) {
  Random random(2);
  const test::Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  for (int i = 0; i < test::Cases(50); ++i) {
    const auto body =
        test::MakeBody(test::Moved(box, test::RandomMotion(random)), test::SidesOfBox(box), i % 2);
    const auto collector = zul::MakeShared<Collector>();
    QORPolyBodyQualityChecker checker;
    checker.RegisterObserver(collector.get());
    EXPECT_EQ(checker.Run(*body), S_OK);
    // Just below pi / 2, so that now the 12 edges of the box count.
    checker.SetAngularThresholdBetweenSurfaces(1.57);
    collector->lastProgress = -1;
    EXPECT_EQ(checker.Run(*body), S_FALSE);
    EXPECT_EQ(collector->between.size(), 12);
  }
}

TEST(QualityChecker, TurnsOfCurves) {
  const auto body = QORPolyBody::New();
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  // Back at vertex 4, after a vertex that stands twice; as a closed curve also at the first.
  for (const double x : {0, 1, 2, 2, 1}) line->AppendVertex({x, x == 1 ? 0.1 : 0, 0});
  body->MakeEdge(line.get());
  const auto collector = zul::MakeShared<Collector>();
  QORPolyBodyQualityChecker checker;
  checker.RegisterObserver(collector.get());
  EXPECT_EQ(checker.Run(*body), S_FALSE);
  // The way back at x = 2 is reported once, as 3, although two vertices stand there; the bar
  // between them has no length and so no direction.
  EXPECT_EQ(collector->points, std::vector<int>({3}));
  line->SetClosed(true);
  collector->lastProgress = -1, collector->points.clear();
  EXPECT_EQ(checker.Run(*body), S_FALSE);
  // The closing bar runs from the last vertex to the first, where the curve turns back once more.
  EXPECT_EQ(collector->points, std::vector<int>({1, 3}));
}

}  // namespace
