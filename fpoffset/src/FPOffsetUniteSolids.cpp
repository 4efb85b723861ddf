#include "FPOffsetUniteSolids.h"

#include <algorithm>
#include <cmath>
#include <functional>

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
#include "QORTolerance.h"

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

/// Returns the shells of a mesh that a condition selects. Those that are inside out are turned.
template <class Condition>
MeshPtr TakeShells(const QORPolyMeshImpl& mesh, const MeshShells& shells, const std::vector<char>& isTurned,
                   const Condition& isTaken) {
  const MeshPtr result = MakeMesh();
  int added;
  std::vector<int> vertices(mesh.GetNbVertices() + 1);  // of the result
  for (int triangle = 1; triangle <= mesh.GetNbTriangles(); ++triangle) {
    if (!isTaken(shells.Get(triangle))) continue;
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

/// Returns the tolerance with which solids are united.
double GetTolerance(const QORPolyMeshImpl& mesh) {
  constexpr double LeastOfSize = 1e-5, TimesRounding = 10;  // below that, a tolerance leaves cracks
  QORMathBox box;
  for (int vertex = 1; vertex <= mesh.GetNbVertices(); ++vertex) {
    QORMathPoint position;
    ThrowIfFailed(mesh.GetVertexPosition(vertex, position));
    box.AddInside(position);
  }
  return std::max(LeastOfSize * box.GetDiagonal().Norm(), TimesRounding * GetRounding(mesh));
}

/// Unites solids that touch or overlap. Faces that lie on each other do so only up to rounding, and the
/// offset would widen the cracks that an exact union leaves between them. Null if it fails.
MeshPtr UniteWithoutCracks(const QORPolyMeshImpl& solids, double tolerance) {
  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetDoTolerant(true);
  options.SetOverlayingTolerance(tolerance);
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

zul::SharedPtr<QORPolyBody> UniteSolids(const QORPolyBody& body, const QORMathVector& shift, bool grows) {
  if (body.GetNbVolumes() != 0) return nullptr;
  const MeshPtr mesh = MakeMesh();
  ThrowIfFailed(QORPolyBodyToPolyMeshConverter().Run(body, *mesh, nullptr));
  const MeshShells shells(*mesh);
  const std::vector<char> isTurned = shells.FindTurned();
  const bool isAnyTurned = std::ranges::count(isTurned, true) > 0;
  if (!isAnyTurned && !shells.MayMeet()) return nullptr;

  // A union loses what is thinner than its tolerance, as a sheet that is given from both sides. That has an
  // offset of its own when it grows, and leaves nothing when it shrinks.
  const double tolerance = GetTolerance(*mesh);
  const auto isThick = [&](const MeshShells::Shell& shell) {
    return shell.isClosed && 2 * std::abs(shell.volume) > tolerance * shell.area;
  };
  if (!isAnyTurned && std::ranges::none_of(shells.GetAll(), isThick)) return nullptr;
  const auto isUnited = [&](const MeshShells::Shell& shell) {
    return grows ? isThick(shell) : shell.isClosed;
  };
  const MeshPtr solids = TakeShells(*mesh, shells, isTurned, isUnited), moved = MakeMesh();
  const QORMathTransformation move(shift);
  ThrowIfFailed(QORPolyMeshCopier::Copy(*solids, &move, *moved));
  MeshPtr united = UniteWithoutCracks(*moved, tolerance);
  if (!united) {
    united = MakeMesh();
    // The exact union moves them itself, since it knows from their digits how far a file has rounded them.
    ThrowIfFailed(QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanUnion, *solids, &move, *MakeMesh(),
                                              nullptr, *united, nullptr));
  }
  // Wherever solids touch or overlap, some of their surface has gone.
  constexpr double Rounding = QORGetDefaultTolerance().GetNumericEpsilon();
  if (!isAnyTurned && GetArea(*united) >= (1 - Rounding) * GetArea(*solids)) return nullptr;
  const MeshPtr others = TakeShells(*mesh, shells, isTurned, std::not_fn(isUnited));
  ThrowIfFailed(QORPolyMeshCopier::Copy(*others, &move, *united));
  const auto result = QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(*united);
  if (!result) ThrowExceptionHR(E_FAIL);
  return result;
}

}  // namespace Poly::FPOffset
