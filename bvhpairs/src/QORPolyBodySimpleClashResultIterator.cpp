/*
 * Reads the current result, or a shared empty entry past the end.
 */
#include "QORPolyBodySimpleClashResultIterator.h"

const QORPolyBodySimpleClashResultIterator::Entry& QORPolyBodySimpleClashResultIterator::Current() const {
  static const Entry none;
  return End() ? none : _entries[_position];
}
