/*
 * Breaks solids and sheets of known volume, area or Euler number into cracked, shifted or wrongly
 * turned pieces, has them sewn together and measures the result. Shapes are built and damaged as
 * soups, become bodies for the stitcher or the builder, and are read back as soups. Settings go in
 * before `Run`, which uses up the bodies added so far, so a stitcher can serve again. Facing shows
 * in the sign of the volume: a shell that looks inwards counts as negative. Random generators
 * start from fixed seeds, so a failing round can be repeated.
 */
#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <numeric>
#include <set>
#include <utility>

#include "Holes.h"
#include "QORPolyBodyJoinDecimateBuilder.h"
#include "QORPolyBodyStitcher.h"
#include "QORPolyLine.h"
#include "Shapes.h"

namespace {

using test::Body;
using test::Soup;

/// Cuts some of the triangles at the border in two.
void DivideBorder(Soup& patch, test::Random& random) {
  // Sides have a direction: where two triangles of the same winding meet, one holds (a, b) and the
  // other (b, a). A side without its opposite is at the border.
  std::set<std::pair<int, int>> sides;
  for (const auto& [a, b, c] : patch.triangles) sides.insert({{a, b}, {b, c}, {c, a}});
  for (std::size_t t = 0, count = patch.triangles.size(); t < count; ++t) {
    const auto [a, b, c] = patch.triangles[t];
    // Looks at the side from a to b alone, so a border at another side stays whole, and chance
    // spares about half of the rest.
    if (sides.contains({b, a}) || test::UniformInt(random, 0, 1)) continue;
    const int middle = static_cast<int>(patch.points.size());
    const double share = 0.25 * test::UniformInt(random, 1, 3);
    // The point lies on the straight side, so the patch keeps its shape, but the patch across the
    // crack may have no matching point.
    patch.points.push_back(patch.points[a] * share + patch.points[b] * (1 - share));
    patch.triangles[t] = {a, middle, c};
    patch.triangles.push_back({middle, b, c});
  }
}

/// The triangles nearest to each of some points, each patch with its own border and a shift of at most
/// `shift`.
std::vector<Soup> Crack(const Soup& soup, int nbPatches, double shift, bool turnSome, test::Random& random) {
  std::vector<QORMathPoint> centres;
  for (int i = 0; i < nbPatches; ++i)
    centres.push_back(
        soup.Corner(test::UniformInt(random, 0, static_cast<int>(soup.triangles.size()) - 1), 0));
  // Keyed by the index of the centre. A centre that is nearest to no triangle gets no entry, so
  // there may be fewer than `nbPatches` patches; of two equal centres the first takes all.
  std::map<std::ptrdiff_t, Soup> byCentre;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const QORMathPoint middle = (soup.Corner(t, 0) + soup.Corner(t, 1) + soup.Corner(t, 2)) * (1.0 / 3);
    const auto nearest = std::min_element(centres.begin(), centres.end(), [&](const auto& p, const auto& q) {
      return middle.SquareDistanceTo(p) < middle.SquareDistanceTo(q);
    });
    Soup& patch = byCentre[nearest - centres.begin()];
    patch.points = soup.points;
    patch.triangles.push_back(soup.triangles[t]);
  }
  std::vector<Soup> patches;
  for (auto& [centre, patch] : byCentre) {
    DivideBorder(patch, random);
    // A unit vector in a random direction. Two patches that move in opposite directions part by 2
    // * shift.
    const QORMathVector direction = test::RandomMotion(random) * QORMathVector(1, 0, 0);
    patch = test::Shuffled(test::Moved(patch, QORMathTransformation(direction * shift)), random);
    patches.push_back(turnSome && test::UniformInt(random, 0, 1) ? test::Reversed(patch) : patch);
  }
  std::shuffle(patches.begin(), patches.end(), random);
  return patches;
}

TEST(Stitcher, ShiftedPatchesCloseAndWiderGapsStay) {
  test::Random random(4);
  for (int round = 0; round < test::Cases(40); ++round) {
    const bool isRing = round % 2;
    const Soup solid = test::Moved(isRing ? test::Torus({}, 10, 4, 20, 10) : test::Sphere({}, 10, 6),
                                   test::RandomMotion(random));
    // Cracks are up to 2 * 0.049 = 0.098 wide, just within the tolerance 0.1 and far beyond 1e-4.
    // In each eighth round they have no width, and both tolerances must close them.
    const double shift = round % 8 == 7 ? 0 : 0.049;
    const std::vector<Soup> patches = Crack(solid, 3 + round, shift, true, random);
    for (const double tolerance : {0.1, 1e-4}) {
      QORPolyBodyStitcher stitcher;
      stitcher.SetStitchingTolerance(tolerance);
      for (const Soup& patch : patches) ASSERT_EQ(stitcher.AddPolyBody(*test::MakeBody(patch)), S_OK);
      const Body result = stitcher.Run();
      ASSERT_TRUE(result);
      const Soup soup = test::Welded(test::ToSoup(*result));
      ASSERT_EQ(test::IsClosed(soup), tolerance > 2 * shift) << round;
      if (tolerance < shift) continue;
      test::ExpectSolid(*result, isRing ? 0 : 2);
      // Moving the surface by up to `shift` changes the volume by about shift * area at most; 1e-9
      // is for rounding where the shift is 0.
      EXPECT_NEAR(std::abs(test::Volume(soup)), test::Volume(solid), 1e-9 + shift * test::Area(solid));
    }
  }
}

TEST(Stitcher, CracksInsideAFaceCloseHoleByHoleOrAtOnce) {
  test::Random random(5);
  for (int round = 0; round < test::Cases(20); ++round) {
    SCOPED_TRACE(round);
    const Soup cracked =
        test::Together(Crack(test::Sphere({}, 10, 5), 2 + round / 2, 0.04, round % 2, random));
    const Body body = test::MakeBody(cracked);
    QORPolyBodyStitcher stitcher;
    stitcher.SetStitchingTolerance(0.1);
    stitcher.AddPolyBody(*body);
    const Body atOnce = stitcher.Run();
    test::ExpectSolid(*atOnce, 2);

    // `Run` used up the body, so it goes in again. Done by hand, the order is `Initialize`,
    // `StitchHole` for the holes, then `Finalize`.
    stitcher.AddPolyBody(*body);
    QORPolyBodyBarGraphHoleIterator* found;
    ASSERT_EQ(stitcher.Initialize(found), S_OK);
    const std::unique_ptr<QORPolyBodyBarGraphHoleIterator> holes(found);
    ASSERT_GT(holes->Size(), 0);
    for (holes->Begin(); !holes->End(); ++*holes) {
      QORPolyBodyBarGraphHoleBarIterator& bars = *holes->GetHoleBarIterator();
      // Corners lie within 0.04 of the sphere of radius 10. Points that divide a border lie on
      // chords, somewhat further in, hence the margin of 0.5.
      for (bars.Begin(); !bars.End(); ++bars) EXPECT_NEAR(bars.GetNode0Position().ToVector().Norm(), 10, 0.5);
      ASSERT_EQ(stitcher.StitchHole(&bars, 0), S_OK);
      EXPECT_EQ(bars.Size(), 0);
    }
    QORPolyBody* made;
    ASSERT_EQ(stitcher.Finalize(made), S_OK);
    // Sewing hole by hole must give the same points in the same order as `Run`, with no tolerance
    // in the comparison.
    EXPECT_EQ(test::ToSoup(*Body::Attach(made)).points, test::ToSoup(*atOnce).points);

    SCOPED_TRACE("in one call");
    QORPolyBodyJoinDecimateBuilder builder;
    builder.DoStitching(true, 0.1);
    builder.DoStitchingInsideFaces(true, 0.1);
    builder.DoFlipBadlyOrientedFaces(true);
    builder.AddPolyBody(*body);
    test::ExpectSolid(*builder.Run(), 2);
  }
}

TEST(Stitcher, TrianglesThinnerThanTheToleranceAreNotCut) {
  // Each triangle is a body. The middle corners of the lids lie 0.01 from the far sides of their triangles.
  test::Soup solid = test::Prism({{0, 0}, {5, -0.01}, {10, 0}, {5, 5}}, 0, 5);
  // Drops both lids, whose triangles have the same z at all corners, and keeps the eight triangles
  // of the walls.
  std::erase_if(solid.triangles, [&](const std::array<int, 3>& t) {
    return solid.points[t[0]].z == solid.points[t[1]].z && solid.points[t[0]].z == solid.points[t[2]].z;
  });
  for (const double z : {0.0, 5.0})
    for (const QORMathPoint& tip : {QORMathPoint(5, -0.01, z), QORMathPoint(5, 5, z)}) {
      // Each lid is split along the line from (0, 0) to (10, 0). The triangle with its tip at y =
      // -0.01 is 10 long but 0.01 high, a tenth of the tolerance. It winds the other way than its
      // neighbour, so faces have to be flipped too.
      const Soup lid{{{0, 0, z}, {10, 0, z}, tip}, {{0, 1, 2}}};
      solid = test::Together({solid, lid});
    }
  test::Random random(6);
  for (int round = 0; round < test::Cases(10); ++round) {
    SCOPED_TRACE(round);
    solid = test::Shuffled(solid, random);
    QORPolyBodyJoinDecimateBuilder builder;
    builder.DoStitching(true, 0.1);
    builder.DoFlipBadlyOrientedFaces(true);
    for (const std::array<int, 3>& triangle : solid.triangles) {
      // Each triangle moves by 0.02 in its own direction, so cracks are at most 0.04 wide.
      const QORMathTransformation shift(test::RandomMotion(random) * QORMathVector(0.02, 0, 0));
      builder.AddPolyBody(*test::MakeBody({solid.points, {triangle}}), &shift);
    }
    const Body result = builder.Run();
    test::ExpectSolid(*result, 2);
    // Eight triangles of the walls and four of the lids.
    EXPECT_EQ(Poly::GetNbFacets(*result), 12);
  }
}

TEST(Stitcher, ABarShorterThanItsCrackDoesNotTurnAFace) {
  // Two sheets beside the y axis, the second one upside down. Both have a short bar there, and the second
  // one's leans so that each of its ends lies nearest to the wrong end of the other.
  Soup left{{{-1, 2, 0}, {0, 0, 0}, {0, 1, 0}, {0, 2, 0}, {0, 2.001, 0.01}, {0, 3, 0}, {0, 4, 0}}, {}};
  for (int i = 1; i < 6; ++i) left.triangles.push_back({0, i, i + 1});
  Soup right = left;
  // Mirroring without reversing the triangles is what turns this sheet upside down.
  for (QORMathPoint& p : right.points) p.x = 0.001 - p.x;
  // Point 3 of the left sheet is (0, 2, 0). Its partner now lies 0.01 above, while the wrong end,
  // (0.001, 2.001, 0), is just 0.0014 away.
  std::swap(right.points[3].z, right.points[4].z);
  test::Random random(7);
  for (int round = 0; round < test::Cases(10); ++round) {
    QORPolyBodyJoinDecimateBuilder builder;
    builder.DoStitching(true, 0.05);
    builder.DoFlipBadlyOrientedFaces(true);
    for (const Soup& sheet : {left, right})
      builder.AddPolyBody(*test::MakeBody(test::Shuffled(sheet, random)));
    const Soup sewn = test::ToSoup(*builder.Run());
    double upwards = 0;
    // Sums signed areas as seen along z. A sheet has 4 * 1 / 2 = 2, so the sum is 4 either way up
    // if both face alike, and about 0 if they do not.
    for (std::size_t t = 0; t < sewn.triangles.size(); ++t)
      upwards += ((sewn.Corner(t, 1) - sewn.Corner(t, 0)) ^ (sewn.Corner(t, 2) - sewn.Corner(t, 0))).z / 2;
    EXPECT_NEAR(std::abs(upwards), 4, 0.01) << round;
  }
}

TEST(Stitcher, NormalsTurnWithTheirFacesAndSolidsOutwards) {
  QORPolyBodyStitcher stitcher;
  for (int k = 0; k < 6; ++k) {
    const Soup side = k % 2 ? test::CubeSide(k, 2) : test::Reversed(test::CubeSide(k, 2));
    const Body body = test::MakeBody(side, std::vector<int>(8));
    test::ForEachVertex(*body, [&](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint&) {
      mesh.AddVertexNormalLayer();
      // The normal follows the winding of the first triangle, so on the reversed sides it points
      // inwards and has to turn with them.
      mesh.GetVertexNormalLayer()->Set(
          vertex, (side.Corner(0, 1) - side.Corner(0, 0)) ^ (side.Corner(0, 2) - side.Corner(0, 0)));
    });
    stitcher.AddPolyBody(*body);
  }
  const Body cube = stitcher.Run();
  test::ExpectSolid(*cube, 2);
  test::ForEachVertex(*cube, [](QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& p) {
    QORMathVector normal;
    mesh.GetVertexNormalLayer()->Get(vertex, normal);
    // Each side lies 0.5 from the centre along its axis, so an outward unit normal gives 0.5 and
    // one left inwards -0.5.
    EXPECT_DOUBLE_EQ(normal * (p - QORMathPoint(0.5, 0.5, 0.5)), 0.5);
  });
  QORPolyBody* made = nullptr;
  // The first `Run` used up the sides, and with nothing added since, the second one fails.
  EXPECT_EQ(stitcher.Run(made), E_FAIL);

  // A hollow one, a smaller one that looks inwards beside it, and a sheet, which is as good either way.
  for (const double tolerance : {0.0, 0.01}) {
    stitcher.SetStitchingTolerance(tolerance);
    stitcher.AddPolyBody(*test::MakeBody(test::Exploded(test::Box({0, 0, 0}, {4, 4, 4}))));
    stitcher.AddPolyBody(*test::MakeBody(test::Exploded(test::Reversed(test::Box({1, 1, 1}, {2, 2, 2})))));
    stitcher.AddPolyBody(*test::MakeBody(test::Exploded(test::Reversed(test::Box({5, 0, 0}, {7, 2, 2})))));
    stitcher.AddPolyBody(*test::MakeBody(Soup{{{9, 0, 0}, {9, 1, 0}, {9, 0, 1}}, {{0, 1, 2}}}));
    Soup sewn = test::ToSoup(*stitcher.Run());
    std::erase_if(sewn.triangles, [&](const auto& corners) { return sewn.points[corners[0]].x == 9; });
    // The large box counts 64, the hollow in it -1, and the box beside it 8 once it has turned
    // outwards. The sheet at x = 9 was removed, as its facing is left open.
    EXPECT_NEAR(test::Volume(sewn), 64 - 1 + 8, 1e-9) << tolerance;
  }
}

// Welding first gives triangles that meet the same points, so the tests that use this look at
// facing rather than at cracks. The tolerance stays at its default.
Soup StitchAtOnce(const Soup& soup) {
  QORPolyBodyStitcher stitcher;
  stitcher.AddPolyBody(*test::MakeBody(test::Welded(soup)));
  return test::ToSoup(*stitcher.Run());
}

/// A prism over an L: 80 mm3.
Soup MakeAngle() { return test::Prism({{0, 0}, {6, 0}, {6, 2}, {2, 2}, {2, 6}, {0, 6}}, 0, 4); }

TEST(Stitcher, EachSolidTurnsByItself) {
  // The angle has 80, and a box adds its whole volume once it is turned, even where the two
  // overlap: 80 + 4 * 4 * 2 = 112. A box left inside out would be subtracted, which makes 79 in
  // the first case.
  const struct {
    const char* where;
    QORMathPoint low, high;
    double volume;
  } boxes[] = {
      {"apart", {3, 3, 1}, {4, 4, 2}, 81},
      {"at a point", {6, 2, 4}, {7, 3, 5}, 81},
      {"along a line", {6, 2, 0}, {7, 3, 4}, 84},
      {"half in a wall", {1, 1, 1}, {5, 5, 3}, 112},
  };
  for (const auto& [where, low, high, volume] : boxes) {
    const Soup sewn = StitchAtOnce(test::Together({MakeAngle(), test::Reversed(test::Box(low, high))}));
    EXPECT_NEAR(test::Volume(sewn), volume, 1e-9) << where;
  }
}

/// Three cubes around an edge, of which one has a common wall with each of the others: the same triangles
/// from both sides. Any cubes are inside out, and any triangle is there twice if all are alike.
TEST(Stitcher, SolidsWithCommonWallsTurnByThemselves) {
  std::vector<Soup> cubes{test::Box({0, 0, 0}, {1, 1, 1})};
  for (const int axis : {0, 1}) {
    // Mirroring turns a cube inside out, so it is reversed as well. Axis 0 puts the second cube at
    // x from 1 to 2, and axis 1 puts the third beside that one at y from 1 to 2.
    Soup mirrored = test::Reversed(cubes.back());
    for (QORMathPoint& point : mirrored.points) point[axis] = 2 - point[axis];
    cubes.push_back(mirrored);
  }
  for (unsigned turned = 0; turned < 8; ++turned) {
    std::vector<Soup> solids;
    // `solids.size()` is the index of the cube at hand, and its bit in `turned` decides: 5
    // reverses the first and the third.
    for (const Soup& cube : cubes)
      solids.push_back(turned >> solids.size() & 1 ? test::Reversed(cube) : cube);
    Soup soup = test::Together(solids);
    EXPECT_NEAR(test::Volume(StitchAtOnce(soup)), 3, 1e-12) << turned;
    // Doubles each of the 3 * 12 triangles in turn, for 0 and 7 alone, where all cubes face alike.
    // The copy must not change the volume, and goes before the next one comes.
    for (std::size_t t = 0; t < 36 && turned % 7 == 0; ++t) {
      soup.triangles.push_back(soup.triangles[t]);
      EXPECT_NEAR(test::Volume(StitchAtOnce(soup)), 3, 1e-12) << turned << ", twice: " << t;
      soup.triangles.pop_back();
    }
  }
}

/// None, one or both of two plates are inside out, and their triangles stand in any order.
TEST(Stitcher, PlatesWithACommonWallNeedNoOrder) {
  test::Random random(6);
  Soup plate = test::GridCube(2);
  // Pressing everything beyond x = 1 onto that plane leaves a plate of 1 * 2 * 2. The second
  // plate, moved by 1, touches the first there, and both together have 8.
  for (QORMathPoint& point : plate.points) point.x = std::min(point.x, 1.0);
  const Soup other = test::Moved(plate, QORMathTransformation(QORMathVector(1, 0, 0)));
  for (int round = 0; round < test::Cases(90); ++round) {
    const Soup plates = test::Together(
        {round % 3 == 2 ? test::Reversed(plate) : plate, round % 3 > 0 ? test::Reversed(other) : other});
    QORPolyBodyStitcher stitcher;
    stitcher.AddPolyBody(*test::MakeBody(test::Shuffled(test::Welded(plates), random)));
    EXPECT_NEAR(test::Volume(test::ToSoup(*stitcher.Run())), 8, 1e-12) << round;
  }
}

/// A box of 2 mm3 in the angle is a cavity if its triangles face as those around it do, and else a solid. One
/// triangle that faces the wrong way or is missing changes neither, and turns no sheet over.
TEST(Stitcher, ShellsFaceAsMostOfTheirTrianglesDid) {
  const Soup angle = MakeAngle(), solid = test::Box({0.5, 0.5, 1}, {1.5, 1.5, 3});
  // The cavity leaves 80 - 2 = 78 and the solid makes 80 + 2 = 82. What counts is how the box
  // faces relative to the angle, so reversing both gives the same volumes.
  for (const auto& [box, volume] : {std::pair(test::Reversed(solid), 78), {solid, 82}}) {
    const Soup both = test::Together({angle, box});
    EXPECT_NEAR(test::Volume(StitchAtOnce(test::Reversed(both))), volume, 1e-9);
    for (std::size_t t = 0; t < both.triangles.size(); ++t) {
      Soup uneven = both;
      std::swap(uneven.triangles[t][0], uneven.triangles[t][1]);
      EXPECT_NEAR(test::Volume(StitchAtOnce(uneven)), volume, 1e-9) << t;
    }
  }
  for (std::size_t t = 0; t < angle.triangles.size(); ++t) {
    Soup open = angle;
    open.triangles.erase(open.triangles.begin() + static_cast<std::ptrdiff_t>(t));
    // The angle now has a gap, yet the box must still pass for its cavity, so that the triangles
    // of the box alone give -2.
    Soup sewn = StitchAtOnce(test::Together({open, test::Reversed(solid)}));
    std::erase_if(sewn.triangles, [&](const auto& corners) {
      const double x = sewn.points[corners[0]].x;
      return x == std::floor(x);  // of the angle
    });
    EXPECT_NEAR(test::Volume(sewn), -2, 1e-9) << t;
  }
  Soup sheet{{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {2, 2, 0}}, {{0, 1, 2}, {0, 2, 3}, {3, 2, 4}}};
  // All three triangles face up at first. Each is turned over in its turn and put back below, and
  // the two others must prevail.
  for (auto& corners : sheet.triangles) {
    std::swap(corners[0], corners[1]);
    const Soup sewn = StitchAtOnce(sheet);
    for (std::size_t t = 0; t < sewn.triangles.size(); ++t)
      EXPECT_GT(((sewn.Corner(t, 1) - sewn.Corner(t, 0)) ^ (sewn.Corner(t, 2) - sewn.Corner(t, 0))).z, 0);
    std::swap(corners[0], corners[1]);
  }
}

/// As `test::Volume`, with a given point as the tip of the cones over the triangles. It matters for an open
/// body.
double VolumeFrom(const QORMathPoint& tip, Soup soup) {
  // The tip becomes point 0, so the corners move up by one to name the same points as before. No
  // triangle uses the tip.
  soup.points.insert(soup.points.begin(), tip);
  for (auto& corners : soup.triangles)
    for (int& corner : corners) ++corner;
  return test::Volume(soup);
}

/// A cavity in a cube of loose triangles. The lid has a triangle that is narrower than the cracks, so it is
/// paired the wrong way round at times. It may stay open, but must turn nothing else over.
TEST(Stitcher, ASliverTurnsNeitherASolidNorItsCavity) {
  // Points 4 and 5 of the lid are 0.0028 apart, less than the 0.005 by which a crack can gape
  // along one axis.
  constexpr double Side = 0.002, Gap = 0.005;
  Soup cube = test::Box({-5, -5, 0}, {5, 5, 10});
  std::erase_if(cube.triangles, [&](const auto& corners) {
    return std::ranges::all_of(corners, [&](int corner) { return cube.points[corner].z == 10; });
  });
  const Soup lid{{{-5, -5, 10}, {5, -5, 10}, {5, 5, 10}, {-5, 5, 10}, {0, 0, 10}, {Side, Side, 10}},
                 {{0, 1, 4}, {1, 5, 4}, {1, 2, 5}, {2, 3, 5}, {3, 4, 5}, {3, 0, 4}}};
  const Soup whole = test::Together({lid, cube, test::Reversed(test::Box({-2, -2, 3}, {2, 2, 7}))});
  Soup open = whole;  // without one half of a side
  std::erase(open.triangles, open.triangles[lid.triangles.size()]);
  for (const Soup& soup : {whole, open}) {
    const double volume = test::Volume(soup);
    std::vector<int> faces(soup.triangles.size());
    std::iota(faces.begin(), faces.end(), 0);
    test::Random random(1);
    for (int round = 0; round < test::Cases(100); ++round) {
      Soup loose = test::Exploded(soup);
      // Coordinates change by up to 0.0025, so two copies of a point part by at most 0.005 *
      // sqrt(3) = 0.0087, within the tolerance of 0.01.
      for (QORMathPoint& point : loose.points)
        for (const int axis : {0, 1, 2}) point[axis] += test::Uniform(random, -Gap / 2, Gap / 2);
      QORPolyBodyStitcher stitcher;
      stitcher.SetStitchingTolerance(0.01);
      stitcher.AddPolyBody(*test::MakeBody(loose, faces));
      // `whole` has 1000 - 64 = 936. The margin of 2 allows for moved corners and an open sliver,
      // but a cavity turned over would add 128.
      EXPECT_NEAR(VolumeFrom(soup.points[0], test::ToSoup(*stitcher.Run())), volume, 2) << round;
    }
  }
}

TEST(Stitcher, BarsShorterThanTheToleranceDoNotCollapseWhereACrackCloses) {
  constexpr int Corners = 100;  // 0.06 apart
  Soup drum = test::Prism(test::RegularPolygon(Corners, 1), 0, 1);
  const double volume = test::Volume(drum);
  // The lid has a rim of its own, a little higher.
  for (int i = 0; i < Corners; ++i)
    drum.points.push_back(drum.points[Corners + i] + QORMathVector(0, 0, 0.01));
  // Points from 100 on are the upper rim, so triangles with all corners there form the lid. They
  // switch to the raised copy from 200 on, while the walls keep the old rim, which opens a crack
  // 0.01 wide.
  for (auto& corners : drum.triangles)
    if (std::ranges::all_of(corners, [](int corner) { return corner >= Corners; }))
      for (int& corner : corners) corner += Corners;
  QORPolyBodyStitcher stitcher;
  stitcher.SetStitchingTolerance(0.1);
  stitcher.AddPolyBody(*test::MakeBody(drum));
  const Body sewn = stitcher.Run();
  test::ExpectSolid(*sewn, 2);
  // The height may end up from 1 to 1.01, depending on where the rims meet, and 1.005 with this
  // margin takes in both ends.
  EXPECT_NEAR(test::Volume(test::ToSoup(*sewn)), volume * 1.005,
              volume * 0.0051);  // with the crack or without
}

TEST(Stitcher, AToleranceWiderThanTheMaterialClosesOnlyCracks) {
  test::Random random(8);
  const Soup ring = test::Torus({}, 10, 0.5, 60, 8);  // with bars of 0.4 to 1.1
  for (int round = 0; round < test::Cases(10); ++round) {
    // Without a shift the patches touch, though their borders are divided differently. The added
    // points lie on the old sides, so closing the cracks must restore the exact volume.
    const Soup cracked = test::Together(Crack(ring, 200, 0, false, random));
    // The tube is 1 thick. At 3, points right across it are within the tolerance, and joining them
    // would lose volume.
    for (const double tolerance : {0.3, 1.0, 3.0}) {
      QORPolyBodyStitcher stitcher;
      stitcher.SetStitchingTolerance(tolerance);
      stitcher.AddPolyBody(*test::MakeBody(cracked));
      const Soup sewn = test::Welded(test::ToSoup(*stitcher.Run()));
      EXPECT_TRUE(test::IsClosed(sewn)) << round << ", " << tolerance;
      EXPECT_NEAR(test::Volume(sewn), test::Volume(ring), 1e-9) << round << ", " << tolerance;
    }
  }
}

TEST(Stitcher, ASheetNarrowerThanTheToleranceStays) {
  Soup strip{{{0, 0, 0}, {0, 1, 0}}, {}};
  // Points 2 * i and 2 * i + 1 are the pair at x = i. The strip is 1 wide, less than the
  // tolerances 1.1 and 3, so its long borders could pass for the two sides of a crack.
  for (int i = 0; i < 10; ++i) {
    strip.points.insert(strip.points.end(), {{i + 1.0, 0, 0}, {i + 1.0, 1, 0}});
    strip.triangles.insert(strip.triangles.end(),
                           {{2 * i, 2 * i + 2, 2 * i + 3}, {2 * i, 2 * i + 3, 2 * i + 1}});
  }
  for (const double tolerance : {-1.0, 1.1, 3.0}) {  // One below 0 counts as 0.
    QORPolyBodyStitcher stitcher;
    stitcher.SetStitchingTolerance(tolerance);
    for (const Soup& soup : {strip, test::Together({strip, test::Box({0, 20, 0}, {10, 30, 10})})}) {
      stitcher.AddPolyBody(*test::MakeBody(soup));
      EXPECT_NEAR(test::Area(test::ToSoup(*stitcher.Run())), test::Area(soup), 1e-9) << tolerance;
    }
  }
}

TEST(Stitcher, FacesMergeAlsoIfCracksElsewhereTakeSmallSteps) {
  test::Random random(9);
  const Soup ring = test::Torus({}, 10, 0.5, 60, 8), box = test::Box({30, 0, 0}, {50, 20, 20});
  QORPolyBodyStitcher stitcher;
  stitcher.SetStitchingTolerance(1);
  stitcher.DoMergeFaces(true);
  // The box comes with a face for each side. Merging must leave one of the six, whatever the
  // cracks of the ring require.
  stitcher.AddPolyBody(*test::MakeBody(box, test::SidesOfBox(box)));
  stitcher.AddPolyBody(*test::MakeBody(test::Together(Crack(ring, 200, 0, false, random))));
  const Body sewn = stitcher.Run();
  EXPECT_TRUE(test::IsClosed(test::Welded(test::ToSoup(*sewn))));
  // The box starts at x = 30 and the ring ends at 10.5, so one vertex tells to which of them a
  // face belongs.
  const auto isOfBox = [](const QORPolyFace* face) {
    QORMathPoint position;
    return face->GetMesh()->GetVertexPosition(1, position) == S_OK && position.x >= 30;
  };
  EXPECT_EQ(std::ranges::count_if(sewn->GetFaces(), isOfBox), 1);
}

/// Around the sides of a wall between two solids, four triangles meet. Any two triangles face the wrong way.
TEST(Stitcher, TrianglesBesideACommonWallTurnBack) {
  const Soup box = test::Box({0, 0, 0}, {2, 2, 2});
  const auto turnOver = [](std::array<int, 3>& triangle) { std::swap(triangle[1], triangle[2]); };
  // The wall has the same triangles on both sides, or others: there its diagonals cross.
  Soup mirrored = test::Reversed(box);
  for (QORMathPoint& point : mirrored.points) point.x = 4 - point.x;
  // Half a turn about the line x = 2, y = 1. The box lands where the mirrored one does, but the
  // diagonal on the wall runs the other way. A turn keeps the winding, so nothing is reversed
  // here.
  const QORMathTransformation turn(QORMath3x3Matrix(-1, 0, 0, 0, -1, 0, 0, 0, 1), {4, 2, 0});
  for (const Soup& beside : {mirrored, test::Moved(box, turn)}) {
    Soup boxes = test::Welded(test::Together({box, beside}));
    for (auto& first : boxes.triangles)
      for (auto& second : boxes.triangles) {
        // Stopping at `first` pairs it with the triangles before it, so each pair comes up once.
        if (&second == &first) break;
        turnOver(first);
        turnOver(second);
        for (const Soup& soup : {boxes, test::Exploded(boxes)}) {
          QORPolyBodyStitcher stitcher;
          stitcher.SetStitchingTolerance(0.001);
          stitcher.AddPolyBody(*test::MakeBody(soup));
          EXPECT_NEAR(test::Volume(test::ToSoup(*stitcher.Run())), 16, 1e-12);
        }
        turnOver(first);
        turnOver(second);
      }
  }
}

/// A solid that fills a slot of another one. Some sides have points on their borders where those beside them
/// have none. Two loose triangles make sure that solids are not turned back in the end.
TEST(Stitcher, NothingTurnsWhereBordersAreDividedUnevenly) {
  // The slotted prism has 36 - 2 * 4 = 28 and the box in the slot 8, which makes the 36 expected
  // below.
  const Soup slotted = test::Prism({{0, 0}, {6, 0}, {6, 6}, {4, 6}, {4, 2}, {2, 2}, {2, 6}, {0, 6}}, 0, 1);
  const Soup both = test::Together({slotted, test::Box({2, 2, 0}, {4, 6, 1})});
  test::Random random(10);
  for (int round = 0; round < test::Cases(100); ++round) {
    Soup uneven{both.points, {}};
    for (const double x : {-9.0, 9.0}) {
      const int first = static_cast<int>(uneven.points.size());
      uneven.points.insert(uneven.points.end(), {{x, x, x}, {x, x + 1, x}, {x, x, x + 1}});
      uneven.triangles.push_back({first, first + 1, first + 2});
    }
    for (std::size_t t = 0; t < both.triangles.size(); ++t) {
      auto corners = both.triangles[t];
      for (int i = 0; i < 3; ++i) {  // the side before the first corner is the diagonal of a rectangle
        const QORMathVector side = both.points[corners[0]] - both.points[corners[1]];
        // A single nonzero part means that the side runs along an axis and may be divided. If
        // chance refuses each time, three rotations bring the corners back to their first order.
        if ((side.x != 0) + (side.y != 0) + (side.z != 0) == 1 && test::UniformInt(random, 0, 1)) break;
        std::rotate(corners.begin(), corners.begin() + 1, corners.end());
      }
      const auto [a, b, c] = corners;
      if (test::UniformInt(random, 0, 1)) {
        uneven.triangles.push_back({a, b, c});
        continue;
      }
      const int middle = static_cast<int>(uneven.points.size());
      // Each triangle decides for itself, so one may be halved at a side that its neighbour keeps
      // whole. Where both are halved, welding joins the two middles.
      uneven.points.push_back((both.points[a] + both.points[b]) * 0.5);
      uneven.triangles.insert(uneven.triangles.end(), {{a, middle, c}, {middle, b, c}});
    }
    QORPolyBodyStitcher stitcher;
    stitcher.SetStitchingTolerance(0.001);
    stitcher.AddPolyBody(*test::MakeBody(test::Welded(uneven)));
    Soup sewn = test::ToSoup(*stitcher.Run());
    std::erase_if(sewn.triangles,
                  [&](const auto& corners) { return std::abs(sewn.points[corners[0]].x) == 9; });
    EXPECT_NEAR(test::Volume(sewn), 36, 1e-9) << round;
  }
}

TEST(Stitcher, ATubeInATubeStaysASolidWhereATriangleIsTurnedOver) {
  Soup tubes;
  // One tube reaches from radius 1 to 2 and the other from 2 to 3, so they have the wall at radius
  // 2 in common.
  for (const double inside : {1.0, 2.0}) {
    const int first = static_cast<int>(tubes.points.size());
    for (const auto& [x, y] : {std::array{1, 0}, {0, 1}, {-1, 0}, {0, -1}})
      for (const auto& [radius, z] : {std::array{inside, 0.0}, {inside + 1, 0}, {inside + 1, 3}, {inside, 3}})
        tubes.points.push_back({x * radius, y * radius, z});
    for (int side = 0; side < 4; ++side)
      for (int k = 0; k < 4; ++k) {
        // a and b are neighbours on the section of the tube, and c and d the same two corners a
        // quarter turn on. The remainders close both loops.
        const int a = first + 4 * side + k, b = first + 4 * side + (k + 1) % 4;
        const int next = first + 4 * ((side + 1) % 4), c = next + k, d = next + (k + 1) % 4;
        tubes.triangles.push_back({a, c, d});
        tubes.triangles.push_back({a, d, b});
      }
  }
  for (auto& triangle : tubes.triangles) {
    std::swap(triangle[0], triangle[1]);
    for (const Soup& soup : {tubes, test::Welded(tubes)}) {
      QORPolyBodyStitcher stitcher;
      stitcher.SetStitchingTolerance(0.001);
      stitcher.AddPolyBody(*test::MakeBody(soup));
      // A square with corners at radius r has the area 2 * r * r, so the tubes have 3 * (8 - 2) =
      // 18 and 3 * (18 - 8) = 30.
      EXPECT_NEAR(test::Volume(test::ToSoup(*stitcher.Run())), 48, 1e-12)
          << (&triangle - tubes.triangles.data());
    }
    std::swap(triangle[0], triangle[1]);
  }
}

TEST(Stitcher, ShallowStepsInBordersLeaveNoFlatTriangles) {
  // Two sheets meet along the x axis. Their borders step away from it by up to half the tolerance.
  test::Random random(1);
  const auto makeSheet = [&](int side) {
    std::vector<QORMathPoint> border{{0, 0, 0}};
    // Each pass adds two points with the same x, the old y and the new one. y goes from 0 to a
    // random value and back, so after four steps the border is on the axis again.
    for (const int start : {2, 4, 6, 8}) {
      const double x = start + test::Uniform(random, 0, 1), y = border.back().y;
      border.push_back({x, y, 0});
      border.push_back({x, y == 0 ? test::Uniform(random, -0.045, 0.045) : 0, 0});
    }
    border.push_back({10, 0, 0});
    Soup sheet{border, {}};
    const int count = static_cast<int>(border.size());
    for (int i = 0; i < count; ++i) {
      // The far row has one point for each point of the border, evenly spread from x = -1 to 11,
      // so a bar of the border gets two triangles.
      sheet.points.push_back({-1 + 12.0 * i / (count - 1), 10.0 * side, 0});
      if (i == 0) continue;
      sheet.triangles.push_back({i - 1, i, count + i});
      sheet.triangles.push_back({i - 1, count + i, count + i - 1});
    }
    return side > 0 ? sheet : test::Reversed(sheet);
  };
  for (int round = 0; round < 20; ++round) {
    QORPolyBodyJoinDecimateBuilder builder;
    builder.DoStitching(true, 0.1);
    for (const int side : {1, -1}) builder.AddPolyBody(*test::MakeBody(makeSheet(side)));
    const Soup result = test::Welded(test::ToSoup(*builder.Run()));
    // One disc has 1, while two sheets left apart would have 2.
    EXPECT_EQ(test::EulerNumber(result), 1);
    // The norm is twice the area of the triangle.
    for (std::size_t t = 0; t < result.triangles.size(); ++t)
      EXPECT_GT(
          ((result.Corner(t, 1) - result.Corner(t, 0)) ^ (result.Corner(t, 2) - result.Corner(t, 0))).Norm(),
          1e-6);
  }
}

TEST(Stitcher, ExactStitchingAbsorbsWiresAndMindsNormals) {
  const Soup loose = test::Exploded(test::CubeSide(5, 2));
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  // The wire follows the grid line x = 0.5 with a point at each grid point, so its bars match
  // sides of triangles exactly, as the tolerance 0 needs.
  for (const double y : {0.0, 0.5, 1.0}) line->AppendVertex({0.5, y, 1});
  const Body plain = QORPolyBody::New();
  const auto mesh = test::MakeMesh(loose, true);
  plain->MakeFace(mesh.get());
  plain->MakeEdge(line.get());
  // Each of the 8 * 3 corners gets a different normal, so triangles disagree wherever they meet.
  for (int vertex = 1; vertex <= 24; ++vertex)
    mesh->GetVertexNormalLayer()->Set(vertex, {0.01 * vertex, 0, 1});
  for (const bool averages : {false, true}) {
    QORPolyBodyJoinDecimateBuilder builder;
    builder.DoStitching(true, 0);
    builder.DoStitchDifferentNormals(averages);
    builder.AddPolyBody(*plain);
    const Body result = builder.Run();
    // With differing normals stitched, the wire alone parts the sheet, into halves of four
    // triangles. Otherwise the normals keep all eight triangles apart.
    EXPECT_EQ(result->GetNbFaces(), averages ? 2 : 8);
    for (const QORPolyEdge* const edge : result->GetEdges()) EXPECT_EQ(edge->GetUses().size(), 2u);
  }
}

}  // namespace
