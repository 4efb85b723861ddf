/*
 * Removes edges and vertices that the body checker reports as faulty, then closes the gaps by
 * stitching or filling. Each operand is first brought to common positions and checked, which only
 * notes cells by id in the sets of bad edges, bad vertices and empty faces. Removal starts once
 * all operands have been checked. Deleting the edges yields the free bars, on which stitching and
 * then filling work, each if switched on. Last, the faces that bound volumes are searched for
 * openings that remain.
 */
#include "QORPolyOverlayRemoveInvalidTopology.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "PolyComparePoints.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayFaceWalks.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayRecords.h"
#include "QORIPolyCurve.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayBarStitcher.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

using namespace PolyOverlay;

namespace {

/// Brings a vertex of an edge, or a vertex cell, to one position in all its faces: that of most of them, or
/// else the leftmost of those that as many have.
HRESULT JoinFacesAtVertex(QORPolyOverlayCell* cell, int vertex) {
  std::vector<QORMathPoint> positions;
  ForEachFaceVertex(*cell, vertex, [&](const QORPolyOverlayFace* face, int faceVertex) {
    positions.push_back(GetCellVertexPosition(face, faceVertex));
  });
  // If no two neighbours in the list differ, all positions are equal. That holds for an empty
  // list, too, so a vertex without faces is left alone.
  if (std::ranges::adjacent_find(positions, std::not_equal_to()) == positions.end()) return S_OK;
  // Of several positions with the same count, the search below returns the first, which after
  // sorting is the leftmost: P, Q, Q, P becomes P, P, Q, Q, and P wins with 2 against 2.
  std::ranges::sort(positions, [](const QORMathPoint& p, const QORMathPoint& q) {
    return Poly::CompareLeftRight(p, q) < 0;
  });
  const auto best = std::ranges::max_element(
      positions, {}, [&](const QORMathPoint& position) { return std::ranges::count(positions, position); });
  return QORPolyOverlayOperandEditor::SetVertexPosition(cell, vertex, *best);
}

}  // namespace

HRESULT QORPolyOverlayRemoveInvalidTopology::Run() {
  HRESULT code = S_OK;
  for (QORPolyOverlayOperand* operand : _overlay.GetOperands()) {
    if (SUCCEEDED(code)) code = JoinFaces(*operand);
    if (SUCCEEDED(code)) code = GetBadTopo(*operand);
  }
  return FAILED(code) ? code : RemoveBadTopology();
}

/// The cells tie the faces whatever their positions are, so that the checker sees no gap there.
HRESULT QORPolyOverlayRemoveInvalidTopology::JoinFaces(const QORPolyOverlayOperand& operand) {
  // Runs before the check, which would otherwise be made with the faces still apart.
  HRESULT code = S_OK;
  for (QORPolyOverlayVertex* vertex : operand.vertices)
    if (SUCCEEDED(code)) code = JoinFacesAtVertex(vertex, 0);
  for (QORPolyOverlayEdge* edge : operand.edges) {
    if (!edge->curve) continue;
    for (const int vertex : QORPolyCurveVertexIterator(*edge->curve))
      if (SUCCEEDED(code)) code = JoinFacesAtVertex(edge, vertex);
  }
  return code;
}

// Only notes the cells and deletes nothing. The check leaves its errors in the diagnosis of the
// body, which is cleared once they have been read. An operand without an editable body is a
// failure.
HRESULT QORPolyOverlayRemoveInvalidTopology::GetBadTopo(QORPolyOverlayOperand& operand) {
  QORPolyBody* const body = operand.editable.get();
  if (!body || FAILED(QORPolyBodyChecker::FullCheck(*body))) return E_FAIL;

  for (const QORPolyBodyDiagnosis::Error& error : Poly::GetDiagnosis(*body)->GetErrors()) {
    // The first cell that an error names stands for the error. Errors without cells, or with one
    // that the operand does not know, are passed over.
    QORPolyOverlayCell* const cell =
        error.nbCells > 0 ? operand.FindCell(body->FindCell(error.dimensions[0], error.tags[0])) : nullptr;
    if (!cell) continue;
    if (cell->AsVertex()) _badVertices.insert(cell->id);
    // An edge beside the triangles comes into no result. Without it, its ends would.
    if (cell->AsEdge() && error.code != QORPolyBodyChecker::EdgeBesideTriangles) _badEdges.insert(cell->id);
    // The error names the face, not the place along its border, so all edges of the face are given
    // up.
    if (error.code == QORPolyBodyChecker::BorderWithoutEdge)
      for (const QORPolyOverlayEdge* edge : FaceEdgeCellIterator(cell->AsFace())) _badEdges.insert(edge->id);
    // In a face without triangles each vertex would dangle. Such a face is noted as empty below
    // and keeps its edges here.
    if (error.code == QORPolyBodyChecker::VerticesWithoutTriangle &&
        cell->AsFace()->mesh->GetNbTriangles() > 0)
      NoteDanglingVertices(cell->AsFace());
  }
  Poly::GetDiagnosis(*body)->Clear();
  for (const QORPolyOverlayFace* face : operand.faces)
    if (face->mesh->GetNbTriangles() == 0) _emptyFaces.insert(face->id);
  return S_OK;
}

void QORPolyOverlayRemoveInvalidTopology::NoteDanglingVertices(QORPolyOverlayFace* face) {
  IterateOnIsolatedFaceVertices(face, [this](int, QORPolyOverlayCell* owner, int) {
    // Vertices that belong to neither an edge nor a vertex cell have no owner to remove.
    if (owner && owner->AsEdge()) _badEdges.insert(owner->id);
    if (owner && owner->AsVertex()) _badVertices.insert(owner->id);
    return S_OK;
  });
}

HRESULT QORPolyOverlayRemoveInvalidTopology::RemoveBadTopology() {
  // The volume uses are read before any cell is deleted. A face whose last use is on both sides is
  // not counted as a boundary.
  for (const QORPolyOverlayFace* face : CollectFaceCells(_overlay)) {
    const std::span<const QORPolyFace::VolumeUse> uses = face->GetPolyFace()->GetVolumeUses();
    if (!uses.empty() && uses.back().qualifier != Poly::BothSidesOrbit) _volumeFaces.insert(face->id);
  }
  // Edges that end at a bad vertex have to go as well, and before it: DetachBadEdges deletes them,
  // and only then does WeldVertexTips delete the vertex.
  for (const unsigned id : _badVertices)
    for (const QORPolyOverlayEdge* edge : VertexEdgeCellIterator(_overlay.GetCell(id)->AsVertex()))
      _badEdges.insert(edge->id);

  HRESULT code = DetachBadEdges();
  if (SUCCEEDED(code)) code = WeldVertexTips();
  // Stitching comes before filling, because the filling step sorts the bars by the contacts they
  // have at that time. S_FALSE from a step does not stop the chain.
  if (SUCCEEDED(code) && _stitches) code = StitchFreeBars(_freeBars);
  if (SUCCEEDED(code) && _fills) code = FillFreeBarHoles(_freeBars);
  if (SUCCEEDED(code) && _fills) code = FillEmptyFaces();
  return FAILED(code) ? code : EnsureVolumeAreClosed();
}

/// The faces stay tied along the whole edge. If they were so only at its ends, the outline of each would be
/// taken for a hole.
HRESULT QORPolyOverlayRemoveInvalidTopology::DetachBadEdges() {
  for (const unsigned id : _badEdges) {
    QORPolyOverlayCell* cell = _overlay.GetCell(id);
    // The bars are collected before the edge is deleted, since its lines are needed to find them.
    ForEachEdgeLine(*cell->AsEdge(), [&](QORPolyOverlayFace* face, const QORPolySurfaceVertexLine& line) {
      // A vertex of 0 means that the line has none in this face at that row, so no bar spans the
      // gap: for 5, 0, 7, 8 just the pair 7, 8 is looked at.
      int previous = 0;
      for (const int row : QORPolyCurveVertexIterator(line)) {
        const int vertex = line.GetSurfaceVertex(row);
        if (previous && vertex && AreAdjacentVertices(face, previous, vertex))
          _freeBars.Insert(Bar(face, previous, vertex));
        previous = vertex;
      }
    });
    if (const HRESULT code = QORPolyOverlayOperandEditor::DeleteCell(cell, /*keepContacts=*/true);
        FAILED(code))
      return code;
  }
  return S_OK;
}

HRESULT QORPolyOverlayRemoveInvalidTopology::WeldVertexTips() {
  for (const unsigned id : _badVertices) {
    QORPolyOverlayCell* cell = _overlay.GetCell(id);
    // This brings the vertex to one position in all its faces.
    HRESULT code = QORPolyOverlayOperandEditor::SetVertexPosition(cell, 0, GetCellVertexPosition(cell, 0));
    if (SUCCEEDED(code)) code = QORPolyOverlayOperandEditor::DeleteCell(cell, /*keepContacts=*/true);
    if (FAILED(code)) return code;
  }
  // Where something has been deleted, implicit elements are added over the tips of the whole
  // overlay, not just those of the deleted cells.
  return _badEdges.empty() && _badVertices.empty()
             ? S_OK
             : AddImplicitElementsOnTips(_overlay, _overlay.Tips().ToVector());
}

HRESULT QORPolyOverlayRemoveInvalidTopology::StitchFreeBars(Bars& bars) {
  // S_FALSE tells that there was nothing to stitch, or that the option for it is off. Callers go
  // on as after S_OK.
  if (!_overlay.GetOptions().GetGMTolerance() || bars.IsEmpty()) return S_FALSE;
  return StitchBars(_overlay, bars, _overlay.GetOptions().GetGMResolution());
}
