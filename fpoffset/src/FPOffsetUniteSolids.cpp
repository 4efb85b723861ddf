#include "FPOffsetUniteSolids.h"

#include <algorithm>

#include "PolyBoolean3DFileCoordinates.h"
#include "PolyExceptionHR.h"
#include "PolyMeshShells.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyFromMeshBuilder.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyComputeTriangleArea.h"
#include "QORPolyExactBoolean3D.h"
#include "QORPolyMeshCopier.h"
#include "QORSoftwareConfiguration.h"

namespace Poly::FPOffset {

namespace {

using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

MeshPtr MakeMesh() { return MeshPtr::Attach(QORPolyMeshImpl::New()); }

double GetArea(const QORPolyMeshImpl& mesh) {
  double area = 0;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    QORMathPoint a, b, c;
    ThrowIfFailed(mesh.GetTrianglePoints(triangle, a, b, c));
    area += QORPolyComputeTriangleArea(a, b, c);
  }
  return area;
}

/// Returns the closed shells of a mesh, or the open ones. Those that are inside out are turned.
MeshPtr TakeShells(const QORPolyMeshImpl& mesh, const MeshShells& shells, bool isClosed,
                   const std::vector<char>& isTurned) {
  const MeshPtr result = MakeMesh();
  int added;
  std::vector<int> vertices(mesh.GetNbVertices() + 1);  // of the result
  for (int triangle = 1; triangle <= mesh.GetNbTriangles(); ++triangle) {
    if (shells.Get(triangle).isClosed != isClosed) continue;
    int corners[3];
    ThrowIfFailed(mesh.GetTriangle(triangle, corners));
    for (int& corner : corners) {
      int& vertex = vertices[corner];
      if (vertex == 0) {
        QORMathPoint position;
        ThrowIfFailed(mesh.GetVertexPosition(corner, position));
        ThrowIfFailed(result->AddVertex(position, vertex));
      }
      corner = vertex;
    }
    if (isTurned[triangle]) std::swap(corners[1], corners[2]);
    ThrowIfFailed(result->AddTriangle(corners[0], corners[1], corners[2], added));
  }
  return result;
}

/// Returns how far a file may have moved the points, which it does the more the farther they are from the
/// origin.
double GetRounding(const QORPolyMeshImpl& mesh) {
  Boolean3D::FileCoordinates file(nullptr);
  QORMathPoint position;
  for (int vertex = 1; vertex <= mesh.GetNbVertices(); ++vertex) {
    ThrowIfFailed(mesh.GetVertexPosition(vertex, position));
    file.Learn(position);
  }
  double most = 0;
  for (int vertex = 1; vertex <= mesh.GetNbVertices(); ++vertex) {
    ThrowIfFailed(mesh.GetVertexPosition(vertex, position));
    most = std::max(most, file.GetStep(position));
  }
  return most;
}

/// Unites solids that touch or overlap. Faces that lie on each other do so only up to rounding, and the
/// offset would widen the cracks that an exact union leaves between them. Null if it fails.
MeshPtr UniteWithoutCracks(const QORPolyMeshImpl& solids, double rounding) {
  constexpr double LeastOfSize = 1e-5, TimesRounding = 10;  // below that, a tolerance leaves cracks
  QORMathBox box;
  for (int vertex = 1; vertex <= solids.GetNbVertices(); ++vertex) {
    QORMathPoint position;
    ThrowIfFailed(solids.GetVertexPosition(vertex, position));
    box.AddInside(position);
  }
  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(std::max(LeastOfSize * box.GetDiagonal().Norm(), TimesRounding * rounding));
  const auto body = QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(solids);
  QORPolyBody* united = nullptr;
  if (!body) return nullptr;
  const HRESULT code = QORPolyBodyBoolean(&options).Run(*body, nullptr, *QORPolyBody::New(), nullptr,
                                                        QORPolyBoolean::eBooleanUnion, united);
  const auto result = zul::SharedPtr<QORPolyBody>::Attach(united);
  if (FAILED(code) || !result) return nullptr;
  const MeshPtr mesh = MakeMesh();
  ThrowIfFailed(QORPolyBodyToPolyMeshConverter().Run(*result, *mesh, nullptr));
  return mesh;
}

}  // namespace

zul::SharedPtr<QORPolyBody> UniteSolids(const QORPolyBody& body, const QORMathVector& shift) {
  if (body.GetNbVolumes() != 0) return nullptr;
  const MeshPtr mesh = MakeMesh();
  ThrowIfFailed(QORPolyBodyToPolyMeshConverter().Run(body, *mesh, nullptr));
  const MeshShells shells(*mesh);
  const std::vector<char> isTurned = shells.FindTurned();
  const bool isAnyTurned = std::ranges::count(isTurned, true) > 0;
  if (!isAnyTurned && !shells.MayMeet()) return nullptr;

  const MeshPtr solids = TakeShells(*mesh, shells, true, isTurned), moved = MakeMesh();
  const QORMathTransformation move(shift);
  ThrowIfFailed(QORPolyMeshCopier::Copy(*solids, &move, *moved));
  MeshPtr united = UniteWithoutCracks(*moved, GetRounding(*solids));
  if (!united) {
    united = MakeMesh();
    // The exact union moves them itself, since it knows from their digits how far a file has rounded them.
    ThrowIfFailed(QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanUnion, *solids, &move, *MakeMesh(),
                                              nullptr, *united, nullptr));
  }
  // Wherever solids touch or overlap, some of their surface has gone.
  constexpr double Rounding = 1e-12;
  if (!isAnyTurned && GetArea(*united) >= (1 - Rounding) * GetArea(*solids)) return nullptr;
  ThrowIfFailed(QORPolyMeshCopier::Copy(*TakeShells(*mesh, shells, false, isTurned), &move, *united));
  const auto result = QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(*united);
  if (!result) ThrowExceptionHR(E_FAIL);
  return result;
}

}  // namespace Poly::FPOffset
