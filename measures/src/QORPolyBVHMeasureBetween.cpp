#include "QORPolyBVHMeasureBetween.h"

#include <limits>

#include "FindBestPair.h"
#include "QORPolyCellQueries.h"
#include "QORPolyCurvePoint.h"
#include "QORPolyMeshPoint.h"
#include "QORPolySurfaceVertex.h"

namespace {

using Measure = QORPolyBVHMeasureBetween;
using Util = QORPolyMathGeoDistanceUtil;

/// The two positions seen from the frame in which distances are taken: that of the second body, where its
/// points keep all their digits, or the world when the second position does not keep lengths.
struct CommonFrame {
  QORMathTransformation fromWorld, toWorld, first, second;

  CommonFrame(const QORMathTransformation& positionOfFirst, const QORMathTransformation& positionOfSecond) {
    QORMathTransformation inverse;
    const QORMath3x3Matrix& matrix = positionOfSecond.GetMatrix();
    if (!positionOfSecond.IsIsometry() || FAILED(QORMathTransformation(matrix, {}).ComputeInverse(inverse))) {
      first = positionOfFirst, second = positionOfSecond;
      return;
    }
    toWorld = positionOfSecond;
    fromWorld = {inverse.GetMatrix(), -(inverse * positionOfSecond.GetVector())};
    // The difference comes first: both bodies may be far away.
    if (positionOfFirst.GetMatrix() == matrix)
      first = QORMathTransformation(inverse * (positionOfFirst.GetVector() - positionOfSecond.GetVector()));
    else
      first = {inverse.GetMatrix() * positionOfFirst.GetMatrix(),
               inverse * (positionOfFirst.GetVector() - positionOfSecond.GetVector())};
  }
};

/// 0 for points, 1 for curves, 2 for surfaces.
int GetDimension(Util::Element::Kind kind) {
  return kind == Util::Element::IsPoint                                        ? 0
         : kind == Util::Element::IsTriangle || kind == Util::Element::IsPlane ? 2
                                                                               : 1;
}

zul::SharedPtr<QORCellId> MakeId(const BestPair::Side& side) {
  return zul::SharedPtr<QORCellId>::Attach(QORCellId::New(side.attribute->GetOwnerCell()));
}

zul::SharedPtr<QORIPolyPoint> MakePoint(const BestPair::Side& side, const QORMathPoint& position) {
  using PointPtr = zul::SharedPtr<QORIPolyPoint>;
  const QORMathPoint(&corners)[3] = side.element.corners;
  const int number = side.element.number;
  if (side.kind == Util::Element::IsPoint)
    return Poly::GetPoint(side.attribute->GetOwnerCell()->CastToVertex());
  if (side.kind == Util::Element::IsSegment) {
    QORIPolyCurve* const curve = side.attribute->GetPolyCurve();
    if (position != corners[1])
      return PointPtr::Attach(QORPolyCurvePoint::New(
          curve, number, corners[0].DistanceTo(position) / corners[0].DistanceTo(corners[1])));
    const int next = curve->GetNextVertex(number);
    return PointPtr::Attach(QORPolyCurvePoint::New(curve, next ? next : curve->GetFirstVertex()));
  }
  if (side.kind != Util::Element::IsTriangle) return nullptr;

  QORIPolyMesh* const mesh = side.attribute->GetSurface(true)->CastToTriMesh();
  int vertices[3];
  if (FAILED(mesh->GetTriangle(number, vertices))) return nullptr;
  const Util::TrianglePoint place = Util::ClosestPoint(position, Util::TriangleData(corners));
  QORPolyMeshPointDef point;
  point.triangle = number;
  int count = 0;
  for (int k = 0; k < 3; ++k)
    if (place.weights[k] != 0) point.vertices[count] = vertices[k], point.weights[count++] = place.weights[k];
  if (count == 1) return PointPtr::Attach(QORPolySurfaceVertex::New(mesh, point.vertices[0]));
  const auto result = zul::SharedPtr<QORPolyMeshPoint>::Attach(QORPolyMeshPoint::New(mesh));
  result->SetMeshPoint(point);
  return result;
}

}  // namespace

QORPolyBVHMeasureBetween::QORPolyBVHMeasureBetween(Wanted wanted, const QORTolerance& tolerance)
    : _sign(wanted), _tolerance(tolerance) {}
QORPolyBVHMeasureBetween::~QORPolyBVHMeasureBetween() = default;

HRESULT QORPolyBVHMeasureBetween::SetOperands(QORBVHTree* first, QORBVHTree* second,
                                              const QORMathTransformation* positionOfFirst,
                                              const QORMathTransformation* positionOfSecond) {
  if (!first || !second) return E_INVALIDARG;
  Set(_first, first, positionOfFirst);
  return Set(_second, second, positionOfSecond);
}
HRESULT QORPolyBVHMeasureBetween::SetFirstOperand(QORBVHTree* tree, const QORMathTransformation* position) {
  return Set(_first, tree, position);
}
HRESULT QORPolyBVHMeasureBetween::SetSecondOperand(QORBVHTree* tree, const QORMathTransformation* position) {
  return Set(_second, tree, position);
}

HRESULT QORPolyBVHMeasureBetween::Set(Operand& operand, QORBVHTree* tree,
                                      const QORMathTransformation* position) {
  if (!tree) return E_INVALIDARG;
  operand.tree = tree;
  operand.position = position ? *position : QORMathTransformation();
  _ceiling = -1;
  _result.reset();
  return S_OK;
}

void QORPolyBVHMeasureBetween::Reboot() {
  for (Operand* const operand : {&_first, &_second}) *operand = {{}, {}, operand->isInfinite};
  _ceiling = -1;
  _result.reset();
}

HRESULT QORPolyBVHMeasureBetween::Run(QORBVHTree* first, QORBVHTree* second,
                                      const QORMathTransformation* positionOfFirst,
                                      const QORMathTransformation* positionOfSecond) {
  const HRESULT result = SetOperands(first, second, positionOfFirst, positionOfSecond);
  return FAILED(result) ? result : Run();
}

HRESULT QORPolyBVHMeasureBetween::Run() {
  _result.reset();
  if (!_first.tree || !_second.tree || !_first.tree->GetRoot() || !_second.tree->GetRoot()) return E_FAIL;
  const CommonFrame frame(_first.position, _second.position);
  const double flatness = _tolerance.GetResolution();
  MeasuredTree first(*_first.tree, frame.first, _first.isInfinite, flatness);
  MeasuredTree second(*_second.tree, frame.second, _second.isInfinite, flatness);
  BestPair best;
  const double ceiling = _ceiling > 0 ? _sign * _ceiling : std::numeric_limits<double>::infinity();
  const HRESULT result = FindBestPair(first, second, *MakeGoal(frame.fromWorld), ceiling, best);
  if (FAILED(result) || !best.isFound) return result;
  _result = std::make_unique<BestPair>(best);
  _resultToWorld = frame.toWorld;
  return S_OK;
}

bool QORPolyBVHMeasureBetween::HasResult() const { return _result != nullptr; }
double QORPolyBVHMeasureBetween::GetValue() const { return _result ? _sign * _result->cost : -1.0; }

HRESULT QORPolyBVHMeasureBetween::GetResult(double& value, QORMathPoint& first, QORMathPoint& second,
                                            DistanceType& type) const {
  value = GetValue();
  type = NoDistance;
  if (!_result) return S_FALSE;
  first = _resultToWorld * _result->at.first;
  second = _resultToWorld * _result->at.second;
  static constexpr DistanceType Types[3][3] = {{PointPoint, PointCurve, PointSurface},
                                               {CurvePoint, CurveCurve, CurveSurface},
                                               {SurfacePoint, SurfaceCurve, SurfaceSurface}};
  type = Types[GetDimension(_result->first.kind)][GetDimension(_result->second.kind)];
  return S_OK;
}

HRESULT QORPolyBVHMeasureBetween::GetResultSupportCells(zul::SharedPtr<QORCellId>& first,
                                                        zul::SharedPtr<QORCellId>& second) const {
  first = _result ? MakeId(_result->first) : nullptr;
  second = _result ? MakeId(_result->second) : nullptr;
  return _result ? S_OK : S_FALSE;
}

HRESULT QORPolyBVHMeasureBetween::GetResultPolyPoints(zul::SharedPtr<QORIPolyPoint>& first,
                                                      zul::SharedPtr<QORIPolyPoint>& second) const {
  first = _result ? MakePoint(_result->first, _result->at.first) : nullptr;
  second = _result ? MakePoint(_result->second, _result->at.second) : nullptr;
  return _result ? S_OK : S_FALSE;
}
