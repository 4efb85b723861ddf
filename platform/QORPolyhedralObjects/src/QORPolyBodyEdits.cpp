/*
 * Edits a body in place while its meshes, curves and cells stay tied to each other. Edges with
 * lines on meshes and wires with one free line take different paths, because a mesh vertex is
 * shared with the faces around it. Bad arguments give E_INVALIDARG, and a shape that does not
 * allow the edit gives E_FAIL. Larger edits are put together from smaller ones, and cells are
 * deleted only after what depends on them was read or moved.
 */
#include "QORPolyBodyEdits.h"

#include <algorithm>

#include "BodySurgery.h"
#include "PolyDisjointSets.h"
#include "QORPolyBodyObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolyLine.h"
#include "QORPolyMeshCopier.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyPoint.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"
#include "SharedMerge.h"
#include "SharedPoint.h"

using namespace Poly::Bodies;

namespace {

/// The edges that have these two faces on their sides and no other.
std::vector<QORPolyEdge*> GetEdgesBetween(const QORPolyFace& a, const QORPolyFace& b) {
  std::vector<QORPolyEdge*> between;
  // Both curves must be lines on a mesh, because MergeFaces reads the surface vertices from them.
  for (QORPolyEdge* const edge : b.GetEdges())
    if (Poly::GetAdjacentFace(edge, &b) == &a && QORPolySurfaceVertexLine::Cast(Poly::GetCurve(edge, &a)) &&
        QORPolySurfaceVertexLine::Cast(Poly::GetCurve(edge, &b)))
      between.push_back(edge);
  return between;
}

// The orientation must match too: faces that bound the same volume with opposite orientations
// cannot become one.
bool BoundSameVolumes(const QORPolyFace& a, const QORPolyFace& b) {
  const auto ofA = a.GetVolumeUses(), ofB = b.GetVolumeUses();
  return ofA.size() == ofB.size() && std::all_of(ofA.begin(), ofA.end(), [&](const auto& use) {
           return std::any_of(ofB.begin(), ofB.end(), [&](const auto& other) {
             return other.volume == use.volume && other.orientation == use.orientation;
           });
         });
}

/// Makes one vertex of each subset, and tells for each vertex which one that is.
QORRawCollint MergeSubsets(QORIPolyMesh& mesh, Poly::DisjointSets& subsets) {
  QORRawCollint map;
  // Place 0 stands for no vertex and is passed over.
  for (int vertex = 1; vertex < subsets.Size(); ++vertex) {
    map.Append(subsets.Find(vertex));
    // A vertex that leads to itself stays. If 2 and 5 are together under 2, the entry of 5 becomes
    // 2, and vertex 5 is merged into 2 and removed.
    if (map[vertex] == vertex) continue;
    mesh.MergeVertices(map[vertex], vertex);
    mesh.RemoveVertex(vertex);
  }
  return map;
}

/// The curve whose numbers are those of the edge: a line if it has one. Null for an edge without curves.
QORIPolyCurve* GetNumberingCurve(const QORPolyEdge& edge) {
  for (const QORPolyEdge::Use& use : edge.GetUses())
    if (QORPolySurfaceVertexLine::Cast(use.curve.get())) return use.curve.get();
  return Poly::GetCurve(&edge);
}

bool HasPoint(QORPolyCell& cell, int number) {
  if (const QORPolyFace* const face = cell.CastToFace())
    return face->GetMesh() && face->GetMesh()->IsVertex(number);
  // A body vertex has its point whatever the number is, and a volume has none.
  if (!cell.CastToEdge()) return cell.CastToVertex() != nullptr;
  const QORIPolyCurve* const curve = GetNumberingCurve(*cell.CastToEdge());
  QORMathPoint position;
  // Getting a position is the test of whether the curve has that number.
  return curve && SUCCEEDED(curve->GetVertexPosition(number, position));
}

HRESULT MergeWireVertices(QORPolyBody& body, QORPolyEdge* edge, int kept, int removed) {
  QORIPolyCurve& curve = *Poly::GetCurve(edge);
  if (edge->GetUses().size() != 1 || !dynamic_cast<QORPolyLine*>(&curve)) return E_FAIL;
  QORMathPoint position;
  curve.GetVertexPosition(kept, position);
  // Both answers are needed after the merge, which changes the curve, so they are taken before it.
  // A line with only two vertices has just this one bar and cannot outlast the merge.
  const bool isLastBar = curve.GetNextVertex(curve.GetFirstVertex()) == curve.GetLastVertex();
  const bool keepsStart = kept == curve.GetFirstVertex();
  // The body vertex at an end, if there is one, goes along.
  if (const HRESULT result = SharedPoint(*edge, removed).MoveTo(position); FAILED(result)) return result;
  curve.MergeVertices(kept, removed);
  if (!isLastBar) return S_OK;

  // Read before the edge is deleted, since it cannot be asked afterwards.
  QORPolyVertex *const start = edge->GetStartVertex(), *const end = edge->GetEndVertex();
  body.DeleteEdge(edge);
  // A missing end, or one vertex at both ends, leaves nothing to merge. Otherwise two body
  // vertices now lie at one point, and the one at the kept end stays.
  if (!start || !end || start == end) return S_OK;
  return keepsStart ? Poly::Merge(body, start, end) : Poly::Merge(body, end, start);
}

/// Whether the edge has only lines that all have the vertex, or one free line.
bool CanBeCut(const QORPolyEdge& edge, int row) {
  if (edge.GetUses().size() == 1 && dynamic_cast<QORPolyLine*>(Poly::GetCurve(&edge))) return true;
  return std::ranges::all_of(edge.GetUses(), [row](const QORPolyEdge::Use& use) {
    const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
    // A zero means that this line has no mesh vertex at the row, so its face could not get a point
    // there.
    return line && line->GetSurfaceVertex(row);
  });
}

/// A body vertex at a vertex of the edge's curve, with a point on each of its faces.
QORPolyVertex* MakeVertexOn(QORPolyBody& body, const QORPolyEdge& edge, int row) {
  QORPolyVertex* vertex = nullptr;
  for (const QORPolyEdge::Use& use : edge.GetUses()) {
    const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
    if (!line || !use.face) continue;
    const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
        QORPolySurfaceVertex::New(line->GetSurface(), line->GetSurfaceVertex(row)));
    // The first face makes the body vertex, and each further face adds its own point to the same
    // one.
    if (vertex)
      body.FaceAddVertex(use.face, vertex, point.get());
    else
      vertex = body.MakeFaceVertex(use.face, point.get());
  }
  if (vertex) return vertex;
  // No line on a face was found, so the edge is a wire and the new vertex gets a free point.
  QORMathPoint position;
  Poly::GetCurve(&edge)->GetVertexPosition(row, position);
  return body.MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New(position)).get());
}

}  // namespace

HRESULT Poly::MovePoint(QORPolyCell* cell, int number, const QORMathPoint& position) {
  // A position with an infinite or undefined coordinate is refused before anything moves.
  if (!cell || !position.IsFinite() || !HasPoint(*cell, number)) return E_INVALIDARG;
  return SharedPoint(*cell, number).MoveTo(position);
}

HRESULT Poly::MergeCurveVertices(QORPolyBody& body, QORPolyEdge* edge, int curveVertex) {
  if (!edge || edge->GetBody() != &body || !HasPoint(*edge, curveVertex)) return E_INVALIDARG;
  QORIPolyCurve& curve = *GetNumberingCurve(*edge);
  const int next = curve.GetNextVertex(curveVertex);
  // The given vertex stays and takes in the next one, or the previous one at the end of the curve:
  // on an open curve 1, 2, 3, number 3 takes in 2.
  const int removed = next ? next : curve.GetPreviousVertex(curveVertex);
  if (!removed) return E_FAIL;
  return QORPolySurfaceVertexLine::Cast(&curve) ? SharedMerge::MergeCurveVertices(*edge, curveVertex, removed)
                                                : MergeWireVertices(body, edge, curveVertex, removed);
}

HRESULT Poly::SplitEdge(QORPolyBody& body, QORPolyEdge* edge, int curveVertex, QORPolyEdge*& first,
                        QORPolyEdge*& second) {
  first = second = nullptr;
  if (!edge || edge->GetBody() != &body || !HasPoint(*edge, curveVertex)) return E_INVALIDARG;
  const QORIPolyCurve& curve = *GetNumberingCurve(*edge);
  // At an end of the curve one of the two parts would have no bar.
  if (!curve.GetPreviousVertex(curveVertex) || !curve.GetNextVertex(curveVertex)) return E_INVALIDARG;
  // Checked before the middle vertex is made, so a refusal leaves no stray vertex in the body.
  if (curve.IsClosed() || !CanBeCut(*edge, curveVertex)) return E_FAIL;

  QORPolyVertex* const middle = MakeVertexOn(body, *edge, curveVertex);
  // The given edge lives on as the first part, so observers are told only of the second as new.
  first = edge;
  second = BodySurgery::CutEdge(*edge, curveVertex, *middle);
  BodySurgery::Tell(body, &QORPolyBodyObserver::ReactToMakeEdge, *second);
  return S_OK;
}

HRESULT Poly::Merge(QORPolyBody& body, QORPolyVertex* kept, QORPolyVertex* merged) {
  if (!kept || !merged || kept == merged || kept->GetBody() != &body || merged->GetBody() != &body)
    return E_INVALIDARG;
  // Comes before the deletion, or edges would be left at a vertex that is gone.
  BodySurgery::MoveIncidences(*kept, *merged);
  return body.DeleteVertex(merged);
}

HRESULT Poly::MergeFaces(QORPolyBody& body, QORPolyFace& face, QORPolyFace*& merged, bool mayLieApart) {
  if (!merged || merged == &face || face.GetBody() != &body || merged->GetBody() != &body)
    return E_INVALIDARG;
  const std::vector<QORPolyEdge*> between = GetEdgesBetween(face, *merged);
  // Without a common edge the result is a face in separate pieces, which the caller must allow.
  if (between.empty() && !mayLieApart) return E_FAIL;
  if (!BoundSameVolumes(face, *merged) || !face.GetMesh() || !merged->GetMesh()) return E_FAIL;
  // The lines must run against each other, as with 1 and -1, whose sum is 0. With the same sign on
  // both sides, the triangles of one face would be turned the wrong way in the joined mesh.
  for (QORPolyEdge* const edge : between)
    if (GetRelativeOrientation(*QORIPolySurfaceVertexLine::Cast(GetCurve(edge, &face))) +
            GetRelativeOrientation(*QORIPolySurfaceVertexLine::Cast(GetCurve(edge, merged))) !=
        0)
      return E_FAIL;

  // Along the edges between them both meshes have the same points already. Points of the first that lie at
  // one point of the second come together.
  const auto whole = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(face.GetMesh()));
  // One place more than the highest number, so that numbers from 1 can be used directly and 0
  // stays free for no vertex.
  Poly::DisjointSets together(whole->GetMaxVertexIndex() + 1);
  QORRawCollint map;
  map.Resize(merged->GetMesh()->GetMaxVertexIndex());
  Poly::Set<QORPolyVertex*> ends;
  for (const QORPolyEdge* const edge : between) {
    const auto* const to = QORIPolySurfaceVertexLine::Cast(GetCurve(edge, &face));
    const auto* const from = QORIPolySurfaceVertexLine::Cast(GetCurve(edge, merged));
    for (const int row : QORPolyCurveVertexIterator(*from)) {
      const int vertex = from->GetSurfaceVertex(row), own = to->GetSurfaceVertex(row);
      if (!vertex || !own) continue;
      // A vertex of the second mesh can be met more than once, for instance where two of the edges
      // meet. If it already leads to 7 and now to 9, then 7 and 9 become one.
      if (map[vertex]) together.Unite(map[vertex], own);
      map[vertex] = own;
    }
    for (QORPolyVertex* const end : {edge->GetStartVertex(), edge->GetEndVertex()})
      if (end) ends.Insert(end);
  }
  const QORRawCollint ownMap = MergeSubsets(*whole, together);
  // Some of the vertices entered above were just removed, so each entry is led on to the one that
  // stays: with 7 and 9 under 7, an entry of 9 becomes 7. Entries of 0 stay 0, since 0 is never
  // united with anything.
  for (int& vertex : map) vertex = together.Find(vertex);
  const HRESULT result = QORPolyMeshCopier::Copy(*merged->GetMesh(), nullptr, *whole, &map);
  // So far only the private copy of the mesh has changed, so the body is still as it was.
  if (FAILED(result)) return result;

  // The edges between go first, then the face gets the joined mesh. Only then can the cells of the
  // other face move onto it by the map, and the emptied face is deleted last.
  for (QORPolyEdge* edge : between) body.DeleteEdge(edge);
  body.ReplaceSurface(&face, whole.get(), &ownMap);
  body.MoveFaceCells(merged, &face, &map);
  // An end that other edges still use must stay.
  for (QORPolyVertex* vertex : ends)
    if (vertex->GetEdges().empty()) body.DeleteVertex(vertex);
  return body.DeleteFace(merged);
}
