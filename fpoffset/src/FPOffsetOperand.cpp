#include "FPOffsetOperand.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "FPOffsetFlatTriangles.h"
#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyMeshShells.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORMathConstants.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyToPolyMeshConverter.h"

namespace Poly::FPOffset {

namespace {

/// What hangs together in a mesh, if only at vertices. A piece that vanishes beside the distance is a
/// *point*: its shape only tells in which directions the vertices move, and gets a size of about 1 in the
/// mesh. Offset as it is, it would give many slivers that all cross each other.
class Pieces {
 public:
  struct Piece {
    QORMathBox box;
    bool isPoint = false;
    double noise = 0;  ///< triangles no higher than that count as flat
  };

  Pieces(QORPolyMeshImpl& mesh, double distance)
      : _sets(mesh.GetMaxVertexIndex() + 1), _pieces(_sets.Size()) {
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      Corners corners;
      ThrowIfFailed(mesh.GetTriangle(triangle, corners.data()));
      _sets.Unite(corners[0], corners[1]);
      _sets.Unite(corners[0], corners[2]);
    }
    QORMathPoint p;
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
      ThrowIfFailed(mesh.GetVertexPosition(vertex, p));
      // Beyond that, normals no longer fit into numbers.
      if (!p.IsFinite() || GetReach(p) > QORMathInfinite) ThrowExceptionHR(E_INVALIDARG);
      _pieces[_sets.Find(vertex)].box.AddInside(p);
    }
    for (Piece& piece : _pieces)
      if (!piece.box.IsEmpty()) Judge(piece, distance);
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
      const Piece& piece = Get(vertex);
      if (!piece.isPoint) continue;
      ThrowIfFailed(mesh.GetVertexPosition(vertex, p));
      for (const int axis : {0, 1, 2})
        p[axis] = std::ldexp(p[axis] - piece.box.GetLow()[axis], GetEnlargement(piece));
      ThrowIfFailed(mesh.SetVertexPosition(vertex, p));
    }
  }

  const Piece& Get(int vertex) const { return _pieces[_sets.Find(vertex)]; }

 private:
  static double GetReach(const QORMathPoint& p) {
    return std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  }
  static double GetSize(const Piece& piece) {
    const QORMathVector size = piece.box.GetDiagonal();
    return std::hypot(size.x, size.y, size.z);
  }
  static int GetEnlargement(const Piece& piece) {
    return GetSize(piece) > 0 ? -std::ilogb(GetSize(piece)) : 0;
  }

  static void Judge(Piece& piece, double distance) {
    constexpr double Precision = std::numeric_limits<double>::epsilon();
    // How far files round is not known. What is so low in both respects matters to no offset.
    constexpr double ShareOfDistance = 1e-4, ShareOfSize = 1e-5;
    const double size = GetSize(piece);
    // Where size and distance balance, rounding turns the sides of the offset by as much as it would be off.
    piece.isPoint = size < std::sqrt(Precision) * distance;
    piece.noise = piece.isPoint ? ShareOfSize : std::min(ShareOfDistance * distance, ShareOfSize * size);
  }

  DisjointSets _sets;
  std::vector<Piece> _pieces;  ///< by lowest vertex
};

}  // namespace

QORMathVector FindShift(const QORPolyBody& body, const QORMathTransformation* transformation) {
  QORMathBox box;
  QORMathVector shift;
  if (FAILED(QORPolyGetBoundingBox(body, transformation, box)) || box.IsEmpty()) return shift;
  const QORMathPoint center = box.GetBoxCenter();
  const QORMathVector size = box.GetDiagonal();
  const double largest = std::max({size.x, size.y, size.z});
  if (!(largest > 0 && largest < QORMathInfinite)) return shift;
  const double step = std::ldexp(1.0, std::ilogb(largest));
  for (const int axis : {0, 1, 2})
    if (std::abs(center[axis]) > 2 * largest) shift[axis] = std::round(center[axis] / step) * step;
  return shift;
}

Operand::Operand(const QORPolyBody& body_, const QORMathTransformation* transformation, double distance)
    : body(body_), shift(FindShift(body_, transformation)) {
  const auto whole = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  QORPolyBodyToPolyMeshConverterMap wholeMap;
  QORPolyBodyToPolyMeshConverter converter;
  converter.SetMap(&wholeMap);
  const QORMathTransformation toOrigin(-shift),
      placement = transformation ? toOrigin * *transformation : toOrigin;
  ThrowIfFailed(converter.Run(body, *whole, &placement));
  const Pieces pieces(*whole, distance);
  RemoveFlatTriangles(
      *whole, [&](int vertex) { return pieces.Get(vertex).noise; },
      [&](int part, int triangle) { wholeMap.SetTriangle(part, wholeMap.GetTriangle(triangle)); });

  std::vector<int> vertices, triangles;
  mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::NewCompact(*whole, vertices, triangles));
  if (!mesh) ThrowExceptionHR(E_FAIL);
  _positions.resize(vertices.size() + 1);
  for (int v = 1; v <= std::ssize(vertices); ++v) {
    map.SetVertex(v, wholeMap.GetVertex(vertices[v - 1]));
    ThrowIfFailed(mesh->GetVertexPosition(v, _positions[v]));
    const Pieces::Piece& piece = pieces.Get(vertices[v - 1]);
    if (!piece.isPoint) continue;
    // Without digits that no sum with the distance has.
    for (const int axis : {0, 1, 2}) _positions[v][axis] = piece.box.GetLow()[axis] + distance - distance;
  }
  for (int t = 1; t <= std::ssize(triangles); ++t) map.SetTriangle(t, wholeMap.GetTriangle(triangles[t - 1]));

  if (body.GetNbVolumes() == 0) {
    const MeshShells shells(*mesh);
    _isClosed.resize(mesh->GetNbTriangles() + 1);
    for (int t = 1; t <= mesh->GetNbTriangles(); ++t) _isClosed[t] = shells.Get(t).isClosed;
    _hasLeak = shells.HasLeak();
    // A loose triangle or a fin is a fault of the mesh, and no loss, if it is a speck beside the distance.
    const auto isSheet = [&](const MeshShells::Shell& shell) {
      return !shell.isClosed && shell.area > distance * distance;
    };
    _hasSheetBesideSolids = std::ranges::any_of(shells.GetAll(), &MeshShells::Shell::isClosed) &&
                            std::ranges::any_of(shells.GetAll(), isSheet);
  } else {
    _hasSheetBesideSolids = std::ranges::any_of(body.GetFaces(), [](const QORPolyFace* face) {
      return face->GetMesh() && face->GetVolumeUses().empty();
    });
  }
  for (int t = 1; t <= mesh->GetNbTriangles() && !_hasSolid; ++t) _hasSolid = GetSolidJump(t) != 0;
}

Corners Operand::GetCorners(int triangle) const {
  Corners corners;
  ThrowIfFailed(mesh->GetTriangle(triangle, corners.data()));
  return corners;
}

bool Operand::IsAllSolid() const {
  for (int triangle = 1; triangle <= mesh->GetNbTriangles(); ++triangle)
    if (!GetSolidJump(triangle)) return false;
  return true;
}

bool Operand::IsShallowerThan(double depth) const {
  if (!IsAllSolid()) return false;
  QORMathBox box;
  for (int vertex = 1; vertex <= mesh->GetNbVertices(); ++vertex) box.AddInside(GetPosition(vertex));
  const QORMathVector size = box.GetDiagonal();
  return std::min({size.x, size.y, size.z}) < 2 * depth;
}

int Operand::GetSolidJump(int triangle) const {
  const QORPolyFace& face = *map.GetTriangle(triangle);
  if (!_isClosed.empty()) return _isClosed[triangle] && face.GetRelativeOrientation() != 0;
  int sum = 0;
  for (const QORPolyFace::VolumeUse& use : face.GetVolumeUses()) sum += use.orientation;
  return sum != 0;
}

}  // namespace Poly::FPOffset
