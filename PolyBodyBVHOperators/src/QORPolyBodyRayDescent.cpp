#include "QORPolyBodyRayDescent.h"

#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHRay.h"
#include "QORPolyBodyRayCastingObserverList.h"
#include "QORPolyRayTriangleIntersector.h"
#include "QORPolySurfaceQueries.h"

using Observer = QORPolyBodyRayCastingObserver;

const QORPolyBodyRayDescent::Object& QORPolyBodyRayDescent::GetObject(const QORBVHNodeConst& leaf) {
  if (const auto known = _known.find(&leaf); known != _known.end()) return known->second;
  const QORBVHTreeSet& scene = *_oper._scene;
  const QORBVHTree& tree = *scene.GetTree(leaf);
  const QORMathTransformation& treeToWorld = scene.GetPosition(leaf);
  QORPolyBVHAttribute* const body = QORPolyBVHAttribute::Get(*tree.GetRoot());
  const QORMathTransformation* const position = body ? body->GetPosition() : nullptr;
  const QORMathTransformation bodyToWorld = position ? treeToWorld * *position : treeToWorld;
  Object object{scene.GetObjectId(leaf), &tree, {}, {}, bodyToWorld, TransformNormals(bodyToWorld), false};
  object.flat = FAILED(treeToWorld.ComputeInverse(object.worldToTree)) ||
                (position && FAILED(position->ComputeInverse(object.treeToBody)));
  return _known.emplace(&leaf, object).first->second;
}

const zul::SharedPtr<QORCellId>& QORPolyBodyRayDescent::GetFaceId(QORPolyFace& face) {
  zul::SharedPtr<QORCellId>& id = _faceIds[&face];
  if (!id) id = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(&face));
  return id;
}

HRESULT QORPolyBodyRayDescent::Cast(const QORMathPoint& origin, const QORMathVector& direction, double radius,
                                    int rayId, QORPolyBodyRayCastingIntersection& result) {
  result = {};
  // Observers may keep results while later rays are on their way.
  if (!_hits || _oper._observers) _hits = std::make_shared<QORPolyBodyRayHits>();
  const std::size_t firstHit = _hits->hits.size();
  _dropped = false;
  const Ray ray{origin, direction.Normalized(), std::max(0.0, radius), rayId};
  const double length = ray.direction.SquareNorm();
  if (!origin.IsFinite() || !(length > 0.5 && length < 2.0)) return E_INVALIDARG;

  HRESULT code = S_OK;
  const QORBVHTreeSet& scene = *_oper._scene;
  const QORBVHNodeConst& root = *_objects.GetRoot();
  const double behind = _oper._keepOrigin ? _oper._tolerance.GetLengthEpsilon() : 0.0;
  const QORPolyBVHRay way(ray.origin, ray.direction, -behind, ray.radius, root.GetBox());
  way.Descend(
      _objects, [](const QORBVHNodeConst&) { return true; },
      [&](const QORBVHNodeConst& leaf) {
        const auto& filter = _oper._objectFilter;
        if (scene.IsActivated(leaf) && !(filter && filter->IsIgnored(scene.GetObjectId(leaf))))
          code = CastThrough(GetObject(leaf), ray);
        return SUCCEEDED(code) && !IsStopped();
      });
  if (FAILED(code) || _hits->hits.size() == firstHit) return code;
  _hits->Arrange(firstHit, _oper._tolerance.GetResolution());
  result = QORPolyBodyRayCastingIntersection(rayId, _hits, firstHit, _hits->hits.size());
  return code;
}

HRESULT QORPolyBodyRayDescent::CastThrough(const Object& object, const Ray& ray) {
  if (object.flat) return E_INVALIDARG;
  const QORBVHNodeConst& root = *object.tree->GetRoot();
  // Directions change their length with the position, so that steps along the ray stay those of the world.
  const double behind = _oper._keepOrigin ? _oper._tolerance.GetLengthEpsilon() : 0.0;
  const QORMathPoint origin = object.worldToTree * ray.origin;
  const QORMathVector direction = object.worldToTree * ray.direction;
  const QORPolyBVHRay way(origin, direction, -behind, ray.radius, root.GetBox());
  const Ray local{object.treeToBody * origin, object.treeToBody * direction, ray.radius, ray.id};
  const auto& filter = _oper._faceFilter;
  _status = Observer::Continue;
  way.Descend(
      *object.tree,
      [&](const QORBVHNodeConst& node) {
        if (!filter) return true;
        const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
        unsigned surface;
        return !attribute || !attribute->IsFace() ||
               FAILED(QORPolyGetID(*attribute->GetSurface(), surface)) ||
               !filter->IsIgnored(object.id, surface);
      },
      [&](const QORBVHNodeConst& leaf) {
        return CastAtTriangles(object, leaf, way, ray, local) && !IsStopped();
      });
  _dropped |= (_status & Observer::DropResult) != 0;
  return S_OK;
}

bool QORPolyBodyRayDescent::CastAtTriangles(const Object& object, const QORBVHNodeConst& leaf,
                                            const QORPolyBVHRay& way, const Ray& ray, const Ray& local) {
  QORPolyFace* face = nullptr;
  const QORIPolyMesh* mesh = nullptr;
  QORPolyRayTriangleIntersector intersector;
  const double first =
      _oper._keepOrigin ? -_oper._tolerance.GetLengthEpsilon() : _oper._tolerance.GetResolution();
  for (const QORBVHItem& item : object.tree->GetItems(leaf)) {
    if (!way.Meets(item.box)) continue;
    if (!mesh) {
      QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(leaf);
      face = attribute ? attribute->GetOwnerFace() : nullptr;
      mesh = face ? face->GetMesh() : nullptr;
      if (!mesh) return true;  // wires are not hit
    }
    QORMathPoint corners[3];
    if (FAILED(mesh->GetTrianglePoints(item.number, corners[0], corners[1], corners[2])) ||
        intersector.Run(local.origin, local.direction, corners[0], corners[1], corners[2]) != 0)
      continue;
    const double weights[3] = {intersector.w0, intersector.w1, intersector.w2};
    QORPolyBodyRayHit hit;
    hit.point =
        object.bodyToWorld * (corners[0] * weights[0] + corners[1] * weights[1] + corners[2] * weights[2]);
    hit.distance = (hit.point - ray.origin) * ray.direction;
    if (!(hit.distance > first)) continue;

    QORMathVector normals[3];
    normals[0] = normals[1] = normals[2] =
        ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Normalized();
    hit.normal = normals[0];
    if (const auto layer = mesh->GetVertexNormalLayer()) {
      int vertices[3];
      mesh->GetTriangle(item.number, vertices);
      for (int i = 0; i < 3; ++i) layer->Get(vertices[i], normals[i]);
      const QORMathVector mean = normals[0] * weights[0] + normals[1] * weights[1] + normals[2] * weights[2];
      if (mean.SquareNorm() > 0.0) hit.normal = mean;
    }
    hit.normal = object.normalToWorld(hit.normal);
    hit.isWayOut = hit.normal * ray.direction > _oper._tolerance.GetNumericEpsilon();
    hit.face = GetFaceId(*face);
    hit.object = object.id;
    hit.triangle = item.number;

    Observer::Status answer = Observer::Continue;
    if (_oper._observers)
      answer = _oper._observers->ReactToIntersection(ray.id, hit.point, hit.normal, hit.object,
                                                     hit.face.get(), hit.face->GetIndex(), hit.triangle);
    if (!((answer | _status) & Observer::IgnoreHit)) {
      if (_oper._fullResult) {
        hit.projected = static_cast<int>(_hits->projected.size());
        QORPolyBodyProjectedPoint& projected = _hits->projected.emplace_back();
        for (int i = 0; i < 3; ++i) {
          projected.points[i] = object.bodyToWorld * corners[i];
          projected.normals[i] = object.normalToWorld(normals[i]);
          projected.weights[i] = weights[i];
        }
      }
      _hits->hits.push_back(std::move(hit));
    }
    if (answer != Observer::IgnoreHit) _status |= answer;
    if (_stop && (_status & Observer::StopAll)) *_stop = true;
    if (_status & Observer::StopRay) return false;
  }
  return true;
}
