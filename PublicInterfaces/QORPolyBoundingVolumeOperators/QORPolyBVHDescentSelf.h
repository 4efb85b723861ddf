#pragma once

#include <vector>

#include <concepts>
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
  /// Which couples are wanted. Both bits together leave nothing.
  enum Mode { AllCouples = 0, BetweenFaces = 1, InsideFaces = 2 };
  /// Two leaves, or the same one twice.
  struct Couple {
    const QORBVHNodeConst *first, *second;
  };

  /// The tree has to outlive the couples.
  explicit QORPolyBVHDescentSelf(const QORBVHTree& tree, int mode = AllCouples, double tolerance = 0.0)
      : _root(tree.GetRoot()), _mode(mode), _areClose(tolerance) {}
  /// Takes a flag in place of the mode. Whatever its value, all couples are wanted.
  template <class Flag>
  requires std::same_as<Flag, bool> || std::same_as<Flag, unsigned char> QORPolyBVHDescentSelf(
      const QORBVHTree& tree, Flag, double tolerance)
      : QORPolyBVHDescentSelf(tree, AllCouples, tolerance) {}
  /// Looks only at what lies below a node.
  explicit QORPolyBVHDescentSelf(const QORBVHNodeConst& node, int mode = AllCouples, double tolerance = 0.0)
      : _root(&node), _mode(mode), _areClose(tolerance) {}
  virtual ~QORPolyBVHDescentSelf() = default;

  /// Leaves out couples inside a face that is known to be valid.
  void DiscardValidFaces(bool discard = true) { _discardValidFaces = discard; }
  /// Sets a mutex that is held while the tree is read, but not while couples are pushed. It stays the
  /// caller's; null for none.
  void SetMutex(QORMutex* mutex) { _mutex = mutex; }

  /// Descends on the calling thread, fills the stack anew and finishes it. Each side of a pair has its leaf,
  /// the leaf's triangles as its mesh, the index of its face and, as its user data, the face's node, unless
  /// that lies above the start.
  QORPolyBVHNodePairStack& GetCouples();
  /// Returns the same stack without a descent, for those who read it later.
  QORPolyBVHNodePairStack& GetInitCouples() { return _couples; }
  /// Returns the couples as bare leaves: much quicker, and all that QORPolyIntersectionChecker needs.
  std::vector<Couple> FindCouples(Poly::ThreadMode mode = Poly::AllThreads);

  // The steps of the descent. `FindCouples` may ask them from several threads, but for the first one, which
  // it does without.

  /// Puts a couple of leaves on the stack. Returns 0, or a negative number if a node is no leaf of a face,
  /// and for a couple that `DiscardValidFaces` leaves out.
  virtual int ProcessLeafNodes(const QORBVHNodeConst* first, const QORBVHNodeConst* second);
  /// Returns whether to look for couples below one node, or between two: 0 if not. The numbers are free for
  /// overrides to write; nothing reads them.
  virtual int ContinueDescent(const QORBVHNodeConst* node, int& number);
  virtual int ContinueDescent(const QORBVHNodeConst* first, const QORBVHNodeConst* second, int& ofFirst,
                              int& ofSecond);
  /// Returns which of two nodes is split: 1 if the first has the larger volume, else 2; 0 if one is null or
  /// both are the same.
  virtual int Choose(const QORBVHNodeConst* first, const QORBVHNodeConst* second);
  /// Asked before each step. Anything but 0 ends the descent, whose outcome is then what it wrote.
  virtual int Break(int& /*outcome*/) { return 0; }
  /// Returns what `Break` wrote when it ended the last descent, else 0.
  int GetOutcome() const { return _outcome; }

  /// Returns true for the node of a face, but not for those above and below it.
  static bool IsFace(const QORBVHNodeConst& node);
  /// Returns the face of a face's node or of one of its leaves; null for any other node.
  static QORPolyFace* GetFace(const QORBVHNodeConst& node);

 private:
  struct Pruner;

  void FindFaceNodes();

  const QORBVHNodeConst* _root;
  int _mode;
  Poly::BoxOverlap _areClose;
  bool _discardValidFaces = false;
  int _outcome = 0;
  QORMutex* _mutex = nullptr;
  QORPolyBVHNodePairStack _couples;
  Poly::Map<const QORPolyFace*, const QORBVHNodeConst*> _faceNodes;
};
