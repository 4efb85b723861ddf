/*
 * Computes the data of a vertex placed on a bar, by blending the values at its two ends linearly.
 * Data of a face go through the vertex numbers that the bar has in that face, whereas data of a
 * curve use the numbers of the bar directly. The ratio runs from 0 at the first end to 1 at the
 * second.
 */
#include "QORPolyBodyBarVertexDataComputer.h"

using Computer = QORPolyBodyBarVertexDataComputer;

namespace {

/// At the ratio 1 the formula would miss `second` by its rounding.
template <class Value>
HRESULT Interpolate(const QORIPolyVertexConstLayer<Value>& layer, int first, int second, double ratio,
                    Value& value) {
  Value a{}, b{};
  const HRESULT result = FirstFailure(layer.Get(first, a), layer.Get(second, b));
  // With 2 and 6 at the ratio 0.25 the value is 3. For ends 1e17 and 1, the formula at ratio 1
  // would give 0 instead of 1. On failure the value stays as it was.
  if (SUCCEEDED(result)) value = ratio == 1 ? b : a + (b - a) * ratio;
  return result;
}

template <class Value>
HRESULT InterpolateInFace(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                          const QORIPolyVertexConstLayer<Value>& layer, Value& value) {
  int first, second;
  const HRESULT result = bar.GetFaceVertexIdentifier(face, first, second);
  // S_FALSE, for a bar that is not in this face, is handed on and the value is not written.
  // Callers that work on with the value must therefore test for S_OK.
  return result == S_OK ? Interpolate(layer, first, second, ratio, value) : result;
}

}  // namespace

HRESULT Computer::CalculatePoint(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                                 const QORIPolySurfaceVertexPositionConstLayer& layer, QORMathPoint& point) {
  return InterpolateInFace(bar, ratio, face, layer, point);
}

HRESULT Computer::CalculateNormal(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                                  const QORIPolySurfaceVertexNormalConstLayer& layer, QORMathVector& normal) {
  const HRESULT result = InterpolateInFace(bar, ratio, face, layer, normal);
  // A blend of unit vectors is shorter than 1: halfway between two perpendicular ones it has
  // length 0.707.
  if (result == S_OK) normal.Normalize();
  return result;
}

HRESULT Computer::CalculateUV(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                              const QORIPolySurfaceVertexUVConstLayer& layer, QORMathPoint2D& uv) {
  return InterpolateInFace(bar, ratio, face, layer, uv);
}

HRESULT Computer::CalculateTex(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                               const QORIPolySurfaceVertexTextureCoordConstLayer& layer,
                               QORMathPoint& coordinates, QORMathVector&, QORMathVector&) {
  QORMathPoint2D pair;
  const HRESULT result = InterpolateInFace(bar, ratio, face, layer, pair);
  // The layer holds pairs only, so z keeps what the caller put there. The two vectors are not
  // written either.
  if (result == S_OK) coordinates = {pair.x, pair.y, coordinates.z};
  return result;
}

HRESULT Computer::CalculateTgt(const QORPolyBodyBarLight& bar, double ratio, const QORIPolyCurve&,
                               const QORIPolyCurveVertexTangentConstLayer& layer, QORMathVector& tangent) {
  // The numbers are taken as those of the curve, so the bar has to belong to an edge, not to a
  // face.
  return Interpolate(layer, bar.first, bar.second, ratio, tangent);
}

HRESULT Computer::CalculateW(const QORPolyBodyBarLight& bar, double ratio, const QORIPolyCurve&,
                             const QORIPolyCurveVertexWConstLayer& layer, double& w) {
  return Interpolate(layer, bar.first, bar.second, ratio, w);
}
