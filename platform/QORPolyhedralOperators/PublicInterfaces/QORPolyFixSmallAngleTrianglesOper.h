#pragma once

#include "QORExport.h"
#include "QORRawColl.h"
#include "QORResult.h"

class QORIPolyMesh;

/// Takes triangles without area out of an editable mesh, and keeps its surface, and the body around it,
/// whole.
class QOR_EXPORT QORPolyFixSmallAngleTrianglesOper {
 public:
  explicit QORPolyFixSmallAngleTrianglesOper(QORIPolyMesh& mesh) : _mesh(mesh) {}

  /// Two corners at one position are merged; else the middle corner goes onto the longest side. Triangles
  /// that have gone are passed over. S_FALSE when the cells of the body make one stay.
  HRESULT RunOnSelectedTriangles(const QORRawCollint& triangles);

 private:
  bool Fix(int triangle);

  QORIPolyMesh& _mesh;
};
