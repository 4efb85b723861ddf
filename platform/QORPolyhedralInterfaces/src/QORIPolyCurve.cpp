/*
 * Supplies the parts of a curve that do not depend on how it stores its points. Position layers
 * are thin views made anew on each request, which pass reads and writes on to the curve. Tangents
 * and parameter values are real array layers hung on the curve and looked up by class id. The
 * edits at the end refuse, so a curve that can be edited overrides them.
 */
#include "QORIPolyCurve.h"

#include "QORPolyVertexArrayLayer.h"

namespace {

// Holds a counted reference, so the curve lives at least as long as the view; nothing is cached,
// and later edits show.
class CurvePositions final : public QORIPolyCurveVertexPositionConstLayer {
 public:
  explicit CurvePositions(const QORIPolyCurve* curve) : _curve(curve) {}
  QORPolyClassId GetClassId() const override { return {}; }
  HRESULT Get(int vertex, QORMathPoint& position) const override {
    return _curve->GetVertexPosition(vertex, position);
  }

 private:
  zul::SharedPtr<const QORIPolyCurve> _curve;
};

class EditableCurvePositions final : public QORIPolyCurveVertexPositionLayer {
 public:
  explicit EditableCurvePositions(QORIPolyCurve* curve) : _curve(curve) {}
  QORPolyClassId GetClassId() const override { return {}; }
  HRESULT Get(int vertex, QORMathPoint& position) const override {
    return _curve->GetVertexPosition(vertex, position);
  }
  HRESULT Set(int vertex, const QORMathPoint& position) override {
    return _curve->SetVertexPosition(vertex, position);
  }

 private:
  zul::SharedPtr<QORIPolyCurve> _curve;
};

template <class Value>
zul::SharedPtr<QORIPolyVertexLayer<Value>> FindLayer(const QORIPolyCurve& curve, const QORPolyClassId& id) {
  // The cast gives null when the layer holds another value type. The temporary from `GetLayer`
  // lasts until the result has been built, so the layer stays held in between.
  return dynamic_cast<QORIPolyVertexLayer<Value>*>(curve.GetLayer(id).get());
}

// A second call returns the layer that the first one added, with its values, rather than an empty
// one.
template <class Value>
zul::SharedPtr<QORIPolyVertexLayer<Value>> FindOrAddLayer(QORIPolyCurve& curve, const QORPolyClassId& id) {
  if (auto held = FindLayer<Value>(curve, id)) return held;
  const auto made = zul::MakeShared<QORPolyVertexArrayLayer<Value>>(id);
  curve.AddLayer(made.get());
  return made;
}

}  // namespace

zul::SharedPtr<QORIPolyCurveVertexPositionConstLayer> QORIPolyCurve::GetVertexPositionConstLayer() const {
  return zul::MakeShared<CurvePositions>(this);
}

zul::SharedPtr<QORIPolyCurveVertexPositionLayer> QORIPolyCurve::GetVertexPositionLayer() {
  return zul::MakeShared<EditableCurvePositions>(this);
}

zul::SharedPtr<QORIPolyCurveVertexTangentLayer> QORIPolyCurve::GetVertexTangentLayer() const {
  return FindLayer<QORMathVector>(*this, Poly::LayerClass::CurveVertexTangent);
}

zul::SharedPtr<QORIPolyCurveVertexWLayer> QORIPolyCurve::GetVertexWLayer() const {
  return FindLayer<double>(*this, Poly::LayerClass::CurveVertexW);
}

zul::SharedPtr<QORIPolyCurveVertexTangentLayer> QORIPolyCurve::AddVertexTangentLayer() {
  return FindOrAddLayer<QORMathVector>(*this, Poly::LayerClass::CurveVertexTangent);
}

zul::SharedPtr<QORIPolyCurveVertexWLayer> QORIPolyCurve::AddVertexWLayer() {
  return FindOrAddLayer<double>(*this, Poly::LayerClass::CurveVertexW);
}

HRESULT QORIPolyCurve::SetVertexPosition(int, const QORMathPoint&) { return E_FAIL; }
HRESULT QORIPolyCurve::MergeVertices(int, int) { return E_FAIL; }

HRESULT QORIPolyCurve::SplitBar(int, int, int& vertex) {
  // Zeroed so that a caller who ignores the code does not go on with a stale vertex number.
  vertex = 0;
  return E_FAIL;
}
