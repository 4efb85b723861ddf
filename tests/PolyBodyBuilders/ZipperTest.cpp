/*
 * Closes open borders in a decorated mesh and checks that vertices, bars and normals come out
 * right. The work goes in steps: bars are filled in from the vertices, vertices are gathered into
 * nodes and bars into links, and Close then sews along them and empties the nodes. The tests use
 * either a box that was opened first or two fans on both sides of a straight seam, where the
 * outcome can be counted by hand.
 */
#include <gtest/gtest.h>

#include "Bodies.h"
#include "Decorated.h"
#include "Measures.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyDecoMeshBarsUnZipper.h"
#include "QORPolyDecoMeshBarsZipper.h"
#include "QORPolyDiscontinuitySegmentation.h"

namespace {

using test::Soup;

// The other three members hold the address of `decorated`, so it has to be declared first. A copy
// would still point into the original, hence the functions take a reference.
struct Zipping {
  QORPolyDecoMeshBars decorated;
  QORPolyDecoMeshBarsZipperTopo topology{&decorated};
  QORPolyDecoMeshBarsZipper zipper{&decorated, &topology};
  QORPolyBodyBuilderCommun common{&decorated};
};

/// Triangles from an apex to the points at these x on the line at `y`.
Soup Fan(const std::vector<double>& xs, double y, double yOfApex) {
  Soup soup;
  for (const double x : xs) soup.points.emplace_back(x, y, 0);
  soup.points.emplace_back(0.5, yOfApex, 0);
  const int apex = static_cast<int>(xs.size());
  for (int i = 1; i < apex; ++i) soup.triangles.push_back({i - 1, i, apex});
  // With the apex above the line the triangles already run counter-clockwise; otherwise they are
  // reversed. Both fans then face the same way and run along the seam in opposite directions.
  return yOfApex > y ? soup : test::Reversed(soup);
}

int CountBorders(Zipping& zipping) {
  *zipping.decorated.GetPolyBars() = {};
  // The bars were just cleared and are derived again from the present mesh, so bars from before
  // Close are not counted.
  zipping.common.FillPolyBarsFromEdgeVertices();
  return static_cast<int>(BarsOf(zipping.decorated).size());
}

TEST(Zipper, ClosesWhatTheUnzipperOpens) {
  const Soup box = test::Box({0, 0, 0}, {1, 2, 3});
  const auto mesh = test::MakeMesh(box, true);
  Zipping zipping;
  zipping.decorated.Init(mesh.get());
  const std::vector<int> sides = test::SidesOfBox(box);  // one of them is face 0
  for (int t = 0; t < 12; ++t) zipping.decorated.GetFacetSupportLayer()->Set(t + 1, sides[t]);
  ASSERT_EQ(QORPolyDecoMeshBarsUnZipper(&zipping.decorated).Open(), 0);
  // Each of the 6 sides now has 4 vertices of its own, and no two sides share one.
  ASSERT_EQ(mesh->GetNbVertices(), 24);
  // The normal records the face of its vertex, as 1 + face, so that it can be recognised after
  // closing.
  for (int vertex = 1; vertex <= 24; ++vertex)
    mesh->GetVertexNormalLayer()->Set(vertex, {1.0 + zipping.decorated.GetVertexFace(vertex), 0, 0});

  ASSERT_EQ(zipping.zipper.CreateLinksForHoleVerticesSamePos(), 0);
  // One node per corner of the box, which gathers the three vertices lying there.
  EXPECT_EQ(zipping.topology.GetNbNodes(), 8);
  ASSERT_EQ(zipping.zipper.Close(), 0);
  EXPECT_EQ(zipping.topology.GetNbNodes(), 0);
  EXPECT_EQ(mesh->GetNbVertices(), 8);
  // A closed corner is one vertex with a normal for each of its faces. Looking it up by vertex and
  // face must give what that side had before.
  for (int t = 0; t < 12; ++t)
    for (const int point : box.triangles[t])
      EXPECT_EQ(zipping.decorated.GetNNormalsLayer()->Get(point + 1, sides[t]).x, 1 + sides[t]);
  EXPECT_TRUE(test::IsManifold(test::ToSoup(*mesh)));
}

TEST(Zipper, WhatIsCloseEnough) {
  struct Case {
    double y, gap;
    float tolerance;
    bool isSewn;
  };
  // The seam lies in the middle of the model; far from the origin, the model's own size counts.
  for (const auto [y, gap, tolerance, isSewn] :
       {Case{1, 1e-9, 0, true}, Case{1, 1e-6, 0, false}, Case{1, 0.125, 0.125f, true},
        Case{1, 0.126, 0.125f, false}, Case{1e6, 1e-9, 0, true}, Case{1e6, 1e-3, 0, false}}) {
    const auto mesh =
        test::MakeMesh(test::Together({Fan({0, 1}, y, y - 1), Fan({0, 1}, y + gap, y + 1)}), true);
    // Vertices 1 to 3 are the lower fan and 4 to 6 the upper one. Their opposite normals keep the
    // seam a border between two faces even after it was sewn.
    for (int vertex = 1; vertex <= 6; ++vertex)
      mesh->GetVertexNormalLayer()->Set(vertex, {0, 0, vertex > 3 ? 1.0 : -1.0});
    zul::SharedPtr<QORPolyDecoMeshBars> decorated;
    ASSERT_EQ(QORPolyDiscontinuitySegmentation().Run(mesh.get(), decorated, tolerance), 0);
    // Sewing joins the two ends of the seam, so 6 vertices become 4.
    EXPECT_EQ(mesh->GetNbVertices(), isSewn ? 4 : 6) << y << " " << gap;
    EXPECT_EQ(BarsOf(*decorated).size(), isSewn ? 1u : 0u);
    EXPECT_EQ(FacesOf(*decorated), (std::vector{1, 2}));
  }
}

// Two fans with points of their own along a seam, some of them within reach of each other.
TEST(Zipper, TwinsEndAsOneSeam) {
  test::Random random(1);
  for (int round = 0; round < test::Cases(300); ++round) {
    Zipping zipping;
    std::vector<double> xs[2] = {{0}, {0}};
    // Counts the places along the seam, not the points: the two ends first, then each place where
    // at least one fan has a point.
    int nbPoints = 2;
    for (int i = 1; i < 8; ++i) {
      // Bit 0 puts a point into the first fan and bit 1 into the second, so 3 makes twins and 0
      // leaves the place empty.
      const int which = test::UniformInt(random, 0, 3);
      nbPoints += which > 0;
      for (const int side : {0, 1})
        if (which >> side & 1) xs[side].push_back(i / 8.0 + test::Uniform(random, -0.003, 0.003));
    }
    // Twins differ by at most 0.006 in x and 0.004 in y, about 0.0072 in all, and are within reach
    // of 0.01. Neighbouring places are more than 0.1 apart and never are.
    for (const int side : {0, 1}) {
      xs[side].push_back(1);
      const int first = AddFace(zipping.decorated, Fan(xs[side], 0.004 * side, side ? 1 : -1), 1 + side);
      // Only one of the fans has its seam ends marked as corners, in turn by round; the ends of
      // the other must be found from there.
      if (side == round % 2)  // the apexes are corners, too
        for (const int i : {0, static_cast<int>(xs[side].size()) - 1})
          zipping.decorated.SetVertexType(first + i, 3);
      zipping.decorated.SetVertexType(first + static_cast<int>(xs[side].size()), 3);
    }
    zipping.common.FillPolyBarsFromEdgeVertices();
    ASSERT_EQ(zipping.zipper.CreateLinksUsingPolyVertices(0.01f), 0);
    ASSERT_EQ(zipping.zipper.CreateRemainingLinks(0.01f), 0);
    EXPECT_EQ(zipping.topology.GetNbLinks(), 6);
    ASSERT_EQ(zipping.zipper.Close(), 0);
    EXPECT_EQ(zipping.decorated.GetPolyMesh()->GetNbVertices(), nbPoints + 2);
    // Both fans end up with every place on the seam, and each has one triangle per piece, of which
    // there are nbPoints - 1.
    EXPECT_EQ(zipping.decorated.GetPolyMesh()->GetNbTriangles(), 2 * (nbPoints - 1));
    // The apexes are 2 apart and the seam is 1 wide, which gives an area of 1 at whatever height
    // between them the seam settles.
    EXPECT_NEAR(test::Area(test::ToSoup(*zipping.decorated.GetPolyMesh())), 1, 1e-9);
    // These are the two slanting sides of each fan. An open piece of the seam would add to them.
    EXPECT_EQ(CountBorders(zipping), 4);
    if (HasFailure()) return;
  }
}

TEST(Zipper, ACornerSplitsTheBarBesideIt) {
  for (const float tolerance : {0.125f, 0.126f}) {  // the distance itself is too far
    Zipping zipping;
    AddFace(zipping.decorated, Fan({0, 1}, 0, -1), 1);
    // The marked vertex is number 4, at (0.5, 0.125), straight above the middle of the first fan's
    // bar from 0 to 1.
    zipping.decorated.SetVertexType(AddFace(zipping.decorated, Fan({0.5, 3}, 0.125, 1), 2), 3);
    zipping.common.FillPolyBarsFromEdgeVertices();
    ASSERT_EQ(zipping.zipper.CreateLinksUsingPolyVertices(tolerance), 0);
    ASSERT_EQ(zipping.zipper.Close(), 0);
    EXPECT_EQ(zipping.decorated.GetNbVertexFaces(4), tolerance > 0.125f ? 2 : 1);
    // Two separate triangles have 3 bars each; a split turns one bar into two and makes 7.
    EXPECT_EQ(BarsOf(zipping.decorated).size(), tolerance > 0.125f ? 7u : 6u);
  }
}

TEST(Zipper, Topology) {
  const auto square = Square(1, 1);
  AddBars(*square, {{1, 2}, {2, 3}, {3, 4}});
  QORPolyDecoMeshBarsZipperTopo topology(square.get());
  int node, link, found;
  EXPECT_EQ(topology.AddVertexToNode(1, 1), E_FAIL);
  topology.CreateVertexNode(node);
  topology.AddVertexToNode(4, node);
  topology.EmptyVertexNode(node);
  // Emptying a node does not clear the entry of the vertex, which still names it.
  topology.GetVertexNode(4, found);
  EXPECT_EQ(found, node);

  topology.CreateBarLink(link);
  topology.SetLinkNodes(link, 1, 2);
  EXPECT_EQ(topology.GetSecondLinkNode(link, 3, found), E_FAIL);
  for (const int bar : {1, 2}) topology.SetBarLink(bar, link);
  // Bars 1 and 2 meet at vertex 2, the only one inside the link. Vertices 1 and 3 are its ends and
  // vertex 4 is off it, so they report 0.
  for (int vertex = 1; vertex <= 4; ++vertex) {
    topology.GetVertexLink(vertex, found);
    EXPECT_EQ(found, vertex == 2 ? link : 0);
  }
  EXPECT_EQ(QORPolyDecoMeshBarsZipper(square.get(), nullptr).Close(), E_FAIL);
  EXPECT_EQ(QORPolyDecoMeshBarsZipper(square.get(), &topology).CreateRemainingLinks(-1), E_INVALIDARG);
}

}  // namespace
