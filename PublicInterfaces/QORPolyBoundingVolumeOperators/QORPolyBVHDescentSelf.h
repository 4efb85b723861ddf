#pragma once

#include <vector>

#include "PolyThreadMode.h"
#include "QORBVHTree.h"

class QORPolyFace;

/// Finds where a body may meet itself: the pairs of leaves of its tree of faces whose boxes come within a
/// tolerance of each other, and every leaf with itself.
class QOR_EXPORT QORPolyBVHDescentSelf {
 public:
  /// Both bits together leave nothing.
  enum Mode { AllCouples = 0, BetweenFaces = 1, InsideFaces = 2 };
  /// Two leaves, or the same one twice.
  struct Couple {
    const QORBVHNodeConst *first, *second;
  };

  /// The tree has to outlive the couples.
  explicit QORPolyBVHDescentSelf(const QORBVHTree& tree, int mode = AllCouples, double tolerance = 0.0)
      : _tree(tree), _mode(mode), _tolerance(tolerance) {}
  /// Leaves out couples inside a face that is known to be valid.
  void DiscardValidFaces(bool discard = true) { _discardValidFaces = discard; }

  /// The face that a node of a tree of faces belongs to; null on nodes that only group others.
  static QORPolyFace* GetFace(const QORBVHNodeConst& node);

  /// In an order that depends on the tree alone.
  std::vector<Couple> GetCouples(Poly::ThreadMode mode = Poly::AllThreads) const;

 private:
  const QORBVHTree& _tree;
  int _mode;
  double _tolerance;
  bool _discardValidFaces = false;
};
