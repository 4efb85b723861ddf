#pragma once

#include "QORIPolyLayerIterator.h"
#include "QORIPolyVertexLayer.h"
#include "QORPolyBodyBarLight.h"
#include "QORPolyBuckets.h"

/// Computes the data of a vertex that a split or a collapse puts on a bar. The ratio runs from the bar's
/// first vertex, 0, to its second, 1. All values are interpolated linearly; derive from it to place vertices
/// otherwise, for example on the true surface.
class QOR_EXPORT QORPolyBodyBarVertexDataComputer : public virtual QORPolyRefCounted {
 public:
  virtual HRESULT CalculatePoint(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                                 const QORIPolySurfaceVertexPositionConstLayer& layer, QORMathPoint& point);
  /// The result has the length 1.
  virtual HRESULT CalculateNormal(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                                  const QORIPolySurfaceVertexNormalConstLayer& layer, QORMathVector& normal);
  virtual HRESULT CalculateUV(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                              const QORIPolySurfaceVertexUVConstLayer& layer, QORMathPoint2D& uv);
  /// Writes x and y of `coordinates`. Texture layers hold neither a third coordinate nor vectors, so the rest
  /// stays as it is.
  virtual HRESULT CalculateTex(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                               const QORIPolySurfaceVertexTextureCoordConstLayer& layer,
                               QORMathPoint& coordinates, QORMathVector& firstVector,
                               QORMathVector& secondVector);
  /// For bars on an edge. The result is not brought to the length 1.
  virtual HRESULT CalculateTgt(const QORPolyBodyBarLight& bar, double ratio, const QORIPolyCurve& curve,
                               const QORIPolyCurveVertexTangentConstLayer& layer, QORMathVector& tangent);
  virtual HRESULT CalculateW(const QORPolyBodyBarLight& bar, double ratio, const QORIPolyCurve& curve,
                             const QORIPolyCurveVertexWConstLayer& layer, double& w);

  /// For further layers of the face's mesh: computes their values into the store, before the edit. A store
  /// serves one edit after the other and keeps what it has from one to the next.
  virtual HRESULT CalculateData(const QORPolyBodyBarLight& /*bar*/, double /*ratio*/,
                                const QORPolyFace& /*face*/, QORIPolyLayerIterator& /*layers*/,
                                QORPolyBuckets<void*>& /*store*/) {
    return S_OK;
  }
  /// Writes them to the vertex, during the edit.
  virtual HRESULT SetData(QORIPolyLayerIterator& /*layers*/, int /*vertex*/,
                          QORPolyBuckets<void*>& /*store*/) {
    return S_OK;
  }
  /// Frees what a store holds, at the end of a run.
  virtual HRESULT Clean(QORPolyBuckets<void*>& /*store*/) { return S_OK; }
};
