#pragma once

#include "QORPolyExactArithmetic.h"
#include "QORResult.h"

class QORIPolyMesh;

/// Moves the vertices of an editable mesh onto the grid of an arithmetic. Without a grid nothing moves.
class QORPolyNormalizeOper {
 public:
  explicit QORPolyNormalizeOper(const QORPolyExactArithmetic& arithmetic) : _arithmetic(arithmetic) {}

  void SetMesh(QORIPolyMesh* mesh) { _mesh = mesh; }
  /// E_FAIL without a mesh.
  HRESULT Run();

  /// Moves two meshes onto the finest grid that covers both, and gives its arithmetic.
  static HRESULT NormalizeOperands(QORIPolyMesh& first, QORIPolyMesh& second,
                                   QORPolyExactArithmetic& arithmetic);

 private:
  QORPolyExactArithmetic _arithmetic;
  QORIPolyMesh* _mesh = nullptr;
};
