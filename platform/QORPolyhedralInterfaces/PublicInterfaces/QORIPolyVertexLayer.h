#pragma once

#include "QORIPolyLayer.h"
#include "QORMathPoint.h"
#include "QORMathPoint2D.h"
#include "QORMathVector.h"
#include "QORResult.h"

/// Read-only values by vertex number, of a surface or of a curve.
template <class Value>
class QORIPolyVertexConstLayer : public QORIPolyLayer {
 public:
  /// E_FAIL when the vertex has no value; `value` is then left as it was.
  virtual HRESULT Get(int vertex, Value& value) const = 0;
};

/// Values by vertex number that can be written.
template <class Value>
class QORIPolyVertexLayer : public QORIPolyVertexConstLayer<Value> {
 public:
  virtual HRESULT Set(int vertex, const Value& value) = 0;
};

using QORIPolyVertexPositionConstLayer = QORIPolyVertexConstLayer<QORMathPoint>;
using QORIPolySurfaceVertexPositionConstLayer = QORIPolyVertexConstLayer<QORMathPoint>;
using QORIPolyCurveVertexPositionConstLayer = QORIPolyVertexConstLayer<QORMathPoint>;
using QORIPolySurfaceVertexPositionLayer = QORIPolyVertexLayer<QORMathPoint>;
using QORIPolyCurveVertexPositionLayer = QORIPolyVertexLayer<QORMathPoint>;

using QORIPolySurfaceVertexNormalConstLayer = QORIPolyVertexConstLayer<QORMathVector>;
using QORIPolySurfaceVertexNormalLayer = QORIPolyVertexLayer<QORMathVector>;

/// Texture coordinates and surface parameters (u, v).
using QORIPolySurfaceVertexTextureCoordConstLayer = QORIPolyVertexConstLayer<QORMathPoint2D>;
using QORIPolySurfaceVertexTextureCoordLayer = QORIPolyVertexLayer<QORMathPoint2D>;
using QORIPolySurfaceVertexUVConstLayer = QORIPolyVertexConstLayer<QORMathPoint2D>;
using QORIPolySurfaceVertexUVLayer = QORIPolyVertexLayer<QORMathPoint2D>;

/// Tangents of a curve, and the values of its parameter.
using QORIPolyCurveVertexTangentConstLayer = QORIPolyVertexConstLayer<QORMathVector>;
using QORIPolyCurveVertexTangentLayer = QORIPolyVertexLayer<QORMathVector>;
using QORIPolyCurveVertexWConstLayer = QORIPolyVertexConstLayer<double>;
using QORIPolyCurveVertexWLayer = QORIPolyVertexLayer<double>;

using QORIPolySurfaceVertexDoublesLayer = QORIPolyVertexLayer<double>;
