/*
 * Computes a position, normal, UV or texture coordinate at a place in a triangle as the weighted
 * sum of the values at its three corners. `Interpolate` does the work for them all; the public
 * methods differ in the layer they read and in what they do with the sum. A failure leaves the
 * outputs as they were.
 */
#include "QORPolyBodyTriangleVertexDataComputer.h"

#include "QORIPolyMesh.h"

using TriangleComputer = QORPolyBodyTriangleVertexDataComputer;

namespace {

template <class Value>
HRESULT Interpolate(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle, const double weights[3],
                    const QORIPolyVertexConstLayer<Value>& layer, Value& value) {
  int corners[3];
  if (!face || !mesh || FAILED(mesh->GetTriangle(triangle, corners))) return E_FAIL;
  Value sum;
  for (int k = 0; k < 3; ++k) {
    Value own;
    if (FAILED(layer.Get(corners[k], own))) return E_FAIL;
    // Subtracting a default value turns a point into a difference, which can be scaled and added.
    // With weights that add up to 1 the default cancels out: weights 0.5, 0.25, 0.25 and corner
    // values 0, 4, 8 give 0 + 1 + 2 = 3. The weights are not checked.
    sum = sum + (own - Value()) * weights[k];
  }
  value = sum;
  return S_OK;
}

}  // namespace

HRESULT TriangleComputer::ComputePoint(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle,
                                       const double weights[3],
                                       const QORIPolySurfaceVertexPositionConstLayer& layer,
                                       QORMathPoint& point) {
  return Interpolate(face, mesh, triangle, weights, layer, point);
}

HRESULT TriangleComputer::ComputeNormal(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle,
                                        const double weights[3],
                                        const QORIPolySurfaceVertexNormalConstLayer& layer,
                                        QORMathVector& normal) {
  const HRESULT result = Interpolate(face, mesh, triangle, weights, layer, normal);
  // The mean of unit vectors can be shorter than 1: half of (1,0,0) plus half of (0,1,0) has
  // length 0.707.
  if (SUCCEEDED(result)) normal.Normalize();
  return result;
}

HRESULT TriangleComputer::ComputeUV(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle,
                                    const double weights[3], const QORIPolySurfaceVertexUVConstLayer& layer,
                                    QORMathPoint2D& uv) {
  return Interpolate(face, mesh, triangle, weights, layer, uv);
}

HRESULT TriangleComputer::ComputeTex(const QORPolyFace* face, const QORIPolyMesh* mesh, int triangle,
                                     const double weights[3],
                                     const QORIPolySurfaceVertexTextureCoordConstLayer& layer,
                                     QORMathPoint& coordinates, QORMathVector&, QORMathVector&) {
  QORMathPoint2D value;
  const HRESULT result = Interpolate(face, mesh, triangle, weights, layer, value);
  // The layer has two coordinates, so `z` keeps what the caller put there.
  if (SUCCEEDED(result)) coordinates = {value.x, value.y, coordinates.z};
  return result;
}
