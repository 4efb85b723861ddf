/*
 * Turns callbacks for a list of operands into callbacks for exactly two. Begins must come first,
 * since it stores the tags by which the End calls sort origin cells into first and second operand.
 * Points are told apart by their place in the list instead.
 */
#include "QORPolyBodyBinaryObserver.h"

namespace {

// Gives null both for an operand behind the end of the list and for a point without a cell.
const QORPolyCellPoint* PointOn(QORPolyBodyNaryObserver::Points points, std::size_t operand) {
  return operand < points.size() && points[operand].cell ? &points[operand] : nullptr;
}

}  // namespace

void QORPolyBodyBinaryObserver::Begins(Operands operands) {
  if (operands.empty()) return;
  const QORPolyBodyOperandInfo& first = operands[0];
  // A missing second operand borrows the first one's tag. The lookup tests the first tag before
  // the second, so no cell is ever assigned to operand 1 then.
  const QORPolyBodyOperandInfo second =
      operands.size() > 1 ? operands[1] : QORPolyBodyOperandInfo{nullptr, nullptr, first.tag};
  _tags[0] = first.tag;
  _tags[1] = second.tag;
  Begins(first.body, first.transformation, second.body, second.transformation);
}

int QORPolyBodyBinaryObserver::GetIndexOfOperandFromTag(int tag) const {
  return tag == _tags[0] ? 0 : tag == _tags[1] ? 1 : -1;
}

QORPolyCell* QORPolyBodyBinaryObserver::CellOf(Origins origins, int operand) const {
  // Only the first cell found for an operand is passed on, even if the result stems from several.
  for (const QORPolyBodyOperandCell& origin : origins)
    if (origin.cell && GetIndexOfOperandFromTag(origin.tag) == operand) return origin.cell;
  return nullptr;
}

void QORPolyBodyBinaryObserver::BeginVertex(Points points) {
  BeginVertex(PointOn(points, 0), PointOn(points, 1));
}

void QORPolyBodyBinaryObserver::AppendCurveVertex(int vertex, Points points) {
  AppendCurveVertex(vertex, PointOn(points, 0), PointOn(points, 1));
}

void QORPolyBodyBinaryObserver::AddSurfaceVertex(int vertex, Points points) {
  AddSurfaceVertex(vertex, PointOn(points, 0), PointOn(points, 1));
}

void QORPolyBodyBinaryObserver::EndVertex(QORPolyVertex* result, Origins origins) {
  EndVertex(result, CellOf(origins, 0), CellOf(origins, 1));
}

void QORPolyBodyBinaryObserver::EndEdge(QORPolyEdge* result, Origins origins) {
  EndEdge(result, CellOf(origins, 0), CellOf(origins, 1));
}

void QORPolyBodyBinaryObserver::EndFace(QORPolyFace* result, Origins origins) {
  EndFace(result, CellOf(origins, 0), CellOf(origins, 1));
}

void QORPolyBodyBinaryObserver::EndVolume(QORPolyVolume* result, Origins origins) {
  EndVolume(result, CellOf(origins, 0), CellOf(origins, 1));
}
