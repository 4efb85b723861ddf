/*
 * Computes the direction of an intersection from the operands' own smooth data instead of from the
 * polyline. SetCells picks the source: the normals of two faces, or the tangent layer of an edge.
 * ComputeTangent and GetSegmentOrientation then use that choice, so SetCells has to come first and
 * return true for a useful answer.
 */
#include "PolyOverlayEdgeTangentComputer.h"

#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayRecords.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

/// Returns the first side of the point if all corners of its support lie on the cell, else the second.
const QORPolyCopoint* GetSideOn(const QORPolyOverlayPoint* point, const QORPolyOverlayCell* cell) {
  const QORPolyOverlayElement* const support = point->side[0].support;
  // A mere match of operands is not enough: a corner may belong to another cell, and is looked up
  // on this one, where index 0 means absent.
  bool isOnCell = support->cell->operand == cell->operand;
  for (int i = 0; i <= support->GetDimension() && isOnCell; ++i) {
    const Tip corner = GetVertexKey(support, i);
    isOnCell = cell->GetVertexIndex(cell->GetOverlay().GetCell(corner.cellId), corner.vertex) != 0;
  }
  return &point->side[isOnCell ? 0 : 1];
}

}  // namespace

bool EdgeTangentComputer::SetCells(QORPolyOverlayCell* a, QORPolyOverlayCell* b) {
  Reset();
  if (a && b && a->AsFace() && b->AsFace()) {
    if (!a->AsFace()->normals || !b->AsFace()->normals) return false;
    _faces[0] = a->AsFace();
    _faces[1] = b->AsFace();
    return true;
  }
  for (const QORPolyOverlayCell* cell : {a, b}) {
    const QORPolyOverlayEdge* const edge = cell ? cell->AsEdge() : nullptr;
    // The first edge with a tangent layer wins, so the order of the arguments decides between two.
    if (!_edge && edge && edge->curve && edge->curve->GetVertexTangentLayer()) _edge = edge;
  }
  return _edge != nullptr;
}

bool EdgeTangentComputer::SetCellsFromSet(std::span<QORPolyOverlayCell* const> cells) {
  Reset();
  return (cells.size() == 1 || cells.size() == 2) &&
         SetCells(cells[0], cells.size() == 2 ? cells[1] : nullptr);
}

HRESULT EdgeTangentComputer::ComputeTangent(const QORPolyOverlayPoint* point, QORMathVector& tangent) const {
  tangent = {};
  if (_edge) return InterpolateEdgeLayerVector(GetSideOn(point, _edge), _edge, tangent);
  if (!_faces[0]) return S_FALSE;

  QORMathVector normals[2];
  HRESULT code = S_OK;
  for (const int i : {0, 1})
    code = FirstFailure(code, InterpolateFaceLayerVector(GetSideOn(point, _faces[i]), _faces[i], normals[i]));
  // The cross product is not normalized. It shrinks as the faces become tangent and vanishes for
  // parallel normals, and swapping the two faces reverses it.
  tangent = normals[0] ^ normals[1];
  return code;
}

int EdgeTangentComputer::GetSegmentOrientation(const QORPolyOverlaySegment* segment) const {
  QORMathVector tangent;
  ComputeTangent(segment->begin, tangent);
  // Only the tangent at the begin point counts. A segment along (2, 0, 0) with tangent (-1, 0, 0)
  // gives -2 and so -1, while a zero tangent gives 1.
  return (segment->end->GetPosition() - segment->begin->GetPosition()) * tangent < 0 ? -1 : 1;
}

}  // namespace PolyOverlay
