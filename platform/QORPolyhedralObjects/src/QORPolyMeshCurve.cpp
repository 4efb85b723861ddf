/*
 * A curve whose vertices are given by points on a mesh instead of coordinates. Positions are
 * worked out from the mesh on each request, so the curve moves along with it. Points are stored by
 * vertex number less one.
 */
#include "QORPolyMeshCurve.h"

#include "BodySurgery.h"

using Poly::Bodies::BodySurgery;

QORPolyMeshCurve* QORPolyMeshCurve::New(QORIPolyMesh* mesh) {
  if (!mesh) return nullptr;
  auto* const curve = new QORPolyMeshCurve;
  curve->_mesh = mesh;
  return curve;
}

HRESULT QORPolyMeshCurve::AppendVertex(const QORPolyMeshPointDef& point) {
  // Points without a type are refused here and in `SetMeshPoint`, so a stored point always refers
  // to something.
  if (point.GetType() == QORPolyMeshPointDef::None) return E_INVALIDARG;
  _points.push_back(point);
  // Rows and points grow together, or the numbers would no longer lead to the right point.
  _rows->Append();
  return S_OK;
}
HRESULT QORPolyMeshCurve::SetMeshPoint(int vertex, const QORPolyMeshPointDef& point) {
  if (!IsRow(vertex) || point.GetType() == QORPolyMeshPointDef::None) return E_INVALIDARG;
  _points[vertex - 1] = point;
  // The new point is stored first, so an observer that asks the curve already gets it.
  BodySurgery::Tell(*this, &QORIPolyCurveObserver::ReactToUpdateMeshPoint, vertex, point);
  return S_OK;
}

HRESULT QORPolyMeshCurve::GetMeshPoint(int vertex, QORPolyMeshPointDef& point) const {
  if (!IsRow(vertex)) return E_FAIL;
  point = _points[vertex - 1];
  return S_OK;
}
HRESULT QORPolyMeshCurve::GetVertexPosition(int vertex, QORMathPoint& position) const {
  if (!IsRow(vertex)) return E_FAIL;
  return _points[vertex - 1].GetPosition(*_mesh, position);
}
