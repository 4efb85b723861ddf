#pragma once

#include "QORPolyDecoMeshBars.h"

/// Cuts a decorated mesh apart along the borders of its faces. E_FAIL without an initialised one.
class QOR_EXPORT QORPolyDecoMeshBarsUnZipper {
 public:
  explicit QORPolyDecoMeshBarsUnZipper(QORPolyDecoMeshBars* decorated) : _decorated(decorated) {}
  virtual ~QORPolyDecoMeshBarsUnZipper() = default;

  /// Afterwards no vertex has triangles of two faces. The face of its first triangle keeps it, with its type,
  /// bars and values for faces; each other face gets a copy.
  HRESULT Open();
  /// Copies the position, and the normal, texture coordinates and UV pair of the mesh's own layers.
  HRESULT UpdateVertexInfo(int from, int to);

 private:
  QORPolyDecoMeshBars* _decorated;
};
