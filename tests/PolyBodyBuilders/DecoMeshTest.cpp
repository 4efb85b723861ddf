/*
 * Checks the mesh that carries faces, bars, normals and texture coordinates, the cleaning steps
 * that run on it, its conversion into a body and the grid that finds near vertices and bars. Most
 * tests start from the same square of two triangles, apply one step and compare the faces and bars
 * that are left, in the order of their numbers. Vertices, triangles and bars are numbered from 1,
 * and 0 stands for none. The conversion tests go on to follow these numbers into the cells of the
 * body.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "Bodies.h"
#include "Decorated.h"
#include "QORPolyBarsSpatialPartitionOper.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyBodyFromDecoMeshBarsBuilder.h"
#include "QORPolyDecoMeshBarsUtils.h"
#include "QORPolyLine.h"

namespace {

using Common = QORPolyBodyBuilderCommun;
using Converter = QORPolyBodyFromDecoMeshBarsBuilder;

// Vertex 2 and bar (1, 2) lie on face 4 alone. Vertex 1 and the diagonal lie between the faces 4
// and 7, and since no single face can be named there, the answer is 0.
TEST(DecoMesh, FacesAroundVerticesAndBars) {
  const auto square = Square(4, 7);
  AddBars(*square, {{1, 2}, {1, 3}, {2, 4}});
  EXPECT_EQ(square->GetVertexFace(2), 4);
  EXPECT_EQ(square->GetVertexFace(1), 0);
  EXPECT_EQ(square->GetNbVertexFaces(1), 2);
  EXPECT_EQ(square->GetBarFace(1), 4);
  EXPECT_EQ(square->GetBarFace(2), 0);
  EXPECT_EQ(square->GetBarFace(3), 0);  // no triangle there
  EXPECT_EQ(Common(square.get()).IdentifyPolyVertices(), 0);
  EXPECT_EQ(square->GetVertexType(3), 3);
  EXPECT_EQ(square->GetVertexType(4), 0);

  int first, second;
  QORPolyDecoMeshBarsUtils::GetNeighborVertices(2, *square->GetPolyBars(), first, second);
  EXPECT_EQ(std::pair(first, second), std::pair(1, 4));
  AddBars(*square, {{4, 2}});
  // Bars 3 and 4 run both ways between 2 and 4. The second one leads to no new neighbour, so 0 is
  // returned in its place.
  QORPolyDecoMeshBarsUtils::GetNeighborBars(4, *square->GetPolyBars(), first, second);
  EXPECT_EQ(std::pair(first, second), std::pair(3, 0));  // both lead to 2
}

// Whatever a vertex carries has to follow when a bar is split or vertices are merged.
TEST(DecoMesh, EditsKeepTheDecorations) {
  const auto square = Square(4, 7);
  square->GetNormalLayer()->Set(1, {4, 0, 0});
  square->GetNormalLayer()->Set(3, {0, 4, 0});
  int middle;
  // The new vertex lies a quarter of the way from 1 to 3. Its normal is 0.75 * (4, 0, 0) + 0.25 *
  // (0, 4, 0) = (3, 1, 0), mixed but not normalised, and each of the two triangles becomes two of
  // the same face.
  ASSERT_EQ(square->SplitBar(1, 3, 0.25, middle), 0);
  QORMathPoint position;
  QORMathVector normal;
  square->GetPolyMesh()->GetVertexPosition(middle, position);
  square->GetNormalLayer()->Get(middle, normal);
  EXPECT_EQ(position, QORMathPoint(0.25, 0.25, 0));
  EXPECT_EQ(normal, QORMathVector(3, 1, 0));
  EXPECT_EQ(FacesOf(*square), (std::vector{4, 4, 7, 7}));

  // One by one or all at once, the outcome is the same.
  AddBars(*square, {{1, middle}, {middle, 3}});
  square->SetVertexType(middle, 3);
  square->SetVertexNormal(middle, {0, 0, 5}, 7);
  // The copy is taken while both meshes still have the extra vertex, so that the two ways of
  // merging start from the same state.
  QORPolyDecoMeshBars copy;
  ASSERT_EQ(copy.InitAsCopyOf(*square), 0);
  // Entry v of the list names the vertex that v becomes, and entry 0 is unused. A target has to
  // map to itself: here 1 goes to 2 while 2 goes to 3, so the call is refused and the copy stays
  // usable.
  EXPECT_EQ(copy.MergeVertices(std::vector{0, 2, 3, 3, 4, 5}), E_INVALIDARG);  // 2 does not stay
  // Only 5, the middle, goes to 1, just as in the single merge below.
  EXPECT_EQ(copy.MergeVertices(std::vector{0, 1, 2, 3, 4, 1}), 0);
  EXPECT_EQ(square->MergeVertices(1, middle), 0);
  for (const QORPolyDecoMeshBars* const merged : {square.get(), &copy}) {
    EXPECT_FALSE(merged->GetPolyMesh()->IsVertex(middle));
    EXPECT_EQ(FacesOf(*merged), (std::vector{4, 7}));
    // Bar (1, 5) shrinks to nothing and (5, 3) becomes (1, 3). Vertex type and face normal of the
    // vertex that goes pass on to vertex 1.
    EXPECT_EQ(BarsOf(*merged), (Ends{{1, 3}}));
    EXPECT_EQ(merged->GetVertexType(1), 3);
    EXPECT_EQ(merged->GetNNormalsLayer()->Get(1, 7), QORMathVector(0, 0, 5));
  }
}

TEST(DecoMesh, SplitsBothSidesOfASeam) {
  QORPolyDecoMeshBars
      decorated;  // the square, with its diagonal from 1 to 3 and, on the other side, from 4 to 5
  AddFace(decorated,
          {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 0, 0}, {1, 1, 0}, {0, 1, 0}}, {{0, 1, 2}, {3, 4, 5}}}, 7);
  // Each vertex gets its own number as texture coordinate, so that a value tells later which side
  // of the seam it came from.
  for (int vertex = 1; vertex <= 6; ++vertex) decorated.SetVertexUV(vertex, {1.0 * vertex, 0}, 7);
  // 4 joins 1 and 5 joins 3. The positions become one, but the upper triangle has to keep the
  // values 4 and 5 there.
  ASSERT_EQ(decorated.MergeVertices(std::vector{0, 1, 2, 3, 1, 3, 6}), 0);
  int middle, corners[3];
  ASSERT_EQ(decorated.SplitBar(1, 3, 0.25, middle), 0);
  for (const int triangle : QORIPolyMeshTriangleIterator(decorated.GetPolyMesh())) {
    decorated.GetPolyMesh()->GetTriangle(triangle, corners);
    // Vertex 2 belongs to the lower triangle only, and both halves of that triangle keep it after
    // the split.
    const bool isLower = std::ranges::find(corners, 2) != corners + 3;
    for (const int vertex : corners) {
      // The middle is interpolated on each side by itself: 1 + 0.25 * (3 - 1) = 1.5 below and 4 +
      // 0.25 * (5 - 4) = 4.25 above.
      const double expected = vertex == middle ? (isLower ? 1.5 : 4.25)
                              : isLower        ? vertex
                              : vertex == 1    ? 4
                              : vertex == 3    ? 5
                                               : 6;
      EXPECT_EQ(decorated.GetNUVsLayer()->Get(decorated.GetVertexOfSide(vertex, triangle), 7).x, expected);
    }
  }
}

/// So many that the tip of a textured cone must not compare all of them with each other.
TEST(DecoMesh, VeryManySidesMeetAtOneVertex) {
  // All triangles have their first corner at the same place, and neighbours in pairs share a
  // texture coordinate, which leaves 50000 different sides at the merged vertex. Comparing each
  // with each would take more than a billion steps.
  constexpr int Count = 100000;
  test::Soup fan;
  for (int i = 0; i < Count; ++i) {
    fan.points.insert(fan.points.end(), {{0, 0, 1}, {1.0 * i, 1, 0}, {i + 1.0, 1, 0}});
    fan.triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
  }
  QORPolyDecoMeshBars decorated;
  AddFace(decorated, fan, 7);
  // Starts as the identity, in which every vertex stays. Then each tip, 3 * i + 1, is sent to
  // vertex 1.
  std::vector<int> kept(3 * Count + 1);
  std::iota(kept.begin(), kept.end(), 0);
  for (int i = 0; i < Count; ++i) {
    const int tip = 3 * i + 1;
    decorated.SetVertexUV(tip, {std::floor(i / 2.0), 0}, 7);  // two triangles on each side
    kept[tip] = 1;
  }
  ASSERT_EQ(decorated.MergeVertices(kept), 0);
  // Triangle i + 1 must still find the value its own tip had: i = 4 and i = 5 both give 2.
  for (int i = 0; i < Count; ++i)
    ASSERT_EQ(decorated.GetNUVsLayer()->Get(decorated.GetVertexOfSide(1, i + 1), 7).x, i / 2);
}

// After Clear the mesh has its single reference back and can be edited by itself. The emptied
// object then refuses work with E_FAIL or an empty result.
TEST(DecoMesh, LetsGoOfTheCallersMesh) {
  const auto mesh = test::MakeMesh(test::Box({0, 0, 0}, {1, 1, 1}));
  QORPolyDecoMeshBars decorated;
  EXPECT_EQ(decorated.Init(nullptr), E_FAIL);
  ASSERT_EQ(decorated.Init(mesh.get()), 0);
  EXPECT_EQ(decorated.GetNormalLayer(), nullptr);
  decorated.Clear();
  EXPECT_EQ(mesh->GetRefCount(), 1u);
  int corners[3], number;
  mesh->GetTriangle(1, corners);
  EXPECT_EQ(mesh->SplitBar(corners[0], corners[1], number), 0);  // nobody listens any more
  EXPECT_EQ(decorated.AddVertex({}, number), E_FAIL);
  EXPECT_EQ(Common(&decorated).FlagConnectedFaces(), E_FAIL);
  EXPECT_EQ(Common(nullptr).RemoveFullBars(), E_FAIL);
  EXPECT_FALSE(Converter::Convert(decorated, true, true));
}

// Four copies of one triangle, the first on face 1 and the others on face 2, give the vertices 1
// to 12.
TEST(Common, IdenticalVerticesAndTriangles) {
  const test::Soup triangle{{{0, 0, 0}, {1, 0, 0}, {0, 1, 2048}}, {{0, 1, 2}}};
  QORPolyDecoMeshBars decorated;
  for (const int face : {1, 2, 2, 2}) AddFace(decorated, triangle, face);
  decorated.GetNormalLayer()->Set(10, {0, 0, 1});
  decorated.SetVertexType(8, 2);
  Common common(&decorated);
  const QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  // By default vertices are joined only where their decorations allow it. Face 1 keeps 1 to 3,
  // face 2 keeps 4 to 6, and vertex 10 stays because of its normal, which makes 7. Vertex 8 goes
  // into 5 and hands over its type.
  ASSERT_EQ(common.MergeIdenticalVertices(), 0);
  EXPECT_EQ(mesh.GetNbVertices(), 7);  // three for each face, and the one with a normal
  EXPECT_EQ(decorated.GetVertexType(5), 2);
  // With all three conditions off only the position counts, and the three corners remain.
  ASSERT_EQ(common.MergeIdenticalVertices(false, false, false), 0);
  EXPECT_EQ(mesh.GetNbVertices(), 3);

  int turned;
  // The corners are the same as those of the first triangle but start at another one. This
  // triangle stays beside that of face 1, while the three doubles of face 2 go.
  decorated.AddTriangle(2, 3, 1, turned, 9);
  ASSERT_EQ(common.MergeIdenticalTriangles(), 0);
  EXPECT_EQ(FacesOf(decorated), (std::vector{1, 9}));
  float tolerance = 0;
  EXPECT_EQ(common.ComputeToleranceUsingBoundingBox(0, tolerance), E_FAIL);
  // The longest side of the box is 2048, and 2048 / 1024 = 2. A divisor of 0 is refused.
  EXPECT_EQ(common.ComputeToleranceUsingBoundingBox(1024, tolerance), 0);
  EXPECT_EQ(tolerance, 2);
}

TEST(Common, WiresCutFaces) {
  const auto square = Square(5, 5);
  const auto wire = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  // The first point is near no vertex and gives no bar. The second is off vertex 3 by only 1e-9
  // and is taken for it, and the third is vertex 1.
  for (const QORMathPoint& p : {QORMathPoint(7, 7, 7), QORMathPoint(1, 1 + 1e-9, 0), QORMathPoint(0, 0, 0)})
    wire->AppendVertex(p);
  square->GetWires().Append(wire);
  Common common(square.get());
  ASSERT_EQ(common.AttachWires(), 0);
  EXPECT_TRUE(square->GetWires().IsEmpty());
  // The one segment that is left becomes two bars, one in each direction, and the wire is used up.
  EXPECT_EQ(BarsOf(*square), (Ends{{3, 1}, {1, 3}}));

  QORMapOfIntToInt previous;
  // The bars along the diagonal cut face 5 in two. Both parts get new numbers, and the map leads
  // from each of them back to 5.
  ASSERT_EQ(common.FlagConnectedFaces(&previous), 0);
  EXPECT_EQ(FacesOf(*square), (std::vector{6, 7}));
  EXPECT_EQ(*previous.Find(6), 5);
  EXPECT_EQ(*previous.Find(7), 5);
}

// Runs each step on a fresh mesh, so that no case sees what another one left behind.
TEST(Common, MakesAndRemovesBars) {
  struct Case {
    HRESULT (*step)(Common&);
    Ends before, after;
  };
  // The square of the faces 1 and 2, with a further triangle of face 1 on (1, 2) and two of face 3 on (3, 4).
  const Ends all{{1, 2}, {1, 3}, {3, 4}, {2, 3}, {2, 4}};
  // In the full list, (1, 2) has face 1 on both sides, (1, 3) separates two faces, (3, 4) has
  // three triangles, two of them of face 3, (2, 3) has one triangle and (2, 4) has none. Each
  // removal takes another kind out: full bars are (1, 2) and (3, 4), hole bars (2, 3),
  // non-manifold ones (3, 4) and loose ones (2, 4).
  const Case cases[] = {
      {[](Common& c) { return c.RemoveFullBars(); }, all, {{1, 3}, {2, 3}, {2, 4}}},
      {[](Common& c) { return c.RemoveFullBars(true); }, all, all},
      {[](Common& c) { return c.RemoveHoleBars(); }, all, {{1, 2}, {1, 3}, {3, 4}, {2, 4}}},
      {[](Common& c) { return c.RemoveNonManiolfdBars(); }, all, {{1, 2}, {1, 3}, {2, 3}, {2, 4}}},
      {[](Common& c) { return c.RemoveLooseBars(); }, all, {{1, 2}, {1, 3}, {3, 4}, {2, 3}}},
      {[](Common& c) { return c.RemoveRedondantBars(); }, {{2, 1}, {1, 2}, {2, 1}}, {{2, 1}}},
      {[](Common& c) { return c.OrientAllBars(); }, {{2, 3}, {4, 3}, {2, 1}}, {{2, 3}, {3, 4}, {1, 2}}},
      {[](Common& c) { return c.FillPolyBarsFromTriangleSupport(); }, {}, {{3, 1}, {1, 3}}},
      {[](Common& c) { return c.FillPolyBarsFromEdgeVertices(); },
       {{3, 2}},
       {{3, 2}, {4, 1}, {1, 5}, {5, 2}, {3, 6}, {6, 4}, {4, 7}, {7, 3}}},
      {[](Common& c) { return c.FillPolyBarsFromFaceBorders(); },
       {},
       {{2, 3}, {3, 1}, {3, 4}, {4, 1}, {1, 5}, {5, 2}, {3, 6}, {6, 4}, {4, 7}, {7, 3}}}};
  for (const Case& one : cases) {
    const auto square = Square(1, 2);
    // Adds the points 5 to 7 without a triangle; they are the outer corners of the three triangles
    // that follow.
    AddFace(*square, {{{0, -1, 0}, {0, 2, 0}, {0, 1, 1}}, {}}, 0);
    int triangle;
    square->AddTriangle(2, 1, 5, triangle, 1);
    square->AddTriangle(4, 3, 6, triangle, 3);
    square->AddTriangle(3, 4, 7, triangle, 3);
    AddBars(*square, one.before);
    Common common(square.get());
    EXPECT_EQ(one.step(common), 0);
    EXPECT_EQ(BarsOf(*square), one.after) << "case " << &one - cases;
  }
}

TEST(Convert, FacesEdgesAndFreeEdges) {
  // Triangles of face 0 belong to no face, so the body has none.
  EXPECT_EQ(Converter::Convert(*Square(0, 0), true, true)->GetNbFaces(), 0);

  const auto square = Square(3, 9);
  square->SetVertexNormal(1, {0, 0, 1}, 9);
  AddBars(*square, {{3, 1}}, 5);
  // AddFace returns the number of its single point, 5, so this bar leads from the square to a
  // point that no triangle uses. It makes a free edge, which brings one more edge and one more
  // vertex when these are asked for.
  AddBars(*square, {{3, AddFace(*square, {{{2, 2, 2}}, {}}, 0)}}, 6);
  for (const bool withFree : {false, true}) {
    QORMapOfPtrToInt origins;
    const auto body = Converter::Convert(*square, true, withFree, &origins);
    ASSERT_EQ(body->GetNbFaces(), 2);
    ASSERT_EQ(body->GetNbEdges(), 1 + withFree);
    EXPECT_EQ(body->GetNbVertices(), 2 + withFree);
    EXPECT_EQ(*origins.Find(body->GetFace(2)), 9);
    // Only face 9 was given a normal, so only its mesh carries a layer for them.
    EXPECT_FALSE(body->GetFace(1)->GetMesh()->GetVertexNormalLayer());
    EXPECT_TRUE(body->GetFace(2)->GetMesh()->GetVertexNormalLayer());
    const QORPolyEdge& edge = *body->GetEdge(1);
    EXPECT_EQ(*origins.Find(&edge), 5);
    // The edge on the diagonal is used by both faces. It starts at (1, 1, 0) because its bar was
    // added from 3 to 1.
    EXPECT_EQ(edge.GetUses().size(), 2u);
    QORMathPoint start;
    edge.GetStartVertex()->GetPointUses()[0].point->GetPosition(start);
    EXPECT_EQ(start, QORMathPoint(1, 1, 0));
  }
  // Without edges there are no free ones either, even if they are asked for.
  EXPECT_EQ(Converter::Convert(*square, false, true)->GetNbEdges(), 0);

  // Triangles of no face do not cut the edge that ends at them.
  const auto bordered = Square(5, 5);
  int below, triangle;
  bordered->AddVertex({2, -1, 0}, below);
  bordered->AddTriangle(2, 1, below, triangle, 0);
  bordered->AddTriangle(3, 2, below, triangle, 0);
  AddBars(*bordered, {{1, 2}, {2, 3}});
  // Both bars border face 5 and meet at vertex 2, so they become a single edge.
  EXPECT_EQ(Converter::Convert(*bordered, true, true)->GetNbEdges(), 1);
}

// Against all pairs, on the exact box of the points, which may be flat.
TEST(SpatialPartition, FindsWhatIsNear) {
  test::Random random(1);
  // In odd rounds all points have z = 3 and the box has no thickness. The y values are quarters,
  // so many points lie exactly on its sides.
  for (int round = 0; round < test::Cases(100); ++round) {
    test::Soup cloud;
    QORMathBox box;
    QORPolyBars bars;
    for (int i = 1, bar; i <= 40; ++i) {
      cloud.points.push_back({test::Uniform(random, 0, 1), test::UniformInt(random, 0, 4) / 4.0,
                              round % 2 ? 3 : test::Uniform(random, 0, 1)});
      box.AddInside(cloud.points.back());
      // Bar i - 1 joins the points i - 1 and i, which makes 39 bars for 40 points.
      if (i > 1) bars.AddBar(i - 1, i, bar);
    }
    const auto mesh = test::MakeMesh(cloud);
    QORPolyBarsSpatialPartitionOper grid(64, 1 + round % 9, 1 + round);
    grid.SetBox(box);
    ASSERT_EQ(grid.AddVerticesAndBars(mesh.get(), &bars), 0);
    // The last vertex and the last bar leave the grid but stay in the mesh, so finding either of
    // them later means that the grid kept an entry.
    EXPECT_EQ(grid.RemoveVertex(40), 0);
    EXPECT_EQ(grid.RemoveBar(39), 0);

    // From 0.01 to about 3.2, which is more than the diagonal of the unit cube: the search ranges
    // from almost nothing to everything.
    const double radius = std::pow(10, test::Uniform(random, -2, 0.5));
    for (int vertex = 1; vertex <= 40; ++vertex) {
      const QORMathPoint p = cloud.points[vertex - 1], beside = p + QORMathVector(0.02, 0.01, 0.01);
      QORRawCollint near, passing;
      grid.GetVertices(vertex, radius, near);
      grid.GetBars(vertex, radius, passing);
      EXPECT_FALSE(near.Locate(40) || passing.Locate(39));
      int closest = 0, found;
      for (int i = 1; i < 40; ++i) {
        const QORMathPoint a = cloud.points[i - 1], b = cloud.points[i];
        // The vertex itself does not count as its own neighbour, and a distance equal to the
        // radius is still near.
        EXPECT_EQ(near.Locate(i) > 0, i != vertex && a.DistanceTo(p) <= radius);
        // Until a first point is found the bound is the radius, and from then on the best distance
        // so far. If nothing is near, 0 remains, which the grid has to return as well.
        if (a.DistanceTo(beside) <= (closest ? cloud.points[closest - 1].DistanceTo(beside) : radius))
          closest = i;
        const double t = (p - a) * (b - a) / (b - a).SquareNorm();
        const bool isLineNear = p.DistanceTo(a + (b - a) * t) <= radius;
        // The foot of the perpendicular lies at t along the bar, from 0 to 1 within it. If the
        // line is near but the foot lies beyond an end, the distance to the line does not settle
        // whether the bar is near, so that case is not judged.
        if (i < 39 && (!isLineNear || (t >= 0 && t <= 1))) {
          EXPECT_EQ(passing.Locate(i) > 0, isLineNear);
        }
      }
      grid.GetClosestVertexToPosition(beside, radius, found);
      EXPECT_EQ(found, closest);
    }
    int outside;
    // x = 2 is outside the box the grid was set up for, so the vertex is refused. A position that
    // is not a number raises no error and finds nothing.
    mesh->AddVertex({2, 0, 0}, outside);
    EXPECT_EQ(grid.AddVertex(outside), E_FAIL);
    EXPECT_EQ(grid.GetClosestVertexToPosition({NAN, 0, 0}, 1, outside), 0);
    EXPECT_EQ(outside, 0);
  }
}

}  // namespace
