#pragma once

#include "QORBIHNode.h"

/// A bounding interval hierarchy: divides the box of a content into free slabs and occupied leaves, as far as
/// somebody asks for them. One thread at a time.
class QOR_EXPORT QORBIHTree {
 public:
  enum BIHBuildPattern {
    OnDemand = 0,  ///< nodes expand when they are first asked
    Complete = 1
  };

  QORBIHTree() = default;
  QORBIHTree(const QORBIHTree&) = delete;
  QORBIHTree& operator=(const QORBIHTree&) = delete;
  virtual ~QORBIHTree() = default;

  /// Replaces all nodes. They cut down and refine the content as they expand, so it serves one tree at a
  /// time. E_INVALIDARG without a content; E_OUTOFMEMORY, and no root, when a complete tree would be
  /// exhausted.
  HRESULT Build(QORBIHContent* content, BIHBuildPattern pattern = OnDemand);
  /// Returns a new node without a father, which `Build` makes the root.
  virtual std::unique_ptr<QORBIHNode> CreateRoot(QORBIHContent::Ptr content);
  /// Returns the root, or null before `Build`.
  QORBIHNode* GetRoot() const { return _root.get(); }
  /// Returns the box that the content had when the tree was built.
  const double* GetGlobalBox() const { return _globalBox.data(); }
  /// Returns true if the tree has stopped growing, which it does at some millions of nodes and boxes, about a
  /// gigabyte. Nodes that are not yet expanded then become leaves, so what is free is still right, but there
  /// may be more of it.
  bool IsExhausted() const { return _nbItems > _mostItems; }
  /// Returns the number of nodes, and of contents that they have refined.
  std::size_t Size() const { return _nbItems; }

 protected:
  void ExpandAll(QORBIHNode* node);
  void Vanish();
  static constexpr std::size_t MostItems = 6'000'000;
  std::size_t _mostItems = MostItems;  ///< nodes and refined contents, above which the tree is exhausted

 private:
  friend class QORBIHNode;

  QORBIHContent::Box _globalBox{};
  std::unique_ptr<QORBIHNode> _root;
  mutable std::size_t _nbItems = 0;  ///< nodes, and contents that they have refined
};
