#pragma once

#include "QORPolyDecoMeshBars.h"

/// Cuts a mesh into faces where the normals or texture coordinates of its vertices jump. Where there are
/// none, an edge with vertices of their own on both sides does the same.
class QORPolyDiscontinuitySegmentation {
 public:
  /// 1 when triangles had to be left out.
  static HRESULT Run(QORPolyDecoMeshBars& mesh);
};
