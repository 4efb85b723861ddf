// Planar overlay and triangulation: the tiny polygons of cut triangles first, then large sections.
#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <random>

#include "QORPolyBooleanOper2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyExactCoordinateInterface2D.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyTriangulateOper2D.h"

namespace {

/// Small integer positions kept beside the polygon, so that the figures show the sweep and not the geometry.
class IntegerPlane : public QORPolyExactCoordinateInterface2D {
 public:
  using QORPolyExactCoordinateInterface2D::QORPolyExactCoordinateInterface2D;
  // Positions by vertex index. Slot 0 stays unused, because point i is written at i + 1; with 11
  // inner points there are 16 vertices, which take slots 1 to 16.
  double x[64], y[64];

  int CompareX(QORPolyVertex2D* a, QORPolyVertex2D* b) override { return Sign(x[a->index] - x[b->index]); }
  int CompareY(QORPolyVertex2D* a, QORPolyVertex2D* b) override { return Sign(y[a->index] - y[b->index]); }
  int Orientation(QORPolyVertex2D* a, QORPolyVertex2D* b, QORPolyVertex2D* c) override {
    const int i = a->index, j = b->index, k = c->index;
    // Twice the signed area of the triangle, positive for a counter-clockwise turn: (0, 0), (1024,
    // 0), (0, 1024) gives 1024 * 1024 and so 1. Whole coordinates of this size keep the products
    // exact in a double, so zero means collinear.
    return Sign((x[j] - x[i]) * (y[k] - y[i]) - (y[j] - y[i]) * (x[k] - x[i]));
  }
  bool Estimate(QORPolyVertex2D* vertex, QORMathPoint2D& position) override {
    position = {x[vertex->index], y[vertex->index]};
    return true;
  }

 private:
  static int Sign(double value) { return (value > 0) - (value < 0); }
};

/// A triangle cut by a chain of segments from one side to another, as a cut surface triangle looks.
void BM_CutTriangle(benchmark::State& state) {
  const int inner = static_cast<int>(state.range(0));
  std::mt19937 random(1);
  // The first three points are the corners. The chain starts at (512, 0) on the first side and
  // ends at (0, 512) on the last, so the overlay has to split both sides there.
  std::vector<std::array<double, 2>> points = {{0, 0}, {1024, 0}, {0, 1024}, {512, 0}};
  // The steps of 20 and 30 exceed the random part of at most 7, so the chain keeps moving left and
  // up and cannot cross itself: point 1 has x from 492 to 499 and y from 30 to 37.
  for (int i = 1; i <= inner; ++i) points.push_back({512.0 - 20 * i + random() % 8, 30.0 * i + random() % 8});
  points.push_back({0, 512});

  QORPolyPolygon2D polygon;
  IntegerPlane plane(polygon);
  QORPolyPolygonOverlayOptions2D options;
  options.SetBentleyOttmann(&plane);
  for (auto _ : state) {
    // Emptied first, since the plane counts on this pass numbering its vertices from 1 again.
    polygon.Clear();
    QORPolyBooleanOper2D boolean(options);
    boolean.Set(polygon);
    QORPolyVertex2D* vertices[64];
    for (size_t i = 0; i < points.size(); ++i) {
      // The position given here is a dummy; the comparisons read the plane, whose arrays must be
      // filled before Run.
      boolean.AddVertex(0, {0, 0}, vertices[i]);
      plane.x[i + 1] = points[i][0], plane.y[i + 1] = points[i][1];
    }
    QORPolyBar2D* bar;
    for (int i = 0; i < 3; ++i) boolean.AddBar(0, vertices[i], vertices[(i + 1) % 3], bar, 1);
    // Without inner points this adds a single bar, from (512, 0) to (0, 512).
    for (size_t i = 4; i < points.size(); ++i) boolean.AddBar(0, vertices[i - 1], vertices[i], bar, 0);
    boolean.Run(QORPolyBooleanOper2D::Overlay);
    QORPolyTriangulateOper2D(options).Run(polygon);
    benchmark::DoNotOptimize(polygon.GetNbFaces());
  }
  state.counters["vertices"] = static_cast<double>(points.size());
}
BENCHMARK(BM_CutTriangle)->Arg(0)->Arg(3)->Arg(11);

/// Random bars at stored positions, each crossing a few others, and the triangles between them.
void BM_Section(benchmark::State& state) {
  const int count = static_cast<int>(state.range(0));
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 1), turn(0, 6.28);
  std::vector<std::array<QORMathPoint2D, 2>> bars(count);
  for (auto& [start, end] : bars) {
    // Keeps count * length^2 at 4, so a bar crosses about 8 / pi, or 2.5, others on average
    // whatever the count. For 1000 bars the length is about 0.063.
    const double angle = turn(random), length = 2 / std::sqrt(count);
    start = {place(random), place(random)};
    end = start + QORMathVector2D(std::cos(angle), std::sin(angle)) * length;
  }
  QORPolyPolygon2D polygon;
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  for (auto _ : state) {
    polygon.Clear();
    QORPolyBooleanOper2D boolean(arithmetic);
    boolean.Set(polygon);
    for (const auto& bar : bars) {
      QORPolyVertex2D *start, *end;
      QORPolyBar2D* made;
      boolean.AddVertex(0, bar[0], start);
      boolean.AddVertex(0, bar[1], end);
      boolean.AddBar(0, start, end, made, 1);
    }
    boolean.Run(QORPolyBooleanOper2D::Overlay);
  }
  // Read from the last pass, as the polygon is only cleared at the start of one.
  state.counters["vertices"] = polygon.GetNbVertices();
}
BENCHMARK(BM_Section)->Arg(1000)->Arg(100000)->Unit(benchmark::kMillisecond);

}  // namespace
