/*
 * Cuts a body, or a set of curves, with a plane and returns the cut as a 2D polygon with layers
 * for 3D positions and, for surfaces, their origins. Meshes go through intersectors that feed one
 * boolean operator, whose run then joins the pieces. The intersectors are kept between runs for as
 * long as the plane's normal stays the same, so parallel cuts share them. Results are built in
 * local objects and handed over on success: S_OK with a polygon, or S_FALSE with null outputs when
 * nothing is cut. A failure leaves the caller's pointers as they were.
 */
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

using namespace Poly::Rays;

// Holds intersectors for a single plane normal. Keys are mesh addresses without ownership, so a
// mesh must stay in place while its entry is in use.
struct QORPolyBodyPlanarSectionOper::Intersectors {
  /// A surface may stand under two faces that look different ways.
  std::map<std::pair<const QORIPolyMesh*, int>, QORPolyParallelPlanesMeshIntersector> byMeshAndRole;
};

namespace {

/// The surfaces of a body's faces.
class QORPolyPlanarSectionFaceIter final : public QORIPolySurfaceIterator {
 public:
  explicit QORPolyPlanarSectionFaceIter(const QORPolyBody& body) : _body(body) {}
  // Face positions count from 1: a body with 3 faces yields 1, 2 and 3, and the walk ends at 4.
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

/// Returns true if a plane has a direction, and both it and the position of what it cuts are finite. The
/// position may be null.
bool AreUsable(const QORMathPlane& plane, const QORMathTransformation* transformation) {
  // A NaN or infinity in the transformation carries through to the image of (1, 1, 1), so one
  // point is enough to test it.
  const QORMathPoint point = transformation ? *transformation * QORMathPoint(1, 1, 1) : QORMathPoint();
  const double length = plane.GetNormal().SquareNorm();
  // A NaN length fails the first comparison, and an infinite one, also from overflow in the
  // squares, fails the second.
  return length > 0 && std::isfinite(length) && plane.GetOrigin().IsFinite() && point.IsFinite();
}

}  // namespace

// Takes the body as solid only if the query answers S_OK; another code, failures included, makes
// it a sheet body.
QORPolyBodyPlanarSectionOper::QORPolyBodyPlanarSectionOper(const QORPolyExactArithmetic& arithmetic,
                                                           const QORPolyBody& body,
                                                           const QORMathTransformation* transformation,
                                                           const QORSoftwareConfiguration* configuration)
    : QORPolyBodyPlanarSectionOper(arithmetic, body, QORPolyIsSolidBody(body) == S_OK, transformation,
                                   configuration) {}

// The body is kept by address and must outlive the operator, whereas the transformation is copied
// and the caller may drop it.
QORPolyBodyPlanarSectionOper::QORPolyBodyPlanarSectionOper(const QORPolyExactArithmetic& arithmetic,
                                                           const QORPolyBody& body, bool isSolid,
                                                           const QORMathTransformation* transformation,
                                                           const QORSoftwareConfiguration* configuration)
    : _arithmetic(arithmetic),
      _body(&body),
      _isSolid(isSolid),
      _transformation(transformation ? std::optional(*transformation) : std::nullopt),
      _configuration(configuration),
      _intersectors(std::make_unique<Intersectors>()) {}

QORPolyBodyPlanarSectionOper::~QORPolyBodyPlanarSectionOper() {
  if (_observer) _observer->OnDestroyed();
}

// OnConstructed is sent when the observer is attached, and OnDestroyed from the destructor, so an
// attached observer must live longer than the operator or be detached with null first.
void QORPolyBodyPlanarSectionOper::SetObserver(QORPolyBodyPlanarSectionOperObserver* observer) {
  _observer = observer;
  if (observer) observer->OnConstructed();
}

// Wraps the cut over all faces of the body in observer calls; the inputs are reported before the
// work starts, the outputs after it.
HRESULT QORPolyBodyPlanarSectionOper::Run(const QORMathPlane& plane,
                                          std::unique_ptr<QORPolyPolygon2D>& polygon,
                                          std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
                                          std::unique_ptr<QORPolyPolygonBarSurfaceLayer>& surfaces,
                                          const QORPolySpatialPartition2D* partition) {
  if (_observer) {
    _observer->OnRunInputs(_arithmetic.GetMode(), *_body, GetTransformation(), _isSolid, _halfThickness,
                           plane);
    _observer->OnRunBegin();
  }
  QORPolyPlanarSectionFaceIter faces(*_body);
  const HRESULT result = Run(plane, faces, polygon, positions, surfaces, partition);
  if (_observer) {
    const bool isDone = SUCCEEDED(result);  // else the caller still has what was there before
    _observer->OnRunOutputs(result, isDone ? polygon.get() : nullptr, isDone ? positions.get() : nullptr,
                            isDone ? surfaces.get() : nullptr);
    _observer->OnRunEnd();
  }
  return result;
}

// Finds or creates the intersector for a mesh in its role. The key has no normal in it, so _normal
// must be up to date before the call. Null means that the face is to be skipped.
QORPolyParallelPlanesMeshIntersector* QORPolyBodyPlanarSectionOper::GetIntersector(const QORIPolyMesh& mesh,
                                                                                   const QORPolyFace* face) {
  using Intersector = QORPolyParallelPlanesMeshIntersector;
  int role = Intersector::Sheet;
  if (_isSolid) {
    // Without a face there is no orientation to read, and the mesh is taken as it stands, with
    // role 1.
    role = face ? QORPolyFaceIteratorImpl::GetBodyUse(*face).orientation : 1;
    if (role == 0) return nullptr;  // a wall inside the material bounds nothing
    // A reflection turns the surface inside out, so role 1 becomes -1 and the material stays on
    // the proper side.
    if (_transformation && _transformation->IsReflection()) role = -role;
  }
  // An intersector is built only if the key is new. Map nodes do not move, so the returned pointer
  // holds until the map is cleared.
  return &_intersectors->byMeshAndRole
              .try_emplace({&mesh, role}, _normal, mesh, GetTransformation(), Intersector::Role(role))
              .first->second;
}

// Cuts the surfaces of any iterator; the overload for the whole body ends up here too.
HRESULT QORPolyBodyPlanarSectionOper::Run(const QORMathPlane& plane, QORIPolySurfaceIterator& iterator,
                                          std::unique_ptr<QORPolyPolygon2D>& polygon,
                                          std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
                                          std::unique_ptr<QORPolyPolygonBarSurfaceLayer>& surfaces,
                                          const QORPolySpatialPartition2D* partition) {
  // Checked before anything changes, so a bad plane costs neither the kept intersectors nor the
  // caller's results.
  if (!AreUsable(plane, GetTransformation())) return E_INVALIDARG;
  // Intersectors are built for one normal. Cuts at z = 0 and z = 5 with normal (0, 0, 1) share
  // them; turning the normal to (1, 0, 0) drops them all.
  if (!(plane.GetNormal() == _normal)) {
    _intersectors->byMeshAndRole.clear();
    _normal = plane.GetNormal();
  }
  auto section = std::make_unique<QORPolyPolygon2D>();
  auto places = std::make_unique<QORPolyPolygonVertex3DPositionLayer>();
  auto origins = std::make_unique<QORPolyPolygonBarSurfaceLayer>();
  QORPolyPolygonOverlayOptions2D options(_arithmetic, partition);
  options.SetSoftwareConfiguration(_configuration);
  QORPolyBooleanOper2D boolean(options);
  // The intersectors are given the operator and not the polygon, so the polygon must be set before
  // the loop.
  boolean.Set(*section);

  HRESULT result = S_OK;
  for (iterator.Begin(); !iterator.End(); ++iterator) {
    const QORIPolyMesh* const mesh = QORIPolyMesh::Cast(iterator.GetSurface());
    auto* const intersector = mesh ? GetIntersector(*mesh, iterator.GetFace()) : nullptr;
    if (!intersector) continue;
    // Set on each run, because a kept intersector may still have the thickness of an earlier one.
    intersector->SetHalfThickness(_halfThickness);
    // A failing mesh does not stop the loop; the combined result is examined after it.
    result = FirstFailure(result, intersector->Intersect(plane, boolean, *places, *origins));
  }
  if (FAILED(result)) return result;

  if (!section->IsEmpty()) {
    // The boolean changes the polygon, and these scopes keep both layers in step with it. They
    // close at the end of this block, before the polygon and layers are moved out.
    const QORPolyPolygonObserverScope<QORPolyPolygonVertex3DPositionLayerObserver> keepPlaces(*section,
                                                                                              *places);
    const QORPolyPolygonObserverScope<QORPolyPolygonBarSurfaceLayerObserver> keepOrigins(*section, *origins);
    // The variable is read for sheet bodies alone; a nonzero value replaces the overlay with a
    // merge and a bar polygon.
    if (!_isSolid && QORGetEnvInteger("QORPolyBodyPlanarSectionOperNoIntersection")) {
      result = boolean.RunMerge();
      QORPolyBuildBarPolygon2D::Run(*section);
    } else {
      result = boolean.Run(_isSolid ? QORPolyBooleanOper2D::Union : QORPolyBooleanOper2D::Overlay);
    }
  }
  if (FAILED(result)) return result;
  // Tested again after the boolean, since the polygon may have been empty from the start or have
  // become so.
  const bool isCut = !section->IsEmpty();
  polygon = isCut ? std::move(section) : nullptr;
  positions = isCut ? std::move(places) : nullptr;
  surfaces = isCut ? std::move(origins) : nullptr;
  return isCut ? S_OK : S_FALSE;
}

// Cuts curves instead of surfaces. There is no surface layer, no intersector is kept between runs,
// and the pieces go straight into the polygon, which the overlay then resolves.
HRESULT QORPolyBodyPlanarSectionOper::Run(const QORMathPlane& plane, QORIPolyCurveIterator& iterator,
                                          std::unique_ptr<QORPolyPolygon2D>& polygon,
                                          std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
                                          const QORPolySpatialPartition2D* partition) {
  if (!AreUsable(plane, GetTransformation())) return E_INVALIDARG;
  auto section = std::make_unique<QORPolyPolygon2D>();
  auto places = std::make_unique<QORPolyPolygonVertex3DPositionLayer>();
  HRESULT result = S_OK;
  for (iterator.Begin(); !iterator.End(); ++iterator)
    if (const QORIPolyCurve* const curve = iterator.Get()) {
      const QORPolyParallelPlanesCurveIntersector intersector(*curve, GetTransformation());
      result = FirstFailure(result, intersector.Intersect(plane, *section, *places));
    }
  if (SUCCEEDED(result)) {
    // The position layer has to follow the overlay's changes; the scope ends before the polygon is
    // moved.
    const QORPolyPolygonObserverScope<QORPolyPolygonVertex3DPositionLayerObserver> keepPlaces(*section,
                                                                                              *places);
    result = QORPolyPolygonOverlay2D(_arithmetic, partition).Run(*section);
  }
  if (FAILED(result)) return result;
  const bool isCut = !section->IsEmpty();
  polygon = isCut ? std::move(section) : nullptr;
  positions = isCut ? std::move(places) : nullptr;
  return isCut ? S_OK : S_FALSE;
}
