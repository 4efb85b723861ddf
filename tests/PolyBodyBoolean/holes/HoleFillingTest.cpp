/*
 * Cuts triangles out of shapes whose area, volume or radius is known and checks that the holes are
 * closed as they were. There are two ways to do it: FillHoles reads the boundaries of a body,
 * fills them into an empty mesh and links that to the body as a face, while RestoreMissingFaces
 * works on an open mesh directly and finds the holes itself. Both return S_OK even if sides stay
 * open, so the tests ask GetNbOpenSides or measure the result. The last tests cover the fairing of
 * a mesh by itself.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Holes.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyNormalComputerImpl.h"
#include "QORPolyHoleBoundary.h"
#include "QORPolyHoleFilling.h"
#include "QORTolerance.h"

namespace test {
namespace {

using Boundaries = std::vector<std::unique_ptr<QORPolyHoleBoundary>>;

// Without a list of faces all triangles go to face 0. The normals must be there before the
// boundaries are read: a body without them yields a boundary of no nodes.
zul::SharedPtr<QORPolyBody> MakeBodyWithNormals(const Soup& soup, std::vector<int> faces = {}) {
  faces.resize(soup.triangles.size());
  const auto body = MakeBody(soup, faces);
  QORPolyBodyNormalComputerImpl::ComputeVertexNormals(*body, 1.0);
  return body;
}

// Without the longest one, the outer border of an open sheet is left out and just the holes in it
// remain.
Boundaries GetBoundaries(QORPolyBody& body, bool withLongest = true) {
  Boundaries boundaries;
  QORPolyHoleBoundary::GetBoundaries(body, boundaries, withLongest);
  return boundaries;
}

/// Fills each hole into a face of its own, or all into one, and returns the patches.
Soup FillHoles(QORPolyBody& body, int nbPasses, bool together = false) {
  std::vector<Soup> patches;
  const Boundaries boundaries = GetBoundaries(body);
  for (std::size_t first = 0, end; first < boundaries.size(); first = end) {
    // If they go together, the loop runs once and one filling gets all boundaries, as a hole with
    // an island needs it. Otherwise each boundary has its own filling, mesh and face.
    end = together ? boundaries.size() : first + 1;
    QORPolyHoleFilling filling;
    filling.SetNbMaxIteSecond(nbPasses);
    for (std::size_t i = first; i < end; ++i) EXPECT_EQ(filling.AddBoundary(*boundaries[i]), S_OK);
    const auto mesh = MakeMesh({}, true);
    EXPECT_EQ(filling.Run(*mesh), S_OK);
    EXPECT_EQ(filling.GetNbOpenSides(), 0);
    // The patch has to be a face of the body before its border can be linked to the edges around
    // the hole. The check for a closed body below depends on these links.
    QORPolyFace* const face = body.MakeFace(mesh.get());
    for (std::size_t i = first; i < end; ++i) EXPECT_EQ(boundaries[i]->TopologicalLink(*face, *mesh), S_OK);
    patches.push_back(ToSoup(*mesh));
  }
  EXPECT_EQ(QORPolyBodyIsClosed::IsBodyClosed(body), S_OK);
  EXPECT_EQ(QORPolyBodyChecker::FullCheck(body), S_OK);
  return Together(patches);
}

TEST(HoleFilling, PatchesContinueABall) {
  Random random(1);
  const Soup ball = Sphere({}, 10, 24);
  for (int i = 0; i < Cases(12); ++i) {
    // The motion is used without its translation, so the ball stays centred at the origin, from
    // where the patch is measured.
    const Soup turned = Moved(ball, QORMathTransformation(RandomMotion(random).GetMatrix(), {}));
    // The radii go from 1 to 5.4 around (6, 8, 0), a point at distance 10 from the centre. For
    // radius 5 a flat lid would be 1.25 too deep, while the check below allows 0.03 + 25 / 60,
    // about 0.45.
    const double radius = 1.0 + 0.4 * (i % 12);
    const Soup open = WithHole(turned, [&](const QORMathPoint& p) {
      return p.DistanceTo({6, 8, 0}) < radius;
    });
    const auto body = MakeBodyWithNormals(open, SixFaces(open, {}));
    const Soup patch = FillHoles(*body, 15);
    EXPECT_TRUE(IsManifold(Welded(ToSoup(*body))));
    EXPECT_EQ(NbCrossings(patch), 0);
    // A flat lid would lie deeper by radius^2 / 20.
    for (const QORMathPoint& p : patch.points)
      ASSERT_NEAR(p.DistanceTo({}), 10, 0.03 + radius * radius / 60) << i;
  }
}

TEST(HoleFilling, FlatHolesStayFlat) {
  const auto isIn = [](const QORMathPoint& p, double low, double high) {
    return p.z == 0 && std::min(p.x, p.y) > low && std::max(p.x, p.y) < high;
  };
  // In turn: one triangle, one cell of the grid, a large square, three squares that touch at the
  // corners (4, 4) and (7, 7), an L, and a ring around an island of 5 x 5.
  const std::function<bool(const QORMathPoint&)> holes[] = {
      [&](const QORMathPoint& p) { return isIn(p, 2, 3) && p.x > p.y; },
      [&](const QORMathPoint& p) { return isIn(p, 2, 3); },
      [&](const QORMathPoint& p) { return isIn(p, 1, 11); },
      [&](const QORMathPoint& p) { return isIn(p, 1, 4) || isIn(p, 4, 7) || isIn(p, 7, 9); },
      [&](const QORMathPoint& p) { return isIn(p, 1, 11) && !isIn(p, 3, 12); },
      [&](const QORMathPoint& p) { return isIn(p, 2, 9) && !isIn(p, 3, 8); }};
  for (const auto& hole : holes) {
    SCOPED_TRACE(&hole - holes);
    const auto body = MakeBodyWithNormals(WithHole(GridCube(12), hole));
    // The ring has two rims. Were they filled one by one, the patch of the inner rim would cover
    // the island a second time.
    const bool hasIsland = &hole == std::end(holes) - 1;
    FillHoles(*body, 0, hasIsland);
    const Soup closed = Welded(ToSoup(*body));
    EXPECT_TRUE(IsManifold(closed));
    // The rims are fixed, so a patch that bulges or overlaps anything would raise the area above
    // 864.
    EXPECT_NEAR(Area(closed), 6 * 12 * 12, 1e-9);
  }
}

TEST(HoleFilling, AHoleOfManySidesCloses) {
  const int nbSides = 20 + Cases(1980);
  // With eight rows the first ring below the pole is at 10 cos(22.5°), about 9.239. Thus the limit
  // takes away just the fan at the pole, and the rim has one node for each side.
  const Soup open = WithHole(UVSphere({}, 10, nbSides, 8), [](const QORMathPoint& p) { return p.z > 9.24; });
  const auto body = MakeBodyWithNormals(open);
  EXPECT_EQ(QORPolyHoleBoundary(*body).GetNbNodes(), nbSides);
  FillHoles(*body, 10);
  EXPECT_TRUE(IsManifold(Welded(ToSoup(*body))));
}

TEST(HoleBoundary, FindsClosedChainsOnly) {
  Random random(2);
  // Two unit cells are missing that touch at (2, 2). The chain must not run through both of them
  // there: three boundaries are expected, the two squares of length 4 and the outer border.
  const Soup frame = WithHole(Sheet(5, 5, 5, 5, 0, random), [](const QORMathPoint& p) {
    return std::floor(p.x) == std::floor(p.y) && p.x > 1 && p.x < 3;
  });
  const auto body = MakeBodyWithNormals(frame);
  EXPECT_EQ(GetBoundaries(*body).size(), 3u);
  for (const auto& boundary : GetBoundaries(*body, false)) EXPECT_EQ(boundary->Length(), 4.0);
  // Whichever edge the search starts from, it has to come back to it.
  for (QORPolyEdge* const edge : body->GetEdges())
    EXPECT_GE(QORPolyHoleBoundary(*body, *edge).GetNbNodes(), 4);
  EXPECT_EQ(QORPolyHoleBoundary(*MakeBody(frame, std::vector<int>(frame.triangles.size()))).GetNbNodes(), 0)
      << "without normals";

  const auto halves =
      MakeBodyWithNormals({{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {0, 2, 3}}}, {0, 1});
  QORPolyEdge* border = halves->GetEdge(1);
  // The diagonal between the two faces has two uses. Edge 1 must be one of the outer edges, so
  // that deleting it leaves a chain with two ends.
  ASSERT_EQ(border->GetUses().size(), 1u);
  halves->DeleteEdge(border);
  QORPolyHoleBoundary open(*halves);
  EXPECT_EQ(open.GetNbNodes(), 0);
  EXPECT_EQ(QORPolyHoleFilling().AddBoundary(open), E_INVALIDARG);
}

TEST(HoleFilling, TellsOfAHoleThatNoRuleFitsAndRefusesUnfitMeshes) {
  for (const int nbNodes : {1, 3}) {
    QORPolyHoleBoundary point(*QORPolyBody::New(), nbNodes, false);
    QORPolyHoleFilling filling;
    filling.AddBoundary(point);
    // This mesh is made without the second argument that the other empty meshes get, and Run
    // refuses it. The filling stays usable, as the next call shows.
    EXPECT_EQ(filling.Run(*MakeMesh({})), E_FAIL);
    EXPECT_EQ(filling.Run(*MakeMesh({}, true)), S_OK);
    // Run succeeds although it closes nothing. Only the number of open sides, here all of them,
    // tells the caller.
    EXPECT_EQ(filling.GetNbOpenSides(), nbNodes);
  }
}

/// A plate of 12 x 12 x 4 with a square bore of 4 x 4 in its middle.
Soup BoredPlate() {
  Soup plate;
  // This order fixes the indices: 0 to 3 are the outer corners at the bottom, 4 to 7 those at the
  // top, 8 to 11 and 12 to 15 the same for the bore. Corner i of each group is at the same angle.
  for (const double inset : {0.0, 4.0})
    for (const double z : {0.0, 4.0})
      plate.points.insert(
          plate.points.end(),
          {{inset, inset, z}, {12 - inset, inset, z}, {12 - inset, 12 - inset, z}, {inset, 12 - inset, z}});
  const auto addSquare = [&](int a, int b, int c, int d) {
    plate.triangles.insert(plate.triangles.end(), {{a, b, c}, {a, c, d}});
  };
  for (int i = 0; i < 4; ++i) {
    const int next = (i + 1) % 4;
    // One outer side, one wall of the bore, and a quarter each of bottom and top. The winding
    // makes all normals point out of the material, so the walls face the axis of the bore; the
    // volume is right only with this.
    addSquare(i, next, 4 + next, 4 + i);
    addSquare(8 + next, 8 + i, 12 + i, 12 + next);
    addSquare(next, i, 8 + i, 8 + next);
    addSquare(4 + i, 4 + next, 12 + next, 12 + i);
  }
  return plate;
}

TEST(HoleFilling, MissingFacesComeBackWhereTheRimsTellThem) {
  struct Case {
    const char* missing;
    std::function<bool(const QORMathPoint&)> isMissing;
    bool isTold = true;
  };
  const auto isInBore = [](const QORMathPoint& p) {
    return std::max(std::abs(p.x - 6), std::abs(p.y - 6)) <= 2;
  };
  // In the last case the vertex (0, 0, 4) has lost all its triangles. No rim passes through it any
  // more, so nothing tells where the three faces met.
  const Case cases[] = {
      {"the top around the bore", [](const QORMathPoint& p) { return p.z == 4; }},
      {"top and bottom", [](const QORMathPoint& p) { return p.z == 4 || p.z == 0; }},
      {"the walls of the bore", isInBore},
      {"one of these walls", [&](const QORMathPoint& p) { return isInBore(p) && p.x == 4; }},
      {"three of them", [&](const QORMathPoint& p) { return isInBore(p) && p.x != 4; }},
      {"two sides that adjoin", [](const QORMathPoint& p) { return p.x == 0 || p.y == 0; }},
      {"a side and the top", [](const QORMathPoint& p) { return p.x == 0 || p.z == 4; }},
      {"a corner", [](const QORMathPoint& p) { return p.x == 0 || p.y == 0 || p.z == 4; }, false}};
  Random random(3);
  for (const Case& c : cases)
    for (const bool isMoved : {false, true}) {
      SCOPED_TRACE(c.missing);
      const Soup open = WithHole(BoredPlate(), c.isMissing);
      // Turning the plate and shuffling its triangles must not change the result, so it may depend
      // neither on the axes nor on the order of the input.
      const auto mesh = MakeMesh(isMoved ? Shuffled(Moved(open, RandomMotion(random)), random) : open);
      QORPolyHoleFilling filling;
      EXPECT_EQ(filling.RestoreMissingFaces(*mesh), S_OK);
      EXPECT_EQ(filling.GetNbOpenSides() == 0, c.isTold);
      if (!c.isTold) continue;
      EXPECT_TRUE(IsManifold(ToSoup(*mesh)));
      EXPECT_NEAR(Volume(ToSoup(*mesh)), 12 * 12 * 4 - 4 * 4 * 4, 1e-9);
    }
}

/// Lids over its ends would close it just as well, and fill it.
TEST(HoleFilling, ABoreComesBackWhereItEndsInABentFace) {
  Soup plate = BoredPlate();
  // It moves from (4, 4, 4) to (4, 4, 5), so the rim is no longer flat.
  plate.points[12].z += 1;  // a corner of the bore's upper rim
  const auto mesh = MakeMesh(WithHole(
      plate, [](const QORMathPoint& p) { return std::max(std::abs(p.x - 6), std::abs(p.y - 6)) <= 2; }));
  QORPolyHoleFilling filling;
  EXPECT_EQ(filling.RestoreMissingFaces(*mesh), S_OK);
  EXPECT_EQ(filling.GetNbOpenSides(), 0);
  // The volume tells walls from lids, which would add the content of the bore, more than 64.
  EXPECT_NEAR(Volume(ToSoup(*mesh)), Volume(plate), 1e-9);
}

/// A lid on a loose plate would be its other side, and a wall between the borders of two decks would lie on
/// the hull. Two opposite faces beside another body are what is left of a box. A solid gets its own face
/// back.
TEST(HoleFilling, SheetsGetWallsOnlyWhereASolidIsMissing) {
  const auto makePlate = [](double z) {
    return Soup{{{0, 0, z}, {10, 0, z}, {10, 10, z}, {0, 10, z}}, {{0, 1, 2}, {0, 2, 3}}};
  };
  const Soup triangle{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}}, cube = Box({20, 0, 0}, {24, 4, 4});
  const Soup open = WithHole(BoredPlate(), [](const QORMathPoint& p) { return p.x == 4; });
  // In turn: a lone triangle stays open, a plate stays open beside a bored plate that gets its
  // wall back, and beside a cube, two decks in a hull keep their 8 sides, and two plates that face
  // away from each other become a box again. The decks face like those plates, and only the hull
  // around them makes the difference.
  const std::pair<Soup, int> cases[] = {
      {triangle, 3},
      {Together({open, makePlate(9)}), 4},
      {Together({cube, makePlate(9)}), 4},
      {Together({Box({0, 0, 0}, {10, 10, 5}), Reversed(makePlate(2)), makePlate(3)}), 8},
      {Together({Reversed(makePlate(0)), makePlate(5), cube}), 0}};
  for (const auto& [soup, nbOpenSides] : cases)
    for (int turn = 0; turn < 20; ++turn) {
      // The first turn leaves the shapes along the axes, the others tilt them by up to 1.9
      // radians, so that rounding comes into play.
      const QORMathTransformation placement(0.1 * turn, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
      const auto mesh = MakeMesh(Moved(soup, placement));
      QORPolyHoleFilling filling;
      EXPECT_EQ(filling.RestoreMissingFaces(*mesh), S_OK);
      EXPECT_EQ(filling.GetNbOpenSides(), nbOpenSides) << turn;
    }
}

TEST(HoleFilling, MissingFacesComeBackWhollyOrNotAtAll) {
  const Soup open = WithHole(BoredPlate(), [](const QORMathPoint& p) { return p.z == 4 || p.x == 0; });
  // The refusal comes later with each n, until a run gets through. Every run before that must end
  // with E_ABORT and as many triangles as it began with, wherever it was stopped.
  for (int n = 1;; ++n) {
    const auto mesh = MakeMesh(open);
    RefusingProgress progress(n);
    QORPolyHoleFilling filling;
    filling.SetProgressCallback(progress);
    const HRESULT result = filling.RestoreMissingFaces(*mesh);
    if (result == S_OK) break;
    ASSERT_EQ(result, E_ABORT);
    EXPECT_EQ(ToSoup(*mesh).triangles.size(), open.triangles.size());
  }
}

/// A round surface through rings of these radii and heights, closed by a fan at its foot.
Soup Round(const std::vector<QORMathPoint2D>& rings, int nbSides = 24) {
  Soup soup;
  for (const auto& [radius, height] : rings)
    for (const QORMathPoint2D& p : RegularPolygon(nbSides, radius))
      soup.points.emplace_back(p.x, p.y, height);
  // The fan closes the first ring and faces down. The last ring stays open: it is the hole that
  // the tests want closed, unless they add a lid.
  for (int i = 2; i < nbSides; ++i) soup.triangles.push_back({0, i, i - 1});
  for (int low = 0; low + nbSides < std::ssize(soup.points); low += nbSides)
    for (int i = 0; i < nbSides; ++i) {
      const int a = low + i, b = low + (i + 1) % nbSides;
      soup.triangles.insert(soup.triangles.end(), {{a, b, b + nbSides}, {a, b + nbSides, a + nbSides}});
    }
  return soup;
}

/// Where a can or a cone lacks its flat end, a dome would be wrong, however the edge is rounded. So it would
/// on a casting with an uneven side, where hardly a vertex lies at a flat face, as in a scan.
TEST(HoleFilling, AFlatEndGetsNoDome) {
  Soup casting = Round({{20, 0}, {18, 6}, {12, 12}});
  // The heights of the middle ring become 6, 7 and 8 in turn.
  for (int i = 24; i < 48; ++i) casting.points[i].z += i % 3;
  std::vector<Soup> open{casting};
  for (const int nbRows : {1, 2, 5, 16}) {
    std::vector<QORMathPoint2D> can{{20, 0}}, cone{{20, 0}};
    for (int row = 0; row <= nbRows; ++row) {
      // The edge of the can is a quarter circle of radius 3 from (20, 27) to (17, 30), so with one
      // row it is a mere chamfer and with 16 it runs almost level into the missing end. The cone
      // has the same slope for any number of rows.
      const double angle = QORPI / 2 * row / nbRows, share = static_cast<double>(row) / nbRows;
      can.push_back({17 + 3 * std::cos(angle), 27 + 3 * std::sin(angle)});
      cone.push_back({20 - 8 * share, 1 + 8 * share});
    }
    open.push_back(Round(can));
    open.push_back(Round(cone));
  }
  for (const Soup& soup : open) {
    SCOPED_TRACE(&soup - open.data());
    const auto mesh = MakeMesh(soup);
    const int nbVertices = mesh->GetNbVertices();
    QORPolyHoleFilling filling;
    EXPECT_EQ(filling.RestoreMissingFaces(*mesh), S_OK);
    EXPECT_EQ(filling.GetNbOpenSides(), 0);
    // A flat end needs just the vertices of the rim, whereas a dome would add some.
    EXPECT_EQ(mesh->GetNbVertices(), nbVertices);
  }
}

/// A tunnel from one of these facets to the other would close the surface, too.
TEST(HoleFilling, FacetsOnBothSidesComeBack) {
  const Soup ball = UVSphere({}, 10, 60, 30);
  // Its neck stands between two flanges, and its top is missing.
  const Soup spool = Round({{20, -2}, {20, 0}, {10, 0}, {10, 1}, {20, 1}, {20, 3}}, 60);
  // The area of a regular polygon with 60 sides and radius 10. Each flange has twice the radius,
  // so four times the area, and height 2, which makes 8 + 1 + 8 = 17 times the neck of height 1.
  const double areaOfNeck = 30 * 100 * std::sin(QORPI / 30);
  const std::pair<Soup, double> cases[] = {{ball, Volume(ball)}, {spool, 17 * areaOfNeck}};
  for (const auto& [soup, volume] : cases) {
    // Nothing is asked of x, so a facet of two triangles goes on either side, at positive and at
    // negative x. These are the four that are counted below.
    const auto mesh = MakeMesh(WithHole(
        soup, [](const QORMathPoint& p) { return std::min(p.y, p.z) > 0 && std::max(p.y, p.z) < 1; }));
    ASSERT_EQ(mesh->GetNbTriangles() + 4, std::ssize(soup.triangles));
    EXPECT_EQ(QORPolyHoleFilling().RestoreMissingFaces(*mesh), S_OK);
    EXPECT_TRUE(IsManifold(ToSoup(*mesh)));
    EXPECT_NEAR(Volume(ToSoup(*mesh)), volume, 1e-9);
  }
}

/// A flat lid would leave out all of the cap.
TEST(HoleFilling, ABallGetsItsTopBack) {
  const double height = std::cos(QORPI / 5);  // four of twenty rows
  const Soup ball = UVSphere({0, 0, 0}, 1, 20, 20);
  const auto mesh = MakeMesh(WithHole(ball, [&](const QORMathPoint& p) { return p.z > height; }));
  EXPECT_EQ(QORPolyHoleFilling().RestoreMissingFaces(*mesh), S_OK);
  EXPECT_TRUE(IsManifold(ToSoup(*mesh)));
  // The volume of a cap of height h = 1 - height on a unit ball, pi h^2 (3 - h) / 3, is about
  // 0.107. A quarter of it may be missing, so a flat lid fails.
  const double cap = QORPI * (1 - height) * (1 - height) * (2 + height) / 3;
  EXPECT_NEAR(Volume(ToSoup(*mesh)), Volume(ball), cap / 4);
}

/// A wheel that lacks half of its tread gets it back from edge to edge.
TEST(HoleFilling, HalfATreadComesBack) {
  Soup wheel = Round({{20, 0}, {20, 10}});
  // Round leaves the upper ring open, which starts at vertex 24. This fan closes it, wound the
  // other way than the one at the foot, so that it faces up.
  for (int i = 2; i < 24; ++i) wheel.triangles.push_back({24, 24 + i - 1, 24 + i});
  const auto mesh =
      MakeMesh(WithHole(wheel, [](const QORMathPoint& p) { return p.x > 0 && p.z > 0 && p.z < 10; }));
  EXPECT_EQ(QORPolyHoleFilling().RestoreMissingFaces(*mesh), S_OK);
  EXPECT_TRUE(IsManifold(ToSoup(*mesh)));
  EXPECT_NEAR(Volume(ToSoup(*mesh)), Volume(wheel), 1e-9);
}

TEST(HoleFilling, StopsWheneverItIsAsked) {
  struct Steps : QORPolyHoleFilling::Observer {
    void BeginHoleFilling(QORIPolyMesh&) override { events += 'H'; }
    void EndHoleFilling() override { events += 'h'; }
    void BeginMeshOptimizer(QORIPolyMesh&) override { events += 'O'; }
    void EndMeshOptimizer() override { events += 'o'; }
    // Steps in a row leave a single dot, so the record does not depend on how many there are. It
    // looks at the last event, so a stage must have begun before the first step.
    void ReactToStep() override { events += events.back() == '.' ? "" : "."; }
    std::string events;
  };
  const auto body =
      MakeBodyWithNormals(WithHole(Sphere({}, 10, 8), [](const QORMathPoint& p) { return p.z > 8; }));
  for (int n = 1;; ++n) {
    QORPolyHoleBoundary boundary(*body);
    RefusingProgress progress(n);
    Steps steps;
    QORPolyHoleFilling filling;
    filling.AddBoundary(boundary);
    filling.SetNbMaxIteFirst(2);
    filling.SetNbMaxIteSecond(2);
    filling.SetProgressCallback(progress);
    filling.SetObserver(&steps);
    const auto mesh = MakeMesh({}, true);
    // A copy does the work, so it must carry over the boundary, the limits, the callback and the
    // observer.
    const HRESULT result = QORPolyHoleFilling(filling).Run(*mesh);
    // The answer to the last report is not asked for.
    ASSERT_EQ(result, progress.left >= 0 ? S_OK : E_ABORT);
    // After an abort, too, the mesh must accept changes.
    ASSERT_EQ(mesh->RemoveVertex(1), S_OK);
    if (result != S_OK) continue;
    EXPECT_EQ(steps.events, "H.hO.o");
    break;
  }
}

TEST(HoleFilling, WithoutBoundariesItOnlyFairsTheMesh) {
  const auto mesh = MakeMesh({{{1, 0, 3}, {2, 2, 0}, {-2, 2, 0}, {-2, -2, 0}, {2, -2, 0}},
                              {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 1}}});
  QORPolyHoleFilling filling;
  // One pass is enough: the border stays where it is, and the mean of the four corners does not
  // depend on where the top was.
  filling.SetNbMaxIteFirst(1);
  EXPECT_EQ(filling.Run(*mesh), S_OK);
  EXPECT_EQ(mesh->GetNbTriangles(), 4);
  QORMathPoint top;
  mesh->GetVertexPosition(1, top);
  EXPECT_EQ(top, QORMathPoint(0, 0, 0)) << "the mean of its neighbours";
}

TEST(MeshOptimizer, MovesTheInnerVertexByItsWeights) {
  const Soup fan{{{0.5, 0, 0}, {2, 0, 0}, {0, 2, 0}, {-2, 0, 0}, {0, -2, 0}},
                 {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 1}}};
  // The optimizer is taken by value, so the limit set here does not reach the caller's.
  const auto run = [](const Soup& soup, QORPolyMeshOptimizer optimizer) {
    const auto mesh = MakeMesh(soup);
    optimizer.SetNbMaxIteFirst(1);
    EXPECT_EQ(optimizer.Run(*mesh), S_OK);
    QORMathPoint inner, border;
    // Vertices of a mesh count from 1, so this is point 0 of the soup.
    mesh->GetVertexPosition(1, inner);
    mesh->GetVertexPosition(2, border);
    EXPECT_EQ(border, soup.points[1]);
    return inner;
  };
  QORPolyMeshOptimizer optimizer;
  EXPECT_EQ(run(fan, optimizer), QORMathPoint(0, 0, 0));
  optimizer.SetLaplacianType(QORPolyMeshOptimizer::InverseDistance);
  // The neighbours are 1.5, 2.5 and twice sqrt(4.25) away, and only the first two have an x other
  // than 0. The weighted mean is about 0.533 / 2.037 = 0.262.
  EXPECT_NEAR(run(fan, optimizer).x, (2 / 1.5 - 2 / 2.5) / (1 / 1.5 + 1 / 2.5 + 2 / std::sqrt(4.25)), 1e-15);
  Soup pinched = fan;
  // The inner vertex now coincides with a neighbour, and the inverse of their distance would be
  // infinite.
  pinched.points[0] = pinched.points[1];
  EXPECT_TRUE(run(pinched, optimizer).IsFinite());
  optimizer.SetLaplacianType(QORPolyMeshOptimizer::Cotangent);
  optimizer.SetTolerance(QORGetDefaultTolerance());
  EXPECT_EQ(run(fan, optimizer), fan.points[0]) << "cotangents keep a flat surface as it is";
  // It is handed over by its address, so it has to outlive the run. As the cotangents do not move
  // the flat fan, the height reached comes from this gradient alone.
  const QORPolyMeshOptimizer::Gradient up = [](const QORMathPoint&) { return QORMathVector(0, 0, 1); };
  optimizer.AddGrad(&up);
  EXPECT_EQ(run(fan, optimizer).z, 0.9);
}

}  // namespace
}  // namespace test
