// A merge is one edit of the mesh or curve. The listeners of the cells remove the records around the
// vanishing vertex and write the markers; the journal then rebuilds their contacts on what remains.

#include <algorithm>
#include <map>
#include <vector>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayEditJournal.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayTipBarMap.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayOperandEditor.h"

using namespace PolyOverlay;

namespace {

/// The two vertices of a merge as one face has them. The face itself merges with no other.
struct VertexMergeInFace {
  QORPolyOverlayFace* face;
  int kept, removed;
  QORRawCollint neighbors;  ///< of the removed vertex, before the merge
};

/// The vertices of a merge, numbered in the cell of the tip that goes.
struct Merge {
  QORPolyOverlayCell* cell = nullptr;
  int kept = 0, removed = 0;
};

/// Runs an edit and brings back the contacts that it takes away.
template <class Edit>
HRESULT RunInJournal(QORPolyBodyOverlay& overlay, Edit edit) {
  EditJournal journal(overlay);
  journal.Attach();
  const HRESULT result = edit(journal);
  return FAILED(result) ? result : journal.Replay();
}

HRESULT MergeImplicitTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* removed) {
  QORPolyBodyOverlay& overlay = *removed->GetOverlay();
  return RunInJournal(overlay, [&](EditJournal& journal) {
    // The bars go first, so that the replay knows the heir of the tip when it comes to them.
    std::vector<QORPolyOverlayBar*> bars;
    if (const TipBarMap* const map = overlay.GetTipBarMap())
      bars.assign(map->GetBars(removed).begin(), map->GetBars(removed).end());
    HRESULT result = S_OK;
    for (QORPolyOverlayBar* const bar : bars) result = FirstFailure(result, overlay.RemoveBar(bar));
    result = FirstFailure(result, overlay.RemoveTip(removed));
    journal.RecordTip(kept);
    return result;
  });
}

/// Removes a triangle that lies on another with the same corners, which takes over its data and contacts.
HRESULT FoldTriangle(QORPolyOverlayFace& face, int kept, int folded, EditJournal& journal) {
  int corners[3], foldedCorners[3];
  face.mesh->GetTriangle(kept, corners);
  face.mesh->GetTriangle(folded, foldedCorners);
  const int first = static_cast<int>(std::find(foldedCorners, foldedCorners + 3, corners[0]) - foldedCorners);
  const bool reversed = foldedCorners[(first + 1) % 3] != corners[1];
  const bool hasRecord = face.GetTriangle(folded) != nullptr;
  HRESULT result = MergeTriangleData(&face, kept, folded, reversed ? -1 : 1);
  if (SUCCEEDED(result)) result = face.mesh->RemoveTriangle(folded);
  if (SUCCEEDED(result) && hasRecord)
    journal.RecordTriangleKey(&face, kept, reversed ? (first + 2) % 3 : first, reversed);
  return result;
}

/// Leaves one triangle of those around a vertex that a merge has given the same corners.
HRESULT SettleMergedTriangles(QORPolyOverlayFace& face, int vertex, EditJournal& journal) {
  QORRawCollint triangles;
  face.mesh->GetTriangleNeighborsOfVertex(vertex, triangles);
  std::map<std::pair<int, int>, int> firstWithCorners;
  for (const int triangle : triangles) {
    int corners[3];
    face.mesh->GetTriangle(triangle, corners);
    RotateTriangleToVertex(vertex, corners);
    const auto [entry, isFirst] = firstWithCorners.emplace(std::minmax(corners[1], corners[2]), triangle);
    if (isFirst) continue;
    if (const HRESULT result = FoldTriangle(face, entry->second, triangle, journal); FAILED(result))
      return result;
    face.GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToCellChange, &face, vertex);
  }
  return S_OK;
}

/// Removes the vertices inside the face that the merge has left without a triangle.
HRESULT RemoveBareVertices(const VertexMergeInFace& merge) {
  QORPolyMeshImpl& mesh = *merge.face->mesh;
  HRESULT result = mesh.IsVertex(merge.removed) ? mesh.RemoveVertex(merge.removed) : S_OK;
  QORRawCollint triangles;
  // Those that still share a triangle with the kept vertex need no look at all of theirs, which may be
  // thousands.
  std::vector<int> others(merge.neighbors.begin(), merge.neighbors.end());
  mesh.GetTriangleNeighborsOfVertex(merge.kept, triangles);
  for (const int triangle : triangles) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    std::erase_if(others, [&](int vertex) { return std::count(corners, corners + 3, vertex) > 0; });
  }
  for (const int vertex : others)
    if (vertex != merge.kept && !merge.face->vertexCells->Find(vertex) &&
        SUCCEEDED(mesh.GetTriangleNeighborsOfVertex(vertex, triangles)) && triangles.IsEmpty())
      result = FirstFailure(result, mesh.RemoveVertex(vertex));
  return result;
}

HRESULT MergeVertices(const Merge& merge) {
  QORPolyOverlayEdge* const edge = merge.cell->AsEdge();
  if (edge ? !edge->MakeEditable() : !merge.cell->AsFace()->RebuildEditableMesh()) return E_FAIL;
  std::vector<VertexMergeInFace> faces;
  if (edge)
    ForEachEdgeLine(*edge, [&](QORPolyOverlayFace* face, const QORPolySurfaceVertexLine& line) {
      faces.push_back({face, line.GetSurfaceVertex(merge.kept), line.GetSurfaceVertex(merge.removed), {}});
    });
  else
    faces.push_back({merge.cell->AsFace(), merge.kept, merge.removed, {}});
  for (VertexMergeInFace& inFace : faces)
    inFace.face->mesh->GetVertexNeighborsOfVertex(inFace.removed, inFace.neighbors);

  QORPolyBodyOverlay& overlay = merge.cell->GetOverlay();
  HRESULT result = RunInJournal(overlay, [&](EditJournal&) {
    if (!edge) return faces.front().face->mesh->MergeVertices(merge.kept, merge.removed);
    // The body refuses, before anything changes, where two edges would come to lie on each other.
    return FAILED(edge->curve->MergeVertices(merge.kept, merge.removed)) ? E_NOTIMPL : S_OK;
  });
  for (const VertexMergeInFace& inFace : faces) {
    if (FAILED(result)) break;
    result = RunInJournal(overlay, [&](EditJournal& journal) {
      return SettleMergedTriangles(*inFace.face, inFace.kept, journal);
    });
    if (SUCCEEDED(result)) result = RemoveBareVertices(inFace);
  }
  return result;
}

/// The number of the kept tip on the edge of the other, if it is its neighbour there.
int FindOnEdge(const QORPolyOverlayTip& kept, const QORPolyOverlayEdge& edge, int removed) {
  int previous = 0, next = 0;
  edge.GetCurveNeighbours(removed, previous, next);
  return edge.GetTip(previous) == &kept ? previous : edge.GetTip(next) == &kept ? next : 0;
}

/// Finds where two explicit tips merge. Any answer but S_OK is that of the whole operation.
HRESULT PlanMerge(QORPolyOverlayTip& kept, QORPolyOverlayTip& removed, Merge& merge) {
  merge = {removed.cell, 0, removed.index};
  if (kept.cell != removed.cell && kept.cell->GetDimension() == removed.cell->GetDimension())
    return E_NOTIMPL;
  if (const QORPolyOverlayFace* const face = removed.cell->AsFace())
    merge.kept = face->GetVertexIndexOfElement(&kept);
  if (const QORPolyOverlayEdge* const edge = removed.cell->AsEdge())
    merge.kept = FindOnEdge(kept, *edge, removed.index);
  if (merge.kept) return S_OK;
  return GetFirstCommonSupport(&kept, &removed) ? E_NOTIMPL : S_FALSE;
}

}  // namespace

HRESULT QORPolyOverlayOperandEditor::MergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip*& removed) {
  if (!kept || !removed || kept == removed || kept->GetOperand() != removed->GetOperand()) return S_FALSE;
  Merge merge;
  if (!removed->IsImplicit()) {
    if (kept->IsImplicit()) return E_FAIL;
    if (const HRESULT plan = PlanMerge(*kept, *removed, merge); plan != S_OK) return plan;
  }

  QORPolyBodyOverlay& overlay = *kept->GetOverlay();
  const unsigned serial = removed->serial;
  overlay.NotifyObserversBackwards(&ElementObserver::PrepareMergeTip, kept, removed);
  const HRESULT result = merge.cell ? MergeVertices(merge) : MergeImplicitTip(kept, removed);
  overlay.NotifyObservers(&ElementObserver::ReactMergeTip, kept);
  if (!removed->IsLive() || removed->serial != serial) removed = nullptr;
  return FAILED(result) ? result : S_OK;
}
