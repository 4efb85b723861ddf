#include "QORPolyBodyPlanarSectionOper.h"

#include <map>

#include "QORGetEnv.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyBuildBarPolygon2D.h"
#include "QORPolyFaceIteratorImpl.h"
#include "QORPolyParallelPlanesCurveIntersector.h"
#include "QORPolyParallelPlanesMeshIntersector.h"
#include "QORPolyPolygonBarSurfaceLayerObserver.h"
#include "QORPolyPolygonObserverScope.h"
#include "QORPolyPolygonOverlay2D.h"
#include "QORPolyPolygonVertex3DPositionLayerObserver.h"

struct QORPolyBodyPlanarSectionOper::Intersectors {
  /// A surface may stand under two faces that look different ways.
  std::map<std::pair<const QORIPolyMesh*, int>, QORPolyParallelPlanesMeshIntersector> byMeshAndRole;
};

namespace {

/// The surfaces of a body's faces.
class QORPolyPlanarSectionFaceIter final : public QORIPolySurfaceIterator {
 public:
  explicit QORPolyPlanarSectionFaceIter(const QORPolyBody& body) : _body(body) {}
  void Begin() override { _position = 1; }
  bool End() const override { return _position > _body.GetNbFaces(); }
  QORIPolySurfaceIterator& operator++() override {
    ++_position;
    return *this;
  }
  QORPolyFace* GetFace() const override { return _body.GetFace(_position); }
  QORIPolySurface* GetSurface() const override { return GetFace() ? GetFace()->GetSurface() : nullptr; }

 private:
  const QORPolyBody& _body;
  int _position = 1;
};

bool IsFinite(const QORMathPlane& plane) {
  return plane.GetOrigin().IsFinite() && std::isfinite(plane.GetNormal().SquareNorm());
}

}  // namespace

QORPolyBodyPlanarSectionOper::QORPolyBodyPlanarSectionOper(const QORPolyExactArithmetic& arithmetic,
                                                           const QORPolyBody& body,
                                                           const QORMathTransformation* transformation,
                                                           const QORSoftwareConfiguration* configuration)
    : QORPolyBodyPlanarSectionOper(arithmetic, body, QORPolyIsSolidBody(body) == S_OK, transformation,
                                   configuration) {}

QORPolyBodyPlanarSectionOper::QORPolyBodyPlanarSectionOper(const QORPolyExactArithmetic& arithmetic,
                                                           const QORPolyBody& body, bool isSolid,
                                                           const QORMathTransformation* transformation,
                                                           const QORSoftwareConfiguration* configuration)
    : _arithmetic(arithmetic),
      _body(body),
      _isSolid(isSolid),
      _transformation(transformation),
      _configuration(configuration),
      _intersectors(std::make_unique<Intersectors>()) {}

QORPolyBodyPlanarSectionOper::~QORPolyBodyPlanarSectionOper() {
  if (_observer) _observer->OnDestroyed();
}

void QORPolyBodyPlanarSectionOper::SetObserver(QORPolyBodyPlanarSectionOperObserver* observer) {
  _observer = observer;
  if (observer) observer->OnConstructed();
}

HRESULT QORPolyBodyPlanarSectionOper::Run(const QORMathPlane& plane,
                                          std::unique_ptr<QORPolyPolygon2D>& polygon,
                                          std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
                                          std::unique_ptr<QORPolyPolygonBarSurfaceLayer>& surfaces,
                                          const QORPolySpatialPartition2D* partition) {
  if (_observer) {
    _observer->OnRunInputs(_arithmetic.GetMode(), _body, _transformation, _isSolid, _halfThickness, plane);
    _observer->OnRunBegin();
  }
  QORPolyPlanarSectionFaceIter faces(_body);
  const HRESULT result = Run(plane, faces, polygon, positions, surfaces, partition);
  if (_observer) {
    _observer->OnRunOutputs(result, polygon.get(), positions.get(), surfaces.get());
    _observer->OnRunEnd();
  }
  return result;
}

QORPolyParallelPlanesMeshIntersector* QORPolyBodyPlanarSectionOper::GetIntersector(const QORIPolyMesh& mesh,
                                                                                   const QORPolyFace* face) {
  using Intersector = QORPolyParallelPlanesMeshIntersector;
  int role = Intersector::Sheet;
  if (_isSolid) {
    role = face ? QORPolyFaceIteratorImpl::GetBodyUse(*face).orientation : 1;
    if (role == 0) return nullptr;  // a wall inside the material bounds nothing
    if (_transformation && _transformation->IsReflection()) role = -role;
  }
  return &_intersectors->byMeshAndRole
              .try_emplace({&mesh, role}, _normal, mesh, _transformation, Intersector::Role(role))
              .first->second;
}

HRESULT QORPolyBodyPlanarSectionOper::Run(const QORMathPlane& plane, QORIPolySurfaceIterator& iterator,
                                          std::unique_ptr<QORPolyPolygon2D>& polygon,
                                          std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
                                          std::unique_ptr<QORPolyPolygonBarSurfaceLayer>& surfaces,
                                          const QORPolySpatialPartition2D* partition) {
  if (!IsFinite(plane)) return E_INVALIDARG;
  if (!(plane.GetNormal() == _normal)) {
    _intersectors->byMeshAndRole.clear();
    _normal = plane.GetNormal();
  }
  polygon = std::make_unique<QORPolyPolygon2D>();
  positions = std::make_unique<QORPolyPolygonVertex3DPositionLayer>();
  surfaces = std::make_unique<QORPolyPolygonBarSurfaceLayer>();
  QORPolyPolygonOverlayOptions2D options(_arithmetic, partition);
  options.SetSoftwareConfiguration(_configuration);
  QORPolyBooleanOper2D boolean(options);
  boolean.Set(*polygon);

  HRESULT result = S_OK;
  for (iterator.Begin(); !iterator.End(); ++iterator) {
    const QORIPolyMesh* const mesh = QORIPolyMesh::Cast(iterator.GetSurface());
    auto* const intersector = mesh ? GetIntersector(*mesh, iterator.GetFace()) : nullptr;
    if (!intersector) continue;
    intersector->SetHalfThickness(_halfThickness);
    result = FirstFailure(result, intersector->Intersect(plane, boolean, *positions, *surfaces));
  }
  if (FAILED(result)) return result;

  if (!polygon->IsEmpty()) {
    const QORPolyPolygonObserverScope<QORPolyPolygonVertex3DPositionLayerObserver> keepPositions(*polygon,
                                                                                                 *positions);
    const QORPolyPolygonObserverScope<QORPolyPolygonBarSurfaceLayerObserver> keepSurfaces(*polygon,
                                                                                          *surfaces);
    if (!_isSolid && QORGetEnvInteger("QORPolyBodyPlanarSectionOperNoIntersection")) {
      result = boolean.RunMerge();
      QORPolyBuildBarPolygon2D::Run(*polygon);
    } else {
      result = boolean.Run(_isSolid ? QORPolyBooleanOper2D::Union : QORPolyBooleanOper2D::Overlay);
    }
  }
  if (FAILED(result) || !polygon->IsEmpty()) return FAILED(result) ? result : S_OK;
  polygon.reset(), positions.reset(), surfaces.reset();
  return S_FALSE;
}

HRESULT QORPolyBodyPlanarSectionOper::Run(const QORMathPlane& plane, QORIPolyCurveIterator& iterator,
                                          std::unique_ptr<QORPolyPolygon2D>& polygon,
                                          std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
                                          const QORPolySpatialPartition2D* partition) {
  if (!IsFinite(plane)) return E_INVALIDARG;
  polygon = std::make_unique<QORPolyPolygon2D>();
  positions = std::make_unique<QORPolyPolygonVertex3DPositionLayer>();
  HRESULT result = S_OK;
  for (iterator.Begin(); !iterator.End(); ++iterator)
    if (const QORIPolyCurve* const curve = iterator.Get()) {
      const QORPolyParallelPlanesCurveIntersector intersector(*curve, _transformation);
      result = FirstFailure(result, intersector.Intersect(plane, *polygon, *positions));
    }
  if (SUCCEEDED(result)) {
    const QORPolyPolygonObserverScope<QORPolyPolygonVertex3DPositionLayerObserver> keepPositions(*polygon,
                                                                                                 *positions);
    result = QORPolyPolygonOverlay2D(_arithmetic, partition).Run(*polygon);
  }
  if (FAILED(result) || !polygon->IsEmpty()) return result;
  polygon.reset(), positions.reset();
  return S_FALSE;
}
