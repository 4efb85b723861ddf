#include "QORPolyBodyOffsetOper.h"

#include "NormalSum.h"
#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyComputeTriangleNormal.h"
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
    if (static_cast<std::size_t>(triangle) >= origins.size()) origins.resize(triangle + 1);
    origins[triangle] = origin;
  }
  return origins;
}

HRESULT QORPolyBodyOffsetOper::GetAngle(int triangle, int vertex, double& angle) const {
  int corners[3];
  QORMathPoint points[3];
  if (FAILED(_result->GetTriangle(triangle, corners)) ||
      FAILED(_result->GetTrianglePoints(triangle, points[0], points[1], points[2])))
    return E_FAIL;
  const auto k = std::find(corners, corners + 3, vertex) - corners;
  if (k == 3) return E_FAIL;
  angle = (points[(k + 1) % 3] - points[k]).GetAngleTo(points[(k + 2) % 3] - points[k]);
  return S_OK;
}

HRESULT QORPolyBodyOffsetOper::ComputeOffset() {
  const auto layer = QORPolySurfaceVertexNNormalsLayer::GetVertexNNormalsLayer(*_mesh);
  const std::vector<int> origins = CopyOperand();

  std::vector<NormalSum> sums(_result->GetMaxVertexIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(*_result)) {
    int corners[3];
    ThrowIfFailed(_result->GetTriangle(triangle, corners));
    QORMathVector normals[3];
    if (!layer) {
      QORMathPoint a, b, c;
      ThrowIfFailed(_result->GetTrianglePoints(triangle, a, b, c));
      std::fill_n(normals, 3, QORPolyComputeTriangleNormal(a, b, c));
    } else if (int sources[3]; SUCCEEDED(_mesh->GetTriangle(origins[triangle], sources))) {
      for (int k = 0; k < 3; ++k) normals[k] = layer->Get(sources[k], origins[triangle]).Normalized();
    }
    for (int k = 0; k < 3; ++k) {
      if (normals[k] == QORMathVector()) continue;  // without a normal it has no say
      double angle = 1;
      GetAngle(triangle, corners[k], angle);
      sums[corners[k]].Add(normals[k], angle);
    }
  }

  for (const int vertex : QORIPolySurfaceVertexIterator(*_result)) {
    const NormalSum& sum = sums[vertex];
    const QORMathVector normal = sum.normals.Normalized();
    const double meanCosine = sum.weights == 0 ? 1 : normal * sum.normals / sum.weights;
    QORMathPoint position;
    ThrowIfFailed(_result->GetVertexPosition(vertex, position));
    ThrowIfFailed(_result->SetVertexPosition(vertex, position + normal * (_offset / ToDivisor(meanCosine))));
  }
  return S_OK;
}
