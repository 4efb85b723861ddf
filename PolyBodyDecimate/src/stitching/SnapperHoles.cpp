// Cracks inside a face.

#include <algorithm>
#include <map>

#include "PolyDisjointSets.h"
#include "QORPolyBodyBarGraphSnapper.h"

using namespace Poly::Decimate;
using Snapper = QORPolyBodyBarGraphSnapper;

/// The nearest boundary node that shares a face with this one and is not in its group; or a bar, where that
/// is nearer and the foot is not close to one of its ends.
Snapper::Snap Snapper::FindSnap(int node, const Partition& partition, const SnapRegistry& registry) const {
  // Only a vertex or a boundary node can snap; for others the empty Snap tells the callers that
  // there is nothing to do.
  if (_graph->GetNodeType(node) != Graph::Vertex && !_graph->IsBoundaryNode(node)) return {};
  // The binary search in sharedFace needs these face numbers in ascending order.
  const std::vector<int> faces = GetFaces(node);
  const auto sharedFace = [&](int at, int bar) {
    const int face = _graph->GetAdjacentFace(at, bar);
    return std::binary_search(faces.begin(), faces.end(), face) ? face : 0;
  };
  const QORMathPoint& position = _graph->GetPosition(node);
  const double t = _insideTolerance;
  const int group = registry.GetGroupOfNode(node);

  Snap snap;
  // Each square counts only once snap.node or snap.bar is set, so the zeros here are never
  // compared.
  double nodeSquare = 0, barSquare = 0;
  for (const int other : partition.GetNodesNear(node, t)) {
    const double square = position.SquareDistanceTo(_graph->GetPosition(other));
    // The first node may lie up to and including t away, later ones must be strictly nearer, so
    // the first of two equally near nodes stays.
    if ((snap.node ? square >= nodeSquare : square > t * t) ||
        (group && registry.GetGroupOfNode(other) == group))
      continue;
    for (const int bar : BarsAt(*_graph, other))
      if (const int face = sharedFace(other, bar)) {
        snap = {other, 0, face};
        nodeSquare = square;
        break;
      }
  }

  for (const int bar : partition.GetBarsNear(node, t)) {
    const int a = _graph->Node0(bar), b = _graph->Node1(bar);
    // The two ends of a bar give the faces on its two sides, so a shared face on either side will
    // do.
    const int face = sharedFace(a, bar) ? sharedFace(a, bar) : sharedFace(b, bar);
    if (a == node || b == node || !face) continue;
    const auto [distance, s] = ProjectNode(node, a, b);
    const double square = distance * distance;
    // A bar has to be strictly nearer than both the node and the bar held so far. A parameter that
    // is not a number fails as well, because the test is negated.
    if (!(s > 0 && s < 1 && distance < t) || (snap.node && square >= nodeSquare) ||
        (snap.bar && square >= barSquare))
      continue;
    const int end = s > 0.5 ? b : a;
    const double footToEnd = std::min(s, 1 - s) * (_graph->GetPosition(b) - _graph->GetPosition(a)).Norm();
    // With t = 0.1 and a bar of length 1, s = 0.7 leaves 0.3 to the nearer end and the bar is
    // taken; s = 0.95 leaves only 0.05, and end b is considered instead.
    if (footToEnd >= t) {
      // The node found before stays in the result, so that later bars are still measured against
      // it. Callers must therefore look at snap.bar first.
      snap = {snap.node, bar, face, s};
      barSquare = square;
    } else if ((!snap.node || nodeSquare > position.SquareDistanceTo(_graph->GetPosition(end))) &&
               !(group && registry.GetGroupOfNode(end) == group)) {
      // A split so close to an end would leave a gap where three lips meet, so it is the end or nothing.
      snap = {end, 0, face};
      nodeSquare = footToEnd * footToEnd;
    }
  }
  return snap;
}

// ---- hole by hole ----

HRESULT Snapper::Initialize(Graph& graph, double tolerance, double insideTolerance, SnapRegistry& registry) {
  if (const HRESULT result = Begin(graph, tolerance, insideTolerance); FAILED(result)) return result;
  // BuildHoles reads the groups that SnapNodes fills, so the order is fixed. Both only record what
  // is to be joined; StitchHole does the splitting and merging.
  SnapNodes(registry);
  BuildHoles(registry);
  return S_OK;
}

void Snapper::SnapNodes(SnapRegistry& registry) const {
  Partition partition = MakePartition();
  for (const int node : Nodes(*_graph)) {
    const Snap snap = FindSnap(node, partition, registry);
    if (snap.bar) {
      registry.GetGroup(registry.GetOrAddGroup(node)).bars.push_back(snap.bar);
    } else if (snap.node && !_graph->FindBar(node, snap.node)) {
      // Later nodes no longer find this one among their near nodes, though they can still reach it
      // as the end of a bar.
      partition.RemoveNode(snap.node);
      registry.MergeIntoGroup(registry.GetOrAddGroup(node), snap.node);
    }
  }
}

void Snapper::BuildHoles(SnapRegistry& registry) const {
  // Groups count from 1, so index 0 stays unused.
  Poly::DisjointSets sets(registry.GetNbGroups() + 1);
  QORMapOfIntToInt groupOfBar;
  for (int group = 1; group <= registry.GetNbGroups(); ++group) {
    const auto touch = [&](int bar) {
      // Groups that touch the same bar end in one set, which needs Insert to keep the group stored
      // first. If groups 1 and 3 both touch bar 7, the entry stays 1 and group 3 is united with 1.
      groupOfBar.Insert(bar, group);
      sets.Unite(group, *groupOfBar.Find(bar));
    };
    for (const int bar : registry.GetGroup(group).bars) touch(bar);
    for (const int node : registry.GetGroup(group).nodes)
      for (const int bar : BarsAt(*_graph, node))
        if (_graph->IsEdgeBar(bar) || _graph->IsBoundaryBar(bar)) touch(bar);
  }
  std::map<int, HoleRecord> holes;  // by their first groups
  for (unsigned i = 0; i < groupOfBar.Size(); ++i)
    holes[sets.Find(groupOfBar.GetValue(i))].bars.push_back(groupOfBar.GetKey(i));
  // A set without bars has no record, and its groups are left out; find, unlike the index
  // operator, adds no empty hole for them.
  for (int group = 1; group <= registry.GetNbGroups(); ++group)
    if (const auto hole = holes.find(sets.Find(group)); hole != holes.end())
      hole->second.groups.push_back(group);
  for (auto& entry : holes) registry.holes.push_back(std::move(entry.second));
}

// Holes count from 1 in the order of registry.holes, and a number out of range does nothing. The
// registry's node and bar numbers are used on this graph, so they must mean the same here as in
// the graph the registry was built from.
HRESULT Snapper::StitchHole(Graph& graph, double tolerance, double insideTolerance,
                            const SnapRegistry& registry, int hole, int face) {
  if (const HRESULT result = Begin(graph, tolerance, insideTolerance); FAILED(result)) return result;
  if (hole < 1 || hole > static_cast<int>(registry.holes.size())) return S_OK;

  // All bars are split before any node moves: a merge would bend a bar away from the nodes that fall onto it.
  std::map<int, std::vector<int>> pieces;  // of each bar that the groups name
  std::vector<std::vector<int>> merges;
  for (const int group : registry.holes[hole - 1].groups) {
    // This is a copy, as the registry is const; the nodes made by splits join it below and are
    // merged with the rest.
    std::vector<int>& nodes = merges.emplace_back(registry.GetGroup(group).nodes);
    std::erase_if(nodes, [&](int node) { return !_graph->IsNodeValid(node); });
    for (const int bar : registry.GetGroup(group).bars) {
      // An earlier group of the hole may have split this bar already, so all its pieces are tried.
      // If a bar from 0 to 10 was cut at 4, a foot at 6 has s = 1.5 on the piece from 0 to 4,
      // which is passed over, and s = 1/3 on the piece from 4 to 10, which is split.
      std::vector<int>& parts = pieces.try_emplace(bar, std::vector<int>{bar}).first->second;
      for (std::size_t i = 0, count = nodes.empty() ? 0 : parts.size(); i < count; ++i) {
        if (!_graph->IsBarValid(parts[i])) continue;
        const double s = ProjectNode(nodes[0], _graph->Node0(parts[i]), _graph->Node1(parts[i])).parameter;
        if (!(s > 0 && s < 1)) continue;
        Split split;
        if (const HRESULT result = SplitBarAt(parts[i], s, false, split); FAILED(result)) return result;
        nodes.push_back(split.node);
        parts.push_back(split.bar);
        break;
      }
    }
  }
  for (const std::vector<int>& nodes : merges)
    if (const HRESULT result = MergeNodes(nodes, face); FAILED(result)) return result;
  return S_OK;
}

// ---- at once ----

HRESULT Snapper::SnapInsideFaces() {
  Partition partition = MakePartition();
  SnapRegistry registry;
  QORMapOfIntToInt faceOfGroup;
  for (const int node : Nodes(*_graph)) {
    Snap snap = FindSnap(node, partition, registry);
    if (snap.bar) {
      Split split;
      // Here the split happens at once, so the grid has to follow: the bar leaves it before its
      // extent changes, and both parts enter it afterwards for the nodes still to come.
      partition.RemoveBar(snap.bar);
      if (const HRESULT result = SplitBarAt(snap.bar, snap.parameter, false, split); FAILED(result))
        return result;
      partition.AddBar(snap.bar);
      partition.AddBar(split.bar);
      // The new node replaces a farther one that the snap may still hold.
      snap.node = split.node;
    }
    if (!snap.node) continue;
    partition.RemoveNode(snap.node);
    const int group = registry.GetOrAddGroup(node);
    registry.MergeIntoGroup(group, snap.node);
    faceOfGroup.Insert(group, snap.face);
  }
  // Nodes move only now, so that the grid has known where every bar lies.
  for (unsigned i = 0; i < faceOfGroup.Size(); ++i)
    if (const HRESULT result =
            MergeNodes(registry.GetGroup(faceOfGroup.GetKey(i)).nodes, faceOfGroup.GetValue(i));
        FAILED(result))
      return result;
  return S_OK;
}
