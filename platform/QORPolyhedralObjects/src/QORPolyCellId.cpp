/*
 * Records a cell's body, dimension, index and tag in a new id; null gives null.
 */
#include "QORPolyCellId.h"

QORPolyCellId* QORPolyCellId::New(QORPolyCell* cell) {
  if (!cell) return nullptr;
  auto* const id = new QORPolyCellId;
  id->_body = cell->GetBody();
  id->_dimension = cell->GetDimension();
  id->_index = cell->GetIndex();
  id->_tag = cell->GetTag();
  return id;
}
