// A *seam* is a line between two nodes at which several triangles end. It is balanced when as many of
// them run one way as the other. The *gain* of a sheet is how many more triangles would have a counterpart if
// the sheet were turned over. The smallest sheet with a gain is turned, until there is none. Each turn lowers
// the number of triangles without a counterpart, so this ends.

#include "SheetBalance.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <set>
#include <span>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "PolyDecimateGraph.h"
#include "QORPolyBodyBarGraphFaceFlip.h"

namespace Poly::Decimate {

namespace {

class SheetBalance {
 public:
  explicit SheetBalance(const Graph& graph) {
    struct End {
      std::pair<int, int> nodes;  // the lower one first
      int bar, direction;
    };
    std::vector<End> ends;
    for (const int bar : Bars(graph)) {
      if (!graph.IsBoundaryBar(bar) || graph.IsWireBar(bar)) continue;
      const std::pair<int, int> nodes = std::minmax(graph.Node0(bar), graph.Node1(bar));
      ends.push_back({nodes, bar, graph.GetAdjacentFace(nodes.first, bar) ? 1 : -1});
    }
    std::ranges::sort(ends, {}, [](const End& end) { return std::pair(end.nodes, end.bar); });
    const auto forEachSeam = [&](const auto& act) {
      for (auto first = ends.begin(), last = first; first != ends.end(); first = last) {
        last = std::find_if(first, ends.end(), [&](const End& end) { return end.nodes != first->nodes; });
        if (last - first > 1) act(std::span(first, last));
      }
    };
    bool isBalanced = true;
    forEachSeam([&](std::span<const End> seam) {
      int sum = 0;
      for (const End& end : seam) sum += end.direction;
      isBalanced &= sum == 0;
    });
    if (isBalanced) return;

    std::unordered_map<int, int> sheetOfBar;
    forEachSeam([&](std::span<const End> seam) {
      Seam& sums = _seams.emplace_back();
      for (const End& end : seam) {
        if (!sheetOfBar.contains(end.bar)) {
          const QORSetOfInt members = QORPolyBodyBarGraphFaceFlip::GetSheet(graph, end.bar);
          for (const int member : members) sheetOfBar[member] = static_cast<int>(_sheets.size());
          _sheets.push_back({end.bar, static_cast<int>(members.Size()), 0, false, {}});
        }
        sums[sheetOfBar[end.bar]] += end.direction;
      }
      for (const auto& [sheet, sum] : sums)
        _sheets[sheet].seams.push_back(static_cast<int>(_seams.size()) - 1);
    });
    for (const Seam& seam : _seams) Count(seam, 1);
  }

  /// Returns a bar of each sheet that has to be turned.
  std::vector<int> Run() {
    while (!_useful.empty()) Turn(std::get<2>(*_useful.begin()));
    std::vector<int> turned;
    for (const Sheet& sheet : _sheets)
      if (sheet.isTurned) turned.push_back(sheet.bar);
    return turned;
  }

 private:
  /// For each sheet that ends there, how many of its triangles run forwards, less those that run back.
  using Seam = std::map<int, int>;
  struct Sheet {
    int bar, size, gain;
    bool isTurned;
    std::vector<int> seams;
  };

  void Turn(int sheet) {
    _sheets[sheet].isTurned = !_sheets[sheet].isTurned;
    for (const int seam : _sheets[sheet].seams) {
      Count(_seams[seam], -1);
      _seams[seam][sheet] *= -1;
      Count(_seams[seam], 1);
    }
  }

  /// Adds to the gains of the sheets what the seam contributes, or takes it away.
  void Count(const Seam& seam, int sign) {
    int surplus = 0;
    for (const auto& [sheet, sum] : seam) surplus += sum;
    for (const auto& [number, sum] : seam) {
      Sheet& sheet = _sheets[number];
      if (sheet.gain > 0) _useful.erase({sheet.size, -sheet.gain, number});
      sheet.gain += sign * (std::abs(surplus) - std::abs(surplus - 2 * sum));
      if (sheet.gain > 0) _useful.emplace(sheet.size, -sheet.gain, number);
    }
  }

  std::vector<Sheet> _sheets;
  std::vector<Seam> _seams;
  std::set<std::tuple<int, int, int>> _useful;  ///< sheets with a gain: size, gain below 0, number
};

}  // namespace

void BalanceSheets(Graph& graph) {
  for (const int bar : SheetBalance(graph).Run()) QORPolyBodyBarGraphFaceFlip::Flip(graph, bar);
}

}  // namespace Poly::Decimate
