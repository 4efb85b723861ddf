/*
 * Keeps for each of two sides one entry per vertex, with the cell that supports it and a vector.
 * Reports of a vertex already held are merged, and the vectors of a side can later be raised
 * together.
 */
#include "QORPolyInterfDepenetrationImpl.h"

#include "QORPolyCell.h"

void QORPolyInterfDepenetrationImpl::AddVertex(int side, unsigned id, QORPolyVertex* vertex,
                                               QORPolyCell* support, const QORMathVector& vector) {
  _entries[side].Insert(vertex, {id, vertex, support, vector});
  Entry& entry = *_entries[side].Find(vertex);
  // The support of lowest dimension wins: a face (2) gives way to an edge (1), and null replaces
  // nothing.
  if (!entry.support || (support && support->GetDimension() < entry.support->GetDimension()))
    entry.support = support;
  if (vector.SquareNorm() > entry.vector.SquareNorm()) entry.vector = vector;
}

void QORPolyInterfDepenetrationImpl::RaiseVectors(int side, const QORMathVector& vector) {
  for (unsigned i = 0; i < _entries[side].Size(); ++i) {
    QORMathVector& held = _entries[side].GetValue(i).vector;
    if (held.SquareNorm() < vector.SquareNorm()) held = vector;
  }
}

bool QORPolyInterfDepenetrationImpl::LacksVectors(int side) const {
  // A side without entries lacks vectors, too.
  for (unsigned i = 0; i < _entries[side].Size(); ++i)
    if (_entries[side].GetValue(i).vector != QORMathVector()) return false;
  return true;
}
