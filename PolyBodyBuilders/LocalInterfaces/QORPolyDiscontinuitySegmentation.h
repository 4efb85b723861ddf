#pragma once

#include "QORPolyDecoMeshBars.h"

/// Cuts a mesh into faces where the normals or texture coordinates of its vertices jump.
class QORPolyDiscontinuitySegmentation {
 public:
  /// 1 when triangles had to be left out.
  static HRESULT Run(QORPolyDecoMeshBars& mesh);
};
