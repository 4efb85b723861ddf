/*
 * Keeps positions in order and ignores null ones; Insert counts from 1, so index 1 puts a position
 * first.
 */
#include "QORPolyPPPath.h"

void QORPolyPPPath::Append(QORPolyPPPositionPtr position) {
  if (position) _positions.push_back(std::move(position));
}

void QORPolyPPPath::Insert(QORPolyPPPositionPtr position, unsigned index) {
  if (position) _positions.insert(_positions.begin() + (index - 1), std::move(position));
}
