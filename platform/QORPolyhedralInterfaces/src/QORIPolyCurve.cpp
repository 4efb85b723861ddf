#include "QORIPolyCurve.h"

namespace {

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

}  // namespace

zul::SharedPtr<QORIPolyCurveVertexPositionConstLayer> QORIPolyCurve::GetVertexPositionConstLayer() const {
  return zul::MakeShared<CurvePositions>(this);
}
