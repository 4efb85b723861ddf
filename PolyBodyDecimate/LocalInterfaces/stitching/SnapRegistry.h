#pragma once

#include <deque>
#include <vector>

#include "PolyMap.h"

namespace Poly::Decimate {

/// Nodes that are to become one.
struct SnapGroup {
  std::vector<int> nodes;
  std::vector<int> bars;    ///< onto which one of the nodes falls
  std::vector<int> chains;  ///< that start here
};

/// A run of boundary bars beside one face, from one group to the next. Its ends are read from its bars, since
/// nodes are merged while it waits.
struct BoundaryChain {
  std::vector<int> bars;  ///< in the order of the walk; none when the chain is deleted
  bool isFirstForward = true,
       isLastForward = true;  ///< the walk runs from the bar's first node to its second
  int face = 0;
  bool isFaceOnLeft = false;
};

/// Groups that touch common boundary bars.
struct HoleRecord {
  std::vector<int> bars, groups;
};

/// What the snapper has decided before it edits the graph. Records are numbered from 1, and 0 is none.
class SnapRegistry {
 public:
  int NewGroup() {
    _groups.emplace_back();
    return GetNbGroups();
  }
  int GetNbGroups() const { return static_cast<int>(_groups.size()); }
  SnapGroup& GetGroup(int group) { return _groups[group - 1]; }
  const SnapGroup& GetGroup(int group) const { return _groups[group - 1]; }
  /// A node that is in a group already is listed here too, but `GetGroupOfNode` keeps naming the first.
  void AddGroupNode(int group, int node) {
    GetGroup(group).nodes.push_back(node);
    _groupOfNode.Insert(node, group);
  }
  int GetGroupOfNode(int node) const { return Find(_groupOfNode, node); }
  /// Returns the node's group, which is made when there is none.
  int GetOrAddGroup(int node);
  /// Puts the node into the group, together with all of the group that it was in.
  void MergeIntoGroup(int group, int node);

  int NewChain() {
    _chains.emplace_back();
    return static_cast<int>(_chains.size());
  }
  BoundaryChain& GetChain(int chain) { return _chains[chain - 1]; }
  void AddChainBar(int chain, int bar) {
    GetChain(chain).bars.push_back(bar);
    _chainOfBar.Insert(bar, chain);
  }
  int GetChainOfBar(int bar) const { return Find(_chainOfBar, bar); }
  bool ChainExists(int chain) const { return !_chains[chain - 1].bars.empty(); }
  void DeleteChain(int chain) { GetChain(chain).bars = {}; }

  std::vector<HoleRecord> holes;  ///< hole h at h-1

 private:
  static int Find(const QORMapOfIntToInt& map, int key) {
    const int* const found = map.Find(key);
    return found ? *found : 0;
  }

  std::deque<SnapGroup> _groups;
  std::deque<BoundaryChain> _chains;
  QORMapOfIntToInt _groupOfNode, _chainOfBar;
};

inline int SnapRegistry::GetOrAddGroup(int node) {
  if (!GetGroupOfNode(node)) AddGroupNode(NewGroup(), node);
  return GetGroupOfNode(node);
}

inline void SnapRegistry::MergeIntoGroup(int group, int node) {
  const int old = GetGroupOfNode(node);
  if (!old) return AddGroupNode(group, node);
  if (old == group) return;
  SnapGroup &to = GetGroup(group), &from = GetGroup(old);
  for (const int member : from.nodes) _groupOfNode.Update(member, group);
  to.nodes.insert(to.nodes.end(), from.nodes.begin(), from.nodes.end());
  to.bars.insert(to.bars.end(), from.bars.begin(), from.bars.end());
  from = {};
}

}  // namespace Poly::Decimate
