/*
 * Turns the faces of a body into one list of points and one of triangles, numbered across all
 * meshes, and tests whether that surface closes. Build joins points within a root mesh and, on
 * request, along the body's vertices and edges; JoinByPosition can then merge points at equal
 * positions. IsEven and IsBalanced examine the sides of triangles that are not walls, so their
 * answers depend on the joining done before. Point numbers start at 1, while `points` is indexed
 * from 0.
 */
#include "JoinedMesh.h"

#include <algorithm>
#include <atomic>
#include <numeric>

#include "PolyForEachRange.h"
#include "PolyLargeArray.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyFaceIteratorImpl.h"
#include "QORPolySubMesh.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"

using namespace Poly::Bodies;

namespace {

// Each step can be undone, so different numbers give different results, and sums or XORs of
// several hardly ever cancel by accident.
std::uint64_t Scramble(std::uint64_t number) {
  number = (number ^ number >> 30) * 0xbf58476d1ce4e5b9u;
  number = (number ^ number >> 27) * 0x94d049bb133111ebu;
  return number ^ number >> 31;
}

/// Calls `act` for each side of the triangles that bound something, with the lower point, the higher one, and
/// whether the side runs upwards.
template <class Act>
void ForEachBar(std::span<const JoinedMesh::Triangle> triangles, const Act& act) {
  for (const JoinedMesh::Triangle& triangle : triangles)
    if (!triangle.isWall)
      for (int i = 0; i < 3; ++i) {
        const int a = triangle.corners[i], b = triangle.corners[(i + 1) % 3];
        if (a != b) act(std::min(a, b), std::max(a, b), a < b);
      }
}

}  // namespace

// Parts use the vertex numbers of their root, so one table per root joins the faces on its parts
// without any grouping.
const QORIPolyMesh* JoinedMesh::GetRoot(const QORPolyFace& face) {
  QORIPolyMesh* mesh = face.GetMesh();
  while (const auto* const part = QORPolySubMesh::Cast(mesh)) mesh = part->GetParent();
  return mesh;
}

// A table entry is 0 for a vertex without a point, a negated group number from GroupSharedPoints,
// or the number of its point. The tables need their sizes before grouping, which checks vertices
// against them.
HRESULT JoinedMesh::Build(const QORPolyBody& body, bool byCells) {
  for (const QORPolyFace* const face : body.GetFaces()) {
    const QORIPolyMesh* const mesh = GetRoot(*face);
    if (!mesh) return E_FAIL;
    _tables[mesh].Resize(mesh->GetMaxVertexIndex());
  }
  std::size_t nbPoints = 0;
  for (const auto& table : _tables) nbPoints += table.second.Size();
  Poly::ReserveLarge(points, nbPoints, Poly::AllThreads);
  Poly::DisjointSets groups = byCells ? GroupSharedPoints(body) : Poly::DisjointSets(1);
  std::vector<int> pointOfGroup(groups.Size());
  std::vector<bool> hasTriangle;
  Poly::ReserveLarge(triangles, Poly::GetNbFacets(body), Poly::AllThreads);
  for (QORPolyFaceIteratorImpl faces(&body); !faces.End(); ++faces) {
    const QORIPolyMesh& mesh = *faces.GetFace()->GetMesh();
    QORRawCollint& table = _tables[GetRoot(*faces.GetFace())];
    const std::span<Triangle> added = AddTriangles(mesh, faces.GetFaceOrientation());
    if (static_cast<int>(hasTriangle.size()) <= table.Size()) hasTriangle.resize(table.Size() + 1);
    for (const Triangle& triangle : added)
      for (const int corner : triangle.corners) hasTriangle[corner] = true;

    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
      if (!hasTriangle[vertex]) continue;
      hasTriangle[vertex] = false;  // for the next face
      // The first vertex of a group to come by supplies the position for all. If entry -3 belongs
      // to a group represented by 2 and there are four points so far, the vertex becomes point 5,
      // and a later vertex with entry -2 gets 5 too.
      int& point = table[vertex] < 0 ? pointOfGroup[groups.Find(-table[vertex])] : table[vertex];
      if (point == 0) {
        if (FAILED(mesh.GetVertexPosition(vertex, points.emplace_back()))) return E_FAIL;
        point = static_cast<int>(points.size());
      }
      table[vertex] = point;
    }
    for (Triangle& triangle : added)
      for (int& corner : triangle.corners) corner = table[corner];
  }
  return S_OK;
}

Poly::DisjointSets JoinedMesh::GroupSharedPoints(const QORPolyBody& body) {
  Poly::DisjointSets groups(1);  // 0 is no group
  const auto enter = [&](const QORPolyFace* face, int vertex, int group) {
    QORRawCollint& table = _tables[GetRoot(*face)];
    if (vertex < 1 || vertex > table.Size()) return;
    // A vertex that was entered before ties both groups together, as where the end of an edge is
    // also a body vertex.
    if (table[vertex])
      groups.Unite(-table[vertex], group);
    else
      table[vertex] = -group;
  };
  for (const QORPolyVertex* const vertex : body.GetVertices()) {
    const int group = groups.Add();
    for (QORPolyVertexFacetNeighborhoodIterator around(vertex); !around.End(); ++around)
      enter(around.GetFace(), around.GetSurfaceVertex(), group);
  }
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    // Row r of each line on this edge gets the same group, which is how the faces meet: with
    // groups 0 to 4 taken, row 1 is group 5 on each face and row 2 is group 6.
    const int beforeRows = groups.Size() - 1;
    for (const auto& use : edge->GetUses()) {
      const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
      if (!use.face || !line) continue;
      for (const int row : QORPolyCurveVertexIterator(*line)) {
        while (groups.Size() <= beforeRows + row) groups.Add();
        enter(use.face, line->GetSurfaceVertex(row), beforeRows + row);
      }
    }
  }
  return groups;
}

std::span<JoinedMesh::Triangle> JoinedMesh::AddTriangles(const QORIPolyMesh& mesh, int orientation) {
  const std::size_t first = triangles.size();
  for (const int number : QORIPolyMeshTriangleIterator(mesh)) {
    Triangle triangle{{}, orientation == 0};
    mesh.GetTriangle(number, triangle.corners.data());
    // Swapping two corners reverses the triangle: (4, 7, 9) becomes (4, 9, 7).
    if (orientation < 0) std::swap(triangle.corners[1], triangle.corners[2]);
    triangles.push_back(triangle);
  }
  return std::span(triangles).subspan(first);
}

std::vector<bool> JoinedMesh::FindOpenPoints() const {
  // Around a point inside a closed mesh every neighbour is once the next corner of a triangle and once the
  // one before. Sums of scrambled numbers show where that is not so, without any list of bars. Walls count by
  // themselves, since none of them closes the surface.
  std::vector<std::uint64_t> sums(points.size());
  // Around p, the triangles (p, a, b), (p, b, c) and (p, c, a) add a - b, b - c and c - a in
  // scrambled form, which gives 0 even if the unsigned sums wrap. Plain numbers could cancel at an
  // open point, as in 2 - 5 + 6 - 3.
  for (const Triangle& triangle : triangles) {
    const std::uint64_t factor = triangle.isWall ? Scramble(1) : 1;
    for (int i = 0; i < 3; ++i)
      sums[triangle.corners[i] - 1] +=
          factor * (Scramble(triangle.corners[(i + 1) % 3]) - Scramble(triangle.corners[(i + 2) % 3]));
  }
  std::vector<bool> open(points.size());
  for (std::size_t i = 0; i < sums.size(); ++i) open[i] = sums[i] != 0;
  return open;
}

void JoinedMesh::JoinByPosition() {
  const std::vector<bool> open = FindOpenPoints();
  std::vector<int> order;
  for (std::size_t i = 0; i < points.size(); ++i)
    if (open[i]) order.push_back(static_cast<int>(i));
  // Ties are sorted by index, so the first of several equal points is the lowest and first[i]
  // never exceeds i. The renumbering below relies on this.
  std::sort(order.begin(), order.end(), [&](int a, int b) {
    const QORMathPoint &p = points[a], &q = points[b];
    return p.x != q.x ? p.x < q.x : p.y != q.y ? p.y < q.y : p.z != q.z ? p.z < q.z : a < b;
  });
  std::vector<int> first(points.size());
  std::iota(first.begin(), first.end(), 0);
  for (std::size_t i = 1; i < order.size(); ++i)
    if (points[order[i]] == points[order[i - 1]]) first[order[i]] = first[order[i - 1]];

  // With points 0 and 2 equal among four, first is {0, 1, 0, 3} and now becomes {0, 1, 2, 1, 3}.
  // Points can move down within the same array because count never passes i.
  std::vector<int> now(points.size() + 1);
  int count = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (first[i] == static_cast<int>(i)) {
      points[count] = points[i];
      now[i + 1] = ++count;
    } else {
      now[i + 1] = now[first[i] + 1];
    }
  }
  points.resize(count);
  for (Triangle& triangle : triangles)
    for (int& corner : triangle.corners) corner = now[corner];
}

template <class Test>
bool JoinedMesh::TestBars(Test test) const {
  // Bars sorted by their lower end, by counting; the few at one point are then compared with each other.
  struct Bar {
    int other, direction;
  };
  // After the running sum, the bars of point p lie from start[p] up to but not including start[p +
  // 1]. For three points, bars 1-2, 1-3 and 2-3 give {0, 0, 2, 3, 3}.
  std::vector<int> start(points.size() + 2);
  ForEachBar(triangles, [&](int low, int, bool) { ++start[low + 1]; });
  std::partial_sum(start.begin(), start.end(), start.begin());
  std::vector<Bar> bars = Poly::LargeArray<Bar>(start.back(), Poly::AllThreads);
  std::vector<int> end(start);
  ForEachBar(triangles, [&](int low, int high, bool isUp) { bars[end[low]++] = {high, isUp ? 1 : -1}; });
  const auto testAt = [&](std::size_t low) {
    const auto from = bars.begin() + start[low], to = bars.begin() + start[low + 1];
    std::sort(from, to, [](const Bar& a, const Bar& b) { return a.other < b.other; });
    for (auto bar = from; bar != to;) {
      // sum is how many more sides run up than down; two triangles that meet with the same
      // orientation give count 2 and sum 0.
      int count = 0, sum = 0;
      for (const int other = bar->other; bar != to && bar->other == other; ++bar)
        ++count, sum += bar->direction;
      if (!test(count, sum)) return false;
    }
    return true;
  };
  std::atomic<bool> passes = true;
  constexpr std::size_t PointsPerTask = 4096;
  Poly::ForEachRange(points.size(), PointsPerTask, [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end && passes; ++i)
      if (!testAt(i + 1)) passes = false;
  });
  return passes;
}

std::uint64_t JoinedMesh::GetCodeOfBar(int a, int b) {
  return Scramble(static_cast<std::uint64_t>(std::min(a, b)) << 32 | static_cast<unsigned>(std::max(a, b)));
}

bool JoinedMesh::IsEven() const {
  // An open mesh is known without any list of bars.
  constexpr std::size_t TrianglesPerTask = 1 << 14;
  std::atomic<std::uint64_t> rest = 0;
  Poly::ForEachRange(triangles.size(), TrianglesPerTask, [&](std::size_t begin, std::size_t end, unsigned) {
    std::uint64_t ofRange = 0;
    ForEachBar(std::span(triangles).subspan(begin, end - begin),
               [&](int low, int high, bool) { ofRange ^= GetCodeOfBar(low, high); });
    rest ^= ofRange;
  });
  // Bars used an even number of times cancel in the XOR, so a remainder proves an odd one. Zero is
  // no proof, since different codes can cancel by chance, so the bars are then counted.
  if (rest != 0) return false;
  return TestBars([](int count, int) { return count % 2 == 0; });
}
// Stricter than IsEven: a bar whose two sides both run up has an even count but a sum of 2.
bool JoinedMesh::IsBalanced() const {
  return TestBars([](int, int sum) { return sum == 0; });
}
