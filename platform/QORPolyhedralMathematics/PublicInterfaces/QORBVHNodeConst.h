#pragma once

#include <span>

#include "QORPolyAABB.h"

class QORBVHAttribute;
class QORBVHTree;
namespace Poly::Volumes {
class QORBVHTreeBuilding;
}

/// A node of a tree of volumes. Nodes fill one array of their tree, a cache line each; a node's address is
/// its identity for as long as the tree lives.
class alignas(64) QORBVHNodeConst {
 public:
  QORBVHNodeConst(const QORBVHNodeConst&) = delete;
  QORBVHNodeConst& operator=(const QORBVHNodeConst&) = delete;

  bool IsLeaf() const { return _nbChildren == 0; }
  int GetNbChildren() const { return _nbChildren; }
  /// The children in their fixed order.
  std::span<const QORBVHNodeConst> GetChildren() const {
    return {this + _firstChild, static_cast<std::size_t>(_nbChildren)};
  }
  /// From 1.
  const QORBVHNodeConst* GetChild(int i) const { return this + _firstChild + (i - 1); }

  const QORPolyBoxf& GetBox() const { return _volume.GetBox(); }
  const QORPolyBoundingVolume* GetBoundingVolume() const { return &_volume; }
  /// A tighter volume for a second test, where a node has one.
  const QORPolyBoundingVolume* GetSecondBoundingVolume() const { return nullptr; }

  /// What the node stands for; null on nodes that only group others.
  QORBVHAttribute* GetAttribute() const { return _attribute; }
  /// No reference is added.
  const QORBVHTree& GetTree() const { return *_tree; }

 private:
  friend class QORBVHTree;
  friend class Poly::Volumes::QORBVHTreeBuilding;
  friend class QORBVHTreeSet;
  QORBVHNodeConst() = default;
  void FitToChildren() {
    QORPolyBoxf box;
    for (const QORBVHNodeConst& child : GetChildren()) box.AddInside(child.GetBox());
    _volume = QORPolyAABB(box);
  }

  QORPolyAABB _volume;
  int _firstChild = 0;  ///< how many places further in the array
  int _nbChildren = 0;
  int _firstItem = 0, _nbItems = 0;  ///< of the whole subtree, in the tree's items
  QORBVHAttribute* _attribute = nullptr;
  const QORBVHTree* _tree = nullptr;
};
