#pragma once

#include <numeric>
#include <span>
#include <vector>

namespace Poly {

/// A relation turned around: sources name their targets, and this lists for each target the sources that name
/// it. Both count from 0. Building it takes two passes over the sources.
class IndexGraph {
 public:
  /// `forEachTarget(source, name)` calls `name(target)` for each target of a source, alike in both passes.
  template <class ForEachTarget>
  static IndexGraph Build(int nbSources, int nbTargets, const ForEachTarget& forEachTarget) {
    IndexGraph graph;
    std::vector<int>& offsets = graph._offsets;
    offsets.resize(nbTargets + std::size_t{2});
    // Two places up, the counts become starts one place up, and filling moves each to the end of its row.
    for (int source = 0; source < nbSources; ++source)
      forEachTarget(source, [&](int target) { ++offsets[target + 2]; });
    std::partial_sum(offsets.begin(), offsets.end(), offsets.begin());
    graph._entries.resize(offsets.back());
    for (int source = 0; source < nbSources; ++source)
      forEachTarget(source, [&](int target) { graph._entries[offsets[target + 1]++] = source; });
    return graph;
  }

  /// Ascending, each source as often as it names the target.
  std::span<const int> operator[](int target) const {
    return {_entries.data() + _offsets[target], _entries.data() + _offsets[target + 1]};
  }

 private:
  std::vector<int> _offsets, _entries;
};

}  // namespace Poly
