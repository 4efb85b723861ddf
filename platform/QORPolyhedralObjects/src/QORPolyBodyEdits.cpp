#include "QORPolyBodyEdits.h"

#include <algorithm>

#include "QORPolyCellQueries.h"
#include "QORPolyIntegerSetPartition.h"
#include "QORPolyMeshCopier.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshQueries.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

/// The edges that have these two faces on their sides and no other.
std::vector<QORPolyEdge*> GetEdgesBetween(const QORPolyFace& a, const QORPolyFace& b) {
  std::vector<QORPolyEdge*> between;
  for (QORPolyEdge* const edge : b.GetEdges())
    if (Poly::GetAdjacentFace(edge, &b) == &a && QORPolySurfaceVertexLine::Cast(Poly::GetCurve(edge, &a)) &&
        QORPolySurfaceVertexLine::Cast(Poly::GetCurve(edge, &b)))
      between.push_back(edge);
  return between;
}

bool BoundSameVolumes(const QORPolyFace& a, const QORPolyFace& b) {
  const auto ofA = a.GetVolumeUses(), ofB = b.GetVolumeUses();
  return ofA.size() == ofB.size() && std::all_of(ofA.begin(), ofA.end(), [&](const auto& use) {
           return std::any_of(ofB.begin(), ofB.end(), [&](const auto& other) {
             return other.volume == use.volume && other.orientation == use.orientation;
           });
         });
}

/// Makes one vertex of each subset, and tells for each vertex which one that is.
QORRawCollint MergeSubsets(QORIPolyMesh& mesh, QORPolyIntegerSetPartition& subsets) {
  QORRawCollint map;
  for (int vertex = 1; vertex < subsets.Size(); ++vertex) {
    map.Append(subsets.Find(vertex));
    if (map[vertex] == vertex) continue;
    mesh.MergeVertices(map[vertex], vertex);
    mesh.RemoveVertex(vertex);
  }
  return map;
}

}  // namespace

HRESULT Poly::SubstituteWithEditableGeometry(QORPolyBody& body, QORPolyFace& face) {
  if (IsEditable(face.GetSurface())) return S_FALSE;
  const auto copy = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(face.GetMesh()));
  return copy ? body.ReplaceSurface(&face, copy.get()) : E_FAIL;
}

HRESULT Poly::MergeFaces(QORPolyBody& body, QORPolyFace& face, QORPolyFace*& merged) {
  if (!merged || merged == &face || face.GetBody() != &body || merged->GetBody() != &body)
    return E_INVALIDARG;
  const std::vector<QORPolyEdge*> between = GetEdgesBetween(face, *merged);
  if (between.empty() || !BoundSameVolumes(face, *merged) || !face.GetMesh() || !merged->GetMesh())
    return E_FAIL;
  for (QORPolyEdge* const edge : between)
    if (GetRelativeOrientation(*QORIPolySurfaceVertexLine::Cast(GetCurve(edge, &face))) +
            GetRelativeOrientation(*QORIPolySurfaceVertexLine::Cast(GetCurve(edge, merged))) !=
        0)
      return E_FAIL;

  // Along the edges between them both meshes have the same points already. Points of the first that lie at
  // one point of the second come together.
  const auto whole = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(face.GetMesh()));
  QORPolyIntegerSetPartition together(whole->GetMaxVertexIndex() + 1);
  QORRawCollint map;
  map.Resize(merged->GetMesh()->GetMaxVertexIndex());
  Poly::Set<QORPolyVertex*> ends;
  for (const QORPolyEdge* const edge : between) {
    const auto* const to = QORIPolySurfaceVertexLine::Cast(GetCurve(edge, &face));
    const auto* const from = QORIPolySurfaceVertexLine::Cast(GetCurve(edge, merged));
    for (const int row : QORPolyCurveVertexIterator(*from)) {
      const int vertex = from->GetSurfaceVertex(row), own = to->GetSurfaceVertex(row);
      if (!vertex || !own) continue;
      if (map[vertex]) together.Join(map[vertex], own);
      map[vertex] = own;
    }
    for (QORPolyVertex* const end : {edge->GetStartVertex(), edge->GetEndVertex()})
      if (end) ends.Insert(end);
  }
  const QORRawCollint ownMap = MergeSubsets(*whole, together);
  for (int& vertex : map) vertex = together.Find(vertex);
  const HRESULT result = QORPolyMeshCopier::Copy(*merged->GetMesh(), nullptr, *whole, &map);
  if (FAILED(result)) return result;

  for (QORPolyEdge* edge : between) body.DeleteEdge(edge);
  body.ReplaceSurface(&face, whole.get(), &ownMap);
  body.MoveFaceCells(merged, &face, &map);
  for (QORPolyVertex* vertex : ends)
    if (vertex->GetEdges().empty()) body.DeleteVertex(vertex);
  return body.DeleteFace(merged);
}
