/*
 * Remeshes a body, either as one mesh made of all its faces or face by face with its edges kept.
 * In the second way, trial decimations first settle which edge vertices may go, so that
 * neighbouring faces still match after each has been remeshed by itself. The faces are then
 * smoothed, joined into a new body and searched for places where it crosses itself. Where it does,
 * vertices of the input near there are locked and all starts again from fresh copies of the input.
 */
#include "QORPolyBodyRemeshOper.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>

#include "PolyRemeshingBorder.h"
#include "PolyRemeshingEdgeAgreement.h"
#include "PolyRemeshingSurface.h"
#include "QORMathConstants.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshDecimatorForRemeshingOper.h"
#include "QORPolyMeshRemeshOper.h"

using namespace Poly::Remeshing;

namespace {

using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;
using Polyline = MeshWithBoundaries::Polyline;

MeshPtr CopyOf(const QORIPolyMesh& mesh) { return MeshPtr::Attach(QORPolyMeshImpl::New(&mesh)); }

/// Whether the polyline runs against the triangle beside it.
bool CheckInvertion(const Polyline& polyline, const QORIPolyMesh& mesh) {
  int triangle = 0, none = 0;
  // Too short a polyline, or one whose first bar has no triangle, counts as not inverted.
  if (polyline.size() < 2 || FAILED(mesh.GetTriangleNeighborsOfBar(polyline[0], polyline[1], triangle, none)))
    return false;
  const Triple v = VerticesOf(mesh, triangle);
  // In triangle (4, 7, 9) the corner after 7 is 9, so a polyline that starts 7, 4 is inverted and
  // one that starts 4, 7 is not. The remainder leads from the last corner, 9, back to 4.
  return v[(std::ranges::find(v, polyline[0]) - v.begin() + 1) % 3] != polyline[1];
}

/// Replaces the polylines of a face, which are those of the input, by the stretches of its new border.
/// Returns false when one cannot be found.
bool GetVertexLinesFromBoundary(MeshWithBoundaries& face, const QORIPolyMesh& input) {
  const Border border(*face.mesh);
  // The remeshed face began as a copy of the input, so numbers above the highest of the input
  // belong to vertices that were added.
  const auto isNew = [&](int vertex) { return vertex > input.GetMaxVertexIndex(); };
  for (Polyline& polyline : face.polylines) {
    const bool isInverted = CheckInvertion(polyline, input);
    if (isInverted) std::reverse(polyline.begin(), polyline.end());
    // What is left are the input vertices that survived, and the first of them must exist. From 1,
    // 2, 3, 4 without 2, with 11 added between 1 and 3 and 12 between 3 and 4, comes 1, 11, 3, 12,
    // 4.
    std::erase_if(polyline, [&](int vertex) { return !face.mesh->IsVertex(vertex); });
    Polyline found{polyline.front()};
    for (std::size_t k = 1; k < polyline.size(); ++k) {
      const std::vector<int> stretch = border.FindStretch(polyline[k - 1], polyline[k], isNew);
      if (stretch.empty()) return false;
      // The first vertex of a stretch is skipped, as it already ends the stretch before.
      found.insert(found.end(), stretch.begin() + 1, stretch.end());
    }
    // Back to the direction of the input, in which the polylines of the other faces at this edge
    // are compared with this one.
    if (isInverted) std::reverse(found.begin(), found.end());
    polyline = std::move(found);
  }
  return true;
}

/// Moves a vertex, unless that would fold one of its triangles over.
bool MoveUnlessFolded(QORIPolyMesh& mesh, int vertex, const QORMathPoint& to) {
  const QORMathPoint from = PositionOf(mesh, vertex);
  QORRawCollint triangles;
  mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
  std::vector<QORMathVector> normals;
  // The normals are taken before the move, as the test below compares each triangle with itself.
  // Triangles count from 1 there, normals from 0.
  for (const int triangle : triangles) normals.push_back(NormalOf(CornersOf(mesh, triangle)));
  mesh.SetVertexPosition(vertex, to);
  for (int k = 1; k <= triangles.Size(); ++k)
    if (TurnsFrom(NormalOf(CornersOf(mesh, triangles[k])), normals[k - 1], std::cos(QORPIBY4))) {
      mesh.SetVertexPosition(vertex, from);
      return false;
    }
  return true;
}

/// Slides each inner point of an edge along its longer bar, by half the difference of its two bars, in all
/// faces. A point stays where the edge would lose a corner or a triangle would fold over.
void EvenOutEdge(LooseFaces::Faces& faces, const std::vector<LooseFaces::Use>& uses) {
  constexpr int NbPasses = 5;
  // Point k has its own vertex number in each face, but the same place in all polylines of the
  // edge.
  const auto vertexIn = [&](const LooseFaces::Use& use, std::size_t k) {
    return faces[use.face].polylines[use.item][k];
  };
  std::vector<QORMathPoint> points;
  for (const int vertex : faces[uses[0].face].polylines[uses[0].item])
    points.push_back(PositionOf(*faces[uses[0].face].mesh, vertex));
  const auto move = [&](std::size_t k, const QORMathPoint& to) {
    for (std::size_t done = 0; done < uses.size(); ++done) {
      // All faces move the point or none does. If the third use refuses, it has put its own vertex
      // back, and the loop below returns the second and the first to points[k], which still holds
      // the old place.
      if (MoveUnlessFolded(*faces[uses[done].face].mesh, vertexIn(uses[done], k), to)) continue;
      while (done-- > 0) faces[uses[done].face].mesh->SetVertexPosition(vertexIn(uses[done], k), points[k]);
      return;
    }
    points[k] = to;
  };
  for (int pass = 0; pass < NbPasses; ++pass)
    for (std::size_t k = 1; k + 1 < points.size(); ++k) {
      const QORMathPoint &before = points[k - 1], &after = points[k + 1];
      const QORMathVector back = before - points[k], ahead = after - points[k];
      // With 6 ahead and 2 behind the excess is 2, so the point goes 2 forward, and on a straight
      // edge both bars become 4. A negative excess moves it back.
      const double excess = (ahead.Norm() - back.Norm()) / 2;
      const QORMathPoint to =
          points[k] + (excess > 0 ? ahead.Normalized() * excess : back.Normalized() * -excess);
      // The point slides along one bar, so only the bar on the other side leaves the old line. The
      // distance from the old point to that new bar is how much of the corner is cut off.
      const QORMathPoint foot = FootOnLine(points[k], excess > 0 ? before : after, to);
      if (foot.DistanceTo(points[k]) <= LargestCut * (ahead.Norm() + back.Norm()) / 2) move(k, to);
    }
}

/// The points of the curves along which a body crosses itself.
std::vector<QORMathPoint> FindCrossings(QORPolyBody& body) {
  QORPolyBodySelfIntersector check(body);
  check.ComputeCurves();
  unsigned char intersects = 0;
  std::vector<QORMathPoint> points;
  // A check that fails is treated like a body without crossings, so callers see an empty list in
  // both cases.
  if (FAILED(check.Check(intersects)) || !intersects) return points;
  const std::unique_ptr<QORIPolyCurveIterator> curves = check.GetCurves();
  for (curves->Begin(); !curves->End(); ++*curves)
    for (const int vertex : QORPolyCurveVertexIterator(*curves->Get()))
      curves->Get()->GetVertexPosition(vertex, points.emplace_back());
  return points;
}

/// Where remeshed faces cross each other, their triangles are too large: the vertices of the input that are
/// nearest to there have to stay. Returns false if all stay already.
bool LockNearCrossings(const std::vector<QORMathPoint>& crossings, const LooseFaces::Faces& faces,
                       std::size_t nbVertices, EdgeAgreement& agreement) {
  bool hasLocked = false;
  for (int face = 0; face < std::ssize(faces); ++face) {
    const QORIPolyMesh& mesh = *faces[face].mesh;
    const Surface surface(mesh);
    for (const QORMathPoint& crossing : crossings) {
      const std::optional<Surface::Foot> foot = surface.FindFoot(crossing);
      if (!foot) continue;
      const Corners corners = CornersOf(mesh, foot->vertices);
      // The foot is the nearest place on this face. A crossing farther from it than a small part
      // of a triangle side belongs to other faces and locks nothing here.
      const bool isOnFace = Combine(corners, foot->weights).DistanceTo(crossing) <=
                            LargestCut * corners[0].DistanceTo(corners[1]);
      if (isOnFace) hasLocked |= agreement.LockNearest(face, crossing, nbVertices);
    }
  }
  return hasLocked;
}

}  // namespace

HRESULT QORPolyBodyRemeshOper::Run() {
  // Old results go first, so that a run refused by the checks below does not leave them to be
  // taken for new.
  ForgetResult();
  _mesh = nullptr;
  if (!_body) return E_FAIL;
  if (_level > MaxLevel) return E_INVALIDARG;
  const HRESULT result = _keepsEdges ? RunKeepEdgeMode() : RunPolyMeshMode();
  // S_FALSE from either mode counts as a failure for the caller.
  return result == S_FALSE ? E_FAIL : result;
}

QORPolyMeshRemeshOper QORPolyBodyRemeshOper::MakeOperator(QORIPolyMesh* mesh, QORIPolyMesh* reference) const {
  QORPolyMeshRemeshOper oper(mesh);
  oper.referenceMesh = reference;
  oper.ActivateLaplacianSmoothing(_smooths);  // first, as it resets the thresholds
  PassSharpnessTo(oper);
  oper.ActivateGetTheReferenceMesh(_getsReference);
  oper.ActivateTheFlip(_flips);
  oper.SetOnlyDecimate(_onlyDecimates);
  oper.SetLevelOfSubdivision(_level);
  return oper;
}

HRESULT QORPolyBodyRemeshOper::RunPolyMeshMode() {
  const MeshPtr mesh = MeshPtr::Attach(QORPolyMeshImpl::New());
  HRESULT result = QORPolyBodyToPolyMeshConverter().Run(*_body, *mesh);
  if (FAILED(result)) return result;
  // Copied before the mesh changes, as the operators need the original shape to refer to.
  const MeshPtr reference = CopyOf(*mesh);
  if (_onlyDecimates) {
    QORPolyMeshDecimatorForRemeshingOper decimator(mesh.get(), reference.get());
    PassSharpnessTo(decimator);
    decimator.ActivateGetTheReferenceMesh(_getsReference);
    decimator.SetLevelOfSubdivisibility(_level);
    result = decimator.Run();
  } else {
    result = MakeOperator(mesh.get(), reference.get()).Run();
    RenewNormals(*mesh);
  }
  // Any other answer, S_FALSE included, leaves no mesh behind.
  if (result == S_OK) _mesh = mesh;
  return result;
}

HRESULT QORPolyBodyRemeshOper::RunKeepEdgeMode() {
  LooseFaces loose;
  LooseFaces::Faces inputs;
  if (!loose.Read(*_body, inputs) ||
      !std::ranges::all_of(inputs, &MeshWithBoundaries::HasPolylinesOnItsBorder))
    return E_FAIL;

  const auto remesh = [&](QORIPolyMesh& mesh, EdgeAgreement::Constraints& constraints, bool isTrial) {
    const MeshPtr reference = CopyOf(mesh);
    QORPolyMeshRemeshOper oper = MakeOperator(&mesh, reference.get());
    oper.SetBoundaryConstraints(constraints.vertices, constraints.statuses);
    oper.ActivateTheFlip(_flips && constraints.allowsFlips);
    if (isTrial) {  // only the triangles of the base mesh count, not where its vertices lie
      oper.ActivateLaplacianSmoothing(false);
      oper.ActivateGetTheReferenceMesh(false);
      oper.SetOnlyDecimate(true);
      oper.SetLevelOfSubdivision(_level);
    }
    return oper.Run();
  };
  const auto decimate = [&](int, QORIPolyMesh& copy, EdgeAgreement::Constraints& constraints) {
    return remesh(copy, constraints, /*isTrial=*/true);
  };

  EdgeAgreement agreement(loose, inputs, /*locksFreeBorders=*/false);
  const auto remeshFaces = [&](LooseFaces::Faces& faces) {
    do {
      if (const HRESULT result = agreement.Run(decimate); result != S_OK) return result;
      faces.clear();
      for (const MeshWithBoundaries& input : inputs) {
        // The number of faces made so far is the index of the next one, so this must stay before
        // emplace_back.
        EdgeAgreement::Constraints constraints = agreement.GetConstraints(static_cast<int>(faces.size()));
        MeshWithBoundaries& face = faces.emplace_back(input.Copy());
        if (const HRESULT result = remesh(*face.mesh, constraints, /*isTrial=*/false); result != S_OK)
          return result;
        // Remeshing leaves the polylines with vertices that are gone and without those that are
        // new. They must be renewed before they can be compared between faces.
        if (!GetVertexLinesFromBoundary(face, *input.mesh)) return E_FAIL;
      }
      if (!loose.DoPolylinesMatch(faces)) return E_FAIL;
    } while (agreement.StopFlipsAtDoubleBars(faces));
    return S_OK;
  };

  // Made once for all rounds, as the inputs do not change. Smoothed faces are put back on these,
  // so the smoothing does not wear down the shape.
  std::deque<Surface> surfaces;
  for (const MeshWithBoundaries& input : inputs) surfaces.emplace_back(*input.mesh);
  const QORPolyMeshRemeshOper smoother = MakeOperator(nullptr, nullptr);
  const auto smoothAlongEdges = [&](LooseFaces::Faces& faces) {
    // All edges come before the inner vertices, which then settle around the final places of the
    // border.
    for (const std::vector<LooseFaces::Use>& uses : loose.GetEdges()) EvenOutEdge(faces, uses);
    // The vertices of edges lie on the border, where neither step moves any.
    for (std::size_t face = 0; face < faces.size(); ++face) {
      smoother.SmoothTheMesh(faces[face].mesh.get(), {});
      surfaces[face].Project(*faces[face].mesh);
    }
  };

  const auto isInputClean = [&] {
    // Build gets copies, so the inputs stay untouched for further rounds.
    LooseFaces::Faces copies;
    for (const MeshWithBoundaries& input : inputs) copies.push_back(input.Copy());
    const zul::SharedPtr<QORPolyBody> body = loose.Build(copies);
    return body && FindCrossings(*body).empty();
  };
  // Each round locks twice as many vertices, so the rounds end soon.
  for (std::size_t nbLocked = 1;; nbLocked *= 2) {
    LooseFaces::Faces faces;
    if (const HRESULT result = remeshFaces(faces); result != S_OK) return result;
    smoothAlongEdges(faces);
    for (MeshWithBoundaries& face : faces) RenewNormals(*face.mesh);
    // Each round builds another body, so entries about the faces of the last one have to go.
    _origins = QORMapOfPtrToPtr();
    _result = loose.Build(faces, &_origins);
    if (!_result) return E_FAIL;
    const std::vector<QORMathPoint> crossings = FindCrossings(*_result);
    // If the input crosses itself as well, locking its vertices is no cure and the result stands.
    // The order of the tests makes this costly check run in the first round only, and only when
    // there are crossings.
    if (crossings.empty() || (nbLocked == 1 && !isInputClean())) return S_OK;
    // With nothing left to lock, another round would give the same body. S_OK therefore does not
    // promise a body without crossings.
    if (!LockNearCrossings(crossings, faces, nbLocked, agreement)) return S_OK;
  }
}

void QORPolyBodyRemeshOper::GetBodyResult(QORPolyBody* body) const {
  if (!body) return;
  if (_mesh) body->MakeFace(_mesh.get());
  if (!_result) return;
  // Copies: on a mesh that two bodies share, an edit through one would change the other.
  const std::vector<QORPolyFace*> faces(_result->GetFaces().begin(), _result->GetFaces().end());
  for (const QORPolyFace* const face : faces) body->MakeFace(CopyOf(*face->GetMesh()).get());
}
