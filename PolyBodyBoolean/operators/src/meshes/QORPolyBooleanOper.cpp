/*
 * Computes the union, intersection or subtraction of two triangle meshes and writes it into the
 * first. Both are gathered into one list of welded points and triangles, an arrangement cuts the
 * triangles where they meet, and the windings of each operand tell which regions belong to the
 * result. The boundary of these regions is then written back, vertices before triangles, since the
 * triangles refer to them. Origin lists lead from each piece back to its operand and triangle.
 */
#include "QORPolyBooleanOper.h"

#include "PolyBoolean3DBoundary.h"
#include "PolyBoolean3DPropagator.h"
#include "PolyExceptionHR.h"
#include "PolyWeldPoints.h"
#include "QORExpRounding.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshArrangement.h"

namespace {

using Poly::ThrowIfFailed;
using ResultBoundary = Poly::Boolean3D::Boundary;

/// A vertex or a triangle of an operand.
struct Origin {
  int operand, number;
};

/// The triangles of both operands that have an area, on one point for each position.
struct Input {
  Poly::MeshArrangement::MeshAccess mesh;
  std::vector<Origin> triangles;
  std::vector<Origin> vertices;
  std::vector<int> pointOfVertex;  ///< beside `vertices`

  Input(const QORIPolyMesh& first, const QORIPolyMesh& second) {
    const QORIPolyMesh* const operands[2] = {&first, &second};
    for (int operand = 0; operand < 2; ++operand) Append(*operands[operand], operand);
    pointOfVertex = Poly::WeldPoints(mesh.points);
    for (auto& corners : mesh.corners)
      for (int& corner : corners) corner = pointOfVertex[corner];
  }

  void Append(const QORIPolyMesh& source, int operand) {
    // Maps vertex numbers, which start at 1 and may have gaps, to the joint list. If vertex 2 of 3
    // can't be read, the first mesh gives {-1, 0, -1, 1}, and the second goes on at 2.
    std::vector<int> places(source.GetMaxVertexIndex() + 1, -1);
    for (int vertex = 1; vertex <= source.GetMaxVertexIndex(); ++vertex) {
      QORMathPoint position;
      if (FAILED(source.GetVertexPosition(vertex, position))) continue;
      if (!position.IsFinite()) Poly::ThrowExceptionHR(E_INVALIDARG);
      places[vertex] = static_cast<int>(vertices.size());
      vertices.push_back({operand, vertex});
      mesh.points.push_back(position);
    }
    const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
    for (const int triangle : QORIPolyMeshTriangleIterator(source)) {
      std::array<int, 3> c;
      ThrowIfFailed(source.GetTriangle(triangle, c.data()));
      for (int& corner : c) corner = places[corner];
      if (arithmetic.AreColinear(mesh.points[c[0]], mesh.points[c[1]], mesh.points[c[2]])) continue;
      mesh.corners.push_back(c);
      // The first mesh counts as {1, 0} and the second as {0, 1}, which keeps their windings apart
      // in Classify. `triangles` must grow in step with `corners`, as pieces find their origin by
      // that index.
      mesh.multiplicities.push_back({1 - operand, operand});
      triangles.push_back({operand, triangle});
    }
  }
};

bool IsInside(QORPolyBoolean::BooleanOperation operation, bool inFirst, bool inSecond) {
  if (operation == QORPolyBoolean::eBooleanUnion) return inFirst || inSecond;
  // The region must be in the first operand; `inSecond` has to be true for an intersection and
  // false for a subtraction.
  return inFirst && inSecond == (operation == QORPolyBoolean::eBooleanIntersection);
}

ResultBoundary Classify(const QORPolyMeshArrangement& arrangement,
                        QORPolyBoolean::BooleanOperation operation) {
  const Poly::Boolean3D::Propagator propagator(arrangement, Poly::AllThreads);
  std::vector<bool> isInside;
  // Only a positive winding counts as inside, so a region with winding -1 is outside.
  for (const auto& winding : propagator.PropagateWinding())
    isInside.push_back(IsInside(operation, winding.first > 0, winding.second > 0));
  ResultBoundary boundary = ApplyClassification(arrangement, propagator, isInside, Poly::AllThreads);
  AddVerticesWithCoords(boundary, arrangement, 0.0, Poly::AllThreads);
  return boundary;
}

/// Returns the vertex of the first mesh for each point of the boundary.
std::vector<int> TransferVertices(const Input& input, const QORPolyMeshArrangement& arrangement,
                                  const ResultBoundary& boundary, QORIPolyMesh& first) {
  std::vector<int> vertexOfPoint(arrangement.GetNbPoints()), vertices;
  // Runs backwards so that the lowest vertex wins where several of the first mesh share a point; 0
  // means it has none there.
  for (std::size_t i = input.vertices.size(); i-- > 0;)
    if (input.vertices[i].operand == 0) vertexOfPoint[input.pointOfVertex[i]] = input.vertices[i].number;
  for (std::size_t i = 0; i < boundary.points.size(); ++i) {
    int& vertex = vertexOfPoint[boundary.origins[i]];
    // The reference puts the new number into the table, so a further boundary point of the same
    // origin reuses it.
    if (vertex == 0) ThrowIfFailed(first.AddVertex(boundary.points[i], vertex));
    vertices.push_back(vertex);
  }
  return vertices;
}

void TransferTriangles(const Input& input, const QORPolyMeshArrangement& arrangement,
                       const ResultBoundary& boundary, const std::vector<int>& vertices, QORIPolyMesh& first) {
  std::vector<bool> stays(first.GetMaxTriangleIndex() + 1);
  for (const ResultBoundary::Triangle& triangle : boundary.triangles) {
    if (triangle.IsGone()) continue;
    const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(triangle.piece);
    const Origin origin = input.triangles[piece.origin];
    // A piece with the same three corners as its input triangle, in whatever order, was not cut.
    const bool isWhole = std::is_permutation(piece.corners.begin(), piece.corners.end(),
                                             arrangement.GetTriangles().corners[piece.origin].begin());
    int corners[3], number = origin.number;
    for (int k = 0; k < 3; ++k) corners[k] = vertices[triangle.corners[k]];
    if (isWhole && origin.operand == 0) {
      stays[number] = true;
      ThrowIfFailed(first.UpdateTriangle(number, corners));
    } else {
      ThrowIfFailed(first.AddTriangle(corners[0], corners[1], corners[2], number));
    }
  }
  // Triangles that were cut, fell out of the result or had no area are unmarked and go. `stays`
  // was sized before triangles were added, so the loop ends at the old maximum.
  for (int triangle = 1; triangle < std::ssize(stays); ++triangle)
    if (!stays[triangle] && first.IsTriangle(triangle)) ThrowIfFailed(first.RemoveTriangle(triangle));
}

}  // namespace

HRESULT QORPolyBooleanOper::Run(QORIPolyMesh& first, const QORIPolyMesh& second) const {
  if (_operation < QORPolyBoolean::eBooleanUnion || _operation > QORPolyBoolean::eBooleanSubtraction)
    return E_FAIL;
  try {
    const QORExpRounding nearest;
    Input input(first, second);
    const QORPolyMeshArrangement arrangement(std::move(input.mesh), Poly::AllThreads);
    const ResultBoundary boundary = Classify(arrangement, _operation);
    // From here on `first` is changed: an earlier failure leaves it as it was, a later one may
    // leave it partly rewritten. The origin lists are still valid, as only `input.mesh` was moved.
    const std::vector<int> vertices = TransferVertices(input, arrangement, boundary, first);
    TransferTriangles(input, arrangement, boundary, vertices, first);
    return S_OK;
  } catch (const Poly::ExceptionHR& failure) {
    return failure.code;
  }
}
