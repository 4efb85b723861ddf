#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "PolyThreadMode.h"
#include "QORPolyBoxf.h"

namespace Poly {
class TasksManager;
}

namespace PolyOverlay {

/// A set of groups of items, such as the triangles of each operand: group g is bit g mod 64.
using GroupMask = std::uint64_t;
inline constexpr int NbGroups = 64;
inline constexpr GroupMask AllGroups = ~GroupMask{0};
constexpr GroupMask MaskOfGroup(int group) { return GroupMask{1} << (group & (NbGroups - 1)); }

/// A KD-tree over triangles that are numbered from 0, its items. A triangle that a split plane cuts is
/// clipped there, and each side holds the box of its own piece: a long slanted triangle is found only near
/// itself. Segments and points are triangles with equal corners.
///
/// Searches never miss an item, and may name some that are a little too far. Any number of threads may search
/// while nobody changes the tree.
///
/// There is one exception. Dozens of triangles or more around one common corner are a *fan*, and two fans at
/// one place would make as many pairs as the product of their sizes, nearly all of which meet in the corner
/// only. So a triangle that has its corner there, too, finds those triangles of the fan that come near its
/// opposite side, or with their own opposite side near it, and one more for each group, which stands for the
/// common corner.
class PieceTree {
 public:
  /// Writes the corners of an item and returns its group, or a negative number when there is no such item.
  /// It is called from several threads at once.
  using CornerSource = std::function<int(int item, QORMathPoint corners[3])>;

  /// Both sides of a split keep at least so many pieces of their own.
  static constexpr std::size_t LeafSize = 30;

  explicit PieceTree(CornerSource source);
  ~PieceTree();

  /// Builds the tree over the items 0 to `nbItems` - 1. E_FAIL for an item that is missing or not finite.
  HRESULT Build(int nbItems, Poly::ThreadMode mode);
  /// Puts the item with the next number into the leaves that it reaches; these only grow. Fails like `Build`.
  HRESULT Append();
  /// No search names the item any more, and its corners are not asked for again.
  void Remove(int item) { _isRemoved[item] = true; }
  bool IsRemoved(int item) const { return _isRemoved[item]; }
  /// Splits the leaves that have grown too large since the last time.
  void Rebuild(Poly::ThreadMode mode);

  /// What a search has found. One for each thread spares all allocations.
  struct Found {
    std::vector<int> items;     ///< each once
    std::vector<int> hits;      ///< scratch
    std::vector<bool> isAmong;  ///< by item; all false between searches
  };
  /// Finds the items of some groups that may come within a distance of a triangle. The
  /// distance counts along each axis.
  void FindNear(const QORMathPoint corners[3], double distance, GroupMask groups, Found& found) const;
  /// The same for those that the vertical ray from a point downwards may meet.
  void FindBelow(const QORMathPoint& point, Found& found) const;

  class Neighbours;

 private:
  struct Piece;
  struct Fan;
  struct Hub;
  struct Node;
  struct Shape;
  struct Split;
  class Histogram;

  Shape MakeShape(const QORMathPoint corners[3], double distance) const;
  void ChooseOrigin(int nbItems);
  static Split ChooseSplit(const std::vector<Piece>& pieces);
  void BuildChild(Node& node, Poly::TasksManager& tasks) const;
  std::optional<Hub> FindHub(std::span<const Piece> pieces) const;
  double GetRadius(const QORPolyBoxf& cell, const QORMathPoint& place) const;
  Split SplitBesideHub(const QORPolyBoxf& cell, const Hub& hub) const;
  bool GatherFans(Node& node, const QORPolyBoxf& cell) const;
  bool SplitPolygons(Node& node, const Split& split) const;
  template <class NodeType, class Visit>
  static void ForEachLeaf(NodeType& node, const Shape& shape, QORPolyBoxf box, GroupMask groups, int nbForks,
                          const Visit& visit);
  void Find(const Shape& shape, GroupMask groups, Found& found) const;

  CornerSource _source;
  /// Boxes are floats, measured from a place amid the items and in a unit of their size, so that they stay
  /// tight far from the origin and at any scale.
  QORMathPoint _origin;
  double _scale = 1;
  std::unique_ptr<Node> _root;
  std::vector<bool> _isRemoved;
  std::vector<Node*> _grownLeaves;
};

/// Finds the pairs of items of a tree that may touch, if at least one of the two is among given ones. It
/// reads the tree once, leaf by leaf, which is much cheaper than as many calls of `FindNear`.
///
/// The given items are numbered from 0 in their order, and then the others that may be near one of them.
class PieceTree::Neighbours {
 public:
  /// A given item of -1 has no neighbours.
  Neighbours(const PieceTree& tree, std::span<const int> items);

  /// Gives the item of the tree for each number.
  const std::vector<int>& GetItems() const { return _items; }

  /// One for each thread.
  struct Found {
    std::vector<int> numbers;   ///< each once
    std::vector<int> foundFor;  ///< scratch: by number, for which given item it was found last
  };
  /// Finds what belongs to some groups and may touch a given item, but for the given items before that one.
  void Find(int given, GroupMask groups, Found& found) const;

 private:
  /// The pieces of one leaf: first those outside of its fans with those that stand for a hub, then each fan
  /// by itself. Each of these sections has ascending numbers and starts with a new four. Bounds are stored by
  /// fours, for each axis the lower and then the negative upper ones.
  struct Leaf {
    std::size_t firstFour;
    int nbFours;
  };
  /// One piece of a given item; those of each item form a list.
  struct Occurrence {
    int leaf, piece, next;
    int skippedBegin, skippedEnd;  ///< the fours of its own fan, or else those with lower numbers
  };
  struct PlacedPiece {
    int number = -1, group = 0;
  };

  void AddLeaf(const Node& leaf, const std::vector<bool>& isRemoved, std::vector<int>& numberOfItem);
  void AddSection(std::span<const Piece* const> section, bool isFan, std::span<const int> numberOfItem);

  std::vector<int> _items;
  std::vector<Leaf> _leaves;
  std::vector<float> _bounds;
  std::vector<PlacedPiece> _pieces;
  std::vector<int> _lastOccurrence;  ///< by given item
  std::vector<Occurrence> _occurrences;
};

}  // namespace PolyOverlay
