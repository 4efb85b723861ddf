#pragma once

#include <string>
#include <vector>

#include "QORPolyPPPosition.h"

class JUVSysJSONValue;

/// An ordered list of configurations, numbered from 1, that leads from a start to a target. Configurations
/// are shared with whoever else holds them.
class QOR_EXPORT QORPolyPPPath {
 public:
  int Size() const { return static_cast<int>(_positions.size()); }
  const QORPolyPPPositionPtr& operator[](unsigned index) const { return _positions[index - 1]; }
  const QORPolyPPPositionPtr* begin() const { return _positions.data(); }
  const QORPolyPPPositionPtr* end() const { return _positions.data() + _positions.size(); }

  /// A null position is ignored here and in `Insert`.
  void Append(QORPolyPPPositionPtr position);
  /// The position takes this number and later ones move up.
  void Insert(QORPolyPPPositionPtr position, unsigned index);
  void Replace(unsigned index, QORPolyPPPositionPtr position) { _positions[index - 1] = std::move(position); }
  void Remove(unsigned index) { _positions.erase(_positions.begin() + (index - 1)); }
  void Empty() { _positions.clear(); }

 private:
  std::vector<QORPolyPPPositionPtr> _positions;
};
