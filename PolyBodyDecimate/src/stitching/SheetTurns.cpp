// This is a union-find with parity: sheet s has two members, 2 s for the sheet as it is and 2 s + 1 for the
// turned one, and a meeting unites those members that fit together. Of the two sets that sheets that hang
// together have in the end, the one that keeps more triangles is chosen.

#include "SheetTurns.h"

#include <algorithm>
#include <functional>

#include "PolyDecimateGraph.h"

namespace Poly::Decimate {

SheetTurns::SheetTurns(const Graph& graph) : _sheets(graph.GetMaxBarIndex() + 1), _sizes(_sheets.Size()) {
  std::vector<int> barOf;  // one of each triangle
  graph.ForEachTriangle([&](const Graph::Triangle& triangle) {
    barOf.push_back(triangle.bars[0]);
    for (const int bar : triangle.bars) _sheets.Unite(barOf.back(), bar);
  });
  for (const int bar : barOf) ++_sizes[_sheets.Find(bar)];
}

void SheetTurns::AddMeeting(int barA, int barB, bool areOpposed, double length) {
  _meetings.push_back({{_sheets.Find(barA), _sheets.Find(barB)}, areOpposed, length});
}

void SheetTurns::Decide() {
  std::ranges::stable_sort(_meetings, std::greater(), &Meeting::length);
  DisjointSets states(2 * _sheets.Size());
  for (const auto& [sheets, areOpposed, length] : _meetings) {
    const int a = 2 * sheets[0], b = 2 * sheets[1] + areOpposed;
    if (states.Find(a) == states.Find(b ^ 1)) continue;
    states.Unite(a, b);
    states.Unite(a ^ 1, b ^ 1);
  }
  std::vector<int> nbKept(states.Size());  // triangles that stay as they are if the set is chosen
  for (int sheet = 0; sheet < _sheets.Size(); ++sheet) nbKept[states.Find(2 * sheet)] += _sizes[sheet];
  _isTurned.assign(_sheets.Size(), false);
  for (int sheet = 0; sheet < _sheets.Size(); ++sheet) {
    const int kept = states.Find(2 * sheet), turned = states.Find(2 * sheet + 1);
    // The set of the first sheet as it is has the lowest number.
    _isTurned[sheet] = nbKept[kept] != nbKept[turned] ? nbKept[kept] < nbKept[turned] : turned < kept;
  }
}

}  // namespace Poly::Decimate
