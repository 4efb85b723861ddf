#pragma once

#include "QORBVHTreeSet.h"

/// Looks at a scene, and knows of which objects the results are out of date. It does not register there:
/// other threads may read the scene.
class BVHMeasureBetweenLocal_TreeSetObserver {
 public:
  explicit BVHMeasureBetweenLocal_TreeSetObserver(const QORBVHTreeSet& set) : _set(set) {}

  const QORBVHTreeSet& GetSet() const { return _set; }
  /// Whether the object was moved, added or removed since `Clear`.
  bool IsStale(int id) const { return _set.IsChangedSince(_nbKnown, id); }
  void Clear() { _nbKnown = _set.GetNbChanges(); }

 private:
  const QORBVHTreeSet& _set;
  std::size_t _nbKnown = 0;  ///< changes of the scene
};
