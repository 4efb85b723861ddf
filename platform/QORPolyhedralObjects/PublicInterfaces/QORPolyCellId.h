#pragma once

#include "QORPolyBody.h"

/// Names a cell of a body and keeps the body alive. It can be kept as long as one likes: when the cell was
/// deleted, it says so.
class QOR_EXPORT QORPolyCellId final : public QORPolyRefCounted {
 public:
  /// With one reference for the caller; null without a cell.
  static QORPolyCellId* New(QORPolyCell* cell);

  QORPolyBody* GetBody() const { return _body.get(); }  ///< no reference added
  /// Null when the cell was deleted.
  QORPolyCell* GetCell() const { return _body->FindCell(_dimension, _tag); }
  /// The cell's position in the body's list of its kind, from 1, when the identifier was made.
  int GetIndex() const { return _index; }

 private:
  zul::SharedPtr<QORPolyBody> _body;
  int _dimension = 0, _index = 0;
  unsigned _tag = 0;
};
using QORCellId = QORPolyCellId;
