#include "QORPolyDeviationCellPointObserver.h"

#include <cmath>
#include <limits>

#include "QORBVHNodeConst.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolySqDistanceMin.h"
#include "QORTolerance.h"

HRESULT QORPolyDeviationCellPointObserver::AfterInitialize(const QOR3DPointSetKDTree&,
                                                           QORPolyDeviationMap& map) {
  _map = &map;
  _projections.clear();
  return S_OK;
}

HRESULT QORPolyDeviationCellPointObserver::BeforeRun(const QORMathTransformation& placement) {
  if (!_map) return E_FAIL;
  _projections.assign(_map->GetNbPoints(), {});
  _body.Reset();
  _position = {};
  _result = S_OK;
  return QORPolyDeviationObserver::BeforeRun(placement);
}

void QORPolyDeviationCellPointObserver::Update(std::size_t point, int triangle, const QORBVHNodeConst& leaf) {
  const QORPolyBVHAttribute& attribute = *leaf.GetAttribute()->CastAsPolyAttribute();
  if (!_body) {
    const QORPolyBVHAttribute& body = *attribute.GetParentPolyBodyAttribute();
    _body = body.GetPolyBody();
    if (body.GetPosition()) _position = *body.GetPosition();
  }
  const QORIPolyMesh& mesh = *attribute.GetOwnerFace()->GetMesh();
  int vertices[3];
  QORMathPoint corners[3];
  _result = FirstFailure(_result, mesh.GetTriangle(triangle, vertices));
  if (FAILED(_result)) return;
  const QORMathTransformation toWorld = _placement * _position;
  for (int k = 0; k < 3; ++k) {
    mesh.GetVertexPosition(vertices[k], corners[k]);
    corners[k] = toWorld * corners[k];
  }
  // A projection that came out of a placement lies beside its bar or vertex by rounding.
  const double size = std::sqrt(corners[0].SquareDistanceToOrigin()) + corners[0].DistanceTo(corners[1]);
  const double rounding = QORGetDefaultTolerance().GetRelativeFactor() * size;
  QORMathPoint at;
  int place;
  QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(
      (*_map)(point), QORPolyMathGeoDistanceUtil::TriangleData(corners), at, place, rounding);
  double square, weights[3];
  Poly::SqDistanceMin::PointTriangle(at, corners[0], corners[1], corners[2], square, weights[0], weights[1],
                                     weights[2], std::numeric_limits<double>::max());
  // Corners that do not carry the point have the weight 0: what is left names a vertex, a bar or the
  // triangle.
  QORPolyCellPoint& projection = _projections[point];
  projection.cell = attribute.GetOwnerCell();
  projection.point.triangle = triangle;
  int slot = 0;
  for (int k = 0; k < 3; ++k)
    if (weights[k] != 0) {
      projection.point.vertices[slot] = vertices[k];
      projection.point.weights[slot++] = weights[k];
    }
}

HRESULT QORPolyDeviationCellPointObserver::Finish() { return _result; }

HRESULT QORPolyDeviationCellPointObserver::Check(std::size_t point) const {
  if (point >= _projections.size()) return E_FAIL;
  return _projections[point].cell ? S_OK : S_FALSE;
}

HRESULT QORPolyDeviationCellPointObserver::GetPolyCellPoint(std::size_t point,
                                                            QORPolyCellPoint& projection) const {
  const HRESULT result = Check(point);
  if (result == S_OK) projection = _projections[point];
  return result;
}

HRESULT QORPolyDeviationCellPointObserver::GetPolyBody(std::size_t point,
                                                       zul::SharedPtr<QORPolyBody>& body) const {
  const HRESULT result = Check(point);
  if (result == S_OK) body = _body;
  return result;
}

HRESULT QORPolyDeviationCellPointObserver::GetPolyBodyPosition(std::size_t point,
                                                               QORMathTransformation& position) const {
  const HRESULT result = Check(point);
  if (result == S_OK) position = _position;
  return result;
}
