/*
 * Checks shortest ways over triangle surfaces against answers found by other means: closed
 * formulas, boxes rolled over the ground, a cylinder side laid flat, and a search over a dense
 * graph. The tests build a triangle soup, turn it into a body, pick two points and ask for the way
 * between them with one or both starting methods. GetLength runs each query forwards and
 * backwards, and CheckedLength walks each result to see that it holds together before its length
 * is compared. Random tests use fixed seeds, so a failing case can be run again by its printed
 * indices.
 */
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "Bodies.h"
#include "QORIPolyMeshCurve.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyGeodesic.h"
#include "QORPolyCellPoint.h"
#include "QORPolyCellQueries.h"
#include "QORTolerance.h"

namespace {

using test::GetPosition;
using test::Random;
using test::Soup;

/// A random point on any face, edge or vertex of the body; on faces also on sides and corners of triangles.
QORPolyCellPoint RandomPoint(const QORPolyBody& body, Random& random) {
  QORPolyCellPoint result;
  // Counts the weights to draw: three on a face, two on an edge. A vertex returns early, since its
  // cell alone fixes the place.
  int nbVertices = 3;
  // About one point in ten is a vertex and one in ten an edge. A body without vertices or edges
  // falls through to a face, so it needs at least one face.
  if (const int kind = test::UniformInt(random, 0, 9); kind == 0 && body.GetNbVertices()) {
    result.cell = body.GetVertex(test::UniformInt(random, 1, body.GetNbVertices()));
    return result;
  } else if (kind == 1 && body.GetNbEdges()) {
    QORPolyEdge* const edge = body.GetEdge(test::UniformInt(random, 1, body.GetNbEdges()));
    const QORIPolyCurve& curve = *Poly::GetCurve(edge);
    result.cell = edge;
    // The last vertex of the curve is left out, so that a next one exists to form the segment
    // with.
    result.point.vertices[0] = test::UniformInt(random, 1, curve.GetNbVertices() - 1);
    result.point.vertices[1] = curve.GetNextVertex(result.point.vertices[0]);
    nbVertices = 2;
  } else {
    QORPolyFace* const face = body.GetFace(test::UniformInt(random, 1, body.GetNbFaces()));
    result.cell = face;
    result.point.triangle = test::UniformInt(random, 1, face->GetMesh()->GetNbTriangles());
    face->GetMesh()->GetTriangle(result.point.triangle, result.point.vertices);
  }
  double sum = 0;
  // Each weight is zero one time in four. On a face one zero puts the point on a side of the
  // triangle and two zeros put it on a corner, so these special places come up often.
  for (int i = 0; i < nbVertices; ++i)
    sum += result.point.weights[i] = test::UniformInt(random, 0, 3) ? test::Uniform(random, 0.01, 1) : 0;
  // If all weights came out zero, the point goes to the first corner. Without this the division
  // below would give NaN.
  if (sum == 0) sum = result.point.weights[0] = 1;
  // Brings the sum to 1. Weights .5, 0 and .25 become 2/3, 0 and 1/3.
  for (double& weight : result.point.weights) weight /= sum;
  return result;
}

/// Both points lie on one triangle of the mesh, and so does the bar between them.
bool IsOnMesh(const QORIPolyMesh& mesh, const QORPolyMeshPointDef& a, const QORPolyMeshPointDef& b) {
  // A triangle that holds both points must touch the first vertex of a, so it is enough to look at
  // the neighbours of that vertex.
  QORRawCollint triangles;
  mesh.GetTriangleNeighborsOfVertex(a.vertices[0], triangles);
  return std::any_of(triangles.begin(), triangles.end(), [&](int triangle) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    // A vertex number of 0 marks an unused slot, as for points on a side or on a corner, and fits
    // any triangle.
    const auto isCorner = [&](int vertex) {
      return vertex == 0 || std::find(corners, corners + 3, vertex) != corners + 3;
    };
    return std::all_of(a.vertices, a.vertices + 3, isCorner) &&
           std::all_of(b.vertices, b.vertices + 3, isCorner);
  });
}

/// The length of a result, after a look at whether it is one way over the surface from start to end.
double CheckedLength(const QORPolyBody& way, const QORMathPoint& start, const QORMathPoint& end) {
  double length = 0;
  // Carries the place reached from one edge to the next. It begins at the wanted start, so the
  // first edge is tested against start in the same way as later edges against their predecessors.
  QORMathPoint last = start;
  for (const QORPolyEdge* const edge : way.GetEdges()) {
    const auto* const curve = QORIPolyMeshCurve::Cast(Poly::GetCurve(edge));
    EXPECT_GE(curve->GetNbVertices(), 2);
    QORMathPoint position;
    QORPolyMeshPointDef previous, point;
    for (const int vertex : QORPolyCurveVertexIterator(*curve)) {
      curve->GetVertexPosition(vertex, position);
      curve->GetMeshPoint(vertex, point);
      for (const double weight : point.weights) EXPECT_TRUE(weight >= 0 && weight <= 1);
      // The first point of a curve must meet the place already reached. Later points must share a
      // triangle with the point before, otherwise the bar between them would cut through the air.
      // The previous point is not compared across edges, because its vertex numbers belong to the
      // mesh of another face.
      if (vertex == curve->GetFirstVertex())
        EXPECT_LT(position.DistanceTo(last), 1e-12);
      else
        EXPECT_TRUE(IsOnMesh(*curve->GetMesh(), previous, point));
      length += position.DistanceTo(last);
      last = position;
      previous = point;
    }
    // The end vertex must match the last curve point exactly, not just within a tolerance.
    QORMathPoint corner;
    Poly::GetPosition(edge->GetEndVertex(), corner);
    EXPECT_EQ(corner, last);
  }
  EXPECT_LT(last.DistanceTo(end), 1e-12);
  return length;
}

// Returns the length from start to end after asking for both directions, which must agree to a
// relative 1e-12. The first length is taken before the second call, as that call replaces the
// curves. No way over the surface can be shorter than the straight line through space, so that
// gives a lower bound, with a little room for rounding.
double GetLength(QORPolyBodyGeodesic& geodesic, const QORPolyCellPoint& start, const QORPolyCellPoint& end) {
  const QORMathPoint from = GetPosition(start), to = GetPosition(end);
  EXPECT_EQ(geodesic.ComputeGeodesic(start, end), 0);
  const double length = CheckedLength(*geodesic.GetGeodesicCurves(), from, to);
  EXPECT_EQ(geodesic.ComputeGeodesic(end, start), 0);
  EXPECT_NEAR(CheckedLength(*geodesic.GetGeodesicCurves(), to, from), length, 1e-12 * length);
  EXPECT_GE(length, from.DistanceTo(to) * (1 - 1e-12));
  return length;
}

// Tests pick from this list by a loop index modulo 2 or go through both. The final length must not
// depend on the choice, except where refinement is switched off.
constexpr QORPolyBodyGeodesic::InitialPathMethod Methods[] = {QORPolyBodyGeodesic::DijkstraMethod,
                                                              QORPolyBodyGeodesic::ImprovedFMMMethod};

/// On a flat sheet with its upper right part cut away the way is straight, or it bends at the inner corner.
TEST(Geodesic, IsStraightOnAFlatSheet) {
  Random random(1);
  for (int i = 0; i < test::Cases(100); ++i) {
    // The cut lies strictly inside the sheet, so there is always an inner corner at (cut, cut).
    const int n = test::UniformInt(random, 2, 30), cut = test::UniformInt(random, 1, n - 1);
    Soup sheet = test::Sheet(n, n, n, n, 0, random);
    // Shifts the inner points within the plane to make the triangles irregular. Points on the
    // outline and on the two cut lines stay, so that the outline remains straight and no triangle
    // reaches across a cut line.
    for (QORMathPoint& point : sheet.points)
      if (std::fmod(point.x, n) != 0 && std::fmod(point.y, n) != 0 && point.x != cut && point.y != cut)
        point += QORMathVector{test::Uniform(random, -.2, .2), test::Uniform(random, -.2, .2), 0};
    // A triangle is dropped when its centre lies beyond the cut in both directions. As triangles
    // end at the cut lines, this removes exactly the upper right part.
    std::erase_if(sheet.triangles, [&](const auto& triangle) {
      const QORMathPoint middle =
          (sheet.points[triangle[0]] + sheet.points[triangle[1]] + sheet.points[triangle[2]]) * (1. / 3);
      return middle.x > cut && middle.y > cut;
    });
    std::vector<int> faces;
    // Puts 3 * n triangles in a row into each face, so that ways have to cross from face to face.
    for (std::size_t t = 0; t < sheet.triangles.size(); ++t) faces.push_back(static_cast<int>(t / (3 * n)));
    const QORMathTransformation motion = test::RandomMotion(random);
    // The body lies anywhere in space, but the expected length is worked out in the plane of the
    // sheet, so points are moved back first.
    QORMathTransformation back;
    motion.ComputeInverse(back);
    const auto body = test::MakeBody(test::Moved(sheet, motion), faces);
    QORPolyBodyGeodesic geodesic(body.get());
    for (int j = 0; j < 20; ++j) {
      const QORPolyCellPoint start = RandomPoint(*body, random), end = RandomPoint(*body, random);
      QORMathPoint p = back * GetPosition(start), q = back * GetPosition(end);
      // Makes p the right one of the two points. The way can only bend if p is right of the cut
      // and q above it.
      if (p.x < q.x) std::swap(p, q);
      const double beyond = cut + 1e-9;  // not just rounding
      // The last term is the height at which the straight line passes x = cut. With cut = 2, q =
      // (1, 3) and p = (3, 2) it is 3 + 1 * -1 / 2 = 2.5, above the corner, so the way bends there
      // and measures 1 + sqrt(2) instead of sqrt(5). The first two terms also keep the divisor
      // above zero, since nothing remains beyond the cut in both directions.
      const bool bends =
          p.x > beyond && q.y > beyond && q.y + (cut - q.x) * (p.y - q.y) / (p.x - q.x) > beyond;
      const QORMathPoint corner(cut, cut, 0);
      const double expected = bends ? p.DistanceTo(corner) + corner.DistanceTo(q) : p.DistanceTo(q);
      geodesic.UseInitialPathMethod(Methods[j % 2]);
      EXPECT_NEAR(GetLength(geodesic, start, end), expected, 1e-11 * n) << i << " " << j << " " << n;
    }
  }
}

/// A box whose sides are cut into n x n squares.
Soup CutBox(const QORMathPoint& size, int n) {
  Random random;
  std::vector<Soup> sides;
  for (int side = 0; side < 6; ++side) {
    // Two sides stand across each axis. Taking u and v in cyclic order after it keeps the turning
    // sense of the sheet the same for all three axes.
    const int axis = side / 2, u = (axis + 1) % 3, v = (axis + 2) % 3;
    Soup sheet = test::Sheet(1, 1, n, n, 0, random);
    for (QORMathPoint& point : sheet.points) {
      QORMathPoint moved;
      moved[axis] = side % 2 * size[axis];
      moved[u] = point.x * size[u];
      moved[v] = point.y * size[v];
      point = moved;
    }
    // Opposite sides must turn opposite ways to face outwards alike, so the one at 0 is reversed.
    sides.push_back(side % 2 ? sheet : test::Reversed(sheet));
  }
  // Neighbouring sides each bring their own points along a shared edge. Welding joins them, and
  // without it the six sides would not be connected.
  return test::Welded(test::Together(sides));
}

TEST(Geodesic, TakesTheKnownWaysOverBoxes) {
  // The third way crosses two unfolded sides, sqrt(1 * 1 + 2 * 2). In the last one the unfolded
  // sides give a right triangle with legs 1 + 30 + 1 = 32 and 6 + 12 + 6 = 24, so 40, against 1 +
  // 30 + 11 = 42 along the middle.
  const struct {
    QORMathPoint size, start, end;
    double length;
  } cases[] = {
      {{1, 1, 1}, {0, .5, .5}, {1, .5, .5}, 2},
      {{1, 1, 1}, {0, .5, .5}, {.5, .5, 1}, 1},
      {{1, 1, 1}, {0, 0, 0}, {1, 1, 1}, std::sqrt(5)},
      {{30, 12, 12}, {0, 6, 1}, {30, 6, 11}, 40},  // over five sides; along the middle it would be 42
  };
  // Multiples of 12 put all the wanted points on grid points, for example 1 and 11 on a side of
  // length 12. The lookup below finds nothing but grid points.
  for (const int n : {12, 24, 60}) {
    for (const auto& [size, start, end, length] : cases) {
      const Soup box = CutBox(size, n);
      const auto body = test::MakeBody(box, test::SidesOfBox(box), true);
      // Tries mesh vertices from 1 upwards in each face until the number runs out. A point on an
      // edge of the box is in several faces, and the first hit is taken.
      const auto find = [&](const QORMathPoint& wanted) {
        QORMathPoint position;
        for (QORPolyFace* const face : body->GetFaces())
          for (int vertex = 1; SUCCEEDED(face->GetMesh()->GetVertexPosition(vertex, position)); ++vertex)
            if (position.DistanceTo(wanted) < 1e-12)
              return QORPolyCellPoint{face, QORPolyMeshPointDef(vertex)};
        // An empty point makes ComputeGeodesic fail, so a missing grid point shows up as a failed
        // test.
        return QORPolyCellPoint();
      };
      QORPolyBodyGeodesic geodesic(body.get());
      for (const auto method : Methods) {
        geodesic.UseInitialPathMethod(method);
        EXPECT_NEAR(GetLength(geodesic, find(start), find(end)), length, 1e-12 * length);
      }
    }
  }
}

/// From a point of the ground to a point of a box that stands on it at the origin. The box is rolled over its
/// edges, up to twice along each axis, until that point lies on the ground as well.
double RollBox(const QORMathPoint& size, const QORMathPoint& from, const QORMathPoint& to, int alongX = 0,
               int alongY = 0) {
  // The point has reached the ground, so the way there is a straight line on the unrolled sides.
  if (to.z < 1e-12) return std::hypot(to.x - from.x, to.y - from.y);
  double least = HUGE_VAL;
  for (const int axis : {0, 1})
    for (const int sense : {-1, 1}) {
      // Counts the rolls already made in this direction. A negative count would mean rolling back,
      // and two is the limit, so the recursion ends after at most four rolls.
      const int rolled = sense * (axis ? alongY : alongX);
      if (rolled < 0 || rolled == 2) continue;
      // After each roll the frame is shifted so that the box stands at the origin again, which is
      // why the start moves too. For a unit cube with from = (.5, .5, 0) and to = (1, .5, .5), a
      // roll towards larger x gives from.x = -.5 and to = (.5, .5, 0), so a length of 1: half
      // along the ground and half up the side.
      QORMathPoint newSize = size, newFrom = from, newTo = to;
      // The height and the extent along the roll change places.
      std::swap(newSize[axis], newSize.z);
      newFrom[axis] += sense > 0 ? -size[axis] : size.z;
      newTo[axis] = sense > 0 ? to.z : size.z - to.z;
      newTo.z = sense > 0 ? size[axis] - to[axis] : to[axis];
      least =
          std::min(least, RollBox(newSize, newFrom, newTo, alongX + sense * !axis, alongY + sense * axis));
    }
  return least;
}

// Compares ways with RollBox for cubes and for boxes of random height. A third of the boxes have
// uncut sides, with only large triangles.
TEST(Geodesic, IsTheShortestWayOverBoxes) {
  Random random(4);
  for (int i = 0; i < test::Cases(60); ++i) {
    const QORMathPoint size = i % 2 ? QORMathPoint(1, 1, 1) : QORMathPoint(5, 3, test::Uniform(random, 1, 9));
    const Soup box = CutBox(size, i % 3 ? test::UniformInt(random, 2, 16) : 1);
    const auto body = test::MakeBody(box, test::SidesOfBox(box), true);
    QORPolyBodyGeodesic geodesic(body.get());
    for (int j = 0; j < 40; ++j) {
      // RollBox takes its start as a point of the ground, so points are drawn until one lies on
      // the bottom. The other end may be anywhere.
      QORPolyCellPoint start;
      do start = RandomPoint(*body, random);
      while (GetPosition(start).z != 0);
      const QORPolyCellPoint end = RandomPoint(*body, random);
      geodesic.UseInitialPathMethod(Methods[j % 2]);
      EXPECT_NEAR(GetLength(geodesic, start, end), RollBox(size, GetPosition(start), GetPosition(end)), 1e-10)
          << i << " " << j;
    }
  }
}

/// A tall prism's side rolls off flat.
TEST(Geodesic, RollsOffACylinder) {
  Random random(2);
  for (int i = 0; i < test::Cases(200); ++i) {
    const int nbSides = test::UniformInt(random, 5, 60);
    const std::vector<QORMathPoint2D> outline = test::RegularPolygon(nbSides, 10);
    const Soup prism = test::Prism(outline, -100, 100);
    std::vector<int> faces;
    // A triangle whose corners differ in height belongs to the side and goes into face 0. The flat
    // ones go to the bottom, 1, or the top, 2. Face 0 here is GetFace(1) of the body.
    for (std::size_t t = 0; t < prism.triangles.size(); ++t) {
      const double z = prism.Corner(t, 0).z;
      faces.push_back(z != prism.Corner(t, 1).z || z != prism.Corner(t, 2).z ? 0 : z < 0 ? 1 : 2);
    }
    const auto body = test::MakeBody(prism, faces, true);
    // Keeps both points at least 50 from the ends. A way over an end then costs at least 100
    // extra, while going around the side covers at most about 31.4, so the shortest way stays on
    // the side.
    const auto draw = [&] {
      QORPolyCellPoint point;
      do point = RandomPoint(*body, random);
      while (point.cell != body->GetFace(1) || std::abs(GetPosition(point).z) > 50);
      return point;
    };
    const double width = std::hypot(outline[1].x - outline[0].x, outline[1].y - outline[0].y);
    // Finds the side whose start is at or behind p and whose end is ahead of it, seen from the
    // axis. The result is the distance around the outline from its first corner: on side 2, a
    // third of the way along, it is 2.33 times the width.
    const auto rollOff = [&](const QORMathPoint& p) {
      int side = 0;  // the outline turns counter-clockwise
      const auto isLeft = [&](const QORMathPoint2D& a) { return a.x * p.y - a.y * p.x >= 0; };
      while (!isLeft(outline[side]) || isLeft(outline[(side + 1) % nbSides])) ++side;
      return side * width + std::hypot(p.x - outline[side].x, p.y - outline[side].y);
    };
    const QORPolyCellPoint start = draw(), end = draw();
    const QORMathPoint p = GetPosition(start), q = GetPosition(end);
    const double around = std::abs(rollOff(p) - rollOff(q));
    // On the flattened side the way is a straight line, either one way around or the other. Their
    // horizontal parts add up to the whole outline.
    const double right = std::hypot(around, p.z - q.z),
                 left = std::hypot(nbSides * width - around, p.z - q.z);
    QORPolyBodyGeodesic geodesic(body.get());
    geodesic.UseInitialPathMethod(Methods[i % 2]);
    EXPECT_NEAR(GetLength(geodesic, start, end), std::min(left, right), 1e-10);
  }
}

/// The shortest way along a graph with many more points on each side of each triangle. At most a little
/// longer than the shortest way of all.
double FindWayByBruteForce(const Soup& soup, int nbPoints, int start, int end) {
  std::vector<QORMathPoint> points = soup.points;
  // Neighbouring triangles share the points on their common side, so the key is the side with its
  // smaller point number first. The value is the number of the first point put there, and the rest
  // follow in sequence.
  std::map<std::pair<int, int>, int> firstOnSide;
  std::vector<std::vector<int>> trianglesAt(points.size()), pointsOn;
  for (const auto& triangle : soup.triangles) {
    const int number = static_cast<int>(pointsOn.size());
    std::vector<int>& on = pointsOn.emplace_back(triangle.begin(), triangle.end());
    for (int i = 0; i < 3; ++i) {
      const auto [a, b] = std::minmax(triangle[i], triangle[(i + 1) % 3]);
      const auto [entry, added] = firstOnSide.try_emplace({a, b}, static_cast<int>(points.size()));
      for (int j = 0; j < nbPoints; ++j) {
        if (added) {
          // Leaves out both ends, which are points already. With 20 points the places are 1/21 to
          // 20/21.
          const double t = (j + 1.) / (nbPoints + 1);
          points.push_back(points[a] * (1 - t) + points[b] * t);
        }
        on.push_back(entry->second + j);
      }
    }
    trianglesAt.resize(points.size());
    for (const int point : on) trianglesAt[point].push_back(number);
  }
  std::vector<double> distance(points.size(), INFINITY);
  // Dijkstra's search, with the open points sorted by distance. All points on one triangle are
  // joined to each other, and since those bars lie on the surface, the result is the length of a
  // real way. The loop relies on end being reachable, as otherwise the set would run empty.
  std::set<std::pair<double, int>> open{{0, start}};
  distance[start] = 0;
  while (open.begin()->second != end) {
    const auto [reached, point] = *open.begin();
    open.erase(open.begin());
    for (const int triangle : trianglesAt[point])
      for (const int next : pointsOn[triangle]) {
        const double way = reached + points[point].DistanceTo(points[next]);
        if (way >= distance[next]) continue;
        // The set cannot reorder an entry in place, so the old one must go before the distance
        // changes. For a point not seen before there is nothing to erase.
        open.erase({distance[next], next});
        open.insert({distance[next] = way, next});
      }
  }
  return distance[end];
}

/// Sets up to two new triangles on a side of each third one, so that three or four meet there, and turns
/// every fourth triangle over.
void AddFins(Soup& soup, Random& random) {
  // Taken before the loop, so that fins do not get fins of their own.
  const std::size_t nbTriangles = soup.triangles.size();
  for (std::size_t t = 0; t < nbTriangles; t += 3) {
    // This must be a copy, since push_back may move the triangles to other memory.
    const auto [a, b, c] = soup.triangles[t];
    for (int i = test::UniformInt(random, 1, 2); i > 0; --i) {
      // The triangle uses the number that the new point gets two lines later, so it has to be
      // added before the point.
      soup.triangles.push_back({a, b, static_cast<int>(soup.points.size())});
      // The fin's tip is the third corner moved aside in proportion to the length of the shared
      // side, so fins fit bodies of any size.
      const QORMathVector aside{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1), 1};
      soup.points.push_back(soup.points[c] + aside * soup.points[a].DistanceTo(soup.points[b]));
    }
  }
  for (std::size_t t = 0; t < soup.triangles.size(); t += 4)
    std::swap(soup.triangles[t][0], soup.triangles[t][1]);
}

/// Over bumpy bodies of few triangles, with hollows: straight lines are rare there and ways bend at corners.
/// Half of them have fins and triangles that are turned against their neighbours.
TEST(Geodesic, IsTheShortestWayOverRoughBodies) {
  Random random(3);
  for (int i = 0; i < test::Cases(200); ++i) {
    Soup rock = test::RandomPolyhedron(random, test::UniformInt(random, 1, 4));
    // The remainder by 4 decides on fins and the remainder by 2 on the method, so both methods run
    // with and without fins.
    if (i % 4 > 1) AddFins(rock, random);
    std::vector<int> faces;
    for (std::size_t t = 0; t < rock.triangles.size(); ++t) faces.push_back(static_cast<int>(t / 5));
    const auto body = test::MakeBody(rock, faces);
    QORPolyBodyGeodesic geodesic(body.get());
    geodesic.UseInitialPathMethod(Methods[i % 2]);
    // Vertices are numbered anew in each face, so the same corner is looked up twice: by its soup
    // number for the graph search and by its mesh number for the geodesic. This relies on
    // triangles and corners keeping their order, five triangles to a face. Triangle 12 of the soup
    // is triangle 3 of face 3.
    const auto draw = [&](int& number) {
      const int triangle = test::UniformInt(random, 0, static_cast<int>(rock.triangles.size()) - 1);
      number = rock.triangles[triangle][0];
      int corners[3];
      QORPolyFace* const face = body->GetFace(triangle / 5 + 1);
      face->GetMesh()->GetTriangle(triangle % 5 + 1, corners);
      return QORPolyCellPoint{face, QORPolyMeshPointDef(corners[0])};
    };
    int start, end;
    const QORPolyCellPoint from = draw(start), to = draw(end);
    const double length = GetLength(geodesic, from, to);
    const double known = FindWayByBruteForce(rock, 20, start, end);
    // The graph only offers real ways, so it bounds the shortest one from above. The result may
    // well be shorter, so this is not a test for equality.
    EXPECT_LE(length, known * (1 + 1e-9)) << i;
  }
}

/// Over steep mountains there are many ways of nearly the same length, across hundreds of thin triangles.
/// They come in any size.
TEST(Geodesic, IsTheShortestWayOverMountains) {
  Random random(5);
  for (int i = 0; i < test::Cases(20); ++i) {
    const bool isLarge = i % 4 > 1;
    Soup mountains = test::Sheet(1, 1, isLarge ? 200 : 96, isLarge ? 50 : 12, 3, random);
    // Scales by 1e-3, 10 and 1e5 in turn. Any twelve cases in a row combine each scale with both
    // sheet sizes and both methods.
    for (QORMathPoint& point : mountains.points) point = point * std::pow(10, i % 3 * 4 - 3);
    const auto body = test::MakeBody(mountains);
    QORPolyBodyGeodesic geodesic(body.get());
    geodesic.UseInitialPathMethod(Methods[i % 2]);
    const auto draw = [&] {
      return test::UniformInt(random, 0, static_cast<int>(mountains.points.size()) - 1);
    };
    const int start = draw(), end = draw();
    // The whole sheet is one face here, so a mesh vertex is simply the point number plus one.
    const double length = GetLength(geodesic, {body->GetFace(1), QORPolyMeshPointDef(start + 1)},
                                    {body->GetFace(1), QORPolyMeshPointDef(end + 1)});
    EXPECT_LE(length, FindWayByBruteForce(mountains, 5, start, end) * (1 + 1e-9)) << i;
  }
}

/// Lines that pass the slightly raised point 6 on both sides of it go on nearly as if it were not there. What
/// little they differ decides between two ways, of which the other one is longer by 2e-5.
TEST(Geodesic, TellsWaysOfNearlyTheSameLengthApart) {
  const Soup soup{{{580.6, 0, 0},
                   {581, 1854, 0},
                   {0, 0, 807},
                   {580.6, 0, 806.9},
                   {425, 1853, 515},
                   {580.6, 1854.4, 807},
                   {580.7, 1086, 472.7},
                   {440, 0, 200},
                   {202.9, 0, 525.1}},
                  {{0, 1, 6},
                   {1, 5, 6},
                   {5, 0, 6},
                   {0, 5, 3},
                   {0, 3, 7},
                   {3, 2, 7},
                   {5, 2, 3},
                   {1, 4, 5},
                   {7, 2, 8},
                   {0, 7, 8}}};
  const int start = 4, end = 8;
  // Sides crossed in turn, as soup point numbers, with the place as a fraction from the first to
  // the second. Place .3054 on side 5 to 1 has z = 807 * .6946, about 560.5. Neighbouring entries
  // share a triangle, so known is the length of a real way even though the places are rounded.
  const struct {
    int from, to;
    double place;
  } crossings[] = {{5, 1, .3054}, {5, 6, .441}, {5, 0, .1828}, {5, 3, .455}, {2, 3, .4914}, {2, 7, .4621}};
  double known = 0;
  QORMathPoint last = soup.points[start];
  // The distance must be added before last moves on.
  const auto walkTo = [&](const QORMathPoint& next) { known += last.DistanceTo(next), last = next; };
  for (const auto& [from, to, place] : crossings)
    walkTo(soup.points[from] * (1 - place) + soup.points[to] * place);
  walkTo(soup.points[end]);

  const auto body = test::MakeBody(soup);
  QORPolyBodyGeodesic geodesic(body.get());
  const auto at = [&](int point) {
    return QORPolyCellPoint{body->GetFace(1), QORPolyMeshPointDef(point + 1)};
  };
  // The margin of 1e-6 is well below the 2e-5 between the two ways, so taking the wrong one fails.
  EXPECT_LE(GetLength(geodesic, at(start), at(end)), known * (1 + 1e-6));
}

/// Beside the way, which leads down to a corner and up again, stands a needle. Straight lines can wind around
/// it a hundred million times.
TEST(Geodesic, DoesNotGetLostOnANeedle) {
  const double thickness = 1e-8;
  // The first three triangles form the needle. The last one touches the rest only at the point 9
  // below, so the way must go down to it, 9, and then up to (1, 0, 0), hypot(9, 1).
  const Soup soup{
      {{0, 0, 0}, {thickness, 0, 0}, {0, thickness, 0}, {0, 0, 1}, {0, 0, -9}, {1, 0, 0}, {0, 1, 0}},
      {{0, 1, 3}, {1, 2, 3}, {2, 0, 3}, {1, 0, 4}, {4, 5, 6}}};
  const auto body = test::MakeBody(soup);
  QORPolyBodyGeodesic geodesic(body.get());
  EXPECT_NEAR(GetLength(geodesic, {body->GetFace(1), QORPolyMeshPointDef(1)},
                        {body->GetFace(1), QORPolyMeshPointDef(6)}),
              9 + std::hypot(9, 1), 1e-12);
}

/// Between two solids a wall may have each triangle twice. There are ways without end from one to the other
/// and back.
TEST(Geodesic, DoesNotGetLostBetweenDoubleWalls) {
  constexpr int NbSides = 200;
  Soup disc = test::Prism(test::RegularPolygon(NbSides, 10), 0, 10);
  // Each triangle is added once more, in reverse order, so a side of the prism has four triangles
  // along it instead of two.
  for (std::size_t i = disc.triangles.size(); i > 0; --i) disc.triangles.push_back(disc.triangles[i - 1]);
  const auto body = test::MakeBody(disc);
  QORPolyBodyGeodesic geodesic(body.get());
  const auto find = [&](const QORMathPoint& wanted) {
    const auto isThere = [&](const QORMathPoint& point) { return point.DistanceTo(wanted) < 1e-12; };
    const auto found = std::find_if(disc.points.begin(), disc.points.end(), isThere);
    return QORPolyCellPoint{body->GetFace(1),
                            QORPolyMeshPointDef(static_cast<int>(found - disc.points.begin()) + 1)};
  };
  // Up one side and across the top. The sides lie up to 0.0013 inside the circle.
  EXPECT_NEAR(GetLength(geodesic, find({10, 0, 0}), find({-10, 0, 10})), 30, 0.0013);
}

TEST(Geodesic, PutsPointsNearAVertexOnIt) {
  Random random;
  const auto body = test::MakeBody(test::Sheet(2, 2, 2, 2, 0, random), std::vector<int>(8, 0));
  QORPolyFace* const face = body->GetFace(1);
  // Splits y into a whole part, which selects two grid points one above the other, and a fraction,
  // which becomes the weight of the upper one. For y = 1.3 these are the points at 1 and 2 with
  // weights .7 and .3.
  const auto at = [&](double x, double y) {  // on an upright side of the grid
    QORPolyMeshPointDef point(0, 0, 1 - (y - std::floor(y)), y - std::floor(y));
    QORMathPoint position;
    for (int vertex = 1; SUCCEEDED(face->GetMesh()->GetVertexPosition(vertex, position)); ++vertex)
      for (int i = 0; i < 2; ++i)
        if (position == QORMathPoint(x, std::floor(y) + i, 0)) point.vertices[i] = vertex;
    return QORPolyCellPoint{face, point};
  };
  const QORTolerance tolerance;
  for (const bool snaps : {false, true}) {
    QORPolyBodyGeodesic geodesic(body.get(), snaps ? &tolerance : nullptr);
    // The straight line passes x = 1 at height (1.3 + .7002) / 2 = 1.0001, just above the grid
    // point (1, 1). With a tolerance it is put on that point, which is then the only vertex on the
    // way. Without one it passes by.
    ASSERT_EQ(geodesic.ComputeGeodesic(at(0, 1.3), at(2, 0.7002)), 0);
    const auto* const curve =
        QORIPolyMeshCurve::Cast(Poly::GetCurve(geodesic.GetGeodesicCurves()->GetEdge(1)));
    QORPolyMeshPointDef point;
    int nbOnVertices = 0;
    for (const int vertex : QORPolyCurveVertexIterator(*curve)) {
      curve->GetMeshPoint(vertex, point);
      nbOnVertices += point.GetType() == QORPolyMeshPointDef::Vertex;
    }
    EXPECT_EQ(nbOnVertices, snaps ? 1 : 0);
  }
}

TEST(Geodesic, RefusesWhatItCannotJoin) {
  const Soup box = test::Box({0, 0, 0}, {1, 1, 1});
  const Soup boxes = test::Together({box, test::Box({2, 0, 0}, {3, 1, 1})});
  const auto body = test::MakeBody(boxes), other = test::MakeBody(box);
  QORPolyFace* const face = body->GetFace(1);
  const auto vertex = [&](int number) { return QORPolyCellPoint{face, QORPolyMeshPointDef(number)}; };
  // A point on the first triangle with free weights, so that bad weights can be tried on corners
  // that are valid.
  const auto inside = [&](double a, double b, double c) {
    QORPolyCellPoint point{face, QORPolyMeshPointDef(1, 0, 0, 0, a, b, c)};
    face->GetMesh()->GetTriangle(1, point.point.vertices);
    return point;
  };
  // In order: no cell, a face of another body, an unreachable vertex, vertex numbers out of range,
  // a pair of vertices from different boxes that share no side, and weights that are not finite,
  // negative or all zero. The weights -1, 1, 1 do add up to 1, so the sum alone would not give
  // them away.
  const QORPolyCellPoint refused[] = {
      {},
      {other->GetFace(1), QORPolyMeshPointDef(1)},
      vertex(9),  // on the other box
      vertex(0),
      vertex(-1),
      vertex(100),
      {face, QORPolyMeshPointDef(1, 9, .5, .5)},
      inside(NAN, .5, .5),
      inside(INFINITY, 0, 0),
      inside(-1, 1, 1),
      inside(0, 0, 0),
  };
  for (const auto method : Methods) {
    QORPolyBodyGeodesic geodesic(body.get());
    geodesic.UseInitialPathMethod(method);
    EXPECT_FALSE(geodesic.GetGeodesicCurves());
    ASSERT_EQ(geodesic.ComputeGeodesic(vertex(1), inside(.2, .3, .5)), 0);
    // Kept to show that refused calls, with the bad point at either end, leave the last good
    // result in place.
    const auto result = geodesic.GetGeodesicCurves();
    for (const QORPolyCellPoint& point : refused) {
      EXPECT_EQ(geodesic.ComputeGeodesic(vertex(1), point), E_FAIL);
      EXPECT_EQ(geodesic.ComputeGeodesic(point, vertex(1)), E_FAIL);
    }
    EXPECT_EQ(geodesic.GetGeodesicCurves(), result);
  }

  // An empty body and none at all: construction must work for both, and the query has to fail.
  for (const auto& bad : {QORPolyBody::New(), zul::SharedPtr<QORPolyBody>()})
    EXPECT_EQ(QORPolyBodyGeodesic(bad.get()).ComputeGeodesic({}, {}), E_FAIL);
}

/// The switch is read when the library is loaded, so it takes a process of its own. Ways then stay on the
/// sides of triangles, or are straight where these lie flat, as the method says.
TEST(GeodesicDeathTest, StaysOnSidesWithoutRefinement) {
  // In this style the child process starts the program afresh instead of going on from a fork, so
  // the library is loaded again and reads the switch.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Must come before the child starts, as the child takes over the environment of this process.
  setenv("PolyGeodesic_SkipRefinement", "", 1);
  const auto follows = [](QORPolyBodyGeodesic::InitialPathMethod method) {
    Random random;
    const auto body = test::MakeBody(test::Sheet(8, 8, 8, 8, 0, random));
    QORPolyFace* const face = body->GetFace(1);
    QORPolyBodyGeodesic geodesic(body.get());
    geodesic.UseInitialPathMethod(method);
    const QORPolyCellPoint start{face, QORPolyMeshPointDef(1)}, end{face, QORPolyMeshPointDef(60)};
    const double length = GetLength(geodesic, start, end);
    const auto* const curve =
        QORIPolyMeshCurve::Cast(Poly::GetCurve(geodesic.GetGeodesicCurves()->GetEdge(1)));
    QORPolyMeshPointDef point;
    bool staysOnVertices = true;
    for (const int vertex : QORPolyCurveVertexIterator(*curve)) {
      curve->GetMeshPoint(vertex, point);
      staysOnVertices &= point.GetType() == QORPolyMeshPointDef::Vertex;
    }
    const bool isStraight = length < GetPosition(start).DistanceTo(GetPosition(end)) * (1 + 1e-9);
    // The way must be either straight or on vertices throughout, not both or neither, and straight
    // for just the one method.
    return isStraight != staysOnVertices && isStraight == (method == QORPolyBodyGeodesic::ImprovedFMMMethod);
  };
  // Only the exit code comes back from the child, so the answer is turned into 0 or 1.
  for (const auto method : Methods)
    EXPECT_EXIT(std::exit(follows(method) ? 0 : 1), testing::ExitedWithCode(0), "");
  unsetenv("PolyGeodesic_SkipRefinement");
  // This process loaded the library without the switch, so the Dijkstra way is refined here and
  // leaves the vertices. That shows the switch made the difference.
  EXPECT_FALSE(follows(QORPolyBodyGeodesic::DijkstraMethod));
}

}  // namespace
