/*
 * Follows one ray at a time through the triangles of objects and gathers its hits. Begin sets the
 * ray, Run then takes one object after the other, and TakeResult sorts the hits and hands them
 * over. Run brings the ray into the coordinates of the body and goes through the quick ray tree
 * or, as with a face filter or observers, through the box tree; both ways end in AddHit. The hits
 * of successive rays can share one block, in which an index marks where those of the present ray
 * begin.
 */
#include "QORPolyBodyRayDescent.h"

#include <bit>

#include "PolyLargeArray.h"
#include "PolyQuickRay.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHRay.h"
#include "QORPolyBodyRayCastingObserverList.h"
#include "QORPolyBodyRayHitCompare.h"
#include "QORPolyRayTriangleIntersector.h"
#include "QORPolySurfaceQueries.h"

using namespace Poly::Rays;

using Observer = QORPolyBodyRayCastingObserver;

namespace {

/// Returns the normal at the hit: that of the triangle, or with a layer that between its normals at the
/// corners, which are filled in then.
QORMathVector FindNormal(const QORPolyFace& face, const QORIPolySurfaceVertexNormalLayer* layer, int triangle,
                         QORPolyBodyProjectedPoint& place) {
  auto& [points, normals, weights] = place;
  const QORMathVector flat = ((points[1] - points[0]) ^ (points[2] - points[0])).Normalized();
  if (!layer) return flat;
  // Each corner starts with the flat normal, which stays wherever the layer writes none.
  normals[0] = normals[1] = normals[2] = flat;
  int vertices[3];
  face.GetMesh()->GetTriangle(triangle, vertices);
  for (int i = 0; i < 3; ++i) layer->Get(vertices[i], normals[i]);
  const QORMathVector mean = normals[0] * weights[0] + normals[1] * weights[1] + normals[2] * weights[2];
  // Normals at the corners can cancel out: (0, 0, 1) and (0, 0, -1) with weights of 0.5 each give
  // a zero vector, which has no direction. The flat normal takes its place.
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

    // The point comes from the corners and not from a step along the ray, so it lies in the
    // triangle up to rounding, however far away the origin is. It is in the coordinates of the
    // body.
    QORMathPoint GetPoint() const {
      const auto& [corners, normals, weights] = place;
      return corners[0] * weights[0] + corners[1] * weights[1] + corners[2] * weights[2];
    }
  };

  LineThroughTriangles(const PolyRayTree& tree, const QORMathPoint& origin, const QORMathVector& direction)
      : _tree(tree) {
    _intersector.SetLine(origin, direction);
  }
  // Only fetches the corners. The test is left to Meets, so that several triangles can be read
  // ahead of it.
  void Read(const PolyRayTree::Group& group, int i, Candidate& candidate) const {
    candidate.face = &_tree.GetFaces().list[group.faces[i]];
    candidate.triangle = group.numbers[i];
    auto& [a, b, c] = candidate.place.points;
    candidate.face->mesh->GetTrianglePoints(candidate.triangle, a, b, c);
  }
  // Needs the corners from Read. The weights are written only when the line meets the triangle.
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

QORPolyBodyRayDescent::QORPolyBodyRayDescent(const QORPolyBodyRayCastingOper& oper, std::atomic<bool>* stop,
                                             std::size_t nbRays)
    : _oper(oper), _stop(stop) {
  // To fetch memory for the hits of many rays can take longer than to find them, and in large blocks it comes
  // most quickly. What stays empty costs nothing.
  constexpr std::size_t HitsOfMostRays = 4, MostTogether = 1 << 19;
  // For 126 rays this is 504 hits, or 126 if only the nearest are wanted. The upper bound of
  // 524288 is reached with 131072 rays at four hits each.
  _hitsTogether = std::min((oper._nearestOnly ? 1 : HitsOfMostRays) * nbRays, MostTogether);
}

void QORPolyBodyRayDescent::FillObject(const QORBVHNodeConst& leaf, Object& object) const {
  const QORBVHTreeSet& scene = *_oper._scene;
  object.id = scene.GetObjectId(leaf);
  object.tree = scene.GetTree(leaf);
  const QORMathTransformation* const treeToWorld = scene.GetTransformation(leaf);
  QORPolyBVHAttribute* const body = QORPolyBVHAttribute::Get(*object.tree->GetRoot());
  const QORMathTransformation* const bodyToTree = body ? body->GetPosition() : nullptr;
  if (!treeToWorld && !bodyToTree) return;
  QORMathTransformation worldToTree, treeToBody, bodyToWorld;
  // A position without an inverse, such as a scale of zero along one axis, leaves no way to bring
  // the ray into the body. Run refuses such an object.
  object.flat = (treeToWorld && FAILED(treeToWorld->ComputeInverse(worldToTree))) ||
                (bodyToTree && FAILED(bodyToTree->ComputeInverse(treeToBody)));
  if (treeToWorld) bodyToWorld = *treeToWorld;
  // The rightmost acts first: the body is placed in its tree, then the tree in the world. The ray
  // goes the other way round, from world to tree to body.
  if (bodyToTree) bodyToWorld = bodyToWorld * *bodyToTree;
  object.frames.emplace(Frames{worldToTree, treeToBody, bodyToWorld, TransformNormals(bodyToWorld)});
}

// Called only when there is a hit to add, so rays that miss fetch no memory.
QORPolyBodyRayHits& QORPolyBodyRayDescent::GetHits() {
  if (_hits) return *_hits;
  _hits = std::make_shared<QORPolyBodyRayHits>();
  if (_stop && !_oper._observers) {
    constexpr std::size_t HitsOfLastRay = 8;  // few rays have more, for which the block has to grow
    auto& hits = _hits->hits;
    // Begin starts a new block once the expected number is reached. With 504 expected, the last
    // ray to share a block finds at most 503 hits in it and room for 512.
    hits.reserve(_hitsTogether + HitsOfLastRay);
    Poly::TouchPages(hits.data(), _hitsTogether * sizeof(QORPolyBodyRayHit), Poly::CallingThread);
    if (_oper._fullResult) Poly::ReserveLarge(_hits->projected, _hitsTogether, Poly::CallingThread);
  }
  return *_hits;
}

void QORPolyBodyRayDescent::Begin(const QORMathPoint& origin, const QORMathVector& direction, double radius,
                                  int rayId) {
  _line = {origin, direction};
  _radius = radius;
  _rayId = rayId;

  // Observers may keep results while later rays are on their way.
  if (_oper._observers || (_hits && _hits->hits.size() >= _hitsTogether)) _hits.reset();
  // Hits before this index belong to earlier rays, whose results may still refer to them. Nothing
  // may move or remove those.
  _firstHit = _hits ? _hits->hits.size() : 0;
  _nearest = _farthest = std::numeric_limits<double>::infinity();
  _dropped = false;
}

void QORPolyBodyRayDescent::TakeResult(QORPolyBodyRayCastingIntersection& result) {
  result._origin = _line.origin;
  result._rayId = _rayId;
  result._resolution = _oper._tolerance.GetResolution();
  if (!_hits || _hits->hits.size() == _firstHit) return;
  auto& hits = _hits->hits;
  const QORPolyBodyRayHitCompare order(_oper._tolerance.GetResolution());
  // The quick way does for up to 16 hits that lie farther apart than the resolution. It may have
  // moved hits before it gives up, so what follows puts them in a fixed order first.
  if (!order.ArrangeFew(_line.origin, hits, _firstHit)) {
    // The earliest of equal hits stays, and that must not hang on the way through the tree.
    std::sort(hits.begin() + _firstHit, hits.end(), [](const auto& a, const auto& b) {
      return std::tie(a.faceIndex, a.triangle) < std::tie(b.faceIndex, b.triangle);
    });
    order.Arrange(_line.origin, hits, _firstHit);
  }
  while (_oper._nearestOnly && hits.size() > _firstHit + 1) hits.pop_back();
  // In a pack the block stays here as well, for the rays to come, and each result notes where its
  // own hits begin.
  if (_stop)
    result.SetHits(_hits, _firstHit);
  else  // a single ray needs them no more
    result.SetHits(std::move(_hits), _firstHit);
}

HRESULT QORPolyBodyRayDescent::Run(const QORBVHNodeConst& objectNode) {
  const Object& object = _known.Get(objectNode, [&](Object& unknown) { FillObject(objectNode, unknown); });
  if (object.flat) return E_INVALIDARG;
  // Directions change their length with the position, so that steps along the ray stay those of the world.
  const auto& frames = object.frames;
  // For an object scaled by 2, a unit direction has the length 0.5 in its tree. A step of 10
  // covers 5 there, which is 10 in the world.
  Line inTree, inBody;
  if (frames) {
    inTree = {frames->worldToTree * _line.origin, frames->worldToTree * _line.direction};
    inBody = {frames->treeToBody * inTree.origin, frames->treeToBody * inTree.direction};
  }
  const Line& local = frames ? inBody : _line;
  const auto& filter = _oper._faceFilter;
  _status = Observer::Continue;
  // The walk through the ray tree neither asks about faces nor ends at an observer's answer, so it
  // serves only where there is neither filter nor observer.
  if (!filter && !_oper._observers) {
    const auto make = [&] { return std::make_shared<PolyRayTree>(*object.tree); };
    if (const PolyRayTree* const tree = object.tree->GetRayTree(make)) {
      FindHits(object, *tree, local);
      return S_OK;
    }
  }
  // The boxes are in the coordinates of the tree and the triangles in those of the body, so the
  // box tree needs the ray in both.
  const Line& line = frames ? inTree : _line;
  const QORPolyBVHRay way(line.origin, line.direction, -GetBehind(), _radius,
                          object.tree->GetRoot()->GetBox());
  way.Descend(
      *object.tree,
      [&](const QORBVHNodeConst& node) {
        if (!filter) return true;
        const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
        unsigned surface;
        // Refusing the node of a face spares everything below it. Nodes that are no faces, or
        // whose surface gives no id, are entered.
        return !attribute || !attribute->IsFace() ||
               FAILED(QORPolyGetID(*attribute->GetSurface(), surface)) ||
               !filter->IsIgnored(object.id, surface);
      },
      [&](const QORBVHNodeConst& leaf) { return ProcessLeafNode(object, leaf, way, local) && !IsStopped(); });
  // The status starts afresh with each object, so a wish to drop the result has to be remembered
  // for the whole ray.
  _dropped |= (_status & Observer::DropResult) != 0;
  return S_OK;
}

// Tests the triangles of one leaf whose boxes the ray meets. Returns false only when an observer
// ends the ray, which also ends the descent.
bool QORPolyBodyRayDescent::ProcessLeafNode(const Object& object, const QORBVHNodeConst& leaf,
                                            const QORPolyBVHRay& way, const Line& local) {
  QORPolyFace* face = nullptr;
  const QORIPolyMesh* mesh = nullptr;
  QORPolyRayTriangleIntersector intersector;
  const double first = GetFirst();
  for (const QORBVHItem& item : object.tree->GetItems(leaf)) {
    if (!way.Meets(item.box)) continue;
    // Looked up at the first box that is met, and once for the leaf, since its items share one
    // face.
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
    // Measured in the world along the unit direction, so that distances from differently scaled
    // objects can be compared. A hit at (0, 0, 5) on a ray from the zero point along z gives 5.
    const double distance = (point - _line.origin) * _line.direction;
    // Written this way round, the test also turns away a distance that is not a number.
    if (!(distance > first)) continue;

    AddHit(object, *face, item.number, place, point, distance);
    if (_stop && (_status & Observer::StopAll)) *_stop = true;
    if (_status & Observer::StopRay) return false;
  }
  return true;
}

void QORPolyBodyRayDescent::FindHits(const Object& object, const PolyRayTree& tree, const Line& local) {
  const PolyQuickRay way(tree, local.origin, local.direction, -GetBehind());
  if (!way.MayHit()) return;
  LineThroughTriangles line(tree, local.origin, local.direction);
  const auto test = [&](LineThroughTriangles::Candidate& candidate) {
    if (!line.Meets(candidate)) return;
    const QORMathPoint point = object.ToWorld(candidate.GetPoint());
    const double distance = (point - _line.origin) * _line.direction;
    if (distance > GetFirst() && distance <= _farthest)
      AddHit(object, *candidate.face->face, candidate.triangle, candidate.place, point, distance,
             candidate.face->id.get(), &tree.GetFaces());
  };
  // Memory is slow, so the corners of some triangles are read before the first of them is needed.
  constexpr std::size_t MostCandidates = 16;
  // The candidates are not initialized. Only the first nbCandidates, which Read has filled, may be
  // looked at.
  union Candidates {
    Candidates() {}  // spares clearing them all
    LineThroughTriangles::Candidate list[MostCandidates];
  } candidates;
  std::size_t nbCandidates = 0;
  const auto testAll = [&] {
    for (LineThroughTriangles::Candidate& candidate : std::span(candidates.list, nbCandidates))
      test(candidate);
    nbCandidates = 0;
  };
  const auto read = [&](const PolyRayTree::Group& group, unsigned met) {
    // Each set bit is a triangle whose box is met, and each turn clears the lowest one: 1010 in
    // binary gives triangle 1, leaves 1000, and then gives triangle 3.
    for (; met != 0; met &= met - 1) {
      line.Read(group, std::countr_zero(met), candidates.list[nbCandidates++]);
      if (nbCandidates == MostCandidates) testAll();
    }
  };
  if (_oper._nearestOnly) {
    // The candidates are tested before the bound is returned, since a hit among them may bring it
    // closer and spare the groups behind it.
    way.DescendInOrder(_farthest, [&](const PolyRayTree::Group& group, unsigned met) {
      read(group, met);
      testAll();
      return _farthest;
    });
  } else {
    // Here candidates may gather over several groups, so those left over at the end still have to
    // be tested.
    way.Descend(read);
    testAll();
  }
}

// Brings the bound closer when a new hit is the nearest so far. If the former nearest lies beyond
// the new bound, so do the other hits of this ray, and all of them go. Otherwise they stay until
// TakeResult sorts them.
void QORPolyBodyRayDescent::DropFartherThan(double distance) {
  if (!(distance < _nearest)) return;
  // Hits within the resolution count as equally far, and so does what rounding keeps apart from these.
  constexpr double Rounding = 1e-14;
  const double size =
      std::abs(_line.origin.x) + std::abs(_line.origin.y) + std::abs(_line.origin.z) + distance;
  // With a resolution of 0.001, a hit at 10 sets the bound to about 10.002.
  _farthest = distance + 2 * _oper._tolerance.GetResolution() + Rounding * size;
  while (_nearest > _farthest && _hits && _hits->hits.size() > _firstHit) _hits->hits.pop_back();
  _nearest = distance;
}

void QORPolyBodyRayDescent::AddHit(const Object& object, QORPolyFace& face, int triangle,
                                   QORPolyBodyProjectedPoint& place, const QORMathPoint& point,
                                   double distance, QORCellId* id, const QORPolyRefCounted* ownerOfId) {
  Face& known =
      _faces.Get(face, [&](Face& unknown) { unknown.normals = face.GetMesh()->GetVertexNormalLayer(); });
  // Hits from the ray tree bring their id along. Those from the box tree do not, so one is made at
  // the first hit of a face and used again for later ones.
  if (!id) {
    if (!known.id) known.id = zul::SharedPtr<QORCellId>::Attach(QORCellId::New(&face));
    id = known.id.get();
  }
  const QORMathVector local = FindNormal(face, known.normals.get(), triangle, place);
  const QORMathVector normal = object.NormalToWorld(local);
  const Observer::Status answer = _oper._observers
                                      ? _oper._observers->ReactToIntersection(
                                            _rayId, point, normal, object.id, id, id->GetIndex(), triangle)
                                      : Observer::Continue;
  const bool isIgnored = (answer | _status) & Observer::IgnoreHit;
  // An answer of IgnoreHit alone concerns this hit only. Joined with other flags it enters the
  // status, and then later hits of the same object are ignored too.
  if (answer != Observer::IgnoreHit) _status |= answer;
  if (isIgnored) return;
  // Ignored hits must not get here, or they would hide the ones behind them.
  if (_oper._nearestOnly) DropFartherThan(distance);

  for (int i = 0; i < 3 && _oper._fullResult; ++i) {
    place.points[i] = object.ToWorld(place.points[i]);
    // Without a layer no normals were filled in at the corners, so the one of the triangle serves
    // for all three.
    place.normals[i] = object.NormalToWorld(known.normals ? place.normals[i] : local).Normalized();
  }
  QORPolyBodyRayHit& hit = GetHits().Add(id, _oper._fullResult ? &place : nullptr, ownerOfId);
  hit.point = point;
  hit.normal = normal;
  hit.object = object.id;
  hit.faceIndex = id->GetIndex();
  hit.triangle = triangle;
}
