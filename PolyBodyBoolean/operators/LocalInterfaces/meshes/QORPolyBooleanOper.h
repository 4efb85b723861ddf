#pragma once

#include "QORPolyBoolean.h"
#include "QORResult.h"

class QORIPolyMesh;

/// The boolean of two closed meshes, in place: the result replaces the first one. It stands on the stages of
/// `QORPolyExactBoolean3D` but leaves every cut as it is, so that each triangle of the result lies in one
/// triangle of an operand. Where the operands coincide, the first one stays.
class QORPolyBooleanOper {
 public:
  /// Union, intersection or subtraction.
  void SetBooleanOperation(QORPolyBoolean::BooleanOperation operation) { _operation = operation; }
  /// Triangles of the first mesh that stay as they are keep their numbers. E_FAIL, with the first mesh
  /// unchanged, for another operation or an operand that is not closed.
  HRESULT Run(QORIPolyMesh& first, const QORIPolyMesh& second) const;

 private:
  QORPolyBoolean::BooleanOperation _operation = QORPolyBoolean::eBooleanUnion;
};
