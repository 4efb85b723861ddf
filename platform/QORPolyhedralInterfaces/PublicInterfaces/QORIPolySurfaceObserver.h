#pragma once

#include "QORMathPoint.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"

/// Hears of the edits of a surface's vertices, in the middle of each edit: `Prepare...` comes before it, when
/// all is still readable, `React...` after it. The edit is completed whatever the answers; the first negative
/// one becomes the edit's code.
class QOR_EXPORT QORIPolySurfaceObserver : public QORPolyRefCounted {
 public:
  virtual HRESULT ReactToAddVertex(int /*vertex*/) { return S_OK; }
  virtual HRESULT PrepareToRemoveVertex(int /*vertex*/) { return S_OK; }
  virtual HRESULT ReactToSplitBar(int /*a*/, int /*b*/, int /*newVertex*/) { return S_OK; }
  virtual HRESULT PrepareToMergeVertices(int /*kept*/, int /*removed*/) { return S_OK; }
  virtual HRESULT ReactToMergeVertices(int /*kept*/, int /*removed*/) { return S_OK; }
  virtual HRESULT ReactToSetVertexPosition(int /*vertex*/, const QORMathPoint& /*position*/) { return S_OK; }
};
