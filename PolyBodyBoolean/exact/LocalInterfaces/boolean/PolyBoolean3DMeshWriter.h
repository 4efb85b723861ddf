#pragma once

#include <vector>

#include "PolyBoolean3DBoundary.h"

class QORIPolyMesh;

namespace Poly::Boolean3D {

class Operands;

/// Puts the triangles of a boundary into the working mesh in place of its own. Vertices and triangles that
/// are there already keep their numbers. Failures are thrown as ExceptionHR.
class MeshWriter {
 public:
  MeshWriter(const Operands& operands, const QORPolyMeshArrangement& arrangement, const Boundary& boundary);

  void WriteTriangles();
  /// Gives the mesh a new layer, in which each triangle has the multiplicities of its piece.
  void WriteMultiplicities() const;
  /// Replaces the multiplicities that the mesh has had, if any: each triangle belongs to the first operand.
  void WriteOneOperand() const;
  /// Lets the mesh remember the triangles that nothing has touched: each two of them are apart.
  void RememberApart(ThreadMode mode) const;
  /// Closes the gaps in the numbers of the mesh, if it can do that.
  void Compact();

  /// In the mesh, by triangle of the boundary; 0 for those that are gone.
  const std::vector<int>& GetTriangleNumbers() const { return _triangles; }

 private:
  /// Writes everything at once. Returns false, and changes nothing, if the mesh holds something or is
  /// watched.
  bool FillNewMesh();
  int TransferVertex(int point);
  int TransferTriangle(const Boundary::Triangle& triangle, std::vector<bool>& isKept);

  const Operands& _operands;
  const QORPolyMeshArrangement& _arrangement;
  const Boundary& _boundary;
  QORIPolyMesh& _mesh;
  std::vector<int> _vertices, _triangles;  ///< numbers in the mesh; 0: not transferred
};

}  // namespace Poly::Boolean3D
