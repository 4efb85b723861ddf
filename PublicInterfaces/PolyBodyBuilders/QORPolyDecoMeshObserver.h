#pragma once

#include "QORIPolyMeshObserver.h"

class QORPolyDecoMeshBars;

/// Keeps the face numbers of a decorated mesh, and the sides of its seams, right when its mesh cuts triangles
/// in two.
class QOR_EXPORT QORPolyDecoMeshObserver : public QORIPolyMeshObserver {
 public:
  explicit QORPolyDecoMeshObserver(QORPolyDecoMeshBars* decorated) : _decorated(decorated) {}
  HRESULT ReactToSplitTriangle(int triangle, int first, int second) override;

 private:
  QORPolyDecoMeshBars* _decorated;
};
