/*
 * Answers questions about bars that one face mesh cannot settle alone, because a point on an edge
 * or a body vertex appears in several faces, under a vertex number of its own in each. The helpers
 * go from one such number to its images in the surrounding faces, and give a point the same name
 * wherever it is met. The checks for pinching and for double bars compare these names and images;
 * the other functions read ends, corners and neighbors, and estimate how many triangles a
 * refinement would add.
 */
#include "BarOpsBars.h"

#include <cmath>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyCellQueries.h"
#include "QORPolyEdgeVertexFacetNeighborhoodIterator.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"

namespace {

/// Whether `test(face, vertex)` holds somewhere where the vertex lies on an edge or a body vertex.
template <class Test>
bool AnyImage(const QORPolyFace& face, int vertex, Test test) {
  QORPolyCell* cell;
  int number;
  // A failed lookup ends in false, which callers cannot tell from a vertex without a fitting
  // image.
  if (FAILED(face.GetSurfaceVertexCellLayer()->GetCell(vertex, cell, number))) return false;
  for (QORPolyEdgeVertexFacetNeighborhoodIterator around(cell->CastToEdge(), number); !around.End(); ++around)
    if (test(*around.GetFace(), around.GetSurfaceVertex())) return true;
  for (QORPolyVertexFacetNeighborhoodIterator around(cell->CastToVertex()); !around.End(); ++around)
    if (test(*around.GetFace(), around.GetSurfaceVertex())) return true;
  return false;
}

/// A point of a body: the tag of the lowest cell that has it, and its number there.
using PointName = std::pair<unsigned, int>;

PointName NameOf(const QORPolyFace& face, int vertex) {
  QORPolyCell* cell;
  int number;
  if (FAILED(face.GetSurfaceVertexCellLayer()->GetCell(vertex, cell, number))) return {};
  // A body vertex is named by its tag alone, with 0 for the number, so that all faces agree on it.
  // On an edge the number is needed to tell its points apart.
  return {cell->GetTag(), cell->CastToVertex() ? 0 : number};
}

/// Calls `test(first, second)` with the names of the other two corners of each triangle around a vertex, in
/// all faces that have it, until one holds.
template <class Test>
bool AnyTriangleAround(const QORPolyFace& face, int vertex, QORRawCollint& triangles, Test test) {
  // False from AnyImage may mean that no image passed or that there was none. This flag separates
  // the two, so that a vertex inside the face is still tested, in its own mesh.
  bool isOnBorder = false;
  const auto anyIn = [&](const QORPolyFace& around, int image) {
    isOnBorder = true;
    const QORIPolyMesh* const mesh = around.GetMesh();
    if (!mesh) return false;
    mesh->GetTriangleNeighborsOfVertex(image, triangles);
    return std::any_of(triangles.begin(), triangles.end(), [&](int triangle) {
      int a, b, c;
      mesh->GetTriangle(triangle, a, b, c);
      // The third corner stands in for the vertex itself. With corners 7, 4, 9 around vertex 7 the
      // names are those of 9 and 4; around 9 they are those of 7 and 4.
      return test(NameOf(around, a == image ? c : a), NameOf(around, b == image ? c : b));
    });
  };
  return AnyImage(face, vertex, anyIn) || (!isOnBorder && anyIn(face, vertex));
}

}  // namespace

bool BarOps::WouldPinchAcrossFaces(const QORPolyBodyBarLight& bar) {
  QORPolyFace* face;
  int a, b;
  if (FAILED(bar.GetFirstFaceInformation(face, a, b))) return false;
  // With both ends inside the face, all triangles around them belong to this one mesh, so there is
  // nothing across faces to find.
  if (NameOf(*face, a).first == face->GetTag() && NameOf(*face, b).first == face->GetTag()) return false;

  // One end's surroundings are listed, and those of the other end looked up. An end inside the face has
  // fewer.
  if (NameOf(*face, b).first == face->GetTag()) std::swap(a, b);
  std::vector<PointName> points, wings;
  std::vector<std::pair<PointName, PointName>> bars;
  QORRawCollint triangles;
  AnyTriangleAround(*face, a, triangles, [&](const PointName& first, const PointName& second) {
    points.insert(points.end(), {first, second});
    bars.push_back(std::minmax(first, second));
    // Never holding makes the search visit all triangles, which is what collecting needs.
    return false;
  });
  HoldsInAllFaces(bar, [&](const QORPolyFace& beside, int first, int second) {
    beside.GetMesh()->GetTriangleNeighborsOfBar(first, second, triangles);
    for (const int triangle : triangles)
      wings.push_back(NameOf(beside, GetOppositeVertex(*beside.GetMesh(), triangle, first, second)));
    return true;
  });
  // The corners opposite the bar are neighbors of both ends by nature and must not count as a
  // pinch. They stay in `bars`, since a bar between two of them can still face both ends.
  std::erase_if(points,
                [&](const PointName& point) { return std::ranges::find(wings, point) != wings.end(); });
  std::ranges::sort(points);
  std::ranges::sort(bars);
  // Merging the ends would pinch if they share a further neighbor or face the same bar. For
  // triangles a, p, q and b, p, q, the two would fall onto each other even where p and q are both
  // wings.
  return AnyTriangleAround(*face, b, triangles, [&](const PointName& first, const PointName& second) {
    return std::ranges::binary_search(points, first) || std::ranges::binary_search(points, second) ||
           std::ranges::binary_search(bars, std::pair<PointName, PointName>(std::minmax(first, second)));
  });
}

// Looks for a triangle that has images of both points in one face. Both must lie on edges or body
// vertices, as a point inside a face has no image elsewhere.
bool BarOps::AreJoinedElsewhere(const QORPolyFace& face, int a, int b) {
  QORRawCollint triangles;
  return AnyImage(face, a, [&](const QORPolyFace& other, int first) {
    return AnyImage(face, b, [&](const QORPolyFace& same, int second) {
      // Both images must be in the same face to form a bar there. The given pair in its own face
      // is left out, but other images in that face count, as along a seam.
      if (&same != &other || (&other == &face && first == a && second == b) || !other.GetMesh()) return false;
      other.GetMesh()->GetTriangleNeighborsOfBar(first, second, triangles);
      return !triangles.IsEmpty();
    });
  });
}

// The numbers of a bar count in the mesh if its cell is a face and in the curve if it is an edge.
// On false, `first` may already have been overwritten.
bool BarOps::GetEnds(const QORPolyBodyBarLight& bar, QORMathPoint& first, QORMathPoint& second) {
  const auto read = [&](const auto* geometry) {
    return geometry && SUCCEEDED(geometry->GetVertexPosition(bar.first, first)) &&
           SUCCEEDED(geometry->GetVertexPosition(bar.second, second));
  };
  if (!bar.cell) return false;
  const QORPolyFace* const face = bar.cell->CastToFace();
  return face ? read(face->GetMesh()) : read(Poly::GetCurve(bar.cell->CastToEdge()));
}

// The triangle must have both a and b: the last corner is returned untested. With corners 4, 7, 9
// and the bar 7, 4 the result is 9.
int BarOps::GetOppositeVertex(const QORIPolyMesh& mesh, int triangle, int a, int b) {
  int corners[3] = {};
  mesh.GetTriangle(triangle, corners);
  return corners[0] != a && corners[0] != b   ? corners[0]
         : corners[1] != a && corners[1] != b ? corners[1]
                                              : corners[2];
}

void BarOps::GetNeighbors(const QORIPolyMesh& mesh, int vertex, QORRawCollint& triangles,
                          std::vector<int>& neighbors) {
  mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
  neighbors.clear();
  for (const int triangle : triangles) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    for (const int corner : corners)
      if (corner != vertex) neighbors.push_back(corner);
  }
  // Two triangles that share a bar at the vertex both report its other end, so 1, 2, 2, 3 has to
  // become 1, 2, 3. The result is in ascending order.
  std::sort(neighbors.begin(), neighbors.end());
  neighbors.erase(std::unique(neighbors.begin(), neighbors.end()), neighbors.end());
}

bool BarOps::IsTooFine(const QORPolyBody& body, double length) {
  constexpr double MostNewTriangles = 5e7;
  constexpr double SquareAreaOfEquilateral = 0.1875;  // the most that sides of length 1 enclose
  double count = 0;                                   // a lower bound
  for (const QORPolyFace* const face : body.GetFaces()) {
    if (!Poly::IsFullyEditable(face->GetSurface())) continue;
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      QORMathPoint a, b, c;
      face->GetMesh()->GetTrianglePoints(triangle, a, b, c);
      const QORMathVector u = (b - a) / length, v = (c - a) / length;
      const double squareArea = 0.25 * (u ^ v).SquareNorm();
      // A triangle needs at least as many pieces as its area holds largest ones, and as one side
      // holds lengths. An equilateral one with sides of 4 lengths has a square area of 48; 48 /
      // 0.1875 is 256, whose root is 16, so it adds 15. The 1.0 keeps small triangles from
      // lowering the sum.
      count +=
          std::sqrt(std::max({squareArea / SquareAreaOfEquilateral, u.SquareNorm(), v.SquareNorm(), 1.0})) -
          1;
    }
  }
  // Written as a negation so that a count that is not a number is too fine as well.
  return !(count <= MostNewTriangles);
}
