#include <gtest/gtest.h>

#include <numbers>

#include "Bodies.h"
#include "QORIPolyMeshCurve.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyGeodesic.h"
#include "QORPolyCellPoint.h"
#include "QORPolyCellQueries.h"

namespace {

using test::Random;
using test::Soup;

/// A random point on a face: inside a triangle, on a side or at a corner.
QORPolyCellPoint RandomPoint(const QORPolyBody& body, Random& random) {
  QORPolyFace* const face = body.GetFace(test::UniformInt(random, 1, body.GetNbFaces()));
  QORPolyCellPoint result{face, {}};
  result.point.triangle = test::UniformInt(random, 1, face->GetMesh()->GetNbTriangles());
  face->GetMesh()->GetTriangle(result.point.triangle, result.point.vertices);
  double sum = 0;
  for (double& weight : result.point.weights) {
    weight = test::UniformInt(random, 0, 3) ? test::Uniform(random, 0.01, 1) : 0;
    sum += weight;
  }
  if (sum == 0) sum = result.point.weights[0] = 1;
  for (double& weight : result.point.weights) weight /= sum;
  return result;
}
QORMathPoint GetPosition(const QORPolyCellPoint& point) {
  QORMathPoint position;
  point.point.GetPosition(*point.cell->CastToFace()->GetMesh(), position);
  return position;
}

/// Both points lie on one triangle of the mesh, and so does the bar between them.
bool IsOnMesh(const QORIPolyMesh& mesh, const QORPolyMeshPointDef& a, const QORPolyMeshPointDef& b) {
  QORRawCollint triangles;
  mesh.GetTriangleNeighborsOfVertex(a.vertices[0], triangles);
  return std::any_of(triangles.begin(), triangles.end(), [&](int triangle) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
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
      if (vertex == curve->GetFirstVertex())
        EXPECT_LT(position.DistanceTo(last), 1e-12);
      else
        EXPECT_TRUE(IsOnMesh(*curve->GetMesh(), previous, point));
      length += position.DistanceTo(last);
      last = position;
      previous = point;
    }
    QORMathPoint corner;
    Poly::GetPosition(edge->GetEndVertex(), corner);
    EXPECT_EQ(corner, last);
  }
  EXPECT_LT(last.DistanceTo(end), 1e-12);
  return length;
}

double GetLength(QORPolyBodyGeodesic& geodesic, const QORPolyCellPoint& start, const QORPolyCellPoint& end) {
  const QORMathPoint from = GetPosition(start), to = GetPosition(end);
  EXPECT_EQ(geodesic.ComputeGeodesic(start, end), 0);
  const double length = CheckedLength(*geodesic.GetGeodesicCurves(), from, to);
  EXPECT_EQ(geodesic.ComputeGeodesic(end, start), 0);
  EXPECT_NEAR(CheckedLength(*geodesic.GetGeodesicCurves(), to, from), length, 1e-12 * length);
  EXPECT_GE(length, from.DistanceTo(to) * (1 - 1e-12));
  return length;
}

constexpr QORPolyBodyGeodesic::InitialPathMethod Methods[] = {QORPolyBodyGeodesic::DijkstraMethod,
                                                              QORPolyBodyGeodesic::ImprovedFMMMethod};

TEST(Geodesic, IsStraightOnAFlatSheet) {
  Random random(1);
  for (int i = 0; i < test::Cases(100); ++i) {
    const int n = test::UniformInt(random, 1, 30);
    Soup sheet = test::Sheet(n, n, n, n, 0, random);
    for (QORMathPoint& point : sheet.points)
      if (test::UniformInt(random, 0, 1) && point.x > 0 && point.x < n && point.y > 0 && point.y < n)
        point += QORMathVector(test::Uniform(random, -.3, .3), test::Uniform(random, -.3, .3), 0);
    sheet = test::Moved(sheet, test::RandomMotion(random));
    std::vector<int> faces;
    for (std::size_t t = 0; t < sheet.triangles.size(); ++t) faces.push_back(static_cast<int>(t / (3 * n)));
    const auto body = test::MakeBody(sheet, faces);
    QORPolyBodyGeodesic geodesic(body.get());
    for (int j = 0; j < 20; ++j) {
      geodesic.UseInitialPathMethod(Methods[j % 2]);
      const QORPolyCellPoint start = RandomPoint(*body, random), end = RandomPoint(*body, random);
      const double straight = GetPosition(start).DistanceTo(GetPosition(end));
      EXPECT_NEAR(GetLength(geodesic, start, end), straight, 1e-11 * n) << i << " " << j << " " << n;
    }
  }
}

/// All straight ways over the cube of side 1 from one point to another, found by rolling the cube over a plane.
/// It leaves the print of `end` in each square where that lies below, and the straight line to it counts when
/// it leads through the squares that the cube rolled over.
class RollingCube {
 public:
  RollingCube(const QORMathPoint& start, const QORMathPoint& end) : _end(end) {
    for (int axis = 0; axis < 3 && lengths.empty(); ++axis)
      for (const double side : {0., 1.}) {
        if (std::abs(start[axis] - side) > 1e-12) continue;
        QORMathVector up, u, v;
        up[axis] = side ? -1 : 1;
        u[(axis + 1) % 3] = 1;
        v[(axis + 2) % 3] = 1;
        QORMathPoint corner;
        corner[axis] = side;
        const QORMathVector in = start - corner;
        _x = in * u, _y = in * v;
        Roll(corner, u, v, up, 0, 0);
        break;
      }
    std::sort(lengths.begin(), lengths.end());
  }
  std::vector<double> lengths;

 private:
  struct Gate {
    double x0, y0, x1, y1;
  };
  /// The square (x, y) is below; its corner and its axes in the frame of the cube.
  void Roll(const QORMathPoint& corner, const QORMathVector& u, const QORMathVector& v, const QORMathVector& up,
            int x, int y) {
    const QORMathVector to = _end - corner;
    if (std::abs(to * up) < 1e-12) Count(x + to * u, y + to * v);
    if (_gates.size() == 4) return;
    const auto roll = [&](const Gate& gate, auto... state) {
      _gates.push_back(gate);
      Roll(state...);
      _gates.pop_back();
    };
    const double l = x, b = y, r = x + 1, t = y + 1;
    roll(Gate{r, b, r, t}, corner + u, up, v, -u, x + 1, y);
    roll(Gate{l, b, l, t}, corner + up, -up, v, u, x - 1, y);
    roll(Gate{l, t, r, t}, corner + v, u, up, -v, x, y + 1);
    roll(Gate{l, b, r, b}, corner + up, u, -up, v, x, y - 1);
  }
  void Count(double x, double y) {
    for (const Gate& gate : _gates) {
      const bool upright = gate.x0 == gate.x1;
      const double t = upright ? (gate.x0 - _x) / (x - _x) : (gate.y0 - _y) / (y - _y);
      const double at = upright ? _y + t * (y - _y) - gate.y0 : _x + t * (x - _x) - gate.x0;
      if (!(t >= -1e-12 && t <= 1 + 1e-12 && at >= -1e-12 && at <= 1 + 1e-12)) return;
    }
    lengths.push_back(std::hypot(x - _x, y - _y));
  }

  QORMathPoint _end;
  double _x = 0, _y = 0;
  std::vector<Gate> _gates;
};

TEST(Geodesic, UnfoldsACube) {
  Random random(2);
  for (int n : {0,2,8,32}) {
    Soup cube = test::Box({0, 0, 0}, {1, 1, 1});
    if (n) { cube = {}; 
      for (int axis=0; axis<3; ++axis) for (int side=0; side<2;++side) {
        Soup s = test::Sheet(1,1,n,n,0,random);
        for (auto& p : s.points) { QORMathPoint q; q[(axis+1)%3]=p.x; q[(axis+2)%3]=p.y; q[axis]=side; p=q; }
        cube = test::Together({cube, side ? s : test::Reversed(s)});
      }
      cube = test::Welded(cube);
    }
    const auto body = test::MakeBody(cube, test::SidesOfBox(cube));
    QORPolyBodyGeodesic geodesic(body.get());
    int notShortest=0, wrong=0; double worst=1, sum=0; const int N=2000;
    for (int i = 0; i < N; ++i) {
      const QORPolyCellPoint start = RandomPoint(*body, random), end = RandomPoint(*body, random);


      geodesic.UseInitialPathMethod(Methods[1]);
      const double length = GetLength(geodesic, start, end);
      const auto lengths = RollingCube(GetPosition(start), GetPosition(end)).lengths;
      if (std::none_of(lengths.begin(), lengths.end(), [&](double x){return std::abs(x-length)<1e-10;})) {
        if (!wrong++) std::cout << length << " " << lengths.size() << " " << GetPosition(start) << GetPosition(end) << "\n"; }
      if (lengths.empty()) continue;
      worst = std::max(worst, length/lengths[0]); sum += length/lengths[0]; notShortest += length > lengths[0]+1e-9;
    }
    std::cout << n << " wrong " << wrong << " not shortest " << notShortest << " worst " << worst << " mean " << sum/N << std::endl;
  }
}

}  // namespace
