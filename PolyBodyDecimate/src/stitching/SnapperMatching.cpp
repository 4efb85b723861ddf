// Which boundary nodes of different faces are to meet.

#include <algorithm>
#include <map>

#include "QORPolyBodyBarGraphSnapper.h"

using namespace Poly::Decimate;
using Snapper = QORPolyBodyBarGraphSnapper;

/// Gives each boundary node a group with one node of every other face within the tolerance: the nearest one,
/// or else a new one on the nearest bar. Nodes that reach the same cells of the grid form a **cluster**, and
/// share one list of bars.
class Snapper::BoundaryMatcher {
 public:
  BoundaryMatcher(Snapper& snapper, SnapRegistry& registry)
      : _snapper(snapper),
        _graph(*snapper._graph),
        _registry(registry),
        _partition(snapper.MakePartition()),
        _tolerance(snapper._tolerance) {}

  HRESULT Run(bool ontoBars) {
    for (const Cluster& cluster : FindClusters()) {
      _bars.clear();
      for (const Partition::Cell* const cell : cluster.cells)
        if (ontoBars) _bars.insert(_bars.end(), cell->bars.begin(), cell->bars.end());
      std::sort(_bars.begin(), _bars.end());
      _bars.erase(std::unique(_bars.begin(), _bars.end()), _bars.end());
      for (const int node : cluster.nodes)
        if (const HRESULT result = _registry.GetGroupOfNode(node) ? S_OK : Match(node); FAILED(result))
          return result;
    }
    return S_OK;
  }

 private:
  struct Cluster {
    std::vector<const Partition::Cell*> cells;
    std::vector<int> nodes;
  };
  /// The nearest node or bar of one face.
  struct Candidate {
    int element;
    double square;         ///< of its distance
    QORMathPoint point;    ///< the node's position, or the foot on the bar
    double parameter = 0;  ///< of the foot
  };
  using Candidates = std::map<int, Candidate>;  ///< by face

  std::vector<Cluster> FindClusters() const {
    std::vector<Cluster> clusters;
    std::map<std::vector<int>, std::size_t> byCells;
    for (const int node : Nodes(_graph)) {
      if (_graph.GetNodeType(node) != Graph::Vertex && !_graph.IsBoundaryNode(node)) continue;
      std::vector<const Partition::Cell*> cells =
          _partition.GetCellsNear(_graph.GetPosition(node), _tolerance);
      std::erase_if(cells, [](const Partition::Cell* cell) { return cell->bars.empty(); });
      std::vector<int> key;
      for (const Partition::Cell* const cell : cells) key.push_back(cell->number);
      const auto [entry, isNew] = byCells.try_emplace(std::move(key), clusters.size());
      if (isNew) clusters.push_back({std::move(cells), {}});
      clusters[entry->second].nodes.push_back(node);
    }
    return clusters;
  }

  /// The node itself stands for its own faces. Nodes that are too far, or second in their face, are rejected.
  Candidates FindNodes(int node, std::vector<int>& rejected) const {
    const QORMathPoint& position = _graph.GetPosition(node);
    Candidates nearest;
    for (const int face : _snapper.GetFaces(node)) nearest.emplace(face, Candidate{node, 0, position});
    for (const int other : _partition.GetNodesNear(node, 2 * _tolerance)) {
      const Candidate candidate{other, position.SquareDistanceTo(_graph.GetPosition(other)),
                                _graph.GetPosition(other)};
      if (candidate.square > _tolerance * _tolerance) {
        rejected.push_back(other);
        continue;
      }
      for (const int face : _snapper.GetFaces(other)) {
        Candidate& held = nearest.try_emplace(face, candidate).first->second;
        if (held.square < candidate.square) rejected.push_back(other);
        if (held.square > candidate.square) rejected.push_back(std::exchange(held, candidate).element);
      }
    }
    return nearest;
  }

  /// Only for the faces that have no node near enough.
  Candidates FindBars(int node, const Candidates& nodes) const {
    Candidates nearest;
    for (const int bar : _bars) {
      const int a = _graph.Node0(bar), b = _graph.Node1(bar);
      const int face = std::max(_graph.GetAdjacentFace(a, bar), _graph.GetAdjacentFace(b, bar));
      if (!face || nodes.contains(face)) continue;
      const auto [distance, t] = _snapper.ProjectNode(node, a, b);
      if (!(t > 0 && t < 1 && distance < _tolerance)) continue;
      const Candidate candidate{bar, distance * distance,
                                _graph.GetPosition(a) * (1 - t) + _graph.GetPosition(b) * t, t};
      Candidate& held = nearest.try_emplace(face, candidate).first->second;
      if (held.square > candidate.square) held = candidate;
    }
    return nearest;
  }

  HRESULT Match(int node) {
    std::vector<int> rejected, members{node};
    const Candidates nodes = FindNodes(node, rejected);
    // A candidate that has a rejected node nearer to it belongs with that one.
    const auto isTaken = [&](const Candidate& candidate) {
      return std::any_of(rejected.begin(), rejected.end(), [&](int other) {
        return candidate.point.SquareDistanceTo(_graph.GetPosition(other)) < candidate.square;
      });
    };
    int nbFaces = 0;
    for (const auto& entry : nodes)
      if (entry.second.element == node || !isTaken(entry.second)) {
        members.push_back(entry.second.element);
        ++nbFaces;
      }
    for (const auto& entry : FindBars(node, nodes)) {
      const Candidate& candidate = entry.second;
      if (isTaken(candidate)) continue;
      Split split;
      _partition.RemoveBar(candidate.element);
      if (const HRESULT result = _snapper.SplitBarAt(candidate.element, candidate.parameter, true, split);
          FAILED(result))
        return result;
      _partition.AddNode(split.node);
      _partition.AddBar(candidate.element);
      _partition.AddBar(split.bar);
      _bars.push_back(split.bar);
      members.push_back(split.node);
      ++nbFaces;
    }
    if (nbFaces < 2) return S_OK;
    std::sort(members.begin(), members.end());
    members.erase(std::unique(members.begin(), members.end()), members.end());
    const int group = _registry.NewGroup();
    for (const int member : members) _registry.AddGroupNode(group, member);
    return S_OK;
  }

  Snapper& _snapper;
  Graph& _graph;
  SnapRegistry& _registry;
  Partition _partition;
  const double _tolerance;
  std::vector<int> _bars;  ///< of the cluster
};

HRESULT Snapper::MatchBoundaryNodes(SnapRegistry& registry, bool ontoBars) {
  return BoundaryMatcher(*this, registry).Run(ontoBars);
}
