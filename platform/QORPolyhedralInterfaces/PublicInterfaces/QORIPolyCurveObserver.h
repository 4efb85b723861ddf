#pragma once

#include "QORMathPoint.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"

class QORIPolyCurve;
class QORPolyMeshPointDef;

/// Hears of the edits of a curve, also of those that reach it through the mesh of a face. `Prepare...` comes
/// before the edit, when all is still readable, `React...` after it. Numbers are vertices of the curve. The
/// answers are ignored.
class QOR_EXPORT QORIPolyCurveObserver : public QORPolyRefCounted {
 public:
  /// `last` is the curve's last vertex so far, 0 while it is empty.
  virtual HRESULT PrepareToAppendVertex(QORIPolyCurve&, int /*last*/) { return S_OK; }
  virtual HRESULT ReactToAppendVertex(QORIPolyCurve&, int /*vertex*/) { return S_OK; }
  virtual HRESULT ReactToSetVertexPosition(QORIPolyCurve&, int /*vertex*/, const QORMathPoint& /*position*/) {
    return S_OK;
  }
  /// A vertex of a curve across a mesh has another place there.
  virtual HRESULT ReactToUpdateMeshPoint(QORIPolyCurve&, int /*vertex*/,
                                         const QORPolyMeshPointDef& /*point*/) {
    return S_OK;
  }
  /// `b` follows `a` on the curve.
  virtual HRESULT PrepareToSplitBar(QORIPolyCurve&, int /*a*/, int /*b*/) { return S_OK; }
  virtual HRESULT ReactToSplitBar(QORIPolyCurve&, int /*a*/, int /*b*/, int /*newVertex*/) { return S_OK; }
  virtual HRESULT PrepareToMergeVertices(QORIPolyCurve&, int /*kept*/, int /*removed*/) { return S_OK; }
  /// `removed` is no vertex of the curve any more.
  virtual HRESULT ReactToMergeVertices(QORIPolyCurve&, int /*kept*/, int /*removed*/) { return S_OK; }
};
