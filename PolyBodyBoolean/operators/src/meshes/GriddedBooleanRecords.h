#pragma once

#include <optional>
#include <vector>

#include "QORMathTransformation.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshImpl.h"

class QORPolyBodyNaryObserver;

namespace Poly::GriddedBoolean {

/// A face of an operand, or one connected piece of it.
struct FaceRecord {
  QORPolyFace* face = nullptr;
  int operand = 0;
  /// By vertex of the face's mesh: first its vertex in the operand's mesh, later that in the result's.
  std::vector<int> vertices;
  std::vector<int> triangles;  ///< of the result's mesh
  int nbWholeTriangles = 0;    ///< among them
  bool isModified = false;
  bool isTurned = false;  ///< by the operation
};

/// The result of the mesh boolean, sorted by the faces that it comes from.
struct Records {
  const QORPolyBodyOperandInfo* operands = nullptr;
  /// Carries the second operand into the frame of the first.
  std::optional<QORMathTransformation> secondToFirst;
  QORPolyExactArithmetic arithmetic{QORPolyExactArithmetic::IntegerGrid};
  zul::SharedPtr<QORPolyMeshImpl> mesh;
  std::vector<FaceRecord> faces;
  std::vector<int> origins;  ///< by triangle of the mesh: its place in `faces`

  const QORMathTransformation* GetPlacement(int operand) const {
    return operand == 1 && secondToFirst ? &*secondToFirst : nullptr;
  }
  /// The records of the triangles on a bar of the mesh, ascending, one entry for each triangle.
  std::vector<int> GetRecordsOfBar(int a, int b) const;
};

/// Makes the faces, edges and vertices. Failures are thrown as ExceptionHR.
zul::SharedPtr<QORPolyBody> BuildBody(const Records& records, QORPolyBodyNaryObserver* observer);

}  // namespace Poly::GriddedBoolean
