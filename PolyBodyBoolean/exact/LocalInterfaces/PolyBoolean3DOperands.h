#pragma once

#include <vector>

#include "PolyMeshArrangementMeshAccess.h"
#include "PolyThreadMode.h"

class QORIPolyMesh;
class QORMathTransformation;

namespace Poly::Boolean3D {

/// The triangles of the operands, ready for their arrangement, and where they come from.
struct Operands {
  Operands(const QORIPolyMesh& working_, ThreadMode mode) : working(working_), _mode(mode) {}

  /// Failures are thrown as ExceptionHR.
  void Add(const QORIPolyMesh& mesh, const QORMathTransformation* position, WindingPair multiplicity);
  /// With the multiplicities of its own layer.
  void AddWorkingMesh();
  /// Makes equal positions one point and leaves out triangles without area. The last call.
  void Finish();

  const QORIPolyMesh& working;  ///< will hold the result, and may be an operand too
  MeshArrangement::MeshAccess triangles;
  std::vector<int> triangleNumbers;  ///< in the working mesh; 0 for triangles of others
  std::vector<int> vertexNumbers;    ///< the same by point

 private:
  void Read(const QORIPolyMesh& mesh, const QORMathTransformation* position);

  ThreadMode _mode;
};

}  // namespace Poly::Boolean3D
