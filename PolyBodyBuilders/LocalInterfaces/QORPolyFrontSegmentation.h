#pragma once

#include "QORPolyBodyGeometryLayer.h"
#include "QORPolyDecoMeshBars.h"

/// Cuts a mesh into faces by the forms that are recognised in it.
class QORPolyFrontSegmentation {
 public:
  /// `forms` tells what face i is at i - 1. 1 when triangles had to be left out.
  static HRESULT Run(QORPolyDecoMeshBars& mesh, std::vector<QORPolyGeometricForm>& forms);
};
