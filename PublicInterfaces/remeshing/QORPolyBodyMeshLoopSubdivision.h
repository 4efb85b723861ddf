#pragma once

#include "QORIPolyVertexLayer.h"
#include "QORPolyBody.h"

/// Refines the meshes of all faces of a body in place: each bar is cut into n = 2^level segments and each
/// triangle into n * n. The edges get the new points, too, and the body keeps all its cells.
class QOR_EXPORT QORPolyBodyMeshLoopSubdivision {
 public:
  /// Writes the data of each new vertex x, which lies at `t` of the way from the vertex a to the vertex b of
  /// its face. This class interpolates linearly, so that the shape stays; derive from it for anything else.
  ///
  /// The second form of each operation is called for a vertex on an edge, once for each face, and also gets
  /// the three vertices as those of the edge's curve. Here it calls the first form.
  class QOR_EXPORT SubdivMeshLayerComputer : public QORPolyRefCounted {
   public:
    virtual void BeginFaceSubdivision(const QORPolyFace* /*face*/) {}
    virtual void EndFaceSubdivision(const QORPolyFace* /*face*/) {}

    virtual HRESULT ComputePosition(int a, int x, int b, double t, const QORPolyFace* face,
                                    QORIPolySurfaceVertexPositionLayer& layer);
    virtual HRESULT ComputePosition(int curveA, int curveX, int curveB, int a, int x, int b, double t,
                                    const QORPolyEdge* edge, const QORPolyFace* face,
                                    QORIPolySurfaceVertexPositionLayer& layer);
    virtual HRESULT ComputeTexture(int a, int x, int b, double t, const QORPolyFace* face,
                                   QORIPolySurfaceVertexTextureCoordLayer& layer);
    virtual HRESULT ComputeTexture(int curveA, int curveX, int curveB, int a, int x, int b, double t,
                                   const QORPolyEdge* edge, const QORPolyFace* face,
                                   QORIPolySurfaceVertexTextureCoordLayer& layer);
    virtual HRESULT ComputeNormal(int a, int x, int b, double t, const QORPolyFace* face,
                                  QORIPolySurfaceVertexNormalLayer& layer);
    virtual HRESULT ComputeNormal(int curveA, int curveX, int curveB, int a, int x, int b, double t,
                                  const QORPolyEdge* edge, const QORPolyFace* face,
                                  QORIPolySurfaceVertexNormalLayer& layer);
    virtual HRESULT ComputeUV(int a, int x, int b, double t, const QORPolyFace* face,
                              QORIPolySurfaceVertexUVLayer& layer);
    virtual HRESULT ComputeUV(int curveA, int curveX, int curveB, int a, int x, int b, double t,
                              const QORPolyEdge* edge, const QORPolyFace* face,
                              QORIPolySurfaceVertexUVLayer& layer);
  };

  /// A negative level counts as 1. QORPolyBodySurfaceSubdivision does the same with a layer computer of the
  /// caller's.
  explicit QORPolyBodyMeshLoopSubdivision(int level) : _level(level) {}
  virtual ~QORPolyBodyMeshLoopSubdivision() = default;

  /// The body stays as it was when the answer is E_FAIL (a face has no triangle mesh, or an edge does not lie
  /// on its vertices), S_FALSE (a bar of an edge does not have exactly one triangle in each face),
  /// E_INVALIDARG (the level is above 12) or E_OUTOFMEMORY (more than 67 million triangles), and also after
  /// `std::bad_alloc`.
  HRESULT Run(QORPolyBody& body);

 private:
  int _level;
};
