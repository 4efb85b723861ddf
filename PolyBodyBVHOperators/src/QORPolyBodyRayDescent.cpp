#include "QORPolyBodyRayDescent.h"

#include <bit>

#include "PolyQuickRay.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHRay.h"
#include "QORPolyBodyRayCastingObserverList.h"
#include "QORPolyRayTriangleIntersector.h"
#include "QORPolySurfaceQueries.h"

using namespace Poly::Rays;

using Observer = QORPolyBodyRayCastingObserver;

namespace {

/// Fills in the normals at the corners, those of the layer or else the triangle's own, and returns the one at
/// the hit.
QORMathVector FindNormals(const QORPolyFace& face, const QORIPolySurfaceVertexNormalLayer* layer,
                          int triangle, QORPolyBodyProjectedPoint& place) {
  auto& [points, normals, weights] = place;
  const QORMathVector flat = ((points[1] - points[0]) ^ (points[2] - points[0])).Normalized();
  normals[0] = normals[1] = normals[2] = flat;
  if (!layer) return flat;
  int vertices[3];
  face.GetMesh()->GetTriangle(triangle, vertices);
  for (int i = 0; i < 3; ++i) layer->Get(vertices[i], normals[i]);
  const QORMathVector mean = normals[0] * weights[0] + normals[1] * weights[1] + normals[2] * weights[2];
  return std::isnormal(mean.SquareNorm()) ? mean.Normalized() : flat;
}

}  // namespace

void QORPolyBodyRayDescent::FillObject(const QORBVHNodeConst& leaf, Object& object) const {
  const QORBVHTreeSet& scene = *_oper._scene;
  object.id = scene.GetObjectId(leaf);
  object.tree = scene.GetTree(leaf);
  const QORMathTransformation* const treeToWorld = scene.GetTransformation(leaf);
  QORPolyBVHAttribute* const body = QORPolyBVHAttribute::Get(*object.tree->GetRoot());
  const QORMathTransformation* const bodyToTree = body ? body->GetPosition() : nullptr;
  if (!treeToWorld && !bodyToTree) return;
  QORMathTransformation worldToTree, treeToBody, bodyToWorld;
  object.flat = (treeToWorld && FAILED(treeToWorld->ComputeInverse(worldToTree))) ||
                (bodyToTree && FAILED(bodyToTree->ComputeInverse(treeToBody)));
  if (treeToWorld) bodyToWorld = *treeToWorld;
  if (bodyToTree) bodyToWorld = bodyToWorld * *bodyToTree;
  object.frames.emplace(Frames{worldToTree, treeToBody, bodyToWorld, TransformNormals(bodyToWorld)});
}

QORPolyBodyRayHits& QORPolyBodyRayDescent::GetHits() {
  if (!_hits) _hits = std::make_shared<QORPolyBodyRayHits>();
  return *_hits;
}

void QORPolyBodyRayDescent::Begin(const Ray& ray) {
  // Observers may keep results while later rays are on their way.
  if (_oper._observers) _hits.reset();
  _firstHit = _hits ? _hits->hits.size() : 0;
  _dropped = false;
  _ray = ray;
}

void QORPolyBodyRayDescent::TakeResult(QORPolyBodyRayCastingIntersection& result) {
  result = QORPolyBodyRayCastingIntersection(_ray.origin, _ray.id, _oper._tolerance.GetResolution());
  if (!_hits || _hits->hits.size() == _firstHit) return;
  auto& hits = _hits->hits;
  if (!_order.ArrangeFew(_ray.origin, hits, _firstHit)) {
    // The earliest of equal hits stays, and that must not hang on the way through the tree.
    std::sort(hits.begin() + _firstHit, hits.end(), [](const auto& a, const auto& b) {
      return std::tie(a.faceIndex, a.triangle) < std::tie(b.faceIndex, b.triangle);
    });
    _order.Arrange(_ray.origin, hits, _firstHit);
  }
  if (_stop)
    result.SetHits(_hits, _firstHit);
  else  // a single ray needs them no more
    result.SetHits(std::move(_hits), _firstHit);
}

HRESULT QORPolyBodyRayDescent::Run(const QORBVHNodeConst& objectNode) {
  const Object& object = _known.Get(objectNode, [&](Object& unknown) { FillObject(objectNode, unknown); });
  if (object.flat) return E_INVALIDARG;
  const QORBVHNodeConst& root = *object.tree->GetRoot();
  // Directions change their length with the position, so that steps along the ray stay those of the world.
  QORMathPoint origin = _ray.origin;
  QORMathVector direction = _ray.direction;
  Ray local = _ray;
  if (const auto& frames = object.frames) {
    origin = frames->worldToTree * origin;
    direction = frames->worldToTree * direction;
    local.origin = frames->treeToBody * origin;
    local.direction = frames->treeToBody * direction;
  }
  const auto& filter = _oper._faceFilter;
  _status = Observer::Continue;
  if (!filter && !_oper._observers) {
    const auto make = [&] { return std::make_shared<PolyRayTree>(*object.tree); };
    if (const PolyRayTree* const tree = object.tree->GetRayTree(make)) {
      FindHits(object, *tree, local);
      return S_OK;
    }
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
    const QORMathPoint point = object.ToWorld(a * intersector.w0 + b * intersector.w1 + c * intersector.w2);
    if (!((point - _ray.origin) * _ray.direction > first)) continue;

    AddHit(object, *face, item.number, place, point);
    if (_stop && (_status & Observer::StopAll)) *_stop = true;
    if (_status & Observer::StopRay) return false;
  }
  return true;
}

void QORPolyBodyRayDescent::FindHits(const Object& object, const PolyRayTree& tree, const Ray& local) {
  // Memory is slow, so the corners of some triangles are read before the first of them is needed.
  struct Candidate {
    QORPolyFace* face;
    int triangle;
    QORMathPoint corners[3];
  };
  constexpr std::size_t MostCandidates = 16;
  union Candidates {
    Candidates() {}  // spares clearing them all
    Candidate list[MostCandidates];
  } candidates;
  std::size_t nbCandidates = 0;
  QORPolyRayTriangleIntersector intersector;
  intersector.SetLine(local.origin, local.direction);
  const double first = _oper._keepOrigin ? -GetBehind() : _oper._tolerance.GetResolution();
  const auto process = [&] {
    for (const Candidate& candidate : std::span(candidates.list, nbCandidates)) {
      const auto& [a, b, c] = candidate.corners;
      if (intersector.Run(a, b, c) != 0) continue;
      const QORMathPoint point = object.ToWorld(a * intersector.w0 + b * intersector.w1 + c * intersector.w2);
      if (!((point - _ray.origin) * _ray.direction > first)) continue;
      QORPolyBodyProjectedPoint place{{a, b, c}, {}, {intersector.w0, intersector.w1, intersector.w2}};
      AddHit(object, *candidate.face, candidate.triangle, place, point);
    }
    nbCandidates = 0;
  };
  PolyQuickRay(tree, local.origin, local.direction, -GetBehind())
      .Descend([&](const PolyRayTree::Group& group, unsigned met) {
        for (; met != 0; met &= met - 1) {
          const int i = std::countr_zero(met);
          const PolyRayTree::Face& face = tree.GetFace(group.faces[i]);
          Candidate& candidate = candidates.list[nbCandidates++];
          auto& [a, b, c] = candidate.corners;
          candidate.face = face.face;
          candidate.triangle = group.numbers[i];
          face.mesh->GetTrianglePoints(candidate.triangle, a, b, c);
          if (nbCandidates == MostCandidates) process();
        }
      });
  process();
}

void QORPolyBodyRayDescent::AddHit(const Object& object, QORPolyFace& face, int triangle,
                                   QORPolyBodyProjectedPoint& place, const QORMathPoint& point) {
  const Face& known = _faces.Get(face, [&](Face& unknown) {
    unknown.id = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(&face));
    unknown.normals = face.GetMesh()->GetVertexNormalLayer();
  });
  QORCellId* const id = known.id.get();
  const QORMathVector normal = object.NormalToWorld(FindNormals(face, known.normals.get(), triangle, place));
  const Observer::Status answer = _oper._observers
                                      ? _oper._observers->ReactToIntersection(
                                            _ray.id, point, normal, object.id, id, id->GetIndex(), triangle)
                                      : Observer::Continue;
  const bool isIgnored = (answer | _status) & Observer::IgnoreHit;
  if (answer != Observer::IgnoreHit) _status |= answer;
  if (isIgnored) return;

  for (int i = 0; i < 3 && _oper._fullResult; ++i) {
    place.points[i] = object.ToWorld(place.points[i]);
    place.normals[i] = object.NormalToWorld(place.normals[i]).Normalized();
  }
  QORPolyBodyRayHit& hit = GetHits().Add(id, _oper._fullResult ? &place : nullptr);
  hit.point = point;
  hit.normal = normal;
  hit.object = object.id;
  hit.faceIndex = id->GetIndex();
  hit.triangle = triangle;
}
