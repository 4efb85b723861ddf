#pragma once

#include <vector>

#include "QORPolyPPPosition.h"

/// An ordered list of configurations, numbered from 1, that leads from a start to a target. Configurations
/// are shared with whoever else holds them.
class QOR_EXPORT QORPolyPPPath {
 public:
  int Size() const { return static_cast<int>(_positions.size()); }
  const QORPolyPPPositionPtr& operator[](unsigned index) const { return _positions[index - 1]; }
  QORPolyPPPositionPtr& operator[](unsigned index) { return _positions[index - 1]; }
  const QORPolyPPPositionPtr* begin() const { return _positions.data(); }
  const QORPolyPPPositionPtr* end() const { return _positions.data() + _positions.size(); }

  // Null positions and numbers out of range are ignored.
  void Append(QORPolyPPPositionPtr position);
  /// Inserts a position under this number. Later ones move up.
  void Insert(QORPolyPPPositionPtr position, unsigned index);
  void Replace(unsigned index, QORPolyPPPositionPtr position);
  void Remove(unsigned index);
  void Empty() { _positions.clear(); }

 private:
  std::vector<QORPolyPPPositionPtr> _positions;
};
