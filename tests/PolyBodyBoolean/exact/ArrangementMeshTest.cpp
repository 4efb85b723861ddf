/*
 * Checks a mesh that starts from input triangles, takes new vertices and pieces, and still knows
 * which triangle each piece came from. In the first test many threads cut triangles at once and
 * name the same two places by many different keys, after which numbers, neighbourhoods and
 * replacements are compared with what the layout demands. The second removes triangles on one
 * thread. The mesh counts vertices and triangles from 1, its input arrays from 0, which is why
 * indices are shifted by one throughout.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "PolyBoolean3DArrangementMesh.h"
#include "PolyForEachRange.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolySurfaceVertexVertexFacetIterator.h"
#include "RandomCases.h"

namespace {

using namespace Poly::MeshArrangement;
using Poly::Boolean3D::ArrangementMesh;

/// Two bunches of triangles. All of one have their middles in one point, which any three of them name.
struct Bunches {
  static constexpr int Size = 40;  ///< triangles in each

  Bunches() {
    test::Random random(1);
    // The middles lie on the border of eight cells, and so close to each other that both are in these.
    for (const double shift : {0.0, 0x1p-31}) {
      const QORMathPoint middle(1024 + shift, 2048, -512);
      middles.push_back(middle);
      for (int i = 0; i < Size; ++i) {
        // Some are long and thin or nearly parallel, so that the points are known badly at first.
        const int reach = i % 4 == 0 ? 1000 : 5;
        QORMathVector a, b;
        // Drawn again until a and b are not parallel, so that the triangle has an area and its
        // normal is not zero.
        while ((a ^ b).SquareNorm() == 0)
          for (int axis = 0; axis < 3; ++axis)
            a[axis] = test::UniformInt(random, -reach, reach), b[axis] = test::UniformInt(random, -5, 5);
        const int first = static_cast<int>(mesh.points.size());
        // The three offsets add up to zero, so the middle is the centroid. Whole offsets of this
        // size are added to it without rounding, and the plane goes exactly through it.
        mesh.points.insert(mesh.points.end(), {middle + a, middle + b, middle - (a + b)});
        mesh.corners.push_back({first, first + 1, first + 2});
        normals.push_back(a ^ b);
      }
    }
    mesh.multiplicities.resize(mesh.corners.size(), {1, 0});
  }

  /// Returns the key of the middle of a bunch by three of its triangles, or that of an input point where
  /// these have a line in common.
  VertexKey MakeKey(int bunch, test::Random& random) const {
    std::array<int, 3> t;
    for (int& triangle : t) triangle = bunch * Size + test::UniformInt(random, 0, Size - 1);
    // Sorted, so that the same three triangles give the same key in whatever order they were
    // drawn.
    std::sort(t.begin(), t.end());
    // The product is zero if a triangle was drawn twice or the normals lie in one plane. Then the
    // planes do not meet in a single point.
    if (normals[t[0]] * (normals[t[1]] ^ normals[t[2]]) == 0) return VertexKey::OfInput(0);
    return {VertexKey::ThreeTriangles, {t[0], t[1], t[2], -1}};
  }

  MeshAccess mesh;
  std::vector<QORMathVector> normals;
  std::vector<QORMathPoint> middles;
};

// Passes the key on with a box of the lower and upper bounds of its coordinates. The box only
// encloses the point, and those of the two middles may overlap.
int AddVertex(ArrangementMesh& pieces, const MeshAccess& mesh, const VertexKey& key) {
  const auto [x, y, z] = VertexPoint(mesh, key).Get().GetIntervalCoordinates();
  return pieces.AddVertex(key, QORMathBox({x.lower, y.lower, z.lower}, {x.upper, y.upper, z.upper}));
}

TEST(ArrangementMesh, JoinsWhatManyThreadsAdd) {
  const Bunches bunches;
  const MeshAccess& mesh = bunches.mesh;
  const int nbPoints = static_cast<int>(mesh.points.size()), nbTriangles = mesh.Size();
  for (int round = 0; round < test::Cases(20); ++round) {
    const auto pieces = zul::MakeShared<ArrangementMesh>(mesh, Poly::AllThreads);
    // Each triangle is cut into three around its middle, under a key that is new each time.
    std::vector<std::array<int, 3>> around(nbTriangles);
    Poly::ForEachRange(nbTriangles, 1, [&](std::size_t t, std::size_t, unsigned) {
      // A seed for each round and triangle, such as 2 * 80 + 5 = 165, makes the drawn keys
      // independent of which thread does the work.
      test::Random random(static_cast<unsigned>(round * nbTriangles + t));
      int middle = 1;
      // The key of an input point comes back with a number up to nbPoints, so another is drawn
      // until a middle turns up.
      while (middle <= nbPoints)
        middle = AddVertex(*pieces, mesh, bunches.MakeKey(static_cast<int>(t) / Bunches::Size, random));
      const std::array<int, 3> corners = pieces->GetCorners(static_cast<int>(t) + 1);
      std::array<std::array<int, 3>, 3> parts;
      for (int k = 0; k < 3; ++k) parts[k] = {corners[k], corners[(k + 1) % 3], middle};
      pieces->ReplaceTriangle(static_cast<int>(t) + 1, parts);
    });

    // However many keys were added, only the two middles may have become vertices.
    EXPECT_EQ(pieces->GetMaxVertexIndex(), nbPoints + 2);
    EXPECT_EQ(pieces->GetMaxTriangleIndex(), 4 * nbTriangles);
    const auto neighbourhood = pieces->GetVertexFacetNeighborhood();
    // A set, because the threads decide which of the middles gets the lower number.
    std::set<double> places;
    for (const int middle : {nbPoints + 1, nbPoints + 2}) {
      QORMathPoint position;
      ASSERT_EQ(pieces->GetVertexPosition(middle, position), S_OK);
      places.insert(position.x);
      QORRawCollint facets;
      ASSERT_EQ(neighbourhood->GetFacets(middle, facets), S_OK);
      EXPECT_EQ(facets.Size(), 3 * Bunches::Size);
      EXPECT_TRUE(std::is_sorted(facets.begin(), facets.end()));
    }
    EXPECT_EQ(places, (std::set{bunches.middles[0].x, bunches.middles[1].x}));

    for (int t = 1; t <= nbTriangles; ++t) {
      const auto [first, next] = pieces->GetReplacement(t);
      ASSERT_EQ(next - first, 3);
      EXPECT_FALSE(pieces->IsLive(t));
      const int corner = pieces->GetCorners(t)[0];
      for (int piece = first; piece < next; ++piece) EXPECT_EQ(pieces->GetBaseTriangle(piece), t);
      QORRawCollint facets;
      ASSERT_EQ(neighbourhood->GetFacets(corner, facets), S_OK);
      // Pieces 0 and 2 of the three touch corner 0. The replaced triangle is still listed with
      // them, though it is no longer live.
      EXPECT_EQ(std::vector(facets.begin(), facets.end()), (std::vector{t, first, first + 2}));
      const int middle = pieces->GetCorners(first)[2];
      // The edge from the corner to the middle lies between these same two pieces.
      EXPECT_EQ(QORPolySurfaceVertexVertexFacetIterator(*pieces, *neighbourhood, corner, middle).GetCount(),
                2);
    }
  }
}

TEST(ArrangementMesh, LosesTrianglesOfItsBaseOnly) {
  MeshAccess mesh;
  mesh.points = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
  mesh.corners = {{0, 1, 2}, {1, 3, 2}};
  const auto pieces = zul::MakeShared<ArrangementMesh>(mesh, Poly::CallingThread);
  // The pieces get the numbers 3 and 4, after the two triangles of the base.
  pieces->ReplaceTriangle(1, std::array{std::array{1, 2, 4}, std::array{1, 4, 3}});
  EXPECT_EQ(pieces->RemoveTriangle(1), S_OK);
  EXPECT_EQ(pieces->RemoveTriangle(2), S_OK);
  // 0 and 5 are out of range, 1 and 2 are gone already, and 3 is a piece, not a triangle of the
  // base.
  for (const int triangle : {0, 1, 2, 3, 5}) EXPECT_EQ(pieces->RemoveTriangle(triangle), E_FAIL);
  EXPECT_FALSE(pieces->IsLive(2));
  EXPECT_EQ(pieces->GetReplacement(1).first, 3) << "its pieces stay";
  EXPECT_EQ(pieces->GetNbTriangles(), 2);
  QORRawCollint facets;
  ASSERT_EQ(pieces->GetVertexFacetNeighborhood()->GetFacets(2, facets), S_OK);
  // Vertex 2 was a corner of 1, 2 and 3. Unlike a triangle that is merely replaced, a removed one
  // leaves the neighbourhood.
  EXPECT_EQ(std::vector(facets.begin(), facets.end()), (std::vector{3}));
}

}  // namespace
