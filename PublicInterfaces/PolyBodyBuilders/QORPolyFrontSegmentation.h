#pragma once

#include "QORPolyDecoMeshBars.h"
#include "QORPolySegmentLayer.h"

/// Cuts a mesh into faces by the forms in it: each region that lies on one plane, cylinder, cone or sphere is
/// a face, and so is each part of the rest that has no sharp edge in it.
class QOR_EXPORT QORPolyFrontSegmentation {
 public:
  /// Edits the mesh in place and hands it out decorated, whatever the result: vertices at one position are
  /// one, and a bar lies on each side between two faces. `segments` receives the form of each face number.
  ///
  /// 1 when triangles were left out: those with two corners at one position, and those that repeat another
  /// one.
  HRESULT Run(QORIPolyMesh* mesh, zul::SharedPtr<QORPolyDecoMeshBars>& decorated,
              QORPolySegmentLayer* segments = nullptr) const;
};
