#pragma once

#include <iosfwd>
#include <vector>

#include "PolyBoolean3DFileFolds.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyThreadMode.h"

class QORIPolyMesh;
class QORMathTransformation;

namespace Poly::Boolean3D {

/// Gathers the triangles of the operands for their arrangement and remembers which of them stand in the
/// working mesh already. It changes no mesh. Failures are thrown as ExceptionHR.
class Operands {
 public:
  /// The working mesh will hold the result. It may be an operand too: then it comes first.
  Operands(QORIPolyMesh& working, ThreadMode mode, std::ostream* timing = nullptr)
      : _working(working), _mode(mode), _timing(timing) {}

  /// The first and the second operand.
  void CopyMeshes(const QORIPolyMesh& first, const QORMathTransformation* firstPosition,
                  const QORIPolyMesh& second, const QORMathTransformation* secondPosition);
  void CopyMesh(const QORIPolyMesh& mesh, const QORMathTransformation* position, WindingPair multiplicity);
  /// With the multiplicities of its own layer; E_FAIL when it has none.
  void CopyWorkingMesh();
  /// Hands over what was copied: equal positions as one point, and no triangle without area.
  MeshArrangement::MeshAccess TakeTriangles();

  QORIPolyMesh& GetWorkingMesh() const { return _working; }
  /// Where the caller has placed the operands.
  const Positions& GetPositions() const { return _positions; }
  /// What a triangle or point that was handed over is in the working mesh; 0 for all others.
  int GetTriangleNumber(std::size_t triangle) const { return At(_triangleNumbers, triangle); }
  int GetVertexNumber(std::size_t point) const { return At(_vertexNumbers, point); }

 private:
  static int At(const std::vector<int>& numbers, std::size_t i) {
    return i < numbers.size() ? numbers[i] : 0;
  }
  void WeldCorners();
  void RemoveDegenerateTriangles();

  QORIPolyMesh& _working;
  ThreadMode _mode;
  std::ostream* _timing;
  Positions _positions{};
  MeshArrangement::MeshAccess _triangles;
  std::vector<int> _triangleNumbers, _vertexNumbers;  ///< as far as the working mesh reaches
};

}  // namespace Poly::Boolean3D
