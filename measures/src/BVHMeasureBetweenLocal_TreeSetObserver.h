#pragma once

#include <unordered_set>

#include "QORBVHTreeSet.h"
#include "QORBVHTreeSetObserver.h"

/// Listens to a scene for as long as it lives, and knows of which objects the results are out of date.
class BVHMeasureBetweenLocal_TreeSetObserver final : public QORBVHTreeSetObserver {
 public:
  explicit BVHMeasureBetweenLocal_TreeSetObserver(QORBVHTreeSet& set) : _set(set) {
    _set.RegisterObserver(this);
  }
  ~BVHMeasureBetweenLocal_TreeSetObserver() override { _set.UnregisterObserver(this); }
  BVHMeasureBetweenLocal_TreeSetObserver(const BVHMeasureBetweenLocal_TreeSetObserver&) = delete;
  BVHMeasureBetweenLocal_TreeSetObserver& operator=(const BVHMeasureBetweenLocal_TreeSetObserver&) = delete;

  const QORBVHTreeSet& GetSet() const { return _set; }
  void OnObjectChanged(int id) override { _stale.insert(id); }
  /// Whether the object was moved, added or removed since `Clear`.
  bool IsStale(int id) const { return _stale.contains(id); }
  void Clear() { _stale.clear(); }

 private:
  QORBVHTreeSet& _set;
  std::unordered_set<int> _stale;
};
