/*
 * Edits an ordered list of positions by indices that count from 1; null positions and indices out
 * of range are ignored without notice.
 */
#include "QORPolyPPPath.h"

void QORPolyPPPath::Append(QORPolyPPPositionPtr position) {
  if (position) _positions.push_back(std::move(position));
}

void QORPolyPPPath::Insert(QORPolyPPPositionPtr position, unsigned index) {
  // With three positions, index 1 inserts at the front and index 4 appends.
  if (position && index >= 1 && index <= _positions.size() + 1)
    _positions.insert(_positions.begin() + (index - 1), std::move(position));
}

void QORPolyPPPath::Replace(unsigned index, QORPolyPPPositionPtr position) {
  if (position && index >= 1 && index <= _positions.size()) _positions[index - 1] = std::move(position);
}

void QORPolyPPPath::Remove(unsigned index) {
  if (index >= 1 && index <= _positions.size()) _positions.erase(_positions.begin() + (index - 1));
}
