#include "QORPolyBVHAngle.h"

#include "FindPlane.h"
#include "QORIPolyMesh.h"
#include "QORMathConstants.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace {

/// The attribute of the only face or edge that the tree names, or null.
const QORPolyBVHAttribute* FindOnlyCell(const QORBVHTree& tree) {
  for (const QORBVHNodeConst* node = tree.GetRoot(); node; node = node->GetChild(1)) {
    const QORPolyBVHAttribute* const attribute =
        node->GetAttribute() ? node->GetAttribute()->CastAsPolyAttribute() : nullptr;
    if (attribute && attribute->GetCell()) return attribute;
    if (node->GetNbChildren() != 1) break;
  }
  return nullptr;
}

/// From end to end; the zero vector when the curve is closed or one of its bars runs another way.
QORMathVector FindDirection(const QORIPolyCurve& curve) {
  constexpr double LargestSquareSine = 0.001;
  if (curve.IsClosed()) return {};
  QORMathPoint from, to;
  curve.GetVertexPosition(curve.GetFirstVertex(), from);
  curve.GetVertexPosition(curve.GetLastVertex(), to);
  const QORMathVector direction = (to - from).Normalized();
  for (const int vertex : QORPolyCurveVertexIterator(curve)) {
    curve.GetVertexPosition(vertex, to);
    if (((to - from).Normalized() ^ direction).SquareNorm() > LargestSquareSine) return {};
    from = to;
  }
  return direction;
}

/// The line or plane of an operand in the world.
struct Support {
  bool isPlane = false;
  QORMathVector direction;  ///< the plane's normal; zero when the operand is not straight or not flat

  Support(const QORBVHTree& tree, const QORMathTransformation& position, double flatness) {
    const auto* const inTree = tree.GetRoot()->GetAttribute()->CastAsPolyAttribute()->GetPosition();
    const QORMathTransformation placement = inTree ? position * *inTree : position;
    const QORPolyBVHAttribute& cell = *FindOnlyCell(tree);
    if (const QORIPolyMesh* const mesh = QORIPolyMesh::Cast(cell.GetSurface())) {
      isPlane = true;
      if (const auto plane = FindPlane(*mesh, placement, flatness)) direction = plane->GetNormal();
    } else {
      direction = placement * FindDirection(*cell.GetPolyCurve());
    }
  }
};

}  // namespace

HRESULT QORPolyBVHAngle::Set(Operand& operand, QORBVHTree* tree, const QORMathPoint& point,
                             const QORMathTransformation* position) {
  if (!tree || !FindOnlyCell(*tree)) return E_INVALIDARG;
  operand = {tree, point, position ? *position : QORMathTransformation()};
  _angle = -1;
  return S_OK;
}

HRESULT QORPolyBVHAngle::SetOperands(QORBVHTree* first, const QORMathPoint& pointOnFirst, QORBVHTree* second,
                                     const QORMathPoint& pointOnSecond,
                                     const QORMathTransformation* positionOfFirst,
                                     const QORMathTransformation* positionOfSecond) {
  const HRESULT result = SetFirstOperand(first, pointOnFirst, positionOfFirst);
  return FAILED(result) ? result : SetSecondOperand(second, pointOnSecond, positionOfSecond);
}

void QORPolyBVHAngle::Reboot() {
  _first = _second = {};
  _angle = -1;
}

HRESULT QORPolyBVHAngle::Run() {
  using Util = QORPolyMathGeoDistanceUtil;
  _angle = -1;
  if (!_first.tree || !_second.tree) return E_FAIL;
  const Support a(*_first.tree, _first.position, _tolerance.GetResolution());
  const Support b(*_second.tree, _second.position, _tolerance.GetResolution());
  if (a.direction == QORMathVector() || b.direction == QORMathVector()) return E_INVALIDARG;

  const QORMathPoint p = _first.position * _first.point, q = _second.position * _second.point;
  const double parallel = _tolerance.GetNumericEpsilon(), close = _tolerance.GetLengthEpsilon();
  if (a.isPlane && b.isPlane)
    _angle = Util::Angle_PlanePlane(p, a.direction, q, b.direction, parallel, close);
  else if (b.isPlane)
    _angle = Util::Angle_LinePlane(p, a.direction, q, b.direction, parallel, close);
  else if (a.isPlane)
    _angle = Util::Angle_LinePlane(q, b.direction, p, a.direction, parallel, close);
  else
    _angle = Util::Angle_LineLine(p, a.direction, q, b.direction, parallel, close);
  return S_OK;
}

double QORPolyBVHAngle::GetAngle(bool inRadians) const {
  return _angle < 0 || inRadians ? _angle : _angle * (180 / QORPI);
}

HRESULT QORPolyBVHAngle::GetResult(double& angle, QORMathPoint& first, QORMathPoint& second) const {
  if (_angle < 0) return E_FAIL;
  angle = _angle, first = _first.point, second = _second.point;
  return S_OK;
}
