#include "PolyBoolean3DOperands.h"

#include "PolyExceptionHR.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"

namespace Poly::Boolean3D {

void Operands::Read(const QORIPolyMesh& mesh, const QORMathTransformation* position) {
  const bool isWorking = &mesh == &working;
  const bool isTurned = position && position->IsReflection();
  std::vector<int> places(mesh.GetMaxVertexIndex() + 1, -1);
  triangles.corners.reserve(triangles.corners.size() + mesh.GetNbTriangles());
  for (int slot = 1; slot <= mesh.GetNbTriangleSlots(); ++slot) {
    const int triangle = mesh.GetTriangleInSlot(slot);
    if (triangle == 0) continue;
    std::array<int, 3> corners;
    if (const HRESULT code = mesh.GetTriangle(triangle, corners[0], corners[1], corners[2]); FAILED(code))
      ThrowExceptionHR(code);
    for (int& corner : corners) {
      if (corner < 1 || corner >= static_cast<int>(places.size())) ThrowExceptionHR(E_INVALIDARG);
      int& place = places[corner];
      if (place < 0) {
        QORMathPoint point;
        if (const HRESULT code = mesh.GetVertexPosition(corner, point); FAILED(code)) ThrowExceptionHR(code);
        if (position) point = *position * point;
        if (!point.IsFinite()) ThrowExceptionHR(E_INVALIDARG);
        place = static_cast<int>(triangles.points.size());
        triangles.points.push_back(point);
        vertexNumbers.push_back(isWorking ? corner : 0);
      }
      corner = place;
    }
    if (isTurned) std::swap(corners[1], corners[2]);
    triangles.corners.push_back(corners);
    triangleNumbers.push_back(isWorking ? triangle : 0);
  }
}

void Operands::Add(const QORIPolyMesh& mesh, const QORMathTransformation* position,
                   WindingPair multiplicity) {
  Read(mesh, position);
  triangles.multiplicities.resize(triangles.corners.size(), multiplicity);
}

void Operands::AddWorkingMesh() {
  const auto layer = QORPolyMeshTriangleMultiplicityLayer::Find(working);
  if (!layer) ThrowExceptionHR(E_FAIL);
  Read(working, nullptr);
  for (int triangle : triangleNumbers) {
    WindingPair multiplicity;
    if (const HRESULT code = layer->Get(triangle, multiplicity.first, multiplicity.second); FAILED(code))
      ThrowExceptionHR(code);
    triangles.multiplicities.push_back(multiplicity);
  }
}

void Operands::Finish() {
  const std::vector<int> welded = WeldPoints(triangles.points);
  int nbPoints = 0;
  for (std::size_t i = 0; i < welded.size(); ++i)
    if (welded[i] == nbPoints) vertexNumbers[nbPoints++] = vertexNumbers[i];
  vertexNumbers.resize(nbPoints);

  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  std::size_t count = 0;
  for (std::size_t t = 0; t < triangles.corners.size(); ++t) {
    std::array<int, 3> corners = triangles.corners[t];
    for (int& corner : corners) corner = welded[corner];
    if (arithmetic.AreColinear(triangles.points[corners[0]], triangles.points[corners[1]],
                               triangles.points[corners[2]]))
      continue;
    triangles.corners[count] = corners;
    triangles.multiplicities[count] = triangles.multiplicities[t];
    triangleNumbers[count++] = triangleNumbers[t];
  }
  triangles.corners.resize(count);
  triangles.multiplicities.resize(count);
  triangleNumbers.resize(count);
}

}  // namespace Poly::Boolean3D
