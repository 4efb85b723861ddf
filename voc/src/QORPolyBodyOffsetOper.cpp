/*
 * Copies the operand triangle by triangle into the result and then moves each vertex of the copy
 * along its summed normals. The copy records which triangle of the operand each new one came from,
 * so that normals stored with the operand can still be looked up. All sums are complete before the
 * first vertex moves, because they depend on the positions at rest.
 */
#include "QORPolyBodyOffsetOper.h"

#include "NormalSum.h"
#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolySurfaceVertexNNormalsLayer.h"

using namespace Poly::Offsets;
using Poly::ThrowIfFailed;

HRESULT QORPolyBodyOffsetOper::Run() {
  return RunRecorded("QORPolyOffsetAndThickness", [this] { return ProtectedRun(); });
}

HRESULT QORPolyBodyOffsetOper::ProtectedRun() {
  if (!std::isfinite(_offset)) return E_INVALIDARG;
  return BuildResult(1, [this] { return ComputeOffset(); });
}

std::vector<int> QORPolyBodyOffsetOper::CopyOperand() {
  std::vector<int> origins(_result->GetMaxTriangleIndex() + 1);
  for (const int origin : QORIPolyMeshTriangleIterator(*_mesh)) {
    QORMathPoint a, b, c;
    ThrowIfFailed(_mesh->GetTrianglePoints(origin, a, b, c));
    if (!a.IsFinite() || !b.IsFinite() || !c.IsFinite()) Poly::ThrowExceptionHR(E_INVALIDARG);
    int vertexA, vertexB, vertexC, triangle;
    ThrowIfFailed(AddTriangleToResult(a, b, c, vertexA, vertexB, vertexC, triangle));
    if (!triangle) continue;
    // Triangles are numbered by the result, so the table grows with the highest number seen.
    if (static_cast<std::size_t>(triangle) >= origins.size()) origins.resize(triangle + 1);
    origins[triangle] = origin;
  }
  return origins;
}

HRESULT QORPolyBodyOffsetOper::ComputeOffset() {
  const auto layer = QORPolySurfaceVertexNNormalsLayer::GetVertexNNormalsLayer(*_mesh);
  const std::vector<int> origins = CopyOperand();

  const auto readLayer = [&](int triangle, QORMathVector normals[3]) {
    if (int corners[3]; SUCCEEDED(_mesh->GetTriangle(origins[triangle], corners)))
      for (int k = 0; k < 3; ++k) normals[k] = layer->Get(corners[k], origins[triangle]).Normalized();
  };
  const std::vector<NormalSum> sums = layer ? SumNormals(*_result, readLayer) : SumNormals(*_result);
  for (const int vertex : QORIPolySurfaceVertexIterator(*_result)) {
    const NormalSum& sum = sums[vertex];
    const QORMathVector normal = sum.normals.Normalized();
    // The length of the sum over its weight tells how far the planes lean from the normal. Two
    // planes at right angles with equal weights give 0.707, and dividing by it makes the way 1.414
    // long, which reaches both offset planes.
    const double meanCosine = sum.weights == 0 ? 1 : normal * sum.normals / sum.weights;
    QORMathPoint position;
    ThrowIfFailed(_result->GetVertexPosition(vertex, position));
    ThrowIfFailed(
        _result->SetVertexPosition(vertex, position + _offset * sum.Improve(normal / ToDivisor(meanCosine))));
  }
  return S_OK;
}
