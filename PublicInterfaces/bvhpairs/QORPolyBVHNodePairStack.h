#pragma once

#include "QORPolyBVHNodePair.h"
#include "QORThreadSafeStack.h"

/// Carries pairs of nodes from the descent that finds them to whoever tests their triangles.
class QOR_EXPORT QORPolyBVHNodePairStack : public QORThreadSafeStack<QORPolyBVHNodePair> {
 public:
  /// Whether pops wait for pairs that are still to come.
  explicit QORPolyBVHNodePairStack(bool waits = true) : QORThreadSafeStack(waits) {}
};
