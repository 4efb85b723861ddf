#include "QORPolyBodyRayDescent.h"

#include <bit>

#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHQuickRay.h"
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

void QORPolyBodyRayDescent::FillObject(const QORBVHNodeConst& leaf, Object& object) const {
  const QORBVHTreeSet& scene = *_oper._scene;
  object.id = scene.GetObjectId(leaf);
  object.tree = scene.GetTree(leaf);
  const QORMathTransformation& treeToWorld = scene.GetPosition(leaf);
  QORPolyBVHAttribute* const body = QORPolyBVHAttribute::Get(*object.tree->GetRoot());
  const QORMathTransformation* const position = body ? body->GetPosition() : nullptr;
  object.bodyToWorld = position ? treeToWorld * *position : treeToWorld;
  object.normalToWorld.emplace(object.bodyToWorld);
  const bool stands = treeToWorld == QORMathTransformation();  // and so is its own inverse
  object.flat = (!stands && FAILED(treeToWorld.ComputeInverse(object.worldToTree))) ||
                (position && FAILED(position->ComputeInverse(object.treeToBody)));
}

QORPolyBodyRayHits& QORPolyBodyRayDescent::GetHits() {
  if (!_hits) _hits = std::make_shared<QORPolyBodyRayHits>();
  return *_hits;
}

void QORPolyBodyRayDescent::Begin(const Ray& ray, bool hurries) {
  // Observers may keep results while later rays are on their way.
  if (_oper._observers) _hits.reset();
  _firstHit = _hits ? _hits->hits.size() : 0;
  _dropped = false;
  _ray = ray;
  _hurries = hurries;
}

bool QORPolyBodyRayDescent::TakeHurriedResult(QORPolyBodyRayCastingIntersection& result) {
  result = QORPolyBodyRayCastingIntersection(_ray.origin, _ray.id, _oper._tolerance.GetResolution());
  if (!_hits || _hits->hits.size() == _firstHit) return true;
  if (!_order.SortByDistance(_ray.origin, _hits->hits, _firstHit)) {
    while (_hits->hits.size() > _firstHit) _hits->hits.pop_back();
    return false;
  }
  result.SetHits(_hits, _firstHit);
  return true;
}

QORPolyBodyRayCastingIntersection QORPolyBodyRayDescent::TakeResult() {
  QORPolyBodyRayCastingIntersection result(_ray.origin, _ray.id, _oper._tolerance.GetResolution());
  if (!_hits || _hits->hits.size() == _firstHit) return result;
  _order.Arrange(_ray.origin, _hits->hits, _firstHit);
  result.SetHits(_hits, _firstHit);
  return result;
}

HRESULT QORPolyBodyRayDescent::Run(const QORBVHNodeConst& objectNode) {
  const Object& object = _known.Get(objectNode, [&](Object& unknown) { FillObject(objectNode, unknown); });
  if (object.flat) return E_INVALIDARG;
  const QORBVHNodeConst& root = *object.tree->GetRoot();
  // Directions change their length with the position, so that steps along the ray stay those of the world.
  const QORMathPoint origin = object.worldToTree * _ray.origin;
  const QORMathVector direction = object.worldToTree * _ray.direction;
  const Ray local{object.treeToBody * origin, object.treeToBody * direction, _ray.radius, _ray.id};
  const auto& filter = _oper._faceFilter;
  _status = Observer::Continue;
  if (_hurries) {
    const QORPolyBVHQuickRay way(origin, direction, -GetBehind(), _ray.radius, root.GetBox());
    way.Descend(*object.tree, [&](std::span<const QORBVHNodeConst* const> leaves) {
      ProcessLeaves(object, leaves, way, local);
    });
    return S_OK;
  }
  const QORPolyBVHRay way(origin, direction, -GetBehind(), _ray.radius, root.GetBox());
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

void QORPolyBodyRayDescent::ProcessLeaves(const Object& object,
                                          std::span<const QORBVHNodeConst* const> leaves,
                                          const QORPolyBVHQuickRay& way, const Ray& local) {
  // Memory is slow, so all triangles are read before the first one is needed.
  struct Candidate {
    QORPolyFace* face;
    int triangle;
    QORMathPoint corners[3];
  };
  Poly::SmallVector<Candidate, 16> candidates;
  QORPolyRayTriangleIntersector intersector;
  intersector.SetLine(local.origin, local.direction);
  const double first = _oper._keepOrigin ? -GetBehind() : _oper._tolerance.GetResolution();
  const auto process = [&] {
    for (const Candidate& candidate : candidates) {
      const auto& [a, b, c] = candidate.corners;
      if (intersector.Run(a, b, c) != 0) continue;
      const QORMathPoint point =
          object.bodyToWorld * (a * intersector.w0 + b * intersector.w1 + c * intersector.w2);
      if (!((point - _ray.origin) * _ray.direction > first)) continue;
      QORPolyBodyProjectedPoint place{{a, b, c}, {}, {intersector.w0, intersector.w1, intersector.w2}};
      AddHit(object, *candidate.face, candidate.triangle, place, point);
    }
    candidates.clear();
  };
  for (const QORBVHNodeConst* const leaf : leaves) {
    const std::span<const std::byte> items = std::as_bytes(object.tree->GetItems(*leaf));
    for (std::size_t i = 0; i < items.size(); i += 64) __builtin_prefetch(&items[i]);
  }
  for (const QORBVHNodeConst* const leaf : leaves) {
    const std::span<const QORBVHItem> items = object.tree->GetItems(*leaf);
    unsigned met = way.FindItems(items);
    if (met == 0) continue;
    QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(*leaf);
    QORPolyFace* const face = attribute ? attribute->GetOwnerFace() : nullptr;
    const QORIPolyMesh* const mesh = face ? face->GetMesh() : nullptr;
    for (; mesh && met != 0; met &= met - 1) {
      Candidate candidate{face, items[std::countr_zero(met)].number, {}};
      auto& [a, b, c] = candidate.corners;
      if (SUCCEEDED(mesh->GetTrianglePoints(candidate.triangle, a, b, c))) candidates.push_back(candidate);
    }
    if (candidates.size() > 12) process();
  }
  process();
}

void QORPolyBodyRayDescent::AddHit(const Object& object, QORPolyFace& face, int triangle,
                                   QORPolyBodyProjectedPoint& place, const QORMathPoint& point) {
  const QORMathVector normal = (*object.normalToWorld)(FindNormals(*face.GetMesh(), triangle, place));
  QORCellId* const id =
      _faceIds
          .Get(face,
               [&](auto& unknown) { unknown = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(&face)); })
          .get();
  const Observer::Status answer = _oper._observers
                                      ? _oper._observers->ReactToIntersection(
                                            _ray.id, point, normal, object.id, id, id->GetIndex(), triangle)
                                      : Observer::Continue;
  const bool isIgnored = (answer | _status) & Observer::IgnoreHit;
  if (answer != Observer::IgnoreHit) _status |= answer;
  if (isIgnored) return;

  for (int i = 0; i < 3 && _oper._fullResult; ++i) {
    place.points[i] = object.bodyToWorld * place.points[i];
    place.normals[i] = (*object.normalToWorld)(place.normals[i]);
  }
  GetHits().Add({point, normal, id, object.id, id->GetIndex(), triangle},
                _oper._fullResult ? &place : nullptr);
}
