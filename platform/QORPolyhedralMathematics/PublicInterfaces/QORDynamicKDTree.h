#pragma once

#include <deque>
#include <span>
#include <vector>

#include "QORDynamicKDTreePoint.h"
#include "QORResult.h"

/// What a QORDynamicKDTree divides its points into.
struct QORDynamicKDTreeNode;

/// Finds near points among many that are added one by one. Any number of threads may search while one
/// inserts, and none of them waits: they see every point whose insertion has ended before they began, and
/// perhaps later ones. The depth grows with the logarithm of the number of points, in whatever order they
/// come.
class QOR_EXPORT QORDynamicKDTree {
 public:
  /// Is shown points, the nearer ones first by and large.
  class Visitor {
   public:
    virtual ~Visitor() = default;
    /// Gives the squared distance up to which further points are wanted. `place` is what the point was filed
    /// under.
    virtual double Visit(QORDynamicKDTreePoint& point, const double* place) = 0;
  };

  explicit QORDynamicKDTree(int dimension);
  QORDynamicKDTree(const QORDynamicKDTree&) = delete;
  QORDynamicKDTree& operator=(const QORDynamicKDTree&) = delete;
  ~QORDynamicKDTree();

  /// Files the point under a place, `dimension` numbers long, which is copied. The point itself is not, and
  /// has to live as long as the tree. Refuses NaN.
  HRESULT Insert(QORDynamicKDTreePoint& point, const double* place);
  /// Shows the visitor all points up to a squared distance from a place, but for those that it has ceased to
  /// want. At exactly that distance they are shown as well.
  void VisitNear(const double* place, double squareDistance, Visitor& visitor) const {
    VisitNear(*_root, place, squareDistance, visitor);
  }
  /// Does the same with the points below one node.
  static void VisitNear(const QORDynamicKDTreeNode& from, const double* place, double squareDistance,
                        Visitor& visitor);

  /// All points are below this node.
  const QORDynamicKDTreeNode* GetRoot() const { return _root; }
  /// Returns one of the two halves of a node, by 0 and 1, or null for a node that is not divided. Halves live
  /// as long as the tree, but later insertions may go to others.
  static const QORDynamicKDTreeNode* GetChild(const QORDynamicKDTreeNode& node, int half);

 private:
  using Cell = QORDynamicKDTreeNode;
  struct Pair;
  struct Entry {
    QORDynamicKDTreePoint* point;
    const double* place;
  };

  Cell* MakePair();
  void Append(Cell& leaf, const Entry& entry) const;
  void Widen(Cell& cell, const double* place) const;
  void Fill(Cell& cell, std::span<Entry> entries);
  void Divide(Cell& cell, std::span<Entry> entries);
  std::vector<Entry> GetEntries(const Cell& top) const;

  const int _dimension;
  std::deque<Pair> _pairs;  ///< those that were replaced as well: somebody may still search them
  Cell* const _root;
};
