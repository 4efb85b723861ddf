/*
 * Turns the projections of a deviation run into cells with positions on their mesh triangles.
 * AfterInitialize remembers the map, BeforeRun empties the results, and Update locates one
 * projection at a time, reading it from the map, which has to be filled by then. Finish reports
 * the first failure. The getters then answer for single points, all of them by way of Check.
 */
#include "QORPolyDeviationCellPointObserver.h"

#include <cmath>

#include "MakeMeshPoint.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "TreeContent.h"

namespace {

/// More than the error of a few transformations of a point, relative to its coordinates.
constexpr double Rounding = 1e-14;

}  // namespace

HRESULT QORPolyDeviationCellPointObserver::AfterInitialize(const QOR3DPointSetKDTree&,
                                                           QORPolyDeviationMap& map) {
  _map = &map;
  _projections.clear();
  // A map without points is refused, which makes the Initialize of the operator fail as well.
  return map.GetNbPoints() > 0 ? S_OK : E_FAIL;
}

HRESULT QORPolyDeviationCellPointObserver::BeforeRun(const QORMathTransformation* placement) {
  if (!_map) return E_FAIL;
  // Points for which no Update comes keep a null cell, by which Check knows them.
  _projections.assign(_map->GetNbPoints(), {});
  _body.Reset();
  _position = {};
  _result = S_OK;
  return QORPolyDeviationObserver::BeforeRun(placement);
}

void QORPolyDeviationCellPointObserver::Update(std::size_t point, std::size_t triangle,
                                               const QORBVHNodeConst& leaf) {
  if (point >= _projections.size()) return;
  // Looked up once per run, at the first update, because the leaves of a run share one tree.
  if (!_body) {
    const QORPolyBVHAttribute* const body = QORPolyBVHAttribute::Get(*leaf.GetTree().GetRoot());
    _body = body ? body->GetPolyBody() : nullptr;
    _position = GetBodyPosition(leaf.GetTree());
  }
  // Later points are still located after a failure.
  _result = FirstFailure(_result, Locate((*_map)(point), triangle, leaf, _projections[point]));
}

HRESULT QORPolyDeviationCellPointObserver::Locate(const QORMathPoint& projection, std::size_t triangle,
                                                  const QORBVHNodeConst& leaf, QORPolyCellPoint& at) const {
  using Util = QORPolyMathGeoDistanceUtil;
  const QORIPolyMesh* const mesh = GetMesh(leaf);
  const std::span<const QORBVHItem> items = leaf.GetTree().GetItems(leaf);
  int vertices[3];
  if (!mesh || triangle >= items.size() || FAILED(mesh->GetTriangle(items[triangle].number, vertices)))
    return E_FAIL;
  // The mesh has the coordinates of the body, the map those of the world. The position of the body
  // acts first, then the placement of the run.
  const QORMathTransformation toWorld = OrIdentity(_placement) * _position;
  QORMathPoint corners[3];
  for (int k = 0; k < 3; ++k) {
    mesh->GetVertexPosition(vertices[k], corners[k]);
    corners[k] = toWorld * corners[k];
  }

  // A projection that came out of a placement lies beside its bar or vertex by rounding.
  const double size = std::sqrt(corners[0].SquareDistanceToOrigin()) + corners[0].DistanceTo(corners[1]) +
                      toWorld.GetVector().Norm();
  // The tolerance grows with the coordinates: a size of 1000 allows 1e-11. The weights are taken
  // from the snapped point, so that rounding does not push a projection off the bar or vertex that
  // carries it.
  const Util::TriangleData data(corners);
  QORMathPoint snapped;
  int carriers;
  Util::SqDistanceMin_PointTriangle(projection, data, snapped, carriers, Rounding * size);
  at = {QORPolyBVHAttribute::Get(leaf)->GetOwnerCell(),
        MakeMeshPoint(items[triangle].number, vertices, Util::ClosestPoint(snapped, data).weights)};
  return S_OK;
}

HRESULT QORPolyDeviationCellPointObserver::Finish() { return _projections.empty() ? E_FAIL : _result; }

// E_FAIL is for a number out of range, S_FALSE for a point without a projection. The getters leave
// their output untouched in both cases.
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

// This is the position within the tree alone; the placement of the run is not included.
HRESULT QORPolyDeviationCellPointObserver::GetPolyBodyPosition(std::size_t point,
                                                               QORMathTransformation& position) const {
  const HRESULT result = Check(point);
  if (result == S_OK) position = _position;
  return result;
}
