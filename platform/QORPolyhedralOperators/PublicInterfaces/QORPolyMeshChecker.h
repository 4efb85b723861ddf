#pragma once

#include "PolyThreadMode.h"
#include "QORIPolyMesh.h"
#include "QORPolyExactArithmetic.h"

/// Finds triangles that spoil a mesh.
class QOR_EXPORT QORPolyMeshChecker {
 public:
  /// Positions are taken as they lie on the grid of the arithmetic.
  explicit QORPolyMeshChecker(const QORPolyExactArithmetic& arithmetic) : _arithmetic(arithmetic) {}

  HRESULT Run(const QORIPolyMesh& mesh, Poly::ThreadMode mode = Poly::CallingThread);
  /// Those whose corners lie on one line, ascending.
  const QORRawCollint& GetDegenerateTriangles() const { return _degenerate; }

 private:
  QORPolyExactArithmetic _arithmetic;
  QORRawCollint _degenerate;
};
