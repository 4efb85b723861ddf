/*
 * Makes the mesh of one overlay face manifold by giving copies of a pinched vertex to the groups
 * of triangles that meet there. Run first splits along the patches known to _patches, then
 * searches again and cuts what is still unsound into fans. This second stage sorts the triangles
 * it meets into sheets and glues copies together again where two sheets prove to be one. _sheets,
 * _sheetOfTriangle, _copyOrigin and _originCopies carry that state from vertex to vertex, so they
 * must change in step with the mesh.
 */
#include "QORPolyOverlayMakeManifoldFaceOperator.h"

#include <algorithm>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperandEditor.h"

using namespace PolyOverlay;

HRESULT QORPolyOverlayMakeManifold::FaceOperator::Run() {
  const std::vector<int> problems = FindNonManifoldVertices();
  if (problems.empty()) return S_OK;
  HRESULT code = _face->RebuildEditableMesh() ? SplitVerticesByPatch(problems) : E_FAIL;
  // The list is taken once, after the split by patches, so copies made by AddNewPatch are not
  // visited. After a failure the loop runs on idly and the first error is returned.
  for (const int vertex : FindNonManifoldVertices())
    if (SUCCEEDED(code)) code = AddNewPatch(vertex);
  return code;
}

std::vector<int> QORPolyOverlayMakeManifold::FaceOperator::FindNonManifoldVertices() const {
  std::vector<int> problems, ends[2];
  for (const int vertex : QORIPolySurfaceVertexIterator(*_face->mesh)) {
    bool isSound = HasSingleFan(_face, vertex);
    // No two triangles may run the same way along a bar, neither away from the vertex nor towards it.
    const TipTriangleIterator fan(_face, vertex);
    // Triangles (v, a, b) and (v, a, c) put a twice into the first list, so v is a problem. (v, a,
    // b) and (v, c, a) give a, c and then b, a, without a repeat.
    for (int i = 0; i < 2; ++i) {
      ends[i].clear();
      for (const OrientedTriangle& around : fan) ends[i].push_back(around.vertex[i + 1]);
      std::sort(ends[i].begin(), ends[i].end());
      isSound = isSound && std::adjacent_find(ends[i].begin(), ends[i].end()) == ends[i].end();
    }
    if (!isSound) problems.push_back(vertex);
  }
  return problems;
}

HRESULT QORPolyOverlayMakeManifold::FaceOperator::DeleteOwnerCell(int vertex) {
  // Under a body vertex that has gone, an edge may still come to light.
  for (;;) {
    // A fresh copy for each round, so that nothing the query does to its argument reaches the next
    // one. The loop ends once no cell but the face itself owns the vertex.
    int number = vertex;
    QORPolyOverlayCell* owner = GetOverlayCellOfVertex(_face, number);
    if (!owner || owner == _face) return S_OK;
    if (const HRESULT code = QORPolyOverlayOperandEditor::DeleteCell(owner, _repairFlag); FAILED(code))
      return code;
  }
}

// Moves the given triangles from the vertex to a new copy of it. Replacing the number in place
// keeps the order of the corners, and so the orientation: with vertex 7 and copy 12, (4, 7, 9)
// becomes (4, 12, 9). After a failure, triangles already moved stay moved.
HRESULT QORPolyOverlayMakeManifold::FaceOperator::Detach(int vertex, const std::vector<int>& triangles,
                                                         int& copy) {
  HRESULT code = QORPolyOverlayOperandEditor::DuplicateFaceVertex(_face, vertex, copy, _repairFlag);
  for (std::size_t i = 0; i < triangles.size() && SUCCEEDED(code); ++i) {
    int corners[3];
    _face->mesh->GetTriangle(triangles[i], corners);
    std::replace(corners, corners + 3, vertex, copy);
    code = _face->mesh->UpdateTriangle(triangles[i], corners);
  }
  return code;
}

HRESULT QORPolyOverlayMakeManifold::FaceOperator::SplitVerticesByPatch(const std::vector<int>& problems) {
  for (const int vertex : problems) {
    if (const HRESULT code = DeleteOwnerCell(vertex); FAILED(code)) return code;
    // Filled completely before the first Detach, which changes the triangles around the vertex.
    // The lowest patch number comes first: with patches 2, 5 and 5, the triangle of 2 stays and
    // both of 5 move to one copy. Triangles with a negative patch number stay, too.
    std::map<int, std::vector<int>> trianglesOfPatch;
    for (const OrientedTriangle& around : TipTriangleIterator(_face, vertex))
      if (const int patch = _patches.GetPatchOf(around.GetKey()); patch >= 0)
        trianglesOfPatch[patch].push_back(around.triangle);

    // The first patch keeps the vertex.
    for (const auto& [patch, triangles] : trianglesOfPatch) {
      if (patch == trianglesOfPatch.begin()->first) continue;
      int copy = 0;
      if (const HRESULT code = Detach(vertex, triangles, copy); FAILED(code)) return code;
    }
  }
  return S_OK;
}

// Walks from the triangle across the bars at the vertex, first one way and then the other. A walk
// stops at a bar that does not have exactly two triangles, or whose two run the same way along it.
std::vector<int> QORPolyOverlayMakeManifold::FaceOperator::GrowFan(int vertex, int triangle) const {
  std::vector<int> fan{triangle};
  int corners[3];
  _face->mesh->GetTriangle(triangle, corners);
  RotateTriangleToVertex(vertex, corners);
  for (int end : {corners[1], corners[2]})
    for (int current = triangle;;) {
      const EdgeTriangles pair(_face, vertex, end);
      if (pair.size() != 2 || pair[0].GetOrientation() == pair[1].GetOrientation()) break;
      // The comparison serves as index: 1 if the first of the pair is the current triangle,
      // otherwise 0.
      const OrientedTriangle& next = pair[pair[0].triangle == current];
      // In a closed ring the first walk comes round to its start and stops here. The second then
      // stops at once.
      if (std::find(fan.begin(), fan.end(), next.triangle) != fan.end()) break;
      current = fan.emplace_back(next.triangle);
      end = next.vertex[2];
    }
  return fan;
}

// Gives each fan at the vertex its own copy, unless a single fan takes up the whole ring, as may
// happen after work on other vertices.
HRESULT QORPolyOverlayMakeManifold::FaceOperator::AddNewPatch(int vertex) {
  const TipTriangleIterator around(_face, vertex);
  std::set<int> visited;
  for (const OrientedTriangle& start : around) {
    if (visited.contains(start.triangle)) continue;
    const std::vector<int> fan = GrowFan(vertex, start.triangle);
    visited.insert(fan.begin(), fan.end());

    std::set<int> met;
    for (const int triangle : fan)
      if (const auto known = _sheetOfTriangle.find(triangle); known != _sheetOfTriangle.end())
        met.insert(known->second);
    // Sheets met at earlier vertices are carried on under their lowest number: if the fan touches
    // 1 and 4, then 4 is merged into 1.
    const int sheet = met.empty() ? static_cast<int>(_sheets.size()) : *met.begin();
    if (met.empty()) _sheets.emplace_back();
    for (const int other : met)
      if (const HRESULT code = other == sheet ? S_OK : MergePatches(sheet, other); FAILED(code)) return code;

    if (fan.size() < around.size()) {
      int copy = 0;
      if (const HRESULT code = Detach(vertex, fan, copy); FAILED(code)) return code;
      _copyOrigin[copy] = vertex;
      _originCopies[vertex].insert(copy);
    }
    // Must follow Detach, as AddToSheet reads the corners from the mesh and has to find the copy
    // there, not the old vertex.
    for (const int triangle : fan) AddToSheet(sheet, triangle);
  }
  // An entry means that the fans have moved to copies and the vertex is left bare. It stays even
  // if gluing has emptied its set.
  return _originCopies.contains(vertex) ? _face->mesh->RemoveVertex(vertex) : S_OK;
}

void QORPolyOverlayMakeManifold::FaceOperator::AddToSheet(int sheet, int triangle) {
  int corners[3];
  if (FAILED(_face->mesh->GetTriangle(triangle, corners))) return;
  _sheetOfTriangle[triangle] = sheet;
  // A triangle met again from another of its corners is listed again. That does no harm, since
  // merging just notes it anew.
  _sheets[sheet].triangles.push_back(triangle);
  _sheets[sheet].vertices.insert(corners, corners + 3);
}

int QORPolyOverlayMakeManifold::FaceOperator::GetOrigin(int vertex) const {
  const auto origin = _copyOrigin.find(vertex);
  return origin == _copyOrigin.end() ? vertex : origin->second;
}

std::vector<int> QORPolyOverlayMakeManifold::FaceOperator::GetCopiesInPatch(int sheet, int vertex) const {
  std::vector<int> images;
  const auto note = [&](int image) {
    // The vertex set of a sheet is not pruned when vertices are merged or removed, so old numbers
    // must be filtered out here.
    if (_sheets[sheet].vertices.contains(image) && _face->mesh->IsVertex(image)) images.push_back(image);
  };
  note(vertex);
  if (const auto copies = _originCopies.find(vertex); copies != _originCopies.end())
    std::for_each(copies->second.begin(), copies->second.end(), note);
  return images;
}

/// Two copies fit when all bars that they would share have one triangle from each, turned alike. They must
/// share at least one: otherwise the vertex would be pinched again.
bool QORPolyOverlayMakeManifold::FaceOperator::CanGlue(int sheet, int copy, int target) const {
  QORRawCollint neighbors;
  _face->mesh->GetVertexNeighborsOfVertex(copy, neighbors);
  bool sharesBar = false;
  for (const int neighbor : neighbors) {
    const EdgeTriangles own(_face, copy, neighbor);
    // The far end of the bar may have been split as well, so its counterparts in the other sheet
    // count as the same point.
    std::vector<int> images = GetCopiesInPatch(sheet, GetOrigin(neighbor));
    images.push_back(neighbor);
    for (const int image : images) {
      const EdgeTriangles other(_face, target, image);
      if (other.empty()) continue;
      // Gluing adds up the triangles of both bars. One and one make a proper pair if they run
      // opposite ways; one and two would make three.
      if (own.size() > 1 || other.size() > 1 || own[0].GetOrientation() == other[0].GetOrientation())
        return false;
      sharesBar = true;
    }
  }
  return sharesBar;
}

HRESULT QORPolyOverlayMakeManifold::FaceOperator::MergePatches(int kept, int merged) {
  // Empties the slot but keeps it, so that the numbers of the other sheets remain valid.
  const Sheet sheet = std::exchange(_sheets[merged], {});
  for (const int copy : sheet.vertices) {
    const int origin = GetOrigin(copy);
    if (origin == copy) continue;
    // This list is a separate vector, so erasing from _originCopies below does not disturb the
    // loop.
    for (const int target : GetCopiesInPatch(kept, origin)) {
      if (target == copy || target == origin || !CanGlue(kept, copy, target)) continue;
      HRESULT code = _face->mesh->MergeVertices(target, copy);
      if (SUCCEEDED(code) && _face->mesh->IsVertex(copy)) code = _face->mesh->RemoveVertex(copy);
      if (FAILED(code)) return code;
      _originCopies[origin].erase(copy);
      _copyOrigin.erase(copy);
      break;
    }
  }
  // Comes after the gluing, so that the corners read from the mesh name the vertices that remain.
  for (const int triangle : sheet.triangles) AddToSheet(kept, triangle);
  return S_OK;
}
