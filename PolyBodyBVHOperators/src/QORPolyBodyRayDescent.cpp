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

/// The hits of some rays share a block of memory that hardly ever has to grow: it is left when so many are in
/// it, to which the last ray may have added some more.
constexpr std::size_t HitsTogether = 64, HitsOfMostRays = 8;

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

/// The line of a ray on its way through the triangles of a body, to which it is exact.
class LineThroughTriangles {
 public:
  /// A triangle, and where the line meets it.
  struct Candidate {
    const PolyRayTree::Face* face;
    int triangle;
    QORPolyBodyProjectedPoint place;

    QORMathPoint GetPoint() const {
      const auto& [corners, normals, weights] = place;
      return corners[0] * weights[0] + corners[1] * weights[1] + corners[2] * weights[2];
    }
  };

  LineThroughTriangles(const PolyRayTree& tree, const QORMathPoint& origin, const QORMathVector& direction)
      : _tree(tree) {
    _intersector.SetLine(origin, direction);
  }
  void Read(const PolyRayTree::Group& group, int i, Candidate& candidate) const {
    candidate.face = &_tree.GetFaces().list[group.faces[i]];
    candidate.triangle = group.numbers[i];
    auto& [a, b, c] = candidate.place.points;
    candidate.face->mesh->GetTrianglePoints(candidate.triangle, a, b, c);
  }
  bool Meets(Candidate& candidate) {
    const auto& [a, b, c] = candidate.place.points;
    if (_intersector.Run(a, b, c) != 0) return false;
    auto& weights = candidate.place.weights;
    weights[0] = _intersector.w0, weights[1] = _intersector.w1, weights[2] = _intersector.w2;
    return true;
  }

 private:
  const PolyRayTree& _tree;
  QORPolyRayTriangleIntersector _intersector;
};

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
  if (!_hits) {
    _hits = std::make_shared<QORPolyBodyRayHits>();
    if (_stop) _hits->hits.reserve(HitsTogether + HitsOfMostRays);
  }
  return *_hits;
}

void QORPolyBodyRayDescent::Begin(const Ray& ray) {
  // Observers may keep results while later rays are on their way.
  if (_oper._observers || (_hits && _hits->hits.size() >= HitsTogether)) _hits.reset();
  _firstHit = _hits ? _hits->hits.size() : 0;
  _nearest = std::numeric_limits<double>::infinity();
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
  while (_oper._nearestOnly && hits.size() > _firstHit + 1) hits.pop_back();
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
      _oper._nearestOnly ? FindNearestHits(object, *tree, local) : FindHits(object, *tree, local);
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
  const double first = GetFirst();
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
  const PolyQuickRay way(tree, local.origin, local.direction, -GetBehind());
  if (!way.MayHit()) return;
  LineThroughTriangles line(tree, local.origin, local.direction);
  // Memory is slow, so the corners of some triangles are read before the first of them is needed.
  constexpr std::size_t MostCandidates = 16;
  union Candidates {
    Candidates() {}  // spares clearing them all
    LineThroughTriangles::Candidate list[MostCandidates];
  } candidates;
  std::size_t nbCandidates = 0;
  const auto process = [&] {
    for (LineThroughTriangles::Candidate& candidate : std::span(candidates.list, nbCandidates)) {
      if (!line.Meets(candidate)) continue;
      const QORMathPoint point = object.ToWorld(candidate.GetPoint());
      if (!((point - _ray.origin) * _ray.direction > GetFirst())) continue;
      AddHit(object, *candidate.face->face, candidate.triangle, candidate.place, point,
             candidate.face->id.get(), &tree.GetFaces());
    }
    nbCandidates = 0;
  };
  way.Descend([&](const PolyRayTree::Group& group, unsigned met) {
    for (; met != 0; met &= met - 1) {
      line.Read(group, std::countr_zero(met), candidates.list[nbCandidates++]);
      if (nbCandidates == MostCandidates) process();
    }
  });
  process();
}

void QORPolyBodyRayDescent::FindNearestHits(const Object& object, const PolyRayTree& tree, const Ray& local) {
  const PolyQuickRay way(tree, local.origin, local.direction, -GetBehind());
  if (!way.MayHit()) return;
  LineThroughTriangles line(tree, local.origin, local.direction);
  struct Found {
    LineThroughTriangles::Candidate hit;
    QORMathPoint point;
    double distance;
  };
  Poly::SmallVector<Found, 4> found;
  way.DescendInOrder(GetFarthest(), [&](const PolyRayTree::Group& group, unsigned met) {
    for (; met != 0; met &= met - 1) {
      Found next;
      line.Read(group, std::countr_zero(met), next.hit);
      if (!line.Meets(next.hit)) continue;
      next.point = object.ToWorld(next.hit.GetPoint());
      next.distance = (next.point - _ray.origin) * _ray.direction;
      if (!(next.distance > GetFirst() && next.distance <= GetFarthest())) continue;
      _nearest = std::min(_nearest, next.distance);
      found.push_back(next);
    }
    return GetFarthest();
  });
  for (Found& each : found)
    if (each.distance <= GetFarthest())
      AddHit(object, *each.hit.face->face, each.hit.triangle, each.hit.place, each.point,
             each.hit.face->id.get(), &tree.GetFaces());
}

double QORPolyBodyRayDescent::GetFarthest() const {
  // Hits within the resolution count as equally far, and so does what rounding keeps apart from these.
  constexpr double Rounding = 1e-14;
  const double size = std::abs(_ray.origin.x) + std::abs(_ray.origin.y) + std::abs(_ray.origin.z) + _nearest;
  return _nearest + 2 * _oper._tolerance.GetResolution() + Rounding * size;
}

void QORPolyBodyRayDescent::AddHit(const Object& object, QORPolyFace& face, int triangle,
                                   QORPolyBodyProjectedPoint& place, const QORMathPoint& point, QORCellId* id,
                                   const QORPolyRefCounted* ownerOfId) {
  Face& known =
      _faces.Get(face, [&](Face& unknown) { unknown.normals = face.GetMesh()->GetVertexNormalLayer(); });
  if (!id) {
    if (!known.id) known.id = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(&face));
    id = known.id.get();
  }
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
  QORPolyBodyRayHit& hit = GetHits().Add(id, _oper._fullResult ? &place : nullptr, ownerOfId);
  hit.point = point;
  hit.normal = normal;
  hit.object = object.id;
  hit.faceIndex = id->GetIndex();
  hit.triangle = triangle;
}
