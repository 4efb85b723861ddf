/*
 * Checks the operators that work on bare meshes: offset, thickness and sweep, and the filter that
 * thins out the positions of a sweep. Simple shapes are compared with volumes worked out by hand.
 * Where a swept surface may overlap itself, winding numbers or rays show instead that points on
 * the way are enclosed. Offset and Sweep wrap one run each, from a mesh or soup to the soup of the
 * result; other tests drive an operator directly, to see its return codes, its working result or a
 * second run.
 */
#include <gtest/gtest.h>

#include <memory>

#include "Bodies.h"
#include "Measures.h"
#include "QORMathLine.h"
#include "QORPolyBodyOffsetOper.h"
#include "QORPolyBodySweptVolumeServices.h"
#include "QORPolyBodyThicknessOper.h"
#include "QORPolySurfaceVertexNNormalsLayer.h"
#include "Voxels.h"

namespace {

using namespace test;
using Placements = std::vector<QORMathTransformation>;

Soup Offset(QORIPolyMesh* mesh, double distance) {
  QORPolyBodyOffsetOper oper;
  oper.SetMesh(mesh);
  oper.SetOffsetValue(distance);
  // EXPECT and not ASSERT, which returns without a value and so does not compile in a function
  // that has to return one.
  EXPECT_EQ(oper.Run(), S_OK);
  return ToSoup(*oper.GetResult());
}

Soup Sweep(const Soup& soup, const Placements& way, bool asSurfaces = false,
           const QORTolerance& tolerance = QORGetDefaultTolerance()) {
  QORPolyBodySweptVolumeOper oper(&tolerance);
  oper.SetMesh(MakeMesh(soup).get());
  oper.SetInputAsSurfaces(asSurfaces);
  oper.SetPositions(static_cast<unsigned>(way.size()), way.data());
  EXPECT_EQ(oper.Run(), S_OK);
  // Points at the same position are joined here, because the checks for closed and manifold
  // surfaces go by shared points.
  return Welded(ToSoup(*oper.GetResult()));
}

TEST(MeshOffset, CubeBecomesACube) {
  Random random(1);
  for (const double scale : {1e-6, 1.0, 1e5})
    for (const double distance : {0.0, 0.3, -0.4}) {
      const Soup cube =
          Moved(Box({0, 0, 0}, {2, 2, 2}), QORMathTransformation::Scaling(scale) * RandomMotion(random));
      // No two triangles of the input share a point, and the result is not welded afterwards. It
      // is manifold only if the operator itself finds the points that coincide, at sizes from 1e-6
      // to 1e5.
      const Soup result = Offset(MakeMesh(Exploded(cube)).get(), distance * scale);
      EXPECT_TRUE(IsManifold(result));
      EXPECT_NEAR(Volume(result) / std::pow(scale, 3), std::pow(2 + 2 * distance, 3), 1e-9);
    }
}

TEST(MeshOffset, TakesTheNormalsOfTheLayerAlsoIntoAFilledResult) {
  const auto mesh = MakeMesh({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}});
  const auto layer =
      zul::SharedPtr<QORPolySurfaceVertexNNormalsLayer>::Attach(new QORPolySurfaceVertexNNormalsLayer);
  for (int vertex = 1; vertex <= 3; ++vertex) layer->Set(vertex, 1, {1, 0, 0});
  mesh->AddLayer(layer.get());
  const auto result = MakeMesh(Box({5, 5, 5}, {6, 6, 6}));
  QORPolyBodyOffsetOper oper;
  oper.SetMesh(mesh.get());
  oper.SetWorkingResult(result.get());
  oper.SetOffsetValue(2);
  ASSERT_EQ(oper.Run(), S_OK);
  QORMathPoint a, b, c;
  // The box already fills the result with 12 triangles, so the new one is number 13. Its own
  // normal is the z axis; the move by 2 along x can come from the layer alone.
  ASSERT_EQ(result->GetTrianglePoints(13, a, b, c), S_OK);
  EXPECT_EQ(a, QORMathPoint(2, 0, 0));
  EXPECT_EQ(c, QORMathPoint(2, 1, 0));
}

TEST(MeshOffset, AFailureLeavesTheWorkingResultAlone) {
  const auto result = MakeMesh(Box({5, 5, 5}, {6, 6, 6}));
  const Soup soup = Box({0, 0, 0}, {1, 1, 1});
  const auto mesh = MakeMesh(soup);
  QORPolyBodySweptVolumeOper oper;
  const Placements way{{}, QORMathTransformation(QORMathVector(1, 2, NAN))};
  EXPECT_EQ(oper.Run(), E_FAIL);
  oper.SetMesh(mesh.get());
  oper.SetPositions(2, way.data());
  oper.SetWorkingResult(result.get());
  EXPECT_EQ(oper.Run(), E_INVALIDARG);
  EXPECT_EQ(result->GetNbTriangles(), 12);
  oper.SetWorkingResult(mesh.get());
  EXPECT_EQ(oper.Run(), E_INVALIDARG);
}

TEST(MeshThickness, APlateFromASheet) {
  Random random(2);
  const auto sheet = MakeMesh(Moved(Sheet(30, 20, 3, 2, 0, random), RandomMotion(random)));

  QORPolyBodyThicknessOper oper;
  oper.SetMesh(sheet.get());
  oper.SetThicknessValues(1.5, 0.5);
  ASSERT_EQ(oper.Run(), S_OK);

  const Soup plate = Welded(ToSoup(*oper.GetResult()));
  EXPECT_TRUE(IsManifold(plate));
  EXPECT_NEAR(Volume(plate), 30 * 20 * 2, 1e-9);

  // A second run adds a second plate, and leaves the first where it is.
  oper.SetMesh(MakeMesh(Box({100, 0, 0}, {104, 4, 4})).get());
  ASSERT_EQ(oper.Run(), S_OK);
  const Soup both = Welded(ToSoup(*oper.GetResult()));
  EXPECT_TRUE(IsManifold(both));
  // The first thickness goes along the normals, the second against them. The cube of side 4
  // reaches 4 + 2 * 1.5 = 7 outside and 4 - 2 * 0.5 = 3 inside, so it adds 343 - 27 = 316 to the
  // plate's 1200.
  EXPECT_NEAR(Volume(both), 1200 + 7 * 7 * 7 - 3 * 3 * 3, 1e-8);

  // What has a fin stays open there.
  Soup finned = Box({0, 0, 0}, {4, 4, 4});
  finned.points.push_back({2, -3, -3});
  // Point 8 is the one just added. The fin is a third triangle on an edge that two triangles of
  // the box already share.
  finned.triangles.push_back({finned.triangles[0][0], finned.triangles[0][1], 8});
  oper.SetMesh(MakeMesh(finned).get());
  EXPECT_EQ(oper.Run(), S_FALSE);
}

TEST(Sweep, TheSpaceThatASlidingPartNeeds) {
  Random random(3);
  for (int round = 0; round < Cases(60); ++round) {
    const double scale = round % 3 == 2 ? 0.01 : 1;
    const Soup part = Moved(RandomHull(random, 12), QORMathTransformation::Scaling(scale));
    const QORMathVector way = RandomMotion(random) * QORMathVector(5 * scale, 0, 0);
    double shadowTimesLength = 0;
    for (std::size_t t = 0; t < part.triangles.size(); ++t) {
      const QORMathVector area =
          (part.Corner(t, 1) - part.Corner(t, 0)) ^ (part.Corner(t, 2) - part.Corner(t, 0));
      // The cross product is twice the triangle's area, so this is its shadow along the way times
      // the length of the way. Just the triangles that face forwards count; on a convex part they
      // cover the shadow once.
      shadowTimesLength += std::max(0.0, area * way / 2);
    }
    const QORMathTransformation mirror = QORMathTransformation::Scaling(round % 4 < 2 ? 1 : -1);
    // The placements contain the mirror as well, and two reflections cancel out, so the part
    // always travels where it was measured. Odd rounds turn the input inside out, even ones take
    // its triangles apart, and the volume has to come out positive all the same.
    const Soup placed = Moved(round % 2 ? Reversed(part) : Exploded(part), mirror);
    const Soup swept = Sweep(
        placed, {mirror, QORMathTransformation(way * 0.25) * mirror, QORMathTransformation(way) * mirror},
        false, GetIsolatedScaledQORTolerance(1 + round % 5));  // parallel is parallel at any scale
    EXPECT_TRUE(IsManifold(swept)) << round;
    EXPECT_NEAR(Volume(swept) / (Volume(part) + shadowTimesLength), 1, 1e-9) << round;
  }
}

TEST(Sweep, AnInnerBendLeavesItClosed) {
  const Soup part = Prism({{0, 0}, {10, 0}, {10, 5}, {5, 5}, {5, 10}, {0, 10}}, 0, 10);
  const QORMathVector way(-3, 4, 20);
  const Soup swept = Sweep(part, {{}, QORMathTransformation(way)});
  EXPECT_TRUE(IsClosed(swept));
  for (const double t : {0.0, 0.3, 0.6, 1.0})
    for (const QORMathPoint& p : {QORMathPoint(9, 1, 5), {1, 9, 5}})
      EXPECT_GT(WindingNumber(swept, p + t * way), 0.5) << t;
  // This point lies in the notch. Seen from the moving part it is at (8 + 3t, 8 - 4t, 3 - 20t),
  // which falls below the part after t = 0.15. Until then x and y stay above 5, so the part never
  // reaches it.
  EXPECT_NEAR(WindingNumber(swept, {8, 8, 3}), 0, 1e-9);
}

TEST(Sweep, ClosesAroundBendsAndStops) {
  // Cubes that touch along edges slide along their faces, stand still, and cross their own way.
  const QORMathVector stops[] = {{0, 0, 0}, {0, 0, 5}, {6, 0, 5}, {6, 0, 5}, {6, 0, 0}, {-2, 2, 4}};
  Random random(5);
  for (int round = 0; round < Cases(5); ++round) {
    const Voxels part(random);
    const QORMathTransformation turn = RandomMotion(random);
    Placements way;
    for (const QORMathVector& stop : stops) way.push_back(turn * QORMathTransformation(stop));
    const Soup swept = Sweep(part.Skin(), way);
    EXPECT_TRUE(IsClosed(swept));
    for (int i = 0; i < Voxels::N; ++i) {
      // Cube (0, 0, 0) is filled in any case, so each round checks at least one cube.
      if (!part.IsFilled(i, i, i)) continue;
      const QORMathPoint inside(i + 0.4, i + 0.5, i + 0.6);
      for (int leg = 0; leg < 5; ++leg)
        for (const double t : {0.01, 0.48, 0.99})
          EXPECT_GT(WindingNumber(swept, turn * (inside + stops[leg] + t * (stops[leg + 1] - stops[leg]))),
                    0.5);
    }
  }
}

/// Whether a ray in a random direction gets from there to infinity.
bool IsRayFree(const QORMathPoint& start, const Soup& surface, Random& random) {
  const QORMathVector direction = RandomMotion(random) * QORMathVector(100, 0, 0);
  // The meeting test takes triangles, so the ray is a sliver about a thousandth wide. Its length
  // of 100 stands for infinity and is enough for the parts below, which stay within 30 of the
  // origin.
  const Soup ray{{start, start + direction, start + direction * 1.01 + QORMathVector(0, 1e-3, 1e-3)},
                 {{0, 1, 2}}};
  return MeetingPairs(ray, surface).empty();
}

TEST(Sweep, NoRayLeavesWhatTheCornersOfATurningPartPass) {
  constexpr double Angle = 0.3;
  const QORMathTransformation turn(Angle, QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1)));
  const Soup swept = Sweep(Box({-3, -3, 0}, {3, 3, 5}), {{}, turn, {}});
  Random random(6);
  for (int round = 0; round < 200; ++round) {
    // The corners turn at radius 3 * sqrt(2) = 4.24. Halfway between the placements, a point at
    // 4.1 lies outside both boxes: for the first corner its y is 3.3. The chord between the
    // corner's two positions passes farther out, at about 4.19, so the space the corner sweeps has
    // to cover it.
    const double angle = QORPI / 4 + Angle / 2 + round % 4 * QORPI / 2;
    EXPECT_FALSE(IsRayFree({4.1 * std::cos(angle), 4.1 * std::sin(angle), 2.5}, swept, random)) << round;
  }
}

TEST(Sweep, NoRayLeavesWhatTheSidesOfATurningPlatePass) {
  // They sweep twisted faces.
  const QORMathTransformation end =
      QORMathTransformation(QORMathVector(0, 0, 3)) *
      QORMathTransformation(0.3, QORMathLine({0, 0, 0}, QORMathVector(0, 0, 1)));
  const Soup swept = Sweep(Box({-20, -20, 0}, {20, 20, 0.2}), {{}, end});
  Random random(7);
  for (int round = 0; round < 400; ++round) {
    const double along = Uniform(random, -19, 19);
    const QORMathPoint points[] = {
        {19.99, along, 0.1}, {-19.99, along, 0.1}, {along, 19.99, 0.1}, {along, -19.99, 0.1}};
    const QORMathPoint& start = points[round % 4];
    // Halfway up, the point is at z = 1.6, clear of the plate at both ends (0 to 0.2 and 3 to
    // 3.2), so it depends on the swept sides.
    EXPECT_FALSE(IsRayFree(start + (end * start - start) / 2, swept, random)) << round;
  }
}

TEST(Sweep, NoPositionOfATurningPartSticksOut) {
  Random random(4);
  const Soup part = Moved(RandomHull(random, 20), QORMathTransformation(QORMathVector(4, 0, 0)));
  Placements way;
  for (int i = 0; i < 12; ++i) way.emplace_back(0.15 * i, QORMathLine({0, 0, 0}, QORMathVector(0.1, 0.2, 1)));
  const Soup swept = Sweep(part, way);
  for (int round = 0; round < 200; ++round) {
    const QORMathVector direction = RandomMotion(random) * QORMathVector(1, 0, 0);
    double needed = -1e9, reached = -1e9;
    for (const QORMathTransformation& placement : way)
      for (const QORMathPoint& p : part.points)
        needed = std::max(needed, (placement * p).ToVector() * direction);
    for (const QORMathPoint& p : swept.points) reached = std::max(reached, p.ToVector() * direction);
    // The farthest point in a direction is a corner of some placement. Exact equality asks that
    // these corners are in the result with the same rounding, and that nothing lies beyond them.
    EXPECT_EQ(reached, needed);
  }
}

TEST(Sweep, ASheetStandsAtBothEndsAndItsBorderMakesWalls) {
  const Soup triangle{{{0, 0, 0}, {3, 0, 0}, {0, 4, 0}}, {{0, 1, 2}}};
  for (const double height : {2, -2})
    for (const bool asSurfaces : {true, false}) {
      const Soup swept =
          Sweep(triangle, {{}, QORMathTransformation(QORMathVector(0, 0, height))}, asSurfaces);
      // The triangle at both ends, and two triangles for each of its three sides. The volume is 6
      // * 2 and positive for either direction of the way.
      EXPECT_EQ(swept.triangles.size(), 8u);
      EXPECT_TRUE(IsManifold(swept));
      EXPECT_NEAR(Volume(swept), 6 * 2, 1e-12);
    }
}

TEST(Sweep, GoesOnAfterAStop) {
  struct Refusal : QORProgressCallback {
    bool SetProgress(double done, double total) override { return done < 0.6 * total; }
  };
  const Placements way{{}, QORMathTransformation(QORMathVector(1, 2, 3))};
  QORPolyBodySweptVolumeOper oper;
  oper.SetMesh(MakeMesh(Box({0, 0, 0}, {1, 1, 1})).get());
  oper.SetPositions(2, way.data());
  oper.SetProgressCallback(zul::SharedPtr<Refusal>::Attach(new Refusal).get());
  EXPECT_EQ(oper.Run(), E_ABORT);
  // A stopped run leaves an empty result, not a part of one, so the same operator can run again.
  EXPECT_EQ(oper.GetResult()->GetNbTriangles(), 0);
  oper.SetProgressCallback(nullptr);
  EXPECT_EQ(oper.Run(), S_OK);
  // The cube itself, and its unit faces times the way along each axis: 1 + 2 + 3 = 6.
  EXPECT_NEAR(Volume(ToSoup(*oper.GetResult())), 1 + 6, 1e-12);
}

TEST(Sweep, TellsItsPositionsAndGuessesTheSizeOfTheResult) {
  Placements way;
  for (int i = 0; i < 9; ++i)
    way.push_back(QORMathTransformation(0.2 * i, QORMathLine({0, 50, 0}, QORMathVector(0, 0, 1))));
  QORPolyBodySweptVolumeOper oper;
  oper.SetMesh(MakeMesh(Sphere({}, 10, 20)).get());
  unsigned count = 0, nbTriangles = 0, nbVertices = 0;
  QORMathTransformation* placements = nullptr;
  EXPECT_EQ(oper.GetPositions(count, placements), E_INVALIDARG);
  oper.SetPositions(static_cast<unsigned>(way.size()), way.data());
  ASSERT_EQ(oper.GetPositions(count, placements), S_OK);
  // GetPositions hands over an array that the caller has to free with delete[].
  const std::unique_ptr<QORMathTransformation[]> owner(placements);
  EXPECT_EQ(Placements(placements, placements + count), way);

  ASSERT_EQ(oper.GetEstimatedNumberOfTrianglesAndVertices(nbTriangles, nbVertices), S_OK);
  ASSERT_EQ(oper.Run(), S_OK);
  for (const auto& [guess, truth] : {std::pair(nbTriangles, oper.GetResult()->GetNbTriangles()),
                                     std::pair(nbVertices, oper.GetResult()->GetNbVertices())}) {
    EXPECT_LT(guess, 4.0 * truth);
    EXPECT_GT(guess, truth / 4.0);
  }
}

TEST(PositionFilter, KeepsTheCornersOfAWay) {
  const auto mesh = MakeMesh(Box({0, 0, 0}, {1, 1, 1}));
  for (const bool bends : {false, true}) {
    unsigned count = 100;
    auto* placements = new QORMathTransformation[count];
    QORPolyBodySweptVolumeOper::PositionLayers layers;
    for (unsigned i = 0; i < count; ++i) {
      // The way is straight up to position 40 and, when it bends, climbs from there on. So 0, 40
      // and 99 have to stay, or just 0 and 99 without the bend.
      placements[i] = QORMathTransformation(QORMathVector(0.1 * i, 0.3 * i, bends && i > 40 ? i - 40.0 : 0));
      layers.push_back(MakeMesh(Moved(ToSoup(*mesh), placements[i]))->GetVertexPositionConstLayer());
    }
    // Filters in place: count shrinks, the kept placements move to the front, and the array still
    // belongs to the caller.
    ASSERT_EQ(QORPolyBodySweptVolumeServices::FilterPositions(placements, count, 1e-9, mesh.get()), S_OK);
    EXPECT_EQ(count, bends ? 3u : 2u);
    EXPECT_EQ(placements[1].GetVector().x, 0.1 * (bends ? 40 : 99));
    delete[] placements;
    ASSERT_EQ(QORPolyBodySweptVolumeServices::FilterPositions(layers, 1e-9, mesh.get()), S_OK);
    EXPECT_EQ(layers.size(), count);

    QORPolyBodySweptVolumeOper oper;
    oper.SetMesh(mesh.get());
    oper.SetPositions(layers);
    QORPolyBodySweptVolumeOper::PositionLayers same;
    ASSERT_EQ(oper.GetPositions(same), S_OK);
    EXPECT_TRUE(same == layers);
    EXPECT_EQ(oper.Run(), S_OK);
  }
}

}  // namespace
