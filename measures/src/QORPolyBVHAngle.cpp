/*
 * Measures the angle between two operands, each a flat face or a straight edge, without searching
 * through the trees. An operand is accepted only if its tree leads to a single mesh or curve, and
 * its selection point is stored with it. Run makes a line or plane in the world from each operand
 * and picks the function for that pair of kinds. The angle is kept in radians, and -1 means that
 * there is none, so the getters have a result only after Run has succeeded.
 */
#include "QORPolyBVHAngle.h"

#include "ComputePlane.h"
#include "ForEachBar.h"
#include "QORMathConstants.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "TreeContent.h"

namespace {

using Util = QORPolyMathGeoDistanceUtil;

/// The node of the only face or edge that the tree names, or null.
const QORBVHNodeConst* CheckAngleOperand(const QORBVHTree* tree) {
  // Follows the tree as long as each node has exactly one child. Where it branches before a mesh
  // or curve is met, the operand would not be unique, and the result is null.
  for (const QORBVHNodeConst* node = tree ? tree->GetRoot() : nullptr; node; node = node->GetChild(1)) {
    const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(*node);
    if (attribute && (GetMesh(*node) || attribute->GetPolyCurve())) return node;
    if (node->GetNbChildren() != 1) break;
  }
  return nullptr;
}

/// Whether all bars run along the direction, one way or the other.
bool CheckStraightCurve(const QORIPolyCurve& curve, const QORMathVector& direction) {
  constexpr double LargestSquareSine = 0.001;  // of 1.8 degrees
  bool isStraight = !curve.IsClosed();
  ForEachBar(curve, [&](int, const QORMathPoint& from, const QORMathPoint& to) {
    // The square of the cross product of two unit vectors is the squared sine between them: a bar
    // that is off by 1 degree gives 0.0003 and passes, one off by 2 degrees gives 0.0012 and does
    // not.
    isStraight &= ((to - from).Normalized() ^ direction).SquareNorm() <= LargestSquareSine;
  });
  return isStraight;
}

/// The line or plane of an operand in the world.
struct Support {
  bool isPlane = false;
  QORMathPoint point;       ///< the selection point
  QORMathVector direction;  ///< the plane's normal; zero when the operand is not straight or not flat

  // Leaves the direction at zero whenever the operand cannot be used, which IsValid reports later.
  // The selection point is moved by the position alone, the geometry also by the placement of the
  // body in its tree.
  Support(const QORBVHTree* tree, const QORMathTransformation& position, const QORMathPoint& selection,
          double flatness)
      : point(position * selection) {
    const QORBVHNodeConst* const cell = CheckAngleOperand(tree);
    if (!cell) return;
    const QORMathTransformation placement = position * GetBodyPosition(*tree);
    if (const QORIPolyMesh* const mesh = GetMesh(*cell)) {
      isPlane = true;
      if (const auto plane = ComputePlane(*mesh, placement, flatness)) direction = plane->GetNormal();
      return;
    }
    const QORIPolyCurve& curve = *QORPolyBVHAttribute::Get(*cell)->GetPolyCurve();
    QORMathPoint start, end;
    curve.GetVertexPosition(curve.GetFirstVertex(), start);
    curve.GetVertexPosition(curve.GetLastVertex(), end);
    // Straightness is tested in the frame of the curve, where its bars are read; only then is the
    // direction moved.
    if (CheckStraightCurve(curve, (end - start).Normalized())) direction = placement * (end - start);
  }
  bool IsValid() const { return point.IsFinite() && direction != QORMathVector(); }
};

double GetAngleBetween(const Support& a, const Support& b, const QORTolerance& tolerance) {
  // The function for mixed kinds takes the line first. After one exchange the condition no longer
  // holds, so the call does not repeat itself.
  if (a.isPlane && !b.isPlane) return GetAngleBetween(b, a, tolerance);
  const auto angle = a.isPlane   ? Util::Angle_PlanePlane
                     : b.isPlane ? Util::Angle_LinePlane
                                 : Util::Angle_LineLine;
  return angle(a.point, a.direction, b.point, b.direction, tolerance.GetNumericEpsilon(),
               tolerance.GetLengthEpsilon());
}

}  // namespace

HRESULT QORPolyBVHAngle::SetOperands(QORBVHTree* first, const QORMathPoint& pointOnFirst, QORBVHTree* second,
                                     const QORMathPoint& pointOnSecond,
                                     const QORMathTransformation* positionOfFirst,
                                     const QORMathTransformation* positionOfSecond) {
  const HRESULT result = SetFirstOperand(first, pointOnFirst, positionOfFirst);
  return FAILED(result) ? result : SetSecondOperand(second, pointOnSecond, positionOfSecond);
}

HRESULT QORPolyBVHAngle::SetFirstOperand(QORBVHTree* tree, const QORMathPoint& point,
                                         const QORMathTransformation* position) {
  if (!tree) return E_INVALIDARG;
  const HRESULT result = CheckAngleOperand(tree) ? SetFirstOperand(tree, position) : E_INVALIDARG;
  // A tree that is refused also clears the selection point, so Run cannot go on with an older one.
  // A null tree returns earlier and leaves it in place.
  _pointOnFirst = SUCCEEDED(result) ? std::optional(point) : std::nullopt;
  return result;
}

HRESULT QORPolyBVHAngle::SetSecondOperand(QORBVHTree* tree, const QORMathPoint& point,
                                          const QORMathTransformation* position) {
  if (!tree) return E_INVALIDARG;
  const HRESULT result = CheckAngleOperand(tree) ? SetSecondOperand(tree, position) : E_INVALIDARG;
  _pointOnSecond = SUCCEEDED(result) ? std::optional(point) : std::nullopt;
  return result;
}

void QORPolyBVHAngle::Reboot() {
  _angle = -1;
  QORPolyBVHMeasureBetween::Reboot();
}

void QORPolyBVHAngle::Reboot(bool forgetsSelectionPoints) {
  Reboot();
  if (forgetsSelectionPoints) _pointOnFirst = _pointOnSecond = std::nullopt;
}

HRESULT QORPolyBVHAngle::Run() {
  // An -1 from the reset must survive each early return, or the getters would give the angle of an
  // earlier run.
  _angle = -1;
  if (!_pointOnFirst || !_pointOnSecond) return E_FAIL;
  const Support a(_first.tree.get(), _first.position, *_pointOnFirst, GetTol().GetResolution());
  const Support b(_second.tree.get(), _second.position, *_pointOnSecond, GetTol().GetResolution());
  if (!a.IsValid() || !b.IsValid()) return E_INVALIDARG;
  _angle = GetAngleBetween(a, b, GetTol());
  return S_OK;
}

double QORPolyBVHAngle::GetAngle(bool inRadians) const {
  // The mark -1 is passed on unchanged in both units; a quarter turn of pi / 2 becomes 90.
  return _angle < 0 || inRadians ? _angle : _angle / (2 * QORPI) * 360;
}

HRESULT QORPolyBVHAngle::GetResult(double& angle, QORMathPoint& first, QORMathPoint& second,
                                   DistanceType& type) const {
  // On failure the arguments are left untouched.
  if (_angle < 0 || !_pointOnFirst || !_pointOnSecond) return E_FAIL;
  angle = _angle, first = *_pointOnFirst, second = *_pointOnSecond, type = NoDistance;
  return S_OK;
}

HRESULT QORPolyBVHAngle::GetResultSupportCells(zul::SharedPtr<QORCellId>& first,
                                               zul::SharedPtr<QORCellId>& second) const {
  first = second = nullptr;
  // An angle has no supporting cells, so both are null even after a successful run, which S_FALSE
  // tells apart from a missing one.
  return _angle < 0 ? E_FAIL : S_FALSE;
}
