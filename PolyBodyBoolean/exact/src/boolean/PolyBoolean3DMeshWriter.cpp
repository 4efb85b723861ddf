/*
 * Writes a boundary into the working mesh and records which vertex and triangle numbers its points
 * and triangles get there. An empty mesh is filled at once, while otherwise vertices and whole
 * triangles that the mesh already has are used again and its other old triangles are removed.
 * WriteTriangles has to run first, because the remaining methods go by the numbers it records.
 * Compact changes these numbers along with the mesh.
 */
#include "PolyBoolean3DMeshWriter.h"

#include <algorithm>

#include "PolyBoolean3DOperands.h"
#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolyLargeArray.h"
#include "QORPolyMeshArrangement.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"

namespace Poly::Boolean3D {

MeshWriter::MeshWriter(const Operands& operands, const QORPolyMeshArrangement& arrangement,
                       const Boundary& boundary)
    : _operands(operands),
      _arrangement(arrangement),
      _boundary(boundary),
      _mesh(operands.GetWorkingMesh()),
      _vertices(boundary.points.size()),
      _triangles(boundary.triangles.size()) {}

bool MeshWriter::FillNewMesh() {
  auto* const own = dynamic_cast<QORPolyMeshImpl*>(&_mesh);
  // Filling numbers everything from 1, which suits only a mesh that has had no vertices yet.
  if (!own || own->GetMaxVertexIndex() > 0) return false;
  std::vector<QORMathPoint> positions;
  std::vector<std::array<int, 3>> triangles;
  ReserveLarge(positions, _vertices.size(), AllThreads);
  ReserveLarge(triangles, _triangles.size(), AllThreads);
  for (std::size_t t = 0; t < _triangles.size(); ++t) {
    if (_boundary.triangles[t].IsGone()) continue;
    std::array<int, 3>& corners = triangles.emplace_back(_boundary.triangles[t].corners);
    // Numbers start at 1, so the size after adding is the number of the new triangle, and 0 is
    // left to mean that there is none.
    _triangles[t] = static_cast<int>(triangles.size());
    for (int& corner : corners) {
      int& vertex = _vertices[corner];
      // Vertices are numbered in the order in which triangles first use them, and points that no
      // remaining triangle uses are not written.
      if (vertex == 0) {
        positions.push_back(_boundary.points[corner]);
        vertex = static_cast<int>(positions.size());
      }
      corner = vertex;
    }
  }
  if (SUCCEEDED(own->Fill(std::move(positions), std::move(triangles)))) return true;
  // The numbers belong to a mesh that was not filled. If they stayed, TransferVertex would take
  // its vertices for written already.
  std::ranges::fill(_vertices, 0);
  std::ranges::fill(_triangles, 0);
  return false;
}

void MeshWriter::WriteTriangles() {
  if (FillNewMesh()) return;
  std::vector<bool> isKept(_mesh.GetMaxTriangleIndex() + std::size_t{1});
  for (std::size_t t = 0; t < _triangles.size(); ++t)
    if (!_boundary.triangles[t].IsGone()) _triangles[t] = TransferTriangle(_boundary.triangles[t], isKept);
  // Removal has to wait until all triangles are transferred, since only then isKept tells which
  // old ones nothing stands for.
  for (int triangle = 1; triangle < static_cast<int>(isKept.size()); ++triangle)
    if (!isKept[triangle] && _mesh.IsTriangle(triangle)) ThrowIfFailed(_mesh.RemoveTriangle(triangle, true));
}

int MeshWriter::TransferVertex(int point) {
  int& vertex = _vertices[point];
  if (vertex != 0) return vertex;
  const QORMathPoint& position = _boundary.points[point];
  const int origin = _boundary.origins[point];
  vertex = _operands.GetVertexNumber(origin);
  // A point that the mesh already has keeps its vertex, which is moved only if the boundary has
  // the point elsewhere.
  if (vertex == 0)
    ThrowIfFailed(_mesh.AddVertex(position, vertex));
  else if (position != _arrangement.GetPosition(origin))
    ThrowIfFailed(_mesh.SetVertexPosition(vertex, position));
  return vertex;
}

/// `isKept` tells by number which of the mesh's own triangles stand for one of the boundary.
int MeshWriter::TransferTriangle(const Boundary::Triangle& triangle, std::vector<bool>& isKept) {
  const auto [a, b, c] = triangle.corners;
  const std::array<int, 3> vertices{TransferVertex(a), TransferVertex(b), TransferVertex(c)};
  const QORPolyMeshArrangement::Piece& piece = _arrangement.GetPiece(triangle.piece);
  int number = _operands.GetTriangleNumber(piece.origin);
  // A new triangle is needed if the mesh does not have the original, if another boundary triangle
  // has already taken its number, or if the original was cut.
  if (number == 0 || isKept[number] || !_arrangement.IsWhole(piece)) {
    ThrowIfFailed(_mesh.AddTriangle(vertices[0], vertices[1], vertices[2], number));
    return number;
  }
  isKept[number] = true;
  std::array<int, 3> present;
  ThrowIfFailed(_mesh.GetTriangle(number, present.data()));
  if (present != vertices) ThrowIfFailed(_mesh.UpdateTriangle(number, vertices.data()));
  return number;
}

void MeshWriter::WriteMultiplicities() const {
  const auto layer = QORPolyMeshTriangleMultiplicityLayer::New(_mesh);
  for (std::size_t t = _triangles.size(); t-- > 0;) {  // high numbers first: the layer grows at once
    if (_triangles[t] == 0) continue;
    const Boundary::Triangle& triangle = _boundary.triangles[t];
    // Turning a triangle swaps its sides, so {1, 0} is written as {-1, 0}.
    const auto [first, second] =
        _arrangement.GetPiece(triangle.piece).multiplicity * (triangle.isTurned ? -1 : 1);
    ThrowIfFailed(layer->Set(_triangles[t], first, second));
  }
}

void MeshWriter::WriteOneOperand() const {
  // Without a layer there are no old multiplicities to replace.
  if (!QORPolyMeshTriangleMultiplicityLayer::Find(_mesh)) return;
  const auto layer = QORPolyMeshTriangleMultiplicityLayer::New(_mesh);
  for (const int triangle : _triangles)
    if (triangle != 0) ThrowIfFailed(layer->Set(triangle, 1, 0));
}

void MeshWriter::RememberApart(ThreadMode mode) const {
  const auto* const own = dynamic_cast<const QORPolyMeshImpl*>(&_mesh);
  if (!own) return;
  std::vector<int> inputs = LargeArray(_boundary.points.size(), mode, -1);  // what each point still is
  ForEachIndex(inputs.size(), mode, [&](int i) {
    if (const int origin = _boundary.origins[i];
        _arrangement.IsInputPoint(origin) && _boundary.points[i] == _arrangement.GetPosition(origin))
      inputs[i] = origin;
  });
  const auto remember = [&](std::size_t begin, std::size_t end, unsigned) {
    QORPolyApartTriangles::Adder apart(own->GetApartTriangles(), own->GetMaxTriangleIndex());
    for (std::size_t t = begin; t < end; ++t) {
      const auto& [corners, shell, piece, isTurned] = _boundary.triangles[t];
      const int origin = _arrangement.GetPiece(piece).origin;
      if (_triangles[t] == 0 || _arrangement.IsTouched(origin)) continue;
      const auto [a, b, c] = _arrangement.GetTriangles().corners[origin];
      // A turned triangle has its last two corners swapped, so b is then sought in third place.
      // Points that are new or have moved are -1 and match no corner.
      if (inputs[corners[0]] == a && inputs[corners[isTurned ? 2 : 1]] == b &&
          inputs[corners[isTurned ? 1 : 2]] == c)
        apart.Add(_triangles[t]);
    }
  };
  ForEachRange(_triangles.size(), IndexGrain, remember, mode);
}

void MeshWriter::Compact() {
  std::vector<int> ranks(_mesh.GetMaxTriangleIndex() + std::size_t{1});
  // Counts the triangles up to each number, which has to happen before the mesh renumbers them. If
  // 1, 3 and 4 exist, the ranks from 0 on are 0, 1, 1, 2, 3, so triangle 4 becomes 3.
  for (std::size_t triangle = 1; triangle < ranks.size(); ++triangle)
    ranks[triangle] = ranks[triangle - 1] + _mesh.IsTriangle(static_cast<int>(triangle));
  if (FAILED(_mesh.Compact())) return;
  // Triangles that were not written stay 0, since ranks[0] is 0.
  for (int& triangle : _triangles) triangle = ranks[triangle];
}

}  // namespace Poly::Boolean3D
