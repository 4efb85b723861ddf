#pragma once

#include <queue>

#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPRRTNode.h"

/// Hands out nodes by their distance to a configuration, the nearest first and each once.
class QORPolyPPTargetDistanceCompare {
 public:
  /// Sets the target. Another one than before empties the queue.
  void SetTarget(const QORPolyPPPositionPtr& target) {
    if (target != _target) _target = target, _records = {};
  }

  void Add(QORPolyPPRRTNode& node) {
    _records.push({_target->GetSpace().Distance(*_target, *node.GetConfiguration(), true), _added++, &node});
  }

  /// Returns the next node, or null if none is left.
  QORPolyPPRRTNode* Take() {
    while (!_records.empty()) {
      QORPolyPPRRTNode* const node = _records.top().node;
      _records.pop();
      if (!node->IsRemoved()) return node;
    }
    return nullptr;
  }

 private:
  struct Record {
    double distance;
    size_t order;  ///< older nodes first among equal ones
    QORPolyPPRRTNode* node;
    bool operator<(const Record& r) const {
      return distance != r.distance ? distance > r.distance : order > r.order;
    }
  };

  QORPolyPPPositionPtr _target;
  std::priority_queue<Record> _records;
  size_t _added = 0;
};
