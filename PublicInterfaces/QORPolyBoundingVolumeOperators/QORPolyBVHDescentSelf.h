#pragma once

#include <vector>

#include "PolyDescendPairs.h"
#include "PolyMap.h"
#include "QORBVHTree.h"
#include "QORMutex.h"
#include "QORPolyBVHNodePairStack.h"

class QORPolyFace;

/// Finds where a body may meet itself: the pairs of leaves of its tree of faces whose boxes come within a
/// tolerance of each other, and every leaf with itself. They come in an order that depends on the tree alone.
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
      : _root(tree.GetRoot()), _mode(mode), _areClose(tolerance) {}
  /// Only what lies below a node.
  explicit QORPolyBVHDescentSelf(const QORBVHNodeConst& node, int mode = AllCouples, double tolerance = 0.0)
      : _root(&node), _mode(mode), _areClose(tolerance) {}
  virtual ~QORPolyBVHDescentSelf() = default;

  /// Leaves out couples inside a face that is known to be valid.
  void DiscardValidFaces(bool discard = true) { _discardValidFaces = discard; }
  /// Held while the tree is read, not while couples are pushed. Not owned; null for none.
  void SetMutex(QORMutex* mutex) { _mutex = mutex; }

  /// Descends on the calling thread, fills the stack anew and finishes it. Each side of a pair has its leaf,
  /// the leaf's triangles as its mesh, the index of its face and, as its user data, the face's node, unless
  /// that lies above the start.
  QORPolyBVHNodePairStack& GetCouples();
  /// The same stack without a descent, for who is to read it later.
  QORPolyBVHNodePairStack& GetInitCouples() { return _couples; }
  /// The bare leaves: much quicker, and all that QORPolyIntersectionChecker needs.
  std::vector<Couple> FindCouples(Poly::ThreadMode mode = Poly::AllThreads) const;

  /// Whether it is the node of a face, not one above or below that.
  static bool IsFace(const QORBVHNodeConst& node);
  /// The face of a face's node and of its leaves; else null.
  static QORPolyFace* GetFace(const QORBVHNodeConst& node);

 protected:
  /// Whether to look for couples below one node, or between two. `FindCouples` may ask from several threads.
  virtual bool ContinueDescent(const QORBVHNodeConst& node) const;
  virtual bool ContinueDescent(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const;
  /// Asked before each step; true ends the descent.
  virtual bool Break() const { return false; }
  /// Puts a couple on the stack.
  virtual void ProcessLeafNodes(const QORBVHNodeConst& first, const QORBVHNodeConst& second);

 private:
  void FindFaceNodes();

  const QORBVHNodeConst* _root;
  int _mode;
  Poly::BoxOverlap _areClose;
  bool _discardValidFaces = false;
  QORMutex* _mutex = nullptr;
  QORPolyBVHNodePairStack _couples;
  Poly::Map<const QORPolyFace*, const QORBVHNodeConst*> _faceNodes;
};
