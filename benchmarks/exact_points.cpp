// Exact points as the mesh boolean uses them: made where two meshes cross, then compared and oriented among
// each other and with corners. "Degenerate" signs are those of points that lie on the very line or plane they
// are tested against.
#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

#include "PolyExactLinePlanePoint.h"
#include "PolyExactPredicates.h"
#include "PolyExactThreePlanesPoint.h"
#include "RandomCases.h"

using namespace Poly::Exact;

namespace {

constexpr int Count = 1024;

// The random input that the timed functions share. Points of the same kind use separate groups of
// corners, five for a line and a plane and nine for three planes, so 9 * Count corners are enough
// for both.
struct Scene {
  std::vector<QORMathPoint> corners;
  std::vector<std::unique_ptr<UncachedExplicitPoint>> explicitPoints;
  std::vector<std::unique_ptr<LinePlanePoint>> linePlane;  ///< i lies on the plane of corners 5i+2 to 5i+4
  std::vector<std::unique_ptr<ThreePlanesPoint>> threePlanes;

  Scene() {
    test::Random random(1);
    for (int i = 0; i < 9 * Count; ++i) {
      corners.push_back({test::Uniform(random, -100, 100), test::Uniform(random, -100, 100),
                         test::Uniform(random, -100, 100)});
      explicitPoints.push_back(std::make_unique<UncachedExplicitPoint>(corners.back()));
    }
    // Needs all corners in place, since the two makers read them by index.
    for (int i = 0; i < Count; ++i) {
      linePlane.push_back(MakeLinePlane(i));
      threePlanes.push_back(MakeThreePlanes(i));
    }
  }
  // The first two corners give the line, the last three the plane.
  std::unique_ptr<LinePlanePoint> MakeLinePlane(int i) const {
    const QORMathPoint* p = &corners[5 * i];
    return std::make_unique<LinePlanePoint>(p[0], p[1], p[2], p[3], p[4]);
  }
  std::unique_ptr<ThreePlanesPoint> MakeThreePlanes(int i) const {
    const QORMathPoint* p = &corners[9 * i];
    using Plane = ThreePlanesPoint::Plane;
    return std::make_unique<ThreePlanesPoint>(Plane{p[0], p[1], p[2]}, Plane{p[3], p[4], p[5]},
                                              Plane{p[6], p[7], p[8]});
  }
};

template <class Function>
void Run(benchmark::State& state, const Function& function) {
  static const Scene scene;
  int i = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(function(scene, i));
    // Wraps at 1020, so that functions that read up to point i + 3 stay within the 1024 points.
    i = (i + 1) % (Count - 4);
  }
}

const auto Explicit3D = [](const Scene& s, int i) {
  const auto* p = &s.explicitPoints[i];
  return Orient3D(*p[0], *p[1], *p[2], *p[3]);
};
// Builds a new point in each call, so the time covers the allocation and the construction as well
// as the interval coordinates.
const auto MakeLinePlane = [](const Scene& s, int i) { return s.MakeLinePlane(i)->GetIntervalCoordinates(); };
const auto MakeThreePlanes = [](const Scene& s, int i) {
  return s.MakeThreePlanes(i)->GetIntervalCoordinates();
};
// Builds the point anew as well, but asks for its rounded position instead of the intervals.
const auto RoundLinePlane = [](const Scene& s, int i) { return s.MakeLinePlane(i)->GetApproximation(); };
const auto RoundThreePlanes = [](const Scene& s, int i) { return s.MakeThreePlanes(i)->GetApproximation(); };
const auto CompareLinePlane = [](const Scene& s, int i) {
  return Compare(*s.linePlane[i], *s.linePlane[i + 1]);
};
const auto Implicit2D = [](const Scene& s, int i) {
  return Orient2DXY(*s.linePlane[i], *s.linePlane[i + 1], *s.linePlane[i + 2]);
};
const auto Implicit3D = [](const Scene& s, int i) {
  return Orient3D(*s.linePlane[i], *s.linePlane[i + 1], *s.linePlane[i + 2], *s.linePlane[i + 3]);
};
// The same three points as in Implicit2D for the same i, but made from their corners in each call,
// where Implicit2D reads the ones stored in the scene.
const auto Uncached2D = [](const Scene& s, int i) {
  const auto make = [](const QORMathPoint* p) {
    return UncachedLinePlanePoint(p[0], p[1], p[2], p[3], p[4]);
  };
  const QORMathPoint* p = &s.corners[5 * i];
  return Orient2DXY(make(p), make(p + 5), make(p + 10));
};
// Point i lies on the line through corners 5i and 5i+1, so the exact sign is zero, the case that
// rounded arithmetic can't settle.
const auto Degenerate2D = [](const Scene& s, int i) {
  return Orient2DXY(*s.explicitPoints[5 * i], *s.explicitPoints[5 * i + 1], *s.linePlane[i]);
};
// Tests the point against the plane that made it: for i = 2 that is the plane of corners 12 to 14.
const auto Degenerate3D = [](const Scene& s, int i) {
  const auto* p = &s.explicitPoints[5 * i];
  return Orient3D(*p[2], *p[3], *p[4], *s.linePlane[i]);
};
// Takes the first of the three planes that define the point, for i = 1 that of corners 9 to 11, so
// the exact sign is zero again.
const auto Degenerate3DThreePlanes = [](const Scene& s, int i) {
  const auto* p = &s.explicitPoints[9 * i];
  return Orient3D(*p[0], *p[1], *p[2], *s.threePlanes[i]);
};

BENCHMARK_CAPTURE(Run, Explicit3D, Explicit3D);
BENCHMARK_CAPTURE(Run, MakeLinePlane, MakeLinePlane);
BENCHMARK_CAPTURE(Run, MakeThreePlanes, MakeThreePlanes);
BENCHMARK_CAPTURE(Run, RoundLinePlane, RoundLinePlane);
BENCHMARK_CAPTURE(Run, RoundThreePlanes, RoundThreePlanes);
BENCHMARK_CAPTURE(Run, CompareLinePlane, CompareLinePlane);
BENCHMARK_CAPTURE(Run, Implicit2D, Implicit2D);
BENCHMARK_CAPTURE(Run, Implicit3D, Implicit3D);
BENCHMARK_CAPTURE(Run, Uncached2D, Uncached2D);
BENCHMARK_CAPTURE(Run, Degenerate2D, Degenerate2D);
BENCHMARK_CAPTURE(Run, Degenerate3D, Degenerate3D);
BENCHMARK_CAPTURE(Run, Degenerate3DThreePlanes, Degenerate3DThreePlanes);

}  // namespace
