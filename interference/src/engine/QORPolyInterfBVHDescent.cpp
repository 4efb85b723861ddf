// This is the usual simultaneous descent of two bounding volume trees: a pair of nodes whose boxes are apart
// is dropped, of any other pair the larger node is split, and what is left in the end are pairs of triangles
// that may meet. The cost grows with the triangles that the two bodies have near each other, and hardly with
// the rest.
//
// The descent does not test these triangles. It hands all pairs to a *builder*, which tests them and makes
// the records. The builder hears of trees (`Run`), bodies (`GetPBPBInterferences`), faces
// (`DescentToSurface`) and leaves with their triangles (`DescentDirectlyToSurface`), and may say each time
// that it needs no more of the pair (`Answer`). Index 0 always belongs to the first tree and index 1 to the
// second.
//
// Two things make it longer than that. Below the bodies, boxes that fit better decide as well (`_fitted`),
// but they exist only for bodies that are placed without being stretched. And some builders need normals that
// depend on all pairs of two bodies; for these the pairs are kept in `_deferred` and handed over at the end.

#include "QORPolyInterfBVHDescent.h"

#include <algorithm>

#include "BodyNodes.h"
#include "PolyComparePoints.h"
#include "PolyFitBodies.h"
#include "PolyPlacedBody.h"
#include "QORAssert.h"
#include "QORIPolyInterfBuilder.h"

using namespace Poly::Interferences;

namespace {

double GetVolume(const QORBVHNodeConst& node) { return QORMathBox(node.GetBox()).Volume(); }

QORPolyBoxf Inflated(QORPolyBoxf box, double distance) {
  box.Inflate(distance);
  return box;
}

using Surfaces = std::pair<QORPolyInterferenceDecoratedSurface*, QORPolyInterferenceDecoratedSurface*>;

Surfaces GetSurfaces(const std::array<QORPolyInterfDecoratedTriangle*, 2>& pair) {
  return {pair[0]->mesh, pair[1]->mesh};
}
template <class CanonicPair>
Surfaces GetSurfaces(const CanonicPair& pair) {
  // Gives the surfaces in the order of the trees, whichever of them is the canonic one.
  return pair.isCanonicFirst ? Surfaces(pair.canonic, pair.triangle->mesh)
                             : Surfaces(pair.triangle->mesh, pair.canonic);
}

}  // namespace

void QORPolyInterfBVHDescent::SetBuilder(QORIPolyInterfBuilder& builder) {
  _builder = &builder;
  builder.SetDescentToUpdate(this);
}

HRESULT QORPolyInterfBVHDescent::Run(QORPolyInterfDecoratedTree& first, QORPolyInterfDecoratedTree& second,
                                     double knownTolerance) {
  constexpr double ClearlyBelow = 0.9;
  _trees[0] = &first;
  _trees[1] = &second;
  _failure = S_OK;
  Answer answer = Answer::Enter;
  // One round is a full descent. The builder may ask for another on the same trees by answering
  // Enter to EndProcessInputs. That is called after a stopped pass as well, but then its answer no
  // longer counts.
  while (answer == Answer::Enter) {
    if (_builder->ProcessDecoratedTrees(first, second) != Answer::Enter) return E_FAIL;
    // The roots are tested only if the known tolerance is clearly larger than the one used now:
    // 1.0 against 0.5 gives 0.9 > 0.5 and tests them, 0.5 against 0.5 gives 0.45 and does not. The
    // comparison stands in the loop, so it uses the tolerance that holds after
    // ProcessDecoratedTrees.
    const Answer state = RunPass(ClearlyBelow * knownTolerance > _bvTolerance);
    _failure = FirstFailure(_failure, _builder->GetFailure());
    if (FAILED(_failure)) return _failure;
    answer = _builder->EndProcessInputs();
    if (state == Answer::Stop) answer = Answer::Stop;
  }
  // S_FALSE tells that the work was ended early, without a failure.
  return answer == Answer::Continue ? S_OK : S_FALSE;
}

Answer QORPolyInterfBVHDescent::RunPass(bool checksRoots) {
  const Node &first = *_trees[0]->GetTreeRoot(), &second = *_trees[1]->GetTreeRoot();
  _overlap = Poly::Clashes::PolyPlacedBody{first, _trees[0]->GetCurrentPosition()}.GetOverlap(
      {second, _trees[1]->GetCurrentPosition()}, _bvTolerance);
  QORMathTransformation inverse;
  if (!_overlap || FAILED(_trees[1]->GetCurrentPosition().ComputeInverse(inverse))) {
    _failure = E_INVALIDARG;
    return Answer::Stop;
  }
  // Fitted boxes belong to a pair of bodies. Until GetPBPBInterferences makes them, the plain
  // boxes decide alone.
  _fitted.reset();
  if (checksRoots && !ContinueDescent(first, second)) return Answer::Continue;
  return DescentToPolyBody(first, second);
}

bool QORPolyInterfBVHDescent::ContinueDescent(const Node& first, const Node& second) {
  ++_nbTests;
  return (*_overlap)(first, second) &&
         (!_fitted || _fitted->MayComeWithin(first, second, _triangleTolerance));
}

// Replaces one of the two nodes by its children and descends into the pairs that are not apart. A
// node that stays is not split, and the callers see to it that at most one stays. With Registers
// the builder also hears which children were reached and which of them overlap, as it needs for
// inclusion.
template <bool Registers, class Descend>
Answer QORPolyInterfBVHDescent::Split(const Node& first, bool firstStays, const Node& second,
                                      bool secondStays, const Descend& descend) {
  int side = firstStays ? 1 : 0;
  // With a free choice and no fitted boxes the larger node is split: volumes of 8 and 27 split the
  // second, and so do equal ones.
  if (!firstStays && !secondStays)
    side = (_fitted ? _fitted->SplitsFirst(first, second) : GetVolume(first) > GetVolume(second)) ? 0 : 1;
  for (const Node& child : (side == 0 ? first : second).GetChildren()) {
    const Node &a = side == 0 ? child : first, &b = side == 0 ? second : child;
    if constexpr (Registers) _builder->RegisterNode(child, side);
    if (!ContinueDescent(a, b)) continue;
    if constexpr (Registers) _builder->RegisterOverlappingNode(child, side);
    // Any answer but Continue ends the loops above as well, up to the function that knows what to
    // do with it.
    if (const Answer answer = descend(a, b); answer != Answer::Continue) return answer;
  }
  return Answer::Continue;
}

Answer QORPolyInterfBVHDescent::DescentToPolyBody(const Node& first, const Node& second) {
  const bool isBody[2] = {IsPolyBodyNode(first), IsPolyBodyNode(second)};
  if (isBody[0] && isBody[1]) {
    _bodies[0] = _trees[0]->GetCorrespondingPolyBody(first);
    _bodies[1] = _trees[1]->GetCorrespondingPolyBody(second);
    return GetPBPBInterferences();
  }
  // A leaf reached without passing a body node has no children to split, so such a tree cannot be
  // handled.
  if ((!isBody[0] && first.IsLeaf()) || (!isBody[1] && second.IsLeaf())) {
    _failure = E_FAIL;
    return Answer::Stop;
  }
  // Nodes are registered only down to the bodies; the descents below use Split<false>.
  return Split<true>(first, isBody[0], second, isBody[1],
                     [this](const Node& a, const Node& b) { return DescentToPolyBody(a, b); });
}

Answer QORPolyInterfBVHDescent::GetPBPBInterferences() {
  QOR_ASSERT(_bodies[0] && _bodies[1]);
  const Answer answer = _builder->ProcessDecoratedPolyBodies(*_bodies[0], *_bodies[1]);
  // SkipTriangles still closes the pair with EndProcessPolyBodies, whereas other answers than
  // Enter go back without it.
  if (answer == Answer::SkipTriangles) return _builder->EndProcessPolyBodies();
  if (answer != Answer::Enter) return answer;

  if (_builder->NeedsPermanentAccurateNormals())
    for (QORPolyInterfDecoratedPolyBody* const body : _bodies) body->ComputePermanentAccurateNormals();
  _defersPairs = _builder->ComputeAccurateNormals();
  // The lists hold plain pointers to triangles and surfaces of the current bodies, so nothing may
  // be left from the last pair.
  _deferred.clear();
  _deferredCanonics.clear();
  for (Poly::HubLeaves& hubs : _hubs) hubs = {};
  const Node &first = _bodies[0]->GetCorrespondingNode(), &second = _bodies[1]->GetCorrespondingNode();
  _fitted = Poly::Clashes::FitBodies({first, _trees[0]->GetCurrentPosition()},
                                     {second, _trees[1]->GetCurrentPosition()});
  Answer state = _builder->ProcessBaseSurfacesPair() ? DescentToSurface(first, second)
                                                     : DescentDirectlyToSurface(first, second);
  _fitted.reset();
  if (state != Answer::Stop && !(_deferred.empty() && _deferredCanonics.empty()))
    state = ComputeAccurateNormalsInterferences();
  // Only Stop is passed up. Another answer, such as Settled, ends the triangles of this pair
  // alone, and EndProcessPolyBodies decides how to go on.
  return state == Answer::Stop ? state : _builder->EndProcessPolyBodies();
}

Answer QORPolyInterfBVHDescent::DescentToSurface(const Node& first, const Node& second) {
  const QORPolyFace* const faces[2] = {GetOwnerFace(first), GetOwnerFace(second)};
  if (faces[0] && faces[1]) {
    // A refusal concerns this pair of faces alone, so the descent goes on with the next ones.
    const bool enters = _builder->ProcessBaseSurfaces(*faces[0], *faces[1]) == Answer::Enter;
    return enters ? DescentDirectlyToSurface(first, second) : Answer::Continue;
  }
  // A leaf without a face belongs to an edge or a vertex.
  if ((!faces[0] && first.IsLeaf()) || (!faces[1] && second.IsLeaf())) return Answer::Continue;
  return Split<false>(first, faces[0], second, faces[1],
                      [this](const Node& a, const Node& b) { return DescentToSurface(a, b); });
}

Answer QORPolyInterfBVHDescent::DescentDirectlyToSurface(const Node& first, const Node& second) {
  if (!first.IsLeaf() || !second.IsLeaf())
    return Split<false>(first, first.IsLeaf(), second, second.IsLeaf(),
                        [this](const Node& a, const Node& b) { return DescentDirectlyToSurface(a, b); });
  if (_fitted) {
    // Uses the hubs noted by earlier pairs; ClashCandidates may ask again when it has looked at
    // these two leaves.
    if (_hubs[0].MeetOnlyAtHub(first, _hubs[1], second, _triangleTolerance)) return Answer::Continue;
    // _near stays filled for ClashCandidates, which reads it for this same pair of leaves.
    _fitted->FindCandidates(first, second, _triangleTolerance, _near);
    if (_near.empty()) return Answer::Continue;
  }
  const bool clusters = _defersPairs && _builder->ComputeInterfNormals();
  Surface* const a = _bodies[0]->GetCorrespondingSurface(first, false, clusters);
  Surface* const b = _bodies[1]->GetCorrespondingSurface(second, false, clusters);
  if (!a || !b) return Answer::Continue;
  return ComputeSurfaceSurfaceInterferences(*a, *b);
}

Answer QORPolyInterfBVHDescent::ComputeSurfaceSurfaceInterferences(Surface& first, Surface& second) {
  // Deferred surfaces are announced to the builder by Replay, so here their triangles are only
  // collected.
  if (_defersPairs) return ClashSurfaces(first, second);
  if (const Answer answer = _builder->ProcessSurfaces(first, second); answer != Answer::Enter) return answer;
  // Settled ends the surfaces early but still needs EndProcessSurfaces; Stop does not.
  return ClashSurfaces(first, second) == Answer::Stop ? Answer::Stop : _builder->EndProcessSurfaces();
}

Answer QORPolyInterfBVHDescent::ClashSurfaces(Surface& first, Surface& second) {
  Mesh *const a = first.CastAsDecoMesh(), *const b = second.CastAsDecoMesh();
  if (a && b) return ClashMeshMesh(*a, *b);
  if (a) return ClashMeshCanonic(*a, *second.CastAsDecoCanonic(), false);
  if (b) return ClashMeshCanonic(*b, *first.CastAsDecoCanonic(), true);
  QOR_ASSERT(first.CastAsDecoCanonic() && second.CastAsDecoCanonic());  // there is no third kind
  // Two canonics go to the builder at once even when pairs are deferred, as there is no triangle
  // whose normals would have to wait.
  return _builder->ProcessCanonicCanonic(*first.CastAsDecoCanonic(), *second.CastAsDecoCanonic());
}

Answer QORPolyInterfBVHDescent::ClashMeshCanonic(Mesh& mesh, Canonic& canonic, bool isCanonicFirst) {
  const QORPolyBoxf& around = canonic.GetBoundingBoxf();
  if (around.IsEmpty()) return Answer::Continue;
  for (Triangle& triangle : mesh.GetTriangles()) {
    if (!triangle.box.IsIntersecting(around)) continue;
    const CanonicPair pair{&triangle, &canonic, isCanonicFirst};
    if (_defersPairs)
      _deferredCanonics.push_back(pair);
    else if (const Answer answer = Process(pair); answer != Answer::Continue)
      return answer;
  }
  return Answer::Continue;
}

Answer QORPolyInterfBVHDescent::Process(const TrianglePair& pair) {
  return _builder->ProcessTriangles(*pair[0], *pair[1]);
}

Answer QORPolyInterfBVHDescent::Process(const CanonicPair& pair) {
  return pair.isCanonicFirst ? _builder->ProcessCanonicMesh(*pair.canonic, *pair.triangle)
                             : _builder->ProcessMeshCanonic(*pair.triangle, *pair.canonic);
}

Answer QORPolyInterfBVHDescent::Offer(Triangle& first, Triangle& second) {
  if (!_defersPairs) return _builder->ProcessTriangles(first, second);
  // The triangles are kept by address and have to stay in place until the replay.
  _deferred.push_back({&first, &second});
  return Answer::Continue;
}

void QORPolyInterfBVHDescent::LookForHub(int side, Mesh& mesh) {
  if (_hubs[side].Contains(mesh.GetNode())) return;
  std::vector<Poly::HubView::Triangle> triangles;
  for (const Triangle& triangle : mesh.GetTriangles()) triangles.push_back(mesh.GetCorners(triangle));
  _hubs[side].Add(mesh.GetNode(), triangles);
}

Answer QORPolyInterfBVHDescent::ClashCandidates(Mesh& first, Mesh& second) {
  // Hubs are looked for only where each triangle of one leaf is near each of the other, as when 4
  // and 6 triangles give 24 candidates.
  if (static_cast<int>(_near.size()) == first.GetNbTriangles() * second.GetNbTriangles()) {
    LookForHub(0, first);
    LookForHub(1, second);
    if (_hubs[0].MeetOnlyAtHub(first.GetNode(), _hubs[1], second.GetNode(), _triangleTolerance))
      return Answer::Continue;
  }
  for (const Poly::Clashes::PolyFittedPair::Candidate& near : _near) {
    QOR_ASSERT(near.first < first.GetNbTriangles() && near.second < second.GetNbTriangles());
    Triangle &a = first.GetCorrespondingTriangle(near.first),
             &b = second.GetCorrespondingTriangle(near.second);
    if (!QORMathBox(a.box).IsIntersecting(QORMathBox(b.box), _triangleTolerance)) continue;
    if (const Answer answer = Offer(a, b); answer != Answer::Continue) return answer;
  }
  return Answer::Continue;
}

Answer QORPolyInterfBVHDescent::ClashMeshMesh(Mesh& first, Mesh& second) {
  if (_fitted) return ClashCandidates(first, second);
  const bool isFirstSmaller = first.GetNbTriangles() < second.GetNbTriangles();
  Mesh &smaller = isFirstSmaller ? first : second, &larger = isFirstSmaller ? second : first;

  // Sorting out in two steps spares the test of each with each. With 100 triangles against 1000,
  // of which 5 and 20 are left, it takes 100 + 1000 + 20 * 5 = 1200 box tests instead of 100000.
  const QORPolyBoxf aroundLarger = Inflated(larger.GetBoundingBoxf(), _triangleTolerance);
  QORPolyBoxf aroundCandidates;
  _candidates.clear();
  for (Triangle& triangle : smaller.GetTriangles()) {
    if (!triangle.box.IsIntersecting(aroundLarger)) continue;
    _candidates.push_back(&triangle);
    aroundCandidates.AddInside(triangle.box);
  }
  if (_candidates.empty()) return Answer::Continue;
  // Inflated once at the end; in the loop the margin would grow with each triangle.
  aroundCandidates.Inflate(_triangleTolerance);

  for (Triangle& triangle : larger.GetTriangles()) {
    if (!triangle.box.IsIntersecting(aroundCandidates)) continue;
    const QORPolyBoxf around = Inflated(triangle.box, _triangleTolerance);
    for (Triangle* const candidate : _candidates) {
      if (!around.IsIntersecting(candidate->box)) continue;
      Triangle &a = isFirstSmaller ? *candidate : triangle, &b = isFirstSmaller ? triangle : *candidate;
      if (const Answer answer = Offer(a, b); answer != Answer::Continue) return answer;
    }
  }
  return Answer::Continue;
}

Answer QORPolyInterfBVHDescent::ComputeAccurateNormalsInterferences() {
  // The normals of both sides are finished before the first pair is replayed, because the builder
  // may read them for either triangle.
  ComputeVerticesNormals(0);
  ComputeVerticesNormals(1);
  const Answer answer = Replay(_deferred);
  return answer == Answer::Continue ? Replay(_deferredCanonics) : answer;
}

template <class Pair>
Answer QORPolyInterfBVHDescent::Replay(const std::vector<Pair>& pairs) {
  for (auto begin = pairs.begin(), end = begin; begin != pairs.end(); begin = end) {
    const Surfaces surfaces = GetSurfaces(*begin);
    // Neighbouring pairs with the same surfaces form a run. The surface pairs AB, AB, AC, AB give
    // three runs, so AB is opened and closed twice.
    end = std::find_if(begin, pairs.end(), [&](const Pair& pair) { return GetSurfaces(pair) != surfaces; });
    Answer answer = _builder->ProcessSurfaces(*surfaces.first, *surfaces.second);
    if (answer == Answer::Enter) {
      // Settled ends the run, but EndProcessSurfaces still follows; Stop leaves at once.
      for (auto pair = begin; pair != end && answer != Answer::Settled && answer != Answer::Stop; ++pair)
        answer = Process(*pair);
      if (answer != Answer::Stop) answer = _builder->EndProcessSurfaces();
    }
    if (answer != Answer::Continue) return answer;
  }
  return Answer::Continue;
}

void QORPolyInterfBVHDescent::ComputeVerticesNormals(int side) {
  // What a mesh without normals gives depends on the body alone. That is left to the first request, which for
  // most vertices of these pairs never comes.
  _bodies[side]->ComputePermanentAccurateNormals();
  // A set, because a triangle can occur in many pairs but shall give its corners once.
  Poly::Set<const Triangle*> triangles;
  for (const TrianglePair& pair : _deferred) triangles.Insert(pair[side]);
  // The triangle belongs to the second body if the canonic surface is first, and to the first body
  // otherwise.
  for (const CanonicPair& pair : _deferredCanonics)
    if (pair.isCanonicFirst == (side == 1)) triangles.Insert(pair.triangle);

  std::vector<QORPolyInterfDecoratedVertex*> vertices;
  const Mesh* last = nullptr;
  bool hasNormals = false;
  for (const Triangle* const triangle : triangles) {
    if (std::exchange(last, triangle->mesh) != triangle->mesh) hasNormals = last->HasNormalLayer();
    if (!hasNormals) continue;
    for (const int corner : triangle->vertices) vertices.push_back(&triangle->mesh->GetVertexData(corner));
  }
  // Brings vertices at one place together, across meshes too, so the loop below finds each group
  // in a single pass.
  std::stable_sort(vertices.begin(), vertices.end(), [](const auto* a, const auto* b) {
    return Poly::CompareLeftRight(a->position, b->position) < 0;
  });

  std::vector<const QORPolyInterfDecoratedVertex*> group;
  for (auto begin = vertices.begin(), end = begin; begin != vertices.end(); begin = end) {
    group.clear();
    // A vertex shared by several triangles is in the list several times, but goes into the group
    // once.
    for (; end != vertices.end() && (*end)->position == (*begin)->position; ++end)
      if (std::find(group.begin(), group.end(), *end) == group.end()) group.push_back(*end);
    QORMathVector normal;
    Mesh::ComputeInterferenceNormal(group, *_bodies[side], normal);
    // All vertices at one place get the same normal. Where three faces of a cube meet, each may
    // have a vertex of its own; with different normals these would part when the triangles are
    // moved.
    for (auto vertex = begin; vertex != end; ++vertex) (*vertex)->accurateNormal = normal;
  }
}
