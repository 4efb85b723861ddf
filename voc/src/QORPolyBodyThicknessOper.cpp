/*
 * Turns a surface mesh into a closed shell by adding two offset copies of it and walls between
 * their borders. Run wraps the work in the recording and result handling of the base class, which
 * also catches the exceptions thrown by ThrowIfFailed here. Both copies must number their vertices
 * alike, since the walls look up inner points by outer numbers.
 */
#include "QORPolyBodyThicknessOper.h"

#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOffsetOper.h"

using Poly::ThrowIfFailed;

namespace {

QORMathPoint PositionOf(const QORIPolyMesh& mesh, int vertex) {
  QORMathPoint position;
  ThrowIfFailed(mesh.GetVertexPosition(vertex, position));
  return position;
}

}  // namespace

HRESULT QORPolyBodyThicknessOper::Run() {
  return RunRecorded("QORPolyOffsetAndThickness",
                     [this] { return BuildResult(2, [this] { return ComputeThickness(); }); });
}

zul::SharedPtr<QORIPolyMesh> QORPolyBodyThicknessOper::MakeSurface(double offset) const {
  QORPolyBodyOffsetOper oper;
  oper.SetMesh(_mesh.get());
  oper.SetOffsetValue(offset);
  ThrowIfFailed(oper.ProtectedRun());
  return oper.GetResult();
}

void QORPolyBodyThicknessOper::AddOuterSurface(const QORIPolyMesh& outer) {
  QORPolyBuildMeshOper builder(_result.get());
  // Vertex numbers start at 1, so entry 0 stays unused; the table maps numbers of the outer mesh
  // to those of the result.
  std::vector<int> vertices(outer.GetNbVertices() + 1);
  for (std::size_t vertex = 1; vertex < vertices.size(); ++vertex)
    ThrowIfFailed(builder.AddVertex(PositionOf(outer, static_cast<int>(vertex)), vertices[vertex]));
  for (const int triangle : QORIPolyMeshTriangleIterator(outer)) {
    int a, b, c;
    ThrowIfFailed(outer.GetTriangle(triangle, a, b, c));
    ThrowIfFailed(AddTriangleToResult(vertices[a], vertices[b], vertices[c], builder));
  }
}

HRESULT QORPolyBodyThicknessOper::AddWalls(const QORIPolyMesh& outer, const QORIPolyMesh& inner) {
  HRESULT result = S_OK;
  QORRawCollint neighbors;
  for (const int triangle : QORIPolyMeshTriangleIterator(outer)) {
    int corners[3];
    ThrowIfFailed(outer.GetTriangle(triangle, corners));
    for (int k = 0; k < 3; ++k) {
      const int a = corners[k], b = corners[(k + 1) % 3];
      ThrowIfFailed(outer.GetTriangleNeighborsOfBar(a, b, neighbors));
      // Only a bar with a single triangle is a border and gets a wall. Two triangles close it
      // already; an odd number such as 3 gets no wall either, but turns the result into S_FALSE.
      if (neighbors.Size() != 1) {
        if (neighbors.Size() % 2 != 0) result = S_FALSE;
        continue;
      }
      const QORMathPoint outerB = PositionOf(outer, b), innerA = PositionOf(inner, a);
      // The wall runs from outer b to outer a, against the direction a to b of the adjoining
      // triangle, which keeps the orientation consistent across the bar.
      ThrowIfFailed(AddTriangleToResult(PositionOf(outer, a), innerA, outerB));
      ThrowIfFailed(AddTriangleToResult(outerB, innerA, PositionOf(inner, b)));
    }
  }
  return result;
}

HRESULT QORPolyBodyThicknessOper::ComputeThickness() {
  // With _first 2 and _second 1 the offsets are 2 and -1.
  const auto outer = MakeSurface(_first), inner = MakeSurface(-_second);
  AddOuterSurface(*outer);
  const HRESULT result = AddWalls(*outer, *inner);
  for (const int triangle : QORIPolyMeshTriangleIterator(*inner)) {
    QORMathPoint a, b, c;
    ThrowIfFailed(inner->GetTrianglePoints(triangle, a, b, c));
    // Swapping b and c turns the inner surface round, so that it faces away from the outer one.
    ThrowIfFailed(AddTriangleToResult(a, c, b));
  }
  return result;
}
