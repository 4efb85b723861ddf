#pragma once

#include "QORPolyBodyBarVertexDataComputer.h"

class QORIPolyMesh;

/// Computes the data of a vertex inside a triangle from the weights of its corners, in the mesh's order. All
/// values are interpolated linearly; derive from it to place vertices otherwise. Each computation returns
/// E_FAIL without a face or a mesh, and when the triangle or one of its values does not exist.
class QOR_EXPORT QORPolyBodyTriangleVertexDataComputer : public virtual QORPolyRefCounted {
 public:
  virtual HRESULT ComputePoint(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle,
                               const double weights[3], const QORIPolySurfaceVertexPositionConstLayer& layer,
                               QORMathPoint& point);
  /// The result has the length 1.
  virtual HRESULT ComputeNormal(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle,
                                const double weights[3], const QORIPolySurfaceVertexNormalConstLayer& layer,
                                QORMathVector& normal);
  virtual HRESULT ComputeUV(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle,
                            const double weights[3], const QORIPolySurfaceVertexUVConstLayer& layer,
                            QORMathPoint2D& uv);
  /// Writes x and y of `coordinates`. Texture layers hold neither a third coordinate nor vectors, so the rest
  /// stays as it is.
  virtual HRESULT ComputeTex(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle,
                             const double weights[3],
                             const QORIPolySurfaceVertexTextureCoordConstLayer& layer,
                             QORMathPoint& coordinates, QORMathVector& firstVector,
                             QORMathVector& secondVector);

  // For further layers, as in QORPolyBodyBarVertexDataComputer.
  virtual HRESULT ComputeData(const QORPolyFace* /*face*/, const QORIPolyMesh* /*mesh*/, int /*triangle*/,
                              const double /*weights*/[3], QORIPolyLayerIterator& /*layers*/,
                              QORPolyBuckets<void*>& /*store*/) {
    return S_OK;
  }
  virtual HRESULT SetData(QORIPolyLayerIterator& /*layers*/, int /*vertex*/,
                          QORPolyBuckets<void*>& /*store*/) {
    return S_OK;
  }
  virtual HRESULT Clean(QORPolyBuckets<void*>& /*store*/) { return S_OK; }
};
