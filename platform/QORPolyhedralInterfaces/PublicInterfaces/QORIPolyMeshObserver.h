#pragma once

#include "QORIPolySurfaceObserver.h"
#include "QORRawColl.h"

/// Hears of all edits of a triangle mesh.
class QOR_EXPORT QORIPolyMeshObserver : public QORIPolySurfaceObserver {
 public:
  virtual HRESULT ReactToAddTriangle(int /*a*/, int /*b*/, int /*c*/, int /*triangle*/) { return S_OK; }
  virtual HRESULT PrepareToRemoveTriangle(int /*triangle*/) { return S_OK; }
  /// The bar between a and b gave way to the other diagonal of its two triangles, which keep their numbers;
  /// `ReactToUpdateTriangle` has told of both.
  virtual HRESULT ReactToFlipBar(int /*a*/, int /*b*/) { return S_OK; }
  /// A triangle was cut in two; its number is gone.
  virtual HRESULT ReactToSplitTriangle(int /*triangle*/, int /*first*/, int /*second*/) { return S_OK; }
  /// `vertex` took the place of `replaced` in a triangle, which now has the number `newTriangle`. Both
  /// vertices are 0 when several corners changed at once.
  virtual HRESULT ReactToUpdateTriangle(int /*triangle*/, int /*newTriangle*/, int /*vertex*/,
                                        int /*replaced*/) {
    return S_OK;
  }
  /// Entry i of a map is the new number of i, 0 when it is gone.
  virtual HRESULT ReactToCompact(const QORRawCollint& /*vertices*/, const QORRawCollint& /*triangles*/) {
    return S_OK;
  }
};
