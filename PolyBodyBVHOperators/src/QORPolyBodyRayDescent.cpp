#include "QORPolyBodyRayDescent.h"

#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHRay.h"
#include "QORPolyBodyRayCastingObserverList.h"
#include "QORPolyRayTriangleIntersector.h"
#include "QORPolySurfaceQueries.h"

using namespace Poly::Rays;

using Observer = QORPolyBodyRayCastingObserver;

namespace {

/// Fills in the normals at the corners, the mesh's or else the triangle's own, and gives the one at the hit.
QORMathVector FindNormals(const QORIPolyMesh& mesh, int triangle, QORPolyBodyProjectedPoint& place) {
  auto& [points, normals, weights] = place;
  const QORMathVector flat = ((points[1] - points[0]) ^ (points[2] - points[0])).Normalized();
  normals[0] = normals[1] = normals[2] = flat;
  const auto layer = mesh.GetVertexNormalLayer();
  if (!layer) return flat;
  int vertices[3];
  mesh.GetTriangle(triangle, vertices);
  for (int i = 0; i < 3; ++i) layer->Get(vertices[i], normals[i]);
  const QORMathVector mean = normals[0] * weights[0] + normals[1] * weights[1] + normals[2] * weights[2];
  return std::isnormal(mean.SquareNorm()) ? mean : flat;
}

}  // namespace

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

void QORPolyBodyRayDescent::Begin(const Ray& ray) {
  // Observers may keep results while later rays are on their way.
  if (!_hits || _oper._observers) _hits = std::make_shared<QORPolyBodyRayHits>();
  _firstHit = _hits->hits.size();
  _dropped = false;
  _ray = ray;
}

QORPolyBodyRayCastingIntersection QORPolyBodyRayDescent::TakeResult() {
  QORPolyBodyRayCastingIntersection result(_ray.origin, _ray.id, _oper._tolerance.GetResolution());
  _order.Arrange(_ray.origin, _hits->hits, _firstHit);
  if (_hits->hits.size() > _firstHit) result.SetHits(_hits, _firstHit);
  return result;
}

HRESULT QORPolyBodyRayDescent::Run(const QORBVHNodeConst& objectNode) {
  const Object& object = GetObject(objectNode);
  if (object.flat) return E_INVALIDARG;
  const QORBVHNodeConst& root = *object.tree->GetRoot();
  // Directions change their length with the position, so that steps along the ray stay those of the world.
  const QORMathPoint origin = object.worldToTree * _ray.origin;
  const QORMathVector direction = object.worldToTree * _ray.direction;
  const QORPolyBVHRay way(origin, direction, -GetBehind(), _ray.radius, root.GetBox());
  const Ray local{object.treeToBody * origin, object.treeToBody * direction, _ray.radius, _ray.id};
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
      [&](const QORBVHNodeConst& leaf) { return ProcessLeafNode(object, leaf, way, local) && !IsStopped(); });
  _dropped |= (_status & Observer::DropResult) != 0;
  return S_OK;
}

bool QORPolyBodyRayDescent::ProcessLeafNode(const Object& object, const QORBVHNodeConst& leaf,
                                            const QORPolyBVHRay& way, const Ray& local) {
  QORPolyFace* face = nullptr;
  const QORIPolyMesh* mesh = nullptr;
  QORPolyRayTriangleIntersector intersector;
  const double first = _oper._keepOrigin ? -GetBehind() : _oper._tolerance.GetResolution();
  for (const QORBVHItem& item : object.tree->GetItems(leaf)) {
    if (!way.Meets(item.box)) continue;
    if (!mesh) {
      QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(leaf);
      face = attribute ? attribute->GetOwnerFace() : nullptr;
      mesh = face ? face->GetMesh() : nullptr;
      if (!mesh) return true;  // wires are not hit
    }
    QORPolyBodyProjectedPoint place;
    auto& [a, b, c] = place.points;
    if (FAILED(mesh->GetTrianglePoints(item.number, a, b, c)) ||
        intersector.Run(local.origin, local.direction, a, b, c) != 0)
      continue;
    place.weights[0] = intersector.w0, place.weights[1] = intersector.w1, place.weights[2] = intersector.w2;
    const QORMathPoint point =
        object.bodyToWorld * (a * intersector.w0 + b * intersector.w1 + c * intersector.w2);
    if (!((point - _ray.origin) * _ray.direction > first)) continue;

    AddHit(object, *face, item.number, place, point);
    if (_stop && (_status & Observer::StopAll)) *_stop = true;
    if (_status & Observer::StopRay) return false;
  }
  return true;
}

void QORPolyBodyRayDescent::AddHit(const Object& object, QORPolyFace& face, int triangle,
                                   QORPolyBodyProjectedPoint& place, const QORMathPoint& point) {
  const QORMathVector normal = object.normalToWorld(FindNormals(*face.GetMesh(), triangle, place));
  const zul::SharedPtr<QORCellId>& id = GetFaceId(face);
  const Observer::Status answer =
      _oper._observers ? _oper._observers->ReactToIntersection(_ray.id, point, normal, object.id, id.get(),
                                                               id->GetIndex(), triangle)
                       : Observer::Continue;
  const bool isIgnored = (answer | _status) & Observer::IgnoreHit;
  if (answer != Observer::IgnoreHit) _status |= answer;
  if (isIgnored) return;

  for (int i = 0; i < 3 && _oper._fullResult; ++i) {
    place.points[i] = object.bodyToWorld * place.points[i];
    place.normals[i] = object.normalToWorld(place.normals[i]);
  }
  _hits->Add({point, normal, id, object.id, id->GetIndex(), triangle}, _oper._fullResult ? &place : nullptr);
}
