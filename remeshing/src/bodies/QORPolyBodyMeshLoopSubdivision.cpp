/*
 * Supplies the interpolation that gives a new vertex x its data from the ends a and b of the bar
 * it lies on. Run starts the subdivision with no computer of its own, which makes the
 * implementation use a default one. Positions must succeed, whereas normals and texture data are
 * optional and are left out where an end has none. The overloads for edges drop the curve vertices
 * and the edge and go on to those for faces.
 */
#include "QORPolyBodyMeshLoopSubdivision.h"

#include "QORPolyBodyLoopSubdivisionImpl.h"

using Computer = QORPolyBodyMeshLoopSubdivision::SubdivMeshLayerComputer;

namespace {

template <class Value>
HRESULT Interpolate(const QORIPolyVertexLayer<Value>& layer, int a, int b, double t, Value& value) {
  // With values 2 and 6 and t = 0.25 this gives 3. The value means something only if the result is
  // no failure, so callers test that before they store it.
  Value first, second;
  const HRESULT result = FirstFailure(layer.Get(a, first), layer.Get(b, second));
  value = first + (second - first) * t;
  return result;
}

HRESULT InterpolatePair(QORIPolyVertexLayer<QORMathPoint2D>& layer, int a, int x, int b, double t) {
  if (QORMathPoint2D value; SUCCEEDED(Interpolate(layer, a, b, t, value))) layer.Set(x, value);
  return S_OK;
}

}  // namespace

HRESULT QORPolyBodyMeshLoopSubdivision::Run(QORPolyBody& body) {
  return QORPolyBodyLoopSubdivisionImpl(_level, nullptr).Run(body);
}

HRESULT Computer::ComputePosition(int a, int x, int b, double t, const QORPolyFace*,
                                  QORIPolySurfaceVertexPositionLayer& layer) {
  QORMathPoint position;
  // A failure here is passed on, unlike with the other layers, because a vertex cannot do without
  // its position.
  const HRESULT result = Interpolate(layer, a, b, t, position);
  return FAILED(result) ? result : layer.Set(x, position);
}

HRESULT Computer::ComputeNormal(int a, int x, int b, double t, const QORPolyFace*,
                                QORIPolySurfaceVertexNormalLayer& layer) {
  // A blend of two unit normals is shorter than 1: halfway between two perpendicular ones it has
  // length 0.71. Missing normals still give S_OK, so that they do not end the use of the computer.
  if (QORMathVector normal; SUCCEEDED(Interpolate(layer, a, b, t, normal))) layer.Set(x, normal.Normalized());
  return S_OK;
}

HRESULT Computer::ComputeTexture(int a, int x, int b, double t, const QORPolyFace*,
                                 QORIPolySurfaceVertexTextureCoordLayer& layer) {
  return InterpolatePair(layer, a, x, b, t);
}

HRESULT Computer::ComputeUV(int a, int x, int b, double t, const QORPolyFace*,
                            QORIPolySurfaceVertexUVLayer& layer) {
  return InterpolatePair(layer, a, x, b, t);
}

HRESULT Computer::ComputePosition(int, int, int, int a, int x, int b, double t, const QORPolyEdge*,
                                  const QORPolyFace* face, QORIPolySurfaceVertexPositionLayer& layer) {
  return ComputePosition(a, x, b, t, face, layer);
}

HRESULT Computer::ComputeNormal(int, int, int, int a, int x, int b, double t, const QORPolyEdge*,
                                const QORPolyFace* face, QORIPolySurfaceVertexNormalLayer& layer) {
  return ComputeNormal(a, x, b, t, face, layer);
}

HRESULT Computer::ComputeTexture(int, int, int, int a, int x, int b, double t, const QORPolyEdge*,
                                 const QORPolyFace* face, QORIPolySurfaceVertexTextureCoordLayer& layer) {
  return ComputeTexture(a, x, b, t, face, layer);
}

HRESULT Computer::ComputeUV(int, int, int, int a, int x, int b, double t, const QORPolyEdge*,
                            const QORPolyFace* face, QORIPolySurfaceVertexUVLayer& layer) {
  return ComputeUV(a, x, b, t, face, layer);
}
