/*
 * Answers how cells of the overlay lie to each other: which edge, face or smallest cell two of
 * them share, and whether they are adjacent. The answers come from walking the edges and faces
 * around a cell, with null cells allowed and giving null or false. FindCommonCell applies the
 * narrower tests first, so that a common edge wins over a common face.
 */
#include "PolyCellContactCells.h"

#include <algorithm>
#include <vector>

#include "PolyOverlayIncidentCells.h"
#include "QORPolyCopoint.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayElement.h"
#include "QORPolyOverlayPoint.h"

namespace PolyOverlay::CellContact {

namespace {

bool EndsAt(const QORPolyOverlayEdge& edge, const QORPolyOverlayVertex* vertex) {
  return edge.GetStartVertexCell() == vertex || edge.GetEndVertexCell() == vertex;
}

std::vector<QORPolyOverlayFace*> GetFacesAt(const QORPolyOverlayCell* cell) {
  std::vector<QORPolyOverlayFace*> faces;
  IterateOnIncidentFaceCells(const_cast<QORPolyOverlayCell*>(cell), [&](QORPolyOverlayFace* face) {
    faces.push_back(face);
    return S_OK;
  });
  return faces;
}

}  // namespace

// The result does not depend on the order of the arguments, unless several edges join the two
// vertices; then it is the first in the walk around `a`. A face on either side gives null.
QORPolyOverlayEdge* FindCommonEdge(QORPolyOverlayCell* a, QORPolyOverlayCell* b) {
  if (!a || !b) return nullptr;
  if (QORPolyOverlayEdge* const edge = a->AsEdge()) {
    const QORPolyOverlayVertex* const vertex = b->AsVertex();
    return a == b || (vertex && EndsAt(*edge, vertex)) ? edge : nullptr;
  }
  if (!a->AsVertex()) return nullptr;
  if (QORPolyOverlayEdge* const edge = b->AsEdge()) return EndsAt(*edge, a->AsVertex()) ? edge : nullptr;
  const QORPolyOverlayVertex* const other = b->AsVertex();
  if (!other) return nullptr;
  QORPolyOverlayEdge* common = nullptr;
  IterateOnIncidentEdgeCells(a, [&](QORPolyOverlayEdge* edge) {
    if (!EndsAt(*edge, other)) return S_OK;
    common = edge;
    return E_FAIL;  // Ends the walk.
  });
  return common;
}

QORPolyOverlayFace* FindCommonFace(QORPolyOverlayCell* a, QORPolyOverlayCell* b) {
  // Cells of different operands share no face, so the walks are spared.
  if (!a || !b || a->operand != b->operand) return nullptr;
  const std::vector<QORPolyOverlayFace*> first = GetFacesAt(a), second = GetFacesAt(b);
  const auto common = std::ranges::find_first_of(second, first);
  return common == second.end() ? nullptr : *common;
}

// Looks at the supports of the mates, not of the copoints themselves, so both must have a mate.
// Two mates without support give null.
QORPolyOverlayCell* FindCommonCell(const QORPolyCopoint* a, const QORPolyCopoint* b) {
  const auto getCell = [](const QORPolyCopoint* copoint) {
    const QORPolyOverlayElement* const support = copoint->GetMate()->support;
    return support ? support->cell : nullptr;
  };
  QORPolyOverlayCell *const first = getCell(a), *const second = getCell(b);
  if (first == second) return first;
  if (QORPolyOverlayEdge* const edge = FindCommonEdge(first, second)) return edge;
  return FindCommonFace(first, second);
}

bool AreAdjacentCells(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b) {
  if (!a || !b) return false;
  if (a == b) return true;
  if (a->operand != b->operand) return false;
  // With equal dimensions `b` becomes the lower one, which does not matter for two edges.
  const QORPolyOverlayCell *const lower = a->GetDimension() < b->GetDimension() ? a : b, *const higher =
                                                                                             lower == a ? b
                                                                                                        : a;
  // This turns away vertices, and also two different faces, even if they share an edge. What
  // remains is an edge with a face around it, or two edges of one face.
  if (!lower->AsEdge()) return false;
  const std::vector<QORPolyOverlayFace*> faces = GetFacesAt(lower);
  if (const QORPolyOverlayFace* const face = higher->AsFace())
    return std::ranges::find(faces, face) != faces.end();
  const std::vector<QORPolyOverlayFace*> others = GetFacesAt(higher);
  return std::ranges::find_first_of(others, faces) != others.end();
}

}  // namespace PolyOverlay::CellContact
