#pragma once

#include "QORPolyDecoMeshBars.h"

/// Cuts a mesh into faces where it has several vertices at one position that differ in their normals or
/// texture coordinates. In a mesh without both, such vertices do the same where the surface turns sharply.
class QOR_EXPORT QORPolyDiscontinuitySegmentation {
 public:
  /// Edits the mesh in place and hands it out decorated, whatever the result: the faces are sewn together,
  /// with a bar on each side between two of them. Vertices on their borders are sewn within the tolerance;
  /// with 0, when they are equal in single precision.
  ///
  /// 1 when triangles were left out: those whose corners came together, and those that repeat another one.
  HRESULT Run(QORIPolyMesh* mesh, zul::SharedPtr<QORPolyDecoMeshBars>& decorated, float tolerance = 0) const;
};
