// Walls on the lattice of whole numbers, so many that most of them are hidden. Walking from cell to cell
// tells how far one gets from outside.
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementOuterTriangles.h"
#include "PolyMeshArrangementTree.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "QORPolyExactBoolean3D.h"

namespace {

using namespace Poly::MeshArrangement;
using Cell = std::array<int, 3>;

Cell Next(Cell cell, int axis, int way) {
  cell[axis] += way;
  return cell;
}

// Walls lie on lattice planes 0 to Size. Add all walls first, then walk once; only then do `walls`
// and `outside` answer questions.
struct Maze {
  static constexpr int Size = 5;
  /// A unit square, named by its normal's axis and the cell above it.
  using Square = std::pair<int, Cell>;

  /// A rectangle across an axis, in two triangles.
  void AddWall(int axis, const Cell& low, const Cell& high) {
    const int u = (axis + 1) % 3, v = (axis + 2) % 3;
    const auto corner = [&](int atU, int atV) {
      Cell point = low;
      point[u] = atU, point[v] = atV;
      // The size before insertion becomes the number of a new point, which matches its index in
      // the soup. Walls thus share equal corners.
      const auto [entry, isNew] = numbers.emplace(point, static_cast<int>(numbers.size()));
      if (isNew) soup.points.emplace_back(point[0], point[1], point[2]);
      return entry->second;
    };
    const int a = corner(low[u], low[v]), b = corner(high[u], low[v]), c = corner(high[u], high[v]),
              d = corner(low[u], high[v]);
    soup.triangles.push_back({a, b, c});
    // Both triangles run from c to a along the diagonal, so they face opposite ways.
    soup.triangles.push_back({c, a, d});
    squares.resize(soup.triangles.size());
    const int width = high[u] - low[u], height = high[v] - low[v];
    for (int i = 0; i < width; ++i)
      for (int j = 0; j < height; ++j) {
        const Square square{axis, Next(Next(low, u, i), v, j)};
        // A square belongs to a triangle if its corner farthest to that side of the diagonal is
        // strictly beyond it. In a wall of 2 by 2, square (1, 0) goes to the first only (4 > 0,
        // but 2 < 2 fails), and (0, 0), cut by the diagonal, to both.
        if ((i + 1) * height > j * width) squares.end()[-2].insert(square);
        if (i * height < (j + 1) * width) squares.end()[-1].insert(square);
      }
  }

  bool IsWall(const Cell& cell, int axis, int way) const {
    // A square is named by the cell above it: going up that is the next cell, going down the
    // current one.
    return walls.contains({axis, way > 0 ? Next(cell, axis, 1) : cell});
  }
  /// Fills `outside`, with a layer of cells around everything.
  void Walk() {
    for (const auto& some : squares) walls.insert(some.begin(), some.end());
    // Starts in the surrounding layer, where no wall reaches.
    std::vector<Cell> left{{-1, -1, -1}};
    outside.insert(left[0]);
    while (!left.empty()) {
      const Cell cell = left.back();
      left.pop_back();
      // The insertion must come last in the condition, or cells behind a wall would count as
      // reached. It also fails for known cells, so each is pushed only once.
      for (int axis = 0; axis < 3; ++axis)
        for (const int way : {-1, 1})
          if (const Cell next = Next(cell, axis, way); next[axis] >= -1 && next[axis] <= Size &&
                                                       !IsWall(cell, axis, way) &&
                                                       outside.insert(next).second)
            left.push_back(next);
    }
  }
  /// Returns how many sides of a square one gets to. An envelope consists of those with one.
  int CountReachedSides(const Square& square) const {
    // The cell above and the one below: 0 means hidden, 2 a wall with the outside on both sides.
    return outside.contains(square.second) + outside.contains(Next(square.second, square.first, -1));
  }

  test::Soup soup;
  std::map<Cell, int> numbers;
  std::vector<std::set<Square>> squares;  ///< by triangle: where it lies
  std::set<Square> walls;
  std::set<Cell> outside;
};

Maze MakeMaze(test::Random& random) {
  Maze maze;
  for (int nbWalls = test::UniformInt(random, 60, 400); nbWalls > 0; --nbWalls) {
    const int axis = test::UniformInt(random, 0, 2);
    Cell low, high;
    for (int i = 0; i < 3; ++i) {
      // Across the axis, low stays below Size so that high has room: every wall is at least 1
      // wide.
      low[i] = test::UniformInt(random, 0, i == axis ? Maze::Size : Maze::Size - 1);
      high[i] = i == axis ? low[i] : test::UniformInt(random, low[i] + 1, Maze::Size);
    }
    maze.AddWall(axis, low, high);
  }
  maze.Walk();
  return maze;
}

/// Keeps the volume and all numbers whole. No wall stands upright any more.
test::Soup Sheared(test::Soup soup) {
  // The determinant is 1. The braces are evaluated before the assignment, so all three use the old
  // coordinates: (1, 2, 3) becomes (4, 5, 17).
  for (QORMathPoint& p : soup.points) p = {p.x + p.z, p.y + p.z, p.x + 2 * p.y + 4 * p.z};
  return soup;
}

MeshAccess MakeAccess(const test::Soup& soup) {
  MeshAccess mesh;
  mesh.points = soup.points;
  // Triangles keep their index from the soup, which lets the origin of a piece look up the squares
  // of a maze.
  mesh.corners = soup.triangles;
  mesh.multiplicities.resize(mesh.corners.size(), {1, 0});
  mesh.keepsCancelled = true;
  return mesh;
}

QORMathPoint Unsheared(const QORMathPoint& p) {
  // Undoes the shear, z first because x and y need it: (4, 5, 17) gives 17 - 4 - 10 = 3, then (1,
  // 2, 3).
  const double z = p.z - p.x - 2 * p.y;
  return {p.x - z, p.y - z, z};
}

/// Returns true if a point off all edges lies on a triangle across an axis.
bool IsOn(const std::array<QORMathPoint, 3>& triangle, int axis, const QORMathPoint& p) {
  int nbLeft = 0;
  for (int k = 0; k < 3; ++k) {
    if (std::fabs(triangle[k][axis] - p[axis]) > 1e-9) return false;
    const QORMathVector side = triangle[(k + 1) % 3] - triangle[k];
    nbLeft += (side ^ (p - triangle[k]))[axis] > 0;
  }
  // Left of all three sides or of none means inside, whichever way the triangle turns. On an edge
  // the count would mislead.
  return nbLeft % 3 == 0;
}

TEST(OuterTriangles, AreTheWallsWithOneSideOutside) {
  test::Random random(1);
  for (int i = 0; i < test::Cases(30); ++i) {
    SCOPED_TRACE(i);
    const Maze maze = MakeMaze(random);
    const bool isSheared = i % 2;
    const MeshAccess mesh = MakeAccess(isSheared ? Sheared(maze.soup) : maze.soup);
    const TriangleTree tree(mesh, Poly::CallingThread);
    const IntersectionSearch search(mesh, tree, Poly::CallingThread);
    const OuterTriangles outer = FindOuterTriangles(mesh, tree, search, Poly::AllThreads);
    const OuterTriangles again = FindOuterTriangles(mesh, tree, search, Poly::CallingThread);
    // One thread and many must give the same keys and pieces in the same order.
    EXPECT_EQ(outer.keys, again.keys);
    EXPECT_TRUE(std::ranges::equal(outer.pieces, again.pieces, [](const Piece& a, const Piece& b) {
      return a.corners == b.corners && a.origin == b.origin;
    }));

    // Corners of pieces index the input points followed by one point per key, so the keys must be
    // appended in order.
    std::vector<QORMathPoint> points = mesh.points;
    for (const VertexKey& key : outer.keys) points.push_back(VertexPoint(mesh, key).Get().GetApproximation());
    // Walls are axis-parallel again after this, up to rounding, which the tolerance in IsOn
    // absorbs.
    if (isSheared) std::ranges::transform(points, points.begin(), Unsheared);
    std::map<Maze::Square, int> counts;
    for (const auto& [corners, multiplicity, origin] : outer.pieces)
      for (const Maze::Square& square : maze.squares[origin]) {
        const auto& [axis, cell] = square;
        QORMathPoint inside(cell[0], cell[1], cell[2]);
        // An uneven offset from the square's low corner, so that the point is on no lattice line
        // and no wall diagonal.
        inside[(axis + 1) % 3] += 0.3137, inside[(axis + 2) % 3] += 0.2718;
        counts[square] += IsOn({points[corners[0]], points[corners[1]], points[corners[2]]}, axis, inside);
      }
    // A square with one side outside must be covered exactly once, even where walls overlap, and
    // any other not at all. A square without pieces reads as 0.
    for (const Maze::Square& square : maze.walls)
      EXPECT_EQ(counts[square], maze.CountReachedSides(square) == 1);
  }
}

TEST(OuterTriangles, AreAllThatAnEnvelopeNeeds) {
  test::Random random(2);
  for (int i = 0; i < test::Cases(30); ++i) {
    SCOPED_TRACE(i);
    const Maze maze = MakeMaze(random);
    const auto mesh = test::MakeMesh(i % 2 ? Sheared(maze.soup) : maze.soup);
    // The envelope replaces the contents of the mesh, which is read back below.
    ASSERT_EQ(QORPolyExactBoolean3D().RunEnvelopComputation(*mesh, nullptr), S_OK);
    const test::Soup envelope = test::ToSoup(*mesh);
    // The walk covers 7 * 7 * 7 = 343 cells of volume 1, so those it did not reach make up the
    // solid.
    constexpr int NbCells = (Maze::Size + 2) * (Maze::Size + 2) * (Maze::Size + 2);
    EXPECT_NEAR(test::Volume(envelope), NbCells - std::ssize(maze.outside), 1e-9);
    const auto isBoundary = [&](const auto& square) { return maze.CountReachedSides(square) == 1; };
    // Shearing keeps volumes but not areas, so areas are compared only for the upright walls, at 1
    // per square.
    if (i % 2 == 0) {
      EXPECT_NEAR(test::Area(envelope), std::ranges::count_if(maze.walls, isBoundary), 1e-9);
    }
  }
}

TEST(OuterTriangles, PayWhereMostContactsAreHidden) {
  for (const double distance : {0.3, 1.9, 3.0}) {
    std::vector<test::Soup> balls;
    // A grid of 4 by 4 by 4: ball 27 stands at (3, 2, 1) times the distance.
    for (int i = 0; i < 64; ++i)
      balls.push_back(test::Sphere({i % 4 * distance, i / 4 % 4 * distance, i / 16 * distance}, 1, 6));
    const MeshAccess mesh = MakeAccess(test::Together(balls));
    const TriangleTree tree(mesh, Poly::CallingThread);
    const IntersectionSearch search(mesh, tree, Poly::CallingThread);
    // Only the tightest grid, at 0.3, is expected to pay.
    EXPECT_EQ(DoOuterTrianglesPay(mesh, tree, search), distance < 1) << distance;
  }
}

}  // namespace
